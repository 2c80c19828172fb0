/*
 * Plays the sound of one remote microphone on any number of local speakers and asks the media
 * session for it as the speakers' streams require. Adding or removing a speaker changes the stream
 * list under the lock and then has the combined wish worked out again, which may post a request
 * for the source. Frames take a snapshot of the list, play on it without the lock and then give
 * the owner their loudness. Disabling takes the source away for good, after which no further
 * request is made.
 */
#include "zar/deriduzuviz/participants/remotemicrophone.h"

#include <utility>

#include "zar/deriduzuviz/devices/speaker.h"
#include "zar/deriduzuviz/log.h"
#include "zar/deriduzuviz/participants/counter.h"
#include "zar/deriduzuviz/participants/remotedevice_impl.h"

namespace {

/// Only the statistics show it; each frame is played in its own format.
ZarAudioFormat formatOf(const ZarRemoteSource& source) {
  const auto codec = ZarRemoteSourceGetCodec(source);
  // While the codec isn't known, 32000 Hz and one channel are assumed. The microphone stores the
  // result as a constant, so a codec that appears later doesn't change it.
  return {kZarFloat32, codec ? codec->clockRate : 32000, codec ? codec->channels : 1};
}

}  // namespace

struct DarodRemoteMicrophone : DarodRemoteDevice, std::enable_shared_from_this<DarodRemoteMicrophone> {
  explicit DarodRemoteMicrophone(DarodRemoteDeviceSetup setup)
      : DarodRemoteDevice(std::move(setup)),
        format(formatOf(*source)),
        isUnprocessed(ZarRemoteSourceGetDescription(*source)->processing == "unprocessed") {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodRemoteMicrophoneConstruct %s", label.c_str());
  }

  ~DarodRemoteMicrophone() { ZAR_LOG(DeridUzuvizLog, Info, "DarodRemoteMicrophoneDestruct %s", label.c_str()); }

  // The two below need the lock.

  std::shared_ptr<DarodLocalSpeakerStream> streamOn(const DarodLocalSpeaker& speaker) const {
    for (const auto& stream : *streams)
      if (DarodLocalSpeakerStreamBelongsTo(*stream, speaker)) return stream;
    return nullptr;
  }

  // Works out the wish from all streams afresh, so it has to be called after each change to the
  // list or to a stream's mode. A disabled microphone has no source and sends nothing.
  void reconsider() {
    if (!source) return;
    std::vector<DarodStreamWish> wishes;
    for (const auto& stream : *streams)
      wishes.push_back({static_cast<DarodShowMode>(DarodLocalSpeakerStreamGetValue(*stream))});
    // The previous wish is kept, because the request depends on the step from the old to the new
    // one and not on the new one alone.
    const auto before = std::exchange(wanted, DarodStreamWishesCombine(wishes));
    const auto request = DarodShowPlanFor(before, wanted, DarodShowPlan::Request::Hide).request;
    if (request == DarodShowPlan::Request::None) return;
    // The task holds its own pointer to the source, since DarodRemoteMicrophoneDisable may have
    // set the member to null before it runs.
    requests.post([self = shared_from_this(), source = source, request] {
      constexpr const char* kNames[] = {"", "Show", "ShowAuto", "Hide"};
      ZAR_LOG(DeridUzuvizLog, Info, "DarodRemoteMicrophoneStreamChange_ %s %s", self->label.c_str(),
              kNames[static_cast<int>(request)]);
      DarodRemoteSourceRequest(*source, request);
    });
  }

  const ZarAudioFormat format;
  const bool isUnprocessed;
  DarodStreamList<DarodLocalSpeakerStream> streams = DarodStreamListOf<DarodLocalSpeakerStream>();
  DarodStreamWish wanted{DarodShowMode::Dynamic};  // the router sends the loudest without being asked
};

std::shared_ptr<DarodRemoteMicrophone> DarodRemoteMicrophoneConstruct(DarodRemoteDeviceSetup setup) {
  return std::make_shared<DarodRemoteMicrophone>(std::move(setup));
}

std::string DarodRemoteMicrophoneGetId(const DarodRemoteMicrophone& microphone) { return microphone.id; }
std::string DarodRemoteMicrophoneGetName(const DarodRemoteMicrophone& microphone) { return microphone.name; }
std::string DarodRemoteMicrophoneGetLabel(const DarodRemoteMicrophone& microphone) { return microphone.label; }
bool DarodRemoteMicrophoneIsUnprocessed(const DarodRemoteMicrophone& microphone) { return microphone.isUnprocessed; }

// Also changes the mode when the microphone already plays on this speaker. The lock is released
// while the speaker makes a stream, so the list has to be searched a second time afterwards.
bool DarodRemoteMicrophoneAddToLocalSpeaker(DarodRemoteMicrophone& microphone,
                                            const std::shared_ptr<DarodLocalSpeaker>& speaker, bool isStatic) {
  const auto mode = static_cast<std::uint32_t>(isStatic ? DarodShowMode::Static : DarodShowMode::Dynamic);
  std::unique_lock looking(microphone.lock);
  auto stream = microphone.streamOn(*speaker);
  looking.unlock();
  if (!stream) {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodRemoteMicrophoneAddToLocalSpeaker %s > %s", microphone.label.c_str(),
            DarodLocalSpeakerGetName(*speaker).c_str());
    const auto participant = microphone.participant.lock();
    // A participant that is gone leaves the stream with an empty name for the party.
    stream = DarodLocalSpeakerAddStream_(speaker, participant ? DarodParticipantGetName(*participant) : "",
                                         microphone.name, mode);
    if (!stream) return false;
  }

  const ZarNotifier::Lock guard(microphone.requests, microphone.lock);
  // Another thread may have added a stream for the same speaker in the meantime. That one stays
  // and takes the mode, so the speaker doesn't play this microphone twice; the stream made here is
  // let go on return, after the lock.
  if (const auto present = microphone.streamOn(*speaker)) {
    DarodLocalSpeakerStreamSetValue(*present, mode);
  } else {
    DarodStreamListAdd(microphone.streams, stream);
  }
  microphone.reconsider();
  return true;
}

void DarodRemoteMicrophoneRemoveFromLocalSpeaker(DarodRemoteMicrophone& microphone, const DarodLocalSpeaker& speaker) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRemoteMicrophoneRemoveFromLocalSpeaker %s < %s", microphone.label.c_str(),
          DarodLocalSpeakerGetName(speaker).c_str());
  std::shared_ptr<DarodLocalSpeakerStream> leaving;  // it leaves its speaker when the lock is released
  const ZarNotifier::Lock guard(microphone.requests, microphone.lock);
  // Null when the microphone doesn't play on this speaker; the list then keeps its contents.
  leaving = microphone.streamOn(speaker);
  DarodStreamListRemove(microphone.streams, leaving);
  microphone.reconsider();
}

void DarodRemoteMicrophoneAddFrame(DarodRemoteMicrophone& microphone, const ZarAudioFrame& frame) {
  const auto now = microphone.clock->now();
  std::unique_lock guard(microphone.lock);
  microphone.lastFrame = {frame.times.timestamp, now};
  // Copying the pointer is enough, as a list is never changed in place. Playing happens without
  // the lock, so a stream removed at this moment may still get this one frame.
  const auto streams = microphone.streams;
  guard.unlock();
  for (const auto& stream : *streams) DarodLocalSpeakerStreamPlayFrame(*stream, frame);

  const auto owner = microphone.owner.lock();
  const auto participant = microphone.participant.lock();
  if (owner && participant)
    owner->remoteAudioLevel(participant, microphone.shared_from_this(),
                            frame.energy ? *frame.energy : ZarAudioEnergy(frame));
}

bool DarodRemoteMicrophoneDisable(DarodRemoteMicrophone& microphone) {
  const ZarNotifier::Lock guard(microphone.requests, microphone.lock);
  if (!microphone.source) return false;
  // The exchange happens when the task is made, still under the lock, so a second call returns
  // false and no second Hide is posted. The task keeps the source alive until it has been hidden.
  microphone.requests.post([self = microphone.shared_from_this(), source = std::exchange(microphone.source, nullptr)] {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodRemoteMicrophoneDisable %s", self->label.c_str());
    ZarRemoteSourceHide(*source);
  });
  return true;
}

std::vector<DarodLocalSpeakerStreamStats> DarodRemoteMicrophoneGetLocalSpeakerStreamStats(
    const DarodRemoteMicrophone& microphone) {
  // The lock covers only the copy of the pointer; the streams are asked for their figures without
  // it.
  std::unique_lock guard(microphone.lock);
  const auto streams = microphone.streams;
  guard.unlock();
  std::vector<DarodLocalSpeakerStreamStats> stats;
  for (const auto& stream : *streams) stats.push_back(DarodLocalSpeakerStreamGetStats(*stream));
  return stats;
}

std::optional<DarodFrameArrival> DarodRemoteMicrophoneGetLastFrame(const DarodRemoteMicrophone& microphone) {
  const std::lock_guard guard(microphone.lock);
  return microphone.lastFrame;
}

std::optional<DarodRemoteMicrophoneStats> DarodRemoteMicrophoneGetStats(const DarodRemoteMicrophone& microphone) {
  const auto now = microphone.clock->now();
  std::unique_lock guard(microphone.lock);
  // Age and source are read in one hold of the lock. An age therefore means that source isn't
  // null, and the local pointer keeps it usable below even if the microphone is disabled
  // meanwhile.
  const auto age = microphone.msSinceLastFrame(now);
  const auto source = microphone.source;
  // The lock must be free here, because DarodRemoteMicrophoneGetLocalSpeakerStreamStats takes it
  // again.
  guard.unlock();
  if (!age) return std::nullopt;

  DarodRemoteMicrophoneStats stats{.name = microphone.name,
                                   .id = microphone.id,
                                   .sampleRateSet = microphone.format.sampleRate,
                                   .bitsPerSample = microphone.format.bitsPerSample(),
                                   .numberOfChannels = microphone.format.channels,
                                   .localSpeakerStreams = DarodRemoteMicrophoneGetLocalSpeakerStreamStats(microphone),
                                   .lastFrameMs = *age};
  if (const auto codec = ZarRemoteSourceGetCodec(*source)) stats.codecName = ZarCodecGetShownName(*codec);
  // Without network statistics these fields keep their defaults, and the rest of the record is
  // still given.
  if (const auto received = ZarRemoteSourceGetStatistics(*source)) {
    stats.receiveNetworkBitRate = received->bitRate;
    stats.receiveNetworkPacketsLost = DarodCounterOf(received->packetsLost);
    stats.receiveNetworkPacketsConcealed = DarodCounterOf(received->framesConcealed);
  }
  return stats;
}
