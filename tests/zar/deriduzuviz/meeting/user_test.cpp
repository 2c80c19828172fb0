// The XMPP road with its latency test, what is reported to the servers, and the way to the relay.
#include <zlib.h>

#include <fstream>

#include "base/bytes/base64.h"
#include "base/timer/timerservice.h"
#include "base/tls/trust.h"
#include "loopback/relay/relay.h"
#include "loopback/service.h"
#include "tests/kit/recordingreceiver.h"
#include "tests/zar/deriduzuviz/meeting/scriptedservice.h"
#include "tests/zar/deriduzuviz/meeting/stunserver.h"
#include "zar/deriduzuviz/meeting/connector_impl.h"
#include "zar/deriduzuviz/meeting/transport.h"
#include "zar/rtp/transport/mediatransport.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;

class UserTest : public ScriptedConnector {
 protected:
  UserTest() { ovra5::tls::trustAlso(web.authorityFile()); }
  ~UserTest() override { connector = nullptr; }

  void connectWithToken(const std::string& list, const std::string& scheme = "") {
    web.script("/static/poolreflectors.json", [list](const auto&) { return loopback::Answer{.body = list}; });
    if (!connector) construct();
    ASSERT_TRUE(
        VirezIzidiziraConnect(*connector, scheme + web.portalUrl().substr(8), kToken, "Ann", "lounge", events()));
  }

  const std::string kToken = ZarBase64Encode(ZarAsBytes(std::string_view("provision\0ann@acme\0", 19)));
  loopback::Service web;
};

TEST_F(UserTest, TheFasterReflectorGivesTheLocationAndTheRoomWaitsForItsService) {
  const StunServer fast("127.0.0.1", 0, [] {});
  const StunServer slow("127.0.0.2", fast.port(), [&] {
    waitFor([&] { return fast.answered >= 4; });
    std::this_thread::sleep_for(50ms);
    clock->stall(20ms);
  });
  setup.services.probePort = fast.port();
  const StackLog log;
  connectWithToken(R"({"pools":[{"location":{"lat":1,"lon":2},"reflectors":[{"fqdn":"127.0.0.2"}]},
                                {"location":{"lat":35.6895,"lon":-0.5},"reflectors":[{"fqdn":"127.0.0.1"}]}]})",
                   "wss://");
  ASSERT_TRUE(waitFor([&] { return slow.answered >= 4; }));
  EXPECT_THAT(log.text(), HasSubstr("Fastest response from: 127.0.0.1 "));
  EXPECT_EQ(script->requests.count("logIn"), 0);
  ASSERT_TRUE(waitFor([&] {
    clock->advance(10ms);
    return script->requests.count("logIn") == 1;
  }));
  settle();
  EXPECT_EQ(script->component.value().loc, (ZarGeoCoords{2141, -30}));
  EXPECT_EQ(script->credentials.name, "ann_acme@127.0.0.1");
  EXPECT_THAT(VirezIzidiziraGetStatsJson(*connector).value(), HasSubstr("127.0.0.2:" + std::to_string(fast.port())));

  EXPECT_THAT(told.lines(), testing::IsEmpty());
  script->roomServiceAppeared("muc.test");
  ASSERT_TRUE(told.gets("connected"));
  EXPECT_EQ(script->requests.count("join lounge_acme@muc.test"), 1);
}

TEST_F(UserTest, ABrokenListOnlyCostsTheLocation) {
  script->set("logIn", Reaction::Ignore);
  connectWithToken("{");
  ASSERT_TRUE(script->requests.gets("logIn"));
  script->roomServiceAppeared("muc.test");
  script->user()->logInCompleted(ZarLogInResult::Ok, {});
  ASSERT_TRUE(told.gets("connected"));
  EXPECT_FALSE(script->component);
  EXPECT_EQ(script->requests.count("createRoom lounge_acme"), 1);
}

TEST_F(UserTest, WhoHasAPlaceOrAPoolNeedsNoReflectorList) {
  for (const DarodUserSettings& settings :
       {DarodUserSettings{.location = {{1.5, -2}}}, DarodUserSettings{.pool = "east"}}) {
    connector = nullptr;
    construct();
    DarodEndpointSetUserSettings(*connector->core->endpoint, settings);
    const long before = script->requests.count("logIn");
    connectWithToken("{}");
    ASSERT_TRUE(script->requests.gets("logIn", before + 1));
  }
  EXPECT_THAT(web.requests(), testing::IsEmpty());
}

TEST_F(UserTest, EveryRoomThatWaitsForItsServiceIsAnswered) {
  construct();
  auto& core = *connector->core;
  VorizUzavEvents hears{[&](auto) { told.note("signed in"); }, [](auto) {}, [] {},
                        [&](ZarSearchStatus status, const auto& room, auto) {
                          told.note(room ? room->roomKey() : "failure " + std::to_string(int(status)));
                        }};
  std::shared_ptr<VorizUzav> user;
  const auto onWorker = [&](std::function<void()> task) {
    core.worker->post(std::move(task));
    settle();
  };
  onWorker([&] {
    user = VorizUzavStartLogin(
        {core.endpoint, core.worker, core.transport, core.analytics, core.services, core.calls, std::move(hears)},
        {.scheme = kVorizUzavXmppScheme,
         .host = "xmpp://127.0.0.1",
         .credentials = {.secret = kToken},
         .isTenantToken = true});
  });
  ASSERT_TRUE(told.gets("signed in"));
  onWorker([&] {
    for (const char* id : {"cave_acme", "", "cave", "den_acme@rooms.test"}) VorizUzavCreateRoomWithId(*user, id);
  });
  const std::string misc = "failure " + std::to_string(int(ZarSearchStatus::MiscLocalError));
  script->roomServiceAppeared("muc.test");
  settle();
  EXPECT_THAT(told.lines(), testing::ElementsAre("signed in", "cave_acme@muc.test", misc, misc, "den_acme@rooms.test"));
  onWorker([&] { VorizUzavStop(*std::exchange(user, nullptr)); });
}

TEST_F(UserTest, AServerWithoutRoomsEndsTheJoin) {
  connectWithToken("{");
  ASSERT_TRUE(script->requests.gets("logIn"));
  script->roomServiceAppeared("");
  EXPECT_EQ(told.await("failed"),
            "failed " + std::to_string(static_cast<int>(VirezIzidiziraFailReason::NoResponseFromResource)));
}

TEST_F(UserTest, TheTenantDecidesWhichCodecsAreOffered) {
  const auto offered = [&](ZarProperties tenant) {
    script->tenant = std::move(tenant);
    join();
    std::set<std::string> names;
    for (const auto& connection : script->offer.connections.value()) {
      for (const auto& stream : connection.streams) names.insert(ZarCodecGetShownName(*stream.codec));
    }
    VirezIzidiziraDisconnect(*connector);
    settle();
    return std::pair(names.contains("VP8"), names.contains("OPUS"));
  };
  EXPECT_EQ(offered({}), std::pair(false, true));
  EXPECT_EQ(offered({{"VP9", "enabled"}, {"SDK220", "disabled"}}), std::pair(true, false));
}

TEST_F(UserTest, TheApplicationsSettingsReachWhoeverIsSignedIn) {
  setup.accountEvents.onContactUpdated = [](const auto&) {};
  construct();
  DarodEndpointSetMode(*connector->core->endpoint, DarodEndpointMode::Background);
  join();
  EXPECT_TRUE(script->isInBackground);
  DarodEndpointSetMode(*connector->core->endpoint, DarodEndpointMode::Foreground);
  settle();
  EXPECT_FALSE(script->isInBackground);
  EXPECT_TRUE(script->namesByAddress);
  VirezIzidiziraSetAdvancedOptions(*connector, R"({"UseSignalingUriAsParticipantID":false})");
  settle();
  EXPECT_FALSE(script->namesByAddress);
  for (const char* pool : {"east", ""}) {
    DarodEndpointSetUserSettings(*connector->core->endpoint, {.pool = pool});
    settle();
    EXPECT_EQ(script->locationTag, pool);
  }
  EXPECT_EQ(script->settings.managerListener.address, "");
  VirezIzidiziraDisconnect(*connector);
  ASSERT_TRUE(told.gets(disconnected()));

  setup.services.byScheme[kVorizUzavPortalScheme] = setup.services.byScheme[kVorizUzavXmppScheme];
  construct();
  DarodEndpoint& endpoint = *connector->core->endpoint;
  DarodEndpointSetUserSettings(endpoint, {.turnServer = "turns:127.0.0.1", .location = {{1.5, -2}}, .pool = "east"});
  VirezIzidiziraSetAdvancedOptions(*connector, R"({"managerListenAddress":"127.0.0.1:0","managerListenCertificate":"c",
      "managerListenPrivateKey":"k","managerListenName":"manager.example"})");
  join();
  const auto& listener = script->settings.managerListener;
  EXPECT_EQ(std::tie(listener.address, listener.certificateFile, listener.privateKeyFile, listener.managerName),
            std::tuple("127.0.0.1:0", "c", "k", "manager.example"));
  EXPECT_EQ(script->component.value().loc, (ZarGeoCoords{90, -120}));
  EXPECT_EQ(script->component->poolName, "east");
  const auto lastWay = [&] {
    const auto connections = VorizUzavGetRoomUser(*connector->core->attempt->user)
                                 .createMediaConnections({.turn = {"turn:127.0.0.2", "turn:127.0.0.3"}});
    return connections.at(0).addresses.back().address.transport->plugInName();
  };
  EXPECT_EQ(lastWay(), "TURN/ZarCsTls/TCP");
  DarodEndpointSetUserSettings(endpoint, {});
  settle();
  EXPECT_FALSE(script->component->loc || script->component->poolName);
  EXPECT_EQ(lastWay(), "TURN/UDP");
}

TEST_F(UserTest, AMeetingHasTheProfileThatWasChosenBeforeTheSignIn) {
  construct();
  for (const auto& [profile, busy] : {std::pair("High", 99u), {"Low", 75}, {"LowAlt", 90}, {"Medium", 90}}) {
    VirezIzidiziraSetAdvancedOptions(*connector, std::string(R"({"cpuTradeOffProfile":")") + profile + "\"}");
    join();
    const auto mediaEndpoint = VorizUzavGetRoomUser(*connector->core->attempt->user).mediaEndpoint;
    EXPECT_EQ(ZarUserMediaEndpointGetMediaParameters(*mediaEndpoint).utilizationParams.cpuHigh, busy) << profile;
    VirezIzidiziraDisconnect(*connector);
    settle();
  }
}

TEST_F(UserTest, StatisticsGoToTheServerEveryTenSecondsCompressed) {
  setup.services.byScheme[kVorizUzavPortalScheme] = setup.services.byScheme[kVorizUzavXmppScheme];
  join();
  const std::string upload = "client_stats_compressed for conference";
  ASSERT_TRUE(script->requests.gets(upload));
  const ZarBytes packed = ZarBase64Decode(script->statistics).value();
  ZarBytes text(1 << 20);
  uLongf size = text.size();
  ASSERT_EQ(uncompress(text.data(), &size, packed.data(), packed.size()), Z_OK);
  EXPECT_THAT(std::string(ZarAsText(text).substr(0, size)),
              AllOf(HasSubstr(R"("conferenceId":"conference")"), testing::EndsWith(std::string("}\0", 2))));
  advance(10s);
  EXPECT_TRUE(script->requests.gets(upload, 2));
}

TEST_F(UserTest, UsageEventsReachTheCollectorEscaped) {
  setup.usageEventsAddress = web.portalUrl() + "/emp.html";
  construct();
  script->set("getReflector", Reaction::Fail);
  ASSERT_TRUE(VirezIzidiziraConnectToRoomAsGuest(*connector, "127.0.0.1/a&b", "Gus", "key", "", events()));
  ASSERT_TRUE(waitFor([&] { return web.requests().size() == 5; }));
  std::vector<std::string> paths;
  for (const auto& request : web.requests()) paths.push_back(request.path);
  EXPECT_THAT(paths, testing::UnorderedElementsAre(
                         HasSubstr("&ec=UserType&ea=UserTypeGuest&cid="), HasSubstr("&ec=Login&ea=LoginAttempt&"),
                         HasSubstr("&ec=Login&ea=LoginSuccess&"), HasSubstr("&ea=JoinConferenceAttempt&"),
                         AllOf(HasSubstr("?v=1&t=event&tid="),
                               HasSubstr("&ec=JoinConference&ea=JoinConferenceFailedConferenceLocked&"),
                               HasSubstr("&an=DeridUzuviz%20Binary&av=21.5.0.13&cd1=127.0.0.1%2Fa%26b&cd2=Guest&z="))));
}

TEST_F(UserTest, SingleEventsCanBeSwitchedOff) {
  using enum ZarAnalyticsEventAction;
  const auto analytics = ZarAnalyticsConstruct({.collectUrl = web.portalUrl() + "/emp.html"});
  ASSERT_TRUE(ZarAnalyticsStart(*analytics, {ZarAnalyticsServiceType::Google, "", "", "id"}));
  ZarAnalyticsSetEventEnabled(*analytics, LoginSuccess, false);
  EXPECT_EQ(ZarAnalyticsGetEventTable(*analytics).size(), 27u);
  EXPECT_FALSE(ZarAnalyticsSendAction(*analytics, LoginSuccess));
  EXPECT_TRUE(ZarAnalyticsSendAction(*analytics, LoginAttempt));
  ZarAnalyticsSetEventEnabled(*analytics, {}, false);
  EXPECT_FALSE(ZarAnalyticsSendAction(*analytics, LoginAttempt));
}

TEST_F(UserTest, TheOtherKindOfCollectorTakesDocumentsOnly) {
  using Type = ZarAnalyticsServiceType;
  setup.usageDocumentsAddress = web.portalUrl() + "/documents";
  DeridUzuvizSetExperimentalOptions(R"({"enableGoogleAnalytics":false})");  // concerns only the first kind
  construct();
  DeridUzuvizSetExperimentalOptions(R"({"enableGoogleAnalytics":true})");
  EXPECT_TRUE(ZarAnalyticsDeduzEduradodSendData(*connector->core->analytics, "{}"));
  ASSERT_TRUE(waitFor([&] { return !web.requests().empty(); }));
  EXPECT_EQ(web.requests().front().path, "/documents");
  const auto analytics = ZarAnalyticsConstruct({});
  const std::string url = web.portalUrl() + "/emp.html";
  EXPECT_FALSE(ZarAnalyticsStart(*analytics, {Type::DeduzEduradod, "", "", "id"}));
  ASSERT_TRUE(ZarAnalyticsStart(*analytics, {Type::DeduzEduradod, url, "", "id"}));
  EXPECT_FALSE(ZarAnalyticsStart(*analytics, {Type::DeduzEduradod, url + "?other", "", "id"}));
  EXPECT_FALSE(ZarAnalyticsSendAction(*analytics, ZarAnalyticsEventAction::LoginSuccess));
  ASSERT_TRUE(ZarAnalyticsDeduzEduradodSendData(*analytics, "{}"));
  ASSERT_TRUE(waitFor([&] { return web.requests().size() > 1; }));
  const auto request = web.requests().back();
  EXPECT_EQ(request.method + request.contentType + request.body, "POSTapplication/json{}");
  ZarAnalyticsStop(*analytics);
  EXPECT_FALSE(ZarAnalyticsDeduzEduradodSendData(*analytics, "{}"));
}

TEST(MediaAddresses, TheRelayIsBelievedOnTheAuthorityThatItsRouteNames) {
  loopback::Authority authority, others;
  const auto host = authority.issue();
  const loopback::Relay relay(
      ZarCsTlsSettings{.certificateFile = host.certificateFile, .privateKeyFile = host.keyFile});
  std::string text;
  std::getline(std::ifstream(authority.file()), text, '\0');
  const DarodTransport transport = DarodTransportConstruct(std::make_shared<ovra5::TimerService>());

  const struct {
    std::string file, text;
    bool believed;
  } cases[]{{authority.file(), "", true}, {"", text, true}, {others.file(), "", false}, {"", "", false}};
  for (const auto& [file, text, believed] : cases) {
    const ZarReflectorContext route{.relay = {{"127.0.0.1", relay.port(), true, true, {}, file, text}}};
    std::atomic<bool> gathered = false;
    const auto media =
        ZarMediaTransportConstruct({.clock = transport.clock}, {.gathered = [&](bool) { gathered = true; }});
    if (media->start(DarodTransportGetMediaAddresses(transport, {}, route, {}), {}) ==
        ZarMediaTransport::Result::Pending) {
      EXPECT_TRUE(waitFor([&] { return gathered.load(); }));
    }
    EXPECT_EQ(media->local().rtp.size(), believed) << file << text;
    media->stop();
  }
}

}  // namespace
}  // namespace test
