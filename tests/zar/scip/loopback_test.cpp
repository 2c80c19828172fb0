// The signalling over real connections.
#include "base/timer/timerservice.h"
#include "base/zarnet/sockets.h"
#include "tests/kit/wait.h"
#include "zar/scip/scipsignalingstack.h"

using namespace std::string_literals;
using test::waitFor;

namespace {

struct CountingDialog : ZarScipDialog {
  using ZarScipDialog::ZarScipDialog;
  void processRequest(const std::string&, const ZarScipCommand& command, ZarScipReply&) override {
    if (std::holds_alternative<ZarScipSessionUpdate>(command.payload)) ++updates;
  }
  std::atomic<int> updates{0};
};

// One side: its stack, listening on a port of its own.
struct Side {
  explicit Side(const std::string& user, const std::string& host = "127.0.0.1", std::uint16_t port = 0) {
    transports->registerTransport(tcp);
    stack = ZarScipSignalingStackConstruct(clock, transports, [this](const ZarScipEndpoint::Opening& opening) {
      const auto dialog = opening.endpoint.create<CountingDialog>(opening.remote, "", "", clock);
      const std::lock_guard guard(lock);
      opened.push_back(dialog);
      return dialog;
    });
    socket = ZarScipSignalingStackAddListener(*stack, {user, host, 5070, "TCP"}, {tcp, host, port, nullptr});
    EXPECT_TRUE(ZarScipSignalingStackStart(*stack));
  }
  ~Side() { stack.reset(); }

  std::shared_ptr<CountingDialog> dialogWith(const Side& other) {
    const auto address = other.socket->localAddress();
    const ZarScipUri uri{"", address.host, address.port, "TCP"};
    return ZarScipSignalingStackGetEndpoint(*stack).create<CountingDialog>(ZarScipSignalingStackGetRemote(*stack, uri),
                                                                           "", "", clock);
  }
  std::shared_ptr<CountingDialog> firstOpened() {
    const std::lock_guard guard(lock);
    return opened.empty() ? nullptr : opened.front();
  }

  const std::shared_ptr<ovra5::Clock> clock = std::make_shared<ovra5::TimerService>();
  const std::shared_ptr<ZarTransport> tcp = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
  const std::shared_ptr<ZarTransportManager> transports = std::make_shared<ZarTransportManager>();
  std::mutex lock;
  std::vector<std::shared_ptr<CountingDialog>> opened;
  std::shared_ptr<ZarScipSignalingStack> stack;
  std::shared_ptr<ZarSocket> socket;
};

}  // namespace

TEST(ScipLoopback, TwoSidesTalkInBothDirections) {
  Side a("a"), b("b");
  const auto caller = a.dialogWith(b);
  std::atomic<int> good{0};
  const auto count = [&](const ZarScipReply* reply, const std::string&, bool) {
    if (reply && reply->result == 200) ++good;
  };
  ASSERT_TRUE(
      caller->sendCommand(ZarScipSessionInitiate{.displayText = "A & <B>"}, [&](const ZarScipReply* reply, auto&&...) {
        if (reply) caller->remoteId = *reply->dialogId.remote;
        ++good;
      }));
  ASSERT_TRUE(waitFor([&] { return good == 1; }));
  const auto callee = b.firstOpened();
  EXPECT_EQ(caller->remoteId, callee->id);
  for (int i = 0; i < 500; ++i) {
    EXPECT_TRUE(caller->sendCommand(ZarScipSessionUpdate{}, count));
    EXPECT_TRUE(callee->sendCommand(ZarScipSessionUpdate{}, count));
  }
  EXPECT_TRUE(waitFor([&] { return good == 1001; }));
  EXPECT_EQ(caller->updates + callee->updates, 1000);
}

TEST(ScipLoopback, EveryCommandEndsOnceWhileThePeerComesAndGoes) {
  // At 127.0.0.1 any other socket could be given the peer's port while it is away.
  const std::string host = "127.0.0.3";
  auto b = std::make_unique<Side>("b", host);
  const auto port = b->socket->localAddress().port;
  Side a("a");
  const auto caller = a.dialogWith(*b);
  // So it also drops the connection itself, whenever there is silence for a moment.
  ZarScipDialogStartRefresher(*caller, ZarScipSessionInitiate{}, std::chrono::milliseconds(5));
  std::atomic<int> sent{0}, ended{0};
  std::atomic<bool> stop{false};
  std::vector<std::thread> senders;
  for (int i = 0; i < 2; ++i)
    senders.emplace_back([&] {
      while (!stop) {
        if (caller->sendCommand(ZarScipSessionInitiate{}, [&](auto&&...) { ++ended; })) ++sent;
        std::this_thread::sleep_for(std::chrono::microseconds(50));
      }
    });
  for (int i = 0; i < 5; ++i) {
    const int before = ended;
    EXPECT_TRUE(waitFor([&] { return ended > before + 20; })) << "the peer is reached again";
    b.reset();
    b = std::make_unique<Side>("b", host, port);
  }
  stop = true;
  for (auto& sender : senders) sender.join();
  ZarScipSignalingStackStop(*a.stack);  // ends what the lost connections left open
  EXPECT_EQ(ended, sent);
}

TEST(ScipLoopback, SpeaksTheseBytes) {
  struct Reader : ZarReceiver {
    void received(std::string_view data) override {
      const std::lock_guard guard(lock);
      text += data;
    }
    void closed(int) override {}
    std::string told() {
      const std::lock_guard guard(lock);
      return text;
    }
    std::mutex lock;
    std::string text;
  };
  Side side("me");
  const auto reader = std::make_shared<Reader>();
  const auto connection = side.tcp->createSocket({side.tcp, "", 0, nullptr})->connect(side.socket->localAddress());
  connection->start(reader);

  const auto packet =
      "<packet xmlns=\"http://ktlite.local/ns/ZarScip.xsd\" srcUri=\"scip:router\" dstUri=\"scip:you\" version=\"2\">"
      "<request transactionId=\"41\"><commands version=\"1\"><from>scip:router</from><command>"
      "<dialogId><local>7</local></dialogId><sInit><dt>Router</dt></sInit></command></commands></request></packet>"s;
  // In two frames, which end anywhere.
  const auto frame = [](char continuation, const std::string& payload) {
    return "\x4C\x4D\0"s + continuation + "\0\0"s + static_cast<char>(payload.size() >> 8) +
           static_cast<char>(payload.size()) + payload;
  };
  connection->send(frame(1, packet.substr(0, 100)) + frame(0, packet.substr(100)));
  ASSERT_TRUE(waitFor([&] { return side.firstOpened() != nullptr; }));
  const auto answer =
      "<packet xmlns=\"http://ktlite.local/ns/ZarScip.xsd\" srcUri=\"scip:you\" dstUri=\"scip:router\" version=\"2\">"
      "<response transactionId=\"41\"><replies xmlns=\"http://ktlite.local/ns/ZarScip.xsd\" version=\"1\">"
      "<from>scip:you</from><reply result=\"200\"><dialogId xmlns=\"http://ktlite.local/ns/ZarProtocol.xsd\">"
      "<local>7</local><remote>" +
      std::to_string(side.firstOpened()->id) + "</remote></dialogId></reply></replies></response></packet>";
  EXPECT_TRUE(waitFor([&] { return reader->told().size() >= answer.size() + 8; }));
  EXPECT_EQ(reader->told(), frame(0, answer));
}
