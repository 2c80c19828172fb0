// An address of this computer is gone for a while, as when the Wi-Fi is out of reach.
#include <thread>

#include "base/zarnet/sockets.h"
#include "tests/kit/networknamespace.h"
#include "tests/kit/process.h"
#include "tests/kit/recordingreceiver.h"

using namespace std::chrono_literals;

TEST(TcpTransport, AFarewellWaitsUntilItsAddressIsBack) {
  ASSERT_TRUE(test::isInOwnNetwork());
  const std::string server = "10.77.0.1", caller = "10.77.0.2";
  const auto change = [](const char* how, const std::string& address) {
    test::run({"ip", "addr", how, address + "/32", "dev", "lo"});
  };
  for (const auto& address : {server, caller}) change("add", address);

  const auto tcp = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
  const auto peer = std::make_shared<test::EchoServer::Peer>();
  const auto socket = tcp->createSocket({tcp, server, 0, nullptr});
  ASSERT_TRUE(socket->listen([&](const auto& connection) { (peer->connection = connection)->start(peer); }));
  test::Caller leaving(*tcp->createSocket({tcp, caller, 0, nullptr}), socket->localAddress());
  leaving.connection->send("hello");
  ASSERT_TRUE(leaving.heard->hears("hello"));
  {
    const test::PacketLoss all("");
    leaving.connection->send("farewell");
    leaving.connection = nullptr;
    change("del", caller);
    std::this_thread::sleep_for(500ms);
  }
  change("add", caller);
  EXPECT_EQ(peer->awaitClosed(), 0) << "its answer has met a closed door";
  EXPECT_EQ(peer->record().text, "hellofarewell");
  peer->connection = nullptr;
}
