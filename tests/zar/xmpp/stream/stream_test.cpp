// Against a real server.
#include <gmock/gmock.h>

#include "base/tls/trust.h"
#include "base/zarnet/sockets.h"
#include "loopback/forwardproxy.h"
#include "loopback/xmppserver/xmppserver.h"
#include "tests/kit/recordingreceiver.h"
#include "tests/zar/xmpp/stream/recorder.h"
#include "zar/xmpp/stream/connect.h"

namespace {

// The suite's server knows the first two tokens, for ann_tenant and bob. The third belongs to no
// account, so a login with it must fail.
constexpr char kToken[] = "YW5u+/==", kOtherToken[] = "Ym9i", kWrongToken[] = "d3Jvbmc=";

// All tests share one server and one authority, while each test has a transport of its own.
// Streams of an earlier test may therefore still be ending on the server when the next test
// begins.
class Streams : public testing::Test {
 protected:
  // The server is built on the authority, so that comes first. It must also be trusted before a
  // client connects over TLS, or every Wss and Xmpp stream would fail on the certificate.
  static void SetUpTestSuite() {
    authority = std::make_unique<loopback::Authority>();
    ovra5::tls::trustAlso(authority->file());
    server = std::make_unique<loopback::XmppServer>(
        *authority, loopback::XmppServer::Settings{.accounts = {{"ann_tenant", kToken}, {"bob", kOtherToken}}});
  }
  static void TearDownTestSuite() {
    // The reverse of the set-up: the server goes before the authority it was built on.
    server = nullptr;
    ovra5::tls::trustAlso("");
    authority = nullptr;
  }

  ZarXmppServer at(ZarXmppScheme scheme) const {
    const auto& ports = server->ports();
    // Indexed by the scheme's numeric value, so the order must be that of the enumerators in
    // ZarXmppScheme. If the two differ, a scheme is sent to another one's port.
    const std::uint16_t port[] = {ports.wss, ports.ws, ports.xmpp};
    return {.scheme = scheme, .host = "localhost", .port = port[static_cast<int>(scheme)], .tcp = tcp};
  }

  /// Tries again when refused: the server takes one component of a name at a time, and the one before may have ended
  /// just now.
  std::pair<std::shared_ptr<ZarXmppStream>, std::shared_ptr<test::Recorder>> openComponent() const {
    const ZarXmppServer door{.host = "127.0.0.1", .port = server->ports().component, .tcp = tcp};
    std::shared_ptr<ZarXmppStream> stream;
    std::pair<std::shared_ptr<test::Recorder>, std::string> opened;
    // Each try builds a new stream, and the assignment drops the one that was refused. ASSERT_TRUE
    // can't be used in a function that returns a value, so after a timeout the last stream is
    // returned although it isn't open.
    EXPECT_TRUE(test::waitFor([&] {
      stream = ZarXmppComponentStreamConstruct(door, "muc.localhost", server->componentSecret());
      opened = test::openStream(stream);
      return opened.second == "open 0";
    })) << server->log();
    return {stream, opened.first};
  }

  static std::unique_ptr<loopback::Authority> authority;
  static std::unique_ptr<loopback::XmppServer> server;
  const std::shared_ptr<ZarTransport> tcp = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
};
std::unique_ptr<loopback::Authority> Streams::authority;
std::unique_ptr<loopback::XmppServer> Streams::server;

TEST_F(Streams, CarryStanzasBetweenClientsAndAComponent) {
  // One component serves all three rounds, since the server takes only one of that name at a time.
  const auto [component, rooms] = openComponent();
  EXPECT_EQ(component->address(), "muc.localhost");

  for (const auto scheme : {ZarXmppScheme::Wss, ZarXmppScheme::Ws, ZarXmppScheme::Xmpp}) {
    SCOPED_TRACE(static_cast<int>(scheme));
    const auto stream = ZarXmppClientStreamConstruct(at(scheme), {"ann_tenant@localhost", kToken, "desk"});
    EXPECT_FALSE(stream->send(ZarXmppPresence())) << "before it is open";
    const auto [ann, opened] = test::openStream(stream);
    ASSERT_EQ(opened, "open 0") << server->log();
    const std::string address = "ann_tenant@localhost/desk";
    EXPECT_EQ(stream->address(), address);

    // The domain muc.localhost leads to the component, whatever stands before the @. The "<" here
    // and the "&" below would break the XML if they weren't escaped, and the recorders must show
    // them unescaped again.
    EXPECT_TRUE(stream->send(ZarXmppMessage{.to = "a@muc.localhost", .extensions = {ZarXmppBody{.text = "1 < 2"}}}));
    EXPECT_TRUE(rooms->gets(address + ": 1 < 2"));
    EXPECT_TRUE(component->send(ZarXmppMessage{
        .from = "a@muc.localhost/x", .to = address, .extensions = {ZarXmppBody{.text = "\u00e4 & \u4e00"}}}));
    EXPECT_TRUE(ann->gets("a@muc.localhost/x: \u00e4 & \u4e00"));

    // The recorder notes how each request ends under the name given here, for example "hello
    // answered" or "identify refused".
    const auto ask = [&](const std::string& to, ZarXmppIq::Payload payload, const std::string& name) {
      stream->request({.to = to, .type = ZarXmppIqAttrsType::get, .payload = std::move(payload)}, ann->noting(name));
    };
    // The component is registered as muc.localhost, so this is answered only if the capitals in
    // the address make no difference.
    ask("A@Muc.localhost", ZarXmppHelloHello(), "hello");
    EXPECT_TRUE(ann->gets("hello answered"));
    // An error must end a request too, and be told apart from an answer.
    ask("muc.localhost", ZarXmppHelloIdentify(), "identify");
    EXPECT_TRUE(ann->gets("identify refused"));
    // This one goes to the server itself and not to the component.
    ask("localhost", ZarXmppDiscoInfoQuery(), "discovery");
    EXPECT_TRUE(ann->gets("discovery answered"));

    // The same in the other direction. A component speaks for all addresses of its domain, so it
    // names the sender itself.
    component->request(
        {.from = "a@muc.localhost", .to = address, .type = ZarXmppIqAttrsType::get, .payload = ZarXmppPingEmpty()},
        rooms->noting("ping"));
    EXPECT_TRUE(rooms->gets("ping answered"));
    // Empties the record. Otherwise the next round, which reuses the component, would find this
    // round's "ping answered" and pass without a ping.
    rooms->take();

    // The stream is closed right after the request. Whoever waits for the answer must still hear
    // that none will come, or it would wait forever.
    stream->request({.to = "bob@muc.localhost", .type = ZarXmppIqAttrsType::get, .payload = ZarXmppPingEmpty()},
                    ann->noting("last"));
    stream->close();
    EXPECT_FALSE(stream->send(ZarXmppPresence())) << "after its end";
    EXPECT_TRUE(ann->gets("last unanswered"));
    // "closed" is for an end that the owner didn't ask for, so close() must not report it.
    EXPECT_THAT(ann->lines("closed"), testing::IsEmpty());
  }
}

/// Passes bytes on to the server until it is told to lose them.
class Cable {
 public:
  // For each client that connects, a connection of its own to the real port is opened. Bytes pass
  // unchanged, so TLS runs from the client through to the server and the certificate is still the
  // server's.
  Cable(const std::shared_ptr<ZarTransport>& tcp, std::uint16_t port)
      : socket_(tcp->createSocket({tcp, "127.0.0.1", 0, nullptr})) {
    EXPECT_TRUE(socket_->listen([this, tcp, port](std::shared_ptr<ZarConnection> client) {
      auto server = tcp->createSocket({tcp, "", 0, nullptr})->connect({tcp, "127.0.0.1", port, nullptr});
      // An End receives from one side and holds the other: `up` gets what the client sends and
      // passes it to the server, `down` the reverse.
      const auto up = std::make_shared<End>(server), down = std::make_shared<End>(client);
      client->start(up);
      server->start(down);
      // Connections arrive outside the test's own thread, which may be in cut() at the same time.
      const std::lock_guard guard(lock_);
      ends_.insert(ends_.end(), {up, down});
    }));
  }
  // The listener's callback holds a bare `this`, so listening ends before the members go.
  ~Cable() { socket_->stopListening(); }

  std::uint16_t port() const { return socket_->localAddress().port; }

  // Loses the connections but goes on listening, so a stream can come back through the same port.
  // The exchange empties the list, and a later cut touches only connections made since.
  void cut() {
    const std::lock_guard guard(lock_);
    for (const auto& end : std::exchange(ends_, {})) end->other->close();
  }

 private:
  struct End final : ZarReceiver {
    explicit End(std::shared_ptr<ZarConnection> other) : other(std::move(other)) {}
    void received(std::string_view data) override { other->send(data); }
    void closed(int) override { other->close(); }
    const std::shared_ptr<ZarConnection> other;
  };

  const std::shared_ptr<ZarSocket> socket_;
  std::mutex lock_;
  std::vector<std::shared_ptr<End>> ends_;
};

// Messages are sent in both directions before the cut, right after it, once the stream knows of
// it, and after it has come back. Each must arrive exactly once and in order.
TEST_F(Streams, LoseNothingWithTheirConnection) {
  const auto [component, rooms] = openComponent();
  for (const auto scheme : {ZarXmppScheme::Wss, ZarXmppScheme::Xmpp}) {
    SCOPED_TRACE(static_cast<int>(scheme));
    auto way = at(scheme);
    // The cable takes the real port before `way` is pointed at the cable. The host stays
    // "localhost", so the name in the certificate still fits.
    Cable cable(tcp, way.port);
    way.port = cable.port();
    const auto stream = ZarXmppClientStreamConstruct(way, {"bob@localhost", kOtherToken, "desk"});
    const auto [bob, opened] = test::openStream(stream);
    ASSERT_EQ(opened, "open 0") << server->log();
    test::Lines sent, heard;
    // The text is the count of messages so far, so the numbers run on from call to call: 0 to 14,
    // 15 to 29, 30 to 44 and 45 to 59.
    const auto talk = [&] {
      for (int i = 0; i < 15; ++i) {
        const std::string text = std::to_string(sent.size());
        sent.push_back("bob@localhost/desk: " + text);
        heard.push_back("muc.localhost: " + text);
        // Must succeed during the interruption too: the stream keeps what it can't send yet.
        EXPECT_TRUE(stream->send(ZarXmppMessage{.to = "muc.localhost", .extensions = {ZarXmppBody{.text = text}}}));
        EXPECT_TRUE(component->send(ZarXmppMessage{
            .from = "muc.localhost", .to = "bob@localhost/desk", .extensions = {ZarXmppBody{.text = text}}}));
      }
    };
    talk();
    cable.cut();
    // At this moment the stream may not have noticed the cut, so these messages may go into a dead
    // connection and have to be sent again.
    talk();
    // Status 2 tells of the interruption, status 0 of the return.
    EXPECT_TRUE(bob->gets("status 2"));
    talk();
    EXPECT_TRUE(bob->gets("status 0"));
    talk();
    // Four talks of 15 end with number 59. Once that has arrived on both sides, comparing the
    // whole lists shows a message that was lost, doubled or out of order.
    bob->await("muc.localhost: 59");
    rooms->await("bob@localhost/desk: 59");
    EXPECT_EQ(bob->lines("muc.localhost"), heard);
    EXPECT_EQ(rooms->lines("bob"), sent);
    // The next round starts again at 0 and compares whole lists, so nothing of this one may
    // remain.
    rooms->take();
  }
}

TEST_F(Streams, SayFarewellAlsoWhenTheyAreClosedWhileInterrupted) {
  const auto [component, rooms] = openComponent();
  // Drops what the opening left in the record, since the exact list below must begin with the
  // presence.
  rooms->take();
  for (const auto scheme : {ZarXmppScheme::Wss, ZarXmppScheme::Xmpp}) {
    SCOPED_TRACE(static_cast<int>(scheme));
    auto way = at(scheme);
    Cable cable(tcp, way.port);
    way.port = cable.port();
    auto stream = ZarXmppClientStreamConstruct(way, {"bob@localhost", kOtherToken, "desk"});
    const auto bob = test::openStream(stream).first;
    EXPECT_TRUE(stream->send(ZarXmppPresence{.to = "muc.localhost"}));
    EXPECT_TRUE(rooms->gets("presence bob@localhost/desk"));
    cable.cut();
    // Without this wait the stream might be closed before it knows that it is interrupted, which
    // would be another case.
    EXPECT_TRUE(bob->gets("status 2"));
    EXPECT_TRUE(stream->send(ZarXmppMessage{.to = "muc.localhost", .extensions = {ZarXmppBody{.text = "last words"}}}));
    stream->close();
    // Even the last reference of the test is given up. The stream has to reconnect, deliver the
    // message and sign off without an owner.
    stream = nullptr;
    EXPECT_TRUE(rooms->gets("absence bob@localhost/desk"));
    EXPECT_THAT(rooms->take(), testing::ElementsAre("presence bob@localhost/desk", "bob@localhost/desk: last words",
                                                    "absence bob@localhost/desk"));
    // After close() its receiver hears nothing more, neither the return (status 0) nor an end.
    EXPECT_THAT(bob->take(), testing::ElementsAre("open 0", "status 2"));
  }
}

TEST_F(Streams, LeaveNoGhostsWhateverTheMomentOfTheirEnd) {
  const auto [component, rooms] = openComponent();
  auto way = at(ZarXmppScheme::Wss);
  Cable cable(tcp, way.port);
  way.port = cable.port();
  std::vector<std::shared_ptr<ZarXmppStream>> streams;
  for (std::size_t i = 0; i < 24; ++i) {
    // The number serves as the resource, so that 24 sessions of one account exist side by side.
    streams.push_back(ZarXmppClientStreamConstruct(way, {"bob@localhost", kOtherToken, std::to_string(i)}));
    ASSERT_EQ(test::openStream(streams.back()).second, "open 0") << server->log();
    EXPECT_TRUE(streams.back()->send(ZarXmppPresence{.to = "muc.localhost"}));
  }
  // All must be present before the cut, since only then is an absence due from each.
  rooms->await("presence", streams.size());
  cable.cut();
  // The streams are dropped while they notice the cut and reconnect, which takes about a second.
  for (auto& stream : streams) {
    // 24 steps of 50 ms make 1.2 s, a little more than the reconnecting takes. So some streams end
    // before they notice the cut, some in the middle and some after their return.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    stream = nullptr;
  }
  rooms->await("absence", streams.size());
  // await() is content once enough have come; this also rules out that one is reported absent
  // twice.
  EXPECT_EQ(rooms->lines("absence").size(), streams.size());
}

TEST_F(Streams, KeepSecretsOutOfTheLog) {
  const std::string own = "ann_tenant@localhost/desk", key = "a-key-of-media", answer = "a-password-of-ice";
  // Made before the first stream, so that the component's handshake with its secret is covered
  // too.
  const test::StackLog log;
  const auto [component, rooms] = openComponent();
  for (const auto scheme : {ZarXmppScheme::Wss, ZarXmppScheme::Ws, ZarXmppScheme::Xmpp}) {
    // Only what a refused login leaves in the log matters here, so its result isn't looked at.
    test::openStream(ZarXmppClientStreamConstruct(at(scheme), {"ann_tenant@localhost", kWrongToken, "desk"}));
    const auto stream = ZarXmppClientStreamConstruct(at(scheme), {"ann_tenant@localhost", kToken, "desk"});
    const auto ann = test::openStream(stream).first;
    // Puts a secret where media keys travel, in a property of a conference. The client sends one
    // value and the component another, so a leak shows its direction.
    const auto route = [](const std::string& secret) {
      return ZarXmppMucMediaConference{.reflector = "r", .id = "1", .prop = {{.name = "key", .value = secret}}};
    };
    stream->request({.to = "muc.localhost", .type = ZarXmppIqAttrsType::set, .payload = route(key)},
                    ann->noting("route"));
    EXPECT_TRUE(ann->gets("route refused"));
    component->request({.from = "muc.localhost", .to = own, .type = ZarXmppIqAttrsType::set, .payload = route(answer)},
                       rooms->noting("route"));
    EXPECT_TRUE(rooms->gets("route refused"));
    rooms->take();
  }
  // Makes sure that the log was recorded at all. An empty one would pass the checks below without
  // proving anything.
  EXPECT_THAT(log.text(), testing::HasSubstr("is open"));
  for (const std::string& secret :
       {std::string(kToken), std::string(kWrongToken), server->componentSecret(), key, answer})
    EXPECT_THAT(log.text(), testing::Not(testing::HasSubstr(secret)));
}

TEST_F(Streams, ShowThePasswordToNobodyWhoListensOnTheWay) {
  // PLAIN hands the password itself to the server, so it is fit only for an encrypted connection.
  const loopback::XmppServer plain(*authority, {.accounts = {{"bob", kOtherToken}}, .takesOnlyPlain = true});
  const auto open = [&](ZarXmppScheme scheme, std::uint16_t port) {
    const ZarXmppServer door{.scheme = scheme, .host = "localhost", .port = port, .tcp = tcp};
    return test::openStream(ZarXmppClientStreamConstruct(door, {"bob@localhost", kOtherToken, "desk"})).second;
  };
  EXPECT_EQ(open(ZarXmppScheme::Wss, plain.ports().wss), "open 0") << plain.log();
  // Ws has no TLS. The login must fail here although the token is right and the server would take
  // it.
  EXPECT_EQ(open(ZarXmppScheme::Ws, plain.ports().ws), test::openedWith(ZarLogInResult::MiscAuthError));
}

TEST_F(Streams, GoThroughAWebProxy) {
  loopback::ForwardProxy proxy;
  proxy.setCredentials("proxy-user", "right");
  auto way = at(ZarXmppScheme::Wss);
  for (const auto& [password, result] :
       {std::pair("wrong", ZarLogInResult::WebProxyAuthRequired), std::pair("right", ZarLogInResult::Ok)}) {
    const auto asked = std::make_shared<std::string>();  // whoever says farewell may ask after the test
    // Replaced before each stream is made, so that each pass logs in to the proxy with its own
    // password.
    way.findWebProxy = [asked, port = proxy.port(), password = password](const std::string& url) {
      *asked = url;
      return ovra5::http::Proxy{.host = "127.0.0.1", .port = port, .user = "proxy-user", .password = password};
    };
    const auto stream = ZarXmppClientStreamConstruct(way, {"ann_tenant@localhost", kToken, "desk"});
    EXPECT_EQ(test::openStream(stream).second, test::openedWith(result));
    // The proxy is looked up under an https URL, though the stream is a WebSocket.
    EXPECT_EQ(*asked, "https://localhost:" + std::to_string(way.port));
  }
}

/// As when the computer has left the office.
TEST_F(Streams, GoOnWithoutTheProxyOfTheLastNetwork) {
  auto proxy = std::make_unique<loopback::ForwardProxy>();
  // Shared and atomic, because the stream may call the finder from another thread and after the
  // test's end.
  const auto port = std::make_shared<std::atomic<std::uint16_t>>(proxy->port());
  auto way = at(ZarXmppScheme::Wss);
  way.findWebProxy = [port](const std::string&) {
    // Read once, so that host and port fit together even if the port changes in between.
    const std::uint16_t now = *port;
    return ovra5::http::Proxy{.host = now == 0 ? "" : "127.0.0.1", .port = now};
  };
  const auto stream = ZarXmppClientStreamConstruct(way, {"bob@localhost", kOtherToken, "desk"});
  const auto [bob, opened] = test::openStream(stream);
  ASSERT_EQ(opened, "open 0") << server->log();
  *port = 0;
  // The port is already 0 when the proxy goes. In the other order the reconnect could still be
  // sent to the proxy that is gone.
  proxy = nullptr;
  EXPECT_TRUE(bob->gets("status 2"));
  EXPECT_TRUE(bob->gets("status 0"));
}

TEST_F(Streams, SayWhyTheyDontOpen) {
  const auto client = [](const ZarXmppServer& server, const std::string& token = kToken) {
    return test::openStream(ZarXmppClientStreamConstruct(server, {"ann_tenant@localhost", token, "desk"})).second;
  };
  EXPECT_EQ(client(at(ZarXmppScheme::Wss), "wrong"), test::openedWith(ZarLogInResult::InvalidPassword));
  EXPECT_EQ(client(at(ZarXmppScheme::Ws), "wrong"), test::openedWith(ZarLogInResult::InvalidPassword));

  auto nobody = at(ZarXmppScheme::Xmpp);
  // A port on which nothing listens.
  nobody.port = ovra5::platform::freePort();
  EXPECT_EQ(client(nobody), test::openedWith(ZarLogInResult::ConnectionFailed));

  // A second authority, which didn't sign the server's certificate. Trusting only its file must
  // make the check fail.
  loopback::Authority stranger;
  for (auto server : {at(ZarXmppScheme::Wss), at(ZarXmppScheme::Xmpp)}) {
    server.tls.authorityFile = stranger.file();
    EXPECT_EQ(client(server), test::openedWith(ZarLogInResult::CertificateVerificationFailed));
  }
  auto impostor = at(ZarXmppScheme::Xmpp);
  // Here the authority is right but the name isn't, and that must be refused just the same.
  impostor.tls.serverName = "elsewhere.example";
  EXPECT_EQ(client(impostor), test::openedWith(ZarLogInResult::CertificateVerificationFailed));

  const ZarXmppServer door{.host = "127.0.0.1", .port = server->ports().component, .tcp = tcp};
  EXPECT_EQ(test::openStream(ZarXmppComponentStreamConstruct(door, "muc.localhost", "wrong")).second,
            test::openedWith(ZarLogInResult::InvalidPassword));
}

}  // namespace
