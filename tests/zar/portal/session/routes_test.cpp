#include <thread>

#include "base/tls/trust.h"
#include "base/zarnet/sockets.h"
#include "loopback/forwardproxy.h"
#include "loopback/relay/relay.h"
#include "tests/kit/recordingreceiver.h"
#include "tests/zar/portal/session/fixture.h"
#include "zar/conferenceserver/tls/tlstransport.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// TCP on which connections to one port go elsewhere.
class Detour : public ZarTransport {
 public:
  Detour(std::shared_ptr<ZarTransport> lower, std::uint16_t from, std::shared_ptr<std::atomic<std::uint16_t>> to)
      : lower_(lower), from_(from), to_(to) {}
  const std::string& name() const override { return lower_->name(); }
  bool isReliable() const override { return true; }
  bool keepsMessages() const override { return false; }
  std::shared_ptr<ZarSocket> createSocket(const ZarTransportAddress& local) override {
    return std::make_shared<Socket>(lower_->createSocket(local), from_, *to_);
  }

 private:
  struct Socket : ZarSocket {
    Socket(std::shared_ptr<ZarSocket> lower, std::uint16_t from, std::uint16_t to) : lower(lower), from(from), to(to) {}
    std::shared_ptr<ZarConnection> connect(const ZarTransportAddress& remote) override {
      auto other = remote;
      if (other.port == from) other.port = to;
      return lower->connect(other);
    }
    bool listen(std::function<void(std::shared_ptr<ZarConnection>)>) override { return false; }
    void stopListening() override {}
    ZarTransportAddress localAddress() const override { return lower->localAddress(); }
    bool reaches(const ZarTransportAddress& remote) const override { return lower->reaches(remote); }
    void setDscp(int) override {}
    std::shared_ptr<ZarSocket> lower;
    std::uint16_t from, to;
  };
  std::shared_ptr<ZarTransport> lower_;
  std::uint16_t from_;
  std::shared_ptr<std::atomic<std::uint16_t>> to_;
};

struct Routes : PortalTest {
  Routes() { ovra5::tls::trustAlso(portal.authorityFile()); }  // no setting names an authority for relay connections
  ~Routes() override {
    session = nullptr;
    ovra5::tls::trustAlso("");
  }
  void offerRelay(std::uint16_t managerPort = 0) {
    portal.change([&](auto& conduct) {
      conduct.relayAddress = "127.0.0.1:" + std::to_string(relay.port());
      if (managerPort)
        conduct.managerAddress = "manager@127.0.0.1:" + std::to_string(managerPort) + ";transport=TLS&relayTLS=true";
    });
  }
  /// Begins a login whose direct connections lead to the port in `direct`, and waits for the first of them.
  void startLogInBehindFirewall() {
    settings.system.tcp =
        std::make_shared<Detour>(ZarTcpTransportConstruct(ZarSocketEngineConstruct()), portal.manager().port(), direct);
    session = nullptr;
    startLogIn();
    ASSERT_TRUE(eventually([&] { return blackHole.accepted() == 1; }));
  }

  const ZarCsTlsSettings serving{.certificateFile = portal.certificate().certificateFile,
                                 .privateKeyFile = portal.certificate().keyFile};
  loopback::Relay relay{serving};
  loopback::ForwardProxy proxy;
  /// Accepts and says nothing, as a firewall that drops packets does.
  const loopback::Listener blackHole{[](int socket) {
    for (char byte; read(socket, &byte, 1) > 0;) {
    }
    close(socket);
  }};
  const std::shared_ptr<std::atomic<std::uint16_t>> direct =
      std::make_shared<std::atomic<std::uint16_t>>(blackHole.port());
};

TEST_F(Routes, AProxyThatWantsCredentialsGetsThemForPortalAndManager) {
  proxy.setCredentials("proxy-user", "proxy-password");
  for (const auto& [user, password, result] : {std::tuple{"", "", "login 1047"},
                                               {"proxy-user", "", "login 1047"},
                                               {"proxy-user", "wrong", "login 1047"},
                                               {"proxy-user", "proxy-password", "login 200"}}) {
    EXPECT_THAT(actions(), IsEmpty());
    session = nullptr;
    settings.webProxy = {"127.0.0.1", proxy.port(), user, password};
    EXPECT_EQ(logIn(), result) << password;
  }
  EXPECT_EQ(proxy.forwarded(), 2);
}

TEST_F(Routes, AProxyMaySpeakTlsAndIsNotBelievedOnThePortalsAuthority) {
  loopback::Authority others;
  const auto own = others.issue();
  loopback::ForwardProxy secure(own.certificateFile, own.keyFile),
      impostor(portal.certificate().certificateFile, portal.certificate().keyFile);
  ovra5::tls::trustAlso(others.file());
  for (const auto& [port, result] : {std::pair{impostor.port(), "login 1056"}, {secure.port(), "login 200"}}) {
    session = nullptr;
    settings.webProxy = {"https://127.0.0.1", port};
    EXPECT_EQ(logIn(), result);
  }

  session = nullptr;
  settings.webProxy = {};
  settings.discoverWebProxy = true;
  settings.system.resolveWebProxy = [port = secure.port()](const std::string&, auto answer) {
    answer({{.host = "127.0.0.1", .port = port, .usesTls = true}});
  };
  EXPECT_EQ(logIn(), "login 200") << "the system names the proxy";
  session = nullptr;
}

TEST_F(Routes, BehindAProxyManagerAndRouterAreReachedThroughTheRelay) {
  offerRelay();
  proxy.mapPort(443, relay.port());
  proxy.setCredentials("u", "p");
  settings.webProxy = {"127.0.0.1", proxy.port(), "u", "p"};
  // The manager's port stands in for a router's: all that counts is a TLS handshake at the far end.
  portal.change([&](auto& conduct) {
    conduct.routerAddress = "scip:127.0.0.1:" + std::to_string(portal.manager().port()) + ";transport=TLS";
  });
  signIn();
  EXPECT_EQ(relay.counts().tunnels, 1);
  enter();
  EXPECT_EQ(std::tuple(heard->reflector.webProxy->port, heard->reflector.webProxy->auth),
            std::tuple(proxy.port(), "u:p"));
  ZarPortalSessionStartSignalingConnection(*session);
  ASSERT_EQ(heard->await("signalling"), "signalling PROXY-SIG");

  struct Receiver : ZarReceiver, Journal {
    void connected(int status) override { note("connected " + numberOf(status)); }
    void received(std::string_view) override {}
    void closed(int) override {}
  };
  const auto receiver = std::make_shared<Receiver>();
  const auto transport = ZarPortalSessionGetTransports(*session)->getTransport("PROXY-SIG");
  const auto socket =
      transport->createSocket({transport, "", 0, ZarCsTlsSettingsShare({.authorityFile = portal.authorityFile()})});
  const auto connection = socket->connect({transport, heard->join.router.host, heard->join.router.port, nullptr});
  connection->start(receiver);
  EXPECT_EQ(receiver->await("connected"), "connected 0");
  EXPECT_EQ(relay.counts().tunnels, 2);
}

TEST_F(Routes, TheRelayIsTakenOnlyWhenTheManagerDoesNotAnswerDirectly) {
  offerRelay();
  signIn();
  EXPECT_EQ(relay.counts().tunnels, 0);
  enter();
  EXPECT_EQ(heard->reflector.relay->port, relay.port()) << "on this machine it is the router's relay too";

  startLogInBehindFirewall();
  EXPECT_EQ(relay.counts().tunnels, 0);
  clock->runOut(15s);
  EXPECT_EQ(heard->await("login", 2), "login 200");
  EXPECT_EQ(relay.counts().tunnels, 1);
  EXPECT_TRUE(eventually([&] { return blackHole.accepted() == 2; })) << "the silence may pass, so it tries again";
  enter();
  ZarPortalSessionStartSignalingConnection(*session);
  EXPECT_EQ(heard->await("signalling"), "signalling PROXY-SIG") << "the router may be as silent";
}

TEST(DirectRoute, IsTakenWhenItComesBackButNotUnderALoginOrACall) {
  enum Moment { kBeforeBinding, kAtTheEndOfTheLogin, kWhileIdle, kInACall };
  for (const Moment moment : {kBeforeBinding, kAtTheEndOfTheLogin, kWhileIdle, kInACall}) {
    SCOPED_TRACE(moment);
    const StackLog log;
    std::atomic<bool> isAsked = false, mayAnswer = false, mayRestart = false;
    Routes t;
    t.settings.system.resolveHost = [&](auto&) { return eventually([&] { return mayRestart.load(); }) ? "" : "held"; };
    const auto joins = [&] { return t.portal.manager().endpoint(kEndpoint).value().joins; };
    const auto binds = [&](auto how) { t.portal.change([&](auto& conduct) { conduct.bind = how; }); };
    const auto usually = ConferencePortal::Conduct().bind;
    // Answers the second check in the manager's place, once the moment has come.
    const loopback::EndpointManager doorman({.tls = t.serving, .events = {.heard = [&](auto&) {
                                                                 isAsked = true;
                                                                 eventually([&] { return mayAnswer.load(); });
                                                               }}});
    t.offerRelay();
    if (moment == kBeforeBinding) binds(ConferencePortal::Conduct::Bind::Never);
    if (moment == kAtTheEndOfTheLogin) t.hold("myAccount");
    t.startLogInBehindFirewall();
    *t.direct = doorman.port();
    t.clock->runOut(5s);
    ASSERT_TRUE(eventually([&] { return isAsked.load(); }));
    if (moment >= kAtTheEndOfTheLogin) {
      ASSERT_TRUE(eventually([&] { return t.countOf("myAccount") == 1; }));
    }
    if (moment >= kWhileIdle) {
      ASSERT_EQ(t.heard->await("login"), "login 200");
    }
    if (moment == kInACall) t.enter();

    *t.direct = t.portal.manager().port();
    mayAnswer = true;
    ASSERT_TRUE(eventually([&] { return log.text().find("Will switch current route") != std::string::npos; }));
    binds(usually);
    mayRestart = true;
    if (moment == kAtTheEndOfTheLogin) {
      ASSERT_EQ(t.state(), State::Active) << "an application may join as soon as it hears of the login";
      t.release();
    }
    ASSERT_EQ(t.heard->await("login"), "login 200");
    if (moment == kAtTheEndOfTheLogin || moment == kWhileIdle) t.enter();
    if (moment >= kAtTheEndOfTheLogin) {
      EXPECT_EQ(joins(), 1);
      EXPECT_TRUE(ZarPortalSessionLeave(*t.session));
    }
    ASSERT_TRUE(eventually([&] { return joins() == 2 && t.state() == State::Active; }));
    t.relay.cut();
    t.enter();
    EXPECT_EQ(t.relay.counts().tunnels, 1);
    EXPECT_THAT(t.heard->lines("lost"), IsEmpty());
  }
}

TEST_F(Routes, EachServerHasADiscoveryOfItsOwnWhichEndsAfterTwentySeconds) {
  using Answer = std::function<void(std::vector<ZarWebProxyEntry>)>;
  std::array<Answer, 3> answers;
  std::size_t asked = 0;
  settings.discoverWebProxy = true;
  settings.webProxy.host = "ignored.example";
  settings.system.resolveWebProxy = [&](const std::string& url, Answer answer) {
    answers.at(asked++) = answer;
    heard->note("discover " + url);
  };
  startLogIn();
  EXPECT_EQ(heard->await("discover"), "discover https://" + portal.address());
  EXPECT_THAT(actions(), IsEmpty());
  clock->runOut(20s);

  EXPECT_EQ(heard->await("discover", 2), "discover https://127.0.0.1");
  answers[0]({{"127.0.0.1", 1}});  // the portal's, and too late
  answers[1]({{"", 1}, {"127.0.0.1", proxy.port()}});
  EXPECT_EQ(heard->await("login"), "login 200");
  EXPECT_EQ(proxy.forwarded(), 1);
  EXPECT_EQ(ZarPortalSessionGetWebProxyHost(*session), "");

  startJoin();
  heard->await("discover", 3);
  EXPECT_THAT(heard->lines("router"), IsEmpty());
  answers[2]({{"proxy.example", 8080}});
  heard->await("router");
  EXPECT_EQ(heard->reflector.webProxy.value().address, "proxy.example");
  session = nullptr;
}

TEST_F(Routes, CredentialsInTheSystemsSettingServeEveryConnection) {
  proxy.setCredentials("system", "p:w");
  settings.discoverWebProxy = true;
  settings.webProxy = {.user = "configured", .password = "other"};
  settings.system.resolveWebProxy = [this](const std::string&, auto answer) {
    answer({{"127.0.0.1", proxy.port(), "system", "p:w"}});
  };
  EXPECT_EQ(logIn(), "login 200");
  EXPECT_EQ(proxy.forwarded(), 2);  // to the portal, and to the endpoint manager
  enter();
  EXPECT_EQ(heard->reflector.webProxy.value().auth, "system:p:w");
  session = nullptr;
}

// ---- stopping

/// A deadlock would use up the two seconds that a stop waits for a callback.
void stopInTime(std::shared_ptr<ZarPortalSession> session) {
  const auto start = std::chrono::steady_clock::now();
  ZarPortalSessionStop(*session);
  EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
}

TEST(Stopping, CutsShortWhicheverRequestThePortalIsSilentAbout) {
  for (const std::string action : {"getPortalVersion", "logIn", "/api/v1/user/login", "getPortalFeatures",
                                   "linkEndpoint", "myAccount", "setEndpointDetails", "joinConference"}) {
    SCOPED_TRACE(action);
    PortalTest t;
    t.answer(action, {.delay = 1h});
    action[0] == '/' ? t.startLogIn({Kind::ExtData, "", "ext-data"}) : t.startLogIn();
    if (action == "joinConference") t.heard->await("login"), t.startJoin();
    ASSERT_TRUE(eventually([&] { return t.countOf(action) == 1; }));
    t.portal.manager().setConduct({.isSilent = true});
    stopInTime(t.session);
    EXPECT_THAT(t.heard->lines("joined"), IsEmpty());
    EXPECT_THAT(t.heard->lines("login 1"), IsEmpty());
    EXPECT_EQ(t.state(), State::Closing);
    EXPECT_FALSE(ZarPortalSessionLogIn(*t.session, {Kind::Password, "ann", kPassword}));
  }
}

TEST(Stopping, WorksInsideEveryCallback) {
  for (const std::string step : {"connectivity", "token", "login", "joined", "router", "signalling", "alert"}) {
    SCOPED_TRACE(step);
    PortalTest t;
    Journal stopped;
    t.construct();
    t.heard->onEach([&, session = std::weak_ptr(t.session)](const std::string& line) {
      const auto alive = session.lock();
      if (line.starts_with(step)) return stopInTime(alive), stopped.note("stopped");
      if (line.starts_with("login")) t.startJoin();
      if (line.starts_with("router")) ZarPortalSessionStartSignalingConnection(*alive);
      if (line.starts_with("signalling")) t.portal.remove(kEndpoint);
    });
    t.startLogIn();
    EXPECT_EQ(stopped.await("stopped"), "stopped");
    const auto lines = t.heard->lines();
    stopInTime(t.session);
    EXPECT_EQ(t.heard->lines(), lines);
  }
}

TEST_F(Routes, ASessionMayBeDroppedAtAnyMomentOrByItsOwnCallback) {
  offerRelay();
  for (auto pause = 0ms; pause < 60ms; pause += 3ms) {
    startLogIn();
    std::this_thread::sleep_for(pause);
    stopInTime(std::exchange(session, nullptr));
  }
  signIn();
  hold("getEntityByRoomKey");
  const auto holder = std::make_shared<std::shared_ptr<ZarPortalSession>>(std::exchange(session, nullptr));
  ZarPortalSessionGetEntityByRoomKey(**holder, "room-key", [holder, diary = heard](Status, const auto&) {
    *holder = nullptr;
    diary->note("dropped");
  });
  release();
  EXPECT_EQ(heard->await("dropped"), "dropped");
  EXPECT_TRUE(eventually([&] { return !portal.isBound(kEndpoint); }));
}

}  // namespace
}  // namespace test
