#include "platform/audio/audiocapturer.h"
#include "zar/deriduzuviz/devices/audiosource_impl.h"

namespace {

// The `value` of a speaker's stream that plays one of this computer's own sources.
constexpr std::uint32_t kLocalStream = 1;

}  // namespace

DarodAudioSource::~DarodAudioSource() {
  halt();
  for (const auto& link : streams_.remote) link.stream->unshare();
}

DarodAudioSource::Streams DarodAudioSource::streams() const {
  const std::lock_guard guard(lock);
  return streams_;
}

bool DarodAudioSource::streamsChanged(Change change, const std::string& speakerName) {
  onChanged(change, speakerName);
  return requestReconfigure();
}

bool DarodAudioSource::addRemote(const std::shared_ptr<DarodRemoteAudioSink>& speaker) {
  if (streams().remote.streamIn(*speaker)) return acceptsRepeats_;
  const auto stream = speaker->createStream(name());
  if (!stream) return false;
  // Set before the stream is shared, so that its first announcement to the far end is complete.
  const bool wasPaused = paused, wasContent = isContent;
  stream->setCapability(format, ZarAudioCapturer::kFrameInterval);
  if (wasPaused || speaker->isPaused()) stream->setPaused(true);
  if (wasContent) stream->setSignalType(true);
  {
    const ZarNotifier::Lock guard(notifier, lock);
    if (!streams_.remote.add({speaker, stream})) return acceptsRepeats_;
    if (paused != wasPaused) notifier.post([stream, wasPaused] { stream->setPaused(!wasPaused); });
    if (isContent != wasContent) notifier.post([stream, wasContent] { stream->setSignalType(!wasContent); });
  }
  // A stream that can't be shared yet stays in the list: resuming tries again.
  stream->share();
  if (streams().remote.streamIn(*speaker) != stream) stream->unshare();  // removed before it was shared
  return streamsChanged(Change::RemoteAdded, speaker->name());
}

bool DarodAudioSource::removeRemote(const DarodRemoteAudioSink& speaker) {
  std::unique_lock guard(lock);
  const auto removed = streams_.remote.remove(speaker);
  guard.unlock();
  if (!removed.stream) return acceptsRepeats_;
  removed.stream->unshare();
  streamsChanged(Change::RemoteRemoved, speaker.name());
  return true;
}

bool DarodAudioSource::addLocal(const std::shared_ptr<DarodLocalSpeaker>& speaker) {
  if (streams().local.streamIn(*speaker)) return acceptsRepeats_;
  const auto stream = DarodLocalSpeakerAddStream_(speaker, std::nullopt, name(), kLocalStream);
  if (!stream) return false;
  {
    const std::lock_guard guard(lock);
    if (!streams_.local.add({speaker, stream})) return acceptsRepeats_;
  }
  return streamsChanged(Change::LocalAdded, DarodLocalSpeakerGetName(*speaker));
}

bool DarodAudioSource::removeLocal(const DarodLocalSpeaker& speaker) {
  std::unique_lock guard(lock);
  const auto removed = streams_.local.remove(speaker);
  guard.unlock();
  if (!removed.stream) return acceptsRepeats_;
  streamsChanged(Change::LocalRemoved, DarodLocalSpeakerGetName(speaker));
  return true;
}

std::optional<DarodLocalMicrophoneStats> DarodAudioSource::stats() {
  auto stats = DarodAudioStatsOf<DarodLocalMicrophoneStats>(name(), id, format);
  const Streams now = streams();
  for (const auto& link : now.local) stats.localSpeakerStreams.push_back(DarodLocalSpeakerStreamGetStats(*link.stream));
  for (const auto& link : now.remote) stats.remoteSpeakerStreams.push_back(link.stream->stats());
  return stats;
}

bool DarodAudioSourceAddToRemoteSpeaker(DarodAudioSource& source,
                                        const std::shared_ptr<DarodRemoteAudioSink>& speaker) {
  return speaker && source.addRemote(speaker);
}

bool DarodAudioSourceRemoveFromRemoteSpeaker(DarodAudioSource& source, const DarodRemoteAudioSink& speaker) {
  return source.removeRemote(speaker);
}

bool DarodAudioSourceAddToLocalSpeaker(DarodAudioSource& source, const std::shared_ptr<DarodLocalSpeaker>& speaker) {
  return speaker && source.addLocal(speaker);
}

bool DarodAudioSourceRemoveFromLocalSpeaker(DarodAudioSource& source, const DarodLocalSpeaker& speaker) {
  return source.removeLocal(speaker);
}

std::optional<DarodLocalMicrophoneStats> DarodAudioSourceGetStats(DarodAudioSource& source) { return source.stats(); }
