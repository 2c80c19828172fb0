// Devices, and the servers behind them, go away in a meeting and come back.
#include "tests/kit/soak.h"
#include "tests/kit/soundserver.h"
#include "tests/kit/xserver.h"
#include "tests/meeting/attendees.h"
#include "tests/meeting/speakerrecorder.h"

namespace {

using test::Attendee, test::eventually;
using testing::IsEmpty;

constexpr double kInaudible = -45;

class DeviceFaults : public test::MeetingTest {
 protected:
  DeviceFaults() { isModest = true; }

  void TearDown() override {
    for (auto& who : attendees) EXPECT_THAT(who.look().endings, IsEmpty()) << who.name;
    attendees.clear();
  }

  static testing::AssertionResult has(Attendee& who, const std::set<std::string>& wanted) {
    std::set<std::string> devices;
    return testing::AssertionResult(eventually([&] { return (devices = who.look().devices) == wanted; }))
           << who.name << " has " << testing::PrintToString(devices);
  }

  const int rounds = test::isSoak() ? 10 : 1;
};

TEST_F(DeviceFaults, CameraMicrophoneAndSpeakerAreUnpluggedAndPluggedInAgain) {
  const test::ScratchFolder unplugged;
  auto &ada = join("Ada", "unplugged=" + unplugged.path().string()), &ben = join("Ben");
  const std::set<std::string> all = {"camera", "microphone", "speaker"};
  const auto expectToWork = [&](const std::set<std::string>& devices) {
    ASSERT_TRUE(has(ada, devices));
    ASSERT_TRUE(ada.sees(ben));
    ASSERT_TRUE(devices.contains("camera") ? ben.sees(ada) : testing::AssertionSuccess());
    if (devices.contains("microphone"))
      ASSERT_TRUE(ben.hears(ada));
    else
      ASSERT_TRUE(eventually([&] { return ben.levelOf(ada) < kInaudible; }));
    ASSERT_TRUE(devices.contains("speaker") ? ada.hears(ben) : testing::AssertionSuccess());
  };

  ASSERT_NO_FATAL_FAILURE(expectToWork(all));
  for (int round = 0; round < rounds; ++round) {
    for (const auto& gone : std::vector<std::set<std::string>>{{"camera"}, {"microphone"}, {"speaker"}, all}) {
      SCOPED_TRACE(testing::PrintToString(gone));
      auto left = all;
      for (const auto& device : gone) {
        test::writeFile(unplugged / device, "");
        left.erase(device);
      }
      ASSERT_NO_FATAL_FAILURE(expectToWork(left));
      if (gone.contains("speaker")) remove(ada.folder / "heard.wav");
      for (const auto& device : gone) remove(unplugged / device);
      ASSERT_NO_FATAL_FAILURE(expectToWork(all));
    }
  }
}

TEST_F(DeviceFaults, TheSoundServerDiesOrHangsAndAnotherTakesItsPlace) {
  test::SoundServer server;
  auto &ada = join("Ada", std::nullopt), &ben = join("Ben");
  const auto expectSound = [&] {
    ASSERT_TRUE(has(ada, {"microphone", "speaker"}));
    server.control({"load-module", "module-sine", "sink=room", "frequency=" + std::to_string(int(ada.tone))});
    ASSERT_TRUE(ben.hears(ada));
    const test::SpeakerRecorder speaker(server);
    ASSERT_TRUE(eventually([&] { return speaker.heard().toneLevel(ben.tone) > -40; }));
  };

  ASSERT_NO_FATAL_FAILURE(expectSound());
  for (int round = 0; round < rounds; ++round) {
    for (const int signal : {SIGKILL, SIGSTOP}) {
      SCOPED_TRACE(strsignal(signal));
      server.process().signal(signal);
      ASSERT_TRUE(eventually([&] { return ben.levelOf(ada) < kInaudible; }));
      ada.tell("microphone off");
      ada.tell("microphone on");
      ASSERT_TRUE(ada.sees(ben));
      server.restart();
      ASSERT_NO_FATAL_FAILURE(expectSound());
    }
  }
  server.process().signal(SIGSTOP);
  ada.end();
  attendees.pop_front();
}

TEST_F(DeviceFaults, TheDisplayServerDiesUnderAShareAndAnotherTakesItsPlace) {
  test::XServer display(640, 360);
  auto &ada = join("Ada"), &ben = join("Ben");
  const auto share = [&] {
    return eventually([&] {
      if (!ben.look().views.contains("Ada's share")) ada.tell("share screen");
      return ben.look().views["Ada's share"].frames > 0;
    });
  };

  ASSERT_TRUE(share());
  for (int round = 0; round < rounds; ++round) {
    display.process().signal(SIGKILL);
    ASSERT_TRUE(eventually([&] { return !ben.look().views.contains("Ada's share"); }));
    ASSERT_TRUE(ben.sees(ada));
    ASSERT_TRUE(ada.sees(ben));
    ASSERT_TRUE(ben.hears(ada));
    display.restart();
    ASSERT_TRUE(share());
  }
}

}  // namespace
