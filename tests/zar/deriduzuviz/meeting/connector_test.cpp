// Joining, leaving and reconnecting, against a scripted service on a stepped clock.
#include <random>

#include "base/bytes/base64.h"
#include "base/zarlog/log.h"
#include "platform/claim/claim.h"
#include "platform/synthetic/audio.h"
#include "tests/kit/recordingreceiver.h"
#include "tests/zar/client/kit/scriptedmembership.h"
#include "tests/zar/deriduzuviz/meeting/scriptedservice.h"
#include "zar/deriduzuviz/meeting/connector_impl.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using Fail = VirezIzidiziraFailReason;
using End = VirezIzidiziraDisconnectReason;

using ConnectorTest = ScriptedConnector;

TEST_F(ConnectorTest, JoinsStepByStepAndLeavesTheSameWayBack) {
  const StackLog log;
  const auto microphone = std::make_shared<ZarSyntheticMicrophone>();
  microphone->setVolume(10);
  setup.managers.microphones->list().add(microphone);
  setup.managers.microphones->list().setDefault(microphone);
  construct();
  VirezIzidiziraRegisterLocalMicrophoneEventListener(*connector, {});
  join();
  EXPECT_TRUE(waitFor([&] { return microphone->volume() == 50u; }));
  EXPECT_FALSE(connect());
  EXPECT_FALSE(VirezIzidiziraSetUDPTransport(*connector, false));
  ASSERT_TRUE(VirezIzidiziraDisconnect(*connector));
  EXPECT_FALSE(VirezIzidiziraDisconnect(*connector));
  ASSERT_TRUE(told.gets(disconnected()));
  settle();
  EXPECT_TRUE(waitFor([&] { return microphone->volume() == 10u; }));

  auto steps = script->requests.lines();
  std::erase_if(steps, [](const auto& line) { return line.starts_with("audio") || line.starts_with("client_stats"); });
  EXPECT_THAT(steps,
              testing::UnorderedElementsAre("logIn", "search ROOM_KEY owner*10", "getProperties", "join room of key",
                                            "getReflector", "startMedia", "stopMedia", "leave", "logOut", "stop"));
  EXPECT_THAT(std::vector(steps.end() - 3, steps.end()), ElementsAre("leave", "logOut", "stop"));
  EXPECT_THAT(told.lines(), ElementsAre("connected", disconnected()));
  connector = nullptr;
  EXPECT_THAT(log.text(), AllOf(HasSubstr("DarodEndpointOnUserAdded"), HasSubstr("DarodEndpointOnUserRemoved")));
}

struct BrokenStep {
  const char* step;
  Reaction reaction;
  Fail reason;
};

class BrokenStepTest : public ScriptedConnector, public testing::WithParamInterface<BrokenStep> {};

TEST_P(BrokenStepTest, EndsInOneFailureFromWhichTheNextJoinCanBeMade) {
  const auto [step, reaction, reason] = GetParam();
  script->set(step, reaction);
  ASSERT_TRUE(connect("first", [this] {
    script->set(GetParam().step, Reaction::Succeed);
    EXPECT_TRUE(connect("second"));
  }));
  if (reaction == Reaction::Ignore) {
    ASSERT_THAT(script->requests.await(step), testing::StartsWith(step));
    advance((step == std::string("logIn") ? 45s : 180s) - 1ms);
    EXPECT_THAT(told.lines(), testing::IsEmpty());
    advance(1ms);
  }
  ASSERT_TRUE(told.gets("connected"));
  settle();
  EXPECT_THAT(told.lines(), ElementsAre(failed(reason), "connected"));
  EXPECT_EQ(script->requests.count("join room of second"), 1);
  EXPECT_EQ(script->requests.count("logOut"), step == std::string("logIn") ? 0 : 1);
  EXPECT_EQ(script->requests.count("stop"), 1);
}

const BrokenStep kBrokenSteps[] = {
    {"logIn", Reaction::Refuse, Fail::ConnectionFailed},
    {"logIn", Reaction::Fail, Fail::ConnectionFailed},
    {"logIn", Reaction::Ignore, Fail::ConnectionTimeout},
    {"search", Reaction::Refuse, Fail::UnableToCreateResource},
    {"search", Reaction::Fail, Fail::NoResponseFromResource},
    {"search", Reaction::Ignore, Fail::NoResponseFromResource},
    {"getProperties", Reaction::Fail, Fail::MiscLocalError},
    {"getProperties", Reaction::Ignore, Fail::NoResponseFromResource},
    {"join", Reaction::Refuse, Fail::MiscLocalError},
    {"join", Reaction::Fail, Fail::Banned},
    {"join", Reaction::Ignore, Fail::NoResponseFromResource},
    {"getReflector", Reaction::Refuse, Fail::MediaNotEnabled},
    {"getReflector", Reaction::Fail, Fail::RoomLocked},
    {"getReflector", Reaction::Ignore, Fail::NoResponseFromResource},
    {"startMedia", Reaction::Fail, Fail::Rejected},
    {"startMedia", Reaction::Ignore, Fail::NoResponseFromResource},
};
INSTANTIATE_TEST_SUITE_P(, BrokenStepTest, testing::ValuesIn(kBrokenSteps));

TEST_F(ConnectorTest, AJoinThatNobodyAnswersCanBeCalledOff) {
  int round = 0;
  for (const auto* const step : {"logIn", "search", "join", "getReflector", "startMedia"}) {
    SCOPED_TRACE(step);
    script->set(step, Reaction::Ignore);
    ASSERT_TRUE(connect());
    ASSERT_THAT(script->requests.await(step), testing::StartsWith(step));
    settle();
    EXPECT_TRUE(VirezIzidiziraCancelConnect(*connector));
    ASSERT_TRUE(told.gets(failed(Fail::Terminated), ++round));
    EXPECT_FALSE(VirezIzidiziraCancelConnect(*connector));
    script->set(step, Reaction::Succeed);
  }
  join();
  EXPECT_FALSE(VirezIzidiziraCancelConnect(*connector));
}

TEST_F(ConnectorTest, WhatCanNeverWorkFailsWithoutAskingAnybody) {
  setup.services = VorizUzavDefaultServices();
  construct();
  const std::string token = ZarBase64Encode(ZarAsBytes(std::string_view("provision\0ann@acme\0", 19)));
  EXPECT_FALSE(VirezIzidiziraConnectToRoomWithKey(*connector, "host", "ann", "password", "key", "", {}));
  EXPECT_FALSE(VirezIzidiziraConnectToRoomWithTokenAndKey(*connector, "host", "ann", "!", "key", "", events()));
  const std::pair<std::function<bool()>, Fail> kCases[] = {
      {[&] { return VirezIzidiziraConnect(*connector, "127.0.0.1", "!", "Ann", "lounge", events()); },
       Fail::InvalidToken},
      {[&] { return VirezIzidiziraConnect(*connector, "127.0.0.1", token, std::string(257, 'a'), "lounge", events()); },
       Fail::InvalidDisplayNameLength},
      {[&] {
         return VirezIzidiziraConnect(*connector, "http://host", token, std::string(256, 'a'), "lounge", events());
       },
       Fail::ConnectionFailed},
      {[&] { return VirezIzidiziraConnectToRoomWithId(*connector, "127.0.0.1", "ann", "", "7", "", events()); },
       Fail::ConnectionFailed},
  };
  std::vector<std::string> expected;
  for (const auto& [call, reason] : kCases) {
    EXPECT_TRUE(call());
    expected.push_back(failed(reason));
    settle();
  }
  EXPECT_EQ(told.lines(), expected);
}

TEST_F(ConnectorTest, ASearchWithoutAnIdFindsNoRoom) {
  script->findsId = false;
  ASSERT_TRUE(connect());
  ASSERT_TRUE(told.gets(failed(Fail::MiscError)));
  EXPECT_EQ(script->requests.count("getProperties"), 0);
}

TEST_F(ConnectorTest, WithSilentServersTheWatchdogLeavesAndLateAnswersReachNobody) {
  for (long round = 1; const char* step : {"stopMedia", "leave", "logOut"}) {
    SCOPED_TRACE(step);
    join();
    const auto oldRoom = script->room();
    const auto oldUser = script->user();
    script->set(step, Reaction::Ignore);
    ASSERT_TRUE(VirezIzidiziraDisconnect(*connector));
    advance(9999ms);
    EXPECT_EQ(told.count(disconnected()), 2 * round - 2);
    advance(1ms);
    EXPECT_EQ(told.count(disconnected()), 2 * round - 1);

    script->set(step, Reaction::Succeed);
    join();
    const auto before = told.lines();
    oldRoom->mediaDisabled(ZarRoomMediaDisableReason::Booted);
    oldRoom->left(ZarRoomExitReason::Booted);
    oldUser->logOutCompleted(ZarLogOutReason::Terminated);
    settle();
    EXPECT_EQ(told.lines(), before);
    ASSERT_TRUE(VirezIzidiziraDisconnect(*connector));
    ASSERT_TRUE(told.gets(disconnected(), 2 * round++));
  }
}

TEST_F(ConnectorTest, AnEndThatComesUnaskedIsToldOnceWithItsReason) {
  const std::pair<std::function<void()>, End> kEnds[] = {
      {[&] { script->room()->mediaDisabled(ZarRoomMediaDisableReason::Booted); }, End::Terminated},
      {[&] { script->room()->mediaDisabled(ZarRoomMediaDisableReason::SignalingConnectionLost); }, End::ConnectionLost},
      {[&] { script->user()->logOutCompleted(ZarLogOutReason::NoResponse); }, End::NoResponse},
      {[&] { advance(31s); }, End::ConnectionLost},
  };
  std::vector<std::string> expected;
  for (const auto& [cause, reason] : kEnds) {
    join();
    cause();
    expected.insert(expected.end(), {"connected", disconnected(reason)});
    EXPECT_TRUE(waitFor([&] { return told.lines().size() >= expected.size(); }));
    settle();
    ASSERT_EQ(told.lines(), expected);
    EXPECT_EQ(script->requests.count("stop"), std::ssize(expected) / 2);
  }
}

TEST_F(ConnectorTest, AfterALossItSignsOutUnheardForTenSecondsAtMost) {
  Journal contacts;
  setup.accountEvents.onContactUpdated = [&](const DarodContact& one) { contacts.note(one.id); };
  join();
  script->user()->contactUpdated({.id = "bob"});
  script->set("logOut", Reaction::Ignore);
  script->room()->mediaDisabled(ZarRoomMediaDisableReason::MediaConnectionLost);
  ASSERT_TRUE(told.gets(disconnected(End::ConnectionLost)));
  script->user()->contactUpdated({.id = "zoe"});
  advance(9999ms);
  EXPECT_THAT(contacts.lines(), ElementsAre("bob"));
  EXPECT_EQ(script->requests.count("logOut"), 1);
  EXPECT_EQ(script->requests.count("stop"), 0);
  advance(1ms);
  EXPECT_EQ(script->requests.count("stop"), 1);
}

TEST_F(ConnectorTest, AMeetingOutlastsTheLimitsOfItsJoin) {
  join();
  ASSERT_TRUE(VirezIzidiziraSetAdvancedOptions(*connector, R"({"enableAutoReconnect":true})"));
  for (int turn = 0; turn < 20; ++turn) advance(10s);  // no packet comes, so the media is made again and again
  EXPECT_THAT(told.lines(), ElementsAre("connected"));
}

TEST_F(ConnectorTest, MediaIsProtectedAndTakesOnlyTheWaysThatAreAllowed) {
  const auto firstComponent = [&] {
    const std::lock_guard guard(script->lock);
    return script->offer.connections.value().at(0).components.at(0);
  };
  construct();
  ASSERT_TRUE(VirezIzidiziraSetTCPTransport(*connector, false));
  join();
  EXPECT_TRUE(firstComponent().encryption);
  EXPECT_THAT(firstComponent().addresses, Not(testing::IsEmpty()));
  VirezIzidiziraDisconnect(*connector);
  ASSERT_TRUE(told.gets(disconnected()));

  ASSERT_TRUE(VirezIzidiziraSetUDPTransport(*connector, false));
  ASSERT_TRUE(connect());
  ASSERT_TRUE(waitFor([&] { return told.lines().size() == 3; }));
  EXPECT_EQ(told.lines().back(), failed(Fail::MediaNotEnabled)) << "the route names no relay";

  // Another computer's server can't be reached from a loopback address.
  const auto interfaces = DarodEndpointGetMediaNetworkInterfaces_(false);
  if (interfaces.empty()) return;
  ASSERT_TRUE(VirezIzidiziraSetUDPTransport(*connector, true));
  ASSERT_TRUE(VirezIzidiziraConnectToRoomWithKey(*connector, "192.0.2.1", "ann", "password", "key", "", events()));
  ASSERT_TRUE(told.gets("connected", 2));
  EXPECT_EQ(firstComponent().addresses.at(0).host, interfaces.at(0).address);
}

TEST_F(ConnectorTest, NothingOfOneConnectIsLeftForTheNext) {
  construct();
  ASSERT_TRUE(VirezIzidiziraSetWebProxyTransportAddress(*connector, "proxy", 3128));
  ASSERT_TRUE(VirezIzidiziraSetWebProxyAddressCredentials(*connector, "proxy", "pat", "pat's password"));
  ASSERT_TRUE(VirezIzidiziraConnectToRoomWithKey(*connector, "127.0.0.1", "ann", "ann's password", "the key", "the PIN",
                                                 events()));
  ASSERT_TRUE(told.gets("connected"));
  const auto proxy = [&] {
    const auto& its = script->settings.webProxy;
    return std::tuple(its.host, its.port, its.user, its.password, script->settings.discoverWebProxy);
  };
  EXPECT_EQ(proxy(), std::tuple("proxy", 3128, "pat", "pat's password", false));
  EXPECT_EQ(script->credentials.secret, "ann's password");
  EXPECT_EQ(script->requests.count("join room of the key with the PIN"), 1);
  VirezIzidiziraDisconnect(*connector);
  ASSERT_TRUE(told.gets(disconnected()));

  ASSERT_TRUE(VirezIzidiziraSetWebProxyTransport(*connector, false));
  const std::string token = ZarBase64Encode(ZarAsBytes("the token"));
  const ovra5::platform::Claim taken(DarodEndpointGetId(*connector->core->endpoint));
  ASSERT_TRUE(VirezIzidiziraConnectToRoomWithTokenAndId(*connector, "127.0.0.1", "ann", token, "7", "", events()));
  ASSERT_TRUE(told.gets("connected", 2));
  EXPECT_EQ(proxy(), std::tuple("", 0, "", "", false));
  EXPECT_THAT(script->credentials.secret, HasSubstr(R"("authToken":"the token")"));
  EXPECT_THAT(script->credentials.secret, HasSubstr(R"("endpointId":")" + script->settings.endpoint + '"'));
  EXPECT_EQ(script->requests.count("join 7"), 1);

  connector = nullptr;
  const std::string log = readFile(setup.logFileName);
  EXPECT_THAT(log, HasSubstr("VirezIzidiziraConnected Successfully"));
  for (const std::string secret : {"'s password", "the PIN", "the token", token.c_str()})
    EXPECT_THAT(log, Not(HasSubstr(secret)));
}

TEST_F(ConnectorTest, WithoutAttemptsALossIsFinal) {
  Journal warnings;
  const auto consumer =
      ZarLogConsumerConstruct("warning@DeridUzuviz", [&](const auto& record) { warnings.note(record.message); });
  join();
  ASSERT_TRUE(VirezIzidiziraSetAdvancedOptions(*connector, R"({"enableAutoReconnect":true,"maxReconnectAttempts":0})"));
  script->room()->mediaDisabled(ZarRoomMediaDisableReason::SignalingConnectionLost);
  ASSERT_TRUE(told.gets(disconnected(End::ConnectionLost)));
  EXPECT_EQ(warnings.lines("Will not continue auto-reconnect, attempt 0, reason 2.").size(), 1u);
}

class ReconnectionTest : public ScriptedConnector {
 protected:
  void SetUp() override {
    join();
    ASSERT_TRUE(VirezIzidiziraSetAdvancedOptions(*connector, R"({"enableAutoReconnect":true})"));
    script->set("startMedia", Reaction::Fail);
    lose();
  }

  void lose() { script->room()->mediaDisabled(ZarRoomMediaDisableReason::SignalingConnectionLost); }

  void expectAttemptAfter(std::chrono::milliseconds wait) {
    settle();
    const long before = script->requests.count("startMedia"), routes = script->requests.count("getReflector");
    advance(wait - 1ms);
    EXPECT_EQ(script->requests.count("getReflector"), routes);
    advance(1ms);
    EXPECT_TRUE(script->requests.gets("startMedia", before + 1));
    settle();
  }

  const std::shared_ptr<Journal> warnings = std::make_shared<Journal>();
  const std::shared_ptr<ZarLogConsumer> consumer = ZarLogConsumerConstruct(
      "warning@DeridUzuviz", [diary = warnings](const auto& record) { diary->note(record.message); });
};

TEST_F(ReconnectionTest, WaitsLongerEachTimeAndThenGivesUp) {
  for (const auto wait : {5s, 10s, 20s}) {
    EXPECT_THAT(told.lines(), ElementsAre("connected"));
    expectAttemptAfter(wait);
  }
  EXPECT_THAT(told.lines(), ElementsAre("connected", disconnected(End::ConnectionLost)));
  EXPECT_EQ(warnings->lines("Will not continue auto-reconnect, attempt 3, reason 15.").size(), 1u);
}

TEST_F(ReconnectionTest, ASuccessIsSilentAndABootIsFinal) {
  expectAttemptAfter(5s);
  script->set("startMedia", Reaction::Succeed);
  expectAttemptAfter(10s);
  lose();
  settle();
  script->user()->connectionStatusChanged(ZarConnectionStatus::NoCommunication);
  settle();
  EXPECT_EQ(script->requests.count("startMedia"), 3);
  script->user()->connectionStatusChanged(ZarConnectionStatus::Connected);
  ASSERT_TRUE(script->requests.gets("startMedia", 4)) << "the portal is back, so it doesn't wait";
  settle();
  EXPECT_THAT(told.lines(), ElementsAre("connected"));

  script->room()->mediaDisabled(ZarRoomMediaDisableReason::Booted);
  EXPECT_TRUE(told.gets(disconnected(End::Terminated)));
  EXPECT_EQ(warnings->lines("Failed to start reconnect, media disable reason 3 ").size(), 1u);
}

TEST_F(ReconnectionTest, ARefusedEnablingIsTriedAgainByTheSameRouteWhileThatStands) {
  script->set("startMedia", Reaction::Refuse);
  expectAttemptAfter(5s);
  expectAttemptAfter(10s);
  EXPECT_EQ(script->requests.count("getReflector"), 2);
  ASSERT_TRUE(script->room());
  script->room()->mediaEnableFailed(ZarRoomMediaFailReason::NoResponse);
  script->set("startMedia", Reaction::Succeed);
  expectAttemptAfter(20s);
  EXPECT_EQ(script->requests.count("getReflector"), 3);
  EXPECT_THAT(told.lines(), ElementsAre("connected"));
}

TEST_F(ReconnectionTest, ItsOptionsHoldAtOnce) {
  settle();
  ASSERT_TRUE(VirezIzidiziraSetAdvancedOptions(*connector, R"({"maxReconnectAttempts":1})"));
  expectAttemptAfter(5s);
  EXPECT_THAT(told.lines(), ElementsAre("connected", disconnected(End::ConnectionLost)));
}

TEST_F(ReconnectionTest, ALockedRoomIsNotTriedAgain) {
  script->set("getReflector", Reaction::Fail);
  advance(5s);
  EXPECT_THAT(told.lines(), ElementsAre("connected", disconnected(End::ConnectionLost)));
}

TEST_F(ReconnectionTest, LeavingEndsIt) {
  settle();
  ASSERT_TRUE(VirezIzidiziraDisconnect(*connector));
  advance(1min);
  EXPECT_THAT(told.lines(), ElementsAre("connected", disconnected()));
  EXPECT_EQ(script->requests.count("getReflector"), 1);
  EXPECT_EQ(script->requests.count("leave"), 1);
}

TEST_F(ConnectorTest, OthersWhoInviteNeedntWaitAndContactsAreKept) {
  struct Other : ScriptedMembership {
    bool rejectInvitation() override { return wasRejected = true; }
    bool wasRejected = false;
  };
  join();
  EXPECT_TRUE(script->isInBackground) << "nobody is told of contacts, so they aren't polled";
  const auto user = script->user();
  const auto other = std::make_shared<Other>();
  user->invited(other, {.id = "bob"}, "Come over!");
  EXPECT_TRUE(other->wasRejected);

  for (const char* name : {"Bob", "Bobby"}) user->contactUpdated({.id = "bob", .name = name});
  for (const char* id : {"", "zoe", "eve"}) user->contactUpdated({.id = id});
  user->contactRemoved("eve");
  std::string contacts;
  for (const DarodContact& one : VorizUzavGetContacts(*connector->core->attempt->user))
    contacts += one.id + ' ' + one.name + ';';
  EXPECT_EQ(contacts, "bob Bobby;zoe ;");
}

TEST_F(ConnectorTest, TheAccountsNewsReachWhoeverListens) {
  struct Other : ScriptedMembership {
    std::string roomKey() const override { return "den"; }
    bool rejectInvitation() override { return !std::exchange(wasRejected, true); }
    bool wasRejected = false;
  };
  Journal heard;
  const auto noting = [&](const std::string& what) {
    return [&heard, what](const DarodContact& one) { heard.note(what + one.id); };
  };
  DarodRoomInvitation invitation;
  setup.accountEvents = {
      .onSelfUpdated = noting("self "),
      .onContactUpdated = noting("contact "),
      .onContactRemoved = [&](const auto& id) { heard.note("no contact " + id); },
      .onInvited =
          [&](const DarodRoomInvitation& one) {
            invitation = one;
            heard.note("to " + one.roomKey + " by " + one.inviter.id + ": " + one.message);
          },
      .onInvitationCancelled = [&](const auto& key, const auto& why) { heard.note("not to " + key + ": " + why); },
      .onAuthTypes =
          [&](DarodUserGetAuthTypesResult result, const std::vector<DarodAuthType>& types) {
            std::string line = "types " + std::to_string(static_cast<int>(result));
            for (const auto& one : types) line += ' ' + std::to_string(static_cast<int>(one.type));
            heard.note(line + ' ' + types.at(0).properties.at("LoginUrl"));
          },
      .onPasswordResetUrl = [&](const auto& url) { heard.note("reset at " + url); },
      .onWebProxyCredentialsRequest = [&](const auto& proxy) { heard.note("proxy " + proxy); },
  };
  script->set("logIn", Reaction::Ignore);
  ASSERT_TRUE(connect());
  ASSERT_TRUE(script->requests.gets("logIn"));
  const auto user = script->user();
  {
    const auto held = holdWorker();  // the contacts overtake the news that the user has signed in
    user->logInCompleted(ZarLogInResult::Ok, {});
    for (const char* id : {"ann", "bob", ""}) user->contactUpdated({.id = id});
  }
  ASSERT_TRUE(told.gets("connected"));
  user->contactRemoved("bob");
  const auto den = std::make_shared<Other>();
  user->invited(den, {.id = "bob"}, "Come over!");
  user->invitationCancelled(den, {}, "Too late");
  user->responseReceived({{"Response", "GetPasswordResetURL"}, {"Result.URL", "https://portal/reset"}});
  user->responseReceived({{"Response", "Other"}, {"Result.URL", "https://portal/other"}});
  ASSERT_TRUE(heard.gets("reset at https://portal/reset"));
  EXPECT_FALSE(den->wasRejected);
  EXPECT_TRUE(invitation.reject());
  EXPECT_TRUE(den->wasRejected);

  user->authTypesReceived(ZarAuthTypesResult::WebProxyAuthFailed,
                          {{ZarPortalLogInKind::Saml, {{"LoginUrl", "https://saml"}}},
                           {ZarPortalLogInKind::None, {}},
                           {ZarPortalLogInKind::RefreshToken, {}},
                           {ZarPortalLogInKind::ExtData, {}}});
  ASSERT_TRUE(told.gets(disconnected()));
  EXPECT_TRUE(script->requests.gets("stop"));
  user->contactUpdated({.id = "zoe"});
  settle();
  EXPECT_THAT(heard.lines(), ElementsAre("self ann", "contact bob", "no contact bob", "to den by bob: Come over!",
                                         "not to den: Too late", "reset at https://portal/reset",
                                         "types 7 7 0 3 1 https://saml", "proxy proxy.example"));

  ASSERT_TRUE(connect());
  ASSERT_TRUE(script->requests.gets("logIn", 2));
  script->user()->logInCompleted(ZarLogInResult::WebProxyAuthRequired, {});
  EXPECT_TRUE(heard.gets("proxy proxy.example", 2));
}

TEST_F(ConnectorTest, DroppedInItsOwnCallbackItTakesLeaveAndSaysNoMore) {
  construct();
  auto own = events();
  std::atomic<bool> mayDrop = false;
  own.onConnected = [&] {
    waitFor([&] { return mayDrop.load(); });
    connector = nullptr;
    told.note("dropped");
  };
  ASSERT_TRUE(VirezIzidiziraConnectToRoomAsGuest(*connector, "127.0.0.1", "Gus", "key", "", own));
  mayDrop = true;
  ASSERT_TRUE(told.gets("dropped"));
  EXPECT_THAT(script->requests.lines(), testing::IsSupersetOf({"stopMedia", "leave", "logOut", "stop"}));
  EXPECT_THAT(told.lines(), ElementsAre("dropped"));
}

TEST_F(ConnectorTest, DroppedAtAnyMomentItSignsOutAndSaysNoMore) {
  std::mt19937 random(5);
  for (long round = 1; round <= 40; ++round) {
    ASSERT_TRUE(connect());
    for (auto turn = random() % 12; turn > 0; --turn) {
      std::this_thread::sleep_for(std::chrono::microseconds(random() % 500));
      if (random() % 8 == 0) VirezIzidiziraDisconnect(*connector);
    }
    connector = nullptr;
    const auto before = told.lines();
    ASSERT_TRUE(script->requests.gets("stop", round));
    EXPECT_EQ(told.lines(), before);
  }
  EXPECT_GE(script->requests.count("logOut"), told.count("connected"));
}

TEST_F(ConnectorTest, EveryAcceptedConnectEndsOnceWhateverHappensBesideIt) {
  construct();
  std::atomic<int> accepted = 0, ended = 0;
  std::atomic<bool> goOn = true;
  std::function<void()> tryToConnect = [&] {
    accepted += goOn && connect("key", [&] {
                  if (ended++ % 2 == 0) tryToConnect();
                });
  };
  const auto storm = [&](unsigned seed) {
    std::mt19937 random(seed);
    constexpr const char* kSteps[] = {"logIn", "search", "join", "getReflector", "startMedia"};
    while (ended < 60) {
      const auto room = script->room();
      switch (random() % 8) {
        case 0:
          tryToConnect();
          break;
        case 1:
          VirezIzidiziraDisconnect(*connector);
          break;
        case 2:
          script->set(kSteps[random() % 5], random() % 6 == 0 ? Reaction::Fail : Reaction::Succeed);
          break;
        case 3:
          if (room && random() % 4 == 0) room->mediaDisabled(ZarRoomMediaDisableReason::MediaConnectionLost);
          break;
        case 4:
          if (room)
            room->participantsChanged({{.id = std::to_string(random() % 9)}}, {},
                                      {{.id = std::to_string(random() % 9)}});
          break;
        case 5:
          VirezIzidiziraRegisterParticipantEventListener(*connector, {});
          break;
        case 6:
          VirezIzidiziraGetStatsJson(*connector);
          break;
        default:
          if (seed == 1) clock->advance(1s);  // media that ends while its route is sought leaves the step unanswered
          std::this_thread::sleep_for(1ms);
      }
    }
  };
  { const std::jthread threads[] = {std::jthread(storm, 1), std::jthread(storm, 2), std::jthread(storm, 3)}; }
  goOn = false;
  EXPECT_TRUE(waitFor([&] {
    VirezIzidiziraDisconnect(*connector);
    advance(10s);
    return ended == accepted;
  }));
  connector = nullptr;
}

}  // namespace
}  // namespace test
