/*
 * Plays the sound of its streams on one playback device and decides when that device runs.
 * Selecting, pausing and adding or dropping a stream change flags or a count and then request a
 * reconfiguration; reconfigure() compares these with the actual state, starts or stops, and
 * reports the outcome. Interruptions by the system arrive through a callback given at the start,
 * and mute the device without ending the playback. Echo pairings are held weakly, and their
 * holders are told when the speaker is disabled or destroyed.
 */
#include <atomic>
#include <utility>
#include <vector>

#include "zar/deriduzuviz/devices/device_impl.h"
#include "zar/deriduzuviz/devices/speaker_impl.h"
#include "zar/deriduzuviz/log.h"

struct DarodLocalSpeaker final : DarodDeviceObject {
  DarodLocalSpeaker(const std::shared_ptr<DarodDeviceHost>& host, const std::shared_ptr<ZarAudioPlaybackDevice>& device)
      : DarodDeviceObject("DarodLocalSpeaker", host, device->id(), device->name()), device(device) {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalSpeakerConstruct %s", name_.c_str());
  }

  ~DarodLocalSpeaker() override {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalSpeakerDestruct %s", name_.c_str());
    endPairings();
  }

  void disable() {
    if (!retire()) return;
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalSpeakerDisable %s", name().c_str());
    endPairings();
  }

  bool setPaused(bool pause) {
    {
      const std::lock_guard guard(lock);
      paused = pause;
      // Resuming while interrupted asks for a restart, since the playback may still count as
      // running and reconfigure() would otherwise see nothing to do. Pausing withdraws the
      // request.
      mustRestart = !pause && interrupted;
      device->setMuted(pause);  // at once; stopping follows on the worker
    }
    return requestReconfigure();
  }

  const std::shared_ptr<ZarAudioPlaybackDevice> device;
  std::atomic<bool> selected = false, paused = false, interrupted = false, mustRestart = false;
  std::atomic<unsigned> streamCount = 0;
  std::vector<std::weak_ptr<DarodEchoPairing>> pairings;

 private:
  std::optional<DarodLocalDevice> handle() override { return shared(this); }

  void reconfigure() override {
    const bool mustRun = !paused && (selected || streamCount > 0);
    // exchange() stands first, so that the request is used up even if the speaker needn't run.
    // After the halt the speaker no longer counts as running, so the lines below start it again
    // instead of returning early.
    if (mustRestart.exchange(false) && mustRun) halt();
    if (mustRun == isRunning()) return;
    const DarodDeviceState state = mustRun ? start() : stop();
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalSpeaker %s state updated to %s", name().c_str(),
            DarodDeviceStateToString(state));
    report(state);
  }

  DarodDeviceState start() {
    // The callback only schedules onInterrupted(). It is tied to the speaker's life twice, because
    // the speaker may go before the callback comes and again before the scheduled call runs.
    const auto onInterruption = whileAlive(this, [](DarodLocalSpeaker& speaker, bool now) {
      speaker.schedule(std::bind(speaker.whileAlive(&speaker, &DarodLocalSpeaker::onInterrupted), now));
    });
    {
      const std::lock_guard guard(lock);
      // The speaker may have been paused since reconfigure() looked; then the mute from
      // setPaused() has to stay.
      if (interrupted.exchange(false) && !paused) device->setMuted(false);  // stale if the last playback broke off
    }
    auto playback = device->start(beginAttempt(), onInterruption);
    // Nothing is adopted, so the speaker still counts as stopped and the next request tries again.
    if (!playback) {
      ZAR_LOG(DeridUzuvizLog, Error, "DarodLocalSpeaker %s failed to start: %s", name().c_str(),
              playback.error.c_str());
      return DarodDeviceState::ConfigureError;
    }
    adopt(std::move(playback.activity));
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalSpeaker %s started", name().c_str());
    return DarodDeviceState::Started;
  }

  void onInterrupted(bool now) {
    ZAR_LOG(DeridUzuvizLog, Info, "Playback device was %s", now ? "interrupted" : "resumed");
    {
      const std::lock_guard guard(lock);
      // exchange() runs first, so that an interruption during a pause is still noted and resuming
      // can ask for a restart. Muting and reporting are left out then, as the pause has muted the
      // device already. A repeated notice changes nothing.
      if (interrupted.exchange(now) == now || paused) return;
      device->setMuted(now);
    }
    // The playback is neither halted nor started here; the report only tells that the sound has
    // ceased or come back.
    report(now ? DarodDeviceState::Stopped : DarodDeviceState::Started);
  }

  DarodDeviceState stop() {
    halt();
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalSpeaker %s stopped", name().c_str());
    return DarodDeviceState::Stopped;
  }

  void endPairings() {
    std::unique_lock guard(lock);
    // Emptied under the lock but called without it, as a holder may call back. When the destructor
    // runs after disable(), it finds nothing left to end.
    const auto ending = std::exchange(pairings, {});
    guard.unlock();
    // lock() keeps the pairing alive through the call even if the holder drops it inside;
    // otherwise the running function would be destroyed with it. Pairings already dropped are
    // skipped.
    for (const auto& weak : ending)
      if (const auto pairing = weak.lock()) pairing->onSpeakerGone(pairing.get());
  }
};

struct DarodLocalSpeakerStream {
  DarodLocalSpeakerStream(std::shared_ptr<DarodLocalSpeaker> owner, std::string name, std::uint32_t value)
      : speaker(std::move(owner)), name(std::move(name)), playback(speaker->device->addStream()), value(value) {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalSpeaker %s, Adding stream %s ", speaker->name().c_str(),
            this->name.c_str());
    // The count changes before the request, here and in the destructor. The other way round,
    // reconfigure() could read the old count and leave the speaker as it was.
    ++speaker->streamCount;
    speaker->requestReconfigure();
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalSpeakerStreamConstruct %s", this->name.c_str());
  }

  ~DarodLocalSpeakerStream() {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalSpeakerStreamDestruct %s", name.c_str());
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalSpeakerRemoveStream %s (%s) ", speaker->name().c_str(), name.c_str());
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalSpeaker %s, Removing stream %s ", speaker->name().c_str(), name.c_str());
    --speaker->streamCount;
    speaker->requestReconfigure();
  }

  const std::shared_ptr<DarodLocalSpeaker> speaker;
  const std::string name;
  const std::shared_ptr<ZarAudioPlaybackStream> playback;
  std::atomic<std::uint32_t> value;
};

std::shared_ptr<DarodLocalSpeaker> DarodLocalSpeakerConstruct(const std::shared_ptr<DarodDeviceHost>& host,
                                                              std::shared_ptr<ZarAudioPlaybackDevice> device) {
  return device ? std::make_shared<DarodLocalSpeaker>(host, device) : nullptr;
}

std::string DarodLocalSpeakerGetId(const DarodLocalSpeaker& speaker) { return speaker.id; }
std::string DarodLocalSpeakerGetName(const DarodLocalSpeaker& speaker) { return speaker.name(); }
std::shared_ptr<ZarAudioPlaybackDevice> DarodLocalSpeakerGetPlaybackDevice(const DarodLocalSpeaker& speaker) {
  return speaker.device;
}
void DarodLocalSpeakerDisable(DarodLocalSpeaker& speaker) { speaker.disable(); }
bool DarodLocalSpeakerIsInterrupted(const DarodLocalSpeaker& speaker) { return speaker.interrupted; }
bool DarodLocalSpeakerPause(DarodLocalSpeaker& speaker) { return speaker.setPaused(true); }
bool DarodLocalSpeakerResume(DarodLocalSpeaker& speaker) { return speaker.setPaused(false); }

bool DarodLocalSpeakerIsAudioPlaybackDevice(const DarodLocalSpeaker& speaker, const ZarAudioPlaybackDevice& device) {
  // Compares addresses: another object for the same hardware doesn't match.
  return speaker.enabled && speaker.device.get() == &device;
}

bool DarodLocalSpeakerSetSelected(DarodLocalSpeaker& speaker, bool selected) {
  if (speaker.selected.exchange(selected) == selected) return true;
  ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalSpeaker is %s", selected ? "selected" : "unselected");
  return speaker.requestReconfigure();
}

void DarodLocalSpeakerReset(DarodLocalSpeaker& speaker) {
  if (speaker.isRunning()) speaker.device->clear();
}

std::optional<DarodLocalSpeakerStats> DarodLocalSpeakerGetStats(const DarodLocalSpeaker& speaker) {
  if (!speaker.isRunning()) return std::nullopt;
  return DarodAudioStatsOf<DarodLocalSpeakerStats>(speaker.name(), speaker.id, speaker.device->format());
}

std::shared_ptr<DarodEchoPairing> DarodLocalSpeakerPair(DarodLocalSpeaker& speaker,
                                                        std::function<void(const DarodEchoPairing*)> onSpeakerGone) {
  auto pairing =
      std::make_shared<DarodEchoPairing>(DarodEchoPairing{speaker.device, speaker.name(), std::move(onSpeakerGone)});
  const std::lock_guard guard(speaker.lock);
  // Checked under the lock with which endPairings() empties the list: a pairing either gets in
  // before that and is told, or is refused here without a call to onSpeakerGone.
  if (!speaker.enabled) return nullptr;
  // Holders drop their pairings without notice, so expired entries are cleared here, or the list
  // would grow with each new pairing.
  std::erase_if(speaker.pairings, [](const auto& weak) { return weak.expired(); });
  speaker.pairings.push_back(pairing);
  return pairing;
}

std::shared_ptr<DarodLocalSpeakerStream> DarodLocalSpeakerAddStream_(const std::shared_ptr<DarodLocalSpeaker>& speaker,
                                                                     const std::optional<std::string>& participantName,
                                                                     const std::string& deviceName,
                                                                     std::uint32_t value) {
  if (!speaker || !speaker->enabled) return nullptr;
  auto stream =
      std::make_shared<DarodLocalSpeakerStream>(speaker, participantName.value_or("LOCAL") + " - " + deviceName, value);
  // An empty participant name still counts as one: with the device "Music" it gives " - Music" and
  // a jitter buffer, while no name gives "LOCAL - Music" and none.
  stream->playback->setDejitter(participantName.has_value());
  return stream;
}

void DarodLocalSpeakerStreamPlayFrame(DarodLocalSpeakerStream& stream, const ZarAudioFrame& frame) {
  // The pause is tested as well because it counts at once, while the playback stops later on the
  // worker.
  if (!stream.speaker->paused && stream.speaker->isRunning()) stream.playback->play(frame);
}

bool DarodLocalSpeakerStreamBelongsTo(const DarodLocalSpeakerStream& stream, const DarodLocalSpeaker& speaker) {
  return stream.speaker.get() == &speaker;
}

std::uint32_t DarodLocalSpeakerStreamGetValue(const DarodLocalSpeakerStream& stream) { return stream.value; }
void DarodLocalSpeakerStreamSetValue(DarodLocalSpeakerStream& stream, std::uint32_t value) { stream.value = value; }

DarodLocalSpeakerStreamStats DarodLocalSpeakerStreamGetStats(const DarodLocalSpeakerStream& stream) {
  // A disabled speaker yields the name alone, with the rest at its defaults; the device isn't
  // asked.
  if (!stream.speaker->enabled) return {.name = stream.name};
  const auto count = [](std::chrono::nanoseconds time) { return static_cast<std::uint64_t>(time.count()); };
  const ZarAudioFormat format = stream.speaker->device->format();
  const auto playback = stream.playback->statistics();
  return {.name = stream.name,
          .sampleRate = format.sampleRate,
          .bitsPerSample = format.bitsPerSample(),
          .numberOfChannels = format.channels,
          .format = DarodMediaFormatFromFourCC(format.sampleFormat),
          .delay = count(playback.delay),
          .lowestThreshold = count(playback.lowestThreshold),
          .lowThreshold = count(playback.lowThreshold),
          .highThreshold = count(playback.highThreshold),
          .highestThreshold = count(playback.highestThreshold),
          .maxThreshold = count(playback.maxThreshold),
          .played = count(playback.played),
          .underrun = playback.underruns,
          .overrun = playback.overruns,
          .lastPlayed = count(playback.lastPlayed),
          .lastEnergy = playback.lastEnergy,
          .isActive = playback.isActive && stream.speaker->isRunning()};
}
