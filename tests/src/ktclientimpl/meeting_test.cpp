// What a participant can do in a meeting and around it, seen at the far ends.
#include "tests/src/ktclientimpl/meetingfixture.h"

namespace {

using loopback::Answer;
using test::MeetingTest;
using test::waitFor;

TEST_F(MeetingTest, WhatWasChosenBeforeHoldsInTheMeeting) {
  client->muteCamera(true);
  client->muteMicrophone(false);
  EXPECT_TRUE(client->setSendMaxKBPS(512));
  client->setVideoPreferences(20);
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  EXPECT_EQ(client->startLogic(), KT_FAILED) << "it runs already";
  enter();
  EXPECT_TRUE(awaitMessage(R"("cameraMuted":"true","microphoneMuted":"false")"));
  EXPECT_TRUE(awaitCamera(true));
  EXPECT_TRUE(awaitMicrophone(false));
  EXPECT_TRUE(awaitSendLimit(512));
  EXPECT_EQ(client->getSendMaxKBPS(), 512u);

  client->muteCamera(false);
  EXPECT_TRUE(client->wasCameraUnmuted());
  EXPECT_TRUE(awaitCamera(false));
  EXPECT_TRUE(awaitMessage(R"("update":{"cameraMuted":"false"})"));
  signalling.tell(
      client->getSelfParticipantId(),
      R"({"event":"ParticipantRemoteMute","data":{"device":"microphone","mute":true,"display_name":"Bob"}})");
  EXPECT_TRUE(sink->waitFor("muted by Bob"));
  EXPECT_TRUE(awaitMicrophone(true));

  // `enableCameraControl` restores the camera's mute as it was before, or as it was chosen meanwhile.
  for (const bool isMuted : {false, true}) {
    client->muteCamera(isMuted);
    ASSERT_TRUE(client->disableCameraControl());
    EXPECT_TRUE(client->disableCameraControl()) << "asking twice changes nothing";
    EXPECT_TRUE(awaitCamera(true));
    ASSERT_TRUE(client->enableCameraControl());
    EXPECT_TRUE(awaitCamera(isMuted));
  }
  ASSERT_TRUE(client->disableCameraControl());
  client->muteCamera(false);
  EXPECT_TRUE(client->isCameraMuted());
  ASSERT_TRUE(client->enableCameraControl());
  EXPECT_FALSE(client->isCameraMuted());
}

TEST_F(MeetingTest, ASupervisorSendsNothing) {
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  for (const bool isCameraMuted : {false, true}) {
    client->muteCamera(isCameraMuted);
    enter("SuperVisor");
    EXPECT_TRUE(awaitCamera(true));
    EXPECT_TRUE(awaitMicrophone(true));
    EXPECT_TRUE(awaitSendLimit(0));
    client->muteMicrophone(false);
    EXPECT_TRUE(client->isMicrophoneMuted());
    EXPECT_FALSE(client->setSendMaxKBPS(1000));
    client->leaveConferenceSync();
    EXPECT_EQ(client->isCameraMuted(), isCameraMuted);
    EXPECT_FALSE(client->isMicrophoneMuted());
  }
  client->muteCamera(false);
  enter();
  EXPECT_TRUE(awaitCamera(false));
  EXPECT_TRUE(awaitMicrophone(false));
  EXPECT_TRUE(awaitSendLimit(10240)) << "nothing is left of the limit";
}

TEST_F(MeetingTest, TellsWhatIsReallyShared) {
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  ASSERT_TRUE(waitFor([&] { return !client->getWindowsAndDesktops()->desktops.empty(); }));
  enter();
  client->shareSysDesktop("no such desktop", true);
  client->shareAppWindow("no such window");
  EXPECT_TRUE(sink->waitFor("sharing 0"));

  client->shareSysDesktop("monitor-1", true);
  EXPECT_TRUE(sink->waitFor("sharing 1"));
  EXPECT_TRUE(awaitMessage(R"("event":"StartDesktopSharing")"));
  conference.refuse("VirezIzidiziraSelectLocalWindowShareAdvanced");
  client->shareAppWindow("1001");  // the desktop goes on
  client->stopSharing();
  EXPECT_TRUE(sink->waitFor("sharing 0", 2));
  EXPECT_TRUE(awaitMessage(R"("event":"StopDesktopSharing")"));

  client->shareAppWindow("1001");
  client->leaveConferenceSync();
  EXPECT_TRUE(sink->waitFor("sharing 0", 3));
  std::vector<std::string> told;
  for (const auto& event : sink->all()) {
    if (event.starts_with("sharing")) told.push_back(event.substr(8, 1));
  }
  EXPECT_THAT(told, testing::ElementsAre("0", "1", "0", "2", "0"));
}

struct Listener final : test::Application, IChatEventSink {
  void onClientEvent(int kind, int value) override {
    hear("event " + std::to_string(kind) + " " + std::to_string(value));
  }
  void onChatMessageAdded(const KtChatLog_tag* message) override { hear(std::string("chat ") + message->message); }
  void onOverlayCursorShown(const DovanRcvOverlayCursor_tag& cursor) override { hear("shown " + cursor.participantId); }
  void onOverlayCursorMoved(const DovanRcvOverlayCursor_tag& cursor) override { hear("moved " + cursor.participantId); }
  void onOverlayCursorHidden(const std::string& id) override { hear("hidden " + id); }
};

TEST_F(MeetingTest, WhatOthersDoIsHeardUntilTheSinkIsTakenBack) {
  const auto listener = boost::make_shared<Listener>();
  client->setChatEventSink(boost::weak_ptr<IChatEventSink>(listener));
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  enter();
  client->setClientEventSink(listener);
  const auto bobSends = [&](const std::string& event, const std::string& data) {
    signalling.tell(client->getSelfParticipantId(),
                    R"({"event":")" + event + R"(","from":"bob","data":{)" + data + "}}");
  };
  const std::string message = R"("message":"hi","displayname":"Bob","timestamp":"1")";
  bobSends("SendMessage", message);
  EXPECT_TRUE(listener->waitFor("chat hi"));
  client->clearChatEventSink();
  bobSends("SendMessage", message);
  bobSends("ShowOverlayCursor", R"("x":0.5,"y":1)");
  bobSends("MoveOverlayCursor", R"("x":0.5,"y":0)");
  bobSends("HideOverlayCursor", "");
  EXPECT_TRUE(listener->waitFor("hidden"));
  client->dispatchClientEvent(3, 4);
  client->clearClientEventSink();
  client->dispatchClientEvent(5, 6);
  EXPECT_THAT(listener->all(), testing::ElementsAre("chat hi", "shown bob", "moved bob", "hidden bob", "event 3 4"));
}

TEST_F(MeetingTest, NothingOfOneMeetingIsToldToTheNext) {
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  const char kPrepare[] = "action_PrepareJoinConference";
  const auto address = service.meetings().with([](loopback::State& state) { return state.conferenceAddress; });
  service.script(kPrepare, [address](const auto&) {  // with a name of its own
    return Answer{.body = R"({"result":"OK","detail":{"status":"200","description":""},"displayName":"A. Lovelace",
        "un":"u","pw":"p","darodRoomKey":"k","portalAddress":"https://127.0.0.1:1/","conferenceID":"meeting-7",
        "locationTag":"","isGuest":false,"liveServerAddress":"","contentAddress":"","conferenceAddress":")" +
                          address + "\"}"};
  });
  enter();
  service.script(kPrepare, {});
  signalling.tell(client->getSelfParticipantId(), R"({"event":"QuestionEnquete","from":"bob","data":{
      "quickEnqueteID":"q","title":"T","quickEnqueteQuestion":"Q","quickEnqueteQuestionType":1,
      "quickEnqueteAttributeCount":0,"quickEnqueteAttributeList":[]}})");
  ASSERT_TRUE(sink->waitFor("question q"));
  EXPECT_TRUE(client->willStartSharingRequest({}, SharingType::Desktop, false));
  client->leaveConferenceSync();

  enter("User", nullptr);
  EXPECT_FALSE(client->answerEnquete({}, "q", {"1", ""})) << "whoever asked isn't here";
  EXPECT_TRUE(client->willStartSharingRequest({}, SharingType::Desktop, false));
  ASSERT_TRUE(waitFor([&] { return messagesWith("WillStartSharing").size() == 2; }));
  EXPECT_THAT(messagesWith("WillStartSharing"),
              testing::ElementsAre(testing::HasSubstr(R"("Ada")"), testing::HasSubstr(R"("Guest")")));
}

TEST_F(MeetingTest, TheApplicationMayReadWhereTheMeetingIs) {
  service.script("action_PrepareJoinConference", [](const auto&) {
    return Answer{.body = R"({"result":"OK","detail":{"status":"200","description":""},"conferenceAddress":"a",
        "displayName":"Ada","un":"u","pw":"p","darodRoomKey":"k","portalAddress":"b","conferenceID":"meeting-7",
        "locationTag":"","isGuest":true,"liveServerAddress":"live","contentAddress":"content",
        "massimageServerAddress":"images"})"};
  });
  ASSERT_TRUE(beginSession());
  ASSERT_TRUE(sink->waitFor("ready"));
  EXPECT_EQ(client->getServiceUrl(), service.meetingUrl());
  ASSERT_EQ(client->joinToLobby("Ada", {}), KT_SUCCESS) << "the service decides which entrance that is";
  ASSERT_TRUE(sink->waitFor("not joined")) << "the logic isn't started";
  EXPECT_EQ(client->getConferenceId(), "meeting-7");
  EXPECT_EQ(client->getLiveServerAddress(), "live");
  EXPECT_EQ(client->getContentAddress(), "content");
  EXPECT_EQ(client->getMassimageServerAddress(), "images");
  EXPECT_TRUE(client->isGuest());
}

TEST_F(MeetingTest, ASessionMayNotBegin) {
  const char kAction[] = "action_StartConferenceSession";
  const struct {
    const char *reply, *outcome;
  } cases[] = {
      {R"({"result":"NG","detail":{"status":"308","description":""},"requireVersion":"9.9"})", "update 9.9"},
      {R"({"result":"NG","detail":{"status":"401","description":""}})", "no session 10020/2/140300 401"},
      {R"({"result":"OK","detail":{"status":"200","description":""}})", "no session 10020/2/140200"},
      {"{", "no session 10020/2/140100"},
      {R"({"result":"NG","detail":{"status":"309","description":""},"maintenanceStartTime":"1","maintenanceEndTime":"2"})",
       "maintenance 1 2"},
  };
  for (const auto& c : cases) {
    service.script(kAction, [&](const auto&) { return Answer{.body = c.reply}; });
    ASSERT_TRUE(beginSession());
    EXPECT_TRUE(sink->waitFor(c.outcome)) << c.outcome;
  }
  EXPECT_FALSE(beginSession()) << "after a maintenance notice the application must leave first";
  client->leaveConferenceAsync();

  // The late answer to a cancelled request isn't reported once the next request has begun.
  keepSilent(kAction);
  ASSERT_TRUE(beginSession());
  client->leaveConferenceAsync();
  service.script(kAction, {});
  sink->clear();
  ASSERT_TRUE(beginSession());
  ASSERT_TRUE(sink->waitFor("ready"));
  endSilence();
  client->leaveConferenceAsync();
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  enter();
  EXPECT_FALSE(sink->heard("no session"));
}

TEST_F(MeetingTest, FailuresAreReportedAndSecretsAreNot) {
  client->setNoticeStatusRequest(true);
  client->setOsName("Linux");
  client->setOsVersion("6");
  client->setAppVersion("1.0");
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  conference.refuse("VirezIzidiziraConnectToRoomWithKey");
  ASSERT_TRUE(beginSession("room-2"));
  ASSERT_TRUE(sink->waitFor("ready"));
  const auto password = boost::make_shared<KtPassword_tag>();
  password->password = "open sesame";
  EXPECT_EQ(client->joinConference("Ada", password), KT_SUCCESS);
  EXPECT_TRUE(sink->waitFor("not joined 10006/2/130700"));
  password->password = "sesame";  // in the same session
  EXPECT_EQ(client->joinConference("Ada", password), KT_SUCCESS);
  EXPECT_TRUE(sink->waitFor("not joined 20000/2/1101800"));
  EXPECT_TRUE(waitFor([&] {
    return service.meetings().with([](loopback::State& state) {
      return std::any_of(state.clientActions.begin(), state.clientActions.end(), [](loopback::ClientAction& deed) {
        return deed.action == "action_NoticeStatus" && deed.parameters["errorNumber"] == "1101800";
      });
    });
  }));

  const std::string token = client->getSessionToken();
  enter();
  client->leaveConferenceSync();
  EXPECT_THAT(logText(), testing::HasSubstr("WARN AppGui\t\tThe signalling is not encrypted"));
  for (const auto& file : std::filesystem::directory_iterator(log.path())) {
    const auto text = test::readFile(file.path());
    for (const auto& secret : {std::string("sesame"), token, client->getSessionToken()})
      EXPECT_EQ(text.find(secret), text.npos) << text.substr(text.find(secret) - 200, 300);
  }
}

}  // namespace
