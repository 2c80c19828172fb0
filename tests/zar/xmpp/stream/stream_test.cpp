// Against a real server.
#include <gmock/gmock.h>

#include "base/tls/trust.h"
#include "base/zarnet/sockets.h"
#include "loopback/xmppserver/xmppserver.h"
#include "tests/kit/journal.h"
#include "zar/xmpp/stream/connect.h"

namespace {

constexpr char kToken[] = "YW5u+/==", kOtherToken[] = "Ym9i";

/// Writes down what it hears, and answers the questions of others.
struct Recorder final : ZarXmppStreamListener, test::Journal {
  void openCompleted(ZarLogInResult result) override { note("open " + std::to_string(static_cast<int>(result))); }
  void closed(ZarLogOutReason reason) override { note("closed " + std::to_string(static_cast<int>(reason))); }
  void connectionStatusChanged(ZarConnectionStatus status) override {
    note("status " + std::to_string(static_cast<int>(status)));
  }
  void messageReceived(const ZarXmppMessage& message) override {
    std::string text = message.from.value_or("") + ":";
    for (const auto& one : message.extensions)
      if (const auto* body = std::get_if<ZarXmppBody>(&one)) text += " " + body->text;
    note(text);
  }
  void presenceReceived(const ZarXmppPresence& presence) override { note("presence " + presence.from.value_or("")); }
  bool requestReceived(const ZarXmppIq& request) override {
    note("asked by " + request.from.value_or(""));
    return request.payload.index() == ZarXmppIq::kHello && stream.lock()->reply(request, ZarXmppHelloHello());
  }

  /// What became of a request.
  ZarXmppStream::Answer noting(const std::string& name) {
    return [this, name](const std::optional<ZarXmppIq>& answer) {
      note(name + (!answer ? " unanswered" : answer->type == ZarXmppIqAttrsType::result ? " answered" : " refused"));
    };
  }

  std::weak_ptr<ZarXmppStream> stream;
};

class Streams : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    authority = std::make_unique<loopback::Authority>();
    ovra5::tls::trustAlso(authority->file());
    server = std::make_unique<loopback::XmppServer>(
        *authority, loopback::XmppServer::Settings{.accounts = {{"ann_tenant", kToken}, {"bob", kOtherToken}}});
  }
  static void TearDownTestSuite() {
    server = nullptr;
    ovra5::tls::trustAlso("");
    authority = nullptr;
  }

  ZarXmppServer at(ZarXmppScheme scheme) const {
    const auto& ports = server->ports();
    const std::uint16_t port[] = {ports.wss, ports.ws, ports.xmpp};
    return {.scheme = scheme, .host = "localhost", .port = port[static_cast<int>(scheme)], .tcp = tcp};
  }

  /// Opens it for a new recorder, and says how that went.
  static std::pair<std::shared_ptr<Recorder>, std::string> open(const std::shared_ptr<ZarXmppStream>& stream) {
    const auto recorder = std::make_shared<Recorder>();
    recorder->stream = stream;
    stream->open(recorder);
    return {recorder, recorder->await("open")};
  }

  static std::unique_ptr<loopback::Authority> authority;
  static std::unique_ptr<loopback::XmppServer> server;
  const std::shared_ptr<ZarTransport> tcp = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
};
std::unique_ptr<loopback::Authority> Streams::authority;
std::unique_ptr<loopback::XmppServer> Streams::server;

TEST_F(Streams, CarryStanzasBetweenClientsAndAComponent) {
  const auto component = ZarXmppComponentStreamConstruct(
      {.host = "127.0.0.1", .port = server->ports().component, .tcp = tcp}, "muc.localhost", server->componentSecret());
  const auto [rooms, roomsOpened] = open(component);
  ASSERT_EQ(roomsOpened, "open 0") << server->log();
  EXPECT_EQ(component->address(), "muc.localhost");

  for (const auto scheme : {ZarXmppScheme::Wss, ZarXmppScheme::Ws, ZarXmppScheme::Xmpp}) {
    SCOPED_TRACE(static_cast<int>(scheme));
    const auto stream = ZarXmppClientStreamConstruct(at(scheme), {"ann_tenant@localhost", kToken, "desk"});
    EXPECT_FALSE(stream->send(ZarXmppPresence())) << "before it is open";
    const auto [ann, opened] = open(stream);
    ASSERT_EQ(opened, "open 0") << server->log();
    const std::string address = "ann_tenant@localhost/desk";
    EXPECT_EQ(stream->address(), address);

    EXPECT_TRUE(stream->send(ZarXmppMessage{.to = "a@muc.localhost", .extensions = {ZarXmppBody{.text = "1 < 2"}}}));
    EXPECT_TRUE(rooms->gets(address + ": 1 < 2"));
    EXPECT_TRUE(component->send(ZarXmppMessage{
        .from = "a@muc.localhost/x", .to = address, .extensions = {ZarXmppBody{.text = "\u00e4 & \u4e00"}}}));
    EXPECT_TRUE(ann->gets("a@muc.localhost/x: \u00e4 & \u4e00"));

    const auto ask = [&](const std::string& to, ZarXmppIq::Payload payload, const std::string& name) {
      stream->request({.to = to, .type = ZarXmppIqAttrsType::get, .payload = std::move(payload)}, ann->noting(name));
    };
    ask("A@Muc.localhost", ZarXmppHelloHello(), "hello");
    EXPECT_TRUE(ann->gets("hello answered"));
    ask("muc.localhost", ZarXmppHelloIdentify(), "identify");
    EXPECT_TRUE(ann->gets("identify refused"));
    ask("localhost", ZarXmppDiscoInfoQuery(), "discovery");
    EXPECT_TRUE(ann->gets("discovery answered"));

    component->request(
        {.from = "a@muc.localhost", .to = address, .type = ZarXmppIqAttrsType::get, .payload = ZarXmppPingEmpty()},
        rooms->noting("ping"));
    EXPECT_TRUE(rooms->gets("ping answered"));
    rooms->take();

    stream->request({.to = "bob@muc.localhost", .type = ZarXmppIqAttrsType::get, .payload = ZarXmppPingEmpty()},
                    ann->noting("last"));
    stream->close();
    EXPECT_FALSE(stream->send(ZarXmppPresence())) << "after its end";
    EXPECT_TRUE(ann->gets("last unanswered"));
    EXPECT_THAT(ann->lines("closed"), testing::IsEmpty());
  }
}

/// Passes bytes on to the server until it is told to lose them.
class Cable {
 public:
  Cable(const std::shared_ptr<ZarTransport>& tcp, std::uint16_t port)
      : socket_(tcp->createSocket({tcp, "127.0.0.1", 0, nullptr})) {
    EXPECT_TRUE(socket_->listen([this, tcp, port](std::shared_ptr<ZarConnection> client) {
      auto server = tcp->createSocket({tcp, "", 0, nullptr})->connect({tcp, "127.0.0.1", port, nullptr});
      const auto up = std::make_shared<End>(server), down = std::make_shared<End>(client);
      client->start(up);
      server->start(down);
      const std::lock_guard guard(lock_);
      ends_.insert(ends_.end(), {up, down});
    }));
  }
  ~Cable() { socket_->stopListening(); }

  std::uint16_t port() const { return socket_->localAddress().port; }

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

TEST_F(Streams, LoseNothingWithTheirConnection) {
  const auto component = ZarXmppComponentStreamConstruct(
      {.host = "127.0.0.1", .port = server->ports().component, .tcp = tcp}, "muc.localhost", server->componentSecret());
  const auto rooms = open(component).first;
  for (const auto scheme : {ZarXmppScheme::Wss, ZarXmppScheme::Xmpp}) {
    SCOPED_TRACE(static_cast<int>(scheme));
    auto way = at(scheme);
    Cable cable(tcp, way.port);
    way.port = cable.port();
    const auto stream = ZarXmppClientStreamConstruct(way, {"bob@localhost", kOtherToken, "desk"});
    const auto [bob, opened] = open(stream);
    ASSERT_EQ(opened, "open 0") << server->log();
    test::Lines sent, heard;
    const auto talk = [&] {
      for (int i = 0; i < 15; ++i) {
        const std::string text = std::to_string(sent.size());
        sent.push_back("bob@localhost/desk: " + text);
        heard.push_back("muc.localhost: " + text);
        EXPECT_TRUE(stream->send(ZarXmppMessage{.to = "muc.localhost", .extensions = {ZarXmppBody{.text = text}}}));
        EXPECT_TRUE(component->send(ZarXmppMessage{
            .from = "muc.localhost", .to = "bob@localhost/desk", .extensions = {ZarXmppBody{.text = text}}}));
      }
    };
    talk();
    cable.cut();
    talk();
    EXPECT_TRUE(bob->gets("status 2"));
    talk();
    EXPECT_TRUE(bob->gets("status 0"));
    talk();
    bob->await("muc.localhost: 59");
    rooms->await("bob@localhost/desk: 59");
    EXPECT_EQ(bob->lines("muc.localhost"), heard);
    EXPECT_EQ(rooms->lines("bob"), sent);
    rooms->take();
  }
}

TEST_F(Streams, SayWhyTheyDontOpen) {
  const auto result = [](ZarLogInResult value) { return "open " + std::to_string(static_cast<int>(value)); };
  const auto client = [](const ZarXmppServer& server, const std::string& token = kToken) {
    return open(ZarXmppClientStreamConstruct(server, {"ann_tenant@localhost", token, "desk"})).second;
  };
  EXPECT_EQ(client(at(ZarXmppScheme::Wss), "wrong"), result(ZarLogInResult::InvalidPassword));
  EXPECT_EQ(client(at(ZarXmppScheme::Ws), "wrong"), result(ZarLogInResult::InvalidPassword));

  auto nobody = at(ZarXmppScheme::Xmpp);
  nobody.port = ovra5::platform::freePort();
  EXPECT_EQ(client(nobody), result(ZarLogInResult::ConnectionFailed));

  loopback::Authority stranger;
  for (auto server : {at(ZarXmppScheme::Wss), at(ZarXmppScheme::Xmpp)}) {
    server.tls.authorityFile = stranger.file();
    EXPECT_EQ(client(server), result(ZarLogInResult::CertificateVerificationFailed));
  }
  auto impostor = at(ZarXmppScheme::Xmpp);
  impostor.tls.serverName = "elsewhere.example";
  EXPECT_EQ(client(impostor), result(ZarLogInResult::CertificateVerificationFailed));

  const ZarXmppServer door{.host = "127.0.0.1", .port = server->ports().component, .tcp = tcp};
  EXPECT_EQ(open(ZarXmppComponentStreamConstruct(door, "muc.localhost", "wrong")).second,
            result(ZarLogInResult::InvalidPassword));
}

}  // namespace
