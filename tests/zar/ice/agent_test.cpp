#include "zar/ice/agent.h"

#include <functional>
#include <map>

#include <gtest/gtest.h>

using namespace std::chrono_literals;
using State = ZarIceAgent::State;
using Type = ZarCandidate::Type;

namespace {

/// Two agents, each with a direct socket (port 1) and a relayed one (port 2), and 10 ms between them.
class Ice : public testing::Test {
 protected:
  struct End {
    End(const std::string& host, std::uint64_t tieBreaker)
        : host(host),
          candidates{{.host = host, .port = 1, .priority = ZarIcePriority(Type::Host, 0, 0)},
                     {.host = host, .port = 2, .priority = ZarIcePriority(Type::Relayed, 1, 0), .type = Type::Relayed}},
          agent(credentials, {{1, 0, candidates[0]}, {2, 0, candidates[1]}}, tieBreaker) {}

    std::string host;
    std::vector<ZarCandidate> candidates;
    ZarIceCredentials credentials = ZarIceCredentialsGenerate();
    ZarIceAgent agent;
    std::vector<ZarIceRoute> trusted;
    std::vector<ZarBytes> sent;
    int signsOfLife = 0;
  };

  End& other(const End& end) { return &end == &left ? right : left; }

  void apply(End& end, ZarIceAgent::Actions actions) {
    end.trusted.insert(end.trusted.end(), actions.trust.begin(), actions.trust.end());
    end.signsOfLife += actions.isAlive;
    for (const auto& [route, datagram] : actions.send) {
      end.sent.push_back(datagram);
      if (route.remote.host != other(end).host || drops(route)) continue;
      const ZarIceRoute back{route.remote.port, {end.host, static_cast<std::uint16_t>(route.base)}};
      underWay.emplace(now + 10ms, [this, &to = other(end), back, datagram = datagram] {
        apply(to, to.agent.receive(back, datagram, now));
      });
    }
  }

  void connect(End& end, bool controlling) {
    apply(end, end.agent.connect(other(end).credentials, {other(end).candidates}, controlling, now));
  }

  void run(std::chrono::milliseconds duration) {
    for (const auto end = now + duration; now < end;) {
      now += 1ms;
      while (!underWay.empty() && underWay.begin()->first <= now) underWay.extract(underWay.begin()).mapped()();
      for (End* side : {&left, &right})
        if (const auto due = side->agent.nextTick(); due && *due <= now) apply(*side, side->agent.tick(now));
    }
  }

  /// The left and the right port of the pair on which both agree.
  std::pair<unsigned, unsigned> agreedPorts() {
    EXPECT_EQ(std::pair(left.agent.state(), right.agent.state()), std::pair(State::Connected, State::Connected));
    const ZarIceRoute ours = left.agent.selection(0).value().route, theirs = right.agent.selection(0).value().route;
    EXPECT_EQ(ours.base, theirs.remote.port);
    EXPECT_EQ(theirs.base, ours.remote.port);
    return {ours.base, theirs.base};
  }

  ZarIceAgent::Time now = ZarIceAgent::Time() + 1h;
  std::multimap<ZarIceAgent::Time, std::function<void()>> underWay;
  std::function<bool(const ZarIceRoute&)> drops = [](auto&) { return false; };
  End left{"127.0.0.1", 5}, right{"127.0.0.2", 9};
};

class IceRoles : public Ice, public testing::WithParamInterface<std::tuple<bool, bool, int>> {};
INSTANTIATE_TEST_SUITE_P(, IceRoles, testing::Combine(testing::Bool(), testing::Bool(), testing::Values(0, 700)));

TEST_P(IceRoles, TakeTheDirectPairWhoeverClaimsWhatAndWhen) {
  const auto [leftControls, rightControls, rightIsLate] = GetParam();
  connect(left, leftControls);
  run(std::chrono::milliseconds(rightIsLate));
  EXPECT_FALSE(right.agent.selection(0));
  connect(right, rightControls);
  run(100ms);
  EXPECT_EQ(agreedPorts(), std::pair(1u, 1u));
  EXPECT_EQ(left.agent.isControlling(), leftControls && !rightControls) << "in a conflict the greater number controls";
  EXPECT_NE(left.agent.isControlling(), right.agent.isControlling());
}

TEST_F(Ice, WhatCameEarlyOutlastsTheNewsOfAnOlderName) {
  connect(left, true);
  run(700ms);
  apply(right, right.agent.connect(ZarIceCredentialsGenerate(), {left.candidates}, false, now));
  run(50ms);
  connect(right, false);
  run(1s);
  EXPECT_EQ(agreedPorts(), std::pair(1u, 1u)) << "the nomination isn't repeated";
}

TEST_F(Ice, WaitsALittleForADirectPairThenTakesTheRelay) {
  for (const auto blocked : {500ms, 5000ms}) {
    drops = [&, until = now + blocked](const ZarIceRoute& route) {
      return route.base == 1 && route.remote.port == 1 && now < until;
    };
    connect(left, true);
    connect(right, false);
    run(1200ms);
    EXPECT_EQ(agreedPorts(), std::pair(1u, blocked < 1s ? 1u : 2u));
  }
}

TEST_F(Ice, TakesUpTheAddressesThatAreNamedLater) {
  const ZarCandidate nobody{.host = "127.0.0.9", .port = 1, .priority = 1};
  apply(left, left.agent.connect(right.credentials, {{nobody}}, true, now));
  run(9s);
  auto all = right.candidates;
  all.push_back(nobody);
  apply(left, left.agent.addCandidates({all}, now));
  run(2s);
  ASSERT_EQ(left.agent.state(), State::Connected);
  EXPECT_EQ(left.agent.selection(0)->route.remote.port, 1);
}

TEST_F(Ice, AnOutageDuringTheNominationDoesNotCostTheDirectPair) {
  drops = [&, begun = now](auto&) { return now > begun + 15ms && now < begun + 4500ms; };
  connect(left, true);
  connect(right, false);
  run(7s);
  EXPECT_EQ(agreedPorts(), std::pair(1u, 1u));
}

TEST_F(Ice, FindsAnEndBehindAddressTranslationThroughLoss) {
  left.candidates = {{.host = "127.9.9.9", .port = 1}, {.host = "name.invalid", .port = 1}, {"TCP", "127.0.0.1", 1}};
  drops = [count = 0](auto&) mutable { return ++count % 3 == 1; };
  connect(left, true);
  connect(right, false);
  run(5s);
  agreedPorts();
  EXPECT_EQ(right.agent.selection(0)->remote.type, Type::PeerReflexive);
}

TEST_F(Ice, AsksOnThePathInUseWhetherItStillLeadsBothWays) {
  connect(left, true);
  connect(right, false);
  run(1s);
  const auto signsOfLife = [&] {
    left.signsOfLife = 0;
    run(30s);
    EXPECT_EQ(agreedPorts(), std::pair(1u, 1u));
    return left.signsOfLife;
  };
  EXPECT_EQ(signsOfLife(), 6);

  drops = [&, before = left.sent.size()](const ZarIceRoute& route) {
    EXPECT_LE(left.sent.size(), before + 12) << "a far end that never answers is asked no more often";
    return route.remote.host == left.host;
  };
  EXPECT_EQ(signsOfLife(), 0);

  drops = [](auto&) { return false; };
  left.host = "127.0.0.3";  // the router at home has got another address, but media still go to the old one
  EXPECT_EQ(signsOfLife(), 0);
}

TEST_F(Ice, AWrongPasswordIsNeitherAnsweredNorTrusted) {
  right.credentials.password = "not the one that it has";
  connect(left, true);
  run(9999ms);
  EXPECT_EQ(left.agent.state(), State::Checking);
  run(1ms);
  EXPECT_EQ(left.agent.state(), State::Failed);
  EXPECT_TRUE(right.sent.empty() && right.trusted.empty() && left.trusted.empty());
}

TEST_F(Ice, ACheckCountsOnlyBetweenTheTwoNamesInForce) {
  const std::string name = std::exchange(right.credentials.ufrag, "somebody");
  connect(left, true);
  run(100ms);
  EXPECT_TRUE(right.sent.empty());

  right.credentials.ufrag = name;
  connect(left, true);
  run(100ms);
  EXPECT_FALSE(right.sent.empty());
  left.credentials.ufrag = "restarted";
  connect(right, false);
  EXPECT_TRUE(right.trusted.empty()) << "the early checks belonged to an older attempt";
}

TEST_F(Ice, BothRolesCheckThePairsInOneOrder) {
  std::vector<std::pair<unsigned, unsigned>> ofLeft, ofRight;  // the left and the right port
  drops = [&](const ZarIceRoute& route) {
    if (route.remote.host == right.host) ofLeft.emplace_back(route.base, route.remote.port);
    if (route.remote.host == left.host) ofRight.emplace_back(route.remote.port, route.base);
    return true;
  };
  connect(left, true);
  connect(right, false);
  run(90ms);
  EXPECT_EQ(ofLeft, (decltype(ofLeft){{1, 1}, {1, 2}, {2, 1}, {2, 2}}));
  EXPECT_EQ(ofRight, ofLeft);
}

TEST_F(Ice, FailsOnlyWithTheRouteInUse) {
  connect(left, true);
  connect(right, false);
  run(100ms);
  left.agent.lose({2, {right.host, 1}});
  EXPECT_EQ(left.agent.state(), State::Connected);
  left.agent.lose({1, {right.host, 1}});
  EXPECT_EQ(left.agent.state(), State::Failed);
}

TEST_F(Ice, AnAnswerCountsOnlyFromWhereItWasAskedAndWhenItIsSigned) {
  drops = [](auto&) { return true; };
  connect(left, true);
  ZarStunMessage answer{.kind = ZarStunClass::Success, .id = ZarStunRead(left.sent.at(0))->id};
  answer.addAddress(ZarStunAttribute::XorMappedAddress, {left.host, 1});
  const ZarBytes good = ZarStunWrite(answer, ZarAsBytes(right.credentials.password));
  const ZarIceRoute asked{1, {right.host, 1}};
  EXPECT_TRUE(left.agent.receive(asked, ZarStunWrite(answer), now).trust.empty());
  EXPECT_TRUE(left.agent.receive({1, {right.host, 2}}, good, now).trust.empty());
  EXPECT_EQ(left.agent.receive(asked, good, now).trust, std::vector{asked});
}

TEST_F(Ice, ACheckReplayedFromEverNewAddressesNeitherMovesThePathNorFillsMemory) {
  connect(left, true);
  connect(right, false);
  run(100ms);
  const auto nomination = std::ranges::find_if(left.sent, [](const ZarBytes& sent) {
    return ZarStunRead(sent)->find(ZarStunAttribute::UseCandidate).has_value();
  });
  int kept = 0;
  for (std::uint16_t port = 1; port <= 500; ++port) {
    const ZarIceRoute route{1, {"127.6.6.6", port}};
    apply(right, right.agent.receive(route, *nomination, now));
    kept += right.agent.uses(route);
  }
  run(10s);
  EXPECT_LE(kept, 100);
  EXPECT_EQ(right.agent.selection(0)->route, (ZarIceRoute{1, {left.host, 1}}));
}

}  // namespace
