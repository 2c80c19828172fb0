// The rules of connector, user and room, without threads or sockets.
#include <gmock/gmock.h>

#include "base/bytes/base64.h"
#include "tests/kit/faketransport.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/recordingreceiver.h"
#include "zar/client/callbacks.h"
#include "zar/deriduzuviz/endpoint/endpoint.h"
#include "zar/deriduzuviz/meeting/connectstate.h"
#include "zar/deriduzuviz/meeting/latencytest.h"
#include "zar/deriduzuviz/meeting/lowbandwidth.h"
#include "zar/deriduzuviz/meeting/messages.h"
#include "zar/deriduzuviz/meeting/reconnect.h"
#include "zar/deriduzuviz/meeting/tokens.h"
#include "zar/deriduzuviz/meeting/transport.h"
#include "zar/deriduzuviz/meeting/videoslots.h"

namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(JoinTest, EveryEndWalksDownFromWhatIsHeld) {
  using enum DarodJoinAction;
  using Layer = DarodJoinLayer;
  using Reason = VirezIzidiziraDisconnectReason;
  using Ended = DarodJoinLayerEnded;
  constexpr auto kBanned = VirezIzidiziraFailReason::Banned;
  const struct {
    const char* name;
    int stepsTaken;
    std::vector<DarodJoinEvent> events;
    std::vector<DarodJoinAction> actions;
    std::optional<VirezIzidiziraFailReason> failure{};
    Reason reason = Reason::Disconnected;
  } kCases[] = {
      {"a clean leave",
       6,
       {DarodJoinDisconnect{}, Ended{Layer::Media}, Ended{Layer::Membership}, Ended{Layer::SignIn}},
       {BeginTeardown, DisableMedia, LeaveRoom, SignOut, Finish}},
      {"a second leave, and an answer twice",
       6,
       {DarodJoinDisconnect{}, DarodJoinDisconnect{}, Ended{Layer::Media}, Ended{Layer::Media}},
       {BeginTeardown, DisableMedia, LeaveRoom}},
      {"only a meeting can be left", 5, {DarodJoinDisconnect{}}, {}},
      {"booted: the first reason stays",
       6,
       {Ended{Layer::Media, Reason::Terminated}, Ended{Layer::Membership, Reason::MiscError}, Ended{Layer::SignIn}},
       {BeginTeardown, LeaveRoom, SignOut, Finish},
       {},
       Reason::Terminated},
      {"a lost connection waits for nobody",
       6,
       {Ended{Layer::Media, Reason::ConnectionLost}},
       {BeginTeardown, Finish},
       {},
       Reason::ConnectionLost},
      {"signed out by the server",
       6,
       {Ended{Layer::SignIn, Reason::NoResponse}},
       {BeginTeardown, Finish},
       {},
       Reason::NoResponse},
      {"silence",
       6,
       {DarodJoinDisconnect{}, DarodJoinWatchdog{}, Ended{Layer::Media}},
       {BeginTeardown, DisableMedia, Finish}},
      {"the sign-in fails", 1, {DarodJoinFailed{kBanned}}, {BeginTeardown, Finish}, kBanned},
      {"entering fails, and late progress counts for nothing",
       3,
       {DarodJoinFailed{kBanned}, DarodJoinProgress::Entered},
       {BeginTeardown, SignOut},
       kBanned},
      {"media fails",
       5,
       {DarodJoinFailed{kBanned}, DarodJoinProgress::MediaEnabled},
       {BeginTeardown, LeaveRoom},
       kBanned},
      {"a failure after a leave is none",
       6,
       {DarodJoinDisconnect{}, DarodJoinFailed{kBanned}},
       {BeginTeardown, DisableMedia, LeaveRoom}},
  };
  for (const auto& each : kCases) {
    SCOPED_TRACE(each.name);
    DarodJoin join;
    for (int step = 0; step < each.stepsTaken; ++step) join = DarodJoinStepOn(join, DarodJoinProgress(step))->next;
    std::vector<DarodJoinAction> actions;
    for (const auto& event : each.events) {
      const auto step = DarodJoinStepOn(join, event);
      if (!step) continue;
      join = step->next;
      actions.insert(actions.end(), step->actions.begin(), step->actions.end());
    }
    EXPECT_EQ(actions, each.actions);
    EXPECT_EQ(join.failure, each.failure);
    EXPECT_EQ(join.reason, each.reason);
    EXPECT_EQ(join.state == VirezIzidiziraState::Ready, !actions.empty() && actions.back() == Finish);
  }
}

TEST(ReconnectTest, ASuccessBeginsTheCountAnewAndAShortcutCostsNoAttempt) {
  using enum DarodReconnectEvent;
  DarodReconnect state;
  std::vector<std::string> story;
  for (const auto event : {TryNow, Lost, Lost, TryNow, TimerExpired, Lost, TimerExpired, RouteAcquired, MediaEnabled,
                           Lost, TimerExpired, Lost, TimerExpired, RouteAcquired, Lost}) {
    const auto step = DarodReconnectStepOn(state, event, {true, 2, 3s});
    story.push_back("-");
    if (!step) continue;
    state = step->next;
    constexpr const char* kNames[] = {"wait ", "route", "media", "done", "give up"};
    story.back() = kNames[static_cast<int>(step->actions.front())];
    if (step->actions.has(DarodReconnectAction::Wait)) story.back() += std::to_string(state.timeout.count());
  }
  EXPECT_THAT(story, ElementsAre("-", "wait 3", "-", "route", "-", "wait 6", "route", "media", "done", "wait 3",
                                 "route", "wait 6", "route", "media", "give up"));
}

TEST(LowBandwidthTest, ItTakesSixLowSamplesInARowAndRecoversAfterItsTime) {
  ovra5::Clock::Time now;
  auto monitor = DarodRoomLowBwMonitorStart({.enabled = true, .recoveryTime = 60});
  const auto secondsUntilLow = [&](std::uint32_t bandwidth, int atMost) {
    for (int second = 1; second <= atMost; ++second) {
      if (DarodRoomLowBwMonitorSample(monitor, bandwidth, now += 1s)) return second;
    }
    return 0;
  };
  EXPECT_EQ(secondsUntilLow(DarodRoomLowBwMonitor::kUnknown, 100), 0);
  // The average begins at 1,000,000 and is below 200,000 from the second sample on.
  EXPECT_EQ(secondsUntilLow(100'000, 35), 0);
  EXPECT_EQ(monitor.lowCount, 5u);
  EXPECT_EQ(secondsUntilLow(900'000, 1), 0);
  EXPECT_EQ(monitor.lowCount, 0u);

  EXPECT_FALSE(DarodRoomLowBwMonitorRemoteSources(monitor, 0, now));
  EXPECT_EQ(secondsUntilLow(1000, 100), 0) << "nothing to receive";
  EXPECT_FALSE(DarodRoomLowBwMonitorRemoteSources(monitor, 2, now));
  EXPECT_EQ(secondsUntilLow(1000, 100), 31);

  for (const auto& [without, restarts] : {std::pair(60s, false), std::pair(61s, true)}) {
    EXPECT_FALSE(DarodRoomLowBwMonitorRemoteSources(monitor, 0, now));
    EXPECT_EQ(DarodRoomLowBwMonitorRemoteSources(monitor, 1, now += without), restarts);
    EXPECT_EQ(monitor.running, restarts);
  }
}

TEST(SlotsTest, WhoLeavesLeavesAGap) {
  DarodRoomSlots<char> slots;
  slots.apply({{'A', 0}, {'B', 1}, {'C', 2}}, 3);
  slots.remove('B');
  EXPECT_THAT(slots.selected(), ElementsAre('A', 'C'));
  slots.apply({{'D', 1}}, 3);
  EXPECT_THAT(slots.selected(), ElementsAre('A', 'D', 'C'));
  slots.apply({{'A', 1}, {'C', 0}, {'D', std::nullopt}, {'E', 7}}, 2);
  EXPECT_THAT(slots.selected(), ElementsAre('C', 'A'));
}

TEST(ShowTest, ARequestCarriesWhatItsRouterUnderstands) {
  const ZarVideoSinkConfiguration wanted{.width = 640, .height = 360, .frameInterval = 33'333'333ns, .pixelRate = 7000};
  const ZarShowRequest::Size size{640, 360};
  EXPECT_EQ(DarodRoomShowRequestOf(wanted, true, false), (ZarShowRequest{.size = size, .frameRate = 30}));
  EXPECT_EQ(DarodRoomShowRequestOf(wanted, true, true), (ZarShowRequest{.size = size, .pixelRate = 7000}));
  EXPECT_EQ(DarodRoomShowRequestOf(wanted, false, false),
            (ZarShowRequest{.size = size, .frameRate = 30, .pixelRate = 7000}));
  EXPECT_EQ(DarodRoomShowRequestOf({.width = 640, .height = 360, .pixelRate = 1ull << 32}, false, false),
            ZarShowRequest{.size = size});

  constexpr std::uint64_t kPixels = 640 * 360;
  for (const bool pixelRateMode : {false, true})
    EXPECT_EQ(DarodRoomShowRequestOf(wanted, true, pixelRateMode, kPixels + 1),
              (ZarShowRequest{.size = size, .frameRate = 15}));
  EXPECT_EQ(DarodRoomShowRequestOf(wanted, true, false, kPixels).frameRate, 30);
}

TEST(ShowTest, TheThrottleSendsWhatMatters) {
  using Throttle = DarodRoomShowThrottle;
  const auto at = [](std::uint32_t height) { return ZarShowRequest{.size = {{1, height}}}; };
  const struct {
    std::uint32_t before, now;
    bool sent;
  } kHeights[] = {{720, 480, false}, {720, 433, false}, {720, 432, true},
                  {360, 503, false}, {360, 504, true},  {0, 1, true}};
  for (const auto& [before, now, sent] : kHeights) {
    Throttle throttle(Throttle::Kind::WindowSize);
    EXPECT_TRUE(throttle.admit(0, at(before)));
    EXPECT_EQ(throttle.admit(0, at(now)), sent) << before << ' ' << now;
    EXPECT_TRUE(throttle.takeWaiting().empty());
  }

  Throttle none(Throttle::Kind::None), timed(Throttle::Kind::Timed);
  for (const bool isFirst : {true, false}) {
    EXPECT_TRUE(none.admit(0, at(1)));
    for (const std::uint32_t height : {1, 2, 3}) EXPECT_EQ(timed.admit(0, at(height)), isFirst && height == 1);
  }
  EXPECT_THAT(timed.takeWaiting(), ElementsAre(testing::Pair(0u, at(3))));
  EXPECT_FALSE(timed.admit(0, at(4)));
  EXPECT_FALSE(timed.admit(0, std::nullopt));
  EXPECT_THAT(timed.takeWaiting(), ElementsAre(testing::Pair(0u, std::nullopt)));
  EXPECT_FALSE(timed.admit(0, at(4)));
  timed.forget(0);
  EXPECT_TRUE(timed.takeWaiting().empty());
  EXPECT_TRUE(timed.admit(0, at(4)));
}

TEST(TokenTest, TheTenantIsWhatFollowsTheLastAt) {
  const auto tokenOf = [](const std::string& fields) { return ZarBase64Encode(ZarAsBytes(fields)); };
  const std::string token = tokenOf(
      "provision\0ann@home@acme\0"
      "637\0"s);
  EXPECT_EQ(VirezIzidiziraTenantResourceId(token, "lounge"), "lounge_acme");
  EXPECT_EQ(VorizUzavTenantUserName(token, "host"), "ann@home_acme@host");
  for (const char* id : {"", "lounge_other@muc.host/", "lounge_other/"})
    EXPECT_EQ(VirezIzidiziraTenantResourceId(token, id), std::nullopt) << id;
  for (const std::string& bad :
       {""s, "!"s, tokenOf("provision\0ann\0"s), tokenOf("provision\0ann@acme"s), tokenOf("a@b")})
    EXPECT_EQ(VirezIzidiziraTenantResourceId(bad, "lounge"), std::nullopt) << bad;

  EXPECT_EQ(VirezIzidiziraSerializeAccessToken_("host:1", "a\"n", tokenOf("key"), "id").value(),
            R"({"username":"a\"n","reusable":true,"endpointId":"id","authToken":"key","portal":"https:\/\/host:1"})");
}

TEST(TenantTest, SwitchesKeepTheirDefaultsUnlessNamed) {
  const auto silent = DarodTenantCapabilitiesRead({{"result1", "ok"}, {"ip1", "::1"}, {"mediaAudio", "-1"}});
  EXPECT_TRUE(silent.isOpusAudioEnabled && silent.isSdk220Enabled && !silent.isVp9Enabled);
  EXPECT_THAT(silent.LoginAttemptInfo, IsEmpty());
  EXPECT_EQ(silent.mediaAudio, std::nullopt);

  const auto told = DarodTenantCapabilitiesRead({{"OpusAudio", "disabled"},
                                                 {"VP9", "enabled"},
                                                 {"Guest", "Enabled"},
                                                 {"mediaVideo", "34"},
                                                 {"maxRecvBandWidth", "900"},
                                                 {"result1", "ok"},
                                                 {"ip1", "::1"},
                                                 {"time1", "noon"},
                                                 {"EndpointBehavior\\.tray", "1"}});
  EXPECT_TRUE(!told.isOpusAudioEnabled && told.isVp9Enabled && !told.isGuestEnabled);
  EXPECT_EQ(told.mediaVideo, 34u);
  EXPECT_EQ(told.maxRecvBandWidth, 900u);
  EXPECT_THAT(told.LoginAttemptInfo, ElementsAre(DarodLoginAttemptInfo{"ok", "::1", "noon"}));
  EXPECT_THAT(told.endpointBehavior, ElementsAre(ZarNameValuePair{"tray", "1"}));
}

TEST(MessageTest, ApplicationMessagesAreReadOrDropped) {
  using Command = DarodRoomModerationCommand;
  using Outcome = DarodRoomModerationOutcome;
  using Result = DarodRoomModerationResult;
  using Action = DarodRoomModerationActionType;
  const std::pair<const char*, DarodRoomAppMessage> kCases[] = {
      {R"({"category":"moderation","body":{"entity":"microphone","action":"mute"}})",
       Command{DarodDeviceType::LocalMicrophone, true, true}},
      {R"({"category":"moderation","body":{"entity":"camera","action":"unmute","properties":"canUnmute"}})",
       Command{DarodDeviceType::LocalCamera, false, false}},
      {R"({"category":"result","body":{"participant":"User_7","action":"DisconnectOne","status":"unauthorized"}})",
       Outcome{"User_7", Result::Unauthorized, Action::DisconnectOne, "request"}},
      {R"({"category":"result","body":{"action":"Mute","status":"OK"}})",
       Outcome{"", Result::MiscRemoteError, Action::Invalid, "request"}},
      {R"({"category":"moderation","body":{"entity":"LectureMode","action":"raiseHand"}})", {}},
      {R"({"category":"moderation","body":{"entity":"camera","action":"burn"}})", {}},
      {R"({"category":"moderation","body":[]})", {}},
      {R"({"category":"result","body":{"action":"mute"}})", {}},
      {R"({"category":7,"body":{}})", {}},
      {"[", {}},
  };
  for (const auto& [text, meaning] : kCases)
    EXPECT_TRUE(DarodRoomReadAppMessage("room", "request", text) == meaning) << text;
}

TEST(MessageTest, SpecialChatPassesOnlyItsFilter) {
  const std::string hunter = "SpecialMessage::msgClass:MSGCLASS_HUNTER::messageBody:whiteboard messageBody:x";
  EXPECT_EQ(DarodRoomReadChat("messageBody:plain", {}), "messageBody:plain");
  EXPECT_EQ(DarodRoomReadChat(hunter, {}), "whiteboard messageBody:x");
  EXPECT_EQ(DarodRoomReadChat(hunter, {.receiveRawMessages = true}), hunter);
  EXPECT_FALSE(DarodRoomHoldsBackChat(hunter, {}));
  EXPECT_TRUE(DarodRoomHoldsBackChat(hunter, {.dropWhiteboardMessages = true}));
  EXPECT_TRUE(DarodRoomHoldsBackChat(hunter, {.messageClasses = {"OTHER"}}));
}

TEST(LatencyPlanTest, TwoNeighboursOfEveryPoolAndNeverTooMany) {
  const auto hostsOf = [](const std::string& list, std::uint32_t random) {
    std::vector<std::string> hosts;
    for (const auto& probe : DarodLatencyTestPlan(list, 443, random)) hosts.push_back(probe.host);
    return hosts;
  };
  const std::string pool = R"({"location":{"lat":"35.5","lon":-0.5},"reflectors":[{"fqdn":"a"},{"fqdn":"b"},
      {"fqdn":"c","addresses":[{"version":6,"ip":"::1"},{"version":4,"ip":"127.0.0.3"}]}]})";
  const std::string list = R"({"pools":[{"name":"empty"},)" + pool + "]}";
  EXPECT_THAT(hostsOf(list, 5), ElementsAre("127.0.0.3", "127.0.0.3", "::1", "::1", "a", "a"));
  EXPECT_EQ(DarodLatencyTestPlan(list, 443, 0).at(0).latitude, 35.5);
  EXPECT_EQ(DarodLatencyTestPlan(list, 443, 0).at(0).longitude, -0.5);

  std::string many = R"({"pools":[)" + pool;
  for (int i = 0; i < 50; ++i) many += ',' + pool;
  EXPECT_EQ(hostsOf(many + "]}", 1).size(), kDarodLatencyTestMaxProbes);
  for (const char* broken : {"", "{", "[]", R"({"pools":7})"}) EXPECT_THAT(hostsOf(broken, 0), IsEmpty());
}

TEST(MediaConnectionsTest, AddressesFollowTheOptionsAndTheRoute) {
  using Type = ZarNetworkInterfaceType;
  const DarodTransport transport = DarodTransportConstruct(nullptr);
  const ZarReflectorContext route{.relay = {{"127.0.0.1", 443}},
                                  .mediaPorts = {{6000, 6010}},
                                  .turn = {"turn:127.0.0.1?transport=tcp", "stun:127.0.0.1"}};
  const auto ways = [&](DarodTransportOptions options) {
    std::vector<std::string> names;
    for (const auto& local : DarodTransportGetMediaAddresses(
             transport, options, route,
             {{"t", Type::Tunneled, "127.0.0.4"}, {"w", Type::WiFi, "127.0.0.3"}, {"e", Type::Wired, "127.0.0.2"}})) {
      names.push_back(local.address.transport->name() + local.address.host);
      EXPECT_EQ(std::pair(local.firstPort, local.lastPort), (std::pair<std::uint16_t, std::uint16_t>(6000, 6010)));
      EXPECT_THAT(local.interfaces, ElementsAre("127.0.0.2", "127.0.0.3", "127.0.0.4"));
    }
    return names;
  };
  EXPECT_THAT(ways({}), ElementsAre("UDP127.0.0.2", "UDP127.0.0.3", "UDP127.0.0.4", "ReravEdazaUDP", "TURN"));
  EXPECT_THAT(ways({.udp = false, .tcp = false}), ElementsAre("ReravEdazaUDP"));
  const auto relayed = DarodTransportGetMediaAddresses(
      transport, {.tcp = false}, {.webProxy = {{"127.0.0.2", 3128}}, .relay = {{"127.0.0.1", 443}}}, {});
  EXPECT_EQ(relayed.at(0).address.transport->plugInName(), "ZarCsReravEdazaUdp/ZarCsWebProxy/TCP");

  const auto uri = DarodTurnUriParse("turns:relay.test:444?transport=tcp&ip=::1;usr=ann&pwd=a=b").value();
  EXPECT_EQ(std::tuple(uri.secure, uri.overTcp, uri.host, uri.port, uri.ip, uri.user, std::string(uri.password)),
            std::tuple(true, true, "relay.test", 444, "::1", "ann", "a=b"));
}

TEST(MediaConnectionsTest, ATurnServerIsReachedThroughTheApplicationsProxy) {
  for (const std::string proxy : {"127.0.0.7", ""}) {
    const auto tcp = std::make_shared<test::FakeTransport>();
    const auto addresses = DarodTransportGetMediaAddresses(
        {.clock = std::make_shared<test::ManualClock>(), .tcp = tcp}, {.webProxy = {.host = proxy, .port = 3128}},
        {.turn = {"turn:relay.test:444?transport=tcp&ip=127.0.0.8"}}, {});
    const ZarTransportAddress& local = addresses.at(0).address;
    const auto socket = local.transport->createSocket(local);
    socket->open([](int) {});
    EXPECT_EQ(ZarTransportAddressFormat(tcp->made().at(0)->remote), proxy.empty() ? "127.0.0.8:444" : "127.0.0.7:3128");
  }
}

TEST(MediaConnectionsTest, AProxyIsLookedForOnlyOnTheWayOfAStream) {
  for (const std::string server : {"turn:relay.test", "turn:relay.test?transport=tcp"}) {
    const test::StackLog log;
    DarodTransportGetMediaAddresses(DarodTransportConstruct(nullptr), {.discoverWebProxy = true}, {.turn = {server}},
                                    {});
    EXPECT_EQ(log.text().find("Web Proxy Discover") != std::string::npos, server.ends_with("tcp")) << log.text();
  }
}

TEST(MediaConnectionsTest, Vp9IsSentWhereverTheFarEndListsIt) {
  ZarMediaCallbacks callbacks;
  DarodEndpointRouteMediaCallbacks(nullptr, callbacks);
  const auto named = [](const char* name) {
    return std::make_shared<const ZarCodec>(ZarCodec{ZarMediaKind::Video, name, 90000});
  };
  EXPECT_EQ(callbacks.selectCodec(nullptr, {named("H264"), named("VP8"), named("preVP9")}), 2u);
  EXPECT_EQ(callbacks.selectCodec(nullptr, {named("H264"), named("VP8")}), 2u) << "none, so the first";
}

TEST(MediaConnectionsTest, OnlyCodecsWithAPlugInAreOffered) {
  auto codecs = DarodCodecPreferenceBuild(false, false);
  codecs.video.push_back({"AV9"});
  const auto connections = VorizUzavCreateRoomMediaConnections({}, codecs, {.mediaData = 10}, true);
  const auto namesOf = [&](int index) {
    std::set<std::string> names;
    for (const auto& stream : connections.at(index).description.streams)
      names.insert(ZarCodecGetShownName(*stream.codec));
    names.erase("ulpfec");
    return names;
  };
  EXPECT_THAT(namesOf(0), ElementsAre("H264", "H264-SVC"));
  const auto& first = *connections[0].description.streams.at(0).codec;
  EXPECT_EQ(first.name, "H264-SVC");
  EXPECT_THAT(first.parameters, ElementsAre(testing::Pair("profile", "83"), testing::Pair("level", "50")));
  EXPECT_THAT(namesOf(1), ElementsAre("PCMU", "SPEEX", "SPEEX RED"));
  EXPECT_EQ(namesOf(2), namesOf(0));
  EXPECT_TRUE(connections[1].description.optional);
  EXPECT_FALSE(connections[2].description.optional) << "its packets are marked differently";
  EXPECT_TRUE(connections[1].description.components.at(0).encryption);
}

}  // namespace
