// A ConferenceClient's way through its sessions.
#include <random>
#include <stdexcept>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <picojson.h>

#include "tests/src/conference/fixture.h"

using namespace std::chrono_literals;
using test::Fixture;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

const std::string kLeave =
    R"({"conference":"c1","data":"secret-token","dest":"","event":"RemoveFromConference","from":"me"})";

TEST(Session, JoinsLeavesAndJoinsAgain) {
  Fixture f;
  for (int round = 0; round < 2; ++round) {
    ASSERT_EQ(f.client.connect("ws://host/base", "secret-token", "c1", "me", "M%20e"), 0);
    EXPECT_EQ(
        f.peer().uri,
        "ws://host/base/c1/?method=connect&pid=me&token=secret-token&displayName=M%20e&apiVersion=3.0&type=ovra5.app");
    EXPECT_EQ(f.connect(), 6);
    // What is sent from inside `onConferenceOpen` and `onJoinedConference` goes out.
    f.sink->during["onConferenceOpen"] = [&] {
      f.client.sendMessageToConference("JoinConference", "me", "system", "c1", picojson::value(picojson::object()));
    };
    f.sink->during["onJoinedConference"] = [&] { EXPECT_EQ(f.client.sendMessage("all", "hello"), 0); };
    f.peer().open();
    f.peer().receive(test::established());
    EXPECT_THAT(f.sink->take(), ElementsAre("onConferenceOpen", "onSetSpecifiedBandwidthByAdmin 0 0 0 0",
                                            "onJoinedConference Weekly alice,bob, me", "onPastTimeStart",
                                            "onChatLogUpdated bob hi 7,"));
    EXPECT_EQ(f.client.getParticipantList().size(), 2u);
    EXPECT_STREQ(f.client.getSelfParticipant()->displayName, "Me");
    EXPECT_STREQ(f.client.getTargetParticipantData("bob")->displayName, "Bob");
    const auto status = f.client.getConferenceStatus();

    EXPECT_EQ(f.client.close(), 0);
    EXPECT_THAT(f.peer().sent, ElementsAre(testing::HasSubstr("JoinConference"), testing::HasSubstr("hello"), kLeave));
    f.peer().receive(R"({"event": "CloseFromServer", "data": "200"})");
    f.peer().end(1000);
    EXPECT_THAT(f.sink->take(), ElementsAre("onLeavedConference 40004 200"));
    EXPECT_STREQ(status->conferenceName, "Weekly") << "what was handed out stays";
    EXPECT_FALSE(f.client.getConferenceStatus());
    f.clock->advance(10min);
    EXPECT_THAT(f.sink->take(), IsEmpty());
  }
}

TEST(Session, KeepsTheChatOfItsLastMeeting) {
  struct Chat : IChatEventSink {
    void onChatMessageAdded(const KtChatLog_tag* message) override { entries.push_back(message); }
    void onChatLogUpdated(const KtChatLog_tag* const* first, int count) override {
      entries.assign(first, first + count);
    }
    std::vector<const KtChatLog_tag*> entries;
  };
  const auto chat = boost::make_shared<Chat>();
  Fixture f;
  f.client.setChatEventSink(chat);
  f.join();
  f.peer().end();
  f.peer().open();
  f.peer().receive(test::established());  // the entries are new ones
  f.peer().receive(
      R"({"event": "SendMessage", "from": "bob", "data": {"message": "ho", "displayname": "Bob", "timestamp": "8"}})");
  f.peer().end(1000);
  f.client.close();  // nothing ends a second time
  EXPECT_THAT(f.sink->take(), Contains("onLeavedConference 40002 200"));

  Fixture other;  // would reuse the memory of records that were freed too early
  other.join(test::established(
      R"(, "chatData": {"data": [{"from": "eve", "data": {"message": "no", "displayname": "Eve", "timestamp": "1"}},
                                {"from": "eve", "data": {"message": "no", "displayname": "Eve", "timestamp": "2"}}]})"));
  ASSERT_EQ(chat->entries.size(), 2u);
  EXPECT_STREQ(chat->entries[0]->message, "hi");
  EXPECT_STREQ(chat->entries[1]->message, "ho");
}

TEST(Session, TellsWhatTheWebSocketLayerRefuses) {
  Fixture f;
  EXPECT_EQ(f.client.connect("", "t", "c", "p", "d"), 1);
  EXPECT_EQ(f.client.connectToLobby("ws://h", "", "c", "d", "1"), 1);
  f.core->refuses = true;
  EXPECT_EQ(f.connect(), 8);
  f.core->refuses = false;
  f.client.setProxySetting("bad", 1, "", "");
  EXPECT_EQ(f.connect(), 9);
  f.client.setProxySetting("proxy", 65536 + 8080, "", "");
  EXPECT_EQ(f.connect(), 9);
  f.client.setProxySetting("proxy", 8080, "bad", "");
  EXPECT_EQ(f.connect(), 10);
  f.client.setProxySetting("proxy", 8080, "user", "password");
  EXPECT_EQ(f.connect(), 0);
  EXPECT_EQ(f.peer().proxy, "http://proxy:8080");
  EXPECT_EQ(f.peer().proxyUser, "user:password");
  EXPECT_THAT(f.sink->take(), IsEmpty()) << "the results told everything";
}

TEST(Session, TakesAnotherClientWhenTheNextConnectionMustLogInAtAProxy) {
  Fixture f;
  f.join();
  f.client.setProxySetting("proxy", 8080, "user", "password");
  f.peer().end();
  f.peer().end();
  f.clock->advance(5s);
  EXPECT_EQ(f.core->connections.size(), 3u);
  EXPECT_THAT(f.clientsLogIn, ElementsAre(false, true));
}

TEST(Session, ComesBackWithTheRightState) {
  Fixture f;
  f.join(test::established(R"(, "sharingList": [
    {"sharingParticipantID": "alice", "sharingURI": "ends", "pointingFlg": "true", "width": 1, "height": 1},
    {"sharingParticipantID": "alice", "sharingURI": "shows", "pointingFlg": "true", "width": 1, "height": 1},
    {"sharingParticipantID": "bob", "sharingURI": "stays", "pointingFlg": "true", "width": 1, "height": 1}])"));
  f.peer().receive(R"({"event": "ConferenceStatusUpdate", "data": {"isLocked": "true"}})");
  f.sink->take();
  f.peer().end();
  EXPECT_THAT(f.sink->take(), ElementsAre("onReconnectRunning"));
  EXPECT_EQ(f.client.sendMessage("all", "hi"), 3);
  ASSERT_EQ(f.core->connections.size(), 2u);
  EXPECT_EQ(f.peer().uri, "ws://host/c1/?method=reconnect&pid=me&token=secret-token&displayName=Me&apiVersion=3.0");

  f.core->connections[0]->open();  // events of the lost connection are ignored
  f.peer().end();
  f.clock->advance(5s);
  ASSERT_EQ(f.core->connections.size(), 3u);
  f.peer().open();
  f.peer().receive(test::established(R"(, "sharingList": [
    {"sharingParticipantID": "alice", "sharingURI": "shows", "pointingFlg": "false", "width": 1, "height": 1},
    {"sharingParticipantID": "bob", "sharingURI": "stays", "pointingFlg": "true", "width": 1, "height": 1}])"));
  EXPECT_THAT(f.sink->take(), ElementsAre("onConferenceOpen", "onStopDesktopSharing ends", "onStopDesktopSharing shows",
                                          "onStartDesktopSharing bob stays 1 1",
                                          "onReconnectConference Weekly alice,bob, me", "onChatLogUpdated bob hi 7,"));
  EXPECT_TRUE(f.client.getConferenceStatus()->isLocked);
  EXPECT_EQ(f.client.sendMessage("all", "hi"), 0);

  f.peer().end();
  f.peer().open();
  f.sink->take();
  f.peer().receive(test::established(
      R"(, "participantList": {"participants": [{"participant_id": "alice"}, {"participant_id": "me"}]})"));
  EXPECT_THAT(f.sink->take(), ElementsAre("onStopDesktopSharing stays", "onParticipantGone bob Bob",
                                          "onReconnectConference Weekly alice, me", "onChatLogUpdated bob hi 7,"));
}

TEST(Session, IsJoinedAlsoWhenThatTakesASecondConnection) {
  for (const bool firstOpens : {false, true}) {
    Fixture f;
    f.connect();
    if (firstOpens) f.peer().open();
    f.peer().end();
    f.sink->take();
    f.peer().open();
    f.peer().receive(test::established());
    EXPECT_THAT(f.sink->take(), ElementsAre("onConferenceOpen", "onSetSpecifiedBandwidthByAdmin 0 0 0 0",
                                            "onJoinedConference Weekly alice,bob, me", "onPastTimeStart",
                                            "onChatLogUpdated bob hi 7,"));
  }
}

TEST(Session, ComesBackWhateverTheSinkThrows) {
  Fixture f;
  f.join();
  f.sink->during["onReconnectRunning"] = [] { throw std::runtime_error("the application's fault"); };
  f.peer().end();
  ASSERT_EQ(f.core->connections.size(), 2u);
  EXPECT_TRUE(f.peer().isStarted);
}

TEST(Session, FollowsASurveyThatTheServiceDoesNotAnnounceAgain) {
  Fixture f;
  f.join();
  f.peer().receive(R"({"event": "QuestionEnquete", "from": "alice", "data": {"quickEnqueteID": "q", "title": "T",
    "quickEnqueteQuestion": "Q", "quickEnqueteQuestionType": 1, "quickEnqueteAttributeCount": 0,
    "quickEnqueteAttributeList": []}})");
  f.peer().end();
  f.peer().open();
  f.peer().receive(test::established());
  f.sink->take();
  for (int i = 0; i < 2; ++i) f.peer().receive(R"({"event": "FinishEnquete", "data": {"quickEnqueteID": "q"}})");
  EXPECT_THAT(f.sink->take(), ElementsAre("onEnqueteAnswerFinish q"));
}

TEST(Session, HearsTheNextQuestionWhenTheAskerOfTheLastHasLeft) {
  Fixture f;
  f.join();
  const auto ask = [&](const std::string& who, const std::string& survey) {
    f.peer().receive(R"({"event": "QuestionEnquete", "from": ")" + who + R"(", "data": {"quickEnqueteID": ")" + survey +
                     R"(", "title": "T", "quickEnqueteQuestion": "Q", "quickEnqueteQuestionType": 1,
                         "quickEnqueteAttributeCount": 0, "quickEnqueteAttributeList": []}})");
  };
  ask("alice", "q");
  f.peer().receive(R"({"event": "ParticipantLeave", "data": {"participant_id": "alice", "userRole": "Staff"}})");
  f.sink->take();
  ask("bob", "r");
  ask("bob", "s");
  EXPECT_THAT(f.sink->take(), ElementsAre("onEnqueteQuestionStart bob r T Q 1 0 [] 0"));
}

TEST(Session, IsNotEndedByAFailureOfTheOneBefore) {
  const std::function<int(Fixture&)> sends[] = {[](Fixture& f) { return f.client.close(); },
                                                [](Fixture& f) { return f.client.onConferenceJoindRequest("me"); }};
  for (const auto& send : sends) {
    Fixture f;
    f.client.connectToLobby("ws://host", "t", "c1", "Me", "1");
    f.peer().open();
    f.peer().duringSend = [&] {
      f.peer().end(1000);
      f.join();
    };
    EXPECT_EQ(send(f), 4);
    EXPECT_THAT(f.sink->take(), IsEmpty());
    EXPECT_EQ(f.client.sendMessage("all", "still here"), 0);
  }
}

TEST(Session, TellsOfNoFailureForAMuteStateThatFollowsOnceItIsBack) {
  Fixture f;
  f.join();
  f.peer().end();
  f.sink->take();
  const picojson::value update{picojson::object()};
  EXPECT_EQ(f.client.sendMessageToConference("UpdateParticipantStatus", "me", "system", "c1", update), 2);
  EXPECT_THAT(f.sink->take(), IsEmpty());
}

TEST(Session, EndsOnASilentNetwork) {
  Fixture f;
  f.join();
  f.peer().end();
  f.sink->take();
  // Each attempt takes longer than the pause between two.
  for (std::size_t attempt = 1; attempt <= 6; ++attempt) {
    EXPECT_THAT(f.sink->take(), IsEmpty());
    f.clock->advance(12s);
    ASSERT_EQ(f.core->connections.size(), 1 + attempt) << "one attempt at a time";
    f.peer().end();
    f.clock->advance(3s);
  }
  EXPECT_THAT(f.sink->take(), ElementsAre("onLeavedConference 40001 312400"));
  f.clock->advance(10min);
  EXPECT_EQ(f.core->connections.size(), 7u);
  EXPECT_EQ(f.connect(), 0) << "and the next meeting can begin";
}

TEST(Session, DoesNotTakeANewRecordingForTheOneBeforeItWasAway) {
  const auto isOf = [](const std::string& id) { return testing::HasSubstr(R"("recordID":")" + id + '"'); };
  const struct {
    bool isAnnounced, hasEnded, isToldAgain;
  } cases[] = {{false, false, true}, {true, false, true}, {true, false, false}, {true, true, true}};
  for (const auto& [isAnnounced, hasEnded, isToldAgain] : cases) {
    Fixture f;
    f.join();
    f.client.requestStartRecord({});
    f.peer().receive(R"({"event": "ACK", "data": {"sequence": 0, "recordID": "r7"}})");
    if (isAnnounced) f.peer().receive(R"({"event": "ConferenceStatusUpdate", "data": {"isRecoading": "true"}})");
    if (hasEnded) f.peer().receive(R"({"event": "ConferenceStatusUpdate", "data": {"isRecoading": "false"}})");
    f.client.cancelRecord({});
    EXPECT_THAT(f.peer().sent.back(), isOf("r7")) << "also when it has ended";
    f.peer().end();
    f.peer().open();
    auto state = test::established();
    if (isToldAgain) state.insert(state.find("\"conferenceName\""), R"("isRecoading": "true", )");
    f.peer().receive(state);
    f.client.stopRecord({});
    EXPECT_THAT(f.peer().sent.back(), isOf(hasEnded ? "" : "r7"));
  }
}

TEST(Session, TellsTheEndOfAShareUntilTheServiceHasHeardIt) {
  const auto isEnd = testing::HasSubstr(R"("type":"Desktop"},"event":"WillStopSharing")");
  Fixture f;
  const auto begin = [&] { return f.client.willStartSharingRequest({}, "Me", SharingType::Desktop, false); };
  const auto end = [&] { return f.client.willStopSharingRequest({}, "Me", SharingType::Desktop); };
  const auto passAGap = [&](const std::function<void()>& during = {}) {
    f.clock->advance(5s);  // else it would count as part of the gap before
    f.peer().end();
    if (during) during();
    f.peer().open();
    f.peer().receive(test::established());
  };
  f.sink->during["onReconnectConference"] = [&] { f.client.repeatSharingEnd(); };
  end();  // before the meeting
  f.join();
  passAGap();
  EXPECT_THAT(f.peer().sent, IsEmpty());

  EXPECT_EQ(end(), 0);  // the line is dead already
  for (int gap = 0; gap < 2; ++gap) {
    passAGap();
    EXPECT_THAT(f.peer().sent, ElementsAre(isEnd));
  }
  f.peer().receive(R"({"event": "ACK", "data": {"sequence": 2}})");
  passAGap();
  EXPECT_THAT(f.peer().sent, IsEmpty());

  passAGap([&] {
    EXPECT_EQ(end(), 3);
    EXPECT_EQ(begin(), 3);
  });
  EXPECT_THAT(f.peer().sent, IsEmpty()) << "it may have begun all the same";
  passAGap([&] {
    end();
    f.peer().duringSend = [&] { EXPECT_EQ(begin(), 3) << "the end would come after it"; };
  });
  EXPECT_THAT(f.peer().sent, ElementsAre(isEnd));
  EXPECT_EQ(begin(), 0);
  passAGap();
  EXPECT_THAT(f.peer().sent, IsEmpty()) << "the next share goes on";
}

TEST(Session, EndsWhenEveryAttemptFailsAtOnce) {
  Fixture f;
  f.join();
  f.core->refuses = true;
  f.peer().end();
  f.clock->advance(1min);
  EXPECT_THAT(f.sink->take(), ElementsAre("onReconnectRunning", "onLeavedConference 40001 312400"));
  f.core->refuses = false;
  EXPECT_EQ(f.connect(), 0);
}

/// One of the things that the application, the network and the service can do at any moment.
void disturb(Fixture& f, std::mt19937& random) {
  auto& peer = f.peer();
  const std::function<void()> actions[] = {
      [&] {
        if (!peer.isOpen && !peer.isOver) peer.open();
      },
      [&] {
        if (!peer.isOver) peer.end(random() % 8 == 0 ? 1000 : 1006);
      },
      [&] {
        if (peer.isOpen) peer.receive(test::established());
      },
      [&] {
        if (peer.isOpen && random() % 4 == 0) peer.receive(R"({"event": "CloseFromServer", "data": "410"})");
      },
      [&] {
        if (random() % 4 == 0) f.client.close();
      },
      [&] { f.client.onConferenceJoindRequest("me"); },
      [&] { f.client.rejectParticipant("bob"); },
      [&] { peer.breaksOnSend = random() % 4 == 0; },
      [&] { f.core->refuses = random() % 4 == 0; },
      [&] { f.clock->advance(random() % 4 == 0 ? 60s : 5s); },
  };
  actions[random() % std::size(actions)]();
}

TEST(Session, TellsOneJoinAndOneEndWhateverHappens) {
  for (unsigned seed = 0; seed < 1000; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    Fixture f;
    ASSERT_EQ(seed % 4 == 0 ? f.client.connectToLobby("ws://host", "t", "c1", "Me", "1") : f.connect(), 0);
    for (auto count = random() % 60; count > 0; --count) disturb(f, random);
    for (int pause = 0; pause < 7; ++pause) {  // at last the network is gone
      if (!f.peer().isOver) f.peer().end();
      f.clock->advance(5s);
    }

    std::string story;
    for (const auto& line : f.sink->take()) {
      if (line.starts_with("onJoinedConference ")) story += "joined ";
      if (line.starts_with("onReconnectConference")) story += "back ";
      if (line.starts_with("onLeavedConference") || line.starts_with("onJoinedConferenceFail")) story += "over";
    }
    EXPECT_THAT(story, testing::MatchesRegex("(joined (back )*)?over"));
    f.core->refuses = false;
    EXPECT_EQ(f.connect(), 0);
  }
}

TEST(Session, WaitsForTheMeetingOnlySoLong) {
  Fixture f;
  f.connect();
  f.peer().open();
  f.peer().receive(R"({"event": "Established", "data": {"conferenceStatus": {}}})");  // malformed: the wait goes on
  f.clock->advance(59s);
  EXPECT_THAT(f.peer().sent, IsEmpty());
  f.clock->advance(1s);
  EXPECT_THAT(f.peer().sent, ElementsAre(kLeave));
  f.peer().receive(test::established());  // too late
  f.clock->advance(60s);
  EXPECT_TRUE(f.peer().isClosed) << "the service doesn't answer the farewell either";
  f.peer().end(1000);
  EXPECT_THAT(f.sink->take(), ElementsAre("onConferenceOpen", "onLeavedConference 40005 311500"));
}

TEST(Session, ClosesWhatTheServiceLeavesOpenAfterItsFarewell) {
  Fixture f;
  f.join();
  f.peer().receive(R"({"event": "CloseFromServer", "data": "410"})");
  f.clock->advance(5s);
  EXPECT_TRUE(f.peer().isClosed);
}

TEST(Session, EndsAJoinWhoseBandwidthIsRefused) {
  Fixture f;
  f.sink->acceptsBandwidth = false;
  f.connect();
  f.peer().open();
  f.peer().receive(test::established());
  EXPECT_THAT(f.sink->take(), ElementsAre("onConferenceOpen", "onSetSpecifiedBandwidthByAdmin 0 0 0 0"));
  EXPECT_EQ(f.client.sendMessage("all", "hi"), 3);
}

TEST(Session, IsNotJoinedAfterItsEnd) {
  Fixture f;
  f.connect();
  f.peer().open();
  f.sink->during["onSetSpecifiedBandwidthByAdmin"] = [&] {  // the application leaves, and the connection is gone
    f.peer().breaksOnSend = true;
    EXPECT_EQ(f.client.close(), 4);
  };
  f.peer().receive(test::established());
  EXPECT_THAT(f.sink->take(), ElementsAre("onConferenceOpen", "onSetSpecifiedBandwidthByAdmin 0 0 0 0",
                                          "onJoinedConferenceFail 40008 312000"));
}

TEST(Session, PassesThroughTheLobby) {
  Fixture f;
  ASSERT_EQ(f.client.connectToLobby("ws://host", "secret-token", "c1", "Me", "1"), 0);
  EXPECT_EQ(
      f.peer().uri,
      "ws://host/LOBBY/?conferenceId=c1&token=secret-token&displayName=Me&apiVersion=3.0&type=ovra5.app&joinBySelf=1");
  EXPECT_EQ(f.client.onConferenceJoindRequest("me"), 3);
  f.peer().open();
  f.peer().receive(R"({"event": "Ping"})");
  EXPECT_THAT(f.peer().sent, IsEmpty()) << "the lobby isn't pinged";
  EXPECT_EQ(f.client.onConferenceJoindRequest("me"), 0);
  EXPECT_THAT(
      f.peer().sent,
      ElementsAre(
          R"({"conference":"c1","data":{"pid":"me","token":"secret-token"},"event":"OnConferenceJoined","from":"me"})"));
  f.peer().receive(test::established());
  EXPECT_THAT(f.sink->take(), Contains("onJoinedConference Weekly alice,bob, me"));
  EXPECT_EQ(f.client.onConferenceJoindRequest("me"), 5);
  f.peer().end();
  EXPECT_THAT(f.peer().uri, testing::HasSubstr("/c1/?method=reconnect&pid=me"));

  Fixture broken;
  broken.client.connectToLobby("ws://host", "t", "c1", "Me", "1");
  broken.peer().open();
  broken.peer().breaksOnSend = true;
  EXPECT_EQ(broken.client.onConferenceJoindRequest("me"), 4);
  EXPECT_THAT(broken.sink->take(), ElementsAre("onJoinToLobbySuccess", "onJoinedConferenceFail 40011 312800"));
  EXPECT_TRUE(broken.peer().isClosed);
}

TEST(Session, MayBeReleasedAnyTime) {
  auto f = std::make_unique<Fixture>();
  f->join();
  const auto core = f->core;
  const auto clock = f->clock;
  f->sink->during["onChatMessageAdded"] = [&] { f.reset(); };  // by the application, inside a call of the client
  core->last().receive(
      R"({"event": "SendMessage", "from": "b", "data": {"message": "", "displayname": "", "timestamp": ""}})");
  EXPECT_FALSE(f);
  core->last().receive(test::established());
  core->last().end();
  clock->advance(10min);
  EXPECT_EQ(core->connections.size(), 1u);
}

}  // namespace
