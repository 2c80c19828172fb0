// Over real sockets: every way to a server, with all that travels on it.
#include "base/bytes/bytes.h"
#include "base/timer/timerservice.h"
#include "base/zarnet/sockets.h"
#include "loopback/authority/authority.h"
#include "loopback/endpointmanager/endpointmanager.h"
#include "loopback/forwardproxy.h"
#include "loopback/relay/relay.h"
#include "tests/kit/journal.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/recordingreceiver.h"
#include "zar/conferenceserver/epclient/epclient.h"
#include "zar/conferenceserver/reravedaza/tcptransport.h"
#include "zar/conferenceserver/reravedaza/udptransport.h"
#include "zar/conferenceserver/tls/tlstransport.h"
#include "zar/conferenceserver/webproxy/webproxytransport.h"
#include "zar/scip/scipsignalingstack.h"

using namespace std::chrono_literals;
using loopback::ForwardProxy;
using test::waitFor;

namespace {

// One way to a server, and the parameter of the tests below. Where `proxy` is empty no web proxy
// stands on the way; otherwise it names the scheme by which the proxy checks credentials.
struct Route {
  const char* name;
  std::optional<ForwardProxy::Scheme> proxy{};
  bool hasRelay = false;
  bool legsUseTls = false;
};

// RelayRoutes picks rows 3 and 5 by position, so a row put in before them shifts its choice, and
// one without a relay would leave it nothing to dereference.
const Route kRoutes[] = {
    {"Direct"},
    {"Proxy", ForwardProxy::Scheme::Basic},
    {"ProxyWithNtlmUnderTls", ForwardProxy::Scheme::Ntlm, false, true},
    {"Relay", {}, true},
    {"ProxyAndRelay", ForwardProxy::Scheme::Ntlm, true},
    {"ProxyAndRelayUnderTls", ForwardProxy::Scheme::Basic, true, true},
};

// Cuts the connections and waits until the stack has noticed, before which the clock must not be stepped. Only the log
// shows that, since a cut that is repaired is reported to nobody.
bool cutUntilLogged(auto& server, const char* line) {
  // Started before the cut, so that a line logged while the connections fall is in its text too.
  const test::StackLog log;
  server.cut();
  return waitFor([&] { return log.text().find(line) != std::string::npos; }, 30s);
}

// Callbacks that ignore what they are told, for a test to overwrite where it cares. They are
// filled in by position; the eighth has to return a status and so can't share the empty lambda.
ZarCsEpClientCallbacks heedless() {
  const auto nothing = [](auto&&...) {};
  return {nothing, nothing, nothing, nothing,
          nothing, nothing, nothing, [] { return ZarCsEmcpParserEndpointStatusType{}; },
          nothing, nothing};
}

// Sets up the servers that a route needs and describes them in `info`, which the tests hand to the
// stack. Members get their initial values before the constructor's body runs, so it can already
// use `authority`, `host` and `serving`.
struct Routes : testing::TestWithParam<Route> {
  Routes() {
    const Route& route = GetParam();
    const ZarCsProxyServer leg{.host = "127.0.0.1", .useTls = route.legsUseTls, .authorityFile = authority.file()};
    if (route.proxy) {
      route.legsUseTls ? proxy.emplace(host.certificateFile, host.keyFile) : proxy.emplace();
      proxy->setCredentials("office\\user", "secret", *route.proxy);
      info.webProxy = leg;
      info.webProxy->port = proxy->port();
      info.webProxy->authInfo = "office\\user:secret";
    }
    if (route.hasRelay) {
      relay.emplace(route.legsUseTls ? std::optional(serving) : std::nullopt);
      info.reravEdaza = leg;
      // Behind a proxy the client asks for the relay at port 443, and the proxy's mapping leads
      // that to the port the relay really has. With the relay on 40123, say, a direct route dials
      // 40123, while a proxied one names 443 to the proxy.
      info.reravEdaza->port = proxy ? 443 : relay->port();
      if (proxy) proxy->mapPort(443, relay->port());
    }
  }

  // Compares running totals, so a reconnect raises the expected number from 1 to 2. A hop that the
  // route lacks compares `times` with itself and passes.
  void expectUsed(int times) {
    EXPECT_EQ(proxy ? proxy->forwarded() : times, times);
    EXPECT_EQ(relay ? relay->counts().tunnels : times, times);
  }

  test::Journal journal;
  loopback::Authority authority;
  const loopback::Credentials host = authority.issue();
  const ZarCsTlsSettings serving{
      .authorityFile = authority.file(), .certificateFile = host.certificateFile, .privateKeyFile = host.keyFile};
  const ZarCsTlsSettings trusting{.authorityFile = authority.file()};
  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const std::shared_ptr<ZarTransport> tcp = ZarTcpTransportConstruct(ZarSocketEngineConstruct(2));
  std::optional<ForwardProxy> proxy;
  std::optional<loopback::Relay> relay;
  ZarCsProxyInfo info;
};
struct RelayRoutes : Routes {
  // The proxy transport is given the web proxy alone, since the UDP transport gets the relay as
  // its own argument. With the whole of `info`, the way to the relay would itself lead through the
  // relay.
  std::shared_ptr<ZarTransport> relayedUdp(std::shared_ptr<ovra5::Clock> time) {
    return ZarCsReravEdazaUdpTransportConstruct(ZarCsProxyTransportConstruct(tcp, {.webProxy = info.webProxy}),
                                                *info.reravEdaza, {}, time);
  }
};

const auto kNamed = [](const auto& given) { return given.param.name; };
INSTANTIATE_TEST_SUITE_P(, Routes, testing::ValuesIn(kRoutes), kNamed);
INSTANTIATE_TEST_SUITE_P(, RelayRoutes, testing::Values(kRoutes[3], kRoutes[5]), kNamed);

}  // namespace

TEST_P(Routes, AnEndpointLivesItsLife) {
  using Message = ZarCsEmcpParserMessage;
  loopback::EndpointManager manager(
      {.tls = serving,
       .events = {.running = [&](auto& id) { journal.note("running " + id); },
                  .changed = [&](auto&, auto& status) { journal.note("in " + *status.ConferenceId); },
                  .appEvent = [&](auto&, auto& event) { journal.note("event " + event); },
                  .exited = [&](auto& id) { journal.note("exited " + id); }}});
  // Declared ahead of the callbacks, which capture it by reference and dereference it when a
  // command comes. It is set before the client is started, thus before a command can arrive.
  std::shared_ptr<ZarCsEpClient> client;
  auto callbacks = heedless();
  callbacks.startUpdates = [&] { journal.note("updates"); };
  callbacks.joinConf = [&](auto& command, auto& join) {
    ZarCsEpClientJoinConfResponse(*client, command, join.ConferenceId == "room");
  };
  callbacks.appMsg = [&](auto& command, auto& text) {
    ZarCsEpClientAppMsgResponse(*client, command, true, text + " too");
  };
  callbacks.statusChanged = [&](auto status, auto) { journal.note(ZarCsEpClientStatusToString(status)); };
  client = ZarCsEpClientConstruct({.epId = "ep", .network = {clock, tcp, info}}, callbacks);
  ZarCsEpClientChangeVmAddressSecure(*client, "manager", manager.address(), trusting);
  ZarCsEpClientStart(*client);
  ASSERT_TRUE(journal.getsExactly("updates") && journal.getsExactly("running ep"));
  EXPECT_EQ(ZarCsEpClientGetParticipantId(*client), manager.endpoint("ep")->participantId);
  EXPECT_THAT(*manager.endpoint("ep")->join.LocalAddress, testing::StartsWith("127.0.0.1:"));
  expectUsed(1);

  // Makes a handler that notes `entry` if the answer equals `wanted` in full. A null answer or
  // another body leaves no trace, and the wait for the entry then fails.
  const auto expect = [&](const char* entry, ZarCsEmcpParserResponses::Response wanted) {
    return [=, this](const Message* answer) {
      if (answer && answer->body == Message::Body(ZarCsEmcpParserResponses{wanted})) journal.note(entry);
    };
  };
  manager.command("ep", ZarCsEmcpParserJoinConfCom{"room", "Room", false, "router"},
                  expect("joins", ZarCsEmcpParserJoinConfResp{}));
  manager.command("ep", ZarCsEmcpParserAppMsgCom{ZarBytes{'m', 'e'}},
                  expect("replies", ZarCsEmcpParserAppMsgResp{{}, ZarBytes{'m', 'e', ' ', 't', 'o', 'o'}}));
  ZarCsEpClientSendEndpointChanged(*client, {.ConferenceId = "room"});
  ZarCsEpClientSendAppEvent(*client, "news",
                            [&](bool, bool accepted) { journal.note(accepted ? "acknowledged" : "lost"); });
  EXPECT_TRUE(journal.getsExactly("joins") && journal.getsExactly("replies") && journal.getsExactly("in room") &&
              journal.getsExactly("event news") && journal.getsExactly("acknowledged"));

  // What is sent after a cut waits for the new connection, on which the endpoint needn't join again.
  ASSERT_TRUE(cutUntilLogged(manager, "reconnect delayed"));
  EXPECT_TRUE(ZarCsEpClientSendAppEvent(*client, "waited"));
  // The reconnect hangs on the manual clock, so without this step the queued event would stay
  // where it is.
  clock->advance(5s);
  EXPECT_TRUE(journal.getsExactly("event waited"));
  EXPECT_EQ(manager.endpoint("ep")->joins, 1);
  expectUsed(2);

  // The connection stays up, but the manager no longer knows the endpoint. The answer to the next
  // heartbeat makes the client call `startUpdates` again; the count of 2 includes the entry from
  // the start.
  manager.forgetEndpoints();
  clock->advance(5s);
  ASSERT_TRUE(journal.getsExactly("updates", 2)) << "the heartbeat is told to rejoin";
  EXPECT_TRUE(ZarCsEpClientExit(*client));
  EXPECT_TRUE(journal.getsExactly("exited ep") && journal.getsExactly("ZARCSEPCLIENT_Status_ExitAcked"));
  ZarCsEpClientStop(*client);
}

// "back" is absent first but returns, so it no longer counts among the absent. Then 0 to 100
// vanish, which is 101 and one more than the manager keeps: "0" has been away longest and goes,
// while "1" stays.
TEST(EndpointManager, GivesUpTheLongestAbsentOfMoreThanAHundred) {
  test::Journal journal;
  loopback::EndpointManager manager({.events = {.exited = [&](auto& id) { journal.note("exited " + id); }}});
  const ZarCsNetwork network{std::make_shared<test::ManualClock>(),
                             ZarTcpTransportConstruct(ZarSocketEngineConstruct())};
  const auto join = [&](const std::string& id) {
    const auto client = ZarCsEpClientConstruct({.epId = id, .network = network}, heedless());
    ZarCsEpClientChangeVmAddress(*client, "manager", manager.address());
    // Read before the start, so that a return can be told from an earlier visit: when "back" joins
    // again the count is already 1, and the wait is for more.
    const int joins = manager.endpoint(id).value_or(loopback::EndpointManager::Endpoint()).joins;
    ZarCsEpClientStart(*client);
    EXPECT_TRUE(waitFor([&] { return manager.endpoint(id) && manager.endpoint(id)->joins > joins; }));
    return client;
  };
  const auto vanish = [&](const std::string& id) {
    ZarCsEpClientStop(*join(id));
    // A command that is refused shows that the manager has noticed the absence. Without this wait
    // the next endpoint might be missed first, and chance would decide which one is given up.
    EXPECT_TRUE(waitFor([&] { return !manager.command(id, ZarCsEmcpParserStopRingCom()); }));
  };
  vanish("back");
  const auto back = join("back");
  for (int number = 0; number <= 100; ++number) vanish(std::to_string(number));
  EXPECT_TRUE(journal.getsExactly("exited 0"));
  EXPECT_FALSE(manager.endpoint("0"));
  EXPECT_TRUE(manager.endpoint("1") && manager.endpoint("back"));
  ZarCsEpClientStop(*back);
}

// The router listens on bare TCP and the endpoint reaches it along the route, with TLS on top of
// both. Requests then run both ways over the one connection that the endpoint opened.
TEST_P(Routes, TwoSignallingStacksTalk) {
  struct Dialog : ZarScipDialog {
    using ZarScipDialog::ZarScipDialog;
    void processRequest(const std::string&, const ZarScipCommand&, ZarScipReply&) override {}
  };
  // Filled in when the router's stack gets the opening request. The caller's first 200 comes after
  // that, so the loop below finds it set.
  std::shared_ptr<Dialog> callee;
  const auto construct = [&](const std::shared_ptr<ZarTransport>& below, const ZarCsTlsSettings& settings,
                             const char* user) {
    const auto tls = ZarCsTlsTransportConstruct(below);
    const auto transports = std::make_shared<ZarTransportManager>();
    transports->registerTransport(tls);
    const auto stack = ZarScipSignalingStackConstruct(clock, transports, [&](const ZarScipEndpoint::Opening& opening) {
      return callee = opening.endpoint.create<Dialog>(opening.remote, "", "", clock);
    });
    const auto socket = ZarScipSignalingStackAddListener(*stack, {user, "127.0.0.1", 5070, "TLS"},
                                                         {tls, "127.0.0.1", 0, ZarCsTlsSettingsShare(settings)});
    EXPECT_TRUE(ZarScipSignalingStackStart(*stack));
    return std::pair(stack, socket->localAddress().port);
  };
  const auto [router, port] = construct(tcp, serving, "router");
  const auto endpoint = construct(ZarCsProxyTransportConstruct(tcp, info), trusting, "endpoint").first;
  const auto caller = ZarScipSignalingStackGetEndpoint(*endpoint).create<Dialog>(
      ZarScipSignalingStackGetRemote(*endpoint, {"", "127.0.0.1", port, "TLS"}), "", "", clock);
  const auto note = [&](const ZarScipReply* reply, auto&&...) {
    journal.note(reply ? std::to_string(reply->result) : "none");
  };
  caller->sendCommand(ZarScipSessionInitiate{}, [&](const ZarScipReply* reply, auto&&...) {
    // Has to come before the note: the test's thread goes on once it sees "200", and the updates
    // it then sends belong to the dialog with this id.
    if (reply) caller->remoteId = *reply->dialogId.remote;
    note(reply);
  });
  ASSERT_TRUE(journal.getsExactly("200"));
  for (int i = 0; i < 50; ++i) {
    caller->sendCommand(ZarScipSessionUpdate{}, note);
    callee->sendCommand(ZarScipSessionUpdate{}, note);
  }
  // One reply to the initiate and 50 for each direction: 1 + 50 + 50.
  EXPECT_TRUE(journal.getsExactly("200", 101));
  expectUsed(1);
  // Declared before the stacks, this pointer would otherwise outlive them.
  callee = nullptr;
}

// Nothing is expected to listen on port 1, so the last hop before it is refused. The route decides
// how that reads at the top: the relay's code if there is a relay, else the proxy's, else the
// plain errno.
TEST_P(Routes, ARefusalOnTheWayReachesTheTop) {
  const auto connect = [&] {
    const test::Caller caller(ZarCsTlsTransportConstruct(ZarCsProxyTransportConstruct(tcp, info)), "127.0.0.1", 1);
    return caller.heard->awaitConnected();
  };
  EXPECT_EQ(connect(), relay   ? int{kZarCsReravEdazaTcpRefused}
                       : proxy ? int{kZarCsWebProxyUnexpectedStatus}
                               : ECONNREFUSED);
  if (!proxy) return;
  info.webProxy->authInfo = "office\\user:guess";
  EXPECT_EQ(connect(), kZarCsWebProxyAuthRefused);
  info.webProxy->authorityFile = "";
  // On a TLS leg the handshake fails before credentials are sent. On a plain one the authority
  // plays no part, and the wrong password still decides.
  EXPECT_EQ(connect(), GetParam().legsUseTls ? int{kZarCsTlsHandshakeFailed} : int{kZarCsWebProxyAuthRefused});
}

// Rounds 0, 3, 6 and 9 let the client be destroyed from its own callback; 1, 4, 7 and 10 change
// its address just before it is dropped; the rest merely drop it.
TEST_P(Routes, AnEndpointClientEndsAtAnyMoment) {
  const loopback::EndpointManager manager({.tls = serving});
  for (int round = 0; round < 12; ++round) {
    const bool endsItself = round % 3 == 0;
    // Holds back a callback that comes early, from another thread, while this one is still
    // assigning and starting the client.
    std::mutex starting;
    std::shared_ptr<ZarCsEpClient> client;
    std::atomic<bool> isGone = false;
    auto callbacks = heedless();
    callbacks.startUpdates = [&, endsItself] {
      EXPECT_FALSE(isGone);
      if (!endsItself) return;
      std::unique_lock started(starting);
      client = nullptr;
      // Released before the flag is set, because the waiting thread then leaves the round and
      // destroys the mutex.
      started.unlock();
      isGone = true;
    };
    {
      const std::lock_guard guard(starting);
      // With an engine of its own, which ends with it.
      client = ZarCsEpClientConstruct(
          {.epId = "ep",
           .network = {ovra5::TimerService::instance(), ZarTcpTransportConstruct(ZarSocketEngineConstruct()), info}},
          callbacks);
      ZarCsEpClientChangeVmAddressSecure(*client, "manager", manager.address(), trusting);
      ZarCsEpClientStart(*client);
    }
    if (endsItself) {
      ASSERT_TRUE(waitFor([&] { return isGone.load(); }, 30s));
      continue;
    }
    // Grows with the square of the round, from 0.3 ms in round 1 to 36.3 ms in round 11, so that
    // the drop falls at various stages of connecting.
    std::this_thread::sleep_for(round * round * 300us);
    if (round % 3 == 1) ZarCsEpClientChangeVmAddressSecure(*client, "manager", manager.address(), trusting);
    client = nullptr;
    isGone = true;
  }
}

// The far peer must see one unchanging address while the connection to the relay is replaced
// twice, once after a cut and once because a ping goes unanswered for too long.
TEST_P(RelayRoutes, DatagramsKeepTheirAddressThroughACutAndASlowPing) {
  const test::EchoServer peer(ZarUdpTransportConstruct(ZarSocketEngineConstruct()));
  const auto udp = relayedUdp(clock);
  const auto socket = udp->createSocket({udp, "", 0, nullptr});
  const test::Caller caller(*socket, {udp, "127.0.0.1", peer.port(), nullptr});
  ASSERT_EQ(caller.heard->awaitConnected(), 0);
  const auto echoes = [&](const std::string& text) {
    return caller.connection->send(text) && caller.heard->hears(text);
  };
  const auto movesAfter = [&](std::chrono::milliseconds time, int replacements) {
    clock->advance(time);
    return waitFor([&] { return relay->counts().replacements == replacements; }, 30s);
  };
  EXPECT_TRUE(echoes("first"));

  ASSERT_TRUE(cutUntilLogged(*relay, "lost TCP connection"));
  ASSERT_TRUE(movesAfter(1s, 1));
  EXPECT_TRUE(echoes("after the cut"));

  relay->delayPings(1500ms);
  clock->advance(1s);
  clock->stall(600ms);
  ASSERT_TRUE(waitFor([&] { return relay->counts().pings == 1; }));
  EXPECT_TRUE(echoes("behind the ping"));
  ASSERT_TRUE(movesAfter(400ms, 2));
  EXPECT_TRUE(echoes("after the slow ping"));

  // Had a replacement changed the address, the echo server would have counted a second peer.
  ASSERT_EQ(peer.peers().size(), 1u);
  EXPECT_EQ(ZarTransportAddressFormat(peer.peers()[0]->connection->remoteAddress()),
            ZarTransportAddressFormat(socket->localAddress()));
  relay->refuse(true);
  // This socket already has its place at the relay, so opening it again succeeds though newcomers
  // are refused, as the next caller shows.
  socket->open([&](int status) { journal.note("open " + std::to_string(status)); });
  EXPECT_TRUE(journal.getsExactly("open 0"));
  EXPECT_EQ(test::Caller(udp, "127.0.0.1", peer.port()).heard->awaitConnected(), kZarCsReravEdazaUdpRefused);
}

TEST_P(RelayRoutes, AStrangersFirstDatagramsAllArrive) {
  const auto udp = relayedUdp(clock);
  const test::EchoServer relayed(udp);
  ASSERT_TRUE(waitFor([&] { return relayed.port() != 0; }));
  const auto plain = ZarUdpTransportConstruct(ZarSocketEngineConstruct());
  const test::Caller scout(plain, "127.0.0.1", relayed.port()), stranger(plain, "127.0.0.1", relayed.port());
  // UDP gives no sign that the far side is ready, so the scout repeats itself until an echo comes.
  // The stranger stays silent until then, or its address would no longer be new.
  ASSERT_TRUE(waitFor([&] { return scout.connection->send("started?") && !scout.heard->record().text.empty(); }));
  ASSERT_EQ(stranger.heard->awaitConnected(), 0);
  for (char letter = 'a'; letter <= 'z'; ++letter) stranger.connection->send({&letter, 1});
  EXPECT_TRUE(waitFor([&] { return stranger.heard->record().text.size() == 26; }));
}

TEST_P(RelayRoutes, ASocketMayBeDroppedAtAnyMoment) {
  struct Dropper : test::Dropper {
    void connected(int) override {
      // A strong reference for the length of the loop, since the test's thread may drop the held
      // one meanwhile; null if it already has.
      const auto kept = connection();
      for (int i = 0; kept && i < 5; ++i) kept->send("x");
    }
  };
  const test::EchoServer peer(ZarUdpTransportConstruct(ZarSocketEngineConstruct()));
  const auto udp = relayedUdp(nullptr);
  for (int round = 0; round < 20; ++round) {
    const auto dropper = std::make_shared<Dropper>();
    dropper->hold(udp->createSocket({udp, "", 0, nullptr})->connect({udp, "127.0.0.1", peer.port(), nullptr}));
    dropper->connection()->start(dropper);
    if (round % 2) {
      // Odd rounds drop the connection after 0.05 ms up to 18.05 ms, while even ones wait for an
      // echo first.
      std::this_thread::sleep_for(round * round * 50us);
      dropper->hold(nullptr);
    } else {
      EXPECT_TRUE(dropper->hears("x"));
    }
  }
}
