// What a ConferenceClient sends: one row for each request.
#include <cmath>
#include <functional>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <picojson.h>

#include "tests/kit/logcapture.h"
#include "tests/src/conference/fixture.h"

using ovra5::ConferenceClient;
using test::Fixture;
using testing::ElementsAre;

namespace {

/// Answers of the service to one request.
struct Answers final : IAsyncRequest {
  std::vector<std::string> heard;
  void onAck(const std::string& json) override { heard.push_back("ACK " + json); }
  void onNack(const std::string& json) override { heard.push_back("NACK " + json); }
};

struct Case {
  std::function<int(ConferenceClient&)> send;
  const char* message;  ///< without "from" and "conference"; "#" stands for the two numbers of an answered request
  int category, errorNumber;
  int resultOffline = 2;
};

const KtEnqueteInfo_tag question{"T", "Q", 3};
const DovanTransMessageRequestInfo_tag text{{"hello", "en", "m", false}, {}};
const DovanTransOperateRequestInfo_tag operation{1, {"p1", "", "", false}, {"p2", "", "", true}};

const Case cases[] = {
    {[](auto& c) {
       return c.acceptJoinConference({}, {"Eve", "t1", 2});
     },
     R"({"data":{"display_name":"Eve","result":"deny",#"token":"t1"},"event":"AcceptJoinParticipant"})", 40011, 314500},
    {[](auto& c) { return c.rejectParticipant("bob"); }, R"({"dest":"bob","event":"RejectParticipant"})", 40009, 312100,
     3},
    {[](auto& c) { return c.lockConference(false); }, R"({"data":"false","dest":"","event":"LockConference"})", 40010,
     312200, 3},
    {[](auto& c) { return c.updateConferenceName(""); }, R"({"data":"","dest":"","event":"UpdateConferenceName"})",
     40011, 312300, 3},
    {[](auto& c) {
       return c.participantRemoteMuteRequest({}, {1, true, {"bob", "alice"}});
     },
     R"({"data":{"device":"microphone","mute":true,#"targetList":["bob","alice"]},"dest":"system","event":"ParticipantRemoteMute"})",
     41021, 315400},
    {[](auto& c) { return c.sendMessage("all", "hi"); }, R"({"data":"hi","dest":"all","event":"SendMessage"})", 40007,
     311900},
    {[](auto& c) { return c.dialoutRequest({}, "8190"); },
     R"({"data":{"phoneNumber":"8190",#},"dest":"system","event":"Dialout"})", 40011, 314100},
    {[](auto& c) { return c.dialoutCancelRequest({}, "8190"); },
     R"({"data":{"phoneNumber":"8190",#},"dest":"system","event":"DialoutCancel"})", 40011, 314200},
    {[](auto& c) { return c.requestStartRecord({}); }, R"({"data":{#},"dest":"system","event":"RequestStartRecord"})",
     40011, 312500, 3},
    {[](auto& c) { return c.stopRecord({}); }, R"({"data":{"recordID":"",#},"dest":"system","event":"StopRecord"})",
     40011, 312600, 3},
    {[](auto& c) { return c.cancelRecord({}); }, R"({"data":{"recordID":"",#},"dest":"system","event":"CancelRecord"})",
     40011, 312700, 3},
    {[](auto& c) {
       return c.startEnquete({}, "q", question, 5, {{"a", "Yes", "1"}});
     },
     R"({"data":{"quickEnqueteAttributeCount":5,"quickEnqueteAttributeList":[{"quickEnqueteAttributeID":"a",)"
     R"("quickEnqueteAttributeLabel":"Yes","quickEnqueteAttributeSort":"1"}],"quickEnqueteID":"q","quickEnqueteQuestion":"Q",)"
     R"("quickEnqueteQuestionType":3,#"title":"T"},"dest":"system","event":"RequestStartEnquete"})",
     40011, 313300},
    {[](auto& c) {
       return c.answerEnquete({}, "alice", "q", {"1", "free"});
     },
     R"({"data":{"input_data":"free","quickEnqueteAnswer":"1","quickEnqueteID":"q",#},"dest":"alice","event":"AnswerEnquete"})",
     40011, 313700},
    {[](auto& c) { return c.pauseEnquete({}, "q"); },
     R"({"data":{"quickEnqueteID":"q",#},"dest":"system","event":"PauseEnquete"})", 40011, 313400},
    {[](auto& c) { return c.resumeEnquete({}, "q"); },
     R"({"data":{"quickEnqueteID":"q",#},"dest":"system","event":"ResumeEnquete"})", 40011, 313500},
    {[](auto& c) { return c.finishEnquete({}, "q", false); },
     R"({"data":{"needSave":"false","quickEnqueteID":"q",#},"dest":"system","event":"FinishEnquete"})", 40011, 313600},
    {[](auto& c) { return c.noticeAnswerEnquete({}, "q"); },
     R"({"data":{"quickEnqueteID":"q",#},"dest":"system","event":"NoticeAnswerEnquete"})", 40011, 313800},
    {[](auto& c) { return c.noticeAnswerClose({}, "q"); },
     R"({"data":{"quickEnqueteID":"q",#},"dest":"system","event":"NoticeAnswerClose"})", 40011, 313900},
    {[](auto& c) { return c.transcribeMessageRequest(text); },
     R"({"data":{"from":{"isWritingDirectionRightToLeft":false,"m-code":"m","message":"hello","v-code":"en"},)"
     R"("to":{"isWritingDirectionRightToLeft":false,"m-code":"","message":"","v-code":""}},"event":"TranscribeMessage"})",
     40011, 314400},
    {[](auto& c) { return c.transcribeOperateRequest({}, operation); },
     R"({"data":{"from":{"isWritingDirectionRightToLeft":false,"m-code":"","participant_id":"p1","v-code":""},"operation":1,#)"
     R"("to":{"isWritingDirectionRightToLeft":true,"m-code":"","participant_id":"p2","v-code":""}},"dest":"p2","event":"TranscribeOperate"})",
     40011, 314300},
    {[](auto& c) { return c.willStartSharingRequest({}, "Me", SharingType::ExApplication, true); },
     R"({"data":{"display_name":"Me","overlayCursor":true,"participant_id":"me",#"type":"Ex-Application"},"event":"WillStartSharing"})",
     40011, 315400},
    {[](auto& c) { return c.willStopSharingRequest({}, "Me", static_cast<SharingType>(3)); },
     R"({"data":{"display_name":"Me","participant_id":"me",#"type":""},"event":"WillStopSharing"})", 40011, 315500},
    {[](auto& c) {
       return c.getPublishListRequest({}, {{"Me", "me", SharingType::Desktop, true, false}});
     },
     R"({"data":{"publishList":[{"display_name":"Me","participant_id":"me","type":"Desktop"}],#},"event":"GetPublishList"})",
     40011, 316100},
    {[](auto& c) { return c.startDesktopSharing("uri", 1920, 1080, true); },
     R"({"data":{"height":1080,"pointingFlg":"true","sharingParticipantID":"me","sharingURI":"uri","width":1920},"dest":"system","event":"StartDesktopSharing"})",
     40011, 312800, 3},
    {[](auto& c) { return c.stopDesktopSharing("uri"); },
     R"({"data":{"sharingParticipantID":"me","sharingURI":"uri"},"dest":"system","event":"StopDesktopSharing"})", 40011,
     312900, 3},
    {[](auto& c) { return c.requestRemotePointing({}, "open"); },
     R"({"data":{#},"dest":"alice","event":"RequestRemotePointing"})", 40011, 313000, 3},
    {[](auto& c) {
       return c.remotePointing({}, "closed", {{3, -4}, {800, 600}});
     },
     R"({"data":{"height":600,#"width":800,"xPos":3,"yPos":-4},"dest":"bob","event":"RemotePointing"})", 40011, 313100,
     3},
    {[](auto& c) { return c.releaseRemotePointing({}, "open"); },
     R"({"data":{#},"dest":"alice","event":"ReleaseRemotePointing"})", 40011, 313200, 3},
    {[](auto& c) {
       return c.showOverlayCursorRequest({}, {0.25, 0.75});
     },
     R"({"data":{#"x":0.25,"y":0.75},"dest":"system","event":"ShowOverlayCursor"})", 41021, 315600},
    {[](auto& c) {
       return c.moveOverlayCursorRequest({}, {0.25, 0.75});
     },
     R"({"data":{#"x":0.25,"y":0.75},"dest":"system","event":"MoveOverlayCursor"})", 41021, 315700},
    {[](auto& c) { return c.hideOverlayCursorRequest({}); },
     R"({"data":{#},"dest":"system","event":"HideOverlayCursor"})", 41021, 315800},
};

const std::string shares = R"(, "sharingList": [
  {"sharingParticipantID": "alice", "sharingURI": "open", "pointingFlg": "true", "width": 10, "height": 20},
  {"sharingParticipantID": "bob", "sharingURI": "closed", "pointingFlg": "false", "width": 10, "height": 20}])";

/// The expected text as the client writes it: members in order of their names, on one line.
std::string complete(const Case& c, int number) {
  std::string expected = c.message;
  if (const auto at = expected.find('#'); at != expected.npos) {
    const auto count = std::to_string(number);
    const bool isLast = expected[at + 1] == '}';
    expected.replace(at, 1, "\"sequence\":" + count + ",\"squence\":" + count + (isLast ? "" : ","));
  }
  picojson::value message;
  EXPECT_EQ(picojson::parse(message, expected), "") << expected;
  message.get<picojson::object>()["from"] = picojson::value("me");
  message.get<picojson::object>()["conference"] = picojson::value("c1");
  return message.serialize();
}

TEST(Requests, AreSentOnlyInAnEstablishedSession) {
  Fixture offline, joining, joined;
  joining.connect();
  joining.peer().open();
  joined.join(test::established(shares));
  int number = 0;
  for (const auto& c : cases) {
    SCOPED_TRACE(c.message);
    EXPECT_EQ(c.send(offline.client), c.resultOffline);
    EXPECT_EQ(c.send(joining.client), 3);
    EXPECT_EQ(c.send(joined.client), 0);
    EXPECT_EQ(joined.peer().sent.back(), complete(c, number));
    number += std::string(c.message).find('#') != std::string::npos;

    joined.peer().breaksOnSend = true;
    EXPECT_EQ(c.send(joined.client), 4);
    number += std::string(c.message).find('#') != std::string::npos;
    EXPECT_THAT(joined.sink->take(),
                ElementsAre("onAsyncError " + std::to_string(c.category) + ' ' + std::to_string(c.errorNumber)));
    joined.peer().breaksOnSend = false;
  }
  EXPECT_TRUE(joining.peer().sent.empty());
}

TEST(Requests, TellNobodyWhoLeavesThatTheyFailed) {
  using testing::Contains;
  const std::tuple<const char*, std::function<void(Fixture&)>, bool> cases[] = {
      {"a leave overtakes it",
       [](auto& f) {
         f.client.close();
         f.peer().breaksOnSend = true;
       },
       false},
      {"and has been answered",
       [](auto& f) {
         f.client.close();
         f.peer().end(1000);
       },
       false},
      {"the connection is lost", [](auto& f) { f.peer().end(); }, true},
      {"and somebody leaves then",
       [](auto& f) {
         f.peer().end();
         f.client.close();
       },
       false},
  };
  for (const auto& [name, meanwhile, isTold] : cases) {
    SCOPED_TRACE(name);
    Fixture f;
    f.join();
    f.peer().duringSend = [&] { meanwhile(f); };
    EXPECT_EQ(f.client.startDesktopSharing("uri", 1920, 1080, true), 4);
    EXPECT_THAT(f.sink->take(), Contains("onAsyncError 40011 312800").Times(isTold));
  }
}

TEST(Requests, RefuseBadArguments) {
  Fixture f;
  f.join(test::established(shares, "Staff"));
  f.peer().receive(
      R"({"event": "ParticipantJoin", "data": {"participant_id": "boss", "userRole": "SuperVisor", "participantStatus": {}}})");
  const std::pair<int, std::function<int(ConferenceClient&)>> calls[] = {
      {1, [](auto& c) { return c.rejectParticipant(""); }},
      {18, [](auto& c) { return c.rejectParticipant("boss"); }},
      {1,
       [](auto& c) {
         return c.participantRemoteMuteRequest({}, {0, true, {}});
       }},
      {1,
       [](auto& c) {
         return c.participantRemoteMuteRequest({}, {3, true, {"bob"}});
       }},
      {1, [](auto& c) { return c.sendMessage("all", ""); }},
      {1, [](auto& c) { return c.sendMessage("", "hi"); }},
      {1, [](auto& c) { return c.dialoutRequest({}, ""); }},
      {1, [](auto& c) { return c.pauseEnquete({}, ""); }},
      {1,
       [](auto& c) {
         return c.transcribeMessageRequest({{"", "en", "m", false}, {}});
       }},
      {1,
       [](auto& c) {
         return c.transcribeOperateRequest({}, {0, {"p", "v", "", false}, {"p", "", "", false}});
       }},
      {1,
       [](auto& c) {
         return c.transcribeOperateRequest({}, {3, {"p", "v", "m", false}, {"p", "", "", false}});
       }},
      {13, [](auto& c) { return c.requestRemotePointing({}, "unknown"); }},
      {14, [](auto& c) { return c.requestRemotePointing({}, "closed"); }},
      {15, [](auto& c) { return c.remotePointing({}, "unknown", {}); }},
      {16, [](auto& c) { return c.releaseRemotePointing({}, "unknown"); }},
      {1,
       [](auto& c) {
         return c.showOverlayCursorRequest({}, {std::nan(""), 0});
       }},
  };
  for (std::size_t i = 0; i < std::size(calls); ++i) EXPECT_EQ(calls[i].second(f.client), calls[i].first) << i;
  EXPECT_TRUE(f.peer().sent.empty());
}

TEST(Requests, LearnTheirAnswers) {
  Fixture f;
  f.join();
  const auto first = boost::make_shared<Answers>(), second = boost::make_shared<Answers>();
  f.client.requestStartRecord(first);
  f.client.dialoutRequest(second, "1");
  f.client.dialoutRequest({}, "2");
  f.peer().receive(R"({"event": "NACK", "data": {"squence": 1}})");
  f.peer().receive(R"({"event": "ACK", "data": {"sequence": 0, "squence": 1, "recordID": "r7"}})");
  for (const char* useless :
       {R"({"event": "ACK", "data": {"sequence": 0}})", R"({"event": "ACK", "data": {"sequence": 2}})",
        R"({"event": "ACK", "data": {"sequence": "1"}})", R"({"event": "ACK"})"}) {
    f.peer().receive(useless);
  }
  EXPECT_THAT(first->heard, ElementsAre(R"(ACK {"recordID":"r7","sequence":0,"squence":1})"));
  EXPECT_THAT(second->heard, ElementsAre(R"(NACK {"squence":1})"));

  // The answer named the recording.
  f.client.stopRecord({});
  EXPECT_NE(f.peer().sent.back().find(R"("recordID":"r7")"), std::string::npos);

  // No answer comes after the end, so the open requests are released.
  f.client.dialoutRequest(first, "3");
  EXPECT_EQ(first.use_count(), 2);
  f.peer().end(1000);
  EXPECT_EQ(first.use_count(), 1);
}

TEST(Requests, KeepSecretsOutOfTheLog) {
  test::LogCapture log;
  Fixture f;
  f.client.setProxySetting("proxy", 8080, "proxy-user", "proxy-password");
  f.join();
  f.client.acceptJoinConference({}, {"Eve", "visitor-token", 0});
  f.peer().receive(
      R"({"event": "Debug", "data": {"teleConferencePasscode" : "555-1", "tok\u0065n": "x\"555-2", "n": {"token":555.3}}})");
  f.peer().receive(R"({"event": "Debug", "token": "555-4")");
  f.peer().receive(R"({"token": ["}", {"a": "555-5"}, "555-6"], "event": "Debug", "data": "behind it"})");
  f.client.sendMessage("all", "own words");
  f.client.close();
  EXPECT_TRUE(log.contains("Eve"));
  EXPECT_TRUE(log.contains(R"({"token": "****", "event": "Debug", "data": "behind it"})"));
  for (const char* secret :
       {"secret-token", "visitor-token", "\"1234", "555-", "555.3}", "own words", "proxy-user", "proxy-password"}) {
    EXPECT_FALSE(log.contains(secret)) << secret;
  }
}

}  // namespace
