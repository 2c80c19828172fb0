// An address of this computer comes and goes.
#include <array>
#include <atomic>
#include <filesystem>

#include <gtest/gtest.h>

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
