#include "src/translation/microphones.h"

#include <utility>

#include "base/log/log.h"
#include "platform/devices/devices.h"

namespace ovra5::translation {
namespace {

/// The speaker may change while it runs.
struct Recording final : ZarActivity {
  Recording(std::unique_ptr<ZarAudioRecording> started, const rxcpp::observable<Speaker>& speaker)
      : recording(std::move(started)),
        following(speaker.subscribe([weak = std::weak_ptr(recording)](const Speaker& now) {
          const auto device = now.lock();
          if (const auto recording = weak.lock())
            recording->setProcessing({.echoReference = device, .preferSilence = device != nullptr});
        })) {}
  ~Recording() override { following.unsubscribe(); }

  const std::shared_ptr<ZarAudioRecording> recording;
  const rxcpp::composite_subscription following;
};

class SystemMicrophones final : public IMicrophones {
 public:
  explicit SystemMicrophones(rxcpp::observable<Speaker> speaker) : speaker_(std::move(speaker)) {}

 private:
  std::unique_ptr<ZarActivity> record(const MicDeviceInfo& mic, OnSamples onSamples,
                                      ZarFailureCallback onLost) override {
    auto device = ZarSystemMicrophone(mic.deviceId);
    if (!device && !mic.isRequired) device = ZarSystemMicrophoneByName(mic.deviceName);
    if (!device) {
      KT_LOG(logLevel::Error, "[translation] There is no microphone");
      throw TranslationFailure(KT_REASON_MICROPHONE_NOT_OPENED);
    }
    KT_LOG(logLevel::Debug, "[translation] recording from %s|%s", device->name().c_str(), device->id().c_str());
    // The device stays as long as it records.
    const auto onFrame = [device, onSamples = std::move(onSamples)](const ZarAudioFrame& frame) {
      onSamples(frame.int16s(), Time(frame.times.elapsed));
    };
    auto started = device->start({kZarInt16, kSamplesPerSecond, 1}, {}, onFrame, std::move(onLost));
    if (!started) {
      KT_LOG(logLevel::Error, "[translation] The microphone doesn't record: %s", started.error.c_str());
      throw TranslationFailure(KT_REASON_MICROPHONE_NOT_RECORDING);
    }
    return std::make_unique<Recording>(std::move(started.activity), speaker_);
  }

  const rxcpp::observable<Speaker> speaker_;
};

}  // namespace

std::shared_ptr<IMicrophones> systemMicrophones(rxcpp::observable<Speaker> speaker) {
  return std::make_shared<SystemMicrophones>(std::move(speaker));
}

}  // namespace ovra5::translation
