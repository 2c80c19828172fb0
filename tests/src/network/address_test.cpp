// On a network whose addresses and name servers the tests choose.
#include <arpa/inet.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>

#include <gtest/gtest.h>

#include "loopback/service.h"
#include "loopback/signalling/signalling.h"
#include "tests/kit/files.h"
#include "tests/kit/networknamespace.h"
#include "tests/kit/process.h"
#include "tests/kit/sockets.h"
#include "tests/src/network/recordedconnection.h"
#include "tests/src/network/scriptedserver.h"

namespace {

/// The first one is dead. The second finds every host at 127.0.0.1. This thread and those that it starts ask them.
class NameServers {
 public:
  NameServers() {
    test::writeFile(folder_ / "resolv.conf", "nameserver 127.0.0.2\nnameserver 127.0.0.3\n");
    EXPECT_EQ(unshare(CLONE_NEWNS), 0);
    EXPECT_EQ(mount((folder_ / "resolv.conf").c_str(), "/etc/resolv.conf", nullptr, MS_BIND, nullptr), 0);
  }
  ~NameServers() {
    umount("/etc/resolv.conf");
    answering_ = {};
    for (const int each : {dead_, alive_}) close(each);
  }

 private:
  static int open(const char* host) {
    const int server = socket(AF_INET, SOCK_DGRAM, 0);
    const sockaddr_in address{AF_INET, htons(53), {inet_addr(host)}, {}};
    EXPECT_EQ(bind(server, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    const timeval briefly{0, 100'000};
    setsockopt(server, SOL_SOCKET, SO_RCVTIMEO, &briefly, sizeof briefly);
    return server;
  }

  void answer() const {
    char packet[512];
    sockaddr_in asker{};
    socklen_t length = sizeof asker;
    const auto size = recvfrom(alive_, packet, sizeof packet, 0, reinterpret_cast<sockaddr*>(&asker), &length);
    if (size < 12) return;
    std::string text(packet, size);
    const bool asksForIpv4 = text[size - 3] == 1;
    text.replace(2, 2, "\x81\x80");  // an answer, without an error
    text[7] = asksForIpv4;           // records
    if (asksForIpv4) text += std::string("\xc0\x0c\0\1\0\1\0\0\0\x3c\0\4\x7f\0\0\1", 16);
    sendto(alive_, text.data(), text.size(), 0, reinterpret_cast<const sockaddr*>(&asker), length);
  }

  const test::ScratchFolder folder_;
  const int dead_ = open("127.0.0.2"), alive_ = open("127.0.0.3");
  std::jthread answering_{[this](const std::stop_token& stop) {
    while (!stop.stop_requested()) answer();
  }};
};

}  // namespace

TEST(WebSocket, ReachesASlowProxyWhenTheFirstNameServerIsDead) {
  ASSERT_TRUE(test::isInOwnNetwork());
  test::run({"ip", "addr", "add", "10.77.0.2/32", "dev", "lo"});  // or the system would look for no IPv4 address
  const NameServers servers;
  using Server = test::ScriptedServer;
  const Server proxy({Server::kTunnel, Server::kUpgrade}, "", std::chrono::milliseconds(1500));
  test::network::WebsocketClient client;
  const test::RecordedConnection recorded(client, "ws://meeting.test", [&](auto& connection) {
    connection.setProxy("http://proxy.test:" + std::to_string(test::portOf(proxy.address())));
  });
  EXPECT_TRUE(recorded.has("open ")) << recorded.events() << recorded.connection->getErrorCode().message();
}

TEST(WebSocket, EndsAtOnceWhenItsAddressIsLost) {
  ASSERT_TRUE(test::isInOwnNetwork());
  test::run({"ip", "addr", "add", "10.77.0.1/32", "dev", "lo"});
  setenv("KTLITE_LOOPBACK_HOST", "10.77.0.1", true);
  loopback::Service service;
  loopback::Signalling signalling(service.meetings(), service.tls());
  service.meetings().with([](loopback::State& state) { state.visitors.emplace_back().token = "t"; });

  test::network::WebsocketClient client;
  const test::RecordedConnection recorded(client, signalling.address() + "m/?pid=p&token=t");
  ASSERT_TRUE(recorded.has("open ")) << recorded.events();
  test::run({"ip", "addr", "del", "10.77.0.1/32", "dev", "lo"});
  // The system reports the lost address. Time-outs would take most of a minute.
  EXPECT_TRUE(test::waitFor([&] { return recorded.events() == "open close end"; }, std::chrono::seconds(10)))
      << recorded.events();
}
