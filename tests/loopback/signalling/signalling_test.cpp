// Whole clients against the signalling service of the loopback.
#include "loopback/signalling/signalling.h"

#include <algorithm>
#include <atomic>
#include <future>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <picojson.h>
#include <boost/make_shared.hpp>

#include "base/tls/trust.h"
#include "loopback/service.h"
#include "loopback/signalling/conference.h"
#include "src/conference/conferenceclient.h"
#include "src/conference/desktopsharer.h"
#include "src/network/websocket.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/wait.h"
#include "tests/src/conference/recordingsink.h"

using namespace std::chrono_literals;

namespace {

struct Person {
  std::string id;
  std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  boost::shared_ptr<test::RecordingSink> sink = boost::make_shared<test::RecordingSink>();
  ovra5::ConferenceClient client{
      [](bool) { return std::make_shared<ovra5::core::network::utilities::WebsocketClient>(); }, clock};

  explicit Person(std::string name) : id(std::move(name)) {
    client.setEventSink(sink);
    client.setChatEventSink(sink);
    sink->during["onConferenceOpen"] = [this] {
      picojson::value data;
      picojson::parse(data, R"({"participantStatus": {"cameraMuted": "true", "microphoneMuted": "false"}})");
      client.sendMessageToConference("JoinConference", id, "system", "m1", data);
    };
  }
  void hears(const std::string& line) {
    EXPECT_TRUE(test::waitFor([&] { return sink->has(line); })) << id << " didn't hear: " << line;
  }
  /// For lines that carry the service's time.
  bool hasHeardLike(const std::string& pattern) const {
    return testing::Value(sink->lines(), testing::Contains(testing::MatchesRegex(pattern)));
  }
  void hearsLike(const std::string& pattern) {
    EXPECT_TRUE(test::waitFor([&] { return hasHeardLike(pattern); })) << id << " didn't hear: " << pattern;
  }
  /// Advances the clock through the pauses between reconnections. No attempt may succeed meanwhile, or that connection
  /// would time out too.
  void waitsUntil(const std::string& line) {
    const auto isHeard = [&] {
      clock->advance(5s);
      return sink->has(line);
    };
    EXPECT_TRUE(test::waitFor(isHeard)) << id << " didn't hear: " << line;
  }
};

struct Meeting : testing::Test {
  loopback::Service service;
  loopback::Signalling signalling{service.meetings(), service.tls()};
  Person alice{"alice"}, bob{"bob"};

  Meeting() {
    ovra5::tls::trustAlso(service.authorityFile());
    service.meetings().with([](loopback::State& state) {
      for (const auto& [name, role] : {std::pair("alice", "Staff"), {"bob", "User"}, {"carl", "Customer"}}) {
        loopback::Visitor visitor;
        visitor.token = std::string(name) + "-token";
        visitor.role = role;
        state.visitors.push_back(visitor);
      }
    });
  }
  ~Meeting() override { ovra5::tls::trustAlso(""); }

  void join(Person& person, const std::string& address) {
    ASSERT_EQ(person.client.connect(address, person.id + "-token", "m1", person.id, person.id), 0);
    ASSERT_TRUE(test::waitFor(
        [&] { return person.client.getSelfParticipant() && person.client.sendMessage("all", "I am here") == 0; }));
  }
  void joinBoth() {
    join(alice, signalling.secureAddress());
    join(bob, signalling.address());
    // This is the last message of the joins: after it nothing is on its way to either client.
    for (auto* const person : {&alice, &bob}) person->hearsLike("onChatMessageAdded bob I am here .*");
  }
};

TEST_F(Meeting, TwoClientsHearEachOther) {
  joinBoth();
  auto& a = alice.client;
  auto& b = bob.client;

  a.sendMessage("all", "Hello");
  bob.hearsLike("onChatMessageAdded alice Hello [0-9]+");
  alice.hearsLike("onChatMessageAdded alice Hello [0-9]+ own");
  picojson::value update;
  picojson::parse(update, R"({"update": {"cameraMuted": "false"}})");
  b.sendMessageToConference("UpdateParticipantStatus", "bob", "system", "m1", update);
  alice.hears("onParticipantStatusUpdated bob bob 0 0");
  a.participantRemoteMuteRequest({}, {1, true, {"bob"}});
  bob.hears("onRemoteMuteOperation alice 1 1");
  a.updateConferenceName("Renamed");
  a.lockConference(true);
  bob.hears("onConferenceStatusUpdated Renamed 1");
  a.updateConferenceName("");
  alice.hears("onNotificationFailed Renamed");

  a.requestStartRecord({});
  bob.hears("onResultRecordStatus 1 0 0");
  a.dialoutRequest({}, "0123");
  alice.hears("onDialoutFailed 0123");

  a.startEnquete({}, "q1", {"T", "Q", 3}, 2, {{"1", "Yes", "1"}, {"2", "No", "2"}});
  bob.hears("onEnqueteQuestionStart alice q1 T Q 3 2 [Yes1No2] 0");
  a.pauseEnquete({}, "q1");
  a.resumeEnquete({}, "q1");
  bob.hears("onEnqueteAnswerResume q1");
  b.answerEnquete({}, "alice", "q1", {"2", "because"});
  alice.hears("onEnqueteAnswerAggregate q1 3 1 2 0,1,bobbob2because, 0");
  a.finishEnquete({}, "q1", true);
  bob.hears("onEnqueteAnswerFinish q1");

  // Bob shares his desktop, and Alice points at it.
  const auto desktop = boost::make_shared<ovra5::LocalDesktopInfo>();
  desktop->x = 100;
  desktop->width = 1920;
  desktop->height = 1080;
  desktop->pointable = true;
  ovra5::DesktopSharer sharer("desk", desktop);
  sharer.startDesktopShare(b);
  alice.hears("onStartDesktopSharing bob desk 1920 1080");
  a.requestRemotePointing({}, "desk");
  a.remotePointing({}, "desk", {{480, 270}, {960, 540}});
  bob.hears("onRequestRemotePointing alice alice");
  bob.hears("onRemotePointing alice 960 540 480 270");
  sharer.stopDesktopShare(b);
  alice.hears("onStopDesktopSharing desk");
  b.willStartSharingRequest({}, "bob", SharingType::Desktop, true);
  alice.hears("onStartSharing bob bob 101");
  b.showOverlayCursorRequest({}, {0.5, 0.25});
  alice.hears("onShowOverlayCursor bob 0.5 0.25");
  a.getPublishListRequest({}, {});
  alice.hears("onCurrentPublishList bob bob 100,");
  a.willStartSharingRequest({}, "alice", SharingType::Desktop, true);
  bob.hears("onStartSharing alice alice 101");
  b.willStartSharingRequest({}, "bob", SharingType::Application, true);
  alice.hears("onStartSharing bob bob 001");
  Person carl("carl");
  join(carl, signalling.address());
  carl.hears("onCurrentPublishList bob bob 000,alice alice 100,");

  b.transcribeMessageRequest({{"hi", "en", "m", false}, {"ho", "ja", "m", false}});
  alice.hears("onTranscribeRelatedInfo hi>ho,");
  b.transcribeOperateRequest({}, {0, {"bob", "en", "m", false}, {"bob", "", "", false}});
  alice.hears("onTranscribeStateListInfo bob:bob>bob,");

  b.close();
  bob.hears("onLeavedConference 40004 200");
  alice.hears("onParticipantLeft bob bob");
}

TEST_F(Meeting, IsJoinedThroughAProxy) {
  service.setProxyCredentials("user", "secret");
  for (auto* const person : {&alice, &bob})
    person->client.setProxySetting("127.0.0.1", service.proxyPort(), "user", "secret");
  joinBoth();
  EXPECT_EQ(service.proxiedConnections(), 2);
}

TEST_F(Meeting, AnswersAreMatchedWhateverTheirOrder) {
  joinBoth();
  struct Answer final : IAsyncRequest {
    std::atomic<int> heard = 0;
    void onAck(const std::string&) override { heard = 1; }
    void onNack(const std::string&) override { heard = 2; }
  };
  const auto first = boost::make_shared<Answer>(), second = boost::make_shared<Answer>();
  signalling.refuseNext("alice", "Dialout");
  signalling.reorder("alice");
  alice.client.dialoutRequest(first, "1");
  alice.client.dialoutCancelRequest(second, "1");
  EXPECT_TRUE(test::waitFor([&] { return first->heard == 2 && second->heard == 1; })) << first->heard << second->heard;
}

TEST_F(Meeting, ALostConnectionComesBackWithTheRightState) {
  // Bob's attempt to come back waits until Alice has changed everything.
  std::promise<void> changed;
  bob.sink->during["onReconnectRunning"] = [done = changed.get_future().share()] { done.wait(); };
  joinBoth();
  auto& a = alice.client;
  a.startDesktopSharing("old", 800, 600, true);
  bob.hears("onStartDesktopSharing alice old 800 600");
  a.startEnquete({}, "q1", {"T", "Q", 1}, 2, {});
  bob.hears("onEnqueteQuestionStart alice q1 T Q 1 2 [] 0");

  signalling.cut("bob");
  bob.hears("onReconnectRunning");
  EXPECT_EQ(bob.client.sendMessage("all", "anybody?"), ovra5::signalling::WrongStatus);
  Person carl("carl");
  join(carl, signalling.address());
  a.sendMessage("all", "Bob is gone");
  a.stopDesktopSharing("old");
  a.startDesktopSharing("new", 640, 480, true);
  a.pauseEnquete({}, "q1");
  a.updateConferenceName("Without Bob");
  a.lockConference(true);
  alice.hears("onConferenceStatusUpdated Without Bob 1");
  changed.set_value();

  bob.hears("onReconnectConference Without Bob alice,carl, bob");
  bob.hears("onStopDesktopSharing old");
  bob.hears("onStartDesktopSharing alice new 640 480");
  bob.hearsLike("onChatLogUpdated .*alice Bob is gone .*");
  bob.hears("onConferenceStatusUpdated Without Bob 1");
  bob.hears("onEnqueteQuestionStart alice q1 T Q 1 2 [] 1");

  // And all goes on in both directions.
  EXPECT_EQ(bob.client.requestRemotePointing({}, "old"), ovra5::signalling::NoDesktopToRequest);
  bob.client.requestRemotePointing({}, "new");
  alice.hears("onRequestRemotePointing bob bob");
  a.sendMessage("bob", "For you alone");
  a.sendMessage("all", "For all");
  bob.hearsLike("onChatMessageAdded alice For you alone .*");
  carl.hearsLike("onChatMessageAdded alice For all .*");
  EXPECT_FALSE(carl.hasHeardLike(".*For you alone.*"));
  EXPECT_EQ(alice.sink->count("onParticipantJoined bob bob"), 1) << "for the others he was never gone";
}

TEST_F(Meeting, WhoComesBackLearnsWhatHasEndedAndWhoWaits) {
  std::promise<void> changed;
  bob.sink->during["onReconnectRunning"] = [done = changed.get_future().share()] { done.wait(); };
  joinBoth();
  auto& a = alice.client;
  a.lockConference(true);
  a.startEnquete({}, "q1", {"T", "Q", 1}, 2, {});
  a.transcribeOperateRequest({}, {0, {"alice", "en", "m", false}, {"alice", "", "", false}});
  bob.hears("onTranscribeStateListInfo alice:alice>alice,");

  signalling.cut("bob");
  bob.hears("onReconnectRunning");
  bob.sink->take();
  a.lockConference(false);
  a.finishEnquete({}, "q1", true);
  a.transcribeOperateRequest({}, {1, {"alice", "", "", false}, {"alice", "", "", false}});
  Person carl("carl");
  carl.client.connectToLobby(signalling.address(), "carl-token", "m1", "carl", "1");
  alice.hears("onConfirmJoinParticipant carl carl-token");
  changed.set_value();
  bob.hearsLike("onConferenceStatusUpdated .* 0");
  bob.hears("onEnqueteAnswerFinish q1");
  bob.hears("onTranscribeStateListInfo ");
  bob.hears("onConfirmJoinParticipant carl carl-token");
}

TEST_F(Meeting, WhoCannotComeBackHasLeftForAll) {
  joinBoth();
  signalling.refuse(true);
  signalling.cut("bob");
  bob.waitsUntil("onLeavedConference 40001 312400");
  for (int i = 0; i < loopback::Conference::kMostMissedPings; ++i) signalling.ping();
  alice.hears("onParticipantLeft bob bob");
}

TEST_F(Meeting, TheServiceOutlivesNonsense) {
  ovra5::core::network::utilities::WebsocketClient client;
  const auto connection =
      client.createConnection(signalling.address() + "m1/?method=connect&pid=carl&token=carl-token");
  connection->setOpenHandler([](const auto& open) {
    for (const std::string text : {"5", "[]", "{", "{}", R"({"event": "JoinConference"})"}) {
      open->send(text.data(), text.size(), 1);
    }
  });
  client.connect(connection);
  EXPECT_TRUE(test::waitFor([&] { return signalling.received().size() == 5; }));
  joinBoth();
}

TEST_F(Meeting, PingsAreAnswered) {
  joinBoth();
  signalling.ping();
  EXPECT_TRUE(test::waitFor([&] {
    int pongs = 0;
    for (const auto& text : signalling.received()) pongs += text.find("\"Pong\"") != text.npos;
    return pongs >= 2;
  }));
}

TEST_F(Meeting, ThePortalKnowsWhoIsStillThere) {
  const auto stageOf = [&](const Person& person) {
    return service.meetings().with(
        [&](loopback::State& state) { return state.findVisitor(person.id + "-token")->stage; });
  };
  joinBoth();
  bob.client.close();
  EXPECT_TRUE(test::waitFor([&] { return stageOf(bob) == loopback::Stage::Left; }));
  EXPECT_EQ(stageOf(alice), loopback::Stage::Joined);
}

TEST_F(Meeting, WhoLeavesWhileTheServiceStallsHasLeftOnceItAnswers) {
  signalling.stall(true);
  ASSERT_EQ(alice.client.connect(signalling.address(), "alice-token", "m1", "alice", "alice"), 0);
  EXPECT_EQ(alice.client.close(), ovra5::signalling::CloseDeferred);
  signalling.stall(false);
  alice.hears("onLeavedConference 40004 200");
}

TEST_F(Meeting, SomebodyIsLetInFromTheLobby) {
  join(alice, signalling.address());
  Person carl("carl");
  ASSERT_EQ(carl.client.connectToLobby(signalling.address(), "carl-token", "m1", "Carl", "1"), 0);
  carl.hears("onJoinToLobbySuccess");
  alice.hears("onConfirmJoinParticipant Carl carl-token");
  ASSERT_EQ(alice.client.acceptJoinConference({}, {"Carl", "carl-token", 0}), 0);
  carl.hears("connectToDarodConferenceByLobbyConnect carl-token");
  ASSERT_EQ(carl.client.onConferenceJoindRequest("carl"), 0);
  carl.sink->during["onConferenceOpen"]();
  alice.hears("onParticipantJoined carl Carl");
  carl.hears("onPastTimeStart");
  alice.client.rejectParticipant("carl");
  carl.hears("onRcvRejectParticipant alice alice");
  carl.hears("onLeavedConference 40004 410");

  ASSERT_EQ(carl.client.connectToLobby(signalling.address(), "carl-token", "m1", "Carl", "1"), 0);
  ASSERT_TRUE(test::waitFor([&] { return carl.sink->count("onJoinToLobbySuccess") == 2; }));
  signalling.admit();
  EXPECT_TRUE(
      test::waitFor([&] { return carl.sink->count("connectToDarodConferenceByLobbyConnect carl-token") == 2; }));
}

TEST_F(Meeting, RequestsComeFromManyThreadsWhateverHappensToTheConnection) {
  std::atomic<bool> isOver = false;
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&] {
      while (!isOver) {
        alice.client.dialoutRequest({}, "1");
        alice.client.getTargetParticipantData("alice");
        alice.client.getParticipantList();
        alice.client.getConferenceStatus();
        std::this_thread::sleep_for(1ms);  // or the requests pile up faster than the service answers
      }
    });
  }
  for (int round = 1; round <= 5; ++round) {
    join(alice, signalling.address());
    signalling.cut("alice");
    EXPECT_TRUE(test::waitFor([&] { return alice.sink->count("onReconnectRunning") == round; }));
    EXPECT_TRUE(test::waitFor([&] { return alice.client.sendMessage("all", "back") == 0; }));
    alice.client.close();
    EXPECT_TRUE(test::waitFor([&] { return alice.sink->count("onLeavedConference 40004 200") == round; }));
  }
  isOver = true;
  for (auto& thread : threads) thread.join();
}

TEST_F(Meeting, StrangersStayOutside) {
  ASSERT_EQ(alice.client.connect(signalling.address(), "no-token", "m1", "alice", "alice"), 0);
  alice.waitsUntil("onLeavedConference 40001 312400");
  EXPECT_EQ(signalling.connections(), 0);
}

}  // namespace
