// What a ConferenceClient makes of the messages it receives.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <picojson.h>

#include "tests/src/conference/fixture.h"

using test::Fixture;
using testing::ElementsAre;
using testing::IsEmpty;
using Lines = std::vector<std::string>;

namespace {

struct Case {
  const char* message;
  Lines heard;
};

// In this order, in one meeting of "me" (a user), Alice (staff) and Bob (user).
const Case cases[] = {
    {R"({"event": "ParticipantJoin", "data": {"participant_id": "carl", "display_name": "Carl", "userRole": "Customer", "permission": {"sharing": "0x1F"}, "participantStatus": {"cameraMuted": "true"}}})",
     {"onParticipantInfoReceived carl Carl", "onParticipantListUpdated alice,bob,carl,",
      "onParticipantJoined carl Carl"}},
    {R"({"event": "UpdateParticipantStatus", "from": "carl", "data": {"update": {"microphoneMuted": "false"}}})",
     {"onParticipantStatusUpdated carl Carl 1 0"}},
    {R"({"event": "ParticipantLeave", "data": {"participant_id": "bob", "display_name": "Bob"}})",
     {"onParticipantListUpdated alice,carl,", "onParticipantLeft bob Bob"}},
    {R"({"event": "ParticipantLeave", "data": {"participant_id": "carl", "display_name": "Carl"}})",
     {"onParticipantListUpdated alice,", "onParticipantLeft carl Carl", "onPastTimeStop"}},
    {R"({"event": "ConferenceStatusUpdate", "data": {"conferenceName": "New", "isLocked": "true", "conferenceEndTime": "99", "remainTime": "-30"}})",
     {"onSetOverTimeCountTimer 30", "onConferenceStatusUpdated New 1"}},
    {R"({"event": "ConferenceStatusUpdate", "data": {"remainTime": "5"}})",
     {"onCancelOverTimeCountTimer", "onConferenceStatusUpdated New 1"}},
    {R"({"event": "SendMessage", "from": "me", "data": {"message": "ho", "displayname": "Me", "timestamp": "42abc"}})",
     {"onChatMessageAdded me ho 42 own"}},
    {R"({"event": "ParticipantRemoteMute", "data": {"device": "speaker", "mute": true, "display_name": "Alice"}})",
     {"onRemoteMuteOperation Alice 2 1"}},
    {R"({"event": "RejectParticipant", "from": "alice", "data": {"display_name": "Alice"}})",
     {"onRcvRejectParticipant alice Alice"}},
    {R"({"event": "ConfirmJoinParticipant", "data": {"display_name": "Eve", "token": "t"}})",
     {"onConfirmJoinParticipant Eve t"}},
    {R"({"event": "CancelJoinParticipant", "data": {"display_name": "Eve", "token": "t", "result": "other"}})",
     {"onCancelJoinParticipant Eve t 1"}},
    {R"({"event": "ResultJoinParticipant", "data": {"display_name": "Eve", "token": "t", "result": "other"}})",
     {"onResultJoinParticipant Eve t 2"}},
    {R"({"event": "AcceptJoinParticipantForCustomer", "data": {"token": "t"}})",
     {"connectToDarodConferenceByLobbyConnect t"}},
    {R"({"event": "MethodNotAllowed", "data": "LockConference"})", {"onAsyncError 40003 310800"}},
    {R"({"event": "MethodNotAllowed", "data": "Fly"})", {"onAsyncError 40003 311000 Fly"}},
    {R"({"event": "NotificationFailed", "data": {"event": "UpdateConferenceName", "detail": "no"}})",
     {"onNotificationFailed New"}},
    {R"({"event": "ResultRecordStatus", "data": {"result": "FAILED", "reason": 3, "autoRecording": "true"}})",
     {"onResultRecordStatus 2 3 1"}},
    {R"({"event": "DialoutFailed", "data": {"phoneNumber": ""}})", {"onDialoutFailed "}},

    {R"({"event": "QuestionEnquete", "from": "alice", "data": {"quickEnqueteID": "q", "title": "T", "quickEnqueteQuestion": "Q", "quickEnqueteAttributeCount": 2, "quickEnqueteQuestionType": "3", "isPauseAnswerEnquete": "true", "quickEnqueteAttributeList": [{"label": "A", "sortNumber": "1"}, {"label": "B", "sortNumber": "x"}]}})",
     {"onEnqueteQuestionStart alice q T Q 3 2 [A1B0] 1"}},
    {R"({"event": "PauseEnquete", "data": {"quickEnqueteID": "q"}})", {}},
    {R"({"event": "ResumeEnquete", "data": {"quickEnqueteID": "q"}})", {"onEnqueteAnswerResume q"}},
    {R"({"event": "ResumeEnquete", "data": {"quickEnqueteID": "q"}})", {}},
    {R"({"event": "PauseEnquete", "data": {"quickEnqueteID": "q"}})", {"onEnqueteAnswerPause q"}},
    {R"({"event": "AnswerEnquete", "data": {"quickEnqueteID": "q", "title": "T", "quickEnqueteQuestion": "Q", "quickEnqueteQuestionType": 7, "quickEnqueteAttributeCount": 2, "numAnswers": 2.9, "aggregate": [1, -1.5], "detail": [{"participantID": "bob", "displayName": "Bob", "quickEnqueteAnswer": "1", "input_data": "free"}], "unansweredList": [{"participantID": "me", "displayName": "Me"}]}})",
     {"onEnqueteAnswerAggregate q 1 2 2 1,-1,bobBob1free,meMe, 0"}},
    {R"({"event": "AnswerEnquete", "data": {"quickEnqueteID": "q", "title": "T", "quickEnqueteQuestion": "Q", "quickEnqueteQuestionType": 2, "quickEnqueteAttributeCount": 0, "numAnswers": 0, "aggregate": [], "detail": []}})",
     {"onEnqueteAnswerAggregate q 2 0 0  1"}},
    {R"({"event": "FinishEnquete", "data": {"quickEnqueteID": "q"}})", {"onEnqueteAnswerFinish q"}},
    {R"({"event": "FinishEnquete", "data": {"quickEnqueteID": "q"}})", {}},
    {R"({"event": "NoticeAnswerClose"})", {"onEnqueteAnswerAggregateEnd"}},

    {R"({"event": "StartSharing", "data": {"display_name": "Me", "participant_id": "me", "type": "Ex-Application"}})",
     {"onStartSharing me Me 211"}},
    {R"({"event": "StopSharing", "data": {"display_name": "Alice", "participant_id": "alice", "type": "Window"}})",
     {"onStopSharing alice Alice 001"}},
    {R"({"event": "CurrentPublishList", "data": {"target": {"display_name": "Me", "participant_id": "me", "type": "Desktop"}, "publishList": [{"display_name": "Me", "participant_id": "me", "type": "Desktop"}, {"display_name": "Bob", "participant_id": "bob"}, {"display_name": "Alice", "participant_id": "alice", "type": "desktop"}]}})",
     {"onCurrentPublishList me Me 110,alice Alice 000,"}},
    {R"({"event": "StartDesktopSharing", "data": {"sharingParticipantID": "alice", "sharingURI": "u", "pointingFlg": "true", "width": 1279.9, "height": 720}})",
     {"onStartDesktopSharing alice u 1279 720"}},
    {R"({"event": "StartDesktopSharing", "data": {"sharingParticipantID": "alice", "sharingURI": "v", "pointingFlg": "TRUE", "width": 1, "height": 1}})",
     {}},
    {R"({"event": "StopDesktopSharing", "data": {"sharingParticipantID": "alice", "sharingURI": "u"}})",
     {"onStopDesktopSharing u"}},
    {R"({"event": "RequestRemotePointing", "from": "alice"})", {"onRequestRemotePointing alice Alice"}},
    {R"({"event": "RequestRemotePointing", "from": "nobody"})", {}},
    {R"({"event": "RemotePointing", "from": "alice", "data": {"xPos": 10.9, "yPos": -0.5, "width": 800, "height": 600}})",
     {"onRemotePointing alice 800 600 10 0"}},
    {R"({"event": "RemotePointing", "from": "alice", "data": {"xPos": 1, "yPos": 1, "width": 0, "height": 600}})", {}},
    {R"({"event": "ReleaseRemotePointing", "from": "alice"})", {"onReleaseRemotePointing alice"}},
    {R"({"event": "ShowOverlayCursor", "from": "bob", "data": {"x": 0.5, "y": 1}})", {"onShowOverlayCursor bob 0.5 1"}},
    {R"({"event": "MoveOverlayCursor", "from": "bob", "data": {"x": 2, "y": 3}})", {"onMoveOverlayCursor bob 2 3"}},
    {R"({"event": "HideOverlayCursor", "from": "bob", "data": {}})", {"onHideOverlayCursor bob"}},
    {R"({"event": "HideOverlayCursor", "from": "bob"})", {}},

    {R"({"event": "TranscribeStateList", "data": {"state": [{"from": {"display_name": "A", "participant_id": "a", "v-code": "v", "m-code": "m", "isWritingDirectionRightToLeft": true}, "to": {"display_name": "B", "participant_id": "b", "v-code": "v", "m-code": "m", "isWritingDirectionRightToLeft": false}}]}})",
     {"onTranscribeStateListInfo b:A>B,"}},
    {R"({"event": "TranscribeInfomation", "data": {"list": [{"kind": "operate", "timestamp": "1", "format": {"operation": 5, "from": {"display_name": "A", "v-code": "en", "m-code": "m", "isWritingDirectionRightToLeft": true}, "to": {"display_name": "B", "v-code": "v", "m-code": "m", "isWritingDirectionRightToLeft": false}}}, {"kind": "new"}, {"kind": "message", "timestamp": "2", "format": {"display_name": "A", "from": {"message": "hi", "isWritingDirectionRightToLeft": false}, "to": {"message": "ho", "isWritingDirectionRightToLeft": false}}}]}})",
     {"onTranscribeRelatedInfo 3en,hi>ho,"}},
    {R"({"event": "TranscribeOperate", "data": {"operation": 2.9, "from": {"display_name": "A", "participant_id": "a", "v-code": "v", "m-code": "m", "isWritingDirectionRightToLeft": true}, "to": {"display_name": "B", "participant_id": "b", "v-code": "v", "m-code": "m", "isWritingDirectionRightToLeft": false}}})",
     {"onTranscribeOperateRequest 2 a b"}},
    {R"({"event": "TranscribeOperateInfo", "data": {"timestamp": "9", "operation": -1, "from": {"display_name": "A", "participant_id": "a", "v-code": "v", "m-code": "m", "isWritingDirectionRightToLeft": true}, "to": {"display_name": "B", "participant_id": "b", "v-code": "v", "m-code": "m", "isWritingDirectionRightToLeft": false}}})",
     {"onTranscribeOperateInfo 9 3 1 0"}},
    {R"({"event": "Debug"})", {}},
    {R"({"event": "debug"})", {}},
};

/// Every way to leave out one member of the message or to give it another type.
void spoil(const picojson::value& at, const std::function<void(const picojson::value&)>& use) {
  if (at.is<picojson::object>()) {
    for (const auto& [name, member] : at.get<picojson::object>()) {
      auto without = at;
      without.get<picojson::object>().erase(name);
      use(without);
      for (const char* other : {"null", "[]", "{}", "[{}]", "\"?\"", "-1e300", "true"}) {
        auto changed = at;
        picojson::parse(changed.get(name), other);
        use(changed);
      }
      spoil(member, [&, key = name](const picojson::value& inner) {
        auto changed = at;
        changed.get(key) = inner;
        use(changed);
      });
    }
  } else if (at.is<picojson::array>()) {
    for (std::size_t i = 0; i < at.get<picojson::array>().size(); ++i) {
      spoil(at.get(i), [&](const picojson::value& inner) {
        auto changed = at;
        changed.get(i) = inner;
        use(changed);
      });
    }
  }
}

void expectAlive(Fixture& f) {
  const auto before = f.peer().sent.size();
  f.peer().receive(R"({"event": "Ping"})");
  ASSERT_EQ(f.peer().sent.size(), before + 1);
  EXPECT_EQ(f.peer().sent.back(), R"({"conference":"c1","data":"","dest":"","event":"Pong","from":"me"})");
}

TEST(Events, ReachTheSinks) {
  Fixture f;
  f.join();
  for (const auto& [message, heard] : cases) {
    f.peer().receive(message);
    EXPECT_EQ(f.sink->take(), heard) << message;
  }
  expectAlive(f);
}

TEST(Events, ThatAreMalformedEndWithThemselves) {
  Fixture f;
  f.join();
  for (const char* garbage : {"", "{", "[]", "5", R"({"event": 5})", R"({"data": {}})", "\xff\xfe"})
    f.peer().receive(garbage);
  EXPECT_THAT(f.sink->take(), IsEmpty());
  int count = 0;
  for (const auto& c : cases) {
    picojson::value message;
    picojson::parse(message, c.message);
    spoil(message, [&](const picojson::value& spoilt) {
      f.peer().receive(spoilt.serialize());
      ++count;
    });
  }
  EXPECT_GT(count, 1000);
  expectAlive(f);

  // A question that can't be read doesn't stand in the way of the next one.
  Fixture g;
  g.join();
  g.peer().receive(R"({"event": "QuestionEnquete", "from": "alice", "data": {"quickEnqueteID": "q", "title": 5}})");
  g.peer().receive(cases[18].message);
  EXPECT_EQ(g.sink->take(), cases[18].heard);
}

TEST(Events, BeforeTheFirstStateAreDropped) {
  Fixture f;
  f.connect();
  f.peer().open();
  f.sink->take();
  for (const char* early :
       {R"({"event": "UpdateParticipantStatus", "from": "me", "data": {"update": {}}})",
        R"({"event": "ParticipantLeave", "data": {"participant_id": "bob"}})",
        R"({"event": "ConferenceStatusUpdate", "data": {"remainTime": "5"}})",
        R"({"event": "SendMessage", "from": "b", "data": {"message": "", "displayname": "", "timestamp": ""}})",
        R"({"event": "RequestRemotePointing", "from": "alice"})",
        R"({"event": "NotificationFailed", "data": {"event": "UpdateConferenceName", "detail": "no"}})"}) {
    f.peer().receive(early);
    EXPECT_THAT(f.sink->take(), IsEmpty()) << early;
  }
  EXPECT_FALSE(f.client.getConferenceStatus());
  EXPECT_FALSE(f.client.getSelfParticipant());
  expectAlive(f);
}

TEST(Events, CustomersSeeNoSupervisors) {
  const std::string join =
      R"({"event": "ParticipantJoin", "data": {"participant_id": "boss", "display_name": "Boss", "userRole": "SuperVisor", "participantStatus": {}}})";
  const std::string leave =
      R"({"event": "ParticipantLeave", "data": {"participant_id": "boss", "display_name": "Boss", "userRole": "SuperVisor"}})";
  for (const bool isCustomer : {true, false}) {
    Fixture f;
    f.join(test::established("", isCustomer ? "Customer" : "Staff"));
    f.peer().receive(join);
    EXPECT_EQ(f.sink->take().size(), isCustomer ? 1u : 3u) << "the one is onParticipantInfoReceived";
    EXPECT_EQ(f.client.getTargetParticipantData("boss") == nullptr, isCustomer);
    f.peer().receive(leave);
    EXPECT_EQ(f.sink->take().size(), isCustomer ? 0u : 2u);
  }
}

}  // namespace
