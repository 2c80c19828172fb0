// A room or a call as its participants, renderers and speakers see it.
#pragma once

#include <cstdint>
#include <memory>

#include "zar/client/localsource.h"
#include "zar/deriduzuviz/participants/device.h"

struct DarodParticipant;
struct ZarMediaCallbacks;
struct ZarResourceManager;

/// It is held weakly, called under no lock, from any thread, and may call back. What has a body only concerns a room.
class DarodRoomOrCall {
 public:
  virtual ~DarodRoomOrCall() = default;

  /// Null once it has no media any more.
  virtual std::shared_ptr<ZarLocalSource> createLocalSource(ZarLocalSourceSetUp setUp) = 0;
  /// Likewise. The pointer keeps the media session alive. A sink that is given to it is a slot by its number, or has
  /// its `ZarRemoteSource` as `owner`.
  virtual std::shared_ptr<ZarResourceManager> resourceManager() = 0;

  /// Those of one participant come one after another. An owner passes them to its attachments, then to the endpoint.
  virtual void remoteDeviceEvent(const DarodDevice& device, const std::shared_ptr<DarodParticipant>& participant,
                                 DarodDeviceState state) = 0;
  /// For every frame of a remote microphone: it must not wait.
  virtual void remoteAudioLevel(const std::shared_ptr<DarodParticipant>& participant,
                                const std::shared_ptr<DarodRemoteMicrophone>& microphone, std::int32_t energy) = 0;

  /// A remote camera or share has come to be shown statically, or has ceased to.
  virtual void updateStaticSourceCount(bool increment) = 0;
  /// A remote camera is shown in another way than before.
  virtual void updateDynamicSources() {}

  /// Unprocessed sound has got its encoder or decoder.
  virtual void unprocessedAudioCodecChosen(bool /*isOpus*/) {}

  // The dynamic slots of a renderer. A slot that has a size is shown through the resource manager instead.
  virtual void showSlotWithoutParameters(std::uint32_t) {}
  virtual void hideSlot(std::uint32_t) {}
  virtual void updateGenerationStats(std::uint32_t /*slot*/, bool /*enabled*/) {}
};

/// Fills the callbacks that are the same for rooms and calls, and need neither: the three of remote sources,
/// `mediaReceived` and `decoderCreated` go to the source's participant; `encoderCreated` and the resource manager's
/// encoder configurations to the source's stream. An `encoderCreated` that is there already is called afterwards.
void DarodRouteMediaCallbacks(ZarMediaCallbacks& callbacks);
