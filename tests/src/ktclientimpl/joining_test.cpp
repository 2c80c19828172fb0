// Every way in which a join or a meeting can end, over real connections. Whatever happened, the next join works.
#include "tests/src/ktclientimpl/fixture.h"

namespace {

using loopback::Answer;
using std::chrono::milliseconds;
using std::chrono::seconds;
using test::ClientTest;

class JoiningTest;
using Step = std::function<void(JoiningTest&)>;

struct Ending {
  const char* name;
  Step prepare;  ///< before the session begins
  Step happen;   ///< after the join was asked for
  const char* outcome;
  const char* room = "room-1";
};
void PrintTo(const Ending& ending, std::ostream* out) { *out << ending.name; }

const char kPrepare[] = "action_PrepareJoinConference", kJoin[] = "action_JoinConference";

class JoiningTest : public ClientTest, public testing::WithParamInterface<Ending> {
 public:
  using ClientTest::application;
  using ClientTest::client;
  using ClientTest::clock;
  using ClientTest::conference;
  using ClientTest::keepSilent;
  using ClientTest::service;
  using ClientTest::signalling;

  std::string self() const { return client->getSelfParticipantId(); }
  void await(const std::string& event) { ASSERT_TRUE(application->waitFor(event)) << event; }
  void awaitRequest(const std::string& action) {
    ASSERT_TRUE(test::waitFor([&] {
      const auto all = service.requests();
      return std::any_of(all.begin(), all.end(), [&](const auto& request) { return request.action == action; });
    }));
  }
  void awaitCall(const std::string& operation) {
    ASSERT_TRUE(test::waitFor([&] { return conference.count(operation) > 0; }));
  }
};
using Test = JoiningTest;

const Step kNothing = [](Test&) {};

Step answer(const std::string& action, const std::string& status) {
  return [=](Test& t) {
    t.service.script(action, [=](const auto&) {
      return Answer{.body = R"({"result":"NG","detail":{"status":")" + status + R"(","description":"no"}})"};
    });
  };
}
const Step kSilentPrepare = [](Test& t) { t.keepSilent(kPrepare); };
const Step kSlowMedia = [](Test& t) { t.conference.setDurations(milliseconds(300), milliseconds(50)); };
const Step kSilentSignalling = [](Test& t) { t.signalling.stall(true); };

/// For what ends after some tries, or when nobody answers.
const Step untilTimeRunsOut = [](Test& t) {
  ASSERT_TRUE(test::waitFor([&] {
    t.clock->advance(seconds(1));
    return t.application->heard("not joined") || t.application->heard("left");
  }));
};

/// Leaves once `reached`, and lets the signalling speak again.
Step leaveAfter(Step reached) {
  return [=](Test& t) {
    reached(t);
    t.client->leaveConferenceAsync();
    t.signalling.stall(false);
  };
}
/// What happens to somebody who has joined.
Step joined(Step step) {
  return [=](Test& t) {
    t.await("joined");
    step(t);
  };
}

const Ending kEndings[] = {
    {"Left", kNothing, joined([](Test& t) { t.client->leaveConferenceSync(); }), "left 12000/6/600000"},

    // ---- the service says no
    {"PasswordMissing", kNothing, kNothing, "not joined 10006/2/130400", "room-2"},
    {"RoomFull", answer(kPrepare, "312"), kNothing, "not joined 10006/2/131000 312"},
    {"RoomLocked", answer(kPrepare, "307"), kNothing, "not joined 10006/2/131100 307"},
    {"JoinRefused",
     [](Test& t) {
       answer(kJoin, "500")(t);
       t.signalling.stall(true);
     },
     [](Test& t) {
       t.awaitCall("VirezIzidiziraDisconnect");
       t.signalling.stall(false);
     },
     "not joined 20000/2/111300 500"},
    {"SignallingRefused", [](Test& t) { t.signalling.refuse(true); }, untilTimeRunsOut, "not joined 40001/1/312400"},

    // ---- the conferencing stack says no
    {"MediaRefused", [](Test& t) { t.conference.refuse("VirezIzidiziraConnectToRoomWithKey"); }, kNothing,
     "not joined 20000/2/1101800"},
    {"MediaFailed", [](Test& t) { t.conference.failNextConnect(VirezIzidiziraFailReason::NoResponse); }, kNothing,
     "not joined 20006/3/1100400"},

    // ---- nobody says anything
    {"PrepareSilent", kSilentPrepare,
     [](Test& t) {
       t.awaitRequest(kPrepare);
       t.clock->advance(seconds(60));
     },
     "not joined 50000/4/410000 7"},
    {"MediaSilent", kSlowMedia,
     [](Test& t) {
       t.awaitCall("VirezIzidiziraConnectToRoom");
       t.clock->advance(seconds(60));
     },
     "not joined 50000/4/410000 9"},
    {"SignallingSilent", [](Test& t) { t.signalling.ignore("JoinConference"); }, untilTimeRunsOut,
     "not joined 40004/1/311600"},

    // ---- the participant has enough of waiting
    {"PrepareCancelled", kSilentPrepare, leaveAfter([](Test& t) { t.awaitRequest(kPrepare); }),
     "not joined 12000/6/600000"},
    {"MediaCancelled", kSlowMedia, leaveAfter([](Test& t) { t.awaitCall("VirezIzidiziraConnectToRoom"); }),
     "not joined 12000/6/600000"},
    {"SignallingCancelled", kSilentSignalling, leaveAfter([](Test& t) { t.awaitRequest(kJoin); }),
     "not joined 12000/6/600000"},

    // ---- the meeting ends
    {"MediaLost", kNothing,
     joined([](Test& t) { t.conference.dropConnection(VirezIzidiziraDisconnectReason::ConnectionLost); }),
     "left 20006/3/1110200"},
    {"SignallingLost", kNothing, joined([](Test& t) {
       t.signalling.refuse(true);
       t.signalling.cut(t.self());
       t.await("reconnecting");
       untilTimeRunsOut(t);
     }),
     "left 40001/1/312400"},
    {"Removed", kNothing, joined([](Test& t) { t.signalling.dismiss(t.self(), "410"); }), "left 40004/1/410"},
    {"TimeIsUp", kNothing, joined([](Test& t) {
       t.signalling.tell(t.self(),
                         R"({"event":"ConferenceStatusUpdate","data":{"conferenceEndTime":"1","remainTime":"-650"}})");
       t.await("over time 10");
       t.clock->advance(seconds(250));
       t.await("over time 15");
       t.signalling.dismiss(t.self(), "408");
     }),
     "left 40004/1/408"},
};

TEST_P(JoiningTest, EndsAsItMustAndTheNextOneWorks) {
  const auto& ending = GetParam();
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  ending.prepare(*this);
  join(ending.room);
  ending.happen(*this);
  EXPECT_TRUE(application->waitFor(ending.outcome)) << testing::PrintToString(application->all());

  // The trouble is over.
  endSilence();
  for (const auto* const action : {kPrepare, kJoin}) service.script(action, {});
  signalling.refuse(false);
  signalling.stall(false);
  signalling.ignore("");
  client->leaveConferenceSync();
  join();
  EXPECT_TRUE(application->waitFor("joined")) << testing::PrintToString(application->all());
  client->leaveConferenceSync();
  EXPECT_FALSE(client->isBusy());
  EXPECT_TRUE(application->waitFor("left 12000/6/600000"));
  EXPECT_EQ(application->all().size(), 3u) << testing::PrintToString(application->all());
}

// ---- through the lobby

class LobbyTest : public ClientTest {
 protected:
  /// Somebody who is in the meeting already and sees who waits.
  struct Host : test::Application {
    void onConfirmJoinParticipant(const KtJoinParticipantRequest_tag& request) override {
      visitor = {request.displayName, request.token, 0};
      hear("visitor " + request.displayName);
    }
    KtJoinParticipantResult_tag visitor;
  };

  void SetUp() override {
    setLobby(false);
    host->setClientEventSink(hostApplication);
    ASSERT_EQ(host->startLogic(), KT_SUCCESS);
    ASSERT_EQ(host->beginSession(service.meetingUrl().c_str(), service.invite("room-3").c_str(), "1.0"), KT_SUCCESS);
    ASSERT_TRUE(hostApplication->waitFor("ready"));
    ASSERT_EQ(host->joinConference("Hope", {}), KT_SUCCESS);
    ASSERT_TRUE(hostApplication->waitFor("joined"));
    setLobby(true);
    ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  }
  void TearDown() override { host->stopLogic(); }
  void setLobby(bool isOn) {
    service.meetings().with([=](loopback::State& state) { state.rooms["room-3"].hasLobby = isOn; });
  }
  void enterLobby() {
    join("room-3");
    ASSERT_TRUE(application->waitFor("in lobby"));
    ASSERT_TRUE(hostApplication->waitFor("visitor Ada"));
    hostApplication->clear();
  }
  bool decide(int result) {
    auto decision = hostApplication->visitor;
    decision.result = result;
    return host->acceptJoinConference({}, decision);
  }

  const boost::shared_ptr<Host> hostApplication = boost::make_shared<Host>();
  boost::shared_ptr<ovra5::KtClient> host = ovra5::createClient(clock);
};

TEST_F(LobbyTest, WhoeverIsAdmittedJoins) {
  for (int i = 0; i < 2; ++i) {
    enterLobby();
    clock->advance(seconds(3600));  // waiting has no limit
    ASSERT_TRUE(decide(0));
    ASSERT_TRUE(application->waitFor("joined")) << testing::PrintToString(application->all());
    EXPECT_EQ(client->getParticipantList()->size(), 1u);
    client->leaveConferenceSync();
    EXPECT_TRUE(application->waitFor("left 12000/6/600000"));
  }
}

TEST_F(LobbyTest, OthersCanTryAgain) {
  enterLobby();
  ASSERT_TRUE(decide(1));
  EXPECT_TRUE(application->waitFor("not joined 40004/1/403")) << testing::PrintToString(application->all());

  enterLobby();
  EXPECT_FALSE(client->leaveConferenceAsync()) << "the lobby is still to be left";
  EXPECT_TRUE(application->waitFor("not joined 12000/6/600000"));

  // Somebody else's admission.
  enterLobby();
  signalling.tell("", R"({"event":"AcceptJoinParticipantForCustomer","data":{"token":"another"}})");
  EXPECT_TRUE(application->waitFor("not joined 20001/3/316000")) << testing::PrintToString(application->all());

  signalling.stall(true);
  join("room-3");
  clock->advance(seconds(30));
  signalling.stall(false);
  EXPECT_TRUE(application->waitFor("not joined 50000/4/410000")) << testing::PrintToString(application->all());

  enterLobby();
  ASSERT_TRUE(decide(0));
  EXPECT_TRUE(application->waitFor("joined"));
}

INSTANTIATE_TEST_SUITE_P(Endings, JoiningTest, testing::ValuesIn(kEndings),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
