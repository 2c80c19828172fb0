#include "platform/synthetic/audio.h"

#include <semaphore>

#include "tests/zar/deriduzuviz/devices/fakes.h"
#include "zar/deriduzuviz/devices/microphone.h"
#include "zar/deriduzuviz/devices/speaker.h"
#include "zar/deriduzuviz/devices/virtualaudio.h"

namespace {

using namespace test;
using testing::ElementsAre;
using testing::IsEmpty;

struct Audio : DeviceTest {
  void plugIn(ZarSyntheticMicrophoneSettings settings = {}) {
    capturer = std::make_shared<ZarSyntheticMicrophone>(std::move(settings));
    microphone = DarodLocalMicrophoneConstruct(host, capturer);
  }
  DarodAudioSource& source() { return DarodAudioSourceOf(*microphone); }
  bool isHeard(double frequency) {
    return waitFor([&] { return std::abs(player->heard(100ms).toneLevel(frequency) + 20) < 1; }, 60s);
  }
  /// Nobody but the test and the speaker hold the device, unless it is an echo reference.
  bool isEchoReference() { return player.use_count() > (speaker ? 2 : 1); }

  std::shared_ptr<ZarSyntheticMicrophone> capturer;
  std::shared_ptr<DarodLocalMicrophone> microphone;
  const std::shared_ptr<ZarSyntheticSpeaker> player = std::make_shared<ZarSyntheticSpeaker>();
  std::shared_ptr<DarodLocalSpeaker> speaker = DarodLocalSpeakerConstruct(host, player);
};

TEST_F(Audio, AToneArrivesInFramesWithItsEnergy) {
  const ZarAudioFormat format{kZarInt16, 32000, 2};
  plugIn({.frequency = 700, .level = -26, .format = format});
  EXPECT_TRUE(DarodAudioSourceAddToRemoteSpeaker(source(), listener));
  EXPECT_FALSE(DarodAudioSourceAddToRemoteSpeaker(source(), listener));
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));
  EXPECT_TRUE(listener->shared);
  EXPECT_EQ(listener->format.get(), format);

  ZarSound left{32000};
  for (const auto& frame : listener->await(10)) {
    EXPECT_EQ(frame.format, format);
    EXPECT_EQ(frame.duration(), 20ms);
    EXPECT_EQ(frame.energy, -26);
    for (std::size_t i = 0; i < frame.length; ++i) left.samples.push_back(ZarSampleToFloat(frame.int16s()[2 * i]));
  }
  EXPECT_NEAR(left.toneLevel(700), -26, 0.2);
  EXPECT_EQ(host->energies.get().at(0), -26);
  const auto stats = DarodAudioSourceGetStats(source()).value();
  EXPECT_THAT((std::array{stats.sampleRateSet, stats.bitsPerSample, stats.numberOfChannels}),
              ElementsAre(32000, 16, 2));
  EXPECT_EQ(stats.remoteSpeakerStreams.size(), 1u);

  EXPECT_TRUE(DarodAudioSourceRemoveFromRemoteSpeaker(source(), *listener));
  EXPECT_FALSE(DarodAudioSourceRemoveFromRemoteSpeaker(source(), *listener));
  EXPECT_THAT(host->settle(), ElementsAre(State::Stopped));
  EXPECT_FALSE(listener->shared || capturer->isRunning() || DarodAudioSourceGetStats(source()));
}

TEST_F(Audio, MutedNothingArrivesAndASettingChangedMeanwhileHolds) {
  plugIn({.isProcessed = true});
  DarodLocalMicrophoneSetVoiceProcessing(*microphone, false, 0);
  DarodLocalMicrophoneSetSelected(*microphone, true);
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));
  capturer->setRealRate(0);
  DarodAudioSourceAddToRemoteSpeaker(source(), listener);
  DarodLocalMicrophonePause(*microphone);
  EXPECT_THAT(host->settle(), ElementsAre(State::Paused));
  EXPECT_TRUE(listener->streamPaused);

  EXPECT_TRUE(capturer->step(20)) << "it goes on capturing";
  std::this_thread::sleep_for(100ms);
  EXPECT_TRUE(DarodLocalMicrophoneSetVoiceProcessing(*microphone, true, 3));
  DarodLocalMicrophoneResumeRemoteSpeaker(*microphone, *listener);
  EXPECT_THAT(host->settle(), IsEmpty());
  EXPECT_TRUE(listener->streamPaused);
  EXPECT_EQ(listener->frames.size(), 0u);

  capturer->setRealRate(std::nullopt);
  DarodLocalMicrophoneResume(*microphone);
  EXPECT_THAT(host->settle(), ElementsAre(State::Resumed, State::ConfigureSuccess));
  EXPECT_FALSE(listener->streamPaused);
  EXPECT_TRUE(DarodLocalMicrophoneGetVoiceProcessing(*microphone));
  EXPECT_TRUE(waitFor([&] { return listener->await(1).back().speech.has_value(); })) << "it is examined for speech";

  DarodLocalMicrophoneSetSignalType(*microphone, true);
  EXPECT_TRUE(listener->unprocessed);
  EXPECT_TRUE(waitFor([&] { return !listener->await(1).back().speech.has_value(); }));

  DarodLocalMicrophonePause(*microphone);
  EXPECT_THAT(host->settle(), ElementsAre(State::Paused));
  DarodAudioSourceRemoveFromRemoteSpeaker(source(), *listener);
  EXPECT_THAT(host->settle(), ElementsAre(State::Stopped)) << "selected, but nobody waits for its sound";
}

TEST_F(Audio, FramesThatWaitAreNotSentAfterAMute) {
  plugIn();
  capturer->setRealRate(0);
  std::counting_semaphore slow(0);
  std::atomic<int> sent = 0;
  listener->hook.set([&] { ++sent, slow.acquire(); });
  DarodAudioSourceAddToRemoteSpeaker(source(), listener);
  DarodLocalMicrophoneSetSelected(*microphone, true);
  host->settle();
  capturer->step(10);
  EXPECT_TRUE(waitFor([&] { return sent == 1; }));
  std::this_thread::sleep_for(100ms);
  DarodLocalMicrophonePause(*microphone);
  slow.release(5);
  EXPECT_FALSE(waitFor([&] { return sent > 1; }, 200ms));
  DarodLocalMicrophoneDisable(*microphone);
}

TEST_F(Audio, APausedRemoteSpeakerPausesANewStreamAndDecidesWhetherItIsSharedAgain) {
  plugIn();
  listener->paused = true;
  DarodAudioSourceAddToRemoteSpeaker(source(), listener);
  EXPECT_TRUE(listener->streamPaused);
  listener->shared = false;
  for (const bool mayResume : {false, true}) {
    listener->mayResume = mayResume;
    DarodLocalMicrophoneResume(*microphone);
    EXPECT_EQ(listener->shared, mayResume);
  }
}

TEST_F(Audio, AutomaticGainChangesTheLevel) {
  plugIn({.level = -30, .isProcessed = true});
  DarodLocalMicrophoneSetVoiceProcessing(*microphone, false, 0);
  DarodAudioSourceAddToRemoteSpeaker(source(), listener);
  EXPECT_EQ(listener->await(2).back().energy, -30);
  DarodLocalMicrophoneSetAutoGain(*microphone, true);
  EXPECT_TRUE(waitFor([&] { return listener->await(1).back().energy > -28; }));
}

TEST_F(Audio, AMicrophoneNeverReportsTheSameTwice) {
  plugIn();
  capturer->refuseToStart(true);
  for (const std::size_t reports : {1, 0}) {
    DarodLocalMicrophoneSetSelected(*microphone, true);
    EXPECT_EQ(host->settle(), std::vector(reports, State::ConfigureError));
  }
  capturer->refuseToStart(false);
  DarodAudioSourceAddToRemoteSpeaker(source(), listener);
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));
  capturer->breakDown();
  EXPECT_TRUE(waitFor([&] { return host->states.size() > 0; }));
  EXPECT_THAT(host->settle(), ElementsAre(State::UnableGetDeviceData));
}

TEST_F(Audio, ALowVolumeIsRaisedAndPutBack) {
  plugIn();
  const auto after = [&](bool toApp) {
    DarodLocalMicrophoneResetVolume(*microphone, toApp);
    return DarodLocalMicrophoneGetVolume(*microphone);
  };
  capturer->setVolume(30);
  EXPECT_THAT((std::array{after(true), after(true), after(false)}), ElementsAre(50, 50, 30));
  EXPECT_EQ(after(true), 50u);
  capturer->setVolume(80);
  EXPECT_EQ(after(false), 80u) << "somebody has changed it during the meeting";
  capturer->setVolume(70);
  EXPECT_THAT((std::array{after(true), after(false)}), ElementsAre(70, 70));
  const auto boostAfter = [&](bool toApp) {
    DarodLocalMicrophoneResetBoost(*microphone, toApp);
    return capturer->boost();
  };
  capturer->setBoost(20);
  EXPECT_THAT((std::array{boostAfter(true), boostAfter(true), boostAfter(false)}), ElementsAre(12, 12, 20));
  DarodLocalMicrophoneSetMaxBoostLevel(*microphone, 25);
  EXPECT_THAT((std::array{boostAfter(true), boostAfter(false)}), ElementsAre(20, 20));

  DarodLocalMicrophoneSetMaxBoostLevel(*microphone, 12);
  DarodLocalMicrophoneSetVolume(*microphone, 10);
  EXPECT_EQ(after(true), 10u);
  EXPECT_EQ(boostAfter(true), 20) << "the application decides now";
}

TEST_F(Audio, WhatTheSystemTakesAwayComesBackByItselfOrWhenItIsResumed) {
  plugIn();
  DarodLocalMicrophoneSetSelected(*microphone, true);
  DarodAudioSourceAddToRemoteSpeaker(source(), listener);
  DarodLocalSpeakerSetSelected(*speaker, true);
  EXPECT_THAT(host->settle(), ElementsAre(State::Started, State::Started));
  const auto tells = [&](State state) {
    EXPECT_TRUE(waitFor([&] { return host->states.size() > 0; }));
    EXPECT_THAT(host->settle(), ElementsAre(state));
  };
  for (const bool isTaken : {true, false, true}) {
    capturer->interrupt(isTaken);
    tells(isTaken ? State::Paused : State::Resumed);
    EXPECT_EQ(listener->streamPaused, isTaken);
    EXPECT_EQ(DarodLocalMicrophoneIsInterrupted(*microphone), isTaken);
    player->interrupt(isTaken);
    tells(isTaken ? State::Stopped : State::Started);
    EXPECT_EQ(DarodLocalSpeakerIsInterrupted(*speaker), isTaken);
  }
  DarodLocalMicrophoneResume(*microphone);
  tells(State::Resumed);
  DarodLocalSpeakerResume(*speaker);
  tells(State::Started);
  EXPECT_FALSE(listener->streamPaused || DarodLocalMicrophoneIsInterrupted(*microphone) ||
               DarodLocalSpeakerIsInterrupted(*speaker));
  EXPECT_EQ(capturer->starts() + player->starts(), 4u);

  DarodLocalMicrophonePause(*microphone);
  tells(State::Paused);
  for (const bool isTaken : {true, false}) capturer->interrupt(isTaken);
  std::this_thread::sleep_for(50ms);
  EXPECT_TRUE(listener->streamPaused) << "the user's mute stays";
}

TEST_F(Audio, WhatBreaksOffWhileItIsTakenAwayIsHeardWhenItStartsAgain) {
  plugIn();
  DarodAudioSourceAddToRemoteSpeaker(source(), listener);
  DarodAudioSourceAddToLocalSpeaker(source(), speaker);
  host->settle();
  capturer->interrupt(true);
  player->interrupt(true);
  EXPECT_TRUE(waitFor(
      [&] { return DarodLocalMicrophoneIsInterrupted(*microphone) && DarodLocalSpeakerIsInterrupted(*speaker); }));
  capturer->breakDown();
  player->breakDown();
  EXPECT_TRUE(waitFor([&] { return !DarodAudioSourceGetStats(source()) && !DarodLocalSpeakerGetStats(*speaker); }));
  host->settle();

  DarodLocalMicrophoneSetSelected(*microphone, true);
  DarodLocalSpeakerSetSelected(*speaker, true);
  EXPECT_THAT(host->settle(), ElementsAre(State::Started, State::Started));
  EXPECT_FALSE(listener->streamPaused);
  EXPECT_TRUE(isHeard(440));
}

TEST_F(Audio, WhenAMicrophonePairs) {
  const struct {
    const char* why;
    int mode;
    bool isContent, isKnownPair, pairs;
  } cases[] = {{"mode 0", 0, false, false, true},
               {"mode 1", 1, false, false, true},
               {"mode 2", 2, false, false, false},
               {"content", 0, true, false, false},
               {"a headset", 0, false, true, false}};
  for (const auto& c : cases) {
    plugIn();
    DarodLocalMicrophoneSetVoiceProcessing(*microphone, true, c.mode);
    DarodLocalMicrophoneSetSignalType(*microphone, c.isContent);
    host->knowsPair = c.isKnownPair;
    EXPECT_EQ(DarodLocalMicrophoneSetEchoCancellation(*microphone, speaker, true), c.pairs) << c.why;
    EXPECT_EQ(isEchoReference(), c.pairs) << c.why;
  }
}

TEST_F(Audio, EitherSideEndsAPairing) {
  const std::function<void()> endings[] = {
      [&] { EXPECT_FALSE(DarodLocalMicrophoneSetEchoCancellation(*microphone, speaker, false)); },
      [&] { DarodLocalMicrophoneSetSignalType(*microphone, true); }, [&] { DarodLocalMicrophoneDisable(*microphone); },
      [&] { DarodLocalSpeakerDisable(*speaker); }, [&] { speaker = nullptr; }};
  for (const auto& end : endings) {
    plugIn({.isProcessed = true});
    speaker = DarodLocalSpeakerConstruct(host, player);
    DarodAudioSourceAddToRemoteSpeaker(source(), listener);
    EXPECT_TRUE(DarodLocalMicrophoneSetEchoCancellation(*microphone, speaker, true));
    listener->await(2);
    end();
    EXPECT_TRUE(waitFor([&] { return !isEchoReference(); })) << &end - endings;
  }
}

TEST_F(Audio, ASpeakerPlaysWhileItIsSelectedOrHasStreams) {
  DarodLocalSpeakerSetSelected(*speaker, true);
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));
  auto stream = DarodLocalSpeakerAddStream_(speaker, "Ann", "Headset", 2);
  DarodLocalSpeakerSetSelected(*speaker, false);
  EXPECT_THAT(host->settle(), IsEmpty());
  EXPECT_EQ(DarodLocalSpeakerGetStats(*speaker)->sampleRateSet, 48000u);

  DarodLocalSpeakerPause(*speaker);
  EXPECT_THAT(host->settle(), ElementsAre(State::Stopped));
  const auto frame = ZarAudioFrameOf(std::vector<std::int16_t>(800, 1000), 8000, 1);
  DarodLocalSpeakerStreamPlayFrame(*stream, frame);
  player->refuseToStart(true);
  DarodLocalSpeakerResume(*speaker);
  EXPECT_THAT(host->settle(), ElementsAre(State::ConfigureError));
  player->refuseToStart(false);
  player->setRealRate(0);
  DarodLocalSpeakerResume(*speaker);
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));

  DarodLocalSpeakerStreamPlayFrame(*stream, frame);
  player->step(3);
  const auto stats = DarodLocalSpeakerStreamGetStats(*stream);
  EXPECT_EQ(stats.name, "Ann - Headset");
  EXPECT_EQ(stats.played, 30'000'000u);
  EXPECT_NEAR(stats.delay, 85e6, 16e6) << "70 ms wait here, and up to 30 in the device";
  EXPECT_EQ(stats.lastEnergy, -30);
  EXPECT_TRUE(stats.isActive);

  stream = nullptr;
  EXPECT_THAT(host->settle(), ElementsAre(State::Stopped));
  DarodLocalSpeakerDisable(*speaker);
  EXPECT_EQ(DarodLocalSpeakerAddStream_(speaker, "Ann", "Headset", 2), nullptr);
}

TEST_F(Audio, OnlyAParticipantsReserveGrowsAndAPauseIsSilentAtOnce) {
  player->setRealRate(0);
  const auto far = DarodLocalSpeakerAddStream_(speaker, "Ann", "Headset", 2);
  const auto near = DarodLocalSpeakerAddStream_(speaker, std::nullopt, "Microphone", 1);
  host->settle();
  const auto play = [&] {
    for (const auto& stream : {far, near})
      DarodLocalSpeakerStreamPlayFrame(*stream, ZarAudioFrameOf(std::vector<float>(4800, 0.25f), 48000, 1));
  };
  for (int burst = 0; burst < 11; ++burst) {
    play();
    player->step(12);  // both run dry
  }
  play();
  EXPECT_GT(DarodLocalSpeakerStreamGetStats(*far).lowThreshold, DarodLocalSpeakerStreamGetStats(*near).lowThreshold);

  host->postTask([&] {  // so the worker can't stop it yet
    DarodLocalSpeakerPause(*speaker);
    player->step(2);
  });
  host->settle();
  EXPECT_EQ(ZarAudioEnergy(player->heard(10ms).samples), kZarSilentEnergy);
}

TEST_F(Audio, AMicrophoneIsHeardOnALocalSpeaker) {
  plugIn({.format = {kZarInt16, 16000, 1}});
  EXPECT_TRUE(DarodAudioSourceAddToLocalSpeaker(source(), speaker));
  EXPECT_TRUE(isHeard(440));
  host->settle();
  EXPECT_EQ(DarodAudioSourceGetStats(source())->localSpeakerStreams.at(0).name, "LOCAL - Synthetic microphone");
  EXPECT_TRUE(DarodAudioSourceRemoveFromLocalSpeaker(source(), *speaker));
  EXPECT_TRUE(waitFor([&] { return !player->isRunning() && !capturer->isRunning(); }));
}

TEST_F(Audio, TheLoopbackFeedsAVirtualSourceUntilItIsDropped) {
  ZarDeviceManagers managers;
  auto loopback = DarodVirtualLoopbackConstruct(host);
  EXPECT_FALSE(DarodVirtualLoopbackStart(*loopback, managers));
  const ZarAudioFormat format{kZarInt16, 44100, 2};
  plugIn({.frequency = 1000, .format = format});
  managers.loopback = [&] { return capturer; };
  capturer->refuseToStart(true);
  EXPECT_FALSE(DarodVirtualLoopbackStart(*loopback, managers));
  EXPECT_FALSE(DarodVirtualLoopbackSetEchoCancellation(*loopback, speaker, true));
  capturer->refuseToStart(false);
  ASSERT_TRUE(DarodVirtualLoopbackStart(*loopback, managers));

  const auto shared = DarodVirtualLoopbackGetVirtualAudioSource(*loopback);
  auto& sound = DarodAudioSourceOf(*shared);
  EXPECT_FALSE(DarodVirtualAudioSourceSendFrame(*shared, {}));
  for (const bool selected : {true, false}) {
    DarodVirtualAudioSourceSetSelected(*shared, selected);
    EXPECT_EQ(DarodVirtualAudioSourceIsSelected(*shared), selected);
  }
  DarodVirtualAudioSourceSetAudioContentShare(*shared, true);
  for (int twice = 0; twice < 2; ++twice) EXPECT_TRUE(DarodAudioSourceAddToRemoteSpeaker(sound, listener));
  EXPECT_TRUE(listener->unprocessed && DarodVirtualAudioSourceIsSelected(*shared));
  EXPECT_EQ(listener->await(1).at(0).format, format);
  EXPECT_EQ(DarodAudioSourceGetStats(sound)->bitsPerSample, 16u);
  DarodAudioSourceAddToLocalSpeaker(sound, speaker);
  EXPECT_TRUE(isHeard(1000));

  EXPECT_TRUE(DarodVirtualLoopbackSetEchoCancellation(*loopback, speaker, true));
  EXPECT_TRUE(isEchoReference());
  loopback = nullptr;
  EXPECT_FALSE(capturer->isRunning() || isEchoReference());
  DarodAudioSourceRemoveFromRemoteSpeaker(sound, *listener);
  DarodAudioSourceRemoveFromLocalSpeaker(sound, *speaker);
  host->settle();
  EXPECT_FALSE(DarodVirtualAudioSourceIsSelected(*shared));
  EXPECT_TRUE(DarodVirtualAudioSourceSendFrame(*shared, {})) << "it stays started";
}

}  // namespace
