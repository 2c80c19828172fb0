#include "tests/src/darod/fixture.h"

namespace ovra5::core::conference {
namespace {

class DevicesTest : public AdapterTest {
 protected:
  /// The operations of one kind of device.
  struct Row {
    const char* name;
    Kind kind;
    std::function<void()> noteAll;
    std::function<bool(const std::string&)> select;
    std::function<bool()> unselect;
    bool selectsFirst;
    int selectFailed;
  };
  template <class Added, class Removed, class Selected>
  std::function<void()> noting(Added added, Removed removed, Selected selected) {
    return [=, this] {
      note("added", (adapter.get()->*added)());
      note("removed", (adapter.get()->*removed)());
      note("selected", (adapter.get()->*selected)());
    };
  }

  std::vector<Row> rows() {
    using R = RxDeridUzuviz;
    auto& a = *adapter;
    return {
        {"camera", Kind::Camera, noting(&R::rxLocalCameraAdded, &R::rxLocalCameraRemoved, &R::rxLocalCameraSelected),
         [&](const std::string& id) { return a.selectLocalCamera(id); }, [&] { return a.unselectLocalCamera(); }, true,
         6},
        {"microphone", Kind::Microphone,
         noting(&R::rxLocalMicrophoneAdded, &R::rxLocalMicrophoneRemoved, &R::rxLocalMicrophoneSelected),
         [&](const std::string& id) { return a.selectLocalMicrophone(id); },
         [&] { return a.unselectLocalMicrophone(); }, true, 7},
        {"speaker", Kind::Speaker,
         noting(&R::rxLocalSpeakerAdded, &R::rxLocalSpeakerRemoved, &R::rxLocalSpeakerSelected),
         [&](const std::string& id) { return a.selectLocalSpeaker(id); }, [&] { return a.unselectLocalSpeaker(); },
         true, 8},
        {"monitor", Kind::Monitor,
         noting(&R::rxLocalMonitorAdded, &R::rxLocalMonitorRemoved, &R::rxLocalMonitorSelected),
         [&](const std::string& id) { return a.selectLocalMonitor(id); }, [&] { return a.unselectLocalMonitor(); },
         false, 9},
        {"window", Kind::Window,
         noting(&R::rxLocalWindowShareAdded, &R::rxLocalWindowShareRemoved, &R::rxLocalWindowShareSelected),
         [&](const std::string& id) { return a.selectLocalWindowShare(id); },
         [&] { return a.unselectLocalWindowShare(); }, false, 10},
    };
  }
};

TEST_F(DevicesTest, EveryKindIsListedSelectedAndLost) {
  for (std::size_t i = 0; i < rows().size(); ++i) {
    const Row row = rows()[i];
    SCOPED_TRACE(row.name);
    events.take();
    lifetime = rxcpp::composite_subscription();
    // Only the two devices of this test, and no others of the kind.
    conference.reset();
    for (const char* id : {"camera-1", "microphone-1", "speaker-1", "monitor-1", "1001", "1002"})
      conference.unplug(row.kind, id);
    row.noteAll();
    noteErrors();
    EXPECT_FALSE(row.select("b"));
    ASSERT_TRUE(adapter->start(16));

    conference.plugIn(row.kind, "b", "B");
    conference.plugIn(row.kind, "a", "A");
    EXPECT_TRUE(events.gets("added a"));
    EXPECT_TRUE(!row.selectsFirst || events.gets("selected b"));
    EXPECT_FALSE(row.select("c"));
    EXPECT_TRUE(events.gets("error " + std::to_string(row.selectFailed)));
    EXPECT_TRUE(row.select("a"));
    EXPECT_TRUE(events.gets("selected a"));
    EXPECT_TRUE(row.unselect());
    EXPECT_TRUE(events.gets("selected none", 2));

    // The selected device vanishes.
    EXPECT_TRUE(row.select("a"));
    EXPECT_TRUE(events.gets("selected a", 2));
    conference.unplug(row.kind, "a");
    EXPECT_TRUE(events.gets("removed a"));
    EXPECT_TRUE(row.selectsFirst ? events.gets("selected b", 2) : events.gets("selected none", 3));
    EXPECT_FALSE(row.select("a"));
    EXPECT_EQ(events.count("selected b"), row.selectsFirst ? 2 : 0);
    adapter->stop();
    EXPECT_FALSE(row.unselect());
    lifetime.unsubscribe();
  }
}

TEST_F(DevicesTest, WhoChoseNoneKeepsNoneWhenADeviceComesBack) {
  ASSERT_TRUE(startWithDevices());
  for (const auto& [i, id] : {std::pair(0, "camera-1"), {1, "microphone-1"}, {2, "speaker-1"}}) {
    const Row row = rows()[i];
    SCOPED_TRACE(row.name);
    events.take();
    row.noteAll();
    const auto comesBack = [&] {
      conference.unplug(row.kind, id);
      conference.plugIn(row.kind, id, "");
    };
    const std::string selected = std::string("selected ") + id;
    EXPECT_TRUE(row.unselect());
    comesBack();
    EXPECT_TRUE(events.gets(std::string("added ") + id) && settle());
    EXPECT_EQ(events.lines("selected").back(), "selected none");
    EXPECT_TRUE(row.select(id));
    EXPECT_TRUE(events.gets(selected, 2));
    comesBack();
    EXPECT_TRUE(events.gets(selected, 3));
    lifetime.unsubscribe();
    lifetime = rxcpp::composite_subscription();
  }
}

/// A docking station is back with another device first, and the stack still knows which was chosen.
TEST_F(DevicesTest, WhatComesAfterALossIsForTheStackToSelect) {
  ASSERT_TRUE(startWithDevices());
  note("camera", adapter->rxLocalCameraSelected());
  note("microphone", adapter->rxLocalMicrophoneSelected());
  EXPECT_TRUE(adapter->selectDefaultLocalCamera());  // which is selected already
  for (const auto& [kind, name, operation] :
       {std::tuple{Kind::Camera, "camera", "VirezIzidiziraSelectLocalCamera"},
        {Kind::Microphone, "microphone", "VirezIzidiziraSelectLocalMicrophone"}}) {
    conference.unplug(kind, name + std::string("-1"));
    conference.plugIn(kind, "other", "");
    ASSERT_TRUE(events.gets(name + std::string(" other")) && settle());
    EXPECT_EQ(conference.count(operation + std::string(" other")), 0);
  }
}

TEST_F(DevicesTest, WhoAsksForTheDefaultCameraGetsTheNextToCome) {
  ASSERT_TRUE(startWithDevices());
  EXPECT_TRUE(adapter->unselectLocalCamera());
  conference.unplug(Kind::Camera, "camera-1");
  ASSERT_TRUE(events.gets("camera none") && settle());
  EXPECT_FALSE(adapter->selectDefaultLocalCamera());
  conference.plugIn(Kind::Camera, "camera-1", "");
  EXPECT_TRUE(events.gets("camera camera-1", 2));
}

TEST_F(DevicesTest, DefaultCameraIsTheFirstById) {
  conference.plugIn(Kind::Camera, "B1", "second");
  conference.plugIn(Kind::Camera, "A7", "first");
  note("selected", adapter->rxLocalCameraSelected());
  note("added", adapter->rxLocalCameraAdded());
  ASSERT_TRUE(adapter->start(16));
  ASSERT_TRUE(events.gets("added A7"));
  EXPECT_TRUE(adapter->selectDefaultLocalCamera());
  EXPECT_TRUE(events.gets("selected A7"));
}

TEST_F(DevicesTest, MutingTwiceIsNoFailure) {
  noteErrors();
  conference.unplug(Kind::Microphone, "microphone-1");
  note("speaker", adapter->rxLocalSpeakerSelected());
  ASSERT_TRUE(adapter->start(16));
  ASSERT_TRUE(events.gets("speaker speaker-1"));
  // Muted since the start.
  EXPECT_TRUE(adapter->changeIsLocalMicrophoneMuted(true));
  EXPECT_TRUE(adapter->changeIsLocalSpeakerMuted(true));
  EXPECT_TRUE(adapter->changeIsLocalSpeakerMuted(false));
  EXPECT_TRUE(adapter->changeIsLocalSpeakerMuted(false));
  // There is no microphone to unmute, or to mute.
  for (const bool isMuted : {false, true, false}) EXPECT_FALSE(adapter->changeIsLocalMicrophoneMuted(isMuted));
  EXPECT_TRUE(events.gets("error 3", 2) && events.gets("error 2"));
  // The stack has stored the mute all the same, so it applies to the next microphone.
  note("microphone", adapter->rxLocalMicrophoneSelected());
  conference.plugIn(Kind::Microphone, "microphone-2", "second");
  ASSERT_TRUE(events.gets("microphone microphone-2"));
  EXPECT_TRUE(adapter->changeIsLocalMicrophoneMuted(false));
  conference.refuse("VirezIzidiziraSetCameraPrivacy");
  EXPECT_FALSE(adapter->changeIsLocalCameraMuted(true));
  EXPECT_TRUE(events.gets("error 0"));
  EXPECT_EQ(events.count("error 2") + events.count("error 4") + events.count("error 5"), 1);
}

TEST_F(DevicesTest, NoMeetingLeavesADeviceOpen) {
  noteConnection();
  noteErrors();
  ASSERT_TRUE(startWithDevices() && joinMeeting());
  ASSERT_TRUE(adapter->changeIsLocalMicrophoneMuted(false) && adapter->changeIsLocalSpeakerMuted(false));
  adapter->conferenceDisconnect();
  ASSERT_TRUE(events.gets("disconnected 0"));
  // The first time was at the start.
  EXPECT_EQ(conference.count("VirezIzidiziraSetCameraPrivacy true"), 2);
  EXPECT_EQ(conference.count("VirezIzidiziraSetMicrophonePrivacy true"), 2);
  EXPECT_EQ(conference.count("VirezIzidiziraSetSpeakerPrivacy true"), 2);

  // A request to mute what is muted already, as when joining the next meeting muted, is no failure.
  ASSERT_TRUE(joinMeeting());
  EXPECT_TRUE(adapter->changeIsLocalMicrophoneMuted(true) && adapter->changeIsLocalSpeakerMuted(true));
  EXPECT_TRUE(adapter->changeIsLocalMicrophoneMuted(false) && adapter->changeIsLocalSpeakerMuted(false));
}

TEST_F(DevicesTest, MutingWhatAModeratorHasMutedIsNoFailure) {
  noteErrors();
  ASSERT_TRUE(startWithDevices());
  ASSERT_TRUE(adapter->changeIsLocalMicrophoneMuted(false));
  conference.muteMicrophone();
  EXPECT_TRUE(adapter->changeIsLocalMicrophoneMuted(true));
  EXPECT_TRUE(adapter->changeIsLocalMicrophoneMuted(false));
  ASSERT_TRUE(settle());
  EXPECT_EQ(events.count("error 2"), 0);
}

// If the second attempt reported success, the user would talk into a muted microphone.
TEST_F(DevicesTest, ARefusedUnmuteIsNoSuccessTheSecondTime) {
  noteErrors();
  ASSERT_TRUE(startWithDevices());
  conference.refuse("VirezIzidiziraSetMicrophonePrivacy", 2);
  EXPECT_FALSE(adapter->changeIsLocalMicrophoneMuted(false));
  EXPECT_FALSE(adapter->changeIsLocalMicrophoneMuted(false));
  EXPECT_TRUE(events.gets("error 3", 2));
  EXPECT_TRUE(adapter->changeIsLocalMicrophoneMuted(false));
}

TEST_F(DevicesTest, SharesAreCappedBeforeTheyAreSelected) {
  note("window", adapter->rxLocalWindowShareAdded());
  ASSERT_TRUE(adapter->start(16));
  ASSERT_TRUE(events.gets("window 1001"));  // reported after the monitor
  conference.refuse("DarodLocalMonitorSetFrameInterval");
  EXPECT_TRUE(adapter->selectLocalMonitor("monitor-1"));
  EXPECT_TRUE(adapter->selectLocalWindowShare("1001"));
  auto calls = conference.calls();
  std::erase_if(calls, [](const std::string& call) {
    return call.find(" monitor-1") == call.npos && call.find(" 1001") == call.npos;
  });
  EXPECT_THAT(calls, testing::ElementsAre("DarodLocalMonitorSetFrameInterval monitor-1 83333333",
                                          "VirezIzidiziraSelectLocalMonitorAdvanced monitor-1",
                                          "DarodLocalWindowShareSetFrameInterval 1001 83333333",
                                          "VirezIzidiziraSelectLocalWindowShareAdvanced 1001"));
}

TEST_F(DevicesTest, CameraQualityFollowsTheSelection) {
  conference.plugIn(Kind::Camera, "manycam", "The ManyCam Virtual Webcam");
  conference.plugIn(Kind::Camera, "camera-2", "second");
  ASSERT_TRUE(startWithDevices());
  const std::string operation = "DarodLocalCameraSetMaxConstraint ";
  EXPECT_TRUE(waitForCall(operation + "camera-1 1920x1080 33333333"));
  EXPECT_TRUE(adapter->changeLocalCameraVideoQuality(640, 360, 0));  // no rate, no limit
  EXPECT_TRUE(adapter->changeLocalCameraVideoQuality(640, 360, 15));
  EXPECT_TRUE(waitForCall(operation + "camera-1 640x360 66666666"));
  EXPECT_TRUE(adapter->selectLocalCamera("manycam"));
  EXPECT_TRUE(events.gets("camera manycam"));
  EXPECT_TRUE(adapter->selectLocalCamera("camera-2"));
  EXPECT_TRUE(waitForCall(operation + "camera-2 640x360 66666666"));
  EXPECT_EQ(conference.count(operation), 3);
}

TEST_F(DevicesTest, VoiceProcessingFollowsTheSelection) {
  ASSERT_TRUE(startWithDevices());
  EXPECT_TRUE(adapter->changeAecEnable(true));
  EXPECT_TRUE(adapter->changeAgcEnable(true));
  EXPECT_TRUE(waitForCall("DarodLocalMicrophoneSetEchoCancellation microphone-1 speaker-1 true"));
  EXPECT_TRUE(waitForCall("DarodLocalMicrophoneSetAutoGain microphone-1 true"));
  conference.plugIn(Kind::Microphone, "microphone-2", "second");
  EXPECT_TRUE(test::waitFor([&] { return adapter->setLocalMicrophoneVolume("microphone-2", 80); }));
  EXPECT_TRUE(adapter->selectLocalMicrophone("microphone-2"));
  EXPECT_TRUE(waitForCall("DarodLocalMicrophoneSetEchoCancellation microphone-2 speaker-1 true"));
  EXPECT_TRUE(waitForCall("DarodLocalMicrophoneSetAutoGain microphone-2 true"));

  ASSERT_TRUE(settle());

  std::uint32_t volume = 7;
  EXPECT_TRUE(adapter->getLocalMicrophoneVolume("microphone-2", volume));
  EXPECT_EQ(volume, 80u);
  EXPECT_FALSE(adapter->getLocalMicrophoneVolume("microphone-3", volume));
  EXPECT_EQ(volume, 80u);
  for (const auto& [mode, passed] : {std::pair(1, "1"), {2, "2"}, {3, "0"}, {-1, "0"}}) {
    EXPECT_TRUE(adapter->setMicrophoneVoiceProcessing("microphone-1", true, mode));
    EXPECT_EQ(conference.calls().back(), std::string("DarodLocalMicrophoneSetVoiceProcessing ") + passed);
  }
  bool isProcessed = false;
  EXPECT_TRUE(adapter->getMicrophoneVoiceProcessing("microphone-1", isProcessed) && isProcessed);
}

TEST_F(DevicesTest, MicrophoneEnergyIsReportedWhileWanted) {
  std::atomic<int> reports{0};
  adapter->rxLocalMicrophoneAudioEnergy().subscribe(lifetime, [&](const LocalMicrophoneAudioEnergy& report) {
    if (report.id == "microphone-1") ++reports;
  });
  ASSERT_TRUE(startWithDevices());
  EXPECT_TRUE(adapter->changeIsLocalMicrophoneMuted(false));
  EXPECT_TRUE(adapter->changeIsLocalMicrophoneAudioEnergyEnabled(false));
  EXPECT_EQ(conference.count("VirezIzidiziraUnregisterLocalMicrophoneEnergyListener"), 0);
  conference.refuse("VirezIzidiziraRegisterLocalMicrophoneEnergyListener");
  EXPECT_FALSE(adapter->changeIsLocalMicrophoneAudioEnergyEnabled(true));
  EXPECT_TRUE(adapter->changeIsLocalMicrophoneAudioEnergyEnabled(true));
  EXPECT_TRUE(test::waitFor([&] { return reports > 2; }));
  EXPECT_TRUE(adapter->changeIsLocalMicrophoneAudioEnergyEnabled(false));
  EXPECT_EQ(conference.count("VirezIzidiziraUnregisterLocalMicrophoneEnergyListener"), 1);
  adapter->stop();  // the handler uses what lives in this test
}

}  // namespace
}  // namespace ovra5::core::conference
