// Where video sources are shown on this computer, each as one stream. A virtual renderer hands everything to its owner;
// it is what stands behind a frame listener. A windowed one has a window that lays out the whole meeting.
//
// Any thread may call. Owner and window are called under no lock, frames on the thread that brings them.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/deriduzuviz/devices/sinks.h"
#include "zar/deriduzuviz/participants/participant.h"

struct DarodLocalRendererStream;

/// Static: the application has placed it. Dynamic: it is shown when the meeting selects its participant.
enum class DarodShowMode { Off, Static, Dynamic };

/// What a stream would like of its source.
struct DarodStreamWish {
  DarodShowMode mode = DarodShowMode::Off;
  std::uint32_t width = 0, height = 0;
  std::chrono::nanoseconds frameInterval = std::chrono::nanoseconds::max();

  bool operator==(const DarodStreamWish&) const = default;
};

using DarodParticipants = std::vector<std::shared_ptr<DarodParticipant>>;

/// Any may be empty. A source of this computer has no participant.
struct DarodVirtualRendererOwner {
  using Stream = const DarodLocalRendererStream&;
  using Participant = const std::shared_ptr<DarodParticipant>&;

  std::function<void(Stream, Participant, const DarodDevice&)> onStreamAdded{};
  std::function<void(Stream)> onStreamRemoved{};
  std::function<void(Stream, const ZarVideoFrame&)> onFrame{};
  std::function<void(Stream, const std::string& label)> onLabel{};
  std::function<void(std::int32_t x, std::int32_t y, std::uint32_t width, std::uint32_t height)> onPosition{};
  /// With its camera that is shown dynamically, if it has one.
  std::function<void(Participant, const std::shared_ptr<DarodRemoteCamera>&)> onLoudestParticipant{};
  std::function<void(const DarodParticipants& shown, const std::vector<std::shared_ptr<DarodRemoteCamera>>&)>
      onSelectedParticipants{};
};

enum class DarodOrientation { Up, Down, Left, Right };

/// What is absent is the window's own choice.
struct DarodRendererSettings {
  bool paused = true;
  std::uint32_t dynamicSlotCount = 16;
  std::optional<std::uint32_t> maxStreams{}, maxCropping{}, numPreferred{};
  DarodOrientation orientation = DarodOrientation::Up;
  bool showDebugStats = false, showAudioMeters = true, showAudioTiles = true;
  std::shared_ptr<const ZarVideoFrame> picture{};  ///< in the corner
};

/// What a windowed renderer adds. It says what it wants through `DarodLocalRendererStreamSetWish` and
/// `DarodLocalRendererImplProcessDynamicChange`.
class DarodRendererWindow {
 public:
  using Stream = const DarodLocalRendererStream&;

  virtual ~DarodRendererWindow() = default;

  /// It holds the stream until that is removed.
  virtual bool addStream(const std::shared_ptr<DarodLocalRendererStream>& stream,
                         const std::shared_ptr<DarodParticipant>& participant, const DarodDevice& device) = 0;
  virtual void removeStream(Stream stream) = 0;
  virtual void showFrame(Stream stream, const ZarVideoFrame& frame) = 0;
  virtual void setLabel(Stream stream, const std::string& label, bool isStreamLabel) = 0;
  virtual void setDelay(Stream stream, DarodDelayWindow window) = 0;
  virtual void setCameraControl(Stream stream, bool show, DarodCameraControlHandler handler) = 0;

  virtual void addParticipant(const DarodParticipant& participant) = 0;
  virtual void removeParticipant(const std::string& participantId) = 0;
  /// False for a participant that it doesn't have.
  virtual bool setAudioLevel(const std::string& participantId, std::int32_t level, bool speaking) = 0;
  virtual void setSelectedParticipants(const DarodParticipants& participants) = 0;

  /// At first and after every change, in order.
  virtual void apply(const DarodRendererSettings& settings) = 0;
  /// Takes the window away; streams are still removed afterwards.
  virtual void disable() = 0;
  /// Its size, and what it has drawn.
  virtual void fillStats(DarodLocalRendererStats& stats) const = 0;
};

/// The participant that this computer's own sources have in a window.
inline constexpr char kDarodLocalParticipantId[] = "LOCALPARTICIPANT";

std::shared_ptr<DarodLocalRenderer> DarodLocalRendererConstructVirtual(std::string id, std::string name,
                                                                       DarodVirtualRendererOwner owner);
/// Its id and name are its address.
std::shared_ptr<DarodLocalRenderer> DarodLocalRendererConstructWindowed(std::shared_ptr<DarodRendererWindow> window);

/// What sources of this computer are added to.
std::shared_ptr<DarodLocalVideoSink> DarodLocalRendererGetSink(const std::shared_ptr<DarodLocalRenderer>& renderer);

std::string DarodLocalRendererGetId(const DarodLocalRenderer& renderer);
std::string DarodLocalRendererGetName(const DarodLocalRenderer& renderer);
void DarodLocalRendererDisable(DarodLocalRenderer& renderer);
DarodLocalRendererStats DarodLocalRendererGetStats(const DarodLocalRenderer& renderer);

/// `change` runs under the renderer's lock. A virtual renderer only keeps the settings.
///
///   DarodLocalRendererChangeSettings(renderer, [&](auto& settings) { settings.dynamicSlotCount = count; });
void DarodLocalRendererChangeSettings(DarodLocalRenderer& renderer,
                                      const std::function<void(DarodRendererSettings&)>& change);
DarodRendererSettings DarodLocalRendererGetSettings(const DarodLocalRenderer& renderer);

// ---- participants; only a window keeps any

void DarodLocalRendererAddParticipantIfAudioTiles(DarodLocalRenderer& renderer, const DarodParticipant& participant);
void DarodLocalRendererRemoveParticipant(DarodLocalRenderer& renderer, const std::string& participantId);
bool DarodLocalRendererSetParticipantAudioLevel(DarodLocalRenderer& renderer, const std::string& participantId,
                                                std::int32_t level, bool speaking);
void DarodLocalRendererLoudestParticipantChanged(DarodLocalRenderer& renderer,
                                                 const std::shared_ptr<DarodParticipant>& participant,
                                                 const std::shared_ptr<DarodRemoteCamera>& camera);

// ---- dynamic slots

/// The room that serves them.
void DarodLocalRendererSetDynamicRoom(DarodLocalRenderer& renderer, std::weak_ptr<DarodRoomOrCall> room);

/// A window follows the selection. A virtual renderer has one slot for each that is shown.
void DarodLocalRendererSelectedParticipantsChanged(DarodLocalRenderer& renderer, const DarodParticipants& selected,
                                                   const DarodParticipants& shown,
                                                   const std::vector<std::shared_ptr<DarodRemoteCamera>>& cameras);

/// Shows a slot, with the size that it has if any, or hides it.
void DarodLocalRendererImplProcessDynamicChange(DarodLocalRenderer& renderer, std::uint32_t slot, std::uint32_t width,
                                                std::uint32_t height, std::chrono::nanoseconds frameInterval,
                                                bool show);

// ---- streams

/// For a participant's device. The stream calls `onChanged` when its wish has changed. Null when the window refuses.
std::shared_ptr<DarodLocalRendererStream> DarodLocalRendererAddStream(
    const std::shared_ptr<DarodLocalRenderer>& renderer, const std::shared_ptr<DarodParticipant>& participant,
    const DarodDevice& device, DarodShowMode mode, std::function<void()> onChanged);

/// Its frames, label, controls, position, statistics and end.
DarodLocalVideoStream& DarodLocalVideoStreamOf(DarodLocalRendererStream& stream);

std::string DarodLocalRendererStreamGetName(const DarodLocalRendererStream& stream);
bool DarodLocalRendererStreamBelongsTo(const DarodLocalRendererStream& stream, const DarodLocalRenderer& renderer);

/// It has no size until it has been placed.
DarodStreamWish DarodLocalRendererStreamGetWish(const DarodLocalRendererStream& stream);
void DarodLocalRendererStreamSetWish(DarodLocalRendererStream& stream, const DarodStreamWish& wish);

/// A virtual stream hands its frames on at once all the same.
void DarodLocalRendererStreamSetDelay(DarodLocalRendererStream& stream, DarodDelayWindow window);

// ---- Called by tests alone ----

/// Of a virtual renderer; a window knows its own.
void DarodLocalRendererApplyPosition(DarodLocalRenderer& renderer, std::int32_t x, std::int32_t y, std::uint32_t width,
                                     std::uint32_t height);
