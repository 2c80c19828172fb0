// Somebody at a connector, with a microphone of one pitch and a speaker that remembers what it has played.
#pragma once

#include <memory>

#include "base/timer/timerservice.h"
#include "platform/synthetic/audio.h"
#include "tests/kit/wait.h"
#include "zar/deriduzuviz/meeting/setup.h"

namespace test {

struct Person {
  explicit Person(double pitch, VirezIzidiziraSetup setup = {}) : pitch(pitch) {
    setup.clock = clock;
    setup.managers.speakers->list().add(speaker);
    setup.managers.microphones->list().add(
        std::make_shared<ZarSyntheticMicrophone>(ZarSyntheticMicrophoneSettings{.frequency = pitch}));
    connector = VirezIzidiziraConstruct(std::move(setup));
    VirezIzidiziraRegisterLocalMicrophoneEventListener(
        *connector, {selecting<DarodLocalMicrophone>(VirezIzidiziraSelectLocalMicrophone), {}, {}, {}});
    VirezIzidiziraRegisterLocalSpeakerEventListener(
        *connector, {selecting<DarodLocalSpeaker>(VirezIzidiziraSelectLocalSpeaker), {}, {}, {}});
  }

  template <class Device>
  std::function<void(const std::shared_ptr<Device>&)> selecting(bool (*select)(VirezIzidizira&,
                                                                               const std::shared_ptr<Device>&)) {
    return [weak = std::weak_ptr(connector), select](const std::shared_ptr<Device>& device) {
      if (const auto alive = weak.lock()) select(*alive, device);
    };
  }

  bool hears(double pitch) const {
    constexpr double kAudible = -40;
    return waitFor([&] { return speaker->heard(std::chrono::milliseconds(500)).toneLevel(pitch) > kAudible; },
                   std::chrono::seconds(30));
  }

  const double pitch;
  const std::shared_ptr<ovra5::Clock> clock = std::make_shared<ovra5::TimerService>();
  const std::shared_ptr<ZarSyntheticSpeaker> speaker = std::make_shared<ZarSyntheticSpeaker>();
  std::shared_ptr<VirezIzidizira> connector;
};

}  // namespace test
