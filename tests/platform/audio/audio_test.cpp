#include <gmock/gmock.h>

#include <cmath>
#include <numbers>
#include <numeric>
#include <random>

#include "platform/audio/jitterbuffer.h"
#include "platform/audio/mixer.h"
#include "platform/audio/voiceprocessor.h"
#include "platform/synthetic/audio.h"
#include "tests/platform/audio/speech.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

/// One sample is a millisecond.
struct JitterBuffer : testing::Test {
  void push(milliseconds length) { buffer.push(std::vector<float>(length.count(), 0.5f)); }
  /// How many blocks of 10 ms it had nothing for.
  int pull(milliseconds length) {
    int silent = 0;
    for (; length > 0s; length -= 10ms) {
      std::vector<float> mix(10);
      silent += !buffer.pull(mix);
    }
    return silent;
  }
  /// Sound that comes in pieces of this length.
  int run(milliseconds time, milliseconds piece) {
    int silent = 0;
    for (; time > 0s; time -= piece) {
      push(piece);
      silent += pull(piece);
    }
    return silent;
  }
  /// Every tenth frame is so late that it holds up the next four.
  int runUnevenly(milliseconds time) {
    int silent = 0;
    for (; time > 0s; time -= 200ms) {
      silent += run(100ms, 20ms) + pull(100ms);
      push(100ms);
    }
    return silent;
  }

  ZarJitterBuffer buffer{{kZarFloat32, 1000, 1}};
};

TEST_F(JitterBuffer, EvenSoundWaitsOnceAndAShortOneIsPlayedToo) {
  EXPECT_EQ(run(10s, 20ms), 2);
  EXPECT_EQ(buffer.statistics().delay, 20ms);
  pull(1s);
  EXPECT_FALSE(buffer.statistics().isActive);
  push(10ms);
  pull(50ms);
  EXPECT_EQ(buffer.statistics().played, 10010ms);
  EXPECT_EQ(buffer.statistics().underruns, 0u) << "a pause is no underrun";
}

TEST_F(JitterBuffer, GrowsWithJitterAndShrinksAfterIt) {
  EXPECT_GT(runUnevenly(2s), 2);
  EXPECT_GT(buffer.statistics().underruns, 0u);
  EXPECT_GT(buffer.statistics().lowThreshold, 40ms);
  EXPECT_EQ(runUnevenly(20s), 0);
  EXPECT_EQ(run(15s, 20ms) + runUnevenly(1s), 0) << "jitter that recurs keeps the buffer large for a while";
  EXPECT_EQ(run(25s, 20ms), 0);
  EXPECT_EQ(buffer.statistics().lowThreshold, 40ms);
  EXPECT_LE(buffer.statistics().delay, 30ms);

  buffer.setAdaptive(false);
  runUnevenly(2s);
  EXPECT_EQ(buffer.statistics().lowThreshold, 40ms);
}

TEST_F(JitterBuffer, TheDelayOfASingleStallIsSoonGivenBack) {
  for (const auto stall : {60ms, 160ms, 280ms, 1000ms}) {
    run(25s, 20ms);
    pull(stall);
    for (auto left = stall; left > 0s; left -= 20ms) push(20ms);
    EXPECT_EQ(run(7s, 20ms), 0) << stall.count();
    EXPECT_LE(buffer.statistics().delay, 30ms) << stall.count();
  }
}

TEST_F(JitterBuffer, AGreatReserveDoesNotLengthenAGap) {
  runUnevenly(5s);
  ASSERT_GT(buffer.statistics().lowThreshold, 100ms);
  while (pull(10ms) == 0) continue;
  EXPECT_EQ(run(1s, 20ms), 2) << "playback resumes without filling the reserve first";
}

TEST_F(JitterBuffer, PausesAreNoJitter) {
  for (int sentence = 0; sentence < 30; ++sentence) {
    run(1500ms, 20ms);
    pull(500ms);
  }
  EXPECT_EQ(buffer.statistics().lowThreshold, 40ms);
}

TEST(JitterBufferSkips, AreCutAtWholePeriodsOfAVoice) {
  constexpr int kRate = 48000, kBlock = 480;
  for (const double pitch : {85., 150., 250.}) {
    ZarJitterBuffer buffer({kZarFloat32, kRate, 2});
    std::vector<float> sound, played;
    for (int i = 0; i < kRate / 2; ++i)
      sound.insert(sound.end(), 2, std::sin(2 * std::numbers::pi * pitch * i / kRate));
    buffer.push(sound);
    for (std::vector<float> mix; mix.assign(2 * kBlock, 0), buffer.pull(mix);)
      for (int i = 0; i < kBlock; ++i) played.push_back(mix[2 * i]);
    ASSERT_LT(played.size(), kRate * 0.4) << "it has hurried";
    // A quarter of a period apart, the squares of an unbroken sine add up to one.
    const std::size_t quarter = std::lround(kRate / pitch / 4);
    for (std::size_t i = kBlock; i < played.size() - 3 * kBlock; ++i)
      ASSERT_NEAR(std::hypot(played[i], played[i + quarter]), 1, 0.03) << pitch << " Hz, sample " << i;
  }
}

TEST_F(JitterBuffer, AFloodIsBoundedAndCaughtUpWith) {
  push(2000ms);
  EXPECT_EQ(buffer.statistics().delay, 500ms);
  EXPECT_EQ(buffer.statistics().overruns, 1u);
  pull(20ms);
  EXPECT_EQ(run(500ms, 20ms), 0);
  EXPECT_LE(buffer.statistics().delay, buffer.statistics().highThreshold);
}

TEST(Mixer, AddsClipsAndMutes) {
  ZarAudioMixer mixer({kZarFloat32, 8000, 2});
  auto one = mixer.addStream(), other = mixer.addStream();
  one->play(ZarAudioFrameOf(std::vector<std::int16_t>(800, 8192), 8000, 1));
  std::vector<float> stereo;
  while (stereo.size() < 1600) stereo.insert(stereo.end(), {0.9f, -0.5f});
  other->play(ZarAudioFrameOf(stereo, 8000, 2));
  const auto next = [&] {
    const auto block = mixer.mix({});
    return std::pair(block.floats()[158], block.floats()[159]);
  };
  EXPECT_EQ(next(), std::pair(1.f, -0.25f));
  mixer.setMuted(true);
  EXPECT_EQ(next(), std::pair(0.f, 0.f));
  mixer.setMuted(false);
  other = nullptr;
  EXPECT_EQ(next(), std::pair(0.25f, 0.25f));
}

TEST(Mixer, WhatTheRouterLeavesOutIsNotLateButWhatFollowsMayBe) {
  for (const auto late : {0ms, 100ms}) {
    ZarAudioMixer mixer({kZarFloat32, 8000, 1});
    const auto stream = mixer.addStream();
    std::vector<ZarAudioFrame> heldUp;
    auto played = 0ns;
    for (auto sent = 0ms; sent < 20s; sent += 20ms) {
      if (sent == 10s) played = stream->statistics().played;
      const auto time = sent % 2000ms;
      if (time >= 100ms) {
        heldUp.push_back(ZarAudioFrameOf(std::vector<std::int16_t>(160, 8192), 8000, 1));
        heldUp.back().times.elapsed = sent;
      }
      if (time >= 100ms + late)
        for (const auto& frame : std::exchange(heldUp, {})) stream->play(frame);
      for (int i = 0; i < 2; ++i) mixer.mix({});
    }
    EXPECT_EQ(stream->statistics().lowThreshold > 40ms, late > 0ms);
    EXPECT_GE(stream->statistics().played - played, 9450ms) << "the silence is no longer than what was left out";
  }
}

struct Echo : testing::Test {
  static constexpr std::size_t kBlock = 480, kSecond = 48000;

  /// What the recording makes of a room in which the speaker plays `far`, later than it says, and somebody says `near`.
  std::vector<float> record(const std::vector<float>& near, milliseconds ahead, milliseconds later = 0ms) {
    const auto speaker = std::make_shared<ZarSyntheticSpeaker>();
    const auto stream = speaker->addStream();
    ZarVoiceProcessor processor(48000, 1);
    processor.configure({.echoReference = speaker, .preferSilence = prefersSilence});
    std::mt19937 random;
    std::vector<float> air(far.size() + kSecond), recorded;
    for (std::size_t at = 0; at < far.size(); at += kBlock) {
      const auto now = std::chrono::steady_clock::time_point(1h + at / kBlock * 10ms);
      stream->play(ZarAudioFrameOf(std::vector(&far[at], &far[at] + kBlock), 48000, 1));
      const auto played = speaker->mixer().mix(now + ahead);
      for (const auto& [late, gain] : {std::pair(100, .4f), {700, -.2f}, {2100, .08f}}) {
        float* const echo = &air[at + (ahead + later).count() * 48 + late];
        std::ranges::transform(played.floats(), std::span(echo, kBlock), echo,
                               [gain](float a, float b) { return a * gain + b; });
      }
      std::vector<float> block(kBlock);
      for (std::size_t i = 0; i < kBlock; ++i) block[i] = air[at + i] + near[at + i] + (random() % 201 - 100.) * 3e-6;
      processor.process(block, now);
      recorded.insert(recorded.end(), block.begin(), block.end());
    }
    echoEnergy = energyAtEnd(std::span(air).first(far.size()));
    return recorded;
  }
  static int energyAtEnd(std::span<const float> sound) { return ZarAudioEnergy(sound.subspan(25 * kSecond)); }

  std::vector<float> far = test::speech("en", test::kLongSentence, 30);
  bool prefersSilence = false;
  int echoEnergy = 0;
};

TEST_F(Echo, IsTakenOutWhateverTheSpeakersLatency) {
  for (const auto& [ahead, later] : {std::pair(20ms, 0ms), {200ms, 0ms}, {20ms, 200ms}, {20ms, 400ms}}) {
    const int left = energyAtEnd(record(std::vector<float>(far.size()), ahead, later));
    EXPECT_GE(echoEnergy - left, 35) << ahead.count() << ' ' << later.count();
  }
}

TEST_F(Echo, TheNearVoiceGetsThrough) {
  const auto near =
      test::speech("en+f3", "May I interrupt you for a moment, I have a question about those numbers", 30);
  EXPECT_GE(energyAtEnd(record(near, 60ms)), energyAtEnd(near) - 6);
}

TEST_F(Echo, SilenceIsPreferredOnlyToAnEchoThatIsNotFoundYet) {
  prefersSilence = true;
  const auto second = [](auto& sound, int number) { return std::span(sound).subspan(number * kSecond, kSecond); };
  auto near = test::speech("en+f3", "May I begin", 30);
  for (int i = 3; i < 28; ++i) std::ranges::fill(second(near, i), 0.f);
  for (int i = 0; i < 3; ++i) std::ranges::fill(second(far, i), 0.f);
  for (const auto later : {0ms, 200ms}) {
    const auto recorded = record(near, 20ms, later);
    for (int i = 0; i < 30; ++i) {
      const int energy = ZarAudioEnergy(second(recorded, i)), voice = ZarAudioEnergy(second(near, i));
      const bool speaks = voice > kZarSilentEnergy;
      EXPECT_TRUE(speaks ? energy >= voice - 6 : energy < -50) << later.count() << ", second " << i << ": " << energy;
    }
  }
}

TEST(VoiceProcessor, KeepsTheChannelsApart) {
  ZarVoiceProcessor processor(48000, 2);
  processor.configure({.voice = true, .autoGain = true, .echoReference = std::make_shared<ZarSyntheticSpeaker>()});
  float left = 0, right = 0;
  for (int i = 0; i < 100; ++i) {
    std::vector<float> block(960);
    for (int j = 0; j < 480; ++j) block[2 * j] = 0.3f * std::sin(2 * std::numbers::pi * 500 * j / 48000);
    processor.process(block, std::chrono::steady_clock::time_point(1h + i * 10ms));
    for (int j = 0; j < 480; ++j) left = std::max(left, block[2 * j]), right = std::max(right, block[2 * j + 1]);
  }
  EXPECT_GT(left, 0.1f);
  EXPECT_LT(right, 0.01f);
}

TEST(VoiceProcessor, GainRaisesAQuietVoice) {
  auto sound = test::speech("en", test::kLongSentence, 30);
  for (float& sample : sound) sample /= 10;
  const int before = ZarAudioEnergy(sound);
  ZarVoiceProcessor processor(48000, 1);
  processor.configure({.voice = true, .autoGain = true});
  int spoken = 0;
  for (std::size_t at = 0; at < sound.size(); at += 480) spoken += processor.process({&sound[at], 480}, {}).value();
  EXPECT_GE(ZarAudioEnergy(std::span(sound).subspan(25 * 48000)), before + 18);
  EXPECT_GT(spoken, 1500);
}

TEST(VoiceProcessor, TakesTheNoiseOut) {
  std::mt19937 random;
  std::vector<float> sound(6 * 48000);
  for (float& sample : sound) sample = (random() % 2001 - 1000.f) * 1e-5f;
  const int before = ZarAudioEnergy(sound);
  ZarVoiceProcessor processor(48000, 1);
  processor.configure({.voice = true});
  for (std::size_t at = 0; at < sound.size(); at += 480) processor.process({&sound[at], 480}, {});
  EXPECT_LE(ZarAudioEnergy(std::span(sound).subspan(3 * 48000)), before - 8);
}

}  // namespace
