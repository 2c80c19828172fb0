#include "zar/deriduzuviz/devices/microphone.h"

#include <cmath>
#include <utility>

#include "zar/deriduzuviz/devices/audiosource_impl.h"
#include "zar/deriduzuviz/devices/framethreads.h"
#include "zar/deriduzuviz/devices/microphonestate.h"
#include "zar/deriduzuviz/log.h"

using namespace std::chrono_literals;

namespace {

constexpr std::size_t kFramesWaiting = 20;

/// A setting of the system that a meeting corrects, and puts back unless somebody has changed it meanwhile.
template <class Value>
struct Correction {
  Value limit;
  std::optional<Value> original{};  ///< what it was before
  Value corrected{};
};
constexpr auto kEnergyBudget = 100ms;

template <class Step>
void runWithin(std::chrono::nanoseconds budget, const char* what, Step step) {
  const auto began = std::chrono::steady_clock::now();
  step();
  const long long took = (std::chrono::steady_clock::now() - began) / 1ms;
  if (took > budget / 1ms)
    ZAR_LOG(DeridUzuvizLog, Warning, "DarodLocalMicrophoneAddAudioFrame %s took %lldmsecs", what, took);
}

}  // namespace

struct DarodLocalMicrophone final : DarodAudioSource {
  struct Settings {
    bool voiceProcessing = true, autoGain = false;
    bool mayPair = true;
    bool operator==(const Settings&) const = default;
  };

  DarodLocalMicrophone(const std::shared_ptr<DarodDeviceHost>& host, const std::shared_ptr<ZarAudioCapturer>& capturer)
      : DarodAudioSource("DarodLocalMicrophone", host, capturer->id(), capturer->name(), capturer->format(), false),
        capturer(capturer) {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalMicrophoneConstruct %s", name_.c_str());
  }
  ~DarodLocalMicrophone() override { ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalMicrophoneDestruct %s", name_.c_str()); }

  void disable() {
    if (!retire()) return;
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalMicrophoneDisable %s", name().c_str());
    unpair();
  }

  /// `change` runs under the lock and says whether it has changed anything. That holds from the next frame on; a
  /// running microphone confirms it with ConfigureSuccess.
  bool changeSettings(const std::function<bool()>& change) {
    {
      const ZarNotifier::Lock guard(notifier, lock);
      if (!enabled) return false;
      if (!change() || !activity_) return true;
      recording_->setProcessing(processing());
      owesConfirmation_ = true;
    }
    return requestReconfigure();
  }

  bool setContent(bool content) {
    const bool isAccepted = changeSettings([&] {
      if (isContent.exchange(content) == content) return false;
      notifier.post([links = streams_.remote, content] {
        for (const auto& link : links) link.stream->setSignalType(content);
      });
      return true;
    });
    if (content) unpair();
    return isAccepted;
  }

  /// Under the lock. Without a speaker, for all of them.
  void markStreams(const DarodRemoteAudioSink* speaker, bool pause) {
    notifier.post([links = streams_.remote, speaker, pause] {
      for (const auto& link : links) {
        if (speaker && link.sink.get() != speaker) continue;
        link.stream->setPaused(pause);
        if (!pause && link.sink->isClientCanResume()) link.stream->share();
      }
    });
  }

  bool setPaused(bool pause) {
    {
      const ZarNotifier::Lock guard(notifier, lock);
      paused = pause;
      mustRestart_ = !pause && interrupted;
      markStreams(nullptr, pause);
    }
    return requestReconfigure();
  }

  void reset() {
    const std::lock_guard guard(lock);
    if (activity_) recording_->clear();
  }

  /// On the worker. The sound server has taken the microphone away, or given it back.
  void onInterrupted(bool now) {
    ZAR_LOG(DeridUzuvizLog, Info, "Audio cupturer device was %s", now ? "interrupted" : "resumed");
    {
      const ZarNotifier::Lock guard(notifier, lock);
      if (interrupted.exchange(now) == now || paused) return;
      markStreams(nullptr, now);
    }
    reportChange(now ? DarodDeviceState::Paused : DarodDeviceState::Resumed);
  }

  /// With `only`, just that pairing.
  void unpair(const DarodEchoPairing* only = nullptr) {
    std::unique_lock guard(lock);
    if (!pairing_ || (only && pairing_.get() != only)) return;
    const auto ended = std::exchange(pairing_, nullptr);
    if (activity_) recording_->setProcessing(processing());
    guard.unlock();
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalMicrophonePairLocalSpeaker %s Unpairing with %s", name().c_str(),
            ended->speakerName.c_str());
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalSpeakerPairLocalMicrophone %s UnPairing with %s",
            ended->speakerName.c_str(), name().c_str());
    ZAR_LOG(DeridUzuvizLog, Info, "Disabled echo cancellation for microphone: %s", name().c_str());
  }

  bool pair(DarodLocalSpeaker& speaker) {
    const auto owner = host.lock();
    if (!owner || owner->isKnownAudioDevicePair(*this, speaker)) return false;
    auto made = DarodLocalSpeakerPair(speaker, whileAlive(this, &DarodLocalMicrophone::unpair));
    if (!made) return false;
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalMicrophonePairLocalSpeaker %s Pairing with %s", name().c_str(),
            made->speakerName.c_str());
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalSpeakerPairLocalMicrophone %s Pairing with %s", made->speakerName.c_str(),
            name().c_str());
    const std::lock_guard guard(lock);
    if (!enabled) return false;
    pairing_.swap(made);
    if (activity_) recording_->setProcessing(processing());
    return true;
  }

  std::optional<DarodLocalMicrophoneStats> stats() override {
    return isRunning() ? DarodAudioSource::stats() : std::nullopt;
  }

  const std::shared_ptr<ZarAudioCapturer> capturer;
  std::atomic<bool> interrupted = false;
  Settings settings;
  bool hasApplicationsVolume = false;  ///< set by the application, so it isn't corrected
  Correction<std::uint32_t> volume{50};
  Correction<float> boost{12};

 private:
  std::optional<DarodLocalDevice> handle() override { return shared(this); }

  void onChanged(Change change, const std::string& speaker) override {
    if (change != Change::RemoteAdded && change != Change::LocalAdded) return;
    ZAR_LOG(DeridUzuvizLog, Info, "Add %s local microphone to %s %s speaker.", name().c_str(), speaker.c_str(),
            change == Change::RemoteAdded ? "remote" : "local");
  }

  /// Under the lock.
  ZarVoiceProcessing processing() const {
    if (isContent) return {};
    return {settings.voiceProcessing, settings.autoGain, pairing_ ? pairing_->device : nullptr};
  }

  void reportChange(DarodDeviceState state) {
    if (std::exchange(lastReported_, state) != state) report(state);
  }

  void onBrokenOff() override { reportChange(DarodDeviceState::UnableGetDeviceData); }

  void reconfigure() override {
    std::unique_lock guard(lock);
    const auto action = DarodLocalMicrophoneNextAction({!streams_.empty(), selected, paused, activity_ != nullptr});
    const bool confirms = action != DarodMicrophoneAction::Mute && std::exchange(owesConfirmation_, false);
    const bool restarts = std::exchange(mustRestart_, false) && action == DarodMicrophoneAction::GoOn;
    guard.unlock();
    if (restarts) {
      halt();
      return reportChange(start() ? DarodDeviceState::Resumed : DarodDeviceState::ConfigureError);
    }
    switch (action) {
      case DarodMicrophoneAction::None:
        return;
      case DarodMicrophoneAction::Start:
        return reportChange(start() ? DarodDeviceState::Started : DarodDeviceState::ConfigureError);
      case DarodMicrophoneAction::Stop:
        halt();
        ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalMicrophone %s Stopped", name().c_str());
        return reportChange(DarodDeviceState::Stopped);
      case DarodMicrophoneAction::Mute:
        ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalMicrophone %s Paused on mute", name().c_str());
        return reportChange(DarodDeviceState::Paused);
      case DarodMicrophoneAction::GoOn:
        if (lastReported_ == DarodDeviceState::Paused) reportChange(DarodDeviceState::Resumed);
        if (!confirms) return;
        ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalMicrophone %s force reconfigure is done.", name().c_str());
        return reportChange(DarodDeviceState::ConfigureSuccess);
    }
  }

  bool start() {
    const auto queue = std::make_shared<ZarQueue<ZarAudioFrame>>(kFramesWaiting);
    auto sender = std::make_unique<DarodFrameThreads<ZarAudioFrame>>("DarodLocalMicrophoneSendFramesThread", 1, queue,
                                                                     whileAlive(this, &DarodLocalMicrophone::send));
    // What was said while it was muted must not wait in the queue for the unmuting.
    const auto onFrame = whileAlive(this, [queue](DarodLocalMicrophone& microphone, const ZarAudioFrame& frame) {
      if (!microphone.paused && !queue->tryPush(frame))
        ZAR_LOG(DeridUzuvizLog, Warning, "Failed to push frame : %p to queue.", frame.samples.get());
    });
    const auto onInterruption = whileAlive(this, [](DarodLocalMicrophone& microphone, bool now) {
      microphone.schedule(std::bind(microphone.whileAlive(&microphone, &DarodLocalMicrophone::onInterrupted), now));
    });
    ZarVoiceProcessing first;
    {
      const ZarNotifier::Lock guard(notifier, lock);
      first = processing();
      if (interrupted.exchange(false) && !paused) markStreams(nullptr, false);  // stale if the last recording broke off
    }
    ZAR_LOG(DeridUzuvizLog, Debug, "Turn off keyboard suppression feature");
    auto recording = capturer->start(format, first, onFrame, beginAttempt(), onInterruption);
    const std::string details = "sampleRate: " + std::to_string(format.sampleRate) +
                                " channels:" + std::to_string(format.channels) +
                                " mediaFormat:" + ZarFourCCName(format.sampleFormat) +
                                " frameInterval:" + std::to_string(ZarAudioCapturer::kFrameInterval.count());
    if (!recording) {
      ZAR_LOG(DeridUzuvizLog, Error, "DarodLocalMicrophone %s failed to start with %s: %s", name().c_str(),
              details.c_str(), recording.error.c_str());
      return false;
    }
    ZarAudioRecording* const started = recording.activity.get();
    adopt(DarodChain(std::move(recording.activity), std::move(sender)), [&] {
      recording_ = started;
      recording_->setProcessing(processing());
    });
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalMicrophone %s Started with %s", name().c_str(), details.c_str());
    return true;
  }

  void send(const ZarAudioFrame& frame) {
    if (paused || !enabled) return;
    const Streams now = streams();
    runWithin(frame.duration(), "Sending to Remote", [&] {
      for (const auto& link : now.remote) link.stream->sendFrame(frame);
    });
    runWithin(frame.duration(), "Sending to Loopback", [&] {
      for (const auto& link : now.local) DarodLocalSpeakerStreamPlayFrame(*link.stream, frame);
    });
    runWithin(kEnergyBudget, "Drawing volume bar", [&] {
      if (const auto owner = host.lock()) owner->postEnergy(shared(this), frame.energy.value_or(kZarSilentEnergy));
    });
  }

  ZarAudioRecording* recording_ = nullptr;  // part of the activity, and valid as long as that is there
  std::shared_ptr<DarodEchoPairing> pairing_;
  bool owesConfirmation_ = false, mustRestart_ = false;
  DarodDeviceState lastReported_ = DarodDeviceState::Stopped;  // only the worker uses it
};

std::shared_ptr<DarodLocalMicrophone> DarodLocalMicrophoneConstruct(const std::shared_ptr<DarodDeviceHost>& host,
                                                                    std::shared_ptr<ZarAudioCapturer> capturer) {
  return capturer ? std::make_shared<DarodLocalMicrophone>(host, capturer) : nullptr;
}

DarodAudioSource& DarodAudioSourceOf(DarodLocalMicrophone& microphone) { return microphone; }
std::string DarodLocalMicrophoneGetId(const DarodLocalMicrophone& microphone) { return microphone.id; }
std::string DarodLocalMicrophoneGetName(const DarodLocalMicrophone& microphone) { return microphone.name(); }
void DarodLocalMicrophoneDisable(DarodLocalMicrophone& microphone) { microphone.disable(); }
bool DarodLocalMicrophonePause(DarodLocalMicrophone& microphone) { return microphone.setPaused(true); }
bool DarodLocalMicrophoneResume(DarodLocalMicrophone& microphone) { return microphone.setPaused(false); }
void DarodLocalMicrophoneReset(DarodLocalMicrophone& microphone) { microphone.reset(); }
bool DarodLocalMicrophoneIsPaused(const DarodLocalMicrophone& microphone) { return microphone.paused; }
bool DarodLocalMicrophoneIsInterrupted(const DarodLocalMicrophone& microphone) { return microphone.interrupted; }

bool DarodLocalMicrophoneIsAudioCapturer(const DarodLocalMicrophone& microphone, const ZarAudioCapturer& capturer) {
  return microphone.enabled && microphone.capturer.get() == &capturer;
}

bool DarodLocalMicrophoneSetSelected(DarodLocalMicrophone& microphone, bool selected) {
  microphone.selected = selected;
  return microphone.requestReconfigure();
}

void DarodLocalMicrophonePauseRemoteSpeaker(DarodLocalMicrophone& microphone, const DarodRemoteAudioSink& speaker) {
  const ZarNotifier::Lock guard(microphone.notifier, microphone.lock);
  microphone.markStreams(&speaker, true);
}

void DarodLocalMicrophoneResumeRemoteSpeaker(DarodLocalMicrophone& microphone, const DarodRemoteAudioSink& speaker) {
  const ZarNotifier::Lock guard(microphone.notifier, microphone.lock);
  if (!microphone.paused) microphone.markStreams(&speaker, false);
}

bool DarodLocalMicrophoneSetSignalType(DarodLocalMicrophone& microphone, bool isContent) {
  return microphone.setContent(isContent);
}

bool DarodLocalMicrophoneGetVoiceProcessing(DarodLocalMicrophone& microphone) {
  const std::lock_guard guard(microphone.lock);
  return microphone.enabled && microphone.settings.voiceProcessing;
}

bool DarodLocalMicrophoneSetVoiceProcessing(DarodLocalMicrophone& microphone, bool enable, int mode) {
  const bool isMode = mode >= 0 && mode <= 2;
  if (!isMode) ZAR_LOG(DeridUzuvizLog, Warning, "Ingore invalid voice processing mode %d", mode);
  return microphone.changeSettings([&] {
    const auto before = microphone.settings;
    microphone.settings.voiceProcessing = enable;
    if (isMode) microphone.settings.mayPair = mode != 2;
    return microphone.settings != before;
  });
}

bool DarodLocalMicrophoneSetAutoGain(DarodLocalMicrophone& microphone, bool enable) {
  return microphone.changeSettings([&] { return std::exchange(microphone.settings.autoGain, enable) != enable; });
}

bool DarodLocalMicrophoneSetEchoCancellation(DarodLocalMicrophone& microphone,
                                             const std::shared_ptr<DarodLocalSpeaker>& speaker, bool enable) {
  microphone.unpair();
  {
    const std::lock_guard guard(microphone.lock);
    if (!speaker || !enable || microphone.isContent || !microphone.settings.mayPair) return false;
  }
  const bool isPaired = microphone.pair(*speaker);
  ZAR_LOG(DeridUzuvizLog, Info, "For microphone: %s echo cancellation %s", microphone.name().c_str(),
          isPaired ? "enabled" : "cannot be enabled");
  return isPaired;
}

std::uint32_t DarodLocalMicrophoneGetVolume(DarodLocalMicrophone& microphone) {
  return microphone.enabled ? microphone.capturer->volume().value_or(0) : 0;
}

void DarodLocalMicrophoneSetVolume(DarodLocalMicrophone& microphone, std::uint32_t percent) {
  if (!microphone.enabled || !microphone.capturer->setVolume(percent)) return;
  const std::lock_guard guard(microphone.lock);
  microphone.hasApplicationsVolume = true;
}

bool DarodLocalMicrophoneSetMinMicrophoneVolume(DarodLocalMicrophone& microphone, std::uint32_t percent) {
  ZAR_LOG(DeridUzuvizLog, Debug, "Setting min volume level to %u for %s", percent, microphone.name().c_str());
  const std::lock_guard guard(microphone.lock);
  microphone.volume.limit = percent;
  return true;
}

namespace {

/// `isBeyond(current, limit)` when the setting has to be corrected.
template <class Value>
bool reset(DarodLocalMicrophone& microphone, const char* what, Correction<Value> DarodLocalMicrophone::*correction,
           bool toApp, std::optional<Value> (ZarAudioCapturer::*get)(), bool (ZarAudioCapturer::*set)(Value),
           bool (*isBeyond)(Value, Value)) {
  const char* const whose = toApp ? "app" : "system";
  ZAR_LOG(DeridUzuvizLog, Debug, "Resetting %s to %s default for %s", what, whose, microphone.name().c_str());
  const auto current = microphone.enabled ? (*microphone.capturer.*get)() : std::nullopt;

  std::unique_lock guard(microphone.lock);
  auto& [limit, original, corrected] = microphone.*correction;
  if (!current || microphone.hasApplicationsVolume) return false;
  constexpr double kRounding = 1;  // by the system, in percent or decibels
  if (!toApp && std::abs(static_cast<double>(*current) - corrected) > kRounding) original = std::nullopt;
  const Value wanted = toApp ? limit : std::exchange(original, std::nullopt).value_or(*current);
  const bool isDue = toApp ? !isBeyond(limit, *current) : *current != wanted;
  if (toApp && isBeyond(*current, limit)) {
    original = current;
    corrected = limit;
  }
  guard.unlock();

  const bool isSet = isDue && (*microphone.capturer.*set)(wanted);
  ZAR_LOG(DeridUzuvizLog, Debug, "%s %s level to %s default %s", isSet ? "Reset" : "Fail to reset", what, whose,
          std::to_string(wanted).c_str());
  return isSet;
}

}  // namespace

bool DarodLocalMicrophoneResetVolume(DarodLocalMicrophone& microphone, bool toApp) {
  return reset<std::uint32_t>(microphone, "microphone volume", &DarodLocalMicrophone::volume, toApp,
                              &ZarAudioCapturer::volume, &ZarAudioCapturer::setVolume,
                              [](std::uint32_t one, std::uint32_t other) { return one < other; });
}

bool DarodLocalMicrophoneResetBoost(DarodLocalMicrophone& microphone, bool toApp) {
  return reset<float>(microphone, "microphone boost", &DarodLocalMicrophone::boost, toApp, &ZarAudioCapturer::boost,
                      &ZarAudioCapturer::setBoost, [](float one, float other) { return one > other; });
}

bool DarodLocalMicrophoneSetMaxBoostLevel(DarodLocalMicrophone& microphone, float decibels) {
  ZAR_LOG(DeridUzuvizLog, Debug, "Setting max boost level to %f for %s", decibels, microphone.name().c_str());
  const std::lock_guard guard(microphone.lock);
  microphone.boost.limit = decibels;
  return true;
}
