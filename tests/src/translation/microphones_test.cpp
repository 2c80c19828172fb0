#include "src/translation/microphones.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>

#include "platform/synthetic/audio.h"
#include "tests/kit/soundserver.h"
#include "tests/kit/wait.h"

namespace {

using namespace ovra5::translation;

TEST(SystemMicrophonesTest, ChoosesByIdThenByNameThenTheDefaultAndReportsALoss) {
  const test::SoundServer server;
  const auto microphones = systemMicrophones(rxcpp::sources::from(Speaker()));
  // Taking a device away shows whether it was the chosen one.
  const std::pair<MicDeviceInfo, bool> cases[] = {{{"Headset", "mic"}, false},
                                                  {{"other", "headset"}, true},
                                                  {{"Headset", "gone"}, true},
                                                  {{"other", "gone"}, false},
                                                  {{"other", "headset", true}, true}};
  for (const auto& [mic, isHeadset] : cases) {
    SCOPED_TRACE(mic.deviceName + "|" + mic.deviceId);
    const auto module = server.control({"load-module", "module-remap-source", "master=room.monitor",
                                        "source_name=headset", "source_properties=device.description=Headset"});
    std::atomic<std::size_t> samples = 0;
    std::atomic<bool> isLost = false;
    const auto recording = microphones->record(
        mic, [&](auto more, auto) { samples += more.size(); }, [&](const auto&) { isLost = true; });
    ASSERT_TRUE(test::waitFor([&] { return samples > 0; }));
    server.control({"unload-module", std::to_string(std::stoi(module))});
    const auto later = samples + kSamplesPerSecond / 2;
    ASSERT_TRUE(test::waitFor([&] { return isLost || samples > later; }));
    EXPECT_EQ(isLost, isHeadset);
  }
  EXPECT_THROW(microphones->record({"Headset", "gone", true}, {}, {}), TranslationFailure);
}

TEST(SystemMicrophonesTest, TakesNothingForSpeechThatMayComeFromTheSpeakerOfTheMoment) {
  setenv("KTLITE_SYNTHETIC_DEVICES", "processed=1", true);
  const auto loudspeaker = std::make_shared<ZarSyntheticSpeaker>();
  const auto sound = loudspeaker->addStream();
  const auto playback = loudspeaker->start({});
  const rxcpp::subjects::behavior<Speaker> speaker{Speaker()};
  std::atomic<int> peak = 0;
  const auto onSamples = [&](auto samples, auto) { peak = *std::ranges::max_element(samples); };
  const auto recording = systemMicrophones(speaker.get_observable())->record({}, onSamples, {});
  for (const auto& selected : {Speaker(), Speaker(loudspeaker), Speaker()}) {
    speaker.on_next(selected);
    EXPECT_TRUE(test::waitFor([&] {
      sound->play(ZarAudioFrameOf(std::vector(960, 0.3f), 48000, 1));
      return (peak == 0) == (selected.lock() != nullptr);
    }));
  }
  unsetenv("KTLITE_SYNTHETIC_DEVICES");
}

}  // namespace
