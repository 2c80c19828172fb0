// What a real server says or does too rarely to wait for it.
#include <gmock/gmock.h>

#include <future>

#include "base/bytes/base64.h"
#include "base/zarnet/sockets.h"
#include "platform/thread/atexit.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/recordingreceiver.h"
#include "tests/zar/xmpp/stream/recorder.h"
#include "zar/xmpp/stream/addresses.h"
#include "zar/xmpp/stream/connect.h"
#include "zar/xmpp/stream/connection.h"
#include "zar/xmpp/stream/framing.h"
#include "zar/xmpp/stream/sasl.h"

using namespace std::chrono_literals;
using test::openedWith;
using test::openStream;

namespace {

constexpr char kToken[] = "c2VjcmV0";

constexpr char kGreeting[] =
    "<?xml version='1.0'?><stream:stream xmlns='jabber:client' xmlns:stream='http://etherx.jabber.org/streams' id='7'>"
    "<stream:features><mechanisms xmlns='urn:ietf:params:xml:ns:xmpp-sasl'><mechanism>PLAIN</mechanism>"
    "<mechanism>ANONYMOUS</mechanism></mechanisms><bind xmlns='urn:ietf:params:xml:ns:xmpp-bind'/>"
    "<sm xmlns='urn:xmpp:sm:3'/></stream:features>";
constexpr char kBound[] =
    "<iq type='result' id='bind'><bind xmlns='urn:ietf:params:xml:ns:xmpp-bind'><jid>ann@localhost/desk</jid></bind>"
    "</iq>";

constexpr char kOddSearch[] = "<query xmlns='http://ktlite.local/ns/ZarXmppAdvancedSearch.xsd'><odd/></query>";

/// A scripted server: it answers each text that it knows with the one beside it.
class ScriptedServer {
 public:
  using Lines = std::map<std::string, std::string>;

  explicit ScriptedServer(const std::shared_ptr<ZarTransport>& tcp)
      : socket_(tcp->createSocket({tcp, "127.0.0.1", 0, nullptr})) {
    EXPECT_TRUE(socket_->listen([state = state_](std::shared_ptr<ZarConnection> connection) {
      const auto peer = std::make_shared<Peer>(state, std::move(connection));
      const std::lock_guard guard(state->lock);
      if (state->isDown) return;
      state->peers.push_back(peer);
      peer->connection->start(peer);
    }));
  }

  std::uint16_t port() const { return socket_->localAddress().port; }

  void setAnswer(const std::string& text, const std::string& to) {
    const std::lock_guard guard(state_->lock);
    state_->lines[to] = text;
  }
  /// Forgets its connections, so that the other functions mean only those that come later.
  void forgetConnections() {
    const std::lock_guard guard(state_->lock);
    state_->peers.clear();
  }
  bool send(const std::string& text) { return peer()->connection->send(text); }
  /// Whether the newest connection has been closed.
  bool isConnectionClosed() { return !peer()->record().closed.empty(); }
  std::string heard() { return peer()->record().text; }
  [[nodiscard]] testing::AssertionResult hears(const std::string& text, std::size_t times = 1) {
    const auto count = [&] {
      const std::string all = heard();
      std::size_t found = 0;
      for (auto at = all.find(text); at != all.npos; at = all.find(text, at + 1)) ++found;
      return found;
    };
    if (test::waitFor([&] { return count() >= times; })) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "only: " << heard();
  }
  /// What was said on each connection once the stream was open there.
  std::vector<std::string> heardWhenOpen() {
    std::vector<std::string> all;
    const std::lock_guard guard(state_->lock);
    for (const auto& peer : state_->peers) {
      const std::string text = peer->record().text;
      for (const std::string last : {"resume='true'/>", "</resume>"})
        if (const auto at = text.find(last); at != text.npos) all.push_back(text.substr(at + last.size()));
    }
    return all;
  }
  /// Stops answering on the connections that it has.
  void stopAnswering() {
    const std::lock_guard guard(state_->lock);
    for (const auto& peer : state_->peers) peer->isSilent = true;
  }
  void cutConnections() {
    const std::lock_guard guard(state_->lock);
    for (const auto& peer : state_->peers) peer->connection->close();
  }
  /// Ends every connection, and from now on new ones at once.
  void shutDown() {
    {
      const std::lock_guard guard(state_->lock);
      state_->isDown = true;
    }
    cutConnections();
  }

 private:
  struct State;
  struct Peer final : test::RecordingReceiver {
    Peer(const std::shared_ptr<State>& state, std::shared_ptr<ZarConnection> connection)
        : connection(std::move(connection)), state(state) {}
    void received(std::string_view data) override {
      RecordingReceiver::received(data);
      unanswered += data;
      const auto server = state.lock();
      if (!server || isSilent) return;
      const std::lock_guard guard(server->lock);
      for (bool isAnswered = true; isAnswered;) {
        isAnswered = false;
        for (const auto& [heard, said] : server->lines) {
          const auto at = unanswered.find(heard);
          if (at == std::string::npos) continue;
          unanswered.erase(0, at + heard.size());
          isAnswered = true;
          connection->send(said);
        }
      }
    }
    const std::shared_ptr<ZarConnection> connection;
    const std::weak_ptr<State> state;
    std::string unanswered;
    std::atomic<bool> isSilent = false;
  };
  struct State {
    std::mutex lock;
    Lines lines{{"<stream:stream", kGreeting},
                {"</auth>", "<success xmlns='urn:ietf:params:xml:ns:xmpp-sasl'/>"},
                {"xmpp-bind", kBound},
                {"<enable", "<enabled xmlns='urn:xmpp:sm:3' id='again' resume='true'/>"},
                {"<resume", "<resumed xmlns='urn:xmpp:sm:3' previd='again' h='0'/>"}};
    std::vector<std::shared_ptr<Peer>> peers;
    bool isDown = false;
  };

  /// The newest.
  std::shared_ptr<Peer> peer() {
    const std::lock_guard guard(state_->lock);
    return state_->peers.at(state_->peers.size() - 1);
  }

  const std::shared_ptr<State> state_ = std::make_shared<State>();
  const std::shared_ptr<ZarSocket> socket_;
};

class Scripted : public testing::Test {
 protected:
  void TearDown() override {
    for (const char* secret : {kToken, "AGFubgBjMlZqY21WMA=="})  // as it is, and as it is sent
      EXPECT_THAT(log.text(), testing::Not(testing::HasSubstr(secret)));
  }

  /// A client over plain TCP that counts as encrypted.
  std::shared_ptr<ZarXmppStream> client(const std::string& user = "ann") const {
    return ZarXmppStreamConstruct(
        {.identity = {.domain = "localhost", .user = user, .secret = kToken, .isSecure = true},
         .connect =
             [tcp = tcp, port = server.port()] {
               return tcp->createSocket({tcp, "", 0, nullptr})->connect({tcp, "127.0.0.1", port, nullptr});
             },
         .clock = clock});
  }

  /// Each stream holds the clock until its end.
  [[nodiscard]] bool hasNoStreams() const {
    return test::waitFor([&] { return clock.use_count() == 1; });
  }

  const test::StackLog log;
  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const std::shared_ptr<ZarTransport> tcp = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
  ScriptedServer server{tcp};
};

TEST_F(Scripted, ASilentServerIsAskedThenSoughtAndAtLastGivenUp) {
  const auto stream = client();
  const auto [ann, opened] = openStream(stream);
  ASSERT_EQ(opened, "open 0");

  clock->advance(29s);
  EXPECT_THAT(server.heard(), testing::Not(testing::HasSubstr("urn:xmpp:ping")));
  clock->advance(1s);
  ASSERT_TRUE(server.hears("urn:xmpp:ping"));
  server.send("<message from='localhost'><body>here</body></message>");  // any sign of life will do
  ASSERT_TRUE(ann->gets("localhost: here"));

  server.stopAnswering();
  clock->advance(30s);
  ASSERT_TRUE(server.hears("urn:xmpp:ping", 2));
  clock->advance(9s);
  EXPECT_THAT(ann->lines("status"), testing::IsEmpty());
  clock->advance(1s);
  ASSERT_TRUE(ann->gets("status 2"));
  clock->advance(1s);
  ASSERT_TRUE(ann->gets("status 0"));
  EXPECT_TRUE(server.hears("previd=\"again\""));

  server.shutDown();
  ASSERT_TRUE(ann->gets("status 2", 2));
  clock->advance(29s);
  EXPECT_THAT(ann->lines("closed"), testing::IsEmpty());
  clock->advance(1s);
  EXPECT_TRUE(ann->gets("closed 1"));
}

/// A slow reader loses the connection, but neither the stream nor any stanza.
TEST_F(Scripted, AServerThatSaysTooMuchIsCutOffUntilItIsRead) {
  const auto stream = client();
  const auto [ann, opened] = openStream(stream);
  ASSERT_EQ(opened, "open 0");
  std::promise<void> ends;
  ann->onEach([busy = ends.get_future().share()](const std::string& line) {
    if (line == "localhost: wait") busy.wait();
  });
  server.send("<message from='localhost'><body>wait</body></message>");
  ASSERT_TRUE(ann->gets("localhost: wait"));
  const std::string piece(1 << 20, ' ');
  for (int megabytes = 0; megabytes < 50 && !server.isConnectionClosed(); ++megabytes)
    test::waitFor([&] { return server.isConnectionClosed() || server.send(piece); });
  EXPECT_TRUE(test::waitFor([&] { return server.isConnectionClosed(); }));
  ends.set_value();
  clock->advance(1s);
  ASSERT_TRUE(ann->gets("status 2"));
  clock->advance(1s);
  ASSERT_TRUE(ann->gets("status 0"));
  server.send("<message from='localhost'><body>again</body></message>");
  EXPECT_TRUE(ann->gets("localhost: again"));
}

TEST_F(Scripted, OthersMayTakeTheirTimeToAnswer) {
  server.setAnswer("<a xmlns='urn:xmpp:sm:3' h='0'/><r xmlns='urn:xmpp:sm:3'/>", "<r xmlns");
  server.setAnswer("<handshake/>", "</handshake>");
  const auto component = ZarXmppComponentStreamConstruct(
      {.host = "127.0.0.1", .port = server.port(), .tcp = tcp, .clock = clock}, "muc.localhost", kToken);
  for (const auto& stream : {client(), component}) {
    const auto [asker, opened] = openStream(stream);
    ASSERT_EQ(opened, "open 0");
    stream->request({.to = "x@y", .type = ZarXmppIqAttrsType::get, .payload = ZarXmppHelloHello()},
                    asker->noting("hello"));
    ASSERT_TRUE(server.hears("<hello"));
    if (stream != component) {
      EXPECT_TRUE(server.hears("<a xmlns"));  // the server itself has answered
    }
    clock->advance(29s);
    clock->advance(1s);
    EXPECT_TRUE(asker->gets("hello unanswered"));
    EXPECT_THAT(asker->lines(), testing::ElementsAre("open 0", "hello unanswered"));
  }
}

/// A client's server knows the sender of its stanzas. A component speaks for a whole domain, so it must name the
/// sender.
TEST_F(Scripted, AComponentSaysWhoItIs) {
  server.setAnswer("<handshake/>", "</handshake>");
  const auto component = ZarXmppComponentStreamConstruct(
      {.host = "127.0.0.1", .port = server.port(), .tcp = tcp, .clock = clock}, "muc.localhost", kToken);
  openStream(component);
  component->send(ZarXmppMessage{.to = "x@y"});
  component->send(ZarXmppMessage{.from = "a@muc.localhost", .to = "x@y"});
  EXPECT_TRUE(
      server.hears("<message from=\"muc.localhost\" to=\"x@y\"></message>"
                   "<message from=\"a@muc.localhost\" to=\"x@y\"></message>"));
}

TEST_F(Scripted, AServerThatNeverAnswersEndsTheOpening) {
  server.setAnswer("", "<stream:stream");
  const auto stream = client();
  const auto ann = std::make_shared<test::Recorder>();
  stream->open(ann);
  clock->advance(30s);
  EXPECT_EQ(ann->await("open"), openedWith(ZarLogInResult::NoResponse));
}

TEST_F(Scripted, TheServersReasonsAreTold) {
  struct Case {
    std::string reason;
    ZarLogInResult result;
  };
  for (const Case& c : {Case{"account-disabled", ZarLogInResult::InvalidUser},
                        {"not-authorized", ZarLogInResult::InvalidPassword},
                        {"temporary-auth-failure", ZarLogInResult::ServiceUnavailable},
                        {"malformed-request", ZarLogInResult::MiscAuthError}}) {
    server.setAnswer("<failure xmlns='urn:ietf:params:xml:ns:xmpp-sasl'><" + c.reason + "/><text>x</text></failure>",
                     "</auth>");
    EXPECT_EQ(openStream(client()).second, openedWith(c.result)) << c.reason;
  }
  server.setAnswer("<success xmlns='urn:ietf:params:xml:ns:xmpp-sasl'/>", "</auth>");

  const auto error = [](const std::string& reason) {
    return "<stream:error><" + reason + " xmlns='urn:ietf:params:xml:ns:xmpp-streams'/></stream:error></stream:stream>";
  };
  for (const auto& [farewell, reason] : {std::pair(error("conflict"), ZarLogOutReason::LoggedInElsewhere),
                                         std::pair(error("system-shutdown"), ZarLogOutReason::Terminated),
                                         std::pair(error("policy-violation"), ZarLogOutReason::MiscError),
                                         std::pair(std::string("</stream:stream>"), ZarLogOutReason::Terminated)}) {
    const auto stream = client();
    const auto ann = openStream(stream).first;
    server.send(farewell);
    EXPECT_EQ(ann->await("closed"), "closed " + std::to_string(static_cast<int>(reason))) << farewell;
  }

  const std::string greeting = kGreeting;
  server.setAnswer(greeting.substr(0, greeting.find("<stream:features>")) + error("host-unknown"), "<stream:stream");
  EXPECT_EQ(openStream(client()).second, openedWith(ZarLogInResult::ServiceUnavailable));
  server.setAnswer(std::string(greeting).replace(greeting.find("PLAIN"), 5, "SCRAM-SHA-1"), "<stream:stream");
  EXPECT_EQ(openStream(client()).second, openedWith(ZarLogInResult::MiscAuthError)) << "it doesn't prove itself";
}

TEST_F(Scripted, WhatCanNotBeResumedEndsAtOnce) {
  server.setAnswer("<failed xmlns='urn:xmpp:sm:3'/>", "<resume");  // as after a restart
  const auto stream = client();
  const auto ann = openStream(stream).first;
  clock->advance(30s);
  ASSERT_TRUE(server.hears("urn:xmpp:ping"));
  clock->advance(10s);
  ASSERT_TRUE(ann->gets("status 2"));
  clock->advance(1s);
  EXPECT_TRUE(ann->gets("closed 1"));

  server.setAnswer("<failed xmlns='urn:xmpp:sm:3'/>", "<enable");
  const auto other = client();
  const auto bob = openStream(other).first;
  server.shutDown();
  EXPECT_TRUE(bob->gets("closed 1"));
}

/// A server that hasn't heard the farewell keeps its user in every room for minutes.
TEST_F(Scripted, WhoeverLeavesSaysSoUntilItIsHeard) {
  enum Way { Works, IsCut, IsDead };
  struct Case {
    Way way;
    std::string answerToEnable;
    std::chrono::seconds passes;  // until the farewell is heard
    std::vector<std::string> heard;
  };
  const std::string resumable = "<enabled xmlns='urn:xmpp:sm:3' id='again' resume='true'/>",
                    managed = "<enabled xmlns='urn:xmpp:sm:3'/>", end = "</stream:stream>",
                    farewell = "<a xmlns='urn:xmpp:sm:3' h='0'/>" + end;
  server.setAnswer("<r xmlns='urn:xmpp:sm:3'/>" + end, end);  // comes after our end, so <r/> gets no answer
  for (const Case& c : {Case{Works, resumable, 0s, {farewell}},
                        {IsCut, resumable, 1s, {"", farewell}},
                        {IsDead, resumable, 2s, {farewell, farewell}},
                        {IsDead, managed, 2s, {farewell}},
                        {IsDead, "<failed xmlns='urn:xmpp:sm:3'/>", 2s, {end}}}) {
    SCOPED_TRACE(testing::Message() << c.way << c.answerToEnable);
    server.forgetConnections();
    server.setAnswer(c.answerToEnable, "<enable");
    auto stream = client();
    const auto ann = openStream(stream).first;
    if (c.way == IsCut) {
      server.cutConnections();
      ASSERT_TRUE(ann->gets("status 2"));
    }
    if (c.way == IsDead) server.stopAnswering();
    stream->close();
    stream = nullptr;
    clock->advance(c.passes);
    EXPECT_TRUE(hasNoStreams());
    EXPECT_TRUE(test::waitFor([&] { return server.isConnectionClosed(); }));
    EXPECT_EQ(server.heardWhenOpen(), c.heard);
  }
  // The client waits for the server's end of the stream: the server may still be sending, and would take an early close
  // for a broken connection.
  server.setAnswer("", end);
  server.setAnswer(resumable, "<enable");
  for (const Way way : {Works, IsCut}) {
    SCOPED_TRACE(way);
    server.forgetConnections();
    auto patient = client();
    const auto ann = openStream(patient).first;
    if (way == IsCut) {
      server.cutConnections();
      ASSERT_TRUE(ann->gets("status 2"));
    }
    patient = nullptr;
    clock->advance(1s);
    EXPECT_TRUE(server.hears(end));
    EXPECT_FALSE(test::waitFor([&] { return server.isConnectionClosed(); }, 100ms));
    server.send(end);
    EXPECT_TRUE(test::waitFor([&] { return server.isConnectionClosed(); }));
  }
  // After 30 s the farewell is given up.
  auto stream = client();
  openStream(stream);
  server.shutDown();
  stream = nullptr;
  clock->advance(31s);
  EXPECT_TRUE(hasNoStreams());
}

/// Else the rooms take the newcomer for a second person.
TEST_F(Scripted, WhoeverComesBackSaysFarewellAtOnce) {
  const std::string end = "</stream:stream>";
  server.setAnswer(end, end);
  for (const bool isNoticed : {true, false}) {
    SCOPED_TRACE(isNoticed);
    auto stream = client();
    const auto ann = openStream(stream).first;
    if (isNoticed) {
      server.cutConnections();
      ASSERT_TRUE(ann->gets("status 2"));
    } else {
      server.stopAnswering();
    }
    stream = nullptr;
    auto next = client();
    openStream(next);
    EXPECT_TRUE(test::waitFor([&] { return server.heardWhenOpen().back().ends_with(end); }));
    next = nullptr;
    EXPECT_TRUE(hasNoStreams());
  }
}

/// Many programs exit right after their last leave, before the sockets' thread has sent anything. Others leave only by
/// exiting.
TEST_F(Scripted, WhoeverQuitsHasSaidFarewell) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const std::string end = "</stream:stream>";
  server.setAnswer(end, end);
  const auto quit = [&](bool isLeft) {
    static const ZarAtExit last([&] {
      if (server.heard().find(end) == std::string::npos) std::_Exit(1);
    });
    static auto stream = client();
    openStream(stream);
    if (isLeft) stream = nullptr;
    std::exit(0);
  };
  EXPECT_EXIT(quit(true), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(quit(false), testing::ExitedWithCode(0), "");
}

TEST_F(Scripted, EveryRequestIsAnswered) {
  const auto stream = client();
  const auto ann = openStream(stream).first;
  for (const auto& [id, type, content, answer] :
       {std::tuple("a", "get", "<query xmlns='urn:nobody'/>", "service-unavailable"),
        std::tuple("b", "set", kOddSearch, "bad-request"),
        std::tuple("c", "get", "<ping xmlns='urn:xmpp:ping'/>", "id=\"c\" to=\"x@y\" type=\"result\"")}) {
    server.send(std::string("<iq from='x@y' id='") + id + "' type='" + type + "'>" + content + "</iq>");
    EXPECT_TRUE(server.hears(std::string("id=\"") + id));
    EXPECT_TRUE(server.hears(answer));
  }
  // An answer that can't be parsed still ends the request, if it comes from whom was asked.
  stream->request({.to = "x@y", .type = ZarXmppIqAttrsType::get, .payload = ZarXmppHelloHello()}, ann->noting("hello"));
  ASSERT_TRUE(server.hears("<hello"));
  const std::string heard = server.heard(), begin = "id=\"";
  const auto rest = heard.substr(heard.rfind(begin) + begin.size()), id = rest.substr(0, rest.find('"'));
  server.send("<iq from='mal@y' id='" + id + "' type='result'/>");
  server.send("<iq from='x@y' id='" + id + "' type='result'>" + kOddSearch + "</iq>");
  EXPECT_TRUE(ann->gets("hello refused"));
}

TEST_F(Scripted, AnybodyComesInWithoutAName) {
  EXPECT_EQ(openStream(client("")).second, "open 0");
  EXPECT_TRUE(server.hears("mechanism='ANONYMOUS'>=</auth>"));
}

}  // namespace

TEST(XmppLogins, ShowThePasswordToNobodyWithoutNeed) {
  struct Case {
    std::vector<std::string> offered;
    bool isSecure;
    std::string user, taken;
  };
  for (const Case& c : {Case{{"PLAIN", "SCRAM-SHA-1", "SCRAM-SHA-256"}, true, "ann", "SCRAM-SHA-256"},
                        {{"PLAIN", "SCRAM-SHA-1"}, false, "ann", "SCRAM-SHA-1"},
                        {{"ANONYMOUS", "PLAIN"}, true, "ann", "PLAIN"},
                        {{"ANONYMOUS", "PLAIN"}, false, "ann", ""},
                        {{"ANONYMOUS", "PLAIN"}, false, "", "ANONYMOUS"},
                        {{"PLAIN"}, true, "", ""},
                        {{}, true, "ann", ""}}) {
    const auto login = ZarXmppSasl::choose(c.offered, c.isSecure, c.user, kToken);
    EXPECT_EQ(login ? login->mechanism() : "", c.taken) << testing::PrintToString(c.offered) << c.isSecure << c.user;
  }
}

TEST(XmppLogins, ComputeNoLongerThanIsBearable) {
  for (const auto& [iterations, isAnswered] :
       {std::pair("4096", true), {"1000001", false}, {"4000000000", false}, {"4294967297", false}}) {
    const auto login = ZarXmppSasl::choose({"SCRAM-SHA-256"}, true, "ann", kToken);
    ZarSecretText response;
    ASSERT_TRUE(login->answer({}, response));
    const auto first = ZarBase64Decode(response).value();  // "n,,n=ann,r=…"
    const std::string said(ZarAsText(first)), challenge = said.substr(said.find("r=")) + "7,s=c2FsdA==,i=";
    ASSERT_EQ(login->answer(ZarBase64Encode(ZarAsBytes(challenge + iterations)), response), isAnswered) << iterations;
  }
}

/// The stream's start tag is parsed again with each element, so its size is limited.
TEST(XmppServers, OpenTheirStreamsBriefly) {
  for (const auto& [size, isTaken] : {std::pair(1000, true), {5000, false}}) {
    ZarXmppElementCutter cutter;
    const std::string tag = "<stream:stream id='" + std::string(size, '7') + "'>";
    EXPECT_EQ(cutter.feed(tag, [](auto, auto) {}), isTaken) << size;
    EXPECT_EQ(cutter.feed("<message>" + std::string(5000, 'x') + "</message>", [](auto, auto) {}), isTaken) << size;
  }
}

TEST(XmppServers, AreNamedAsApplicationsNameThem) {
  struct Case {
    std::string text;
    std::optional<ZarXmppScheme> scheme;
    std::string host{};
    std::uint16_t port = 0;
  };
  for (const Case& c : {Case{"Meet.example", ZarXmppScheme::Wss, "meet.example"},
                        {"wss://meet.example:8443", ZarXmppScheme::Wss, "meet.example", 8443},
                        {"WS://[::1]:5280", ZarXmppScheme::Ws, "::1", 5280},
                        {"xmpp://meet.example", ZarXmppScheme::Xmpp, "meet.example"},
                        {"https://meet.example", std::nullopt},
                        {"wss://", std::nullopt},
                        {"meet.example:port", std::nullopt}}) {
    const auto server = ZarXmppServerParse(c.text);
    ASSERT_EQ(server.has_value(), c.scheme.has_value()) << c.text;
    if (!server) continue;
    EXPECT_EQ(server->scheme, c.scheme) << c.text;
    EXPECT_EQ(server->host, c.host);
    EXPECT_EQ(server->port, c.port);
  }
  EXPECT_THAT(ZarXmppResourceConstruct("endpoint"), testing::MatchesRegex("endpoint_[0-9A-F]{16}"));
  EXPECT_NE(ZarXmppResourceConstruct("endpoint"), ZarXmppResourceConstruct("endpoint"));
}

TEST(XmppAnswers, ComeFromWhomWasAsked) {
  struct Case {
    std::string from, to;
    bool can;
  };
  const std::string own = "ann@localhost/desk";
  for (const Case& c : {Case{"ROOM@muc.localhost/Bob", "room@muc.localhost/Bob", true},
                        {"room@muc.localhost/eve", "room@muc.localhost/Bob", false},
                        {"room@muc.localhost/bob", "room@muc.localhost/Bob", false},
                        {"", "ann@localhost", true},
                        {"ann@localhost", "", true},
                        {"localhost", "", true},
                        {"", "room@muc.localhost", false},
                        {"eve@localhost", "", false},
                        {"localhost", "ann@localhost", false}})
    EXPECT_EQ(ZarXmppCanAnswer(c.from, c.to, own), c.can) << c.from << " for " << c.to;
}
