// The application's settings for devices, quality, connection and shares, seen at the far ends.
#include <atomic>
#include <set>
#include <thread>

#include "base/rxcpp/rx.hpp"
#include "platform/displays/displays.h"
#include "src/ktclientimpl/update.h"
#include "tests/src/ktclientimpl/meetingfixture.h"

namespace {

using test::waitFor;
using testing::ElementsAre;
using testing::HasSubstr;

TEST(Update, WhatIsChosenDuringACallIsBroughtAfterIt) {
  std::atomic<int> chosen = 1;
  std::vector<int> brought;
  ovra5::Update update([&] {
    brought.push_back(chosen);
    if (brought.size() > 1) return;
    std::thread([&] {  // would never end if it had to wait for this call
      for (const int value : {2, 3}) {
        chosen = value;
        update.run();
      }
    })
        .join();
  });
  update.run();
  EXPECT_THAT(brought, ElementsAre(1, 3));
}

/// The views that the application has at the moment.
class Views {
 public:
  /// The logic must run already: an area that is given earlier is lost.
  static std::shared_ptr<Views> of(ovra5::KtClient& client) {
    const auto views = std::make_shared<Views>();
    client.getVideoSubscriber()->setLayoutArea({0, 0, 640, 480});
    client.getVideoSubscriber()->connectRendererAddedSignal([views](const Renderer& renderer) {
      renderer->connectDisposeSignal([weak = std::weak_ptr(views), which = renderer.get()] {
        if (const auto alive = weak.lock()) alive->remove(which);
      });
      const std::lock_guard lock(views->mutex_);
      views->renderers_.push_back(renderer);
    });
    return views;
  }

  /// Their names.
  testing::AssertionResult await(const std::multiset<std::string>& expected) const {
    std::multiset<std::string> names;
    const bool isSo = waitFor([&] {
      names.clear();
      const std::lock_guard lock(mutex_);
      for (const auto& renderer : renderers_) names.insert(renderer->getDisplayName());
      return names == expected;
    });
    return testing::AssertionResult(isSo) << testing::PrintToString(names);
  }

 private:
  using Renderer = boost::shared_ptr<ovra5::IVideoRenderer>;

  void remove(const ovra5::IVideoRenderer* which) {
    const std::lock_guard lock(mutex_);
    std::erase_if(renderers_, [&](const Renderer& each) { return each.get() == which; });
  }

  mutable std::mutex mutex_;
  std::vector<Renderer> renderers_;
};

class ControlsTest : public test::MeetingTest {
 protected:
  /// The machine's real load must not lower anything.
  ControlsTest() { client->changeIsLocalCameraQualityCpuUsageAutomaticLimitterEnabled(false); }

  void start() {
    ASSERT_EQ(client->startLogic(), KT_SUCCESS);
    const auto devices = client->getDeviceConfiguration();
    ASSERT_TRUE(waitFor([&] { return !client->getWindowsAndDesktops()->windows.empty(); }));
    ASSERT_TRUE(waitFor([&] { return !client->getWindowsAndDesktops()->desktops.empty(); }));
    for (const auto type : {KT_DEVICE_CAMERA, KT_DEVICE_MICROPHONE, KT_DEVICE_SPEAKER})
      ASSERT_TRUE(devices->selectDefaultDevice(type));
  }

  /// Joins up to the moment at which the signalling service is to answer; `establish` is that answer.
  void approachUnanswered(const char* role = "User") {
    const auto before = messagesWith(R"("JoinConference")").size();
    signalling.ignore("JoinConference");
    approach(role);
    ASSERT_TRUE(waitFor([&] { return messagesWith(R"("JoinConference")").size() > before; }));
    signalling.ignore("");
  }
  void establish(const std::string& bandwidth = R"({"isLimited":false})") {
    const auto& self = client->getSelfParticipantId();
    signalling.tell(self, R"({"event":"Established","data":{"conferenceStatus":{"conferenceName":"","roomName":"",
        "conferenceURL":"","conferencePinCode":"","documentSender":"","bandwidth":)" +
                              bandwidth + R"(},
        "participantList":{"participants":[{"display_name":"Ada","participant_id":")" +
                              self + R"("}]},
        "chatData":{"data":[]}}})");
    ASSERT_TRUE(sink->waitFor("joined"));
  }

  /// The signalling is away while `happen` runs; the media stays.
  void duringAGap(const std::function<void()>& happen) { duringAGap(*sink, happen); }
  void duringAGap(test::Application& listener, const std::function<void()>& happen) {
    listener.clear();
    signalling.refuse(true);
    signalling.cut(client->getSelfParticipantId());
    ASSERT_TRUE(listener.waitFor("reconnecting"));
    happen();
    signalling.refuse(false);
    const auto before = signalling.connections();
    ASSERT_TRUE(waitFor([&] {
      if (signalling.connections() == before) clock->advance(std::chrono::milliseconds(100));
      return listener.heard("joined again");
    }));
  }

  bool awaitRemoteViews(unsigned count) {
    return waitFor([&] { return client->getVideoSubscriber()->getMaxRemoteCameraViewCount() == count; });
  }
  bool awaitPicture(const std::string& size, long framesPerSecond) {
    return awaitCall("DarodLocalCameraSetMaxConstraint",
                     "camera-1 " + size + " " + std::to_string(1'000'000'000 / framesPerSecond));
  }
  std::vector<std::string> sharingEvents() const {
    auto events = sink->all();
    std::erase_if(events, [](const std::string& event) { return !event.starts_with("sharing"); });
    return events;
  }
};

// ---- camera, microphone, speaker

TEST_F(ControlsTest, AMuteDuringTheJoinIsNotLost) {
  start();
  client->setJoinConferenceExtention(1);  // for which the end of the join doesn't apply the camera's state
  approachUnanswered();
  client->muteCamera(true);
  EXPECT_TRUE(awaitCamera(true));
  establish();
  EXPECT_TRUE(awaitMessage(R"("update":{"cameraMuted":"true"})"));
  EXPECT_EQ(messagesWith("UpdateParticipantStatus").size(), 1u) << "the microphone is as the join told it";

  client->leaveConferenceSync();
  approachUnanswered();
  client->muteMicrophone(true);
  establish();
  EXPECT_TRUE(awaitMessage(R"("update":{"microphoneMuted":"true"})"));
  EXPECT_EQ(messagesWith("UpdateParticipantStatus").size(), 2u) << "and now the camera";
}

TEST_F(ControlsTest, AMuteDuringAGapReachesTheOthersAfterItAndALostMessageIsReported) {
  start();
  enter();
  duringAGap([&] {
    client->muteMicrophone(true);
    client->sendMessage("Can you hear me?");
    EXPECT_TRUE(sink->heard("error 40007/1/311900"));
  });
  EXPECT_TRUE(awaitMessage(R"("update":{"microphoneMuted":"true"})"));
}

TEST_F(ControlsTest, TheLastOfManyChoicesHoldsEverywhere) {
  start();
  enter();
  std::vector<std::thread> threads;
  for (const bool isMuted : {false, true, false, true}) {
    threads.emplace_back([&, isMuted] {
      for (int i = 0; i < 50; ++i) client->muteCamera(isMuted);
    });
  }
  client->disableCameraControl();
  for (auto& thread : threads) thread.join();
  EXPECT_TRUE(client->isCameraMuted());
  EXPECT_TRUE(awaitCamera(true));
  client->sendMessage("the end");
  ASSERT_TRUE(awaitMessage("the end"));
  EXPECT_THAT(messagesWith("UpdateParticipantStatus").back(), HasSubstr(R"("cameraMuted":"true")"));
}

TEST_F(ControlsTest, EnablingAControlThatWasNotDisabledLeavesTheCameraMuted) {
  EXPECT_FALSE(client->enableCameraControl()) << "only in a meeting";
  EXPECT_FALSE(client->disableCameraControl());
  start();
  client->muteCamera(true);
  enter();
  EXPECT_TRUE(client->enableCameraControl());
  EXPECT_TRUE(client->isCameraMuted());
  EXPECT_TRUE(awaitCamera(true));
}

TEST_F(ControlsTest, TheSelfViewFollowsItsSettingAndTheCamera) {
  start();
  const auto views = Views::of(*client);
  enter();
  const struct {
    const char* what;
    std::function<void()> change;
    bool isShown;
  } steps[] = {
      {"at first", [] {}, true},
      {"hidden", [&] { client->setSelfViewRenderingRawFrame(1); }, false},
      {"with the camera", [&] { client->setSelfViewRenderingRawFrame(2); }, true},
      {"which is muted", [&] { client->muteCamera(true); }, false},
      {"and comes back", [&] { client->muteCamera(false); }, true},
      {"control disabled", [&] { client->disableCameraControl(); }, false},
      {"enabled", [&] { client->enableCameraControl(); }, true},
      {"hidden meanwhile",
       [&] {
         client->disableCameraControl();
         client->setSelfViewRenderingRawFrame(1);
         EXPECT_EQ(client->getSelfViewRenderingRawFrame(), 2);
         client->enableCameraControl();
         EXPECT_EQ(client->getSelfViewRenderingRawFrame(), 1);
       },
       false},
      {"always", [&] { client->setSelfViewRenderingRawFrame(0); }, true},
  };
  for (const auto& step : steps) {
    step.change();
    ASSERT_TRUE(step.isShown ? views->await({"Ada"}) : views->await({})) << step.what;
  }
  client->setJoinConferenceExtention(1);
  EXPECT_TRUE(awaitRemoteViews(0));
  client->setSelfViewRenderingRawFrame(2);
  EXPECT_EQ(client->getSelfViewRenderingRawFrame(), 0);
}

TEST_F(ControlsTest, VolumesAndVoiceProcessing) {
  unsigned percent = 0;
  EXPECT_FALSE(client->getMicrophoneVolume("microphone-1", percent)) << "the logic isn't started";
  client->setVoiceProcessing({.echoCancellation = true, .automaticGainControl = true});
  client->setSpeakerVolume(100);
  EXPECT_EQ(client->getStoredMicrophoneVolume(), 55000);
  start();
  EXPECT_TRUE(awaitCall("DarodLocalMicrophoneSetAutoGain", "microphone-1 true"));
  EXPECT_TRUE(awaitCall("DarodLocalMicrophoneSetEchoCancellation", "microphone-1 speaker-1 true"));
  EXPECT_TRUE(client->setMicrophoneVolume("microphone-1", 40));
  EXPECT_TRUE(client->getMicrophoneVolume("microphone-1", percent));
  EXPECT_EQ(percent, 40u);

  enter();
  client->setSpeakerVolume(200);
  EXPECT_EQ(client->getSpeakerVolume(), 0);
  for (const bool gainControl : {false, true}) {
    client->setMicrophoneVolume(300);
    EXPECT_EQ(client->getVoiceProcessing()->automaticGainControl, gainControl);
  }
  EXPECT_EQ(client->getStoredMicrophoneVolume(), 0);
  client->leaveConferenceSync();
  EXPECT_EQ(client->getSpeakerVolume(), 100);
  EXPECT_EQ(client->getStoredMicrophoneVolume(), 300);
}

// ---- quality

TEST_F(ControlsTest, QualityFollowsTheApplication) {
  EXPECT_TRUE(client->setRecvMaxKBPS(5000));
  EXPECT_EQ(client->getRecvMaxKBPS(), 5000u);
  client->setMaxParticipants(5);
  start();
  EXPECT_TRUE(client->setSendBandWidth(1, 7));
  EXPECT_FALSE(client->setSendBandWidth(1, 5));
  enter();
  EXPECT_TRUE(awaitPicture("800x600", 15));
  EXPECT_TRUE(awaitRemoteViews(4)) << "the self view is one of the five";
  EXPECT_TRUE(awaitReceiveLimit(5000));
  EXPECT_TRUE(awaitSendLimit(786)) << "a send limit that was never set replaces nothing";
  client->setMaxParticipants(-1);
  EXPECT_TRUE(awaitRemoteViews(15));

  client->setVideoPreferences(20);
  EXPECT_TRUE(awaitPicture("1920x1080", 30));
  client->changeMaxLocalCameraResolution(640, 2000);
  client->changeMaxLocalCameraFrameRate(10);
  EXPECT_TRUE(awaitPicture("640x1080", 10));
  client->startStatisticsInfo(1000);
  EXPECT_TRUE(sink->waitFor("camera 640x1080@10"));

  // The preference and the receive limit outlast the logic, the two maxima of the local camera don't.
  client->setVideoPreferences(12);
  client->stopLogic();
  conference.reset();
  start();
  enter();
  EXPECT_TRUE(awaitPicture("1280x720", 30));
  EXPECT_TRUE(awaitReceiveLimit(5000));
}

TEST_F(ControlsTest, TheAdministratorsLimitsHoldForOneMeeting) {
  start();
  client->setSendMaxKBPS(3000);
  client->setVideoPreferences(20);
  for (const bool isSupervisor : {false, true}) {
    SCOPED_TRACE(isSupervisor);
    approachUnanswered(isSupervisor ? "SuperVisor" : "User");
    establish(R"({"isLimited":true,"videoQuality":0,"upStreamBandwidth":2000,"downStreamBandwidth":800})");
    EXPECT_FALSE(client->setSendMaxKBPS(100));
    EXPECT_FALSE(client->setRecvMaxKBPS(100));
    client->setVideoPreferences(3);
    EXPECT_EQ(client->getVideoPreferences(), 10);
    EXPECT_TRUE(awaitPicture("800x450", 30));
    EXPECT_TRUE(awaitReceiveLimit(800));
    EXPECT_TRUE(awaitSendLimit(isSupervisor ? 0 : 2000));
    client->leaveConferenceSync();
    EXPECT_EQ(client->getSendMaxKBPS(), 3000u);
    EXPECT_EQ(client->getVideoPreferences(), 20);
  }
  enter();
  EXPECT_TRUE(awaitPicture("1920x1080", 30));
  EXPECT_TRUE(awaitSendLimit(3000));
  EXPECT_TRUE(awaitReceiveLimit(10240));
  client->leaveConferenceSync();

  approachUnanswered();
  establish(R"({"isLimited":true,"upStreamBandwidth":2000})");
  EXPECT_TRUE(awaitPicture("1280x720", 30));
  EXPECT_TRUE(awaitSendLimit(2000));
  ASSERT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
  EXPECT_TRUE(awaitReceiveLimit(10240));
  EXPECT_TRUE(awaitRemoteViews(15));
}

// ---- connection

TEST_F(ControlsTest, EveryConnectionGoesByTheProxySetting) {
  start();
  enter();
  EXPECT_TRUE(awaitCall("VirezIzidiziraSetUDPTransport", "false"));
  EXPECT_TRUE(awaitCall("VirezIzidiziraSetWebProxyTransport", "false"));
  const std::string& firstToken = client->getSessionToken();
  const std::string copy = firstToken;
  client->leaveConferenceSync();

  service.setProxyCredentials("proxy-user", "proxy-secret");
  client->setProxySetting("https://me:pasted-secret@proxy.test:1", 1, "", "");
  client->setProxySetting("HTTP://me:pasted-secret@127.0.0.1:1/", service.proxyPort() + 0x10000,  // 16 bits count
                          "proxy-user", "proxy-secret");
  client->setTcpConnectionForced(false);
  enter();
  EXPECT_GE(service.proxiedConnections(), 2) << "the web requests and the signalling";
  EXPECT_TRUE(awaitCall("VirezIzidiziraSetTCPTransport", "true"));
  EXPECT_TRUE(awaitCall("VirezIzidiziraSetUDPTransport", "true"));
  EXPECT_TRUE(awaitCall("VirezIzidiziraSetWebProxyTransport", "true"));
  EXPECT_TRUE(awaitCall("VirezIzidiziraSetWebProxyAddressCredentials", "127.0.0.1 proxy-user ************"));
  EXPECT_EQ(firstToken, copy) << "a text that was handed out stays";
  EXPECT_NE(client->getSessionToken(), copy);
  client->leaveConferenceSync();

  client->setProxySetting("::ffff:127.0.0.1", service.proxyPort(), "proxy-user", "proxy-secret");
  enter();
  EXPECT_TRUE(awaitCall("VirezIzidiziraSetWebProxyAddressCredentials", "::ffff:127.0.0.1 proxy-user ************"));

  const std::string written = logText();
  EXPECT_NE(written.find("Web Proxy Password : ****"), written.npos);
  for (const char* const secret : {"proxy-user", "proxy-secret", "pasted-secret"})
    EXPECT_EQ(written.find(secret), written.npos);
}

TEST_F(ControlsTest, ANameThatIsNoUtf8IsRepaired) {
  start();
  enter("User", "J\xF6rg");
  EXPECT_STREQ(client->getSelfParticipant()->displayName, "J\uFFFDrg");
}

TEST_F(ControlsTest, ViewsAndStatisticsCatchUpAfterAReconnection) {
  using loopback::object;
  const auto come = [&](const char* id, const char* name) {
    signalling.act(client->getConferenceId(), id, name, "JoinConference", object({{"participantStatus", object({})}}));
    conference.join(id, "as the stack calls it");
    conference.setCamera(id, true);
    conference.setDynamicParticipants(conference.people());
  };
  start();
  const auto views = Views::of(*client);
  enter();
  come("bob", "Bob");
  ASSERT_TRUE(views->await({"Ada", "Bob"}));

  duringAGap([&] {
    signalling.act(client->getConferenceId(), "bob", "", "RemoveFromConference", "");
    conference.leave("bob");
    come("cleo", "Cleo");
    EXPECT_TRUE(views->await({"Ada", "as the stack calls it"}));
  });
  EXPECT_TRUE(views->await({"Ada", "Cleo"}));
  client->startStatisticsInfo(1);
  EXPECT_TRUE(sink->waitFor("statistics of Cleo"));
  signalling.act(client->getConferenceId(), "cleo", "", "RemoveFromConference", "");
  EXPECT_TRUE(waitFor([&] {
    clock->advance(std::chrono::milliseconds(1));
    return sink->heard("statistics of as the stack calls it");
  })) << "her name goes before her media";
}

// ---- shares

TEST_F(ControlsTest, WhetherADesktopIsSharedIsAnnouncedAfterEachGap) {
  start();
  enter();
  duringAGap([&] {
    client->shareSysDesktop("monitor-1", true);
    ASSERT_TRUE(waitFor([&] { return logText().find("startDesktopSharing Failed.") != std::string::npos; }));
  });
  EXPECT_TRUE(awaitMessage(R"("event":"StartDesktopSharing")"));
  duringAGap([] {});
  EXPECT_TRUE(waitFor([&] { return messagesWith("StartDesktopSharing").size() == 2; })) << "the first may be lost";
  duringAGap([&] {
    client->stopSharing();
    ASSERT_TRUE(waitFor([&] { return logText().find("stopDesktopSharing Failed.") != std::string::npos; }));
  });
  EXPECT_TRUE(awaitMessage(R"("event":"StopDesktopSharing")"));
  duringAGap([] {});
  EXPECT_TRUE(waitFor([&] { return messagesWith("StopDesktopSharing").size() == 2; }));
  EXPECT_EQ(messagesWith("StartDesktopSharing").size(), 2u);
}

TEST_F(ControlsTest, ADesktopThatIsSharedBeforeTheMeetingIsAnnouncedInIt) {
  start();
  client->shareSysDesktop("monitor-1", true);
  ASSERT_TRUE(waitFor([&] { return logText().find("startDesktopSharing Failed.") != std::string::npos; }));
  enter();
  ASSERT_TRUE(awaitMessage("StartDesktopSharing"));
  EXPECT_THAT(messagesWith("DesktopSharing"), ElementsAre(testing::Not(HasSubstr(R"("sharingURI":"")"))));
}

TEST_F(ControlsTest, PointingIsAllowedAndForbiddenWhileADesktopIsShared) {
  start();
  enter();
  std::vector<std::string> announced;
  for (const bool isPointable : {false, true, false}) {
    client->shareSysDesktop("monitor-1", isPointable);
    const auto before = announced.size();
    ASSERT_TRUE(waitFor([&] { return (announced = messagesWith("StartDesktopSharing")).size() > before; }));
    EXPECT_THAT(announced.back(), HasSubstr(isPointable ? R"("pointingFlg":"true")" : R"("pointingFlg":"false")"));
  }
}

TEST_F(ControlsTest, ADesktopThatThePersonHasYetToChooseIsAnnouncedAgainInItsOwnSizeAndNeverPointable) {
  using ovra5::platform::kChosenDisplay;
  conference.plugIn(simulation::DeviceKind::Monitor, kChosenDisplay, "Screen");
  start();
  enter();
  client->shareSysDesktop(kChosenDisplay, true);
  ASSERT_TRUE(awaitMessage("StartDesktopSharing"));
  EXPECT_FALSE(client->getVideoSubscriber()->isLocalSharePointable());
  conference.resizeMonitor(kChosenDisplay, 800, 600);
  ASSERT_TRUE(waitFor([&] { return messagesWith("StartDesktopSharing").size() == 2; }));
  const auto announced = messagesWith("StartDesktopSharing");
  EXPECT_THAT(announced[0], testing::AllOf(HasSubstr(R"("width":1920)"), HasSubstr(R"("pointingFlg":"false")")));
  EXPECT_THAT(announced[1], testing::AllOf(HasSubstr(R"("width":800)"), HasSubstr(R"("height":600)")));
}

TEST_F(ControlsTest, PointersFollowAMonitorThatChangesItsResolution) {
  struct Screen final : test::Application, boost::enable_shared_from_this<Screen> {
    void onRequestRemotePointing(boost::shared_ptr<IRemotePointer> pointer, const std::string&) override {
      pointer->setPositionHandler([weak = weak_from_this()](KtPoint_tag at) {
        if (const auto self = weak.lock()) self->hear("at " + std::to_string(at.x) + "," + std::to_string(at.y));
      });
    }
  };
  const auto screen = boost::make_shared<Screen>();
  start();
  enter();
  client->setClientEventSink(screen);
  client->shareSysDesktop("monitor-1", true);
  ASSERT_TRUE(awaitMessage("StartDesktopSharing"));
  conference.resizeMonitor("monitor-1", 800, 600);
  EXPECT_TRUE(waitFor([&] { return messagesWith("StartDesktopSharing").size() == 2; }));
  const auto self = client->getSelfParticipantId();
  signalling.tell(self, R"({"event":"RequestRemotePointing","from":")" + self + "\"}");
  signalling.tell(self, R"({"event":"RemotePointing","from":")" + self +
                            R"(","data":{"xPos":400,"yPos":300,"width":800,"height":600}})");
  EXPECT_TRUE(screen->waitFor("at 400,300")) << testing::PrintToString(screen->all());

  // Also when the application shares it once more before the stack has told of the change.
  for (int width = 900; width < 950; ++width) {
    conference.resizeMonitor("monitor-1", width, 600);
    client->shareSysDesktop("monitor-1", true);
    ASSERT_TRUE(awaitMessage("\"width\":" + std::to_string(width)));
  }
}

TEST_F(ControlsTest, WhoeverLeavesTakesPointerAndCursorAlong) {
  struct Screen final : test::Application, boost::enable_shared_from_this<Screen> {
    void onRequestRemotePointing(boost::shared_ptr<IRemotePointer> pointer, const std::string& name) override {
      pointer->setDisposeHandler([weak = weak_from_this(), name] {
        if (const auto self = weak.lock()) self->hear("no pointer of " + name);
      });
      hear("pointer of " + name);
    }
    void onOverlayCursorShown(const DovanRcvOverlayCursor_tag& cursor) override {
      hear("cursor of " + cursor.participantId);
    }
    void onOverlayCursorHidden(const std::string& id) override { hear("no cursor of " + id); }
    void onParticipantLeft(const KtParticipantInfo_tag& who) override { hear(std::string("went ") + who.displayName); }
  };
  const auto screen = boost::make_shared<Screen>();
  start();
  enter();
  client->shareSysDesktop("monitor-1", true);
  ASSERT_TRUE(awaitMessage("StartDesktopSharing"));
  client->setClientEventSink(screen);
  const auto act = [&](const char* id, const char* name, const char* event, const std::string& data = "{}") {
    picojson::value parsed;
    picojson::parse(parsed, data);
    signalling.act(client->getConferenceId(), id, name, event, parsed);
  };
  const auto come = [&](const char* id, const char* name) {
    act(id, name, "JoinConference", R"({"participantStatus":{}})");
    signalling.tell(client->getSelfParticipantId(),
                    R"({"event":"RequestRemotePointing","from":")" + std::string(id) + "\"}");
    act(id, name, "ShowOverlayCursor", R"({"x":0.5,"y":0.5})");
    ASSERT_TRUE(screen->waitFor(std::string("pointer of ") + name));
    ASSERT_TRUE(screen->waitFor(std::string("cursor of ") + id));
  };
  act("eve", "Eve", "JoinConference", R"({"participantStatus":{}})");
  come("bob", "Bob");
  come("dan", "Dan");
  come("kim", "Kim");
  screen->clear();
  act("eve", "Eve", "RemoveFromConference");
  act("bob", "Bob", "RemoveFromConference");
  EXPECT_TRUE(screen->waitFor("no cursor of bob"));
  EXPECT_THAT(screen->all(), ElementsAre("went Eve", "went Bob", "no pointer of Bob", "no cursor of bob"));

  duringAGap(*screen, [&] { act("dan", "Dan", "RemoveFromConference"); });
  EXPECT_THAT(screen->all(), ElementsAre("reconnecting", "no pointer of Dan", "no cursor of dan", "joined again"));
}

TEST_F(ControlsTest, TheOwnCursorIsShownAgainAfterAGap) {
  start();
  enter();
  ASSERT_TRUE(waitFor([&] { return client->getVideoSubscriber()->showOverlayCursor(nullptr, {0.5, 0.5}) == 0; }));
  ASSERT_TRUE(awaitMessage("ShowOverlayCursor"));
  duringAGap([] {});
  EXPECT_TRUE(waitFor([&] { return messagesWith("ShowOverlayCursor").size() == 2; })) << "it may be lost";
  duringAGap([&] { client->getVideoSubscriber()->hideOverlayCursorRequest(nullptr); });
  EXPECT_TRUE(awaitMessage("HideOverlayCursor"));

  // Hidden on another thread while the application is still being told of the gap's end.
  ASSERT_EQ(client->getVideoSubscriber()->showOverlayCursor(nullptr, {0.5, 0.5}), 0);
  sink->reactWith([views = client->getVideoSubscriber()](const std::string& event) {
    if (event == "joined again") std::thread([&] { views->hideOverlayCursorRequest(nullptr); }).join();
  });
  clock->advance(std::chrono::seconds(6));  // else this gap would count as part of the last one
  const auto hidden = messagesWith("HideOverlayCursor").size();
  duringAGap([] {});
  EXPECT_TRUE(waitFor([&] { return messagesWith("HideOverlayCursor").size() > hidden; }));
  client->leaveConferenceSync();  // after all that is still to be sent
  EXPECT_THAT(messagesWith("OverlayCursor").back(), HasSubstr("HideOverlayCursor"));
}

TEST_F(ControlsTest, AShareThatEndsDuringAGapHasEndedForTheOthersAfterIt) {
  start();
  enter();
  const auto begin = [this] { return client->willStartSharingRequest(nullptr, SharingType::Desktop, false); };
  const auto awaitStart = [&](std::size_t number) {
    return waitFor([&] { return messagesWith("WillStartSharing").size() == number; });
  };
  ASSERT_TRUE(waitFor(begin) && awaitStart(1));
  sink->reactWith([begin](const std::string& event) {
    if (event == "joined again") begin();
  });
  duringAGap([&] { client->willStopSharingRequest(nullptr, SharingType::Desktop); });
  ASSERT_TRUE(awaitStart(2));
  clock->advance(std::chrono::seconds(6));  // else the next gap would count as part of this one
  duringAGap([] {});
  ASSERT_TRUE(awaitStart(3));
  client->leaveConferenceSync();  // after all that is still to be sent
  const auto told = messagesWith("Sharing");
  ASSERT_EQ(told.size(), 4u) << "the next share goes on";
  EXPECT_THAT(told[1], HasSubstr("WillStopSharing"));
}

TEST_F(ControlsTest, AClientThatOnlySharesSeesItsDesktopAlsoAfterARestart) {
  client->setJoinConferenceExtention(2);
  start();
  client->stopLogic();
  start();
  const auto views = Views::of(*client);
  enter();
  ASSERT_TRUE(waitFor([&] { return logText().find("onJoinedConference Called.") != std::string::npos; }));
  client->shareSysDesktop("monitor-1", false);
  EXPECT_TRUE(views->await({"Ada"}));
}

TEST_F(ControlsTest, SharesTheApplicationsOwnPictures) {
  start();
  enter();
  const std::vector<std::uint8_t> pixels(4 * 2 * 4, 0x7f);
  const auto put = [&] { return client->putLegacyWhiteboardImage(pixels.data(), 4, 2, 32); };
  EXPECT_FALSE(put());
  client->shareImageData(4, 2);
  EXPECT_THAT(sharingEvents(), ElementsAre("sharing 2 true"));
  ASSERT_TRUE(waitFor(put));
  EXPECT_TRUE(waitFor([&] { return conference.receivedImage().width == 4 && conference.receivedImage().height == 2; }));
  EXPECT_FALSE(client->putLegacyWhiteboardImage(pixels.data(), 4, 3, 32)) << "more pixels than bytes";
  EXPECT_FALSE(client->putLegacyWhiteboardImage(pixels.data(), -4, -2, 32));
  EXPECT_FALSE(client->putLegacyWhiteboardImage(nullptr, 4, 2, 32));

  ASSERT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
  conference.hold(simulation::Conference::kStartingPictures);
  client->stopSharing();
  EXPECT_THAT(sharingEvents(), ElementsAre("sharing 2 true")) << "the stack hasn't ended them yet";
  conference.release(simulation::Conference::kStartingPictures);
  EXPECT_TRUE(sink->waitFor("sharing 0 false"));
}

TEST_F(ControlsTest, RefusedPicturesAreNoShareAndRepeatedOnesNoError) {
  start();
  enter();
  conference.refuse("VirezIzidiziraSelectVirtualSourceWindowShare");
  client->shareImageData(4, 2);
  EXPECT_TRUE(sink->waitFor("error 11014/3/1120250"));
  EXPECT_THAT(sharingEvents(), ElementsAre("sharing 0 false"));
  sink->clear();
  const std::vector<std::uint8_t> pixels(4 * 2 * 4);
  for (int i = 0; i < 2; ++i) {
    client->shareImageData(4, 2);
    ASSERT_TRUE(waitFor([&] { return client->putLegacyWhiteboardImage(pixels.data(), 4, 2, 32); }));
  }
  ASSERT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
  EXPECT_THAT(sink->all(), ElementsAre("sharing 2 true", "sharing 2 true"));
}

TEST_F(ControlsTest, PicturesThatNoMeetingEverTookEndAllTheSame) {
  start();
  const std::function<void()> endings[] = {[&] { client->stopSharing(); },
                                           [&] {
                                             conference.failNextConnect(VirezIzidiziraFailReason::NoResponse);
                                             approach();
                                             ASSERT_TRUE(sink->waitFor("not joined"));
                                           }};
  for (const auto& end : endings) {
    sink->clear();
    client->shareImageData(4, 2);
    end();
    EXPECT_TRUE(sink->waitFor("sharing 0 false")) << &end - endings;
  }
  // In a meeting the stack may still be busy with a camera.
  enter();
  conference.hold(simulation::Conference::kStartingPictures);
  client->shareImageData(4, 2);
  client->stopSharing();
  conference.release(simulation::Conference::kStartingPictures);
  EXPECT_TRUE(sink->waitFor("sharing 0 false"));

  // Such a share doesn't keep the end of the next one from being reported.
  sink->clear();
  client->shareAppWindow("1001");
  ASSERT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
  client->stopSharing();
  EXPECT_TRUE(sink->waitFor("sharing 0 false"));
  EXPECT_THAT(sharingEvents(), ElementsAre("sharing 2 true", "sharing 0 false"));
}

TEST_F(ControlsTest, AShareThatIsStillBeingChosenEndsWithTheLogic) {
  const char kChoice[] = "VirezIzidiziraSelectVirtualSourceWindowShare";
  start();
  conference.hold(kChoice);
  const auto choosing = std::async(std::launch::async, [&] { client->shareImageData(4, 2); });
  ASSERT_TRUE(waitFor([&] { return conference.isHolding(kChoice); }));
  client->stopLogic();  // gives up waiting for the call that is held
  conference.release(kChoice);
  choosing.wait();
  EXPECT_THAT(sharingEvents(), ElementsAre("sharing 0 false"));
}

TEST_F(ControlsTest, ARefusalRightAfterAShareDoesNotDenyIt) {
  start();
  enter();
  client->shareSysDesktop("monitor-1", true);
  client->shareAppWindow("no such window");  // before the stack has reported the desktop
  EXPECT_THAT(sharingEvents(), ElementsAre("sharing 1 false"));
  EXPECT_TRUE(client->getVideoSubscriber()->isLocalSharePointable());
}

TEST_F(ControlsTest, OneShareTakesThePlaceOfAnother) {
  start();
  enter();
  const auto awaitDesktops = [&](std::size_t begun, std::size_t ended) {
    return waitFor([&] {
      return messagesWith("StartDesktopSharing").size() == begun && messagesWith("StopDesktopSharing").size() == ended;
    });
  };
  client->shareSysDesktop("monitor-1", false);
  ASSERT_TRUE(awaitDesktops(1, 0));
  client->shareAppWindow("1001");
  ASSERT_TRUE(awaitDesktops(1, 1)) << "the whole desktop still leaves this computer";
  client->shareSysDesktop("monitor-1", false);
  ASSERT_TRUE(awaitDesktops(2, 1));
  client->shareImageData(4, 2);
  ASSERT_TRUE(awaitDesktops(2, 2));
  client->shareAppWindow("1001");
  client->shareImageData(4, 2);
  const std::vector<std::uint8_t> pixels(4 * 2 * 4);
  ASSERT_TRUE(waitFor([&] { return client->putLegacyWhiteboardImage(pixels.data(), 4, 2, 32); }));
  EXPECT_THAT(sharingEvents(), ElementsAre("sharing 1 false", "sharing 2 true", "sharing 1 false", "sharing 2 true",
                                           "sharing 2 true", "sharing 2 true"))
      << "a share that is replaced reports no end";
  for (int i = 0; i < 10; ++i) {  // faster than the stack reports them
    client->shareAppWindow("1001");
    client->shareImageData(4, 2);
  }
  client->stopSharing();
  EXPECT_TRUE(waitFor([&] { return sharingEvents().back() == "sharing 0 false"; }));
  ASSERT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
  EXPECT_EQ(*std::next(sharingEvents().rbegin()), "sharing 2 true") << "the end is told once";
}

TEST_F(ControlsTest, TheLateEndOfOneShareDoesNotDenyTheNext) {
  start();
  enter();
  client->shareSysDesktop("monitor-1", false);
  ASSERT_TRUE(awaitMessage("StartDesktopSharing"));
  client->stopSharing();
  client->shareSysDesktop("monitor-1", false);
  ASSERT_TRUE(waitFor([&] { return messagesWith("StartDesktopSharing").size() == 2; }));
  EXPECT_TRUE(waitFor([&] { return sharingEvents().back() == "sharing 1 false"; }));

  sink->clear();
  constexpr int kTimes = 20;
  for (int i = 0; i < kTimes; ++i) {  // faster than the stack reports them
    client->stopSharing();
    client->shareImageData(4, 2);
  }
  ASSERT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
  EXPECT_EQ(sharingEvents().back(), "sharing 2 true");
  EXPECT_LE(std::ranges::count(sharingEvents(), "sharing 2 true"), kTimes) << "a running share was reported as ended";
}

}  // namespace
