// Microphones and speakers on a real sound server, judged by its own tools.
#include "tests/kit/soundserver.h"

#include <cstring>
#include <numbers>

#include "tests/platform/audio/speech.h"
#include "tests/platform/devicemanager/events.h"
#include "tests/zar/deriduzuviz/devices/fakes.h"
#include "zar/deriduzuviz/devices/microphone.h"
#include "zar/deriduzuviz/devices/speaker.h"
#include "zar/deriduzuviz/devices/virtualaudio.h"

namespace {

using namespace test;
using testing::ElementsAre;

std::vector<float> tone(double frequency, const ZarAudioFormat& format, int seconds) {
  std::vector<float> samples;
  for (std::size_t i = 0; i < format.sampleRate * seconds; ++i) {
    const double phase = 2 * std::numbers::pi * frequency * i / format.sampleRate;
    samples.insert(samples.end(), format.channels, 0.1 * std::numbers::sqrt2 * std::sin(phase));  // -20 dBFS
  }
  return samples;
}

/// Plays the samples over and over, in frames of 20 ms, as a far end would.
std::unique_ptr<ZarActivity> keepPlaying(std::shared_ptr<DarodLocalSpeakerStream> stream, std::vector<float> samples,
                                         ZarAudioFormat format) {
  return ZarStartThread("far end", [=](ZarWaiter& waiter) {
    const std::size_t length = format.samplesIn(20ms) * format.channels;
    auto due = std::chrono::steady_clock::now();
    for (std::size_t at = 0; waiter.sleepUntil(due += 20ms); at = (at + length) % samples.size())
      DarodLocalSpeakerStreamPlayFrame(*stream, ZarAudioFrameOf(std::span(samples).subspan(at, length), format));
  });
}

ZarSound soundOf(const std::vector<ZarAudioFrame>& frames) {
  ZarSound sound{frames.at(0).format.sampleRate};
  ZarAudioConverter toMono(sound.sampleRate, 1);
  for (const auto& frame : frames) std::ranges::copy(toMono.convert(frame), std::back_inserter(sound.samples));
  return sound;
}

struct RealSound : DeviceTest {
  RealSound() {
    EXPECT_THAT(microphones.next(2), ElementsAre("added mic", "default mic"));
    EXPECT_THAT(speakers.next(3), ElementsAre("added speaker", "added room", "default speaker"));
  }

  std::shared_ptr<DarodLocalSpeaker> speakerNamed(const std::string& id) {
    return DarodLocalSpeakerConstruct(host, managers.speakers->list().find([&](auto& it) { return it.id() == id; }));
  }
  std::shared_ptr<DarodLocalMicrophone> plainMicrophone() {
    auto microphone = DarodLocalMicrophoneConstruct(host, managers.microphones->list().devices().back());
    DarodLocalMicrophoneSetVoiceProcessing(*microphone, false, 0);
    DarodAudioSourceAddToRemoteSpeaker(DarodAudioSourceOf(*microphone), listener);
    return microphone;
  }
  std::unique_ptr<Process> playWithItsTool(const std::string& sink, double frequency) {
    ZarWavWriter(folder / "tone.wav", 8000).append(tone(frequency, {kZarFloat32, 8000, 1}, 90));
    return std::make_unique<Process>(std::vector<std::string>{"paplay", "-d", sink, folder / "tone.wav"});
  }
  int energyOfNext(std::chrono::milliseconds time) {
    return ZarAudioEnergy(soundOf(listener->await(time / 20ms)).samples);
  }

  SoundServer server;
  const ScratchFolder folder;
  const ZarDeviceManagers managers = ZarSystemDeviceManagers();
  DeviceEvents<ZarAudioCapturer> microphones{*managers.microphones, &ZarAudioCapturer::id};
  DeviceEvents<ZarAudioPlaybackDevice> speakers{*managers.speakers, &ZarAudioPlaybackDevice::id};
};

TEST_F(RealSound, DevicesComeAndGoAndSoDoesTheServer) {
  const std::string module = server.control({"load-module", "module-remap-source", "source_name=usb",
                                             "master=room.monitor", "source_properties=device.description=Headset"});
  EXPECT_THAT(microphones.next(1), ElementsAre("added usb"));
  server.control({"set-default-source", "usb"});
  EXPECT_THAT(microphones.next(1), ElementsAre("default usb"));
  const auto headset = plainMicrophone();
  EXPECT_EQ(DarodLocalMicrophoneGetName(*headset), "Headset");
  DarodLocalMicrophoneSetVolume(*headset, 37);
  EXPECT_THAT(server.control({"get-source-volume", "usb"}), testing::HasSubstr(" 37%"));
  server.control({"set-source-volume", "usb", "81%"});
  EXPECT_EQ(DarodLocalMicrophoneGetVolume(*headset), 81u);
  const auto speaker = speakerNamed("speaker");
  DarodLocalSpeakerSetSelected(*speaker, true);
  EXPECT_THAT(host->settle(), ElementsAre(State::Started, State::Started));

  server.control({"unload-module", std::to_string(std::stoi(module))});
  EXPECT_THAT(microphones.next(2), testing::UnorderedElementsAre("removed usb", "default mic"));
  EXPECT_TRUE(waitFor([&] { return host->states.size() > 0; }));
  EXPECT_THAT(host->settle(), ElementsAre(State::UnableGetDeviceData)) << "it isn't moved to another microphone";

  server.process().signal(SIGKILL);
  EXPECT_THAT(microphones.next(1), ElementsAre("removed mic"));
  EXPECT_TRUE(waitFor([&] { return host->states.size() > 0; }));
  EXPECT_THAT(host->settle(), ElementsAre(State::Error));
  EXPECT_EQ(managers.loopback(), nullptr);
  // At the same address: the environment can't be changed while the watchers read it.
  server.process().wait();
  const Process again({"pulseaudio", "-n", "--daemonize=no", "--use-pid-file=no", "--exit-idle-time=-1",
                       "--disable-shm", "--load=module-null-source source_name=new",
                       "--load=module-native-protocol-unix auth-anonymous=1 socket=" + server.address().substr(5)},
                      {"HOME=" + folder.path().string(), "XDG_RUNTIME_DIR=" + folder.path().string()});
  EXPECT_THAT(microphones.next(2), ElementsAre("added new", "default new"));
}

/// The engine's tables select whatever comes first.
TEST(RealSoundServer, NamesItsDefaultsFirst) {
  const SoundServer server;
  server.control({"set-default-sink", "room"});
  server.control({"set-default-source", "room.monitor"});
  const auto managers = ZarSystemDeviceManagers();
  DeviceEvents<ZarAudioPlaybackDevice> speakers{*managers.speakers, &ZarAudioPlaybackDevice::id};
  EXPECT_THAT(speakers.next(3), ElementsAre("added room", "added speaker", "default room"));
  DeviceEvents<ZarAudioCapturer> microphones{*managers.microphones, &ZarAudioCapturer::id};
  EXPECT_THAT(microphones.next(2), ElementsAre("added mic", "default mic")) << "what a speaker plays is no microphone";
  for (const std::string name : {"second", "third"}) {
    server.control({"load-module", "module-null-source", "source_name=" + name});
    server.control({"set-default-source", name});
    EXPECT_THAT(microphones.next(2), ElementsAre("added " + name, "default " + name));
    server.control({"set-default-source", "room.monitor"});  // the meeting's microphone stays
  }
}

TEST_F(RealSound, TheServerMayTakeADeviceAwayForAWhileAndBoostOne) {
  server.control({"suspend-source", "mic", "1"});
  const auto microphone = plainMicrophone();
  EXPECT_TRUE(waitFor([&] { return host->states.size() > 1; }));
  EXPECT_THAT(host->settle(), ElementsAre(State::Started, State::Paused));
  for (const bool isTaken : {false, true, false}) {
    server.control({"suspend-source", "mic", isTaken ? "1" : "0"});
    EXPECT_TRUE(waitFor([&] { return host->states.size() > 0; }));
    EXPECT_THAT(host->settle(), ElementsAre(isTaken ? State::Paused : State::Resumed));
  }
  const auto speaker = speakerNamed("speaker");
  DarodLocalSpeakerSetSelected(*speaker, true);
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));
  for (const bool isTaken : {true, false}) {
    server.control({"suspend-sink", "speaker", isTaken ? "1" : "0"});
    EXPECT_TRUE(waitFor([&] { return host->states.size() > 0; }));
    EXPECT_THAT(host->settle(), ElementsAre(isTaken ? State::Stopped : State::Started));
  }

  const auto volume = [&] { return server.control({"get-source-volume", "mic"}); };
  server.control({"set-source-volume", "mic", "200%"});
  DarodLocalMicrophoneResetBoost(*microphone, true);
  EXPECT_THAT(volume(), testing::HasSubstr(" 12.00 dB"));
  DarodLocalMicrophoneResetBoost(*microphone, false);
  EXPECT_THAT(volume(), testing::HasSubstr(" 200%"));
}

TEST_F(RealSound, ARecordingThatTheServerConfirmsTooLateDoesNotStayOpen) {
  const auto capturer = managers.microphones->list().devices().at(0);
  const auto recordings = [&] { return server.control({"list", "short", "source-outputs"}); };
  const std::string before = recordings();
  server.process().signal(SIGSTOP);
  EXPECT_FALSE(capturer->start({}, {}, {}, {}));
  server.process().signal(SIGCONT);
  EXPECT_TRUE(capturer->volume()) << "by this answer, the recording has been made";
  EXPECT_TRUE(waitFor([&] { return recordings() == before; })) << recordings();
}

TEST_F(RealSound, AMicrophoneHasASecondRecordingBesideTheMeetings) {
  const auto player = playWithItsTool("room", 700);
  const auto microphone = plainMicrophone();
  Shared<std::vector<ZarAudioFrame>> second;
  const ZarAudioFormat narrow{kZarInt16, 16000, 1};
  const auto recording = ZarSystemMicrophone("mic")->start(narrow, {}, [&](auto& frame) { second.add(frame); }, {});
  ASSERT_TRUE(recording) << recording.error;

  EXPECT_TRUE(waitFor([&] { return std::abs(soundOf(listener->await(10)).toneLevel(700) + 20) < 0.5; }, 60s));
  const auto frame = listener->await(1).at(0);
  EXPECT_EQ(frame.duration(), 20ms);
  EXPECT_LT(abs(ZarFrameTimes::now().elapsed - frame.times.elapsed), 5s);
  EXPECT_TRUE(waitFor([&] { return second.size() > 0 && second.get().back().energy == -20; }, 60s));
  EXPECT_EQ(second.get().back().format, narrow);
  EXPECT_EQ(second.get().back().length, 320u);
  EXPECT_EQ(ZarSystemMicrophone("room.monitor"), nullptr);
}

TEST_F(RealSound, TwoStreamsOfDifferentRatesAreHeardMixed) {
  const Process recorder(
      {"parec", "-d", "speaker.monitor", "--latency-msec=10", "--format=float32le", "--rate=48000", "--channels=1"});
  const auto speaker = speakerNamed("speaker");
  const ZarAudioFormat narrow{kZarInt16, 16000, 1}, wide{kZarFloat32, 44100, 2};
  const auto one = keepPlaying(DarodLocalSpeakerAddStream_(speaker, "Ann", "", 0), tone(500, narrow, 1), narrow);
  const auto other = keepPlaying(DarodLocalSpeakerAddStream_(speaker, "Bob", "", 0), tone(1300, wide, 1), wide);
  EXPECT_TRUE(waitFor(
      [&] {
        std::this_thread::sleep_for(100ms);
        const std::string bytes = recorder.output();
        ZarSound all{48000, std::vector<float>(bytes.size() / sizeof(float))};
        std::copy_n(bytes.data(), all.samples.size() * sizeof(float), reinterpret_cast<char*>(all.samples.data()));
        const ZarSound heard = all.last(200ms);
        return std::abs(heard.toneLevel(500) + 20) < 0.5 && std::abs(heard.toneLevel(1300) + 20) < 0.5 &&
               heard.toneLevel(900) < -60;
      },
      60s));
}

TEST_F(RealSound, PairingTakesTheSpeakersSoundOutOfTheMicrophone) {
  const auto speaker = speakerNamed("room");
  const auto voice =
      keepPlaying(DarodLocalSpeakerAddStream_(speaker, "Ann", "", 0), speech("en", kLongSentence, 8), {});
  const auto microphone = plainMicrophone();
  int echo = 0;
  ASSERT_TRUE(waitFor([&] { return (echo = energyOfNext(1000ms)) > -35; }, 60s));
  EXPECT_TRUE(DarodLocalMicrophoneSetEchoCancellation(*microphone, speaker, true));
  int left = 0;
  EXPECT_TRUE(waitFor([&] { return (left = energyOfNext(2000ms)) <= echo - 20; }, 120s)) << echo << ' ' << left;
  RecordProperty("decibels", echo - left);
  DarodLocalMicrophoneSetEchoCancellation(*microphone, nullptr, false);
  EXPECT_TRUE(waitFor([&] { return energyOfNext(500ms) > -35; }, 60s));
}

TEST_F(RealSound, TheLoopbackHearsOtherProgramsButNotTheMeeting) {
  const auto speaker = speakerNamed("speaker");
  const auto loopback = DarodVirtualLoopbackConstruct(host);
  ASSERT_TRUE(DarodVirtualLoopbackStart(*loopback, managers));
  DarodAudioSourceAddToRemoteSpeaker(DarodAudioSourceOf(*DarodVirtualLoopbackGetVirtualAudioSource(*loopback)),
                                     listener);
  auto voice = keepPlaying(DarodLocalSpeakerAddStream_(speaker, "Ann", "", 0), speech("en", kLongSentence, 8), {});
  int meeting = 0;
  ASSERT_TRUE(waitFor([&] { return (meeting = energyOfNext(1000ms)) > -35; }, 60s));
  EXPECT_TRUE(DarodVirtualLoopbackSetEchoCancellation(*loopback, speaker, true));
  EXPECT_TRUE(waitFor([&] { return energyOfNext(2000ms) <= meeting - 20; }, 120s));

  voice = nullptr;
  const auto player = playWithItsTool("speaker", 700);
  EXPECT_TRUE(waitFor([&] { return std::abs(soundOf(listener->await(10)).toneLevel(700) + 20) < 1; }, 60s));
}

}  // namespace
