#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <future>

#include "base/zarnet/engine.h"
#include "base/zarnet/transportmanager.h"
#include "tests/kit/blackhole.h"
#include "tests/kit/threadlimit.h"
#include "tests/kit/wait.h"

using namespace std::chrono_literals;
using test::waitFor;

namespace {

// Writes down what happens on a connection.
struct Recorder : ZarReceiver {
  void connected(int status) override { note(status == 0 ? "connected " : "refused "); }
  void received(std::string_view data) override {
    if (held.valid()) held.wait();
    note(std::string(data));
  }
  void closed(int status) override { note(status == 0 ? " closed" : " broken"); }

  void note(const std::string& text) {
    const std::lock_guard guard(lock);
    story += text;
  }
  std::string told() {
    const std::lock_guard guard(lock);
    return story;
  }
  // For polling long records: copying the text each time would hold the lock that the reading thread needs.
  std::size_t length() {
    const std::lock_guard guard(lock);
    return story.size();
  }

  std::shared_future<void> held;  // when set: reading waits for it
  std::mutex lock;
  std::string story;
};

// A socket that keeps the connections that come in.
struct Listener {
  explicit Listener(const std::shared_ptr<ZarTransport>& transport, const std::string& host = "127.0.0.1")
      : socket(transport->createSocket({transport, host, 0, nullptr})) {
    EXPECT_TRUE(socket->listen([this](std::shared_ptr<ZarConnection> connection) {
      const std::lock_guard guard(lock);
      connection->start(recorder);
      connections.push_back(std::move(connection));
    }));
  }
  ~Listener() { socket->stopListening(); }

  std::shared_ptr<ZarConnection> first() {
    EXPECT_TRUE(waitFor([&] {
      const std::lock_guard guard(lock);
      return !connections.empty();
    }));
    const std::lock_guard guard(lock);
    return connections.front();
  }

  const std::shared_ptr<Recorder> recorder = std::make_shared<Recorder>();
  std::mutex lock;
  std::vector<std::shared_ptr<ZarConnection>> connections;
  const std::shared_ptr<ZarSocket> socket;
};

}  // namespace

/// The system's, but for a host that has two addresses.
extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** found) {
  if (std::string_view(host) == "two.example") return test::findSilentHost(service, hints, found);
  return test::systemGetaddrinfo(host, service, hints, found);
}

TEST(TransportAddress, ReadsAndWritesHostsAndPorts) {
  struct Case {
    const char* text;
    const char* written;  // null: refused
  };
  for (const Case& c :
       {Case{"router.example:5061", "router.example:5061"}, Case{"10.0.0.1", "10.0.0.1:0"},
        Case{"[::1]:80", "[::1]:80"}, Case{"fe80::1", "[fe80::1]:0"}, Case{"", ":0"}, Case{":443", ":443"},
        Case{"host:65536", nullptr}, Case{"host:", nullptr}, Case{"host:80x", nullptr}, Case{"host:-1", nullptr},
        Case{"[::1", nullptr}, Case{"[::1]80", nullptr}}) {
    const auto address = ZarTransportAddressParse(nullptr, c.text);
    EXPECT_EQ(address ? ZarTransportAddressFormat(*address) : "refused", c.written ? c.written : "refused") << c.text;
  }
}

TEST(TransportManager, FindsTransportsByName) {
  ZarTransportManager manager;
  const auto tcp = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
  EXPECT_TRUE(manager.registerTransport(tcp));
  EXPECT_FALSE(manager.registerTransport(tcp));
  EXPECT_EQ(manager.getTransport("TCP"), tcp);
  EXPECT_EQ(manager.getTransport("tcp"), tcp) << "as in a router's URI";
  manager.unregisterTransport("TCP");
  EXPECT_EQ(manager.getTransport("TCP"), nullptr);
}

class BothTransports : public testing::TestWithParam<bool> {
 protected:
  std::shared_ptr<ZarTransport> transport = GetParam() ? ZarTcpTransportConstruct(ZarSocketEngineConstruct(2))
                                                       : ZarUdpTransportConstruct(ZarSocketEngineConstruct(2));
};
INSTANTIATE_TEST_SUITE_P(, BothTransports, testing::Bool(), [](auto info) { return info.param ? "Tcp" : "Udp"; });

TEST_P(BothTransports, CarryBytesBothWays) {
  for (const char* host : {"127.0.0.1", ""}) {
    Listener listener(transport, host);
    auto remote = listener.socket->localAddress();
    remote.host = "127.0.0.1";
    const auto recorder = std::make_shared<Recorder>();
    const auto connection = transport->createSocket({transport, "", 0, nullptr})->connect(remote);
    connection->start(recorder);
    ASSERT_TRUE(waitFor([&] { return recorder->told() == "connected "; }));
    const std::string_view parts[] = {"he", "llo"};
    EXPECT_TRUE(connection->send(parts));
    ASSERT_TRUE(waitFor([&] { return listener.recorder->told() == "hello"; }));
    const auto accepted = listener.first();
    EXPECT_EQ(accepted->remoteAddress().host, "127.0.0.1");
    EXPECT_EQ(accepted->remoteAddress().port, connection->localAddress().port);
    EXPECT_TRUE(accepted->send("world"));
    EXPECT_TRUE(waitFor([&] { return recorder->told() == "connected world"; }));
    connection->close();
    EXPECT_FALSE(connection->send("too late"));
  }
}

TEST(TcpTransport, WhatIsQueuedArrivesAlthoughTheSenderIsDroppedAtOnce) {
  const auto transport = ZarTcpTransportConstruct(ZarSocketEngineConstruct(2));
  Listener listener(transport);
  const auto recorder = std::make_shared<Recorder>();
  auto connection = transport->createSocket({transport, "", 0, nullptr})->connect(listener.socket->localAddress());
  EXPECT_TRUE(connection->send("sent before the connect;"));
  connection->start(recorder);
  ASSERT_TRUE(waitFor([&] { return recorder->told() == "connected "; }));
  listener.first()->send("never read");
  const std::string large(1 << 20, 'x');
  EXPECT_TRUE(connection->send(large));
  connection.reset();
  ASSERT_TRUE(waitFor([&] { return listener.recorder->told().ends_with(" closed"); }));
  EXPECT_EQ(listener.recorder->told(), "sent before the connect;" + large + " closed");
  EXPECT_EQ(recorder->told().find("closed"), std::string::npos);
}

TEST(TcpTransport, WhoeverDropsItWaitsUntilTheRestIsSent) {
  const auto others = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
  std::promise<void> wake;
  Listener listener(others);
  listener.recorder->held = wake.get_future().share();
  auto transport = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
  auto connection = transport->createSocket({transport, "", 0, nullptr})->connect(listener.socket->localAddress());
  const auto recorder = std::make_shared<Recorder>();
  connection->start(recorder);
  ASSERT_TRUE(waitFor([&] { return recorder->told() == "connected "; }));
  EXPECT_TRUE(connection->send("farewell"));
  const auto reading = std::async(std::launch::async, [&] {
    std::this_thread::sleep_for(100ms);
    wake.set_value();
  });
  connection.reset();
  transport.reset();
  EXPECT_TRUE(listener.recorder->told().starts_with("farewell")) << "it was sent before the end";
}

TEST(TcpTransport, QueuesOnlySoMuchForAPeerThatDoesNotRead) {
  const auto transport = ZarTcpTransportConstruct(ZarSocketEngineConstruct(2));
  std::promise<void> wake;
  Listener listener(transport);
  listener.recorder->held = wake.get_future().share();
  const auto recorder = std::make_shared<Recorder>();
  const auto connection =
      transport->createSocket({transport, "", 0, nullptr})->connect(listener.socket->localAddress());
  connection->start(recorder);
  const std::string piece(1 << 20, 'x');
  int pieces = 0;
  while (pieces < 1000 && connection->send(piece)) ++pieces;
  EXPECT_LT(pieces, 1000);
  EXPECT_GE(pieces, 4);
  EXPECT_GE(connection->backlog(), 4 * piece.size());
  wake.set_value();
  const auto all = static_cast<std::size_t>(pieces) * piece.size();
  EXPECT_TRUE(waitFor([&] { return listener.recorder->length() == all; }, 1min)) << "accepted data must arrive";
  EXPECT_TRUE(waitFor([&] { return connection->backlog() == 0; }));
}

TEST(TcpTransport, AConnectionThatBreaksWhileItWritesIsNotJustClosed) {
  const int door = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{AF_INET, 0, {inet_addr("127.0.0.1")}, {}};
  socklen_t size = sizeof address;
  auto* const at = reinterpret_cast<sockaddr*>(&address);
  ASSERT_EQ(bind(door, at, size) | listen(door, 1) | getsockname(door, at, &size), 0);
  const auto transport = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
  const auto recorder = std::make_shared<Recorder>();
  const auto connection = transport->createSocket({transport, "", 0, nullptr})
                              ->connect({transport, "127.0.0.1", ntohs(address.sin_port), nullptr});
  connection->start(recorder);
  const int peer = accept(door, nullptr, nullptr);
  const std::string piece(1 << 20, 'x');
  while (connection->send(piece)) continue;
  const linger none{1, 0};
  setsockopt(peer, SOL_SOCKET, SO_LINGER, &none, sizeof none);
  close(peer);
  close(door);
  EXPECT_TRUE(waitFor([&] { return recorder->told() == "connected  broken"; })) << recorder->told();
}

TEST(TcpTransport, AnAbortGivesUpWhatIsQueued) {
  const auto transport = ZarTcpTransportConstruct(ZarSocketEngineConstruct(2));
  std::promise<void> wake;
  Listener listener(transport);
  listener.recorder->held = wake.get_future().share();
  const auto recorder = std::make_shared<Recorder>();
  const auto connection =
      transport->createSocket({transport, "", 0, nullptr})->connect(listener.socket->localAddress());
  connection->start(recorder);
  listener.first();
  const std::string piece(1 << 20, 'x');
  std::size_t sent = 0;
  while (connection->send(piece)) sent += piece.size();
  connection->abort();
  std::this_thread::sleep_for(100ms);  // time for the reset to arrive: a peer that reads earlier would get more
  wake.set_value();
  ASSERT_TRUE(waitFor([&] { return listener.recorder->told().ends_with(" broken"); }));
  EXPECT_LT(listener.recorder->length(), sent - 3 * piece.size());
  EXPECT_EQ(recorder->told(), "connected ");
}

TEST(TcpTransport, AFarewellOutlastsAGapOfTheNetwork) {
  const auto transport = ZarTcpTransportConstruct(ZarSocketEngineConstruct(2));
  std::promise<void> wake;
  Listener listener(transport);
  listener.recorder->held = wake.get_future().share();
  auto connection = transport->createSocket({transport, "", 0, nullptr})->connect(listener.socket->localAddress());
  const auto recorder = std::make_shared<Recorder>();
  connection->start(recorder);
  ASSERT_TRUE(waitFor([&] { return recorder->told() == "connected "; }));
  const auto peer = listener.first();
  const std::string farewell(300 << 10, 'x');  // more than arrives before the peer reads
  EXPECT_TRUE(connection->send(farewell));
  connection.reset();
  std::this_thread::sleep_for(kZarSocketCloseLimit + 500ms);
  EXPECT_TRUE(peer->send("an answer"));
  wake.set_value();
  const auto all = farewell.size() + std::string_view(" closed").size();
  EXPECT_TRUE(waitFor([&] { return listener.recorder->length() == all; }));
}

// The time of arrival must not include how long a packet has waited here, since the network's delay is taken from it.
TEST(UdpTransport, TellsWhenADatagramHadReachedThisComputer) {
  struct Reader : ZarReceiver {
    void received(std::string_view) override { ADD_FAILURE() << "without its time of arrival"; }
    void closed(int) override {}
    void receivedDatagram(std::string_view, std::chrono::steady_clock::time_point seen) override {
      const std::lock_guard guard(lock);
      waits.push_back(std::chrono::steady_clock::now() - seen);
      if (waits.size() == 1) std::this_thread::sleep_for(200ms);
    }
    std::mutex lock;
    std::vector<std::chrono::nanoseconds> waits;
  };
  const auto udp = ZarUdpTransportConstruct(ZarSocketEngineConstruct());
  const auto other = ZarUdpTransportConstruct(ZarSocketEngineConstruct());
  const auto reader = std::make_shared<Reader>();
  std::shared_ptr<ZarConnection> accepted;
  const auto socket = udp->createSocket({udp, "127.0.0.1", 0, nullptr});
  socket->listen([&](auto connection) { (accepted = connection)->start(reader); });
  const auto recorder = std::make_shared<Recorder>();
  const auto connection = other->createSocket({other, "", 0, nullptr})->connect(socket->localAddress());
  connection->start(recorder);
  ASSERT_TRUE(waitFor([&] { return recorder->told() == "connected "; }));
  for (int i = 0; i < 2; ++i, std::this_thread::sleep_for(50ms)) connection->send("x");
  ASSERT_TRUE(waitFor([&] {
    const std::lock_guard guard(reader->lock);
    return reader->waits.size() == 2;
  }));
  EXPECT_GE(reader->waits[1] / 1ms, 100);
}

TEST(TcpTransport, ReportsAFailedConnectOnce) {
  const auto transport = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
  // At 127.0.0.1 another test program could be given the port while it is free.
  const auto socket = transport->createSocket({transport, "127.0.0.2", 0, nullptr});
  ASSERT_TRUE(socket->listen([](const std::shared_ptr<ZarConnection>&) {}));
  const auto free = socket->localAddress();
  socket->stopListening();
  EXPECT_TRUE(waitFor([&] {
    const auto recorder = std::make_shared<Recorder>();
    const auto connection = transport->createSocket({transport, "", 0, nullptr})->connect(free);
    connection->start(recorder);
    EXPECT_TRUE(waitFor([&] { return !recorder->told().empty(); }));
    return recorder->told() == "refused ";
  }));
  // The port is free at once.
  for (int i = 0; i < 100; ++i) {
    const auto next = transport->createSocket(free);
    ASSERT_TRUE(next->listen([](const std::shared_ptr<ZarConnection>&) {}));
    next->stopListening();
  }
  EXPECT_FALSE(socket->reaches({transport, "::1", 1, nullptr}));
  EXPECT_TRUE(socket->reaches({transport, "a.name", 1, nullptr}));
  EXPECT_FALSE(transport->createSocket({transport, "192.0.2.1", 0, nullptr})->listen({}));
}

TEST(TcpTransport, ReachesAHostOfWhichOneAddressIsSilent) {
  const auto transport = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
  Listener listener(transport);
  const auto port = listener.socket->localAddress().port;
  const test::BlackHole silent(port);
  const auto recorder = std::make_shared<Recorder>();
  const auto connection =
      transport->createSocket({transport, "", 0, nullptr})->connect({transport, "two.example", port, nullptr});
  connection->start(recorder);
  EXPECT_TRUE(waitFor([&] { return recorder->told() == "connected "; }, 2500ms)) << recorder->told();
  EXPECT_EQ(connection->remoteAddress().host, "127.0.0.1");
  listener.first();  // waits until the connection has been accepted
}

TEST(TcpTransport, AFailingTaskDoesNotEndTheThreadThatServesTheSockets) {
  const auto transport = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
  const auto connection =
      transport->createSocket({transport, "", 0, nullptr})->connect({transport, "127.0.0.1", 1, nullptr});
  std::promise<void> next;
  connection->post([] { throw std::runtime_error("for this test"); });
  connection->post([&] { next.set_value(); });
  EXPECT_EQ(next.get_future().wait_for(10s), std::future_status::ready);
}

// Looking up a host name needs a thread of its own.
TEST_P(BothTransports, ReportAConnectThatFailsForWantOfAThread) {
  const auto recorder = std::make_shared<Recorder>();
  const test::ThreadLimit limit(0);
  const auto connection =
      transport->createSocket({transport, "", 0, nullptr})->connect({transport, "localhost", 1, nullptr});
  connection->start(recorder);
  EXPECT_TRUE(waitFor([&] { return recorder->told() == "refused "; }));
}

TEST(SocketEngine, ThrowsWhenOneOfItsThreadsCannotStart) {
  const test::ThreadLimit limit(1);
  EXPECT_THROW(ZarSocketEngineConstruct(2), std::system_error);
}

TEST(Sockets, OneOfBothFamiliesMarksThePacketsOfEach) {
  const int descriptor = socket(AF_INET6, SOCK_DGRAM, 0);
  if (descriptor < 0) GTEST_SKIP() << "no IPv6 here";
  ZarSocketSetDscp(descriptor, true, 46);
  int v4 = 0, v6 = 0;
  socklen_t size = sizeof v4;
  getsockopt(descriptor, IPPROTO_IP, IP_TOS, &v4, &size);
  getsockopt(descriptor, IPPROTO_IPV6, IPV6_TCLASS, &v6, &size);
  close(descriptor);
  EXPECT_EQ(v4, 46 << 2);
  EXPECT_EQ(v6, 46 << 2);
}

TEST_P(BothTransports, CountTheirBytes) {
  const auto other = GetParam() ? ZarTcpTransportConstruct(ZarSocketEngineConstruct())
                                : ZarUdpTransportConstruct(ZarSocketEngineConstruct());
  Listener listener(other);
  const auto recorder = std::make_shared<Recorder>();
  const auto connection =
      transport->createSocket({transport, "", 0, nullptr})->connect(listener.socket->localAddress());
  connection->start(recorder);
  ASSERT_TRUE(waitFor([&] { return recorder->told() == "connected "; }));
  connection->send("seven b");
  listener.first()->send("two");
  EXPECT_TRUE(waitFor([&] { return transport->traffic().sent == 7 && transport->traffic().received == 3; }));
  EXPECT_TRUE(waitFor([&] { return other->traffic().sent == 3 && other->traffic().received == 7; }));
}
