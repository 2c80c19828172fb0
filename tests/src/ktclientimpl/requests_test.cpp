// What a participant asks of the meeting service and of the signalling, and what comes back.
#include <atomic>
#include <thread>

#include "tests/src/ktclientimpl/meetingfixture.h"

namespace {

using loopback::Answer;
using test::MeetingTest;
using test::waitFor;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsSupersetOf;

TEST_F(MeetingTest, EveryWebRequestMeetsEveryKindOfReply) {
  std::string surveyId;
  const struct {
    const char* action;
    std::function<bool()> ask;
    bool needsMeeting;
    std::map<std::string, std::string> parameters;
    // What the application hears. A "*" stands for the transfer's or the parser's own words.
    std::string done, notSent, notJson, incomplete, refused;
  } requests[] = {
      {"action_createQuickEnquete",
       [&] {
         return client->createQuickEnquete({"Lunch", "What?", 1}, 3, {"Soup", "A \"salad\""}, true) == KT_SUCCESS;
       },
       true,
       {{"quickEnqueteAttributeList", R"(["Soup","A \"salad\""])"},
        {"quickEnqueteAttributeCount", "3"},
        {"save_flg", "1"}},
       "created *",
       "not created 30150/2/170000 ",
       "not created 30150/2/170100 ",
       "not created 30150/2/170200 ",
       "not created 30150/2/170300 201"},
      {"action_GetQuickEnqueteList",
       [&] { return client->getQuickEnqueteList({}) == KT_SUCCESS; },
       true,
       {},
       "surveys 1",
       "no surveys 30130/2/150000 ",
       "no surveys 30130/2/150100 ",
       "no surveys 30130/2/150200 ",
       "no surveys 30130/2/150300 201"},
      {"action_GetQuickEnqueteDetail",
       [&] { return client->getQuickEnqueteDetail(surveyId) == KT_SUCCESS; },
       true,
       {},
       "detail Lunch A \"salad\"",
       "no detail 30140/2/160000 ",
       "no detail 30140/2/160100 ",
       "no detail 30140/2/160200 ",
       "no detail 30140/2/160300 201"},
      {"action_SendInvitationMail",
       [&] { return client->sendInviteMail("b@x") == KT_SUCCESS; },
       false,
       {{"mailAddress", "b%40x"}},  // encoded once more than the form
       "mail b@x 30000/2/120600 200",
       "mail b@x 30000/2/120000 ",
       "mail b@x 30000/2/120100 ",
       "mail b@x 30000/2/120200 ",
       "mail b@x 30000/2/120400 201"},
      {"action_CalloutLegacyDevice",
       [&] { return client->calloutLegacyDevice("room", "sip", "7") == KT_SUCCESS; },
       true,
       {{"address", "room"}, {"type", "sip"}, {"id", "7"}},
       "callout room done",
       "callout room failed",
       "callout room failed",
       "callout room failed",
       "callout room failed"},
      {"action_get_videoconf_list",
       [&] { return client->getVideoAddressListRequest("name", "asc"); },
       true,
       {{"sort_key", "name"}, {"sort_type", "asc"}},
       "address Meeting room",
       "error 30160/2/180000 *",
       "error 30160/2/180100 *",
       "error 30160/2/180200 ",
       "error 30160/2/180300 201"},
      {"action_get_country_codes",
       [&] { return client->getCountryCodesListRequest("en"); },
       true,
       {{"lang", "en"}},
       "country USA",
       "error 30160/2/190000 *",
       "error 30160/2/190100 *",
       "error 30160/2/190200 ",
       "error 30160/2/190300 201"},
      {"action_GetSpeechLang",
       [&] { return client->speechLangGetRequest(2); },
       true,
       {{"type", "trans"}},
       "languages English Arabic",
       "error 30160/2/141000 *",
       "error 30160/2/141100 *",
       "error 30160/2/141200 ",
       "error 30160/2/141300 201"},
  };
  // With all that any of the requests needs, so that only the status is wrong.
  const char kRefusal[] = R"({"result":"OK","detail":{"status":"201","description":"x"},"quickEnqueteID":"",
      "quickEnqueteListCount":0,"quickEnqueteList":[],"title":"","quickEnqueteQuestion":"","ownership":1,
      "quickEnqueteQuestionType":1,"quickEnqueteAttributeCount":0,"quickEnqueteAttributeList":[]})";

  for (const auto& request : requests) {
    if (!request.needsMeeting) continue;
    EXPECT_FALSE(request.ask()) << request.action;
  }
  EXPECT_TRUE(service.requests().empty());
  EXPECT_THAT(sink->all(), testing::IsEmpty());

  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  enter();
  for (const auto& request : requests) {
    SCOPED_TRACE(request.action);
    const auto expectHeard = [&](const std::string& expected) {
      sink->clear();
      ASSERT_TRUE(request.ask());
      ASSERT_TRUE(sink->waitFor(""));
      const std::string event = sink->all().front();
      const auto wildcard = expected.find('*');
      EXPECT_EQ(event.substr(0, wildcard), expected.substr(0, wildcard));
      EXPECT_GE(event.size(), expected.size());
      if (event.starts_with("created")) surveyId = event.substr(wildcard);
    };
    expectHeard(request.done);
    auto arrived = service.requests();
    std::erase_if(arrived, [&](const auto& each) { return each.action != request.action; });
    ASSERT_EQ(arrived.size(), 1u);
    EXPECT_THAT(arrived.front().parameters, IsSupersetOf(request.parameters));

    const std::pair<Answer, std::string> failures[] = {{{.body = kRefusal, .isCutOff = true}, request.notSent},
                                                       {{.body = "no JSON"}, request.notJson},
                                                       {{.body = "{}"}, request.incomplete},
                                                       {{.body = kRefusal}, request.refused}};
    for (const auto& failure : failures) {
      service.script(request.action, [answer = failure.first](const auto&) { return answer; });
      expectHeard(failure.second);
    }
    service.script(request.action, {});
  }
  client->sendInviteMail("");
  EXPECT_TRUE(sink->waitFor("mail  30000/2/120300 701"));
}

TEST_F(MeetingTest, InvitationsAndLanguagesNeedOnlyASession) {
  ASSERT_TRUE(beginSession());
  ASSERT_TRUE(sink->waitFor("ready"));
  EXPECT_TRUE(client->speechLangGetRequest(1));
  EXPECT_TRUE(sink->waitFor("languages"));
  EXPECT_EQ(client->sendInviteMail("b@x"), KT_SUCCESS);
  EXPECT_TRUE(sink->waitFor("mail b@x 30000/2/120600"));
}

struct Hook final : IAsyncRequest {
  void onAck(const std::string&) override { ++acknowledged; }
  void onNack(const std::string&) override { ++refused; }
  std::atomic<int> acknowledged = 0, refused = 0;
};

TEST_F(MeetingTest, EverySignallingRequestArrivesAndIsAnswered) {
  const auto hook = boost::make_shared<Hook>();
  const struct {
    const char* event;
    std::function<bool()> send;
    const char* part;
    bool isAnswered = true;
  } requests[] = {
      {"Dialout", [&] { return client->dialoutRequest(hook, "+81", "(090) 1234-5678") == 0; }, R"("819012345678")"},
      {"DialoutCancel", [&] { return client->dialoutCancelRequest(hook, "1", "0123") == 0; }, R"("10123")"},
      {"RequestStartRecord", [&] { return client->requestStartRecord(hook); }, ""},
      {"StopRecord", [&] { return client->stopRecord(hook); }, ""},
      {"CancelRecord", [&] { return client->cancelRecord(hook); }, ""},
      {"ParticipantRemoteMute",
       [&] {
         return client->participantRemoteMuteRequest(hook, {1, true, {"bob"}});
       },
       R"(["bob"])"},
      {"AnswerEnquete",
       [&] {
         return client->answerEnquete(hook, "any", {"1", "text"});
       },
       R"("dest":"bob")"},
      {"RequestStartEnquete",
       [&] {
         return client->startEnquete(hook, "q", {"T", "Q", 1}, 1, {{"1", "Yes", "1"}});
       },
       R"("quickEnqueteAttributeLabel":"Yes")"},
      {"PauseEnquete", [&] { return client->pauseEnquete(hook, "q"); }, ""},
      {"ResumeEnquete", [&] { return client->resumeEnquete(hook, "q"); }, ""},
      {"NoticeAnswerEnquete", [&] { return client->noticeAnswerEnquete(hook, "q"); }, ""},
      {"NoticeAnswerClose", [&] { return client->noticeAnswerClose(hook, "q"); }, ""},
      {"FinishEnquete", [&] { return client->finishEnquete(hook, "q", false); }, R"("needSave":"false")"},
      {"TranscribeOperate",
       [&] {
         return client->transcribeOperateRequest(hook, {0, {"me", "a", "b"}, {"bob", "c", "d"}});
       },
       R"("dest":"bob")"},
      {"TranscribeMessage",
       [&] {
         return client->transcribeMessageRequest({{"Hello", "a", "b"}, {"Hallo", "c", "d"}});
       },
       "Hallo", false},
      {"LockConference", [&] { return client->lockConference(true) == 0; }, R"("true")", false},
      {"RejectParticipant", [&] { return client->rejectParticipant("bob") == 0; }, R"("dest":"bob")", false},
  };
  for (const auto& request : requests) EXPECT_FALSE(request.send()) << request.event << " without a meeting";
  EXPECT_EQ(client->dialoutRequest(hook, "1", "12a4"), 1);
  EXPECT_EQ(client->dialoutRequest(hook, "1", "124"), 2);

  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  enter();
  EXPECT_FALSE(client->answerEnquete(hook, "q", {"1", ""})) << "nobody has asked";
  const auto bob = [&](const char* event, const char* data) {
    picojson::value parsed;
    picojson::parse(parsed, data);
    signalling.act(client->getConferenceId(), "bob", "Bob", event, parsed);
  };
  bob("JoinConference", R"({"participantStatus":{}})");
  bob("RequestStartEnquete", R"({"quickEnqueteID":"bobs","title":"T","quickEnqueteQuestion":"Q",
      "quickEnqueteQuestionType":1,"quickEnqueteAttributeCount":0,"quickEnqueteAttributeList":[]})");
  ASSERT_TRUE(sink->waitFor("question bobs"));

  int answers = 0;
  for (const auto& request : requests) {
    const std::string event = std::string(R"("event":")") + request.event + '"';
    EXPECT_TRUE(request.send()) << event;
    ASSERT_TRUE(awaitMessage(event)) << event;
    EXPECT_THAT(messagesWith(event), ElementsAre(HasSubstr(request.part)));
    if (request.isAnswered) ++answers;
    EXPECT_TRUE(waitFor([&] { return hook->acknowledged == answers; })) << event;
  }
  client->sendMessage("Hello, all");
  ASSERT_TRUE(awaitMessage("Hello, all"));
  EXPECT_THAT(messagesWith("Hello, all"), ElementsAre(HasSubstr(R"("dest":"all")")));
  signalling.refuseNext(client->getSelfParticipantId(), "StopRecord");
  EXPECT_TRUE(client->stopRecord(hook));
  EXPECT_TRUE(waitFor([&] { return hook->refused == 1; }));
}

TEST_F(MeetingTest, ParticipantsAreLookedUpWhileOthersComeAndGo) {
  EXPECT_THAT(*client->getParticipantList(), testing::IsEmpty());
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  enter();
  const auto status = loopback::object({{"cameraMuted", "true"}, {"microphoneMuted", "false"}});
  const auto comes = [&](const std::string& id) {
    signalling.act(client->getConferenceId(), id, "Name of " + id, "JoinConference",
                   loopback::object({{"participantStatus", status}}));
  };
  std::thread crowd([&] {
    for (int i = 0; i < 100; ++i) {
      comes("guest-" + std::to_string(i));
      signalling.dismiss("guest-" + std::to_string(i), "200");
    }
    comes("bob");
  });
  EXPECT_TRUE(waitFor([&] {
    const auto all = client->getParticipantList();
    for (const auto& each : *all) EXPECT_EQ(each->displayName, "Name of " + each->participantID);
    return all->size() == 1 && all->front()->participantID == "bob";
  }));
  crowd.join();

  const auto bob = client->getTargetParticipantData("bob");
  ASSERT_TRUE(bob);
  EXPECT_EQ(bob->cameraMuted, 1);
  EXPECT_EQ(bob->microphoneMuted, 0);
  EXPECT_EQ(bob->permissions.sharing, 0xFFFFFFFF);
  EXPECT_FALSE(client->getTargetParticipantData("guest-0"));
  EXPECT_STREQ(client->getSelfParticipant()->displayName, "Ada");
}

}  // namespace
