// The parts of the kit whose faults would make other tests blind.
#include <arpa/inet.h>
#include <gmock/gmock.h>

#include "tests/kit/manualclock.h"
#include "tests/kit/networknamespace.h"
#include "tests/kit/simulatedlink.h"
#include "tests/kit/soundserver.h"
#include "tests/kit/squid.h"

namespace test {
namespace {

using namespace std::chrono_literals;

TEST(KitTest, TheLinkPacesDelaysAndOverflows) {
  ManualClock clock;
  SimulatedLink link(clock, {.bitsPerSecond = 1'000'000, .queueBytes = 4000, .delay = 20ms});
  const auto start = clock.now();
  std::vector<std::chrono::nanoseconds> arrivals;
  for (int i = 0; i < 5; ++i) link.send(1250, [&] { arrivals.push_back(clock.now() - start); });
  clock.advance(1s);
  EXPECT_THAT(arrivals, testing::ElementsAre(30ms, 40ms, 50ms));
  EXPECT_EQ(link.counts().overflowed, 2u);
}

TEST(KitTest, PacketsAreLostWhileTheRuleLives) {
  const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK, 0);
  const sockaddr_in own{AF_INET, htons(6000), {htonl(INADDR_LOOPBACK)}, {}};
  ASSERT_EQ(bind(socket, reinterpret_cast<const sockaddr*>(&own), sizeof own), 0);
  ASSERT_EQ(connect(socket, reinterpret_cast<const sockaddr*>(&own), sizeof own), 0);
  const auto arrivingOf50 = [&] {
    char byte = 0;
    for (int i = 0; i < 50; ++i) send(socket, &byte, 1, 0);
    std::this_thread::sleep_for(200ms);
    int count = 0;
    while (recv(socket, &byte, 1, 0) == 1) ++count;
    return count;
  };
  {
    const PacketLoss loss("udp dport 6000 numgen inc mod 10 == 0");
    EXPECT_EQ(arrivingOf50(), 45);
  }
  EXPECT_EQ(arrivingOf50(), 50);
  close(socket);
}

TEST(KitTest, TheServersRunInsideTheNamespace) {
  EXPECT_TRUE(isListening(Squid(Squid::Scheme::Basic).port()));
  EXPECT_THAT(SoundServer().control({"get-default-source"}), testing::StartsWith("mic"));
}

}  // namespace
}  // namespace test
