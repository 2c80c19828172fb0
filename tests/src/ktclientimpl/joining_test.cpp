// Every way in which a join or a meeting can end, over real connections. Whatever happened, the next join works.
#include "base/http/client.h"
#include "base/rxcpp/rx.hpp"
#include "tests/src/ktclientimpl/fixture.h"

namespace {

using loopback::Answer;
using std::chrono::milliseconds;
using std::chrono::seconds;
using test::ClientTest;

class JoiningTest;
using Step = std::function<void(JoiningTest&)>;

const char kOpenRoom[] = "room-1", kRoomWithPassword[] = "room-2", kLobbyRoom[] = "room-3";
const char kPrepare[] = "action_PrepareJoinConference", kJoin[] = "action_JoinConference";
const char kLobby[] = "action_JoinToLobby", kConnect[] = "VirezIzidiziraConnectToRoomWithKey";

struct Ending {
  const char* name;
  Step prepare;  ///< before the session begins
  Step happen;   ///< after the join was asked for
  const char* outcome;
  const char* room = kOpenRoom;
  bool keepsSession = false;  ///< otherwise the client is idle afterwards
};
void PrintTo(const Ending& ending, std::ostream* out) { *out << ending.name; }

class JoiningTest : public ClientTest {
 public:
  using ClientTest::application;
  using ClientTest::client;
  using ClientTest::clock;
  using ClientTest::conference;
  using ClientTest::keepSilent;
  using ClientTest::service;
  using ClientTest::signalling;

  std::string self() const { return client->getSelfParticipantId(); }
  void await(const std::string& event) {
    ASSERT_TRUE(application->waitFor(event)) << event << " in " << testing::PrintToString(application->all());
  }
  void awaitRequest(const std::string& action) {
    ASSERT_TRUE(test::waitFor([&] {
      const auto all = service.requests();
      return std::any_of(all.begin(), all.end(), [&](const auto& request) { return request.action == action; });
    }));
  }
  void awaitMessage(const std::string& event) {
    ASSERT_TRUE(test::waitFor([&] {
      const auto all = signalling.received();
      return std::any_of(all.begin(), all.end(),
                         [&](const auto& text) { return text.find('"' + event + '"') != text.npos; });
    }));
  }
  void awaitCall(const std::string& operation) {
    ASSERT_TRUE(test::waitFor([&] { return conference.count(operation) > 0; }));
  }
  /// Advances the clock, once the engine has finished its current step.
  void letPass(seconds time) {
    ASSERT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
    clock->advance(time);
  }
  /// Somebody in the meeting decides on this client, when it has reached the lobby.
  void decide(const char* result) {
    await("in lobby");
    decideNow(result);
  }
  void decideNow(const char* result) {
    signalling.act(
        client->getConferenceId(), "hope", "Hope", "AcceptJoinParticipant",
        loopback::object({{"display_name", "Ada"}, {"token", client->getSessionToken()}, {"result", result}}));
  }
  std::vector<loopback::ClientAction> clientActions(const std::string& action) {
    auto all = service.meetings().with([](loopback::State& state) { return state.clientActions; });
    std::erase_if(all, [&](const auto& deed) { return deed.action != action; });
    return all;
  }
};
using Test = JoiningTest;

const Step kNothing = [](Test&) {};

Step answer(const std::string& action, const Answer& what) {
  return [=](Test& t) { t.service.script(action, [=](const auto&) { return what; }); };
}
Answer status(const std::string& code) {
  return {.body = R"({"result":"NG","detail":{"status":")" + code + R"(","description":"no"}})"};
}
const Answer kCutOff{.body = "half of this arrives", .isCutOff = true}, kNoJson{.body = "{"};
const Answer kIncomplete{.body = R"({"result":"OK","detail":{"status":"200","description":""}})"};

Step silent(const std::string& action) {
  return [=](Test& t) { t.keepSilent(action); };
}
Step requested(const std::string& action) {
  return [=](Test& t) { t.awaitRequest(action); };
}
Step passes(seconds time) {
  return [=](Test& t) { t.letPass(time); };
}
/// One step, then the other.
Step operator>>(Step first, Step second) {
  return [=](Test& t) {
    first(t);
    second(t);
  };
}

const Step kSilentMedia = [](Test& t) { t.conference.setDurations(std::chrono::hours(1), milliseconds(0)); };
const Step kRefusedMedia = [](Test& t) { t.conference.refuse(kConnect); };
const Step kRefusedSignalling = [](Test& t) { t.signalling.refuse(true); };
const Step kSilentSignalling = [](Test& t) { t.signalling.stall(true); };
const Step kSignallingSpeaks = [](Test& t) { t.signalling.stall(false); };
const Step kSilentMeeting = [](Test& t) { t.signalling.ignore("JoinConference"); };
const Step kSecureSignalling = [](Test& t) {
  t.service.meetings().with([&](loopback::State& state) { state.conferenceAddress = t.signalling.secureAddress(); });
};
const Step kNoSignallingAddress = [](Test& t) {
  t.service.meetings().with([](loopback::State& state) { state.conferenceAddress = "no address"; });
};

const Step kMediaCalled = [](Test& t) { t.awaitCall(kConnect); };
const Step kMediaLeft = [](Test& t) { t.awaitCall("VirezIzidiziraDisconnect"); };
const Step kMeetingAsked = [](Test& t) { t.awaitMessage("JoinConference"); };
const Step kInLobby = [](Test& t) { t.await("in lobby"); };
const Step kAdmitted = [](Test& t) { t.decide("allow"); };
const Step kJoined = [](Test& t) { t.await("joined"); };
const Step kJoinedAgain = [](Test& t) { t.await("joined again"); };
const Step kLeave = [](Test& t) { t.client->leaveConferenceAsync(); };

const Step kAnotherIsAdmitted = [](Test& t) {
  t.signalling.tell("", R"({"event":"AcceptJoinParticipantForCustomer","data":{"token":"another"}})");
};
const Step kMediaBreaks = [](Test& t) { t.conference.dropConnection(VirezIzidiziraDisconnectReason::ConnectionLost); };
const Step kSignallingBreaks = [](Test& t) {
  t.signalling.cut(t.self());
  t.await("reconnecting");
};
const Step kTimeIsUp = [](Test& t) {
  t.signalling.tell(t.self(),
                    R"({"event":"ConferenceStatusUpdate","data":{"conferenceEndTime":"1","remainTime":"-650"}})");
  t.await("over time 10");
  t.letPass(seconds(250));
  t.await("over time 15");
  t.signalling.dismiss(t.self(), "408");
};

/// Advances the clock until the engine has given up its retries.
const Step kTriesRunOut = [](Test& t) {
  ASSERT_TRUE(test::waitFor([&] {
    t.letPass(seconds(1));
    return t.application->heard("not joined") || t.application->heard("left");
  }));
};

const char kCancelled[] = "not joined 12000/6/600000", kLeft[] = "left 12000/6/600000";

const Ending kEndings[] = {
    {"Left", kNothing, kJoined >> kLeave, kLeft},
    {"LeftOverTls", kSecureSignalling, kJoined >> kLeave, kLeft},
    {"LobbyLeft", kNothing, kInLobby >> passes(seconds(3600)) >> kAdmitted >> kJoined >> kLeave, kLeft, kLobbyRoom},

    // ---- the service says no
    {"PasswordMissing", kNothing, kNothing, "not joined 10006/2/130400", kRoomWithPassword, true},
    {"LobbyPasswordMissing",
     [](Test& t) { t.service.meetings().with([](auto& state) { state.rooms[kLobbyRoom].password = "x"; }); }, kNothing,
     "not joined 10006/2/191400", kLobbyRoom, true},
    {"RoomFull", answer(kPrepare, status("312")), kNothing, "not joined 10006/2/131000 312"},
    {"RoomLocked", answer(kPrepare, status("307")), kNothing, "not joined 10006/2/131100 307"},
    {"LobbyFull", answer(kLobby, status("312")), kNothing, "not joined 10006/2/192000 312", kLobbyRoom},
    {"LobbyDenied", kNothing, [](Test& t) { t.decide("deny"); }, "not joined 40004/1/403", kLobbyRoom},
    {"JoinRefused", answer(kJoin, status("500")) >> kSilentSignalling, kMediaLeft >> kSignallingSpeaks,
     "not joined 20000/2/111300 500"},
    {"JoinFull", answer(kJoin, status("312")) >> kSilentSignalling, kMediaLeft >> kSignallingSpeaks,
     "not joined 20000/2/111500 312"},
    {"SignallingRefused", kRefusedSignalling, requested(kJoin) >> kTriesRunOut, "not joined 40001/1/312400"},

    // ---- the service makes no sense
    {"PrepareCutOff", answer(kPrepare, kCutOff), kNothing, "not joined 10006/2/130000"},
    {"PrepareNoJson", answer(kPrepare, kNoJson), kNothing, "not joined 10006/2/130100"},
    {"LobbyIncomplete", answer(kLobby, kIncomplete), kNothing, "not joined 10006/2/191200", kLobbyRoom},
    {"SignallingWithoutAddress", kNoSignallingAddress, kMediaLeft, "not joined 20001/1/310100"},
    {"LobbyWithoutAddress", kNoSignallingAddress, kNothing, "not joined 20001/1/314700", kLobbyRoom},
    {"ForeignAdmission", kNothing, kInLobby >> kAnotherIsAdmitted, "not joined 20001/3/316000", kLobbyRoom},

    // ---- the conferencing stack says no
    {"MediaRefused", kRefusedMedia, kNothing, "not joined 20000/2/1101800"},
    {"LobbyMediaRefused", kRefusedMedia, kAdmitted, "not joined 20000/2/1101900", kLobbyRoom},
    {"MediaFailed", [](Test& t) { t.conference.failNextConnect(VirezIzidiziraFailReason::NoResponse); }, kNothing,
     "not joined 20006/3/1100400"},

    // ---- nobody says anything
    {"PrepareSilent", silent(kPrepare), requested(kPrepare) >> passes(seconds(60)), "not joined 50000/4/410000 7"},
    {"MediaSilent", kSilentMedia, kMediaCalled >> passes(seconds(60)), "not joined 50000/4/410000 9"},
    {"JoinSilent", silent(kJoin), kJoined >> kLeave, kLeft},
    {"MeetingSilent", kSilentMeeting, kMeetingAsked >> passes(seconds(60)), "not joined 40004/1/311600"},
    {"LobbyRequestSilent", silent(kLobby), requested(kLobby) >> passes(seconds(30)), "not joined 50000/4/410000 3",
     kLobbyRoom},
    {"LobbySilent", kSilentSignalling, requested(kLobby) >> passes(seconds(30)) >> kSignallingSpeaks,
     "not joined 50000/4/410000", kLobbyRoom},
    {"LobbyMediaSilent", kSilentMedia, kAdmitted >> kMediaCalled >> passes(seconds(60)), "not joined 50000/4/410000 9",
     kLobbyRoom},

    // ---- the participant has enough of waiting
    {"PrepareCancelled", silent(kPrepare), requested(kPrepare) >> kLeave, kCancelled},
    {"MediaCancelled", kSilentMedia, kMediaCalled >> kLeave, kCancelled},
    {"SignallingCancelled", kSilentSignalling, requested(kJoin) >> kLeave >> kSignallingSpeaks, kCancelled},
    {"MeetingCancelled", kSilentMeeting, kMeetingAsked >> kLeave, kCancelled},
    {"LobbyRequestCancelled", silent(kLobby), requested(kLobby) >> kLeave, kCancelled, kLobbyRoom},
    {"LobbyCancelled", kNothing, kInLobby >> kLeave, kCancelled, kLobbyRoom},
    {"LobbyMediaCancelled", kSilentMedia, kAdmitted >> kMediaCalled >> kLeave, kCancelled, kLobbyRoom},

    // ---- the meeting ends
    {"MediaLost", kNothing, kJoined >> kMediaBreaks, "left 20006/3/1110200"},
    {"SignallingLost", kNothing, kJoined >> kRefusedSignalling >> kSignallingBreaks >> kTriesRunOut,
     "left 40001/1/312400"},
    {"SignallingBack", kNothing, kJoined >> kSignallingBreaks >> kJoinedAgain >> kLeave, kLeft},
    {"TimeIsUp", kNothing, kJoined >> kTimeIsUp, "left 40004/1/408"},
};

class EndingTest : public JoiningTest, public testing::WithParamInterface<Ending> {};

TEST_P(EndingTest, IsToldOnceAndTheNextJoinWorks) {
  const auto& ending = GetParam();
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  ending.prepare(*this);
  join(ending.room);
  ending.happen(*this);
  await(ending.outcome);
  EXPECT_EQ(client->isBusy(), ending.keepsSession);
  const bool isRequested = ending.outcome == std::string(kLeft) || ending.outcome == std::string(kCancelled);
  EXPECT_EQ(application->lastDescription().empty(), isRequested) << "only a failure has to be explained";

  // The fault is over. Replies and timers that it held back come late.
  endSilence();
  for (const auto* const action : {kPrepare, kJoin, kLobby}) service.script(action, {});
  service.meetings().with([&](loopback::State& state) { state.conferenceAddress = signalling.address(); });
  signalling.refuse(false);
  signalling.stall(false);
  signalling.ignore("");
  conference.setDurations(milliseconds(0), milliseconds(0));
  if (ending.keepsSession) client->leaveConferenceSync();

  join();
  await("joined");
  letPass(seconds(3600));
  client->stopLogic();
  EXPECT_FALSE(client->isBusy());
  EXPECT_EQ(conference.connections(), 0);
  EXPECT_THAT(application->all(), testing::ElementsAre("ready", "joined", testing::StartsWith(kLeft)));
}

INSTANTIATE_TEST_SUITE_P(Endings, EndingTest, testing::ValuesIn(kEndings),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_F(JoiningTest, BothEntrancesEndAtOnceWithoutTheLogic) {
  join();
  await("not joined 20000/2/1101800");
  join(kLobbyRoom);
  decide("allow");
  await("not joined 20000/2/1101900");
  EXPECT_TRUE(test::waitFor([&] { return !client->isBusy(); }));
}

TEST_F(JoiningTest, AWrongPasswordIsCorrectedFromInsideTheSink) {
  const auto password = [](const char* text) {
    return boost::make_shared<KtPassword_tag>(KtPassword_tag{text, 0, 0, {}});
  };
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  application->reactWith([&](const std::string& event) {
    if (!event.starts_with("not joined")) return;
    EXPECT_EQ(client->joinConference("Ada", password("sesame")), KT_SUCCESS);
  });
  join(kRoomWithPassword, password("barley"));
  await("joined");
  EXPECT_EQ(client->getConferencePassword()->password, "sesame");
  EXPECT_EQ(client->joinConference("Ada", {}), KT_BAD_STATE);
  EXPECT_FALSE(beginSession());

  letPass(seconds(60));  // neither try has a timer left
  client->stopLogic();
  EXPECT_THAT(application->all(),
              testing::ElementsAre("ready", "not joined 10006/2/130700 ", "joined", testing::StartsWith(kLeft)));
  EXPECT_TRUE(beginSession());
  EXPECT_EQ(client->getConferencePassword(), nullptr) << "it was the last meeting's";
}

TEST_F(JoiningTest, ACancelledJoinIsToldAtOnceAndItsMediaEndsBeforeTheNext) {
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  kSilentMedia(*this);
  conference.refuse("VirezIzidiziraCancelConnect");
  join();
  kMediaCalled(*this);
  EXPECT_TRUE(client->leaveConferenceAsync());
  EXPECT_TRUE(application->heard(kCancelled));

  conference.setDurations(milliseconds(0), milliseconds(0));
  join();
  ASSERT_TRUE(test::waitFor([&] { return !client->getConferenceId().empty(); }));
  letPass(seconds(1));
  EXPECT_EQ(conference.count(kConnect), 1) << "the stack is still busy with the first";
  conference.failConnection(VirezIzidiziraFailReason::NoResponse);
  await("joined");
}

TEST_F(JoiningTest, ASessionThatWasLeftDoesNotBecomeReady) {
  std::promise<void> left;
  service.script("action_StartConferenceSession", [until = left.get_future().share()](const auto&) {
    until.wait();
    return Answer{.body = R"({"result":"OK","detail":{"status":"200","description":""},"token":"t","displayName":""})"};
  });
  EXPECT_TRUE(beginSession());
  EXPECT_FALSE(client->leaveConferenceAsync());
  left.set_value();
  await("no session 10020/2/510000");
  EXPECT_FALSE(client->isBusy());
  EXPECT_EQ(client->joinConference("Ada", {}), KT_BAD_STATE);
}

TEST_F(JoiningTest, TheAnswerToAnEarlierSessionIsNotTakenForTheNext) {
  std::promise<void> asked, begun;
  service.script("action_StartConferenceSession", [&, until = begun.get_future().share()](const auto&) {
    asked.set_value();
    until.wait();
    return status("401");
  });
  EXPECT_TRUE(beginSession());
  asked.get_future().wait();
  service.script("action_StartConferenceSession", {});
  client->leaveConferenceAsync();
  EXPECT_TRUE(beginSession());
  begun.set_value();
  await("ready");
  EXPECT_THAT(application->all(), testing::ElementsAre("ready"));
}

TEST_F(JoiningTest, TheServiceLearnsOfFailuresAndOfTheRouter) {
  const char kNotice[] = "action_NoticeStatus";
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  const auto fail = [&](const char* code) {
    answer(kPrepare, status(code))(*this);
    join();
    await("not joined");
  };
  client->setOsName("Linux");
  client->setOsVersion("6");
  client->setAppVersion("1.0");
  fail("501");  // not switched on
  client->setNoticeStatusRequest(true);
  client->setOsVersion("");
  fail("502");
  client->setOsVersion("6");
  service.script(kPrepare, {});
  join(kRoomWithPassword);  // an everyday refusal isn't reported, nor is the leave
  await("not joined");
  client->leaveConferenceSync();
  fail("503");

  ASSERT_TRUE(test::waitFor([&] { return !clientActions(kNotice).empty(); }));
  ASSERT_EQ(clientActions(kNotice).size(), 1u);
  using testing::Pair;
  EXPECT_THAT(clientActions(kNotice).front().parameters,
              testing::IsSupersetOf({Pair("eventType", "onJoinConferenceFailed"), Pair("errorNumber", "130900"),
                                     Pair("additional", "503"), Pair("osType", "701")}));

  service.script(kPrepare, {});
  join();
  ASSERT_TRUE(test::waitFor([&] { return !clientActions("action_update_client_data").empty(); }));
  EXPECT_EQ(clientActions("action_update_client_data").front().parameters["darod_router_fqdn"], "router.simulated");

  // Only the cause of an ending is reported, not the disconnections that follow from it. A leave is no failure.
  await("joined");
  client->leaveConferenceSync();
  await(kLeft);
  join();
  await("joined");
  signalling.dismiss(self(), "486");
  await("left 40004/1/486");
  ASSERT_TRUE(test::waitFor([&] { return clientActions(kNotice).size() > 1; }));
  ovra5::http::drain(seconds(60));
  std::vector<std::string> numbers;
  for (auto& notice : clientActions(kNotice)) numbers.push_back(notice.parameters["errorNumber"]);
  EXPECT_THAT(numbers, testing::ElementsAre("130900", "486"));
}

TEST_F(JoiningTest, TheMeetingLearnsWhoComesAndHow) {
  struct Named : test::Application {
    void onJoinedConference(const KtJoinedConferenceInfo_tag& info) override {
      hear(std::string("joined as ") + info.selfParticipant->displayName);
    }
  };
  const std::string name = "Ada & Co=100%";
  const struct {
    const char *room, *role;
    bool asksForName, mutesMicrophone;
    const char *anonymous, *states;
  } cases[] = {
      {kOpenRoom, "User", true, true, "0", R"({"cameraMuted":"false","microphoneMuted":"true"})"},
      {kOpenRoom, "SuperVisor", false, false, "1", R"({"cameraMuted":"true","microphoneMuted":"true"})"},
      {kLobbyRoom, "User", false, false, "1", R"({"cameraMuted":"false","microphoneMuted":"false"})"},
      {kLobbyRoom, "SuperVisor", true, false, "0", R"({"cameraMuted":"true","microphoneMuted":"true"})"},
  };
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.role) + " in " + c.room);
    const auto sink = boost::make_shared<Named>();
    client->setClientEventSink(sink);
    client->muteMicrophone(c.mutesMicrophone);
    const auto invitation = service.invite(c.room);
    service.meetings().with([&](loopback::State& state) {
      state.visitors.back().role = c.role;
      state.rooms[c.room].asksForName = c.asksForName;
    });
    ASSERT_EQ(client->beginSession(service.meetingUrl().c_str(), invitation.c_str(), "1.0"), KT_SUCCESS);
    ASSERT_TRUE(sink->waitFor("ready"));
    ASSERT_EQ(client->joinConference(name.c_str(), {}), KT_SUCCESS);
    if (c.room == kLobbyRoom) {
      ASSERT_TRUE(sink->waitFor("in lobby"));
      decideNow("allow");
    }
    ASSERT_TRUE(sink->waitFor("joined"));
    EXPECT_THAT(sink->all(), testing::Contains("joined as " + name));

    auto requests = service.requests();
    std::erase_if(requests, [](const auto& request) { return request.action != kPrepare && request.action != kLobby; });
    EXPECT_EQ(requests.back().parameters["anonymous"], c.anonymous);
    auto messages = signalling.received();
    std::erase_if(messages, [](const auto& text) { return text.find(R"("JoinConference")") == text.npos; });
    EXPECT_THAT(messages.back(), testing::HasSubstr(c.states));
    client->leaveConferenceSync();
    ASSERT_TRUE(sink->waitFor("left"));
  }
}

// ---- with a moderator who is a client too

class ModeratorTest : public JoiningTest {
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
    ASSERT_EQ(host->beginSession(service.meetingUrl().c_str(), service.invite(kLobbyRoom).c_str(), "1.0"), KT_SUCCESS);
    ASSERT_TRUE(hostApplication->waitFor("ready"));
    ASSERT_EQ(host->joinConference("Hope", {}), KT_SUCCESS);
    ASSERT_TRUE(hostApplication->waitFor("joined"));
    setLobby(true);
    ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  }
  void TearDown() override { host->stopLogic(); }
  void setLobby(bool isOn) {
    service.meetings().with([=](loopback::State& state) { state.rooms[kLobbyRoom].hasLobby = isOn; });
  }
  void enter() {
    hostApplication->clear();
    join(kLobbyRoom);
    ASSERT_TRUE(hostApplication->waitFor("visitor Ada"));
    ASSERT_TRUE(host->acceptJoinConference({}, hostApplication->visitor));
    await("joined");
  }

  const boost::shared_ptr<Host> hostApplication = boost::make_shared<Host>();
  boost::shared_ptr<ovra5::KtClient> host = ovra5::createClient(clock);
};

TEST_F(ModeratorTest, AdmitsAndRemovesAndAdmitsAgain) {
  enter();
  EXPECT_EQ(client->getParticipantList()->size(), 1u);
  EXPECT_EQ(host->rejectParticipant(self().c_str()), 0);
  await("left 40004/1/410");
  EXPECT_FALSE(client->isBusy());

  enter();
  signalling.tell(self(), R"({"event":"AcceptJoinParticipantForCustomer","data":{"token":")" +
                              client->getSessionToken() + R"("}})");
  signalling.tell(self(), R"({"event":"ConferenceStatusUpdate","data":{"conferenceEndTime":"1","remainTime":"-300"}})");
  await("over time 5");
  letPass(seconds(60));
  EXPECT_EQ(conference.count(kConnect), 3) << "a second admission means nothing";

  // `leaveConferenceSync` returns only when the media is disconnected.
  conference.setDurations(milliseconds(0), milliseconds(200));
  client->leaveConferenceSync();
  EXPECT_EQ(conference.connections(), 1) << "the moderator's";
  await(kLeft);
}

}  // namespace
