// An address of this computer comes and goes.
#include <array>
#include <atomic>
#include <filesystem>

#include <gtest/gtest.h>

#include "platform/network/addresswatch.h"
#include "platform/network/networkinterface.h"
#include "tests/kit/networknamespace.h"
#include "tests/kit/process.h"
#include "tests/kit/wait.h"

TEST(NetworkInterface, OneThreadTellsEveryMonitorUntilThatIsDropped) {
  ASSERT_TRUE(test::isInOwnNetwork());
  const auto threads = [] { return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}); };
  std::array<std::atomic<int>, 2> changes{};
  const auto watch = [](std::atomic<int>& count) {
    return ZarNetworkInterfaceMonitorConstruct([&count](const auto&) { ++count; });
  };
  auto first = watch(changes[0]);
  const auto alone = threads();
  const auto second = watch(changes[1]);
  EXPECT_EQ(threads(), alone);

  test::run({"ip", "addr", "add", "10.77.0.1/32", "dev", "lo"});
  EXPECT_TRUE(test::waitFor([&] { return changes[0] == 1 && changes[1] == 1; }));
  first.reset();
  test::run({"ip", "addr", "del", "10.77.0.1/32", "dev", "lo"});
  EXPECT_TRUE(test::waitFor([&] { return changes[1] == 2; }));
  EXPECT_EQ(changes[0], 1);
}

TEST(AddressWatch, TellsOfEachLossHoweverOftenTheNetworkChanges) {
  ASSERT_TRUE(test::isInOwnNetwork());
  struct Connection : ZarAddressWatch::Listener {
    void addressLost() override { isLost = true; }
    std::atomic<bool> isLost = false;
  };
  std::atomic<int> changes = 0;
  const auto monitor = ZarNetworkInterfaceMonitorConstruct([&](const auto&) { ++changes; });
  const auto watch = std::make_shared<ZarAddressWatch>();
  for (const std::string address : {"10.77.0.1", "10.77.0.2", "10.77.0.3"}) {
    const int before = changes;
    test::run({"ip", "addr", "add", address + "/32", "dev", "lo"});
    ASSERT_TRUE(test::waitFor([&] { return changes > before; }));
    const auto connection = std::make_shared<Connection>();
    watch->add(address, connection);
    test::run({"ip", "addr", "del", address + "/32", "dev", "lo"});
    EXPECT_TRUE(test::waitFor([&] { return connection->isLost.load(); })) << address;
  }
}
