// A meeting as tiles: participants and their streams are laid out in views, every change glides, and the owner hears
// what is on the screen and how large, so that it can ask for just those pictures.
//
// Nothing moves by itself. Whoever shows a view asks for its scene once in each frame, and that is the scene's clock.
//
// Any thread may call, also from a callback; callbacks come under no lock. Views, participants, streams and pictures
// are there until they are destroyed, whoever holds them, and may not be used once the tiles themselves have gone.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/timer/clock.h"
#include "platform/window/input.h"
#include "zar/conferenceui/geometry.h"

struct ZarConferenceTiles;
struct ZarConferenceTilesView;
struct ZarConferenceTilesParticipant;
struct ZarConferenceTilesStream;
struct ZarConferenceTilesPicture;

// ---- what the owner hears

struct ZarTileShowing {
  enum class State {
    Hidden,
    Shown,
    InSlot,  ///< left to the meeting's selection; the slot has the size
  };

  State state = State::Hidden;
  std::optional<ZarVideoSize> size{};  ///< in pixels
  std::uint32_t frameRate = 0;

  bool operator==(const ZarTileShowing&) const = default;
};

struct ZarConferenceTilesUpdateBatch {
  struct Stream {
    std::shared_ptr<ZarConferenceTilesStream> stream;
    ZarTileShowing showing;
  };
  /// Shown while it is in use.
  struct Slot {
    std::uint32_t index;
    ZarTileShowing showing;
  };
  struct Participant {
    std::shared_ptr<ZarConferenceTilesParticipant> participant;
    bool hasOffSlotCamera;
  };

  std::vector<Stream> streams{};
  std::vector<Slot> slots{};
  std::vector<Participant> participants{};
};

enum class ZarCameraGesture { Start, Change, Stop, Nudge, Presets };

/// Each from -1 to 1: rightwards, upwards, closer.
struct ZarCameraVector {
  double pan = 0, tilt = 0, zoom = 0;
  bool operator==(const ZarCameraVector&) const = default;
};

// ---- the tiles

struct ZarConferenceTilesSetup {
  std::shared_ptr<ovra5::Clock> clock{};
  ZarVideoSize cellAspect{16, 9};
  /// How much of a camera's picture may be cut away so that it fills its tile.
  std::uint32_t horizontalCropPercent = 0, verticalCropPercent = 0;
  bool prefersExactFeaturedCount = true;
  bool showsBarsAtStart = false;
  /// When a remote participant's tile comes or goes, the present layout is first held for its full time.
  bool remoteChangesNotUrgent = false;
  bool hasLargeCameraControls = false;

  /// On a thread of the tiles' own. What has been destroyed by then is left out.
  std::function<void(const ZarConferenceTilesUpdateBatch&)> onUpdate{};
  /// In order, on a thread that has called the tiles. Every start is followed by a stop.
  std::function<void(ZarConferenceTilesStream&, ZarCameraGesture, ZarCameraVector)> onControl{};
};

/// Null for an aspect of 0. Dropping the last reference waits for an update that runs on another thread.
std::shared_ptr<ZarConferenceTiles> ZarConferenceTilesConstructEx(ZarConferenceTilesSetup setup);

/// The first is the most important.
void ZarConferenceTilesSetPreference(ZarConferenceTiles& tiles,
                                     const std::vector<std::shared_ptr<ZarConferenceTilesParticipant>>& participants);
/// How many tiles are larger. Nothing, as at first: those whose streams are featured.
void ZarConferenceTilesSetFeaturedCount(ZarConferenceTiles& tiles, std::optional<std::size_t> count);
/// None at first.
void ZarConferenceTilesSetMaxSlots(ZarConferenceTiles& tiles, std::size_t count);
/// The others go to the strips.
void ZarConferenceTilesSetMaxRemotes(ZarConferenceTiles& tiles, std::size_t count);
void ZarConferenceTilesSetCrop(ZarConferenceTiles& tiles, std::uint32_t horizontalPercent,
                               std::uint32_t verticalPercent);

/// With `Preferred` the first preferred participant's border is red; `Blinking` also flashes when that changes.
enum class ZarTileBorderStyle { None, Plain, Preferred, Blinking };
void ZarConferenceTilesSetBorderStyle(ZarConferenceTiles& tiles, ZarTileBorderStyle style);
/// Scales every duration, of all tiles in the process.
void ZarConferenceTilesSetAnimationSpeed_(ZarConferenceTiles& tiles, double factor);
void ZarConferenceTilesShowAudioMeters(ZarConferenceTiles& tiles, bool show);
void ZarConferenceTilesShowVideoStats(ZarConferenceTiles& tiles, bool show);
void ZarConferenceTilesShowBufferStats(ZarConferenceTiles& tiles, bool show);
/// For the shares to come; without it they begin in the content strip.
void ZarConferenceTilesShowContentAlways(ZarConferenceTiles& tiles, bool show);
/// In the bottom right corner of every view.
void ZarConferenceTilesSetPicture(ZarConferenceTiles& tiles, std::optional<ZarVideoFrame> image);

// ---- the bars, which a tap slides in and which go by themselves

void ZarConferenceTilesShowStatusBar(ZarConferenceTiles& tiles, bool allow);
void ZarConferenceTilesShowButtonBar(ZarConferenceTiles& tiles, bool allow);

// ---- views, one for each window. The first is the main view, which has the strips and the bars.

std::shared_ptr<ZarConferenceTilesView> ZarConferenceTilesCreateView(ZarConferenceTiles& tiles);

/// What it shows now. The main view's call also moves everything on to the present time.
ZarScene ZarConferenceTilesViewDrawFrame(ZarConferenceTilesView& view);

/// `rect` is in the window, whose y runs downwards. With `screenOffset`, the window's place, views lie in the scene as
/// they do on the screen.
void ZarConferenceTilesViewSetRect(ZarConferenceTilesView& view, const ZarTileRect& rect,
                                   std::optional<std::pair<int, int>> screenOffset, bool isUrgent);

/// Which side of the scene is at the top of the window.
enum class ZarTileRotation { Top, Bottom, Right, Left };
void ZarConferenceTilesSetRotation(ZarConferenceTiles& tiles, ZarTileRotation rotation);

/// A disabled view shows only the background and takes no input; what was being pressed in it is let go.
void ZarConferenceTilesViewSetEnabled(ZarConferenceTilesView& view, bool enabled);
/// At most 32, as at first.
void ZarConferenceTilesViewSetCapacity(ZarConferenceTilesView& view, std::size_t count);
void ZarConferenceTilesViewSetZoomable(ZarConferenceTilesView& view, bool zoomable);

// What the sizes of labels and buttons follow (metrics.h). A value that isn't above 0 is ignored.
void ZarConferenceTilesViewSetScale(ZarConferenceTilesView& view, double pixelsPerPoint);
void ZarConferenceTilesViewSetDpi(ZarConferenceTilesView& view, double dpi);

/// They are matched with what the view has drawn last.
void ZarConferenceTilesViewMouseEvent(ZarConferenceTilesView& view, const ZarMouseEvent& event);
void ZarConferenceTilesViewTouchEvent(ZarConferenceTilesView& view, const ZarTouchEvent& event);

// ---- participants

/// A remote one has a tile at once, which shows the first of its cameras.
std::shared_ptr<ZarConferenceTilesParticipant> ZarConferenceTilesCreateParticipant(ZarConferenceTiles& tiles,
                                                                                   const std::string& name,
                                                                                   bool isRemote,
                                                                                   std::weak_ptr<void> userData = {});
void ZarConferenceTilesParticipantDestroy(ZarConferenceTilesParticipant& participant);

void ZarConferenceTilesParticipantSetName(ZarConferenceTilesParticipant& participant, const std::string& name);
/// Without a camera its tile shows the avatar, or else this.
void ZarConferenceTilesParticipantSetStatus(ZarConferenceTilesParticipant& participant, const std::string& status);
/// While any participant has it, the status bar shows the sign for a recording.
void ZarConferenceTilesParticipantSetIndicator(ZarConferenceTilesParticipant& participant, bool indicator);
void ZarConferenceTilesParticipantSetHidden(ZarConferenceTilesParticipant& participant, bool hidden);
/// Whether its camera can come through a slot. Not at first.
void ZarConferenceTilesParticipantSetSelectable(ZarConferenceTilesParticipant& participant, bool selectable);
/// Moves the meter of one of its sound sources; `level` is in dB.
void ZarConferenceTilesParticipantAudioActivity(ZarConferenceTilesParticipant& participant, std::uint32_t source,
                                                int level, bool speaking);

// ---- streams

enum class ZarTileSource { Camera = 2, Content = 3 };

/// The name orders a participant's streams in a strip.
std::shared_ptr<ZarConferenceTilesStream> ZarConferenceTilesParticipantCreateStream(
    ZarConferenceTilesParticipant& participant, const std::string& name, ZarTileSource source,
    std::weak_ptr<void> userData = {});
void ZarConferenceTilesStreamDestroy(ZarConferenceTilesStream& stream);
std::shared_ptr<void> ZarConferenceTilesStreamGetUserData(const ZarConferenceTilesStream& stream);

void ZarConferenceTilesStreamSetFrame(ZarConferenceTilesStream& stream, const ZarVideoFrame& frame);
/// Its tile shows this in place of the participant's name, unless it is empty.
void ZarConferenceTilesStreamSetName(ZarConferenceTilesStream& stream, const std::string& name);
inline constexpr unsigned kZarTileImageMirrored = 1;
void ZarConferenceTilesStreamSetImageFlags(ZarConferenceTilesStream& stream, unsigned flags);
/// How long its frames are held back (videobuffer.h).
void ZarConferenceTilesStreamSetImageValues(ZarConferenceTilesStream& stream, std::chrono::nanoseconds minimumDelay,
                                            std::chrono::nanoseconds maximumDelay);
void ZarConferenceTilesStreamSetFeatured(ZarConferenceTilesStream& stream, bool featured);

struct ZarTileCameraControl {
  enum class Way { None, Steps, Continuous };

  Way panTilt = Way::None, zoom = Way::None;
  bool hasPresets = false;

  bool isControllable() const { return panTilt != Way::None || zoom != Way::None || hasPresets; }
};
/// Its tile has those controls while it is selected.
void ZarConferenceTilesStreamSetControl(ZarConferenceTilesStream& stream, ZarTileCameraControl control);
/// The buttons that pin and hide its tile; they are shown at first.
void ZarConferenceTilesStreamSetControlsShown(ZarConferenceTilesStream& stream, bool shown);

// ---- Called by tests alone ----

/// Shows its tile over the others of the first view.
void ZarConferenceTilesSelectStream(ZarConferenceTiles& tiles, const ZarConferenceTilesStream& stream);
void ZarConferenceTilesSetStatusText(ZarConferenceTiles& tiles, const std::string& text);

enum class ZarTilesStatusMode {
  Text,
  Held,         ///< the text, and the bars stay
  ElapsedTime,  ///< counted from now
};
void ZarConferenceTilesSetStatusMode(ZarConferenceTiles& tiles, ZarTilesStatusMode mode);

/// A button of the button bar; without `onClick` a sign in the status bar. It is not visible yet.
std::shared_ptr<ZarConferenceTilesPicture> ZarConferenceTilesCreatePicture(ZarConferenceTiles& tiles,
                                                                           std::function<void()> onClick);
void ZarConferenceTilesPictureDestroy(ZarConferenceTilesPicture& picture);
void ZarConferenceTilesPictureSetFrame(ZarConferenceTilesPicture& picture, ZarVideoFrame image);
/// Showing it brings in the bars.
void ZarConferenceTilesPictureSetVisible(ZarConferenceTilesPicture& picture, bool visible);

void ZarConferenceTilesViewDestroy(ZarConferenceTilesView& view);
void ZarConferenceTilesViewSetRotation(ZarConferenceTilesView& view, ZarTileRotation rotation);

/// What the sizes of labels and buttons follow, too. A value that isn't above 0 is ignored.
void ZarConferenceTilesViewSetSizeFactor(ZarConferenceTilesView& view, double factor);
double ZarConferenceTilesViewGetSizeFactor(const ZarConferenceTilesView& view);
enum class ZarTileLayoutKind { ByDistance, FixedButtons };
void ZarConferenceTilesViewSetLayoutKind(ZarConferenceTilesView& view, ZarTileLayoutKind kind);

std::shared_ptr<void> ZarConferenceTilesParticipantGetUserData(const ZarConferenceTilesParticipant& participant);
void ZarConferenceTilesParticipantSetAvatar(ZarConferenceTilesParticipant& participant, ZarVideoFrame image);
/// For the row of buffer statistics.
void ZarConferenceTilesParticipantSetAudioText(ZarConferenceTilesParticipant& participant, const std::string& text);
