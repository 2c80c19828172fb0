// The scene as plain data, all under the one lock of its `ZarConferenceTiles`. Each frame steps it (tick.cpp) and turns
// it into items (decorations.cpp, bars.cpp); input meets the items of the last frame (input.cpp).
#pragma once

#include <list>
#include <map>
#include <mutex>

#include "base/zarlog/log.h"
#include "base/zartask/notifier.h"
#include "zar/conferenceui/animation.h"
#include "zar/conferenceui/layout.h"
#include "zar/conferenceui/metrics.h"
#include "zar/conferenceui/strip.h"
#include "zar/conferenceui/tiles.h"
#include "zar/conferenceui/updates.h"
#include "zar/conferenceui/videobuffer.h"

inline constinit ZarLogCategory ZarConferenceUiLog{"ZarConferenceUi", "Conference tiles"};

using ZarTileTime = ovra5::Clock::Time;

struct ZarConferenceTile;

struct ZarConferenceTilesParticipant : std::enable_shared_from_this<ZarConferenceTilesParticipant> {
  ZarConferenceTilesParticipant(ZarConferenceTiles& scene, bool isRemote, std::weak_ptr<void> userData)
      : scene(scene), isRemote(isRemote), userData(std::move(userData)) {}

  ZarConferenceTiles& scene;
  const bool isRemote;
  const std::weak_ptr<void> userData;

  std::string name, status, audioText;
  std::optional<ZarVideoFrame> avatar;
  bool hasIndicator = false, isHidden = false, isSelectable = false, isDestroyed = false;
  std::uint64_t preferenceGeneration = 0, preferenceIndex = 0;
  ZarTileTime becameFirst, lastSpoke;
  std::optional<ZarTileTime> pulseStart;

  // Only a remote one's. The tile shows the first camera, and the others wait.
  std::weak_ptr<ZarConferenceTile> ownTile;
  std::vector<std::weak_ptr<ZarConferenceTilesStream>> cameras;
};

struct ZarConferenceTilesStream : std::enable_shared_from_this<ZarConferenceTilesStream> {
  ZarConferenceTilesStream(std::shared_ptr<ZarConferenceTilesParticipant> participant, ZarTileSource source,
                           std::weak_ptr<void> userData)
      : scene(participant->scene), participant(std::move(participant)), source(source), userData(std::move(userData)) {}

  ZarConferenceTiles& scene;
  const std::shared_ptr<ZarConferenceTilesParticipant> participant;
  const ZarTileSource source;
  const std::weak_ptr<void> userData;

  std::string name, label;
  ZarTileCameraControl control;
  bool showsControls = true, isMirrored = false, isDestroyed = false;
  std::weak_ptr<ZarConferenceTile> tile;
};

struct ZarConferenceTilesAudioMeter {
  int level = -96;
  bool isSpeaking = false;
  ZarTileTime reported{};
};

struct ZarConferenceTile {
  enum class State { Live, WaitingToRemove, Removing };

  bool isRemoteCamera() const { return participant->isRemote && !isContent; }
  /// When it is neither featured nor hidden.
  ZarTileKind usualKind() const {
    return participant->isRemote || isContent ? ZarTileKind::Automatic : ZarTileKind::Pinned;
  }

  std::shared_ptr<ZarConferenceTilesParticipant> participant{};
  std::shared_ptr<ZarConferenceTilesStream> stream{};
  bool isContent = false, isFeatured = false;
  State state = State::Live;
  ZarTileKind kind = ZarTileKind::Automatic;

  ZarTilePlace place{};  ///< as of the last layout: for its view read the next member
  std::weak_ptr<ZarConferenceTilesView> view{};
  ZarConferenceTilesAnimation<4> motion{};
  bool isWanted = false;  ///< in sight at the end of its motion
  bool isDrawn = false;   ///< also on its way out of sight

  ZarTileVideoBuffer video;
  ZarVideoSize frameSize{};  ///< 0 by 0 while it has no frame
  double zoom = 1;
  ZarScenePoint pan{};
  std::uint32_t framesCounted = 0, frameRate = 0;
  std::map<std::uint32_t, ZarConferenceTilesAudioMeter> meters{};

  ZarTileShowing published{};
  bool isScrolledOut = false, needsFreshStill = false;
  std::optional<int> framesOfStill{};  ///< while it asks for one

  ZarSceneRect rect() const { return {motion.values()[0], motion.values()[1], motion.values()[2], motion.values()[3]}; }
  void clearPicture() {
    video.clear();
    frameSize = {};
    framesCounted = 0;
  }
};

struct ZarConferenceTilesPicture {
  ZarConferenceTiles& scene;
  const std::function<void()> onClick{};

  std::variant<ZarSceneIcon, ZarSceneImage> shape{};
  ZarColor color{255, 255, 255};
  std::string badge{};
  bool isVisible = false;
  ZarTileTime litUntil{};
};

/// What an item of a view does under the pointer.
struct ZarConferenceTilesHit {
  enum class Kind { Picture, Video, Pin, Hide, Close, Presets, Pad, Slider, Step };

  Kind kind = Kind::Video;
  std::shared_ptr<ZarConferenceTile> tile{};
  std::shared_ptr<ZarConferenceTilesPicture> picture{};
  ZarCameraVector step{};  ///< of a large button

  bool operator==(const ZarConferenceTilesHit&) const = default;
};

/// A finger or the mouse, from its press to its release. There is none for a press that has nothing to follow.
struct ZarConferenceTilesStroke {
  enum class State { OnPicture, OnTile, Dragging, Pinching, OnBackground, Steering, OnStepButton };

  std::optional<std::uint32_t> touch{};  ///< nothing: the mouse
  ZarConferenceTilesView* view = nullptr;
  int x = 0, y = 0;
  State state = State::OnBackground;
  ZarConferenceTilesHit hit{};
  std::shared_ptr<ZarConferenceTilesStream> steered{};
  std::optional<std::size_t> draggedStrip{};
  bool dragsPip = false;
};

/// The items of one view, and what their tags mean.
struct ZarTileDrawing {
  ZarScene scene{};
  std::vector<ZarConferenceTilesHit> hits{};

  void add(ZarSceneItem item, std::optional<ZarConferenceTilesHit> hit = {}) {
    if (hit) {
      item.tag = hits.size();
      hits.push_back(std::move(*hit));
    }
    scene.items.push_back(std::move(item));
  }
};

struct ZarConferenceTilesView : std::enable_shared_from_this<ZarConferenceTilesView> {
  explicit ZarConferenceTilesView(ZarConferenceTiles& scene) : scene(scene) {}

  ZarConferenceTiles& scene;
  bool isEnabled = true, isZoomable = true;
  std::size_t capacity = kZarMostTilesInView;
  ZarTileViewing viewing;
  ZarTileRotation rotation = ZarTileRotation::Top;
  ZarTileRect unturned, rect, usable;  ///< in the scene

  ZarConferenceTilesAnimation<3> camera;         ///< centre and quarter turns
  ZarConferenceTilesAnimation<2> cornerPicture;  ///< its bottom left corner
  ZarTileDrawing drawing;                        ///< of the last frame, the items that have a tag

  std::uint32_t framesCounted = 0, frameRate = 0;
  std::uint32_t smoothedMilliRate = 60'000, publishedRate = 60;
};

struct ZarConferenceTiles {
  using Tile = std::shared_ptr<ZarConferenceTile>;
  using View = std::shared_ptr<ZarConferenceTilesView>;
  using Picture = std::shared_ptr<ZarConferenceTilesPicture>;

  struct Strip {
    ZarConferenceTilesStrip scroll{};
    std::vector<Tile> tiles{};
    bool isVisible = false;
    ZarTileTime toggled{};
    Picture button{};
  };

  /// A layout glides, and is then held for a while, so that the tiles don't keep moving in a lively meeting.
  struct LayoutTiming {
    enum class State { Idle, Animating, Holding };

    State state = State::Idle;
    ZarTileTime start{};
    std::chrono::milliseconds duration{};
    bool isDirty = false;
    bool isUrgent = false;    ///< there is no hold
    bool isFollowUp = false;  ///< the next is the second half of a change, and quicker
  };

  struct Bars {
    bool isShown = false, allowsStatus = true, allowsButtons = true;
    ZarTileTime hideAt{};
    ZarConferenceTilesAnimation<1> slide{};  ///< 1: all in
    ZarTilesStatusMode mode = ZarTilesStatusMode::Text;
    ZarTileTime modeSince{};
    std::string text{};
    std::vector<Picture> pictures{};
    Picture indicator{};
    int indicatorCount = 0;
  };

  struct Tap {
    Tile tile;
    ZarTileTime deadline;
  };

  explicit ZarConferenceTiles(ZarConferenceTilesSetup given) : setup(std::move(given)), updates(setup.onUpdate) {}

  ZarTileTime now() const { return setup.clock->now(); }
  void relayout(bool isUrgent = true) {
    layoutTiming.isDirty = true;
    layoutTiming.isUrgent |= isUrgent;
  }
  bool isFirstPreferred(const ZarConferenceTilesParticipant& one) const {
    return preferenceGeneration != 0 && one.preferenceGeneration == preferenceGeneration && one.preferenceIndex == 0;
  }

  const ZarConferenceTilesSetup setup;
  std::mutex lock;

  ZarTileLayoutSettings layout;
  std::size_t maxSlots = 0;
  ZarTileBorderStyle borderStyle = ZarTileBorderStyle::Preferred;
  bool showsAudioMeters = false, showsVideoStats = false, showsBufferStats = false, showsContentAlways = false;
  std::optional<ZarVideoFrame> cornerPicture;

  std::vector<View> views;
  View mainView;
  std::pair<int, int> origin;  ///< of the scene, on the screen
  std::vector<Tile> tiles;
  std::uint64_t participantsMade = 0, preferenceGeneration = 0;
  Tile selected, onTop;
  View selectedView;
  bool isPip = false;
  std::array<Strip, 2> strips;
  LayoutTiming layoutTiming;
  Bars bars;
  ZarTileTime measured;
  std::vector<ZarTileShowing> slots;  ///< those in use, as they were published

  std::list<ZarConferenceTilesStroke> strokes;
  std::optional<Tap> pendingTap;

  ZarNotifier notifier;  ///< gestures, clicks, and the release of frames
  ZarTileUpdates updates;
};

/// At the speed of the process.
struct ZarTileDurations {
  std::chrono::milliseconds viewTurn, cornerPicture, bars, quickLayout, normalLayout, hold;
};
ZarTileDurations ZarConferenceTilesDurations();

/// No more of a text is kept, whoever sends it.
inline std::string ZarTileLabel(const std::string& text) { return text.substr(0, 1024); }

// All that follows is called under the lock.

// tiles.cpp
std::vector<ZarTileLayoutInput::View> ZarConferenceTilesLayoutViews(const ZarConferenceTiles& scene);
/// Selects it, or deselects it if it was selected.
void ZarConferenceTileSelect(ZarConferenceTiles& scene, const ZarConferenceTiles::Tile& tile,
                             ZarConferenceTiles::View view);

// participants.cpp
void ZarConferenceTileSetKind(ZarConferenceTiles& scene, ZarConferenceTile& tile, ZarTileKind kind, bool isFeatured);

// tick.cpp
void ZarConferenceTilesTick(ZarConferenceTiles& scene, ZarTileTime now);
/// Sets it off towards its target.
void ZarConferenceTileMove(const ZarConferenceTiles& scene, ZarConferenceTile& tile, ZarTileTime now,
                           std::chrono::milliseconds duration);

// publishing.cpp
/// A full pass has every live tile, and also gives out the slots.
void ZarConferenceTilesPublish(ZarConferenceTiles& scene, const std::vector<ZarConferenceTiles::Tile>& tiles,
                               bool isFullPass);
void ZarConferenceTilesFreeSlots(ZarConferenceTiles& scene);

// bars.cpp
void ZarConferenceTilesMakeBars(ZarConferenceTiles& scene);
void ZarConferenceTilesToggleBars(ZarConferenceTiles& scene);
/// They stay for another five seconds.
void ZarConferenceTilesKeepBars(ZarConferenceTiles& scene);
void ZarConferenceTilesStepBars(ZarConferenceTiles& scene, ZarTileTime now);
void ZarConferenceTilesShowPicture(ZarConferenceTilesPicture& picture, bool isVisible);
void ZarConferenceTilesDrawBars(const ZarConferenceTiles& scene, ZarTileDrawing& drawing, ZarTileTime now);

// decorations.cpp
ZarTileDrawing ZarConferenceTilesDraw(const ZarConferenceTilesView& view, ZarTileTime now);
/// Nothing while it shows no frame.
std::optional<ZarVideoPlacing> ZarConferenceTilePlaceVideo(const ZarConferenceTiles& scene,
                                                           const ZarConferenceTile& tile);

// input.cpp
/// Lets go of them as a release does, but none counts as a tap or a click. Flush `notifier` afterwards.
void ZarConferenceTilesCancelStrokes(ZarConferenceTiles& scene,
                                     const std::function<bool(const ZarConferenceTilesStroke&)>& fits);
void ZarConferenceTilesCompleteTap(ZarConferenceTiles& scene, ZarTileTime now);
