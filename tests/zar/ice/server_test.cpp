// The binding request and the TURN client, against a server that the test plays.

#include <deque>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/kit/manualclock.h"
#include "zar/ice/binding.h"
#include "zar/ice/stun.h"
#include "zar/ice/turn.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using Attribute = ZarStunAttribute;
using Method = ZarStunMethod;

namespace {

/// Of every datagram.
constexpr ovra5::Clock::Time kArrival{7s};

/// Transport, socket and connection in one. What is posted runs when the test says so.
struct Wire final : ZarTransport, ZarSocket, ZarConnection, std::enable_shared_from_this<Wire> {
  const std::string& name() const override { return called; }
  bool isReliable() const override { return isStream; }
  bool keepsMessages() const override { return !isStream; }
  std::shared_ptr<ZarSocket> createSocket(const ZarTransportAddress&) override { return shared_from_this(); }
  std::shared_ptr<ZarConnection> connect(const ZarTransportAddress&) override { return shared_from_this(); }
  bool listen(std::function<void(std::shared_ptr<ZarConnection>)>) override { return false; }
  void stopListening() override {}
  bool reaches(const ZarTransportAddress&) const override { return true; }
  void setDscp(int) override {}
  ZarTransportAddress localAddress() const override { return {}; }
  ZarTransportAddress remoteAddress() const override { return {}; }
  void close() override { closed = true; }
  void post(std::function<void()> task) override { posted.push_back(std::move(task)); }
  void start(std::weak_ptr<ZarReceiver> to) override {
    receiver = to;
    post([to] { to.lock()->connected(0); });
  }
  bool send(std::span<const std::string_view> parts) override {
    ZarBytes& whole = sent.emplace_back();
    for (const auto part : parts) whole.insert(whole.end(), part.begin(), part.end());
    return true;
  }

  std::size_t backlog() const override { return waiting; }

  void run() {
    for (; !posted.empty(); posted.pop_front()) posted.front()();
  }
  /// A stream hands it over byte by byte.
  void say(ZarByteView bytes) {
    if (!isStream) receiver.lock()->receivedDatagram(ZarAsText(bytes), kArrival);
    for (std::size_t at = 0; isStream && at < bytes.size() && !closed; ++at)
      receiver.lock()->received(ZarAsText(bytes.subspan(at, 1)));
    run();
  }

  std::string called = "wire";
  bool isStream = false, closed = false;
  std::size_t waiting = 0;
  std::weak_ptr<ZarReceiver> receiver;
  std::deque<std::function<void()>> posted;
  std::deque<ZarBytes> sent;
};

struct Events final : ZarReceiver {
  void connected(int status) override { seen.push_back("connected " + std::to_string(status)); }
  void received(std::string_view data) override { seen.emplace_back(data); }
  void receivedDatagram(std::string_view data, ovra5::Clock::Time arrival) override {
    received(data);
    timed += arrival == kArrival;
  }
  void closed(int status) override { seen.push_back("closed " + std::to_string(status)); }
  std::vector<std::string> seen;
  int timed = 0;
};

class Server : public testing::Test {
 protected:
  void TearDown() override { wire->posted.clear(); }

  void pass(std::chrono::milliseconds time) {
    for (; time > 0ms; time -= 100ms) {
      clock->advance(100ms);
      wire->run();
    }
  }

  ZarBytes takeBytes() {
    wire->run();
    ZarBytes bytes = wire->sent.at(0);
    wire->sent.pop_front();
    return bytes;
  }

  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const std::shared_ptr<Wire> wire = std::make_shared<Wire>();
};

TEST_F(Server, ABindingIsRepeatedAndTimedFromItsFirstTransmission) {
  std::vector<std::optional<ZarStunAnswer>> answers;
  const auto binding = ZarStunBindingStart(wire, clock, [&](auto answer) { answers.push_back(answer); });
  const ZarBytes request = takeBytes();
  pass(700ms);
  EXPECT_EQ(takeBytes(), request);
  wire->say(ZarStunWrite({.kind = ZarStunClass::Success}));
  ZarStunMessage answer{.kind = ZarStunClass::Success, .id = ZarStunRead(request)->id};
  wire->say(ZarStunWrite(answer.addAddress(Attribute::XorMappedAddress, {"127.0.0.9", 9})));
  pass(60s);
  ASSERT_EQ(answers.size(), 1u);
  EXPECT_EQ(answers[0]->roundTrip, 700ms);
  EXPECT_EQ(answers[0]->mapped, (ZarHostAndPort{"127.0.0.9", 9}));
  EXPECT_TRUE(wire->sent.empty());
}

TEST_F(Server, ABindingGivesUpOnSilence) {
  int failures = 0;
  const auto binding = ZarStunBindingStart(wire, clock, [&](auto answer) { failures += !answer; });
  wire->run();
  pass(39400ms);
  EXPECT_EQ(std::pair(wire->sent.size(), failures), std::pair(7ul, 0));
  pass(100ms);
  EXPECT_EQ(failures, 1);
}

class Turn : public Server, public testing::WithParamInterface<bool> {
 protected:
  Turn() {
    wire->isStream = GetParam();
    const auto turn = ZarTurnTransportConstruct({{wire, "server", 0, nullptr}, "user", "secret"}, clock);
    socket = turn->createSocket({turn, "", 0, nullptr});
    socket->open([this](int status) { opened.push_back(status); });
  }

  /// The next request, which must be signed with `nonce` unless that is empty.
  ZarStunMessage expect(Method method, const std::string& nonce) {
    const ZarBytes bytes = takeBytes();
    const ZarStunMessage request = ZarStunRead(bytes).value();
    EXPECT_EQ(request.method, method);
    EXPECT_EQ(request.text(Attribute::Nonce).value_or(""), nonce);
    EXPECT_EQ(ZarStunIsSignedBy(bytes, key), !nonce.empty());
    return request;
  }
  void refuse(const ZarStunMessage& request, int code, const std::string& nonce = "again") {
    ZarStunMessage answer{ZarStunClass::Error, request.method, request.id};
    wire->say(
        ZarStunWrite(answer.addError(code, "").addText(Attribute::Realm, "realm").addText(Attribute::Nonce, nonce)));
  }
  void grant(const ZarStunMessage& request, ZarByteView signedWith) {
    ZarStunMessage answer{ZarStunClass::Success, request.method, request.id};
    answer.addAddress(Attribute::XorRelayedAddress, {"127.0.0.5", 5000}).add32(Attribute::Lifetime, lifetime);
    wire->say(ZarStunWrite(answer, signedWith));
  }
  void allocate() {
    refuse(expect(Method::Allocate, ""), 401, "first");
    const ZarStunMessage request = expect(Method::Allocate, "first");
    grant(request, ZarAsBytes("a forger's key"));
    EXPECT_TRUE(opened.empty());
    grant(request, key);
    ASSERT_THAT(opened, ElementsAre(0));
  }

  const ZarSecretBytes key = ZarStunLongTermKey("user", "realm", "secret");
  const ZarHostAndPort peerAddress{"127.0.0.7", 7000};
  const std::shared_ptr<Events> events = std::make_shared<Events>();
  std::shared_ptr<ZarSocket> socket;
  std::vector<int> opened;
  std::uint32_t lifetime = 600;
};
INSTANTIATE_TEST_SUITE_P(, Turn, testing::Bool(), [](auto info) { return info.param ? "Stream" : "Datagrams"; });

TEST_P(Turn, CarriesDataRenewsInTimeAndGivesTheAllocationBack) {
  allocate();
  EXPECT_EQ(ZarTransportAddressFormat(socket->localAddress()), "127.0.0.5:5000");
  auto peer = socket->connect({nullptr, peerAddress.host, peerAddress.port, nullptr});
  peer->start(events);
  const ZarStunMessage bind = expect(Method::ChannelBind, "first");
  EXPECT_EQ(bind.address(Attribute::XorPeerAddress), peerAddress);
  peer->send("early");
  EXPECT_EQ(expect(Method::Send, "").text(Attribute::Data), "early");
  grant(bind, key);
  peer->send("x");
  EXPECT_EQ(takeBytes(), GetParam() ? (ZarBytes{0x40, 0, 0, 1, 'x', 0, 0, 0}) : (ZarBytes{0x40, 0, 0, 1, 'x'}));
  wire->waiting = 1 << 20;
  EXPECT_FALSE(peer->send("late"));
  wire->waiting = 0;
  wire->say(ZarBytes{0x40, 1, 0, 2, 'n', 'o', 0, 0});
  wire->say(ZarBytes{0x40, 0, 0, 2, 'h', 'i', 0, 0});

  pass(4min);
  const ZarStunMessage refresh = expect(Method::Refresh, "first"), rebind = expect(Method::ChannelBind, "first");
  EXPECT_EQ(rebind.number32(Attribute::ChannelNumber), 0x4000'0000u);
  grant(rebind, key);
  refuse(refresh, 438, "second");
  grant(expect(Method::Refresh, "second"), key);
  pass(1min);
  EXPECT_THAT(events->seen, ElementsAre("connected 0", "hi"));
  EXPECT_EQ(events->timed, GetParam() ? 0 : 1);

  peer.reset();
  socket.reset();
  EXPECT_EQ(expect(Method::Refresh, "second").number32(Attribute::Lifetime), 0u);
  EXPECT_TRUE(wire->closed);
}

TEST_P(Turn, HandsOnAStrangerAndClosesItWhenTheAllocationIsLost) {
  allocate();
  std::shared_ptr<ZarConnection> stranger;
  socket->listen([&](auto connection) { (stranger = connection)->start(events); });
  wire->run();
  ZarStunMessage data{ZarStunClass::Indication, Method::Data};
  wire->say(ZarStunWrite(data.addAddress(Attribute::XorPeerAddress, peerAddress).addText(Attribute::Data, "knock")));
  ASSERT_TRUE(stranger);
  EXPECT_EQ(stranger->remoteAddress().port, peerAddress.port);
  pass(4min + 40s);
  EXPECT_EQ(wire->sent.size(), GetParam() ? 1u : 7u);
  EXPECT_THAT(events->seen, ElementsAre("knock", "closed " + std::to_string(ETIMEDOUT)));
  EXPECT_EQ(events->timed, GetParam() ? 0 : 1);
  EXPECT_FALSE(stranger->send("late"));
}

TEST_P(Turn, OutlivesAForbiddenPeerAndAShortLifetime) {
  lifetime = 60;
  allocate();
  const auto peer = socket->connect({nullptr, peerAddress.host, peerAddress.port, nullptr});
  peer->start(events);
  refuse(expect(Method::ChannelBind, "first"), 403);
  EXPECT_THAT(events->seen, ElementsAre("connected 0", "closed " + std::to_string(ECONNREFUSED)));
  pass(30s);
  expect(Method::Refresh, "first");
}

TEST_P(Turn, DoesNotTryWrongCredentialsAgain) {
  refuse(expect(Method::Allocate, ""), 401, "first");
  refuse(expect(Method::Allocate, "first"), 401);
  EXPECT_THAT(opened, ElementsAre(EACCES));
}

TEST_P(Turn, IsNotKeptSpinningByEverNewNonces) {
  refuse(expect(Method::Allocate, ""), 401);
  for (int i = 0; i < 10 && opened.empty(); ++i) refuse(expect(Method::Allocate, "again"), 438);
  EXPECT_THAT(opened, ElementsAre(ECONNREFUSED));
}

}  // namespace
