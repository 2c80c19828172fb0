// What a meeting looks like from the network, and what it does in a hostile one.
#include <arpa/inet.h>
#include <linux/if_ether.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <iostream>
#include <thread>

#include "base/bytes/base64.h"
#include "platform/claim/claim.h"
#include "tests/kit/homenetwork.h"
#include "tests/kit/networknamespace.h"
#include "tests/kit/sockets.h"
#include "tests/meeting/attendees.h"

using namespace std::chrono_literals;

namespace {

using MeetingInANetwork = test::MeetingTest;

/// Every IP packet of this network.
class Wiretap {
 public:
  // The thread must have ended before the socket is closed, since it polls and reads it.
  ~Wiretap() {
    stop();
    close(socket_);
  }

  // Assigning an empty `jthread` asks the old one to stop and joins it, so nobody writes to the
  // packets any more. Further calls return the same packets. The reference is valid as long as the
  // wiretap.
  const std::vector<std::string>& stop() {
    thread_ = {};
    return packets_;
  }

 private:
  void listen(const std::stop_token& end) {
    // 131,072 bytes, more than the 65,535 that an IPv4 packet can have, so none is cut short.
    std::string packet(1 << 17, 0);
    // The time-out of 50 ms lets the loop notice a request to stop on a quiet network.
    for (pollfd wanted{socket_, POLLIN, 0}; !end.stop_requested();) {
      if (poll(&wanted, 1, 50) > 0)
        packets_.push_back(packet.substr(0, recv(socket_, packet.data(), packet.size(), 0)));
    }
  }

  // `SOCK_DGRAM` takes off the link layer's header, so each packet begins with its IP header. The
  // offsets below count from there. Opening such a socket needs the right to use raw ones.
  const int socket_ = socket(AF_PACKET, SOCK_DGRAM | SOCK_CLOEXEC, htons(ETH_P_IP));
  std::vector<std::string> packets_;
  // Must stay the last member: the thread starts at once and uses the two above, which are
  // initialized in the order of their declaration.
  std::jthread thread_{[this](const std::stop_token& end) { listen(end); }};
};

// Offsets from the start of the IP packet. The port lies 2 bytes into the TCP header, behind an IP
// header of 20 bytes without options.
constexpr std::size_t kProtocol = 9, kDestinationPort = 22;

/// The bytes of TCP that went to this port.
double bytesTo(std::uint16_t port, const std::vector<std::string>& packets) {
  double bytes = 0;
  for (const auto& packet : packets) {
    const auto at = ZarAsBytes(packet);
    // Ports travel with the high byte first: 443 comes as 1 and 187, and 1 << 8 | 187 is 443
    // again. The whole packet is counted, headers included.
    if (at[kProtocol] == IPPROTO_TCP && (at[kDestinationPort] << 8 | at[kDestinationPort + 1]) == port)
      bytes += at.size();
  }
  return bytes;
}

/// The first byte that each RTP packet carries, by its source's four bytes.
std::map<std::string, std::vector<std::uint8_t>> firstBytesOfMedia(const std::vector<std::string>& packets) {
  // RTP begins behind 20 bytes of IP and 8 of UDP. The other offsets count from the start of the
  // RTP header.
  constexpr std::size_t kRtp = 28, kSource = 8, kRtpHeader = 12, kExtensionHeader = 4;
  std::map<std::string, std::vector<std::uint8_t>> bytes;
  for (const auto& packet : packets) {
    const auto at = ZarAsBytes(packet);
    std::size_t payload = kRtp + kRtpHeader;
    // Keeps what can be RTP: UDP, long enough for the reads below, and with version 2 in the top
    // two bits.
    if (at[kProtocol] != IPPROTO_UDP || at.size() < payload + kExtensionHeader || at[kRtp] >> 6 != 2) continue;
    const int type = at[kRtp + 1] & 0x7f;
    // RTCP shares the ports. Its types lose their top bit to the mask: a sender report, 200,
    // becomes 72.
    const bool isRtcp = type >= 64 && type < 96;
    // The extension gives its length in words of four bytes, without its own header. A length of 2
    // adds 4 + 8 bytes, so the payload begins at 28 + 12 + 12 = 52.
    if (at[kRtp] & 0x10) payload += kExtensionHeader + 4 * (at[payload + 2] << 8 | at[payload + 3]);
    if (!isRtcp && payload < at.size()) bytes[packet.substr(kRtp + kSource, 4)].push_back(at[payload]);
  }
  return bytes;
}

TEST_F(MeetingInANetwork, GoesThroughAWebProxyWithALoginWhereAllUdpIsDropped) {
  // The relay and the router stand behind the proxy, where UDP works; their ports are the system's choice, below those
  // that the portal names for clients.
  test::writeFile("/proc/sys/net/ipv4/ip_local_port_range", "32768 49999");
  // Both directions are dropped, by the clients' range of ports. The range set above ends at
  // 49999, which keeps the servers' UDP out of these rules. They hold until the end of the test.
  const test::PacketLoss fromClients("udp sport >= 50000"), toClients("udp dport >= 50000");
  service.setProxyCredentials("proxy-user", "proxy-password");
  // The clients ask for the relay at port 443, but here it listens at another, so the proxy has to
  // translate.
  service.mapProxyPort(443, conferencing.relay().port());
  auto &ada = start("Ada"), &ben = start("Ben");
  for (auto* const who : {&ada, &ben}) {
    who->tell("udp");
    who->tell("proxy " + std::to_string(service.proxyPort()) + " proxy-user proxy-password");
    startJoin(*who);
    awaitState(*who, "joined");
  }
  // Starts after the joins, so that the sums below are about media and not about setting up.
  Wiretap wiretap;
  EXPECT_TRUE(ada.sees(ben));
  EXPECT_TRUE(ben.sees(ada));
  EXPECT_TRUE(ada.hears(ben));
  EXPECT_TRUE(ben.hears(ada));
  ASSERT_TRUE(test::eventually([&] { return counts(ada).received[ZAR_SOURCETYPE_InteractiveVideo].bytes > 200'000; }));
  // The first `stop` ends the recording, and the second returns the same packets. Both sums thus
  // cover the same stretch of time.
  const double toRelay = bytesTo(conferencing.relay().port(), wiretap.stop());
  ASSERT_GT(toRelay, 100'000);
  // What reaches the relay must have gone to the proxy first. The margin allows for differences in
  // packing: 1,000,000 bytes at the relay ask for more than 800,000 at the proxy.
  EXPECT_GT(bytesTo(service.proxyPort(), wiretap.stop()), 0.8 * toRelay) << "media went past the proxy";
  // If all media take the relay, its datagrams must outnumber Ada's sound packets alone.
  const auto viaRouter = counts(ada).received[ZAR_SOURCETYPE_InteractiveAudio].packets;
  EXPECT_GT(static_cast<std::uint64_t>(conferencing.relay().counts().datagrams), viaRouter) << "some UDP got through";
  ada.end();
  EXPECT_EQ(ada.logs().find("proxy-password"), std::string::npos);
}

// Unlike in badnetwork_test.cpp, the signalling's connections fall silent too.
TEST_F(MeetingInANetwork, ResumesAfterTenSecondsWithoutAnyPacket) {
  auto &ada = join("Ada"), &ben = start("Ben");  // his media take TCP, through the relay
  startJoin(ben);
  awaitState(ben, "joined");
  ASSERT_TRUE(ada.sees(ben));
  ASSERT_TRUE(ben.sees(ada));
  {
    // The loss ends with this block, when the object is destroyed, so the checks below run on a
    // working network.
    const test::PacketLoss all("");
    std::this_thread::sleep_for(std::chrono::seconds(10));
  }
  for (const auto& [one, other] : {std::pair(&ada, &ben), std::pair(&ben, &ada)}) {
    EXPECT_TRUE(one->sees(*other));
    EXPECT_TRUE(one->hears(*other));
    // Without an ending, the meeting has resumed and was not left and joined anew.
    EXPECT_THAT(one->look().endings, testing::IsEmpty());
  }
}

TEST_F(MeetingInANetwork, NeitherTheWireNorALogHoldsASecret) {
  std::set<std::string> secrets;
  service.meetings().with([&](loopback::State& state) {
    // Wraps the function that was there before: `grant` keeps it and does the work, while the new
    // one notes what it hands out. It has to be in place before the first join, or those secrets
    // would go unnoticed.
    state.grantMedia = [&, grant = state.grantMedia](const auto& visitor, const auto& room) {
      const auto access = grant(visitor, room);
      secrets.insert({access.password, access.roomKey, visitor.token, visitor.proof, visitor.invitation});
      return access;
    };
  });
  Wiretap wiretap;
  auto &ada = join("Ada"), &ben = start("Ben");  // his media leave the relay as he has sent them
  startJoin(ben);
  awaitState(ben, "joined");
  ASSERT_TRUE(ada.sees(ben));
  ASSERT_TRUE(ben.hears(ada));
  // More than the 100 packets below which a source is passed over further down, for sound and for
  // picture.
  ASSERT_TRUE(test::eventually([&] {
    auto received = counts(ben).received;
    return std::min(received[ZAR_SOURCETYPE_InteractiveVideo].packets,
                    received[ZAR_SOURCETYPE_InteractiveAudio].packets) > 150;
  }));
  // Both programs end before their logs are read, so what they write on leaving is searched too.
  ada.end();
  ben.end();

  // The portal's own keys and tokens come back to it in these.
  for (const auto& request : conferencing.portal().requests()) {
    const auto header = request.header("authorization");
    if (header.empty()) continue;
    // The header has a scheme, a space and Base64 of "name:password". Both the coded form and the
    // password alone count as secrets, since either would do for a login.
    const auto coded = header.substr(header.find(' ') + 1);
    const std::string plain(ZarAsText(ZarBase64Decode(coded).value()));
    secrets.insert({coded, plain.substr(plain.rfind(':') + 1)});
  }

  // A codec's packets begin in a few ways; noise begins with any byte.
  int sources = 0;
  for (const auto& [source, bytes] : firstBytesOfMedia(wiretap.stop())) {
    // With so few packets, chance alone could make one byte look frequent.
    if (bytes.size() < 100) continue;
    ++sources;
    std::array<std::size_t, 256> times{};
    for (const auto byte : bytes) ++times[byte];
    // Encrypted bytes spread evenly: of 800 packets about 3 begin with any one value, far below
    // the limit of 100. A codec's few openings would pile up beyond it.
    EXPECT_LT(std::ranges::max(times), bytes.size() / 8) << testing::PrintToString(source);
  }
  EXPECT_GE(sources, 4) << "sound and picture, to the router and from it";

  std::string wire;
  for (const auto& packet : wiretap.stop()) wire += packet;
  const auto logs = ada.logs() + ben.logs();
  // Proves that the logs have their usual content; in empty ones no secret could be found either.
  ASSERT_NE(logs.find("joined to conference"), std::string::npos);
  for (const auto& secret : secrets) {
    EXPECT_EQ(wire.find(secret), std::string::npos) << secret;
    const auto place = logs.find(secret);
    // On failure, shows up to 300 characters from the start of the line that holds the secret.
    EXPECT_EQ(place, std::string::npos) << logs.substr(logs.rfind('\n', place) + 1, 300);
  }
  // The keys of the media, which travel in the offers and answers.
  for (const std::string tag : {"<k>", "<salt>"}) {
    // The tags themselves must be in the logs, or the loop below would check nothing.
    ASSERT_NE(logs.find(tag), std::string::npos);
    for (auto place = logs.find(tag); place != std::string::npos; place = logs.find(tag, place + 1))
      EXPECT_EQ(logs.substr(place + tag.size(), 4), "***<");
  }
}

// Runs each case twice, with media over UDP and over TCP through the relay. The network is the
// first base, so it is there before the meeting's servers and clients and is taken down after
// them.
class ChangeOfNetwork : protected test::HomeNetwork,
                        public test::MeetingTest,
                        public testing::WithParamInterface<bool> {
 protected:
  ChangeOfNetwork() {
    // Clients elsewhere know the relay's port by heart.
    test::run(
        {"/usr/sbin/nft",
         "table ip home { chain relay { type nat hook prerouting priority -100; tcp dport 443 dnat to 10.77.0.1:" +
             std::to_string(conferencing.relay().port()) + "; }; }"});
    // Applies to the attendees started from now on, which places them in the home network while
    // the servers stay outside.
    environment = {"ATTENDEE_NETWORK=" + network()};
  }

  // Joins by the transport under test. The choice has to be made before the join begins.
  test::Attendee& arrive(const std::string& name) {
    auto& who = start(name);
    who.tell(GetParam() ? "udp" : "tcp");
    startJoin(who);
    awaitState(who, "joined");
    return who;
  }

  /// Measures how long sound and picture stay away during this change and so long after it.
  static void expectShortGaps(test::Attendee& ada, test::Attendee& ben, const std::function<void()>& change,
                              std::chrono::seconds limit = 3s, std::chrono::seconds watched = 8s) {
    // Both get the mark before the change, so that the stills read below belong to it and not to
    // the joining.
    for (auto* who : {&ada, &ben}) who->tell("mark");
    const auto begin = std::chrono::steady_clock::now();
    change();
    // Counts from the end of `change`, so a change that takes time itself makes the whole
    // observation longer.
    std::this_thread::sleep_for(watched);
    for (const auto& [one, other] : {std::pair(&ada, &ben), std::pair(&ben, &ada)}) {
      const auto status = one->look();
      ASSERT_THAT(status.endings, testing::IsEmpty());
      // The sound is cut to the time since `begin`, so the change's own duration is part of what
      // is searched for gaps. A missing view makes `at` throw and the test fail.
      const auto still = status.views.at(other->name).longestStill,
                 gap = test::longestGap(one->heard().last(std::chrono::steady_clock::now() - begin));
      std::cout << one->name << " had no picture for " << still.count() << " ms and no sound for " << gap.count()
                << " ms" << std::endl;
      // Divided by 1 ms, both sides are plain numbers that a failure can print: a gap of 2.4 s and
      // a limit of 3 s compare as 2400 < 3000.
      EXPECT_LT(std::max(still, gap) / 1ms, limit / 1ms);
      // A short gap isn't enough: media must also flow at the end.
      EXPECT_TRUE(one->sees(*other) && one->hears(*other));
    }
  }
};
INSTANTIATE_TEST_SUITE_P(, ChangeOfNetwork, testing::Bool(),
                         [](const auto& info) { return info.param ? "Udp" : "Relay"; });

TEST_P(ChangeOfNetwork, SoundAndPictureAreBackWithinThreeSeconds) {
  const std::string wiFi = "1", telephone = "3";
  plugIn(wiFi);
  auto &ada = arrive("Ada"), &ben = arrive("Ben");
  ASSERT_TRUE(ada.sees(ben) && ben.sees(ada) && ada.hears(ben) && ben.hears(ada));
  // The new network is there before the old one goes, so there is a way out at each moment.
  expectShortGaps(ada, ben, [&] {
    plugIn(telephone);
    pullOut(wiFi);
  });
}

// The Wi-Fi keeps its address, but what is sent from there now ends in the tunnel.
TEST_P(ChangeOfNetwork, SoundAndPictureAreBackWhenATunnelTakesAllPackets) {
  const std::string wiFi = "1", tunnel = "2";
  plugIn(wiFi);
  auto &ada = arrive("Ada"), &ben = arrive("Ben");
  ASSERT_TRUE(ada.sees(ben) && ben.sees(ada) && ada.hears(ben) && ben.hears(ada));
  expectShortGaps(ada, ben, [&] { plugIn(tunnel); });
  // With the same addresses as before. The router answers each muting, also just before anybody is told of the change.
  expectShortGaps(ada, ben, [&] {
    prefer(wiFi);
    // Ten commands in about 200 ms fall around the moment of the change. The last, for i = 9,
    // turns the microphone on again, without which Ben couldn't hear Ada afterwards.
    for (int i = 0; i < 10; ++i) {
      ada.tell(i % 2 == 0 ? "microphone off" : "microphone on");
      std::this_thread::sleep_for(20ms);
    }
  });
}

TEST_P(ChangeOfNetwork, AMeetingBeginsThroughATunnelThatDropsLongPackets) {
  const std::string tunnel = "1";
  plugIn(tunnel);
  // Set before anybody arrives, so the joining itself has to cope with it, not only the media.
  dropLongPackets(tunnel);
  auto &ada = arrive("Ada"), &ben = arrive("Ben");
  EXPECT_TRUE(ada.sees(ben) && ben.sees(ada) && ada.hears(ben) && ben.hears(ada));
}

// The Wi-Fi was there all the time, but until the cable's address goes, the system sends everything into the cable.
TEST_P(ChangeOfNetwork, SoundAndPictureAreBackSoonAfterTheCableWasPulledOut) {
  const std::string wiFi = "1", cable = "2";
  plugIn(wiFi);
  plugIn(cable);
  auto &ada = arrive("Ada"), &ben = arrive("Ben");
  ASSERT_TRUE(ada.sees(ben) && ben.sees(ada) && ada.hears(ben) && ben.hears(ada));
  // For five seconds the cable carries nothing but still has its address, and only then does that
  // go too.
  const auto pull = [&] {
    cut(cable);
    std::this_thread::sleep_for(5s);
    pullOut(cable);
  };
  // Five seconds of the dead cable and the usual three for the recovery make the limit of 8 s.
  expectShortGaps(ada, ben, pull, 8s);
}

TEST_P(ChangeOfNetwork, AMeetingOutlivesAFirewallThatForgetsItsConnections) {
  plugIn("1");
  auto &ada = arrive("Ada"), &ben = arrive("Ben");
  ASSERT_TRUE(ada.sees(ben) && ben.sees(ada) && ada.hears(ben) && ben.hears(ada));
  const auto forget = [&] { forgetTcpConnections(); };
  // Watches for a minute, because a connection that was forgotten may be missed only when a
  // time-out runs off.
  expectShortGaps(ada, ben, forget, 5s, 60s);  // the end would come late
}

TEST_P(ChangeOfNetwork, AMeetingOutlivesSecondsWithoutAnyNetwork) {
  const std::string oneWiFi = "1", another = "2";
  plugIn(oneWiFi);
  auto &ada = arrive("Ada"), &ben = arrive("Ben");
  ASSERT_TRUE(ada.sees(ben) && ben.sees(ada));
  // Here the old network goes first, and for five seconds there is none at all. So no gap is
  // measured; the meeting just has to go on without an ending.
  pullOut(oneWiFi);
  std::this_thread::sleep_for(std::chrono::seconds(5));
  plugIn(another);
  for (const auto& [one, other] : {std::pair(&ada, &ben), std::pair(&ben, &ada)}) {
    EXPECT_TRUE(one->sees(*other) && one->hears(*other));
    EXPECT_THAT(one->look().endings, testing::IsEmpty());
  }
}

TEST_P(ChangeOfNetwork, WhatIsWantedWhileTheCableIsOutIsThereAfterwards) {
  const std::string cable = "1";
  plugIn(cable);
  auto& ada = arrive("Ada");
  environment.clear();                                                             // the others are elsewhere,
  const ovra5::platform::Claim hers(conferencing.seats("room-1").at(0).endpoint);  // at computers of their own
  auto &ben = join("Ben"), &cy = join("Cy");
  // One view of another attendee is left, so that the wish for more, made during the outage, has
  // something to change.
  ada.tell("views 2");
  ASSERT_TRUE(test::eventually([&] { return ada.look().views.size() == 1; }));
  cut(cable);
  // Neither this wish nor the news of Dora can travel now. Both have to be made up for once the
  // cable is back.
  ada.tell("views 9");
  auto& dora = join("Dora");
  std::this_thread::sleep_for(5s);
  pullOut(cable);
  plugIn(cable);
  // Ada must see all three, which takes the larger number of views as well as the news of who
  // came.
  for (auto* other : {&ben, &cy, &dora}) EXPECT_TRUE(ada.sees(*other) && ada.hears(*other) && other->sees(ada));
  EXPECT_THAT(ada.look().endings, testing::IsEmpty());
}

// A suite of its own, so that it gets its own test. The cases of the base class don't run again
// under this name.
class OnlyWebPort : public ChangeOfNetwork {};
INSTANTIATE_TEST_SUITE_P(, OnlyWebPort, testing::Bool(), [](const auto& info) { return info.param ? "Udp" : "Relay"; });

// Only port 443 is open: in life web servers and the relay have it.
TEST_P(OnlyWebPort, AMeetingBeginsWithinTenSecondsAndOutlivesARestartOfTheRelay) {
  const std::string wiFi = "1";
  plugIn(wiFi);
  // Drops the clients' UDP and their TCP to the manager and the router. The rules exist before Ada
  // starts, so her join has to find its way without those servers' own ports.
  const test::PacketLoss udp("iifname way1 meta l4proto udp"),
      tcp("iifname way1 tcp dport { " + std::to_string(conferencing.portal().manager().port()) + ", " +
          std::to_string(test::portOf(conferencing.router().uri())) + " }");
  // The time includes the start of Ada's program, not only her join.
  const auto begun = std::chrono::steady_clock::now();
  auto& ada = arrive("Ada");
  const auto taken = std::chrono::steady_clock::now() - begun;
  std::cout << "joined after " << taken / std::chrono::milliseconds(1) << " ms" << std::endl;
  EXPECT_LT(taken, std::chrono::seconds(10));
  auto& ben = arrive("Ben");
  EXPECT_TRUE(ada.sees(ben) && ben.sees(ada) && ada.hears(ben) && ben.hears(ada));
  // Ben joins before the restart, so that the gaps are measured for both, with the usual limit of
  // three seconds.
  expectShortGaps(ada, ben, [&] { conferencing.relay().restart(); });  // the signalling takes it, too
}

}  // namespace
