#include "base/xml/xml.h"
#include "base/zarlog/log.h"
#include "loopback/forwardproxy.h"
#include "tests/kit/recordingreceiver.h"
#include "tests/zar/portal/session/fixture.h"
#include "zar/portal/requests.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using LastRing = ZarCsEmcpParserLastRingReasonType;

struct Join : PortalTest {
  void SetUp() override {
    portal.change([](auto& conduct) {
      conduct.routerAddress = "scip:127.0.0.1:17990;transport=TLS";
      conduct.minMediaPort = 40000;
      conduct.maxMediaPort = 40100;
    });
    signIn();
  }
  void resetByManager() {
    std::atomic<bool> isAnswered = false;
    portal.manager().command(kEndpoint, ZarCsEmcpParserResetCom{ZarCsEmcpParserResetReasonType::clear},
                             [&](const auto*) { isAnswered = true; });
    ASSERT_TRUE(eventually([&] { return isAnswered.load(); }));
    EXPECT_FALSE(waitFor([&] { return state() != State::InConference || joins() != 1; }, 300ms));
  }
  int joins() { return portal.manager().endpoint(kEndpoint)->joins; }
  /// How each ring has ended, as far as the manager has heard, once it has heard that much.
  std::vector<LastRing> rings(std::size_t announcements) {
    eventually([&] { return portal.announcements(kEndpoint).size() >= announcements; });
    std::vector<LastRing> all;
    for (const auto& one : portal.announcements(kEndpoint)) all.push_back(one.LastRing.value_or(LastRing::None));
    return all;
  }
};

TEST_F(Join, FindsTheRoomAndIsLedToItsRouterInEitherOrder) {
  ZarPortalSessionGetEntityByRoomKey(
      *session, "room-key", [&](Status, const auto& list) { heard->note("found " + list.entities.at(0).entityId); });
  ASSERT_EQ(heard->await("found"), "found " + room);

  portal.change([](auto& conduct) { conduct.holdsJoins = true; });
  ASSERT_EQ(startJoin(), Status::Ok);
  EXPECT_EQ(heard->await("joined"), "joined 200");
  EXPECT_EQ(state(), State::InConference);
  EXPECT_THAT(last("joinConference").body, Not(HasSubstr("PIN")));
  portal.sendJoin(kEndpoint);
  EXPECT_EQ(heard->await("router"), "router " + room);
  const auto& context = heard->reflector;
  EXPECT_EQ(context.conferenceId, "standup@" + portal.address());
  EXPECT_EQ(std::tuple(context.address, context.relay->port, context.relay->onTls), std::tuple("127.0.0.1", 443, true));
  EXPECT_EQ(context.relay->authorityFile, portal.authorityFile());
  EXPECT_EQ(std::pair(context.mediaPorts->low, context.mediaPorts->high), std::pair(40000u, 40100u));
  EXPECT_FALSE(context.webProxy);

  ZarPortalSessionStartSignalingConnection(*session);
  EXPECT_EQ(heard->await("signalling"), "signalling TLS");
  EXPECT_EQ(ZarScipUriFormat(heard->join.router), "scip:127.0.0.1:17990;transport=TLS");
  EXPECT_EQ(portal.seatAt(ZarScipUriFormat(heard->join.participant)).value().entityId, ann);
  EXPECT_EQ(std::tuple(heard->join.displayName, heard->join.isSecure, heard->join.isProxied),
            std::tuple("Ann", true, false));
  EXPECT_TRUE(ZarPortalSessionLeave(*session));
  EXPECT_TRUE(eventually([&] { return portal.seats(room).empty(); }));

  portal.change([](auto& conduct) { conduct.holdsJoins = false; });
  portal.changeRoom(room, [](auto& own) { own.conferenceNumber = 777; });
  hold("joinConference");
  ASSERT_EQ(startJoin(), Status::Ok);
  EXPECT_EQ(heard->await("router", 2), "router 777");
  EXPECT_EQ(state(), State::WaitJoinResponse);
  EXPECT_EQ(ZarPortalSessionGetConferenceEntity(*session).entityId, "777");
  release();
  EXPECT_EQ(heard->await("joined", 2), "joined 200");
  EXPECT_EQ(state(), State::InConference);
  EXPECT_EQ(portal.connections(), 1);
}

TEST_F(Join, ARefusalLeavesTheSessionReadyForTheNext) {
  const std::pair<ConferencePortal::Room, const char*> cases[] = {{{.pin = "1"}, "joined 1015"},
                                                                  {{.isLocked = true}, "joined 1016"},
                                                                  {{.isFull = true}, "joined 1041"},
                                                                  {{.isDisabled = true}, "joined 1034"}};
  for (std::size_t nth = 0; const auto& [rules, result] : cases) {
    ZarPortalSessionJoinAsync(*session, {.entityId = portal.addRoom(rules)}, "2", noting("joined"));
    EXPECT_EQ(heard->await("joined", ++nth), result);
    EXPECT_EQ(state(), State::Active);
  }
  enter();
}

TEST_F(Join, AnAnswerAfterTheLeaveDoesNotCount) {
  portal.change([](auto& conduct) { conduct.holdsJoins = true; });
  hold("joinConference");
  startJoin();
  ASSERT_TRUE(eventually([&] { return !portal.seats(room).empty(); }));
  startJoin();  // waits behind the first, and is given up before its turn
  ZarPortalSessionLeave(*session);
  release();
  heard->await("joined", 2);
  EXPECT_EQ(state(), State::Active);
  EXPECT_EQ(countOf("joinConference"), 1);

  portal.sendJoin(kEndpoint);
  EXPECT_TRUE(eventually([&] { return portal.seats(room).empty(); }));
  EXPECT_THAT(heard->lines("router"), IsEmpty());
  EXPECT_THAT(heard->lines("media"), IsEmpty());
}

TEST_F(Join, WhatTheManagerStillSendsOfAJoinThatTheNetworkHasEndedIsLeft) {
  portal.change([](auto& conduct) { conduct.holdsJoins = true; });
  hold("joinConference");
  startJoin();
  ASSERT_TRUE(eventually([&] { return !portal.seats(room).empty(); }));
  changeInterfaces({});
  ASSERT_EQ(heard->await("connectivity", 2), "connectivity 3");
  portal.sendJoin(kEndpoint);  // late, as if it had waited in the connection
  EXPECT_TRUE(eventually([&] { return portal.seats(room).empty(); }));
}

TEST_F(Join, AFailedPathIsRetriedOnceInEitherDirection) {
  const auto transports = ZarPortalSessionGetTransports(*session);
  for (const bool alwaysUsesRelay : {false, true}) {
    SCOPED_TRACE(alwaysUsesRelay);
    portal.change([&](auto& conduct) { conduct.alwaysUsesRelay = alwaysUsesRelay; });
    const std::string first = alwaysUsesRelay ? "signalling PROXY-SIG" : "signalling TLS",
                      second = alwaysUsesRelay ? "signalling TLS" : "signalling PROXY-SIG";
    const auto before = heard->lines("signalling").size();
    enter();
    ZarPortalSessionStartSignalingConnection(*session);
    EXPECT_EQ(heard->await("signalling", before + 1), first);
    EXPECT_TRUE(ZarPortalSessionTerminate(*session, true));
    EXPECT_EQ(heard->await("signalling", before + 2), second);
    EXPECT_EQ(transports->getTransport("PROXY-SIG") != nullptr, !alwaysUsesRelay);
    EXPECT_FALSE(ZarPortalSessionTerminate(*session, true));
    EXPECT_EQ(state(), State::Active);
    EXPECT_FALSE(transports->getTransport("PROXY-SIG"));

    heard->refusals = 2;
    enter();
    ZarPortalSessionStartSignalingConnection(*session);
    heard->await("media failed", 1 + alwaysUsesRelay);
    const auto all = heard->lines("signalling");
    EXPECT_THAT(Texts(all.begin() + before + 2, all.end()), ElementsAre(first, second));
    EXPECT_EQ(state(), State::Active);
  }
  EXPECT_EQ(heard->lines("media failed").size(), 2u);
}

TEST_F(Join, ARouterAddressThatIsNoneFailsTheJoin) {
  portal.change([](auto& conduct) { conduct.routerAddress = "sip:127.0.0.1"; });
  startJoin();
  EXPECT_EQ(heard->await("media"), "media failed");
  heard->await("joined");
  EXPECT_EQ(state(), State::Active);
}

TEST_F(Join, ModerationAndRemovalArrive) {
  enter();
  const auto seat = portal.seats(room).at(0).participantId;
  ZarPortalSessionPost(*session, ZarPortalUserProtocolMuteAudioRequest{room, seat});
  ZarPortalSessionPost(*session, ZarPortalUserProtocolMuteVideoLocalRequest{room, seat});
  ZarPortalSessionPost(*session, ZarPortalUserProtocolStartLectureModeRequest{room});
  ZarPortalSessionPost(*session, ZarPortalUserProtocolSetPresenterRequest{room, seat});
  ZarPortalSessionSetHandRaised(*session, true, {});
  ZarPortalSessionPost(*session, ZarPortalUserProtocolDismissAllRaisedHandRequest{room});
  ZarPortalSessionPost(*session, ZarPortalUserProtocolLeaveConferenceRequest{room, seat});
  heard->await("alert");
  const auto all = heard->lines();
  EXPECT_THAT(Texts(all.end() - 6, all.end()), ElementsAre("control 1 1", "control 3 2", "lecture 1 1",
                                                           "lecture 1 0 presented", "hand dismissed", "alert 100"));
  EXPECT_TRUE(eventually([&] { return state() == State::Active; }));
}

TEST_F(Join, ARingIsAccepted) {
  portal.ring(kEndpoint, "conf: Bob", room, "55");
  EXPECT_EQ(heard->await("ring"), "ring Bob " + room + " 55");
  EXPECT_EQ(ZarPortalSessionGetRingConference(*session), room);
  EXPECT_TRUE(ZarPortalSessionAcceptCall(*session));
  EXPECT_FALSE(clock->isSetTo(60s));
  EXPECT_EQ(startJoin(), Status::Ok);
  EXPECT_EQ(heard->await("router"), "router " + room);
  EXPECT_EQ(state(), State::InConference);
  EXPECT_EQ(countOf("joinConference"), 0);
  EXPECT_FALSE(ZarPortalSessionIsRinging(*session));
}

TEST_F(Join, ACallAfterAnAcceptedRingReachesItsCallee) {
  const auto bob = portal.addAccount({.name = "bob"});
  std::size_t nth = 0;
  for (const bool isRejected : {false, true}) {
    portal.ring(kEndpoint, "Conf: Bob", room, "55");
    heard->await("ring", ++nth);
    ASSERT_TRUE(ZarPortalSessionAcceptCall(*session));
    if (isRejected) ZarPortalSessionRejectCall(*session);
    EXPECT_EQ(state() == State::Active, isRejected);
    ASSERT_EQ(ZarPortalSessionMakeCall(*session, {.entityId = bob}, noting("called")), Status::Ok);
    EXPECT_THAT(heard->await("called", nth), HasSubstr("called "));
    EXPECT_EQ(countOf("directCall"), static_cast<long>(nth));
    EXPECT_FALSE(ZarPortalSessionIsRinging(*session));
  }
}

TEST_F(Join, ARingIsRejectedOrCancelledOrLeftToRingOut) {
  portal.ring(kEndpoint, "Call: 5550100", room);
  EXPECT_EQ(heard->await("ring"), "ring 5550100 0 0 direct");
  ZarPortalSessionRejectCall(*session);
  EXPECT_THAT(rings(2), ElementsAre(LastRing::Rejected, LastRing::None));

  portal.ring(kEndpoint, "Conf: Bob", room, "55");
  portal.manager().command(kEndpoint, ZarCsEmcpParserStopRingCom());
  heard->await("stopped ringing");
  EXPECT_FALSE(clock->isSetTo(60s));
  ASSERT_EQ(rings(4).size(), 4u);
  EXPECT_EQ(portal.announcements(kEndpoint)[2].LastAlert, ZarCsEmcpParserLastAlertReasonType::Canceled);

  portal.ring(kEndpoint, "Conf: Bob", room, "55");
  heard->await("ring", 3);
  for (int second = 0; second < 60; second += 5) {  // in steps that let the heartbeats be answered
    EXPECT_TRUE(ZarPortalSessionIsRinging(*session));
    const auto beats = portal.manager().endpoint(kEndpoint)->heartbeats;
    clock->advance(5s);
    waitFor([&] { return portal.manager().endpoint(kEndpoint)->heartbeats > beats; }, 50ms);
  }
  heard->await("expired ring");
  EXPECT_EQ(rings(6).at(4), LastRing::Rejected);
  EXPECT_FALSE(ZarPortalSessionAcceptCall(*session));
}

TEST_F(Join, ARingDuringAConferenceLeavesItsPlaceThere) {
  enter();
  const std::string conference = "standup@" + portal.address();
  const auto entered = rings(1).size();
  std::size_t nth = 0;
  for (const bool isCancelled : {true, false}) {
    portal.ring(kEndpoint, "Conf: Bob", portal.addRoom({.name = "retro"}), "55");
    heard->await("ring", ++nth);
    if (isCancelled) portal.manager().command(kEndpoint, ZarCsEmcpParserStopRingCom());
    if (!isCancelled) ZarPortalSessionRejectCall(*session);
    ASSERT_EQ(rings(entered + 2 * nth).size(), entered + 2 * nth);
  }
  const auto all = portal.announcements(kEndpoint);
  for (auto one = all.begin() + static_cast<std::ptrdiff_t>(entered); one != all.end(); ++one)
    EXPECT_EQ(one->ConferenceId, conference);
  EXPECT_EQ(portal.seats(room).size(), 1u);

  portal.manager().command(kEndpoint, ZarCsEmcpParserEndpointStatusCom(), [diary = heard](const auto* answer) {
    diary->note("asked " + (answer ? xml::write(*answer) : ""));
  });
  EXPECT_THAT(heard->await("asked"), HasSubstr(">" + conference + "<"));
}

TEST_F(Join, AResetDuringACallWaitsForItsEnd) {
  enter();
  resetByManager();
  ZarPortalSessionLeave(*session);
  EXPECT_EQ(heard->await("connectivity", 3), "connectivity 0");
  EXPECT_THAT(heard->lines("connectivity"), ElementsAre("connectivity 0", "connectivity 2", "connectivity 0"));
  EXPECT_EQ(joins(), 2);
  enter();
}

TEST_F(Join, AManagerThatIsSlowToBindAgainEndsNoCall) {
  using Bind = ConferencePortal::Conduct::Bind;
  int links = 1;
  for (const auto& [bind, last, bindsLate] : {std::tuple{Bind::Never, "Wait for BIND", true},
                                              {Bind::Never, "Wait for BIND", false},
                                              {Bind::Unacknowledged, "The challenge was answered", false}}) {
    enter();  // also at once after a call in which the bind came late
    portal.change([bind = bind](auto& conduct) { conduct.bind = bind; });
    const StackLog log;
    const auto logs = [&](auto text) { return eventually([&] { return log.text().find(text) != std::string::npos; }); };
    portal.manager().forgetEndpoints();  // as by a restart, after which it has everybody to bind
    clock->runOut(10s);
    ASSERT_TRUE(logs(last));
    clock->runOut(30s);
    ASSERT_TRUE(logs("epclient after call ends"));
    portal.change([](auto& conduct) { conduct.bind = Bind::Normal; });
    if (bindsLate) {
      portal.manager().forgetEndpoints();
      clock->runOut(10s);
      ASSERT_TRUE(logs("Endpoint is bound"));
    }
    EXPECT_TRUE(ZarPortalSessionLeave(*session));
    EXPECT_EQ(heard->await("connectivity 0", links += !bindsLate), "connectivity 0");
  }
  EXPECT_THAT(heard->lines("lost"), IsEmpty());
}

TEST_F(Join, AResetDuringACallThatTheNetworkEndsIsNotForgotten) {
  enter();
  resetByManager();
  changeInterfaces({});
  clock->runOut(28s);
  changeInterfaces({wired("192.0.2.1")});
  ASSERT_EQ(heard->await("connectivity", 3), "connectivity 0");
  EXPECT_EQ(joins(), 2);
}

TEST_F(Join, AResetDuringACallThatIsLeftWithoutANetworkWaitsForOne) {
  enter();
  resetByManager();
  changeInterfaces({});
  ASSERT_TRUE(eventually([&] { return clock->isSetTo(28s); }));
  EXPECT_TRUE(ZarPortalSessionLeave(*session));
  // No sign-in may begin without a network: an unreachable name server would end it within 16 s.
  EXPECT_FALSE(waitFor([&] { return joins() != 1; }, 300ms));
  changeInterfaces({wired("192.0.2.1")});
  ASSERT_EQ(heard->await("connectivity", 3), "connectivity 0");
  EXPECT_EQ(joins(), 2);
}

TEST(Sessions, AskARefusingProxyOnceMoreAndAreLostAtItsSecondRefusal) {
  loopback::ForwardProxy proxy;
  PortalTest t;
  t.settings.webProxy = {"127.0.0.1", proxy.port(), "u", "p"};
  t.signIn();
  t.answer("lockRoom", {.body = "ends the tunnel", .isCutOff = true});
  const auto forgetUs = [&] {
    proxy.setCredentials("u", "another");
    ZarPortalSessionPost(*t.session, ZarPortalUserProtocolLockRoomRequest{t.room});
  };
  auto relenting = ZarLogConsumerConstruct("warning", [&](const ZarLogRecord& record) {
    if (std::string_view(record.message).starts_with("Web proxy auth failed")) proxy.setCredentials("u", "p");
  });
  forgetUs();
  t.enter();
  EXPECT_EQ(t.state(), State::InConference);

  relenting = nullptr;
  forgetUs();
  ZarPortalSessionGetEntityDetails(*t.session, {.entityId = t.room}, false,
                                   [&](Status status, const auto&) { t.heard->note("asked " + numberOf(status)); });
  EXPECT_EQ(t.heard->await("asked"), "asked 1047");
  t.settle();
  EXPECT_EQ(t.state(), State::InConference);
  t.startJoin();
  EXPECT_EQ(t.heard->await("joined", 2), "joined 1047");
  EXPECT_EQ(t.heard->await("lost"), "lost 15");
}

TEST(Sessions, AreLostWithTheManagersReason) {
  using Reset = ZarCsEmcpParserResetReasonType;
  const std::pair<std::optional<Reset>, const char*> cases[] = {
      {{}, "lost 0"}, {Reset::reboot, "lost 8"}, {Reset::shutdown, "lost 9"}, {Reset::restart, "lost 10"}};
  for (const auto& [reset, lost] : cases) {
    PortalTest t;
    t.signIn();
    if (reset) t.portal.manager().command(kEndpoint, ZarCsEmcpParserResetCom{reset});
    if (!reset) t.portal.unbind(kEndpoint);
    EXPECT_EQ(t.heard->await("lost"), lost);
    EXPECT_EQ(t.state(), State::Idle);
    EXPECT_FALSE(ZarPortalSessionPost(*t.session, ZarPortalUserProtocolLockRoomRequest{t.room}));
    EXPECT_EQ(t.logIn(), "login 200");
  }
}

TEST_F(Join, AChangedAddressIsProbedAndALostOneAwaited) {
  changeInterfaces({wired("192.0.2.1")});
  EXPECT_EQ(heard->await("connectivity", 3), "connectivity 0");
  changeInterfaces({wired("192.0.2.1"), wired("169.254.1.1")});  // nothing that counts
  changeInterfaces({wired("192.0.2.1"), wired("2001:db8::1")});  // nor does one more
  changeInterfaces({});
  EXPECT_EQ(heard->await("connectivity", 4), "connectivity 3");
  EXPECT_FALSE(ZarPortalSessionPost(*session, ZarPortalUserProtocolLockRoomRequest{room}));
  changeInterfaces({wired("192.0.2.1")});
  EXPECT_EQ(heard->await("connectivity", 5), "connectivity 0");
  EXPECT_EQ(joins(), 1);

  // A probe that isn't answered makes the link anew.
  portal.manager().setConduct({.isSilent = true});
  changeInterfaces({wired("192.0.2.2")});
  ASSERT_TRUE(eventually([&] { return clock->isSetTo(8s); }));
  hold("getEntityByEntityId");
  clock->advance(8s);
  ASSERT_TRUE(eventually([&] { return countOf("getEntityByEntityId") == 1; }));
  portal.manager().setConduct({});
  release();
  EXPECT_EQ(heard->await("connectivity", 7), "connectivity 0");
  EXPECT_EQ(joins(), 2);
}

TEST_F(Join, LosingTheNetworkInAConferenceOrSleepingMakesTheLinkAnew) {
  enter();
  wakeAfter(10s);                          // a conference goes on after a short sleep,
  changeInterfaces({wired("192.0.2.1")});  // through a mere change,
  changeInterfaces({});                    // and through a short gap
  ASSERT_TRUE(eventually([&] { return clock->isSetTo(28s); }));
  EXPECT_EQ(state(), State::InConference);
  changeInterfaces({wired("192.0.2.2")});
  ASSERT_TRUE(eventually([&] { return !clock->isSetTo(28s); }));
  changeInterfaces({});
  clock->runOut(28s);
  EXPECT_EQ(heard->await("connectivity", 2), "connectivity 3");
  changeInterfaces({wired("192.0.2.1")});
  EXPECT_EQ(heard->await("connectivity", 3), "connectivity 0");
  EXPECT_EQ(joins(), 2);

  const StackLog log;
  wakeUp();
  EXPECT_EQ(heard->await("connectivity", 5), "connectivity 0");
  EXPECT_EQ(heard->lines("connectivity")[3], "connectivity 3");
  EXPECT_THAT(log.text(), HasSubstr("Recieved system SLEEP event (90 s)\n"));
  EXPECT_EQ(joins(), 3);
  enter();

  answer("getEntityByEntityId", {.status = 401});
  wakeUp();
  EXPECT_EQ(heard->await("lost"), "lost 14");
}

TEST_F(Join, WhoLeavesWhileTheNetworkIsAwayIsNotThereWhenItComesBack) {
  const std::pair<const char*, std::function<bool()>> ways[] = {
      {"leaves", [&] { return ZarPortalSessionLeave(*session); }},
      {"loses the router", [&] { return !ZarPortalSessionTerminate(*session, true); }},
  };
  for (std::size_t links = 1; const auto& [name, leave] : ways) {
    SCOPED_TRACE(name);
    enter();
    changeInterfaces({});
    ASSERT_TRUE(eventually([&] { return clock->isSetTo(28s); }));
    EXPECT_TRUE(leave());
    EXPECT_EQ(state(), State::Active);
    EXPECT_TRUE(eventually([&] { return portal.seats(room).empty(); }));
    changeInterfaces({wired("192.0.2.1")});
    ASSERT_EQ(heard->await("connectivity 0", ++links), "connectivity 0");
  }
  EXPECT_THAT(heard->lines("signalling"), IsEmpty()) << "no other path leads to the router either";
}

TEST_F(Join, AConferenceThatWasLostWithTheNetworkIsNotClaimedLater) {
  enter();
  changeInterfaces({});
  clock->runOut(28s);
  changeInterfaces({wired("192.0.2.1")});
  heard->await("connectivity 0", 2);
  changeInterfaces({wired("192.0.2.2")});
  ASSERT_EQ(heard->await("connectivity 0", 3), "connectivity 0");
  ASSERT_EQ(rings(3).size(), 3u);  // before the join, on the new link, and the probe
  EXPECT_FALSE(portal.announcements(kEndpoint).back().ConferenceId);
}

TEST_F(Join, TheEndOfAnOwnCallsRingingIsToldWithItsReason) {
  using enum ZarCsEmcpParserStopAlertReasonType;
  for (const auto reason : {NotAnswered, Busy, Rejected, System})
    portal.manager().command(kEndpoint, ZarCsEmcpParserStopAlertCom{reason});
  heard->await("alert", 4);
  EXPECT_THAT(heard->lines("alert"), ElementsAre("alert 101", "alert 103", "alert 102", "alert 106"));
}

TEST(Sessions, TellOnANewLinkOfAnEndThatTheOldOneCouldNot) {
  const auto loseNetwork = [](PortalTest& t) {
    t.changeInterfaces({});
    ASSERT_TRUE(eventually([&] { return t.clock->isSetTo(28s); }));
  };
  const std::pair<const char*, std::function<void(PortalTest&)>> ways[] = {
      {"left", [&](PortalTest& t) { loseNetwork(t), ZarPortalSessionLeave(*t.session); }},
      {"lost", [&](PortalTest& t) { loseNetwork(t), t.clock->advance(28s); }},
      {"slept", [](PortalTest& t) { t.wakeUp(); }},
  };
  for (const auto& [name, end] : ways) {
    SCOPED_TRACE(name);
    PortalTest t;
    t.signIn();
    t.enter();
    t.hold("getEntityByEntityId");
    // Its answer follows the one to the join, before which the manager doesn't count the endpoint as joined.
    t.portal.manager().command(kEndpoint, ZarCsEmcpParserEndpointStatusCom(),
                               [diary = t.heard](const auto*) { diary->note("status"); });
    ASSERT_EQ(t.heard->await("status"), "status");
    t.portal.manager().setConduct({.isSilent = true});
    end(t);
    t.changeInterfaces({wired("192.0.2.1")});
    ASSERT_TRUE(eventually([&] { return t.countOf("getEntityByEntityId") == 1; }));
    EXPECT_EQ(t.portal.seats(t.room).size(), 1u);
    t.portal.manager().setConduct({});
    t.release();
    ASSERT_EQ(t.heard->await("connectivity 0", 2), "connectivity 0");
    EXPECT_TRUE(eventually([&] { return t.portal.seats(t.room).empty(); }));
  }
}

TEST(Sessions, AreLostWhenTheManagersNameNoLongerResolves) {
  PortalTest t;
  t.settings.system.resolveHost = [diary = t.heard](const std::string& host) {
    return diary->note("resolve " + host), "unknown";
  };
  t.signIn();
  t.wakeUp();
  for (std::size_t tries = 0; const auto pause : {1s, 5s, 10s}) {
    EXPECT_EQ(t.heard->await("resolve", ++tries), "resolve 127.0.0.1");
    t.clock->runOut(pause);
  }
  EXPECT_EQ(t.heard->await("lost"), "lost 2");
  EXPECT_EQ(t.heard->lines("resolve").size(), 4u);
}

TEST(Sessions, AddressesThatComeWhileTheWatchBeginsCount) {
  PortalTest t;
  t.settings.portal = "portal.example";
  const auto present = std::make_shared<ZarPortalSystem::Interfaces>();
  t.settings.system.getInterfaces = [present] { return *present; };
  t.settings.system.watchInterfaces = [present](auto) { return *present = {wired("192.0.2.1")}, nullptr; };
  t.construct();
  EXPECT_TRUE(ZarPortalSessionHasValidInterfaces(*t.session));
}

TEST(Sessions, LoopbackCountsOnlyForAPortalOnThisMachineAndALossLeavesIdleAlone) {
  PortalTest t;
  t.settings.portal = "portal.example";
  t.construct();
  EXPECT_FALSE(ZarPortalSessionHasValidInterfaces(*t.session));
  t.changeInterfaces({wired("192.0.2.1")});
  EXPECT_TRUE(eventually([&] { return ZarPortalSessionHasValidInterfaces(*t.session); }));
  t.changeInterfaces({});
  EXPECT_TRUE(eventually([&] { return !ZarPortalSessionHasValidInterfaces(*t.session); }));
  EXPECT_EQ(t.state(), State::Idle);
}

}  // namespace
}  // namespace test
