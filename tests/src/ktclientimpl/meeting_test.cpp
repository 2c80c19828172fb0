// What a participant can do in a meeting and around it, seen at the far ends.
#include "tests/src/ktclientimpl/fixture.h"

namespace {

using loopback::Answer;
using test::ClientTest;
using test::waitFor;

struct Sink : test::Application {
  void onRequireVersionUpdate(const char* version) override { hear(std::string("update ") + version); }
  void onMaintenanceNotice(long long start, long long end) override {
    hear("maintenance " + std::to_string(start) + " " + std::to_string(end));
  }
  void onSharingStateChanged(const KtSharingState_tag& state) override {
    hear("sharing " + std::to_string(state.kind));
  }
  void onAsyncError(const KtErrorInfo_tag& error) override { hear("error" + text(error)); }
  void onCreateQuickEnquete(const std::string& id) override { hear("survey " + id); }
  void onCreateQuickEnqueteFailed(const KtErrorInfo_tag& error) override { hear("no survey" + text(error)); }
  void onGetQuickEnqueteList(const std::vector<KtEnqueteSummary_tag>& all) override {
    hear("surveys " + std::to_string(all.size()));
  }
  void onSendInviteMailResult(const KtErrorInfo_tag& error, const char*, const char* address) override {
    hear("mail " + std::string(address) + text(error));
  }
  void onCalloutLegacyDeviceResult(bool isDone, const std::string& address) override {
    hear("callout " + address + (isDone ? " done" : " failed"));
  }
  void onCountryCodesList(const std::vector<KtCountryCode_tag>&, std::int32_t own) override {
    hear("countries " + std::to_string(own));
  }
  void onRemoteMuteOperation(const KtRemoteMuteOperation_tag& operation) override {
    hear("muted by " + operation.displayName);
  }
};

class MeetingTest : public ClientTest {
 protected:
  MeetingTest() { client->setClientEventSink(sink); }

  void enter(const char* role = "User") {
    sink->clear();
    const auto invitation = service.invite("room-1");
    service.meetings().with([&](loopback::State& state) { state.visitors.back().role = role; });
    ASSERT_EQ(client->beginSession(service.meetingUrl().c_str(), invitation.c_str(), "1.0"), KT_SUCCESS);
    ASSERT_TRUE(sink->waitFor("ready"));
    ASSERT_EQ(client->joinConference("Ada", {}), KT_SUCCESS);
    ASSERT_TRUE(sink->waitFor("joined"));
  }
  /// The last call of an operation of the stack.
  bool awaitCall(const std::string& operation, const std::string& arguments) {
    return waitFor([&] {
      const auto calls = conference.calls();
      const auto last = std::find_if(calls.rbegin(), calls.rend(),
                                     [&](const auto& call) { return call.starts_with(operation + " "); });
      return last != calls.rend() && *last == operation + " " + arguments;
    });
  }
  bool awaitCamera(bool isMuted) { return awaitCall("VirezIzidiziraSetCameraPrivacy", isMuted ? "true" : "false"); }
  bool awaitMicrophone(bool isMuted) {
    return awaitCall("VirezIzidiziraSetMicrophonePrivacy", isMuted ? "true" : "false");
  }
  bool awaitSendLimit(unsigned kbps) {
    return awaitCall("VirezIzidiziraSetMaxSendBitRate", std::to_string(kbps * 1024));
  }
  bool awaitMessage(const std::string& part) {
    return waitFor([&] {
      const auto all = signalling.received();
      return std::any_of(all.begin(), all.end(), [&](const auto& text) { return text.find(part) != text.npos; });
    });
  }

  const boost::shared_ptr<Sink> sink = boost::make_shared<Sink>();
};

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

  // The camera comes back as it was, or as it was chosen meanwhile.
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
    if (event.starts_with("sharing")) told.push_back(event.substr(8));
  }
  EXPECT_THAT(told, testing::ElementsAre("0", "1", "0", "2", "0"));
}

TEST_F(MeetingTest, AsksTheService) {
  EXPECT_EQ(client->getQuickEnqueteList({}), KT_FAILED) << "only in a meeting";
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  enter();
  client->createQuickEnquete({"Lunch", "What?", 1}, 2, {"Soup", "Salad"}, true);
  EXPECT_TRUE(sink->waitFor("survey survey-"));
  client->getQuickEnqueteList({});
  EXPECT_TRUE(sink->waitFor("surveys 1"));
  client->getCountryCodesListRequest("en");
  EXPECT_TRUE(sink->waitFor("countries 1"));
  client->sendInviteMail("bob@example.com");
  EXPECT_TRUE(sink->waitFor("mail bob@example.com 30000/2/120600 200"));
  client->calloutLegacyDevice("10.0.0.1", "sip", "");
  EXPECT_TRUE(sink->waitFor("callout 10.0.0.1 done"));
  EXPECT_TRUE(service.meetings().with([](loopback::State& state) {
    return std::any_of(state.deeds.begin(), state.deeds.end(), [](loopback::Deed& deed) {
      return deed.action == "action_SendInvitationMail" && deed.parameters["mailAddress"] == "bob%40example.com";
    });
  })) << "encoded once more than the form";

  const auto answer = [&](const char* action, const Answer& what) {
    service.script(action, [=](const auto&) { return what; });
  };
  const char kRefused[] = R"({"result":"OK","detail":{"status":"201","description":"x"},"quickEnqueteID":""})";
  const char kNoAddress[] = R"({"result":"NG","detail":{"status":"701","description":"x"}})";
  answer("action_createQuickEnquete", {.body = kRefused});
  answer("action_SendInvitationMail", {.body = kNoAddress});
  answer("action_get_country_codes", {.body = R"({"result":"OK","detail":{"status":"200","description":""}})"});
  answer("action_CalloutLegacyDevice", {.body = "no JSON"});
  client->createQuickEnquete({}, 0, {}, false);
  client->sendInviteMail("");
  client->getCountryCodesListRequest("en");
  client->calloutLegacyDevice("10.0.0.2", "sip", "");
  for (const char* const event :
       {"no survey 30150/2/170300 201", "mail  30000/2/120300 701", "error 30160/2/190200", "callout 10.0.0.2 failed"})
    EXPECT_TRUE(sink->waitFor(event)) << event;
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
  EXPECT_FALSE(beginSession()) << "the application ends what maintenance interrupts";
  client->leaveConferenceAsync();

  // One that was given up is answered for, unless the next one has begun.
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
      return std::any_of(state.deeds.begin(), state.deeds.end(), [](loopback::Deed& deed) {
        return deed.action == "action_NoticeStatus" && deed.parameters["errorNumber"] == "1101800";
      });
    });
  }));

  const std::string token = client->getSessionToken();
  enter();
  client->leaveConferenceSync();
  for (const auto& file : std::filesystem::directory_iterator(log.path())) {
    const auto text = test::readFile(file.path());
    for (const auto& secret : {std::string("sesame"), token, client->getSessionToken()})
      EXPECT_EQ(text.find(secret), text.npos) << text.substr(text.find(secret) - 200, 300);
  }
}

}  // namespace
