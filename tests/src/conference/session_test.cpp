// A ConferenceClient's way through its sessions.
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
    // The client's answer to the open connection goes out, and so does a request from inside the joined notice.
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

TEST(Session, TellsWhatTheWebSocketLayerRefuses) {
  Fixture f;
  EXPECT_EQ(f.client.connect("", "t", "c", "p", "d"), 1);
  EXPECT_EQ(f.client.connectToLobby("ws://h", "", "c", "d", "1"), 1);
  f.core->refuses = true;
  EXPECT_EQ(f.connect(), 8);
  f.core->refuses = false;
  f.client.setProxySetting("bad", 1, "", "");
  EXPECT_EQ(f.connect(), 9);
  f.client.setProxySetting("proxy", 8080, "bad", "");
  EXPECT_EQ(f.connect(), 10);
  f.client.setProxySetting("proxy", 8080, "user", "password");
  EXPECT_EQ(f.connect(), 0);
  EXPECT_EQ(f.peer().proxy, "http://proxy:8080");
  EXPECT_EQ(f.peer().proxyUser, "user:password");
  EXPECT_THAT(f.sink->take(), IsEmpty()) << "the results told everything";
}

TEST(Session, ComesBackWithTheRightState) {
  Fixture f;
  f.join(test::established(R"(, "sharingList": [
    {"sharingParticipantID": "alice", "sharingURI": "ends", "pointingFlg": "true", "width": 1, "height": 1},
    {"sharingParticipantID": "bob", "sharingURI": "stays", "pointingFlg": "true", "width": 1, "height": 1}])"));
  f.peer().end();
  EXPECT_THAT(f.sink->take(), ElementsAre("onReconnectRunning"));
  EXPECT_EQ(f.client.sendMessage("all", "hi"), 3);
  ASSERT_EQ(f.core->connections.size(), 2u);
  EXPECT_EQ(f.peer().uri, "ws://host/c1/?method=reconnect&pid=me&token=secret-token&displayName=Me&apiVersion=3.0");

  f.core->connections[0]->open();  // what the lost connection says counts no more
  f.peer().end();
  f.clock->advance(5s);
  ASSERT_EQ(f.core->connections.size(), 3u);
  f.peer().open();
  f.peer().receive(test::established(R"(, "sharingList": [
    {"sharingParticipantID": "bob", "sharingURI": "stays", "pointingFlg": "true", "width": 1, "height": 1}])"));
  EXPECT_THAT(f.sink->take(),
              ElementsAre("onConferenceOpen", "onStopDesktopSharing ends", "onStartDesktopSharing bob stays 1 1",
                          "onReconnectConference Weekly alice,bob, me", "onChatLogUpdated bob hi 7,"));
  EXPECT_EQ(f.client.sendMessage("all", "hi"), 0);
}

TEST(Session, EndsOnASilentNetwork) {
  Fixture f;
  f.join();
  f.peer().end();
  f.sink->take();
  // Each attempt takes longer than the pause between two.
  auto waited = 0s;
  while (f.sink->take().empty() && waited < 10min) {
    const auto attempts = f.core->connections.size();
    f.clock->advance(12s);
    waited += 12s;
    EXPECT_EQ(f.core->connections.size(), attempts) << "one attempt at a time";
    f.peer().end();
    if (f.sink->has("onLeavedConference 40001 312400")) break;
    f.clock->advance(5s);
  }
  EXPECT_TRUE(f.sink->has("onLeavedConference 40001 312400"));
  EXPECT_LT(waited, 2min);
  EXPECT_EQ(f.connect(), 0) << "and the next meeting can begin";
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
