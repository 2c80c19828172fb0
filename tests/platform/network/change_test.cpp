// An address of this computer comes and goes.
#include <algorithm>
#include <array>
#include <atomic>
#include <filesystem>
#include <functional>
#include <thread>

#include <gtest/gtest.h>

#include "platform/network/addresswatch.h"
#include "platform/network/networkinterface.h"
#include "tests/kit/networknamespace.h"
#include "tests/kit/process.h"
#include "tests/kit/wait.h"

namespace {

struct Connection : ZarAddressWatch::Listener {
  void addressLost() override { isLost = true; }
  std::atomic<bool> isLost = false;
};

/// Veth links stand for the adapters; what is sent there goes nowhere.
void plugIn(const std::string& name, const std::string& address) {
  test::run({"ip", "link", "add", name, "type", "veth", "peer", "name", name + "-far"});
  test::run({"ip", "addr", "add", address, "dev", name});
  for (const auto& end : {name, name + "-far"}) test::run({"ip", "link", "set", end, "up"});
}

}  // namespace

TEST(NetworkInterface, OneThreadTellsEveryMonitorUntilThatIsDropped) {
  ASSERT_TRUE(test::isInOwnNetwork());
  const auto threads = [] { return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}); };
  std::array<std::atomic<bool>, 2> isThere{};
  const auto watch = [](std::atomic<bool>& isThere) {
    return ZarNetworkInterfaceMonitorConstruct([&isThere](const auto& interfaces) {
      isThere = std::ranges::count(interfaces, "10.77.0.1", &ZarNetworkInterface::address) > 0;
    });
  };
  auto first = watch(isThere[0]);
  const auto alone = threads();
  const auto second = watch(isThere[1]);
  EXPECT_EQ(threads(), alone);

  test::run({"ip", "addr", "add", "10.77.0.1/32", "dev", "lo"});
  EXPECT_TRUE(test::waitFor([&] { return isThere[0] && isThere[1]; }));
  first.reset();
  test::run({"ip", "addr", "del", "10.77.0.1/32", "dev", "lo"});
  EXPECT_TRUE(test::waitFor([&] { return !isThere[1]; }));
  EXPECT_TRUE(isThere[0]);
}

TEST(AddressWatch, TellsOfEachLossHoweverOftenTheNetworkChanges) {
  ASSERT_TRUE(test::isInOwnNetwork());
  std::atomic<int> changes = 0;
  const auto monitor = ZarNetworkInterfaceMonitorConstruct([&](const auto&) { ++changes; });
  const auto watch = std::make_shared<ZarAddressWatch>();
  for (const std::string address : {"10.77.0.1", "10.77.0.2", "10.77.0.3"}) {
    const int before = changes;
    test::run({"ip", "addr", "add", address + "/32", "dev", "lo"});
    ASSERT_TRUE(test::waitFor([&] { return changes > before; }));
    const auto connection = std::make_shared<Connection>();
    watch->add(address, "192.0.2.1", connection);
    test::run({"ip", "addr", "del", address + "/32", "dev", "lo"});
    EXPECT_TRUE(test::waitFor([&] { return connection->isLost.load(); })) << address;
  }
}

TEST(AddressWatch, AConnectionIsLostWhenItsPacketsLeaveIntoAnotherNetworkAndByNoOtherChange) {
  ASSERT_TRUE(test::isInOwnNetwork());
  const std::string wiFi = "10.77.1.2", server = "192.0.2.1";
  plugIn("wifi", wiFi + "/24");
  test::run({"ip", "route", "add", "default", "dev", "wifi", "metric", "600"});
  const auto watch = std::make_shared<ZarAddressWatch>();
  const auto connection = std::make_shared<Connection>(), inTheHouse = std::make_shared<Connection>();
  watch->add(wiFi, server, connection);
  watch->add(wiFi, "10.77.1.1", inTheHouse);
  std::atomic<int> changes = 0;
  const auto monitor = ZarNetworkInterfaceMonitorConstruct([&](const auto&) { ++changes; });  // hears after the watch
  const auto change = [&](const std::function<void()>& make) {
    const int before = changes;
    make();
    EXPECT_TRUE(test::waitFor([&] { return changes > before; }));
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  };
  const auto ip = [](std::vector<std::string> words) {
    words.insert(words.begin(), "ip");
    return [words] { test::run(words); };
  };

  const std::pair<const char*, std::function<void()>> harmless[] = {
      {"containers get a network", [] { plugIn("docker", "172.17.0.1/16"); }},
      {"a cable into the same network is preferred",
       [] {
         plugIn("cable", "10.77.1.3/24");
         test::run({"ip", "route", "add", "default", "dev", "cable", "metric", "100"});
       }},
      {"and pulled out", ip({"link", "delete", "cable"})},
      {"a lease is renewed", ip({"route", "replace", "default", "dev", "wifi", "metric", "600"})},
      {"for a moment there is no way", ip({"route", "delete", "default"})},
      {"it is back", ip({"route", "add", "default", "dev", "wifi", "metric", "600"})},
      {"a tunnel for some addresses", [] {
         plugIn("tunnel", "10.8.0.2/32");
         test::run({"ip", "route", "add", "198.51.100.0/24", "dev", "tunnel"});
       }}};
  for (const auto& [what, make] : harmless) {
    change(make);
    EXPECT_FALSE(connection->isLost) << what;
  }

  // As VPN programs do it: the main table stays as it is.
  test::run({"ip", "route", "add", "default", "dev", "tunnel", "table", "51820"});
  change(ip({"rule", "add", "to", "192.0.2.0/24", "table", "51820"}));
  EXPECT_TRUE(connection->isLost);
  EXPECT_FALSE(inTheHouse->isLost);

  // Who is bound to the Wi-Fi's address keeps sending into the tunnel, and a change elsewhere doesn't end that.
  const auto another = std::make_shared<Connection>();
  watch->add(wiFi, server, another);
  change(ip({"route", "add", "203.0.113.0/24", "dev", "docker"}));
  EXPECT_FALSE(another->isLost);
}
