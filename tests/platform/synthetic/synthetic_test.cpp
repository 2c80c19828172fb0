#include <gmock/gmock.h>

#include <cstdlib>
#include <future>

#include "platform/devices/devices.h"
#include "platform/synthetic/devices.h"
#include "platform/synthetic/picture.h"
#include "tests/kit/files.h"
#include "tests/kit/process.h"
#include "tests/kit/wait.h"

namespace {

using namespace std::chrono_literals;

TEST(Picture, IsReadAtAnySizeAndItsDamageMeasured) {
  ZarBufferPool pool;
  const ZarPictureLabel label{63, 1000000};
  const auto original = *ZarPictureDraw(label, {1280, 720}, pool);
  for (const ZarVideoSize size : {ZarVideoSize{64, 36}, {333, 187}, {1280, 720}}) {
    const auto scaled = *ZarVideoFrameScale(original, size, pool);
    EXPECT_EQ(ZarPictureRead(scaled), label);
    EXPECT_EQ(ZarPicturePsnr(scaled, original.size()), 128);
  }
  EXPECT_GT(ZarPicturePsnr(*ZarVideoFrameScale(original, {640, 360}, pool)), 40);

  const ZarVideoCanvas damaged{*ZarPictureDraw(label, {320, 180}, pool)};
  for (int i = 0; i < 320 * 180; ++i) damaged.data(0)[i] += i % 2 ? 8 : -8;
  EXPECT_NEAR(ZarPicturePsnr(damaged.frame).value(), 20 * std::log10(255 / 8.), 0.01);
  for (const int blank : {0, 255}) {
    std::memset(damaged.data(0), blank, 320 * 180);
    EXPECT_EQ(ZarPictureRead(damaged.frame), std::nullopt);
  }
}

TEST(SyntheticDevices, AreOfferedOnlyWhenAskedFor) {
  for (const char* const nothing : {"", static_cast<const char*>(nullptr)}) {
    nothing ? setenv("KTLITE_SYNTHETIC_DEVICES", nothing, 1) : unsetenv("KTLITE_SYNTHETIC_DEVICES");
    EXPECT_TRUE(ZarSystemDeviceManagers().cameras->list().devices().empty());
  }
}

TEST(SyntheticDevices, FollowTheSettingAndLeaveAFileForOthers) {
  const test::ScratchFolder folder;
  const auto file = folder / "heard.wav";
  setenv("KTLITE_SYNTHETIC_DEVICES", ("pictures=1,picture=7,lines=400,level=9,tone=660,wav=" + file.string()).c_str(),
         1);
  const auto managers = ZarSystemDeviceManagers();

  const auto camera = managers.cameras->list().devices().at(0);
  EXPECT_EQ(camera->capabilities().back().size, (ZarVideoSize{640, 360}));
  std::promise<std::optional<ZarPictureLabel>> label;
  const auto onFrame = [&](const ZarVideoFrame& frame) {
    if (const auto read = ZarPictureRead(frame); read && read->number == 1) label.set_value(read);
  };
  const auto capture = camera->start({{640, 360}, 33ms}, onFrame, {});
  EXPECT_EQ(label.get_future().get(), (ZarPictureLabel{7, 1}));

  const auto speaker = managers.speakers->list().devices().at(0);
  const auto playback = speaker->start({});
  const auto microphone = ZarSystemMicrophone(managers.microphones->list().devices().at(0)->id());
  const auto recording = microphone->start({kZarInt16, 16000, 1}, {.voice = true},
                                           [stream = speaker->addStream()](auto& frame) { stream->play(frame); }, {});
  EXPECT_EQ(ZarSystemMicrophone("another"), nullptr);
  ASSERT_TRUE(test::waitFor([&] { return std::abs(ZarWavRead(file)->last(200ms).toneLevel(660) + 20) < 0.5; }, 60s));
  EXPECT_LT(ZarWavRead(file)->toneLevel(440), -45);

  const char* const script =
      "import sys, wave; w = wave.open(sys.argv[1]); print(*w.getparams()[:3], w.getnframes() > 0)";
  EXPECT_EQ(test::run({"python3", "-c", script, file}), "1 2 48000 True\n");
}

TEST(SyntheticDevices, OnTheClockTellHowLongThingsHaveTravelled) {
  const auto devices = ZarSyntheticDevicesFrom("clocked=1,tone=530");
  std::promise<ZarVideoFrame> first;
  const auto capture = devices.camera->start({{320, 180}, 33'333'333ns},
                                             [&, isFirst = true](const ZarVideoFrame& frame) mutable {
                                               if (std::exchange(isFirst, false)) first.set_value(frame);
                                             },
                                             {});
  const auto label = ZarPictureRead(first.get_future().get()).value();
  const auto now = std::chrono::steady_clock::now();
  EXPECT_LT(ZarPictureAge(label, now), 10s);
  EXPECT_EQ(ZarPictureAge(label, now + 1234ms) - ZarPictureAge(label, now), 1234ms);

  // Straight from the microphone's own samples, each put where a speaker 130 ms later would have recorded it.
  ZarSound heard{16000, std::vector<float>(3 * 16000)};
  std::atomic<int> frames = 0;
  auto recording = devices.microphone->start({kZarFloat32, 16000, 1}, {},
                                             [&](const ZarAudioFrame& frame) {
                                               std::size_t at =
                                                   frame.format.samplesIn((frame.times.elapsed + 130ms) % 3s);
                                               for (const float sample : frame.floats())
                                                 heard.samples[at++ % heard.samples.size()] = sample;
                                               ++frames;
                                             },
                                             {});
  ASSERT_TRUE(test::waitFor([&] { return frames.load() * ZarAudioCapturer::kFrameInterval > 3s; }, 60s));
  recording = {};
  EXPECT_THAT(heard.beepDelays(530), testing::ElementsAre(testing::AllOf(testing::Ge(128ms), testing::Le(134ms)),
                                                          testing::AllOf(testing::Ge(128ms), testing::Le(134ms))));
  EXPECT_THAT(ZarSound{}.beepDelays(530), testing::IsEmpty());
}

}  // namespace
