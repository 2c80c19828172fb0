// Requests and replies over TLS against the loopback service.
#include <gmock/gmock.h>

#include <boost/make_shared.hpp>
#include <future>
#include <stdexcept>

#include "base/tls/trust.h"
#include "loopback/service.h"
#include "src/meetingservice/clientenv.h"
#include "src/meetingservice/requests.h"
#include "tests/kit/logcapture.h"
#include "tests/kit/wait.h"

using namespace ovra5;
using namespace std::chrono_literals;
using Result = DovanWebAccessResult_tag;

namespace {

class MeetingService : public testing::Test {
 protected:
  MeetingService() { tls::trustAlso(service.authorityFile()); }
  ~MeetingService() override { tls::trustAlso({}); }

  loopback::Service service;
  KtClientEnv env{service.meetingUrl(), nullptr};
};

std::future<Result> sendAsync(const KtClientEnv& env, const boost::shared_ptr<KtAPIsObject>& request) {
  auto promise = std::make_shared<std::promise<Result>>();
  EXPECT_TRUE(env.sendAsync(request, [promise](const Result& result) { promise->set_value(result); }));
  return promise->get_future();
}

}  // namespace

TEST_F(MeetingService, SendsTheParametersThatTheServiceExpects) {
  const KtPassword_tag plain{"a b", 0, 1, {}}, hashed{"ff", 1, 1000, std::string("s")}, odd{"x", 2, 0, std::string()};
  KtEnqueteListFilter_tag filter;
  filter.hasLimit = true;
  filter.limit = 4'000'000'000u;
  filter.title = "not asked for";
  KtErrorInfo_tag error;
  error.errorNumber = -5;
  error.additional = "é";
  struct Case {
    boost::shared_ptr<KtAPIsObject> request;
    const char* body;
  };
  const Case cases[] = {
      {boost::make_shared<KtStartConferenceSession>("", "1.0", "", KT_PLATFORM_DEFAULT, "6.1.0"),
       "action_StartConferenceSession&client_uuid&osVersion=6.1.0&type=701&version=1.0&volatileToken="},
      {boost::make_shared<KtPrepareJoinConference>("T", true, std::nullopt, nullptr),
       "action_PrepareJoinConference&anonymous=1&token=T"},
      {boost::make_shared<KtPrepareJoinConference>("T", false, "", &plain),
       "action_PrepareJoinConference&anonymous=0&displayName&hashType=RAW&password=a%20b&token=T"},
      {boost::make_shared<DovanJoinToLobby>("T", false, std::nullopt, &hashed),
       "action_JoinToLobby&anonymous=0&hashCount=1000&hashSalt=s&hashType=SHA1&password=ff&token=T"},
      {boost::make_shared<DovanJoinToLobby>("T", false, std::nullopt, &odd),
       "action_JoinToLobby&anonymous=0&hashSalt&password=x&token=T"},
      {boost::make_shared<KtJoinConference>("T"), "action_JoinConference&join_by_self=1&token=T"},
      {boost::make_shared<KtNoticeStatus>("T", ClientDescription{-1, "os", "", "", "d"}, "onX", error),
       "action_NoticeStatus&additional=%C3%A9&appVersion&description&device=d&errorNumber=-5&eventType=onX&osName=os&"
       "osType=-1&osVersion&token=T"},
      {boost::make_shared<KtUpdateClientData>("C", "T", "r"),
       "action_update_client_data&conference_id=C&darod_router_fqdn=r&token=T"},
      {boost::make_shared<KtSendInvitationMail>("T", "C", "a%40b"),
       "action_SendInvitationMail&conferenceID=C&mailAddress=a%2540b&token=T"},
      {boost::make_shared<KtCalloutLegacyDevice>("T", "C", "sip", "a", ""),
       "action_CalloutLegacyDevice&address=a&conferenceID=C&token=T&type=sip"},
      {boost::make_shared<KtCreateQuickEnquete>("T", KtEnqueteInfo_tag{"t", "q", 2}, 3u,
                                                std::vector<std::string>{"a", "\""}, true),
       "action_createQuickEnquete&quickEnqueteAttributeCount=3&quickEnqueteAttributeList=%5B%22a%22%2C%22%5C%22%22%5D&"
       "quickEnqueteQuestion=q&quickEnqueteQuestionType=2&save_flg=1&title=t&token=T"},
      {boost::make_shared<KtGetQuickEnqueteDetail>("T", "7"), "action_GetQuickEnqueteDetail&quickEnqueteID=7&token=T"},
      {boost::make_shared<KtGetQuickEnqueteList>("T", filter), "action_GetQuickEnqueteList&limit=4000000000&token=T"},
      {boost::make_shared<KtGetSpeechLang>("T", ""), "action_GetSpeechLang&token=T&type"},
      {boost::make_shared<KtCounryCodesList>("T", "ja"), "action_get_country_codes&lang=ja&output_type=json&token=T"},
      {boost::make_shared<KtVideoAddressList>("T", "name", "asc"),
       "action_get_videoconf_list&output_type=json&sort_key=name&sort_type=asc&token=T"},
  };
  for (const auto& [request, body] : cases) {
    EXPECT_EQ(env.send(*request).status, Result::Done);
    auto sent = service.requests().back().body;
    if (const auto proof = sent.find("volatileToken="); proof != sent.npos) {
      EXPECT_EQ(sent.size() - proof, 14u + 40u);
      sent.resize(proof + 14);
    }
    EXPECT_EQ(sent, body);
  }
  EXPECT_EQ(service.requests().back().contentType, "application/x-www-form-urlencoded");
}

TEST_F(MeetingService, GoesAllTheWayIntoAMeeting) {
  KtStartConferenceSession stranger("nobody", "1.0", "", KT_PLATFORM_DEFAULT, "6.1.0");
  env.send(stranger);
  EXPECT_TRUE(stranger.filled && !stranger.isSuccess());

  KtStartConferenceSession session(service.invite("room-2"), "1.0", "", KT_PLATFORM_DEFAULT, "6.1.0");
  EXPECT_EQ(env.send(session).status, Result::Done);
  ASSERT_TRUE(session.isSuccess());

  KtPassword_tag password{"wrong", 0, 0, {}};
  const auto join = [&](const KtPassword_tag* with) {
    KtPrepareJoinConference request(session.token, false, "Ann", with);
    env.send(request);
    return request.isSuccess() ? request.displayName + " in " + request.conferenceID.substr(0, 7)
                               : request.conferencePassword;
  };
  EXPECT_EQ(join(nullptr), "REQUIRED");
  EXPECT_EQ(join(&password), "INVALID");
  password.password = "sesame";
  EXPECT_EQ(join(&password), "Ann in meeting");

  const auto joined = boost::make_shared<KtJoinConference>(session.token);
  EXPECT_EQ(sendAsync(env, joined).get().status, Result::Done);
  EXPECT_TRUE(joined->isSuccess());

  KtCreateQuickEnquete created(session.token, {"Lunch", "Where?", 2}, 2, {"here", "there"}, true);
  env.send(created);
  KtGetQuickEnqueteDetail detail(session.token, created.quickEnqueteID);
  env.send(detail);
  ASSERT_TRUE(detail.isSuccess());
  EXPECT_EQ(detail.attributes.at(1).label, "there");
}

TEST_F(MeetingService, TellsTransferParseAndContentFailuresApart) {
  test::LogCapture log;
  struct Case {
    const char* name;
    loopback::Answer answer;
    int status;
    const char* detail;
    bool isFilled;
  };
  const std::string good = R"({"result":"OK","detail":{"status":"200","description":""}})";
  const Case cases[] = {
      {"an error page with a good reply", {.status = 500, .body = good}, Result::Done, "", true},
      {"text behind the reply", {.body = good + "<!-- 12 ms -->"}, Result::Done, "", true},
      {"a reply without its header", {.body = "[]"}, Result::Done, "", false},
      {"no reply at all", {}, Result::NotJson, "syntax error at line 1 near: ", false},
      {"a page", {.body = "\n<html>"}, Result::NotJson, "syntax error at line 2 near: <html>", false},
      {"a broken reply with a secret",
       {.body = R"({"token":"se\cret"})"},
       Result::NotJson,
       "syntax error at line 1 near: ",
       false},
      {"deep nesting", {.body = std::string(101, '[')}, Result::NotJson, "syntax error at line 1 near: ", false},
      {"bytes that are not UTF-8", {.body = "{\"\xff\":\"\xc3\"," + good.substr(1)}, Result::Done, "", true},
      {"half a reply", {.body = good, .isCutOff = true}, Result::TransferFailed, "18", false},
      {"50 MB", {.body = std::string(50'000'000, ' ')}, Result::TransferFailed, "63", false},
      {"silence", {.delay = 1min}, Result::TransferFailed, "28", false},
  };
  const KtClientEnv impatient(service.meetingUrl(), nullptr, {.total = 2s});
  for (const auto& [name, answer, status, detail, isFilled] : cases) {
    service.script("action_JoinConference", [answer = answer](const auto&) { return answer; });
    KtJoinConference request("secret");
    const auto result = (answer.delay.count() > 0 ? impatient : env).send(request);
    EXPECT_EQ(result.status, status) << name;
    EXPECT_EQ(result.detail, detail) << name;
    EXPECT_EQ(request.filled, isFilled) << name;
  }
  const KtClientEnv nowhere("https://127.0.0.1:1/", nullptr);
  const auto request = boost::make_shared<KtJoinConference>("secret");
  const auto result = sendAsync(nowhere, request).get();
  EXPECT_EQ(result.detail, "7");
  EXPECT_FALSE(result.errorText.empty());
  EXPECT_TRUE(log.contains("[XXXX] queryString=action_JoinConference&join_by_self=1&token=***"));
  EXPECT_TRUE(log.contains("not enough memory (realloc returned NULL)"));
  EXPECT_TRUE(log.contains("http request Send NG: " + result.errorText));
  EXPECT_FALSE(log.contains("secret") || log.contains("cret\""));
}

TEST_F(MeetingService, ARequestInTheBackgroundIsLoggedWithoutItsSecrets) {
  const test::LogCapture log;
  const std::string reply = R"({"result":"NG","detail":{"status":"1","description":""},"pw":"secret"})";
  service.script("action_JoinConference", [reply](const auto&) { return loopback::Answer{.body = reply}; });
  testing::internal::CaptureStdout();
  sendAsync(env, boost::make_shared<KtJoinConference>("secret")).get();
  const auto shownUrl = service.meetingUrl() + "?action_JoinConference&join_by_self=1&token=***";
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "") << "it belongs to the application";

  using testing::HasSubstr;
  const auto size = std::to_string(reply.size());
  EXPECT_THAT(log.lines(), testing::ElementsAre(
                               HasSubstr("[XXXX][A] url=" + shownUrl), HasSubstr("[XXXX] url=" + service.meetingUrl()),
                               HasSubstr("realsize : " + size), HasSubstr("size : 1"), HasSubstr("nmemb : " + size),
                               HasSubstr("mem->size : " + size), HasSubstr("[YYYY] JSON:"), HasSubstr(R"("pw":"***"})"),
                               HasSubstr("PicoJson Parse succeeded!")));
  EXPECT_FALSE(log.contains("ERROR")) << "nothing went wrong";

  EXPECT_TRUE(env.sendAsync(boost::make_shared<KtJoinConference>("T"), [](const Result&) { throw 1; }));
  EXPECT_TRUE(test::waitFor([&] { return log.contains("The completion of a request failed"); }));
}

TEST_F(MeetingService, FollowsTheProxySettingAndSharesItsConnections) {
  const auto proxy = boost::make_shared<http::ProxySetting>();
  const auto send = [&] {
    KtJoinConference request("T");
    return KtClientEnv(service.meetingUrl(), proxy).send(request).status;
  };
  for (int i = 0; i < 200; ++i) ASSERT_EQ(send(), Result::Done);
  EXPECT_EQ(service.connections(), 1);

  service.setProxyCredentials("me", "right");
  proxy->set({"127.0.0.1", service.proxyPort(), "me", "wrong"});
  EXPECT_EQ(send(), Result::TransferFailed) << "the open connection must not be taken in place of the proxy";
  proxy->set({"127.0.0.1", service.proxyPort(), "me", "right"});
  EXPECT_EQ(send(), Result::Done);
  EXPECT_EQ(service.proxiedConnections(), 1);
}

TEST_F(MeetingService, WhatHasAnEffectArrivesOnceThoughItsReplyIsLost) {
  const struct {
    const char* action;
    boost::shared_ptr<KtAPIsObject> request;
    int arrivals;
  } cases[] = {
      {"action_SendInvitationMail", boost::make_shared<KtSendInvitationMail>("T", "C", "a@b"), 1},
      {"action_CalloutLegacyDevice", boost::make_shared<KtCalloutLegacyDevice>("T", "C", "sip", "a", ""), 1},
      {"action_createQuickEnquete",
       boost::make_shared<KtCreateQuickEnquete>("T", KtEnqueteInfo_tag{"t", "q", 2}, 0u, std::vector<std::string>(),
                                                true),
       1},
      {"action_NoticeStatus", boost::make_shared<KtNoticeStatus>("T", ClientDescription(), "onX", KtErrorInfo_tag()),
       1},
      {"action_get_country_codes", boost::make_shared<KtCounryCodesList>("T", "ja"), 2},
  };
  for (const auto& [action, request, expected] : cases) {
    KtJoinConference earlier("T");  // leaves a connection to keep
    ASSERT_EQ(env.send(earlier).status, Result::Done);
    const auto arrivals = std::make_shared<std::atomic<int>>();
    service.script(action, [arrivals](const auto&) -> loopback::Answer {
      ++*arrivals;
      throw std::runtime_error("the service hangs up");
    });
    EXPECT_EQ(env.send(*request).status, Result::TransferFailed) << action;
    EXPECT_EQ(*arrivals, expected) << action;
  }
}

TEST_F(MeetingService, FiftyRequestsUnderWayEndWhenTheProcessDoes) {
  service.script("action_NoticeStatus", [](const auto&) { return loopback::Answer{.delay = 1min}; });
  std::vector<std::future<Result>> results;
  {
    const KtClientEnv passing(service.meetingUrl(), nullptr);
    for (int i = 0; i < 50; ++i) {
      results.push_back(
          sendAsync(passing, boost::make_shared<KtNoticeStatus>("T", ClientDescription(), "onX", KtErrorInfo_tag())));
    }
  }
  // Some have arrived, the others wait for a connection.
  ASSERT_TRUE(test::waitFor([&] { return !service.requests().empty(); }));
  http::drain(100ms);
  for (auto& result : results) EXPECT_EQ(result.get().detail, "42") << "aborted, not timed out";
}
