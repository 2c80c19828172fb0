#include "src/translation/microphones.h"

#include <utility>

#include "base/log/log.h"
#include "platform/devices/devices.h"

namespace ovra5::translation {
namespace {

class SystemMicrophones final : public IMicrophones {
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
    return std::move(started.activity);
  }
};

}  // namespace

std::shared_ptr<IMicrophones> systemMicrophones() { return std::make_shared<SystemMicrophones>(); }

}  // namespace ovra5::translation
