#include "base/bytes/base64.h"
#include "tests/kit/faketransport.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/recordingreceiver.h"
#include "zar/conferenceserver/webproxy/negotiate.h"
#include "zar/conferenceserver/webproxy/webproxytransport.h"

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Its tokens are "first", then the challenge with a "!".
struct FakeNegotiate : ZarCsWebProxyNegotiate, ZarCsWebProxyNegotiate::Session {
  std::unique_ptr<ZarCsWebProxyNegotiate::Session> begin(const std::string& host) override {
    EXPECT_EQ(host, "proxy.example");
    return std::make_unique<FakeNegotiate>();
  }
  std::optional<Token> next(ZarByteView challenge) override {
    const auto text = std::exchange(isFirst, false) ? "first"s : std::string(ZarAsText(challenge)) + '!';
    if (text == "bad!") return std::nullopt;
    return Token{ZarSecretBytes(text.begin(), text.end()), false};
  }
  bool isFirst = true;
};

struct Bench {
  explicit Bench(const char* authInfo)
      : proxy(ZarCsWebProxyTransportConstruct(below, {.host = "proxy.example", .port = 3128, .authInfo = authInfo}, {},
                                              std::make_shared<test::ManualClock>(),
                                              std::make_shared<FakeNegotiate>())) {}

  /// Lets the newest connection to the proxy succeed, and tells what was presented on it since the last call: "new" for
  /// a new connection, then "-" or the first letters of the credential.
  std::string request() {
    const auto connection = below->made().back();
    std::string seen;
    if (connection != last) {
      EXPECT_TRUE(!last || last->closed);
      EXPECT_EQ(ZarTransportAddressFormat(connection->remote), "proxy.example:3128");
      (last = connection)->succeed();
      seen = "new ";
    }
    const std::string start = "CONNECT [2001:db8::1]:443 HTTP/1.0\r\nProxy-Connection: keep-alive\r\n";
    const auto text = std::exchange(connection->raw, {});
    if (text == start + "\r\n") return seen + '-';
    EXPECT_THAT(text, testing::StartsWith(start + "Proxy-Authorization: "));
    EXPECT_THAT(text, testing::EndsWith("\r\n\r\n"));
    const auto credential = text.substr(start.size() + 21, text.size() - start.size() - 25);
    return seen + credential.substr(0, credential.starts_with("NTLM") ? 17 : credential.npos);
  }

  const std::shared_ptr<test::FakeTransport> below = std::make_shared<test::FakeTransport>();
  const std::shared_ptr<ZarTransport> proxy;
  std::shared_ptr<test::FakeConnection> last;
};

std::string demand(const std::vector<std::string>& schemes, const std::string& body = {}) {
  std::string text = "HTTP/1.1 407 Proxy Authentication Required\r\nServer: any\r\n";
  for (const auto& scheme : schemes) text += "Proxy-Authenticate: " + scheme + "\r\n";
  return text + "\r\n" + body;
}

const std::string kOpen = "HTTP/1.0 200 Connection established\r\n\r\nbehind";
const std::string kErrorPage =
    "<h1>HTTP 407</h1><a href=\"mailto:admin?body=HTTP%20Request\">Ask</a><pre>CONNECT / HTTP/1.0\r\n\r\n</pre>\n";
const std::string kChallenge = ZarBase64Encode(
    ZarAsBytes("NTLMSSP\0\2\0\0\0"s + std::string(10, '\0') + "\x08\0challeng"s + std::string(16, '\0')));
const std::string kBasic = "new Basic dXNlcjpzZWNyZXQ=", kNtlm1 = "new NTLM TlRMTVNTUAAB", kNtlm3 = "NTLM TlRMTVNTUAAD";
const std::string kFirst = "new Negotiate Zmlyc3Q=";
constexpr char kLogin[] = "user:secret";

}  // namespace

TEST(WebProxy, AnswersEveryKindOfProxy) {
  struct Turn {
    std::string request, answer;
  };
  struct Case {
    const char* name;
    const char* authInfo;
    std::vector<Turn> turns;
    int status;
  };
  std::vector<Turn> inTurn{{"new -", demand({"Basic"})}};
  for (int i = 0; i < 7; ++i) inTurn.push_back({i % 2 ? kNtlm1 : kBasic, demand({i % 2 ? "Basic" : "NTLM"})});
  const Case cases[] = {
      {"open at once", "", {{"new -", kOpen}}, 0},
      {"noise first", "", {{"new -", "\r\nHTT " + kOpen}}, 0},
      {"Basic", kLogin, {{"new -", demand({"Digest x", "bAsIc realm=\"r\"", "NTLM"})}, {kBasic, kOpen}}, 0},
      {"a list in one line",
       kLogin,
       {{"new -", demand({"Digest realm=\"a, Basic\", nonce=\"n\", Negotiate, Basic realm=\"r\""})}, {kBasic, kOpen}},
       0},
      {"NTLM, with a body",
       kLogin,
       {{"new -", demand({"Negotiate", "NTLM"})},
        {kNtlm1, demand({"NTLM " + kChallenge}, kErrorPage)},
        {kNtlm3, kOpen}},
       0},
      {"Negotiate",
       "",
       {{"new -", demand({"Basic", "Negotiate"})},
        {kFirst, demand({"Negotiate c2Vjb25k"})},
        {"Negotiate c2Vjb25kIQ==", kOpen}},
       0},
      {"a folded header in small letters",
       kLogin,
       {{"new -", "HTTP/1.1 407 No\r\nproxy-authenticate:\tBasic\r\n realm=\"r\"\r\n\r\n"}, {kBasic, kOpen}},
       0},
      {"200 in the reason",
       "",
       {{"new -", "HTTP/1.1 403 Rule 200 forbids it\r\n\r\n"}},
       kZarCsWebProxyUnexpectedStatus},
      {"407 in the reason", kLogin, {{"new -", "HTTP/1.1 502 Not 407 or 401\r\n\r\n"}}, kZarCsWebProxyUnexpectedStatus},
      {"an endless head",
       "",
       {{"new -", "HTTP/1.1 200 OK\r\nX: " + std::string(66'000, 'x')}},
       kZarCsWebProxyResponseTooLong},
      {"a wrong password",
       kLogin,
       {{"new -", demand({"Basic"})}, {kBasic, demand({"Basic realm=\"r\""})}},
       kZarCsWebProxyAuthRefused},
      {"a wrong password, as 401",
       kLogin,
       {{"new -", demand({"NTLM"})}, {kNtlm1, demand({"NTLM " + kChallenge})}, {kNtlm3, "HTTP/1.1 401 No\r\n\r\n"}},
       kZarCsWebProxyAuthRefused},
      {"schemes in turn", kLogin, inTurn, kZarCsWebProxyAuthRefused},
      {"no login", "", {{"new -", demand({"Basic", "NTLM"})}}, kZarCsWebProxyAuthInfoRequired},
      {"no scheme of ours", kLogin, {{"new -", demand({"Negotiate", "Basically"})}}, kZarCsWebProxyNoScheme},
      {"an empty demand", kLogin, {{"new -", demand({" "})}}, kZarCsWebProxyMalformedResponse},
      {"a challenge that is no Base64", kLogin, {{"new -", demand({"NTLM ?"})}}, kZarCsWebProxyMalformedResponse},
      {"a short challenge",
       kLogin,
       {{"new -", demand({"NTLM"})}, {kNtlm1, demand({"NTLM AAAA"})}},
       kZarCsWebProxyNtlmFailed},
      {"no token",
       "",
       {{"new -", demand({"Negotiate"})}, {kFirst, demand({"Negotiate YmFk"})}},
       kZarCsWebProxyNegotiateFailed},
  };
  const test::StackLog log;
  for (const Case& c : cases) {
    for (const std::size_t step : {100'000, 1}) {
      SCOPED_TRACE(c.name + " in steps of "s + std::to_string(step));
      Bench bench(c.authInfo);
      const test::Caller caller(bench.proxy, "2001:db8::1", 443);
      caller.connection->send("queued");
      for (const auto& [request, answer] : c.turns) {
        EXPECT_EQ(bench.request(), request);
        for (std::size_t at = 0; at < answer.size(); at += step) bench.last->bytes(answer.substr(at, step));
      }
      const auto record = caller.heard->record();
      EXPECT_THAT(record.connected, ElementsAre(c.status));
      EXPECT_EQ(record.text, c.status ? "" : "behind");
      EXPECT_EQ(bench.last->raw, c.status ? "" : "queued");
      EXPECT_EQ(bench.last->closed, c.status != 0);
    }
  }
  EXPECT_THAT(log.text(), HasSubstr("Proxy-Authenticate: NTLM ***"));
  for (const char* secret : {"secret", "dXNlcjpzZWNyZXQ", "TlRMTVNT", "Zmlyc3Q", "c2Vjb25k", "realm"})
    EXPECT_EQ(log.text().find(secret), std::string::npos) << secret;
}

TEST(WebProxy, BeginsWithTheSchemeThatWorkedLast) {
  Bench bench(kLogin);
  test::Caller first(bench.proxy, "2001:db8::1", 443);
  bench.request();
  bench.last->bytes(demand({"Basic"}));
  bench.last->hangUp();  // as many proxies do after their demand; the next request needs a new connection
  bench.request();
  bench.last->bytes(kOpen);
  first.connection = nullptr;
  const test::Caller second(bench.proxy, "2001:db8::1", 443);
  EXPECT_EQ(bench.request(), kBasic);
  EXPECT_THAT(first.heard->record().connected, ElementsAre(0));
}

TEST(WebProxy, NeverAnswersAChallengeTheSameWayTwice) {
  const auto answer = [] {
    Bench bench(kLogin);
    const test::Caller caller(bench.proxy, "2001:db8::1", 443);
    for (const auto& scheme : {"NTLM"s, "NTLM " + kChallenge}) {
      bench.request();
      bench.last->bytes(demand({scheme}));
    }
    return bench.last->raw;
  };
  EXPECT_NE(answer(), answer());
}

TEST(WebProxy, SaysNothingMoreToWhoHasClosed) {
  struct Quitter : test::RecordingReceiver {
    void connected(int) override { connection->close(); }
    std::shared_ptr<ZarConnection> connection;
  };
  Bench bench("");
  const auto quitter = std::make_shared<Quitter>();
  quitter->connection = bench.proxy->createSocket({})->connect({bench.proxy, "2001:db8::1", 443, nullptr});
  quitter->connection->start(quitter);
  bench.request();
  bench.last->bytes(kOpen);
  EXPECT_TRUE(bench.last->closed);
  EXPECT_EQ(quitter->record().text, "");
}

TEST(WebProxy, LetsNoTargetWriteIntoTheRequest) {
  for (const char* host : {"a\r\nHost: b", "a b", "a\x7f"}) {
    const Bench bench("");
    const test::Caller caller(bench.proxy, host, 443);
    bench.below->made()[0]->succeed();
    EXPECT_EQ(caller.heard->awaitConnected(), kZarCsWebProxyBadTarget);
    EXPECT_EQ(bench.below->made()[0]->raw, "");
  }
  EXPECT_EQ(Bench("no colon").proxy, nullptr);
}

TEST(WebProxy, ClosesAStreamThatWouldHaveAHole) {
  for (const bool isQueued : {true, false}) {
    Bench bench("");
    const test::Caller caller(bench.proxy, "2001:db8::1", 443);
    bench.request();
    if (isQueued) caller.connection->send("queued");
    bench.last->broken = isQueued;
    bench.last->bytes(kOpen);
    bench.last->broken = true;
    EXPECT_FALSE(caller.connection->send("later"));
    EXPECT_EQ(isQueued ? caller.heard->awaitConnected() : caller.heard->awaitClosed(), ENOBUFS);
  }
}

TEST(WebProxy, NegotiatesWithTheSystemsLibrary) {
  setenv("KRB5CCNAME", "FILE:/nowhere", 1);
  const auto negotiate = ZarCsWebProxyNegotiateInit();
  ASSERT_TRUE(negotiate);
  EXPECT_EQ(negotiate->begin("::1"), nullptr);
  const auto session = negotiate->begin("localhost");
  ASSERT_TRUE(session);
  EXPECT_FALSE(session->next({})) << "nobody is logged in to a realm";
}
