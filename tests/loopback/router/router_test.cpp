// Endpoints and a router over real connections.
#include "loopback/router/router.h"

#include <unistd.h>

#include <fstream>
#include <future>
#include <random>

#include "base/zarnet/packetframer.h"
#include "base/zarnet/sockets.h"
#include "loopback/authority/authority.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/recordingreceiver.h"
#include "tests/kit/sockets.h"
#include "tests/kit/wait.h"
#include "tests/loopback/router/endpoint.h"
#include "zar/conferenceserver/tls/tlstransport.h"
#include "zar/scip/scipdialog.h"

using namespace std::chrono_literals;
using namespace std::string_literals;
using loopback::Admission;
using test::Endpoint;
using testing::ElementsAre;

#define AWAIT(...) ASSERT_TRUE(test::waitFor([&] { return __VA_ARGS__; }, 30s))

namespace {

ZarTransportAddress tcp(unsigned threads = 1) {
  return {ZarTcpTransportConstruct(ZarSocketEngineConstruct(threads)), "127.0.0.1", 0, nullptr};
}

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kIsSanitized = true;
#else
constexpr bool kIsSanitized = false;
#endif

std::uint64_t memoryInUse() {
  std::uint64_t all = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return resident * static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE));
}

ZarSourceDescription camera(std::uint32_t ssrc) {
  return {.id = std::to_string(ssrc),
          .name = "Camera",
          .type = ZAR_SOURCETYPE_InteractiveVideo,
          .streams = {{ssrc, ssrc + 1, 1}}};
}

struct Meeting : testing::Test {
  void start() {
    router.emplace(loopback::RouterSettings{
        .addresses = {tcp(2)}, .owner = owner, .identity = {{"make", "1"}}, .clock = routerClock, .silenceLimit = 10s});
  }

  void meet() {
    start();
    ann.sources = {camera(1)};
    bob.sources = {camera(3)};
    for (auto* endpoint : {&ann, &bob}) {
      endpoint->enter(router->uri());
      AWAIT(endpoint->count("roster"));
    }
    AWAIT(ann.view().roster.size() == 2);
  }

  void note(const std::string& text) {
    const std::lock_guard guard(lock);
    story += text + ';';
  }
  std::string told() {
    const std::lock_guard guard(lock);
    return story;
  }

  std::mutex lock;
  std::string story;
  std::atomic<std::uint32_t> offers{0};
  const std::shared_ptr<test::ManualClock> routerClock = std::make_shared<test::ManualClock>(),
                                           clock = std::make_shared<test::ManualClock>();
  loopback::RouterOwner owner;
  std::optional<loopback::Router> router;
  Endpoint ann{"ann", tcp(), clock}, bob{"bob", tcp(), clock};
};

}  // namespace

TEST_F(Meeting, TwoSeeEachOtherAndOneLeaves) {
  owner.admitMember = [](const ZarCmcpMemberInfo& member) {
    return Admission{.userId = "x:" + member.name, .clearance = ZarCsClearance::Owner};
  };
  meet();
  for (const auto* viewer : {&ann, &bob}) {
    const auto view = viewer->view();
    for (const auto* seen : {&ann, &bob}) {
      EXPECT_EQ(view.roster.at(seen->address),
                (ZarRosterEntry{seen->address, "", seen->name, seen->sources, seen == viewer}));
      const auto& participant = view.participants.at(seen->name);
      EXPECT_EQ(std::tie(participant.ParticipantUri, participant.UserId, participant.Clearance),
                std::tuple(seen->address, "x:" + seen->address, "Owner"));
    }
  }
  AWAIT(ann.view().selected == std::vector{bob.address});
  EXPECT_TRUE(ZarScipSessionHasRemoteIdentity(*ann.session, "make", "1"));

  ZarCmcpClientMemberShowSource(*ann.member(), "3", ZarShowRequest{.frameRate = 12});
  AWAIT(bob.count("show 3 at 12"));
  ZarCmcpClientMemberUpdateFlags(*bob.member(), {.hidden = true});
  AWAIT(ann.view().roster.at(bob.address).flags.hidden);

  EXPECT_TRUE(ZarCmcpClientMemberLeave(*ann.member()));
  AWAIT(ann.count("left cleanly"));
  EXPECT_TRUE(ZarScipSessionSendTerminate(*ann.session));
  AWAIT(ann.count("terminate completed") && bob.view().roster.size() == 1 && bob.view().participants.size() == 1 &&
        bob.count("hide 3"));
  EXPECT_THAT(ann.view().events, ElementsAre("accepted", "join 0", "roster", "left cleanly", "terminate completed"));
  EXPECT_THAT(router->members("room"), ElementsAre(bob.address));

  // As a room does it: without waiting in between.
  EXPECT_TRUE(ZarCmcpClientMemberLeave(*bob.member()));
  EXPECT_TRUE(ZarScipSessionSendTerminate(*bob.session));
  AWAIT(bob.count("terminate completed") && bob.count("left cleanly") + bob.count("left") == 1);
  AWAIT(router->countDialogs() + ZarServiceCountDialogs(*ann.service) + ZarServiceCountDialogs(*bob.service) == 0);
}

TEST_F(Meeting, ChatAndCameraControlArriveWithTheirTrueSender) {
  meet();
  Endpoint cy("cy", tcp());
  cy.enter(router->uri());
  AWAIT(cy.count("roster"));
  ZarCsConfClientTextMessageSend(*ann.client, bob.address, "psst");
  ZarCsConfClientCamera2DefaultControlNudge(*ann.client, bob.address,
                                            {"c<1>", {.pan = ZarCsConfMsgParserCameraPanType::Right}});
  ZarCmcpClientMemberSendGenericCommand(*ann.member(),
                                        {.protocol = "ConfMsg",
                                         .source = cy.address,
                                         .content = xml::write(ZarCsConfMsgConstructText(0, "forged", true))});
  ZarCsConfClientTextMessageSend(*ann.client, {}, "a<b & \"c\" \x07 ]]> \xff</cnt>");
  const std::string heard = ann.address + " says a<b & \"c\" \xEF\xBF\xBD ]]> \xEF\xBF\xBD</cnt>",
                    forged = ann.address + " says forged";
  AWAIT(bob.count(heard) && cy.count(heard));
  EXPECT_THAT(bob.view().events, ElementsAre("accepted", "join 0", "roster", ann.address + " whispers psst",
                                             ann.address + " nudges c<1> Right", forged, heard));
  EXPECT_THAT(cy.view().events, ElementsAre("accepted", "join 0", "roster", forged, heard));
  EXPECT_EQ(ann.count(heard), 0);
}

TEST_F(Meeting, ASourceIsHiddenOnlyWhenItsLastViewerHasGone) {
  meet();
  Endpoint cy("cy", tcp());
  cy.enter(router->uri());
  AWAIT(cy.count("roster"));
  for (const auto* viewer : {&ann, &cy})
    ZarCmcpClientMemberShowSource(*viewer->member(), "3", ZarShowRequest{.frameRate = 5});
  AWAIT(bob.count("show 3 at 5") == 2);
  ZarCmcpClientMemberHideSource(*ann.member(), "3");
  ZarCsConfClientTextMessageSend(*ann.client, {}, "done");
  AWAIT(bob.count(ann.address + " says done"));
  EXPECT_EQ(bob.count("hide 3"), 0);
  ZarCmcpClientMemberHideSource(*cy.member(), "3");
  AWAIT(bob.count("hide 3"));
}

TEST_F(Meeting, ASessionIsInOneConferenceAtATime) {
  meet();
  const auto second = ZarServiceCreateMember(*ann.service, *ann.session, "hall");
  ZarCmcpClientMemberJoin(*second, {.joinCompleted = [&](auto result) {
    note(result == ZarCmcpJoinResult::AlreadyInConference ? "already" : "other");
  }});
  AWAIT(!told().empty());
  EXPECT_EQ(told(), "already;");
}

TEST_F(Meeting, OnlyTheRouterChangesTheTables) {
  meet();
  auto recording = ZarCsConfDataMessageConstruct(0, ZarCsConfDataParserMessageTypes::Notify);
  recording.RecorderTable = {
      false, {{{ZarCsConfDataParserItemType::Add, "rec", "1", "", "", "", "", "Recording", "scip:rec"}}}};
  ZarCmcpClientMemberSendGenericCommand(*ann.member(), {.protocol = "ConfData", .content = xml::write(recording)});
  ZarCsConfClientCameraPublish(*bob.client, true, {.cameraId = "own"});
  auto forged = ZarCsConfDataMessageConstruct(0, ZarCsConfDataParserMessageTypes::Pub);
  forged.CameraTable = {false, {{{ZarCsConfDataParserItemType::Add, "bob", "old", "", "", "", "", "", bob.address}}}};
  ZarCmcpClientMemberSendGenericCommand(*ann.member(), {.protocol = "ConfData", .content = xml::write(forged)});
  ZarCsConfClientCameraPublish(*ann.client, true, {.cameraId = "new"});
  const auto cameras = [&] {
    std::string text;
    for (const auto& camera : ZarCsConfClientGetCameras(*bob.client))
      text += camera.AltId + '/' + camera.CameraId + ' ';
    return text;
  };
  AWAIT(cameras() == "ann/new bob/own ");
  EXPECT_FALSE(ZarCsConfClientGetRecordingState(*bob.client).recording);

  router->publish("room", recording);
  AWAIT(ZarCsConfClientGetRecordingState(*bob.client).recording);
  router->publish("room", {.RecorderTable = {{.Full = true}}});
  AWAIT(!ZarCsConfClientGetRecordingState(*bob.client).recording);

  router->remove(ann.address, ZarCmcpLeaveReason::ShuttingDown);
  AWAIT(ann.count("removed 4") && cameras() == "bob/own " && ZarServiceCountDialogs(*ann.service) == 1);
}

TEST_F(Meeting, CapabilitiesReachTheRouterWheneverTheyChange) {
  // Each offer is changed while the router is still thinking about the one before, and the second is rejected.
  owner.answer = [&](const std::string&, const ZarSessionCapabilities& offer) -> std::optional<ZarSessionCapabilities> {
    note(offer.sources->at(0).id);
    if (++offers < 3) ann.offer({camera(offers * 10)});
    return offers == 2 ? std::nullopt : std::optional(ZarSessionCapabilities{.bandwidth = 5});
  };
  start();
  ann.sources = {camera(1)};
  ann.enter(router->uri());
  AWAIT(ann.count("update accepted") && ann.count("roster") &&
        ann.view().roster.at(ann.address).sources == std::vector{camera(20)});
  EXPECT_EQ(told(), "1;10;20;");
  EXPECT_EQ(ann.count("update rejected"), 1);

  router->reinitiate(ann.address, {.bandwidth = 6});
  AWAIT(ann.count("offered") && told() == "1;10;20;1;");
  EXPECT_EQ(ZarScipSessionGetRemoteCapabilities(*ann.session)->bandwidth, 6u);
}

TEST_F(Meeting, AnOwnerRunsTheMedia) {
  owner = {.answer =
               [&](const std::string& address, const ZarSessionCapabilities& offer) {
                 router->setSources(address, {camera(100 + offer.sources->at(0).stream().ssrc)});
                 return ZarSessionCapabilities{.bandwidth = 5};
               },
           .joined = [&](auto, auto conference) { note("joined " + conference); },
           .left = [&](auto, auto conference) { note("left " + conference); },
           .sessionEnded = [&](auto address) { note("ended " + address); },
           .show = [&](auto, auto id, auto,
                       auto request) { note("show " + id), router->showSource(bob.address, "3", request); },
           .selectAudio = [&](auto, auto count) { note("audio " + std::to_string(count)); },
           .selectVideo =
               [&](auto address, auto) {
                 router->setSelection(address, {bob.address, ann.address});
               },
           .runsMedia = true};
  meet();
  EXPECT_EQ(ann.view().roster.at(bob.address).sources, std::vector{camera(103)});
  ZarCmcpClientMemberSelectAudio(*ann.member(), 2);
  ZarCmcpClientMemberSelectVideo(*ann.member(), {{0}}, false);
  ZarCmcpClientMemberShowSource(*ann.member(), "103", ZarShowRequest{.frameRate = 9});
  AWAIT(bob.count("show 3 at 9") && ann.view().selected == std::vector{bob.address, ann.address});
  router->terminate(bob.address);
  AWAIT(bob.count("removed 0") && ann.view().roster.size() == 1 && told().ends_with(bob.address + ';'));
  EXPECT_THAT(bob.view().events,
              ElementsAre("accepted", "join 0", "roster", "show 3 at 9", "terminated: Remote terminated", "removed 0"));
  EXPECT_EQ(told(), "joined room;joined room;audio 2;show 103;left room;ended " + bob.address + ';');
}

TEST_F(Meeting, RefusalsEndWithOneReport) {
  owner.admitSession = [](const std::string& address) {
    return address.starts_with("scip:busy") ? ZarScipResultCode::Busy : ZarScipResultCode::Ok;
  };
  owner.answer = [](const std::string& address, const auto& offer) {
    return address.starts_with("scip:odd") ? std::nullopt : std::optional(offer);
  };
  owner.admitMember = [](const ZarCmcpMemberInfo& member) {
    return member.conference == "full" ? Admission{ZarCmcpResult::ConferenceFull}
                                       : Admission{.verdict = Admission::Verdict::Reject};
  };
  start();
  const std::pair<std::string, std::vector<std::string>> cases[] = {{"busy", {"terminated: Remote is busy"}},
                                                                    {"odd", {"terminated: Remote terminated"}},
                                                                    {"full", {"accepted", "join 5"}},
                                                                    {"closed", {"accepted", "join 3"}}};
  for (const auto& [name, events] : cases) {
    SCOPED_TRACE(name);
    Endpoint endpoint(name, tcp());
    endpoint.enter(router->uri(), name);
    AWAIT(endpoint.view().events == events);
    ZarScipSessionSendTerminate(*endpoint.session);
    AWAIT(router->countDialogs() + ZarServiceCountDialogs(*endpoint.service) == 0);
  }
}

TEST_F(Meeting, ACutConnectionIsMadeAgainAndWhatWasMissedIsMadeUpFor) {
  meet();
  router->cutConnections();
  Endpoint cy("cy", tcp(), clock);
  cy.enter(router->uri());
  AWAIT(cy.count("roster"));
  // Any command opens a new connection, but one that is still written to the old connection is lost. So this repeats
  // until a command succeeds.
  for (auto* endpoint : {&ann, &bob}) {
    const auto reached = std::make_shared<std::atomic<bool>>(false);
    AWAIT(ZarScipSessionSendGenericCommand(*endpoint->session, "ping", "",
                                           [reached](bool ok) {
                                             if (ok) *reached = true;
                                           }),
          std::this_thread::sleep_for(20ms), reached->load());
  }
  ZarCsConfClientTextMessageSend(*ann.client, {}, "again");
  bob.offer({camera(5)});
  AWAIT(bob.count(ann.address + " says again") && ann.view().roster.at(bob.address).sources == std::vector{camera(5)});
  AWAIT(ann.view().roster.contains(cy.address) && ann.view().participants.size() == 3 &&
        ann.view().selected.size() == 2);
  EXPECT_THAT(ann.view().events, ElementsAre("accepted", "join 0", "roster", "roster"));
}

TEST_F(Meeting, ASessionThatEndsDuringALeaveCompletesItAtOnce) {
  meet();
  router->setSilent(true);
  EXPECT_TRUE(ZarCmcpClientMemberLeave(*ann.member()));
  AWAIT(router->members("room").size() == 1);
  router->setSilent(false);
  router->terminate(ann.address);
  AWAIT(ann.count("left"));  // without a time-out: the clock stands still
  EXPECT_THAT(ann.view().events, ElementsAre("accepted", "join 0", "roster", "terminated: Remote terminated", "left"));
  EXPECT_EQ(ZarServiceCountDialogs(*ann.service), 0u);
  EXPECT_FALSE(ZarServiceCreateMember(*ann.service, *ann.session, "room"));
  AWAIT(router->countDialogs() == 4);  // bob's session, member and subscriptions
}

TEST_F(Meeting, WhoeverVanishesIsReplacedOrExpires) {
  meet();
  ZarScipSessionStop(*bob.session);
  const auto ping = [](Endpoint& from) {
    const auto heard = std::make_shared<std::atomic<bool>>(false);
    ZarScipSessionSendGenericCommand(*from.session, "ping", "", [heard](bool delivered) { *heard = delivered; });
    AWAIT(heard->load());
  };
  {
    Endpoint again("bob", tcp());
    again.enter(router->uri());
    AWAIT(again.count("roster") && ann.view().roster.contains(bob.address) &&
          ann.view().roster.at(bob.address).sources.empty());
    AWAIT(router->countDialogs() == 8);
    ping(again);  // all its commands must be answered, or the router would notice at once that it has gone
  }
  // In small steps, so that no command of the router times out while its answer is on the way.
  int seconds = 0;
  for (; seconds < 25 && router->members("room").size() == 2; ++seconds) {
    routerClock->advance(1s);
    ping(ann);
  }
  EXPECT_GE(seconds, 10);
  EXPECT_THAT(router->members("room"), ElementsAre(ann.address));
  AWAIT(ann.view().roster.size() == 1 && router->countDialogs() == 4);
}

TEST(Router, ServesOverTcpAndTlsAtOnce) {
  loopback::Authority authority;
  const auto credentials = authority.issue();
  const auto secure = [](ZarCsTlsSettings settings) {
    return ZarTransportAddress{ZarCsTlsTransportConstruct(tcp().transport), "127.0.0.1", 0,
                               ZarCsTlsSettingsShare(std::move(settings))};
  };
  loopback::Router router({.addresses = {tcp(), secure({.certificateFile = credentials.certificateFile,
                                                        .privateKeyFile = credentials.keyFile})}});
  Endpoint ann("ann", secure({.authorityFile = authority.file()})), bob("bob", tcp()), wary("wary", secure({}));
  ann.enter(router.uri("TLS"));
  bob.enter(router.uri("TCP"));
  const bool underWay = wary.enter(router.uri("TLS"));
  AWAIT(ann.view().roster.size() == 2 && bob.view().roster.size() == 2 &&
        (!underWay || wary.count("terminated: No response")));

  auto taken = tcp();
  taken.port = ZarScipUriParse(router.uri())->port;
  EXPECT_THROW(loopback::Router({.addresses = {tcp(), taken}}), std::runtime_error);
}

TEST(Router, StrangersDontKeepEndpointsOut) {
  loopback::Authority authority;
  const auto credentials = authority.issue();
  const auto tls = [](ZarCsTlsSettings settings) {
    return ZarTransportAddress{ZarCsTlsTransportConstruct(tcp().transport), "127.0.0.1", 0,
                               ZarCsTlsSettingsShare(std::move(settings))};
  };
  loopback::Router router({.addresses = {tcp(), tls({.certificateFile = credentials.certificateFile,
                                                     .privateKeyFile = credentials.keyFile})}});
  std::string unfinished = ZarScipProtocol().makeEnvelope("scip:stranger", "scip:router").header;
  for (int i = 0; i < 200'000; ++i) unfinished += "<request/>";
  const auto frame = ZarFrameHeader(1 << 24);

  const std::uint64_t before = memoryInUse();
  std::vector<std::unique_ptr<test::Caller>> strangers;
  for (const char* transport : {"TCP", "TLS"}) {
    const auto port = ZarScipUriParse(router.uri(transport))->port;
    const auto own = tcp();
    for (int i = 0; i < 250; ++i) strangers.push_back(std::make_unique<test::Caller>(own.transport, "127.0.0.1", port));
    for (int i = 0; i < 10 && transport == "TCP"s; ++i) {
      const std::string_view parts[] = {{frame.data(), frame.size()}, unfinished};
      strangers[strangers.size() - 1 - i]->connection->send(parts);
    }
    // Waits for the result of each connect, which may come after the news that the router has closed the connection.
    for (const auto& each : strangers) ASSERT_NE(each->heard->awaitConnected(), -1);
    AWAIT(test::socketsAt(test::End::Server, port).size() <= 100);
    Endpoint ann("ann", transport == "TCP"s ? tcp() : tls({.authorityFile = authority.file()}));
    ann.enter(router.uri(transport));
    AWAIT(ann.count("roster"));
  }
  if (!kIsSanitized) {
    EXPECT_LT(memoryInUse(), before + (400u << 20));
  }
}

TEST(Service, CarriesConferenceControlInASession) {
  Endpoint ann("ann", tcp());
  const auto address = tcp();
  const auto server = ZarScipServiceConstruct("scip:server", std::make_shared<ovra5::TimerService>(),
                                              std::make_shared<ZarTransportManager>());
  const auto socket = ZarScipServiceAddListener(*server, {.host = "server"}, address);
  ZarServiceSetListener(*server, [](const std::shared_ptr<ZarScipSession>& session, bool) {
    ZarScipSessionSetLocalCapabilities(*session, {});
    ZarScipSessionSendAccept(*session);
    return ZarScipResultCode::Ok;
  });
  ZarServiceSetConferenceListeners(*server, {.create = [](auto&&, auto&&, ZarCmcpConferenceHandler& handler) {
    handler.modify = [](auto&&) { return ZarCmcpResult::Ok; };
    return ZarCmcpResult::Ok;
  }});
  ASSERT_TRUE(ZarServiceStart(*server));
  ann.enter(ZarScipUriFormat({"", "127.0.0.1", socket->localAddress().port, "TCP"}));
  AWAIT(ann.count("join 8"));  // refused: the service has no listener for joins

  std::atomic<int> good{0};
  const auto count = [&](ZarCmcpControlResult result, auto&&...) { good += result == ZarCmcpControlResult::Success; };
  const auto controller = ZarServiceCreateConferenceCreator(
      *ann.service, *ann.session, {.created = count, .modified = count, .destroyed = [&](auto) { ++good; }});
  ZarCmcpConferenceControllerCreate(*controller, {.name = "Hall"});
  AWAIT(good == 1);
  ZarCmcpConferenceControllerModify(*controller, "1", "Big hall");
  ZarCmcpConferenceControllerDestroy(*controller, "1");
  AWAIT(good == 3);
  EXPECT_EQ(ZarServiceCountDialogs(*ann.service) + ZarServiceCountDialogs(*server), 2u) << "the session's two ends";
}

TEST_F(Meeting, StopAndAbortWaitForACallbackOnAnotherThread) {
  start();
  for (const std::string at : {"accepted", "roster"}) {
    Endpoint endpoint(at, tcp());
    std::promise<void> entered;
    endpoint.onEvent = [&](const std::string& event) {
      if (event != at) return;
      entered.set_value();
      std::this_thread::sleep_for(50ms);
    };
    endpoint.enter(router->uri());
    ASSERT_EQ(entered.get_future().wait_for(30s), std::future_status::ready);
    at == "accepted" ? ZarScipSessionStop(*endpoint.session) : ZarCmcpClientMemberAbort(*endpoint.member());
    EXPECT_EQ(endpoint.count(at), 1);
  }
}

// Each round ends in another way and at another moment, from a callback or from outside, while others come and go.
TEST_F(Meeting, EndingAtRandomLeavesNothingBehind) {
  start();
  const auto visit = [&](unsigned seed) {
    std::mt19937 random(seed);
    const auto local = tcp();
    for (int round = 0; round < 40; ++round) {
      Endpoint endpoint("guest" + std::to_string(seed) + '-' + std::to_string(round), local);
      const auto end = [&endpoint, how = random() % 4] {
        const auto member = endpoint.member();
        if (member && how == 0) ZarCmcpClientMemberAbort(*member);
        if (member && how != 0) ZarCmcpClientMemberLeave(*member);
        how < 2 ? ZarScipSessionStop(*endpoint.session)
                : static_cast<void>(ZarScipSessionSendTerminate(*endpoint.session));
      };
      const std::string moment = std::array{"accepted", "join 0", "roster", "", "", ""}[random() % 6];
      endpoint.onEvent = [end, moment](const std::string& event) {
        if (event == moment) end();
      };
      endpoint.enter(router->uri());
      if (moment.empty()) {
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 4000));
        endpoint.offer({camera(1)});
        if (random() % 2) router->remove(endpoint.address);
        end();
      }
      AWAIT(ZarServiceCountDialogs(*endpoint.service) == 0);
      EXPECT_LE(endpoint.count("left") + endpoint.count("left cleanly") + endpoint.count("removed 0") +
                    endpoint.count("removed 2"),
                1);
    }
  };
  std::vector<std::thread> visitors;
  for (unsigned seed = 1; seed <= 3; ++seed) visitors.emplace_back(visit, seed);
  for (auto& visitor : visitors) visitor.join();
  AWAIT(routerClock->advance(60s), router->countDialogs() == 0);
  EXPECT_TRUE(router->members("room").empty());
}
