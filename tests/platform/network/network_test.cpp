#include "platform/network/networkinterface.h"

#include "platform/thread/thread.h"
#include "tests/kit/threadlimit.h"

TEST(NetworkInterface, TheLoopbackIsKnownForWhatItIs) {
  const auto interfaces = ZarNetworkInterfaceGetInterfaces();
  const auto loopback = std::find_if(interfaces.begin(), interfaces.end(),
                                     [](const ZarNetworkInterface& entry) { return entry.address == "127.0.0.1"; });
  ASSERT_NE(loopback, interfaces.end());
  EXPECT_EQ(loopback->type, ZarNetworkInterfaceType::Loopback);
  EXPECT_TRUE(loopback->isUp);
  EXPECT_FALSE(loopback->isV6);
}

TEST(NetworkInterface, AMonitorEndsWhenItIsDropped) {
  auto monitor = ZarNetworkInterfaceMonitorConstruct([](const std::vector<ZarNetworkInterface>&) {});
  EXPECT_TRUE(monitor);
  ZarThread::log = [](const std::string& line) { ADD_FAILURE() << line; };  // if the thread didn't wake
  monitor.reset();
}

TEST(NetworkInterface, WithoutAThreadThereIsNoMonitor) {
  const test::ThreadLimit limit(0);
  EXPECT_FALSE(ZarNetworkInterfaceMonitorConstruct([](const std::vector<ZarNetworkInterface>&) {}));
}
