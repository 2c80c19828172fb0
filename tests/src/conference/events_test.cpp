// What a ConferenceClient makes of the messages it receives.
#include <algorithm>
#include <functional>
#include <set>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <picojson.h>

#include "tests/kit/logcapture.h"
#include "tests/src/conference/fixture.h"

using test::Fixture;
using testing::IsEmpty;
using Lines = std::vector<std::string>;

namespace {

struct Case {
  const char* message;
  Lines heard;
  std::set<std::string> dispensable{};  ///< members, with all below them, that a sound message may lack
};

// In this order, in one meeting of "me" (a user), Alice (staff) and Bob (user).
const Case
    cases[] =
        {
            {R"({"event": "ParticipantJoin", "data": {"participant_id": "carl", "display_name": "Carl", "userRole": "Customer", "permission": {"sharing": "0x1F"}, "participantStatus": {"cameraMuted": "true"}}})",
             {"onParticipantInfoReceived carl Carl", "onParticipantListUpdated alice,bob,carl,",
              "onParticipantJoined carl Carl"},
             {"display_name", "userRole", "permission", "participantStatus"}},
            {R"({"event": "UpdateParticipantStatus", "from": "carl", "data": {"update": {"microphoneMuted": "false"}}})",
             {"onParticipantStatusUpdated carl Carl 1 0"},
             {"microphoneMuted"}},
            {R"({"event": "UpdateParticipantStatus", "from": "carl", "data": {"update": {"cameraMuted": 5}}})",
             {"onParticipantStatusUpdated carl Carl 2 0"},
             {"cameraMuted"}},
            {R"({"event": "ParticipantLeave", "data": {"participant_id": "bob", "display_name": "Bob"}})",
             {"onParticipantListUpdated alice,carl,", "onParticipantLeft bob Bob"},
             {"display_name"}},
            {R"({"event": "ParticipantLeave", "data": {"participant_id": "carl", "display_name": "Carl"}})",
             {"onParticipantListUpdated alice,", "onParticipantLeft carl Carl", "onPastTimeStop"},
             {"display_name"}},
            {R"({"event": "ParticipantLeave", "data": {"participant_id": "nobody"}})", {"onParticipantLeft nobody "}},
            {R"({"event": "ParticipantJoin", "data": {"participant_id": "alice", "participantStatus": {}}})",
             {"onParticipantInfoReceived alice ", "onParticipantJoined alice "},
             {"participantStatus"}},
            {R"({"event": "UpdateParticipantStatus", "from": "nobody", "data": {"update": {}}})", {}},
            {R"({"event": "ConferenceStatusUpdate", "data": {"conferenceName": "New", "isLocked": "true", "conferenceEndTime": "99", "remainTime": "-30"}})",
             {"onSetOverTimeCountTimer 30", "onConferenceStatusUpdated New 1"},
             {"conferenceName", "isLocked", "conferenceEndTime", "remainTime"}},
            {R"({"event": "ConferenceStatusUpdate", "data": {"remainTime": "5"}})",
             {"onCancelOverTimeCountTimer", "onConferenceStatusUpdated New 1"},
             {"remainTime"}},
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
             {"onEnqueteQuestionStart alice q T Q 3 2 [A1B0] 1"},
             {"isPauseAnswerEnquete"}},
            {R"({"event": "PauseEnquete", "data": {"quickEnqueteID": "q"}})", {}},
            {R"({"event": "QuestionEnquete", "from": "bob", "data": {"quickEnqueteID": "r", "title": "T", "quickEnqueteQuestion": "Q", "quickEnqueteAttributeCount": 0, "quickEnqueteQuestionType": 1, "quickEnqueteAttributeList": []}})",
             {}},
            {R"({"event": "ResumeEnquete", "data": {"quickEnqueteID": "q"}})", {"onEnqueteAnswerResume q"}},
            {R"({"event": "ResumeEnquete", "data": {"quickEnqueteID": "q"}})", {}},
            {R"({"event": "PauseEnquete", "data": {"quickEnqueteID": "q"}})", {"onEnqueteAnswerPause q"}},
            {R"({"event": "AnswerEnquete", "data": {"quickEnqueteID": "q", "title": "T", "quickEnqueteQuestion": "Q", "quickEnqueteQuestionType": 3e100, "quickEnqueteAttributeCount": 2, "numAnswers": 2.9, "aggregate": [1, -1.5], "detail": [{"participantID": "bob", "displayName": "Bob", "quickEnqueteAnswer": "1", "input_data": "free"}], "unansweredList": [{"participantID": "me", "displayName": "Me"}]}})",
             {"onEnqueteAnswerAggregate q 1 2 2 1,-1,bobBob1free,meMe, 0"},
             {"unansweredList", "participantID", "displayName", "quickEnqueteAnswer", "input_data"}},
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
             {"onCurrentPublishList me Me 110,alice Alice 000,"},
             {"publishList"}},
            {R"({"event": "StartDesktopSharing", "data": {"sharingParticipantID": "alice", "sharingURI": "u", "pointingFlg": "true", "width": 1279.9, "height": 720}})",
             {"onStartDesktopSharing alice u 1279 720"}},
            {R"({"event": "StartDesktopSharing", "data": {"sharingParticipantID": "alice", "sharingURI": "v", "pointingFlg": "TRUE", "width": 1, "height": 1}})",
             {}},
            {R"({"event": "StopDesktopSharing", "data": {"sharingParticipantID": "alice", "sharingURI": "u"}})",
             {"onStopDesktopSharing u"},
             {"sharingParticipantID"}},
            {R"({"event": "StopDesktopSharing", "data": {"sharingURI": "v"}})", {}},
            {R"({"event": "RequestRemotePointing", "from": "alice"})", {"onRequestRemotePointing alice Alice"}},
            {R"({"event": "RequestRemotePointing", "from": "nobody"})", {}},
            {R"({"event": "RemotePointing", "from": "alice", "data": {"xPos": 10.9, "yPos": -0.5, "width": 800, "height": 600}})",
             {"onRemotePointing alice 800 600 10 0"}},
            {R"({"event": "RemotePointing", "from": "alice", "data": {"xPos": 1, "yPos": 1, "width": 0, "height": 600}})",
             {}},
            {R"({"event": "ReleaseRemotePointing", "from": "alice"})", {"onReleaseRemotePointing alice"}},
            {R"({"event": "ShowOverlayCursor", "from": "bob", "data": {"x": 0.5, "y": 1}})",
             {"onShowOverlayCursor bob 0.5 1"}},
            {R"({"event": "MoveOverlayCursor", "from": "bob", "data": {"x": 2, "y": 3}})",
             {"onMoveOverlayCursor bob 2 3"}},
            {R"({"event": "HideOverlayCursor", "from": "bob", "data": {}})", {"onHideOverlayCursor bob"}, {"data"}},
            {R"({"event": "HideOverlayCursor", "from": "bob"})", {}},

            {R"({"event": "TranscribeStateList", "data": {"state": [{"from": {"display_name": "A", "participant_id": "a", "v-code": "v", "m-code": "m", "isWritingDirectionRightToLeft": true}, "to": {"display_name": "B", "participant_id": "b", "v-code": "v", "m-code": "m", "isWritingDirectionRightToLeft": false}}]}})",
             {"onTranscribeStateListInfo b:A>B,"},
             {"from", "to"}},
            {R"({"event": "TranscribeInfomation", "data": {"list": [{"kind": "operate", "timestamp": "1", "format": {"operation": 5, "from": {"display_name": "A", "v-code": "en", "m-code": "m", "isWritingDirectionRightToLeft": true}, "to": {"display_name": "B", "v-code": "v", "m-code": "m", "isWritingDirectionRightToLeft": false}}}, {"kind": "new"}, {"kind": "message", "timestamp": "2", "format": {"display_name": "A", "from": {"message": "hi", "isWritingDirectionRightToLeft": false}, "to": {"message": "ho", "isWritingDirectionRightToLeft": false}}}]}})",
             {"onTranscribeRelatedInfo 3en,hi>ho,"},
             {"kind", "timestamp", "format"}},
            {R"({"event": "TranscribeOperate", "data": {"operation": 2.9, "from": {"display_name": "A", "participant_id": "a", "v-code": "v", "m-code": "m", "isWritingDirectionRightToLeft": true}, "to": {"display_name": "B", "participant_id": "b", "v-code": "v", "m-code": "m", "isWritingDirectionRightToLeft": false}}})",
             {"onTranscribeOperateRequest 2 a b"}},
            {R"({"event": "TranscribeOperateInfo", "data": {"timestamp": "9", "operation": -1, "from": {"display_name": "A", "participant_id": "a", "v-code": "v", "m-code": "m", "isWritingDirectionRightToLeft": true}, "to": {"display_name": "B", "participant_id": "b", "v-code": "v", "m-code": "m", "isWritingDirectionRightToLeft": false}}})",
             {"onTranscribeOperateInfo 9 3 1 0"}},
            {R"({"event": "Debug"})", {}},
            {R"({"event": "debug"})", {}},
};

picojson::value parse(const std::string& text) {
  picojson::value value;
  EXPECT_EQ(picojson::parse(value, text), "") << text;
  return value;
}

using Use = std::function<void(const picojson::value&)>;

/// Calls `use` with each variant of the message in which one member is missing or has another type. Members in `spare`
/// stay as they are.
void spoil(const picojson::value& at, const std::set<std::string>& spare, const Use& use) {
  if (at.is<picojson::array>()) {
    for (std::size_t i = 0; i < at.get<picojson::array>().size(); ++i) {
      spoil(at.get(i), spare, [&](const picojson::value& inner) {
        auto changed = at;
        changed.get(i) = inner;
        use(changed);
      });
    }
  }
  if (!at.is<picojson::object>()) return;
  for (const auto& [name, member] : at.get<picojson::object>()) {
    if (spare.contains(name)) continue;
    const Use replace = [&, key = name](const picojson::value& other) {
      auto changed = at;
      changed.get(key) = other;
      use(changed);
    };
    auto without = at;
    without.get<picojson::object>().erase(name);
    use(without);
    spoil(member, spare, replace);

    if (name == "quickEnqueteQuestionType" && member.is<std::string>()) continue;  // a question's may have any type
    if (!member.is<picojson::array>()) replace(parse("[{}]"));
    if (!member.is<picojson::object>()) replace(parse("{}"));
    if (!member.is<std::string>()) replace(parse(R"("?")"));
    if (!member.is<double>()) replace(parse("-1e300"));
    if (!member.is<bool>()) replace(parse("true"));
    replace(parse("null"));
  }
}

/// Each malformed variant of the message is logged, and reported to nobody.
void expectBadFormsDropped(Fixture& f, const std::string& message, const std::set<std::string>& dispensable) {
  const test::LogCapture log(ovra5::core::conference::logLevel::Error);
  std::size_t logged = 0;
  spoil(parse(message), dispensable, [&](const picojson::value& spoilt) {
    const auto text = spoilt.serialize();
    f.peer().receive(text);
    EXPECT_THAT(f.sink->take(), IsEmpty()) << text;
    const auto before = std::exchange(logged, log.lines().size());
    EXPECT_GT(logged, before) << text;
  });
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
  for (const auto& c : cases) {
    f.peer().receive(c.message);
    EXPECT_EQ(f.sink->take(), c.heard) << c.message;
  }
  expectAlive(f);
}

TEST(Events, ThatAreMalformedAreLoggedAndChangeNothing) {
  Fixture f;
  f.connect();
  f.peer().open();
  f.sink->take();
  expectBadFormsDropped(f, test::established(R"(, "chatData": {"data": []})"),
                        {"participant_id", "display_name", "userRole", "conferenceName", "documentSender"});
  f.peer().receive(test::established());
  EXPECT_TRUE(f.sink->has("onJoinedConference Weekly alice,bob, me"));
  f.sink->take();

  for (const char* garbage : {"", "{", "[]", "5", "\xff\xfe"}) f.peer().receive(garbage);
  for (const char* message :
       {R"({"event": "CloseFromServer", "data": "410"})", R"({"event": "ACK", "data": {"sequence": 0}})",
        R"({"event": "NACK", "data": {"squence": 0}})"}) {
    expectBadFormsDropped(f, message, {});
  }
  // Malformed variants of a message don't change the effect of the good one that follows.
  for (const auto& c : cases) {
    if (!c.heard.empty()) expectBadFormsDropped(f, c.message, c.dispensable);
    f.peer().receive(c.message);
    EXPECT_EQ(f.sink->take(), c.heard) << c.message;
  }
  // Members that may be missing may also have any type, without harm to the session.
  for (const auto& c : cases) {
    spoil(parse(c.message), {}, [&](const picojson::value& spoilt) { f.peer().receive(spoilt.serialize()); });
  }
  expectAlive(f);
  f.sink->take();
  f.peer().end(1000);
  EXPECT_EQ(f.sink->take(), Lines{"onLeavedConference 40002 200"}) << "malformed dismissals give no reason";
}

/// A malformed value that a participant has sent costs no more than that value, or its entry in a list. The others' log
/// gets one line for each list, without any of the sender's text.
TEST(Events, BearWhatOneParticipantHasMadeOfItsValues) {
  constexpr char kJoined[] = "onJoinedConference Weekly alice,bob, me";
  const std::string side = R"({"display_name": "A", "participant_id": "a", "v-code": "v", "m-code": "m",
                               "isWritingDirectionRightToLeft": false})";
  const struct {
    std::string message;
    const char* heard;
    int leftOut = 0;              ///< lists with fewer entries than they had
    const char* muted = "22 22";  ///< camera and microphone of Alice and of Bob
  } malformed[] = {
      // Of a member that comes twice the last one counts.
      {test::established(R"(, "chatData": {"data": [5, {}, {"from": "eve", "data": "EVE"},
         {"from": "eve", "data": {"message": 5, "displayname": "EVE", "timestamp": "1"}},
         {"from": "eve", "data": {"message": "EVE", "displayname": "EVE", "timestamp": 1}},
         {"from": "bob", "data": {"message": "hi", "displayname": "Bob", "timestamp": "7"}}]})"),
       "onChatLogUpdated bob hi 7,", 1},
      {test::established(R"(, "chatData": {"data": [{"from": "eve", "data": {"message": )" + std::string(99, '[') +
                         std::string(99, ']') + R"(, "displayname": "EVE", "timestamp": 1e999}},
         {"from": "bob", "data": {"message": "hi", "displayname": "Bob", "timestamp": "7"}}]})"),
       "onChatLogUpdated bob hi 7,", 1},
      {test::established(R"(, "participantStatusList": {"status": {"alice": {"cameraMuted": 5,
         "microphoneMuted": "true"}, "bob": "EVE", "me": []}})"),
       kJoined, 0, "21 22"},
      {test::established(R"(, "sharingList": [null, {"sharingParticipantID": "alice", "sharingURI": "EVE",
         "pointingFlg": "true", "height": 1}, {"sharingParticipantID": "bob", "sharingURI": "u", "pointingFlg": "true",
         "width": 2, "height": 1}])"),
       "onStartDesktopSharing bob u 2 1", 1},
      {test::established(R"(, "participantList": {"participants": [
         {"participant_id": "alice", "display_name": 5, "phoneNumber": {}}, {"participant_id": "me"},
         {"participant_id": "bob", "display_name": null}]})"),
       kJoined},
      {test::established(R"(, "conferenceStatus": {"conferenceName": 5, "roomName": "", "conferenceURL": "",
         "conferencePinCode": "", "documentSender": {}, "recordStartStatus": {"display_name": 5}})"),
       "onJoinedConference  alice,bob, me"},

      {R"({"event": "ParticipantJoin", "data": {"participant_id": "eve", "display_name": 5,
           "participantStatus": {"cameraMuted": 5}}})",
       "onParticipantJoined eve "},
      {R"({"event": "ParticipantJoin", "data": {"participant_id": "eve", "participantStatus": "?"}})",
       "onParticipantListUpdated alice,bob,eve,"},
      {R"({"event": "UpdateParticipantStatus", "from": "bob", "data": {"update": {"cameraMuted": 5,
           "microphoneMuted": "true"}}})",
       "onParticipantStatusUpdated bob Bob 2 1", 0, "22 21"},
      {R"({"event": "ConferenceStatusUpdate", "data": {"conferenceName": 5, "documentSender": [], "isLocked": "true",
           "recordStartStatus": {"display_name": {}}}})",
       "onConferenceStatusUpdated Weekly 1"},
      {R"({"event": "CurrentPublishList", "data": {"target": {"display_name": "Me", "participant_id": "me",
           "type": "Desktop"}, "publishList": [5, {"display_name": 5, "participant_id": "eve", "type": "Desktop"},
           {"display_name": "Bob", "participant_id": "bob", "type": "Desktop"}]}})",
       "onCurrentPublishList bob Bob 100,", 1},
      {R"({"event": "AnswerEnquete", "data": {"quickEnqueteID": "q", "title": "T", "quickEnqueteQuestion": "Q",
           "quickEnqueteQuestionType": 1, "quickEnqueteAttributeCount": 2, "numAnswers": 2, "aggregate": [2], "detail": [
           {"participantID": "eve", "displayName": "EVE", "quickEnqueteAnswer": 1, "input_data": "EVE"},
           {"participantID": "bob", "displayName": "Bob", "quickEnqueteAnswer": "1", "input_data": ""}],
           "unansweredList": [{"participantID": "eve", "displayName": 5}, {"participantID": "me", "displayName": "Me"}]}})",
       "onEnqueteAnswerAggregate q 1 2 2 2,bobBob1,meMe, 0", 2},
      {R"({"event": "TranscribeStateList", "data": {"state": [{"from": )" + side + R"(, "to": {"participant_id": "e"}},
           {"from": )" +
           side + R"(, "to": )" + side + "}]}}",
       "onTranscribeStateListInfo a:A>A,", 1},
      {R"({"event": "TranscribeInfomation", "data": {"list": [
           {"kind": 5}, {"kind": "operate", "timestamp": "1", "format": {"operation": "EVE", "from": )" +
           side + R"(, "to": )" + side + R"(}},
           {"kind": "message", "timestamp": "2", "format": {"display_name": "A", "from": {"message": 5}, "to": {}}},
           {"kind": "message", "timestamp": "2", "format": {"display_name": "A",
            "from": {"message": "hi", "isWritingDirectionRightToLeft": false},
            "to": {"message": "ho", "isWritingDirectionRightToLeft": false}}}]}})",
       "onTranscribeRelatedInfo hi>ho,", 1},
  };
  for (const auto& c : malformed) {
    SCOPED_TRACE(c.message);
    Fixture f;
    f.connect();
    f.peer().open();
    if (c.message.find("Established") == c.message.npos) f.peer().receive(test::established());
    f.sink->take();
    const test::LogCapture log(ovra5::core::conference::logLevel::Error);
    f.peer().receive(c.message);
    EXPECT_THAT(f.sink->take(), testing::Contains(c.heard));
    EXPECT_THAT(log.lines(), testing::SizeIs(c.leftOut));
    EXPECT_THAT(log.lines(), testing::Each(testing::Not(testing::HasSubstr("EVE"))));
    std::string muted;
    for (const char* id : {"alice", "bob"}) {
      const auto participant = f.client.getTargetParticipantData(id);
      if (!participant) continue;
      const auto& status = *participant->status;
      muted += (muted.empty() ? "" : " ") + std::to_string(status.cameraMuted) + std::to_string(status.microphoneMuted);
    }
    EXPECT_EQ(muted, c.muted);
  }
}

TEST(Events, ThatNeedTheFirstStateAreDroppedBeforeIt) {
  const std::set<std::string> needState{"ParticipantJoin",        "ParticipantLeave", "UpdateParticipantStatus",
                                        "ConferenceStatusUpdate", "SendMessage",      "RequestRemotePointing",
                                        "NotificationFailed"};
  Fixture f;
  f.connect();
  f.peer().open();
  f.sink->take();
  const test::LogCapture log(ovra5::core::conference::logLevel::Error);
  for (const auto& c : cases) {
    const auto logged = log.lines().size();
    f.peer().receive(c.message);
    if (needState.contains(parse(c.message).get("event").to_str())) {
      EXPECT_THAT(f.sink->take(), IsEmpty()) << c.message;
      EXPECT_GT(log.lines().size(), logged) << c.message;
    } else {
      EXPECT_EQ(f.sink->take(), c.heard) << c.message;
    }
  }
  EXPECT_FALSE(f.client.getConferenceStatus());
  EXPECT_FALSE(f.client.getSelfParticipant());
  expectAlive(f);
}

std::string desktopMessage(const char* event, const std::string& from, const std::string& sharer,
                           const std::string& uri, const char* pointing = "true") {
  return R"({"event": ")" + std::string(event) + R"(", )" + (from.empty() ? "" : R"("from": ")" + from + "\", ") +
         R"("data": {"sharingParticipantID": ")" + sharer + R"(", "sharingURI": ")" + uri + R"(", "pointingFlg": ")" +
         pointing + R"(", "width": 2, "height": 1}})";
}

TEST(Events, DesktopsAreAnnouncedByTheirSharersAlone) {
  constexpr char kStart[] = "StartDesktopSharing", kStop[] = "StopDesktopSharing";
  const struct {
    std::string message;
    Lines heard;
  } steps[] = {
      {desktopMessage(kStart, "bob", "bob", "x:alice;1"), {}},  // Bob names Alice's desktop before she shares it
      {desktopMessage(kStart, "alice", "alice", "x:alice;1"), {"onStartDesktopSharing alice x:alice;1 2 1"}},
      {desktopMessage(kStart, "bob", "alice", "another"), {}},
      {desktopMessage(kStart, "bob", "bob", "x:alice;1", "false"), {}},
      {desktopMessage(kStop, "bob", "alice", "x:alice;1"), {}},
      {desktopMessage(kStart, "alice", "alice", "x:alice;1", "false"), {"onStopDesktopSharing x:alice;1"}},
      {desktopMessage(kStart, "alice", "alice", "x:alice;1", "false"), {}},
      {desktopMessage(kStart, "", "alice", "x:alice;1"), {"onStartDesktopSharing alice x:alice;1 2 1"}},
      {desktopMessage(kStart, "system", "alice", "b"), {"onStartDesktopSharing alice b 2 1"}},
      {desktopMessage(kStart, "bob", "bob", "c"), {"onStartDesktopSharing bob c 2 1"}},
      {R"({"event": "ParticipantLeave", "data": {"participant_id": "alice"}})",
       {"onStopDesktopSharing b", "onStopDesktopSharing x:alice;1", "onParticipantListUpdated bob,",
        "onParticipantLeft alice "}},
      {desktopMessage(kStop, "", "bob", "c"), {"onStopDesktopSharing c"}},
  };
  Fixture f;
  f.join();
  for (const auto& step : steps) {
    f.peer().receive(step.message);
    EXPECT_EQ(f.sink->take(), step.heard) << step.message;
  }
}

TEST(Events, NobodyAnnouncesSoManyDesktopsThatOthersCannot) {
  Fixture f;
  f.join();
  for (int i = 0; i < 300; ++i)
    f.peer().receive(desktopMessage("StartDesktopSharing", "bob", "bob", std::to_string(i)));
  f.sink->take();
  f.peer().receive(desktopMessage("StartDesktopSharing", "alice", "alice", "a"));
  f.peer().receive(desktopMessage("StartDesktopSharing", "bob", "bob", "0"));  // it is there already
  EXPECT_EQ(f.sink->take(), (Lines{"onStartDesktopSharing alice a 2 1", "onStartDesktopSharing bob 0 2 1"}));

  const auto entry = [](const std::string& sharer, const std::string& uri) {
    return R"({"sharingParticipantID": ")" + sharer + R"(", "sharingURI": ")" + uri +
           R"(", "pointingFlg": "true", "width": 2, "height": 1})";
  };
  std::string list;
  for (int i = 0; i < 1100; ++i) list += entry("nobody" + std::to_string(i), std::to_string(i)) + ',';
  Fixture late;
  late.connect();
  late.peer().open();
  late.peer().receive(test::established(R"(, "sharingList": [)" + list + entry("alice", "a") + ']'));
  EXPECT_THAT(late.sink->take(), testing::Contains("onStartDesktopSharing alice a 2 1"));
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
    f.peer().receive(desktopMessage("StartDesktopSharing", "boss", "boss", "desk"));
    f.sink->take();
    f.peer().receive(leave);
    const auto heard = f.sink->take();
    ASSERT_EQ(heard.size(), isCustomer ? 2u : 3u);
    EXPECT_EQ(heard[0], "onStopDesktopSharing desk");
    EXPECT_EQ(heard[1].starts_with("onParticipantGone boss"), isCustomer);
  }

  // One who was there first is told of to the statistics alone, before anybody can see them.
  std::string withAliceAsSupervisor = test::established("", "Customer");
  withAliceAsSupervisor.replace(withAliceAsSupervisor.find("Staff"), 5, "SuperVisor");
  Fixture f;
  f.connect();
  for (const Lines& heard : {Lines{"onParticipantInfoReceived alice Alice", "onSetSpecifiedBandwidthByAdmin 0 0 0 0",
                                   "onJoinedConference Weekly bob, me", "onChatLogUpdated bob hi 7,"},
                             Lines{"onParticipantInfoReceived alice Alice", "onReconnectConference Weekly bob, me",
                                   "onChatLogUpdated bob hi 7,"}}) {
    f.peer().open();
    f.sink->take();
    f.peer().receive(withAliceAsSupervisor);
    EXPECT_EQ(f.sink->take(), heard);
    f.peer().end();
  }
}

}  // namespace
