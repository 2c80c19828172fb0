// Commands and their replies over one loopback connection, beside what the same exchange costs without our code: its
// bytes over bare sockets, and its XML written and parsed.
#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <fstream>
#include <mutex>
#include <thread>

#include "base/timer/timerservice.h"
#include "base/zarnet/sockets.h"
#include "zar/scip/scipsignalingstack.h"

namespace {

// Measures commands and replies between two complete signaling stacks in one process, then the
// same kind of exchange as plain bytes and as plain XML. The commands go from a dialog on one Side
// to the other, which opens a dialog of this type for them and leaves the reply as it was handed
// over. The benchmark's thread sends, and the reply callbacks count down under a mutex that both
// share. All three benchmarks report a rate named "pairs", so that their figures can be set side
// by side.
struct Answering : ZarScipDialog {
  using ZarScipDialog::ZarScipDialog;
  void processRequest(const std::string&, const ZarScipCommand&, ZarScipReply&) override {}
};

// The stack's callback holds this, so a Side must stay where it was built. The members with
// initialisers are ready before the constructor's body uses them.
struct Side {
  Side() {
    transports->registerTransport(tcp);
    stack = ZarScipSignalingStackConstruct(clock, transports, [this](const ZarScipEndpoint::Opening& opening) {
      return opening.endpoint.create<Answering>(opening.remote, "", "", clock);
    });
    // Port 0 lets the system pick a free port, so two sides can listen at once. The other side
    // reads the real port from socket.
    socket = ZarScipSignalingStackAddListener(*stack, {"", "127.0.0.1", 5070, "TCP"}, {tcp, "127.0.0.1", 0, nullptr});
    ZarScipSignalingStackStart(*stack);
  }

  const std::shared_ptr<ovra5::Clock> clock = std::make_shared<ovra5::TimerService>();
  const std::shared_ptr<ZarTransport> tcp = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
  const std::shared_ptr<ZarTransportManager> transports = std::make_shared<ZarTransportManager>();
  std::shared_ptr<ZarScipSignalingStack> stack;
  std::shared_ptr<ZarSocket> socket;
};

double residentMegabytes() {
  long pages = 0;
  // The second number in statm is the resident size, so the first is read and overwritten. 2,560
  // pages of 4,096 bytes give 10.
  std::ifstream("/proc/self/statm") >> pages >> pages;
  return static_cast<double>(pages * sysconf(_SC_PAGESIZE)) / (1 << 20);
}

// Keeps `range(0)` commands in flight; one iteration is one command with its reply.
void commands(benchmark::State& state) {
  Side a, b;
  const auto dialog = ZarScipSignalingStackGetEndpoint(*a.stack).create<Answering>(
      ZarScipSignalingStackGetRemote(*a.stack, {"", "127.0.0.1", b.socket->localAddress().port, "TCP"}), "me", "you",
      a.clock);
  // The reply callbacks refer to these locals, which is why drain() has to run before the function
  // returns.
  std::mutex lock;
  std::condition_variable ended;
  int open = 0, failed = 0;
  const auto send = [&](ZarScipCommand::Payload payload) {
    {
      std::unique_lock guard(lock);
      // Blocks while the window is full. Sending and draining happen on one thread, so there is
      // never more than one waiter.
      ended.wait(guard, [&] { return open < state.range(0); });
      ++open;
    }
    dialog->sendCommand(std::move(payload), [&](const ZarScipReply* reply, const std::string&, bool) {
      // The first reply brings the other side's dialog id, which the later commands need. It is
      // set without the lock, as that first command is drained before another is sent.
      if (reply && dialog->remoteId == 0) dialog->remoteId = *reply->dialogId.remote;
      const std::lock_guard guard(lock);
      failed += !reply || reply->result != 200;
      // Wakes the sender at half the window instead of at each reply: with 100 in flight it sleeps
      // until 50 are left, then sends 50 in a row. With 1 the half is 0, so both conditions meet.
      // The test for 0 is for drain().
      if (--open == state.range(0) / 2 || open == 0) ended.notify_one();
    });
  };
  const auto drain = [&] {
    std::unique_lock guard(lock);
    ended.wait(guard, [&] { return open == 0; });
  };
  send(ZarScipSessionInitiate{.displayText = "bench"});
  drain();
  // Taken once the session stands, so the growth is that of the updates alone.
  const double before = residentMegabytes();
  for (auto _ : state) send(ZarScipSessionUpdate{});
  drain();
  state.counters["grownMB"] = residentMegabytes() - before;
  state.counters["pairs"] = benchmark::Counter(static_cast<double>(state.iterations()), benchmark::Counter::kIsRate);
  if (failed) state.SkipWithError("commands failed");
}
// Much of the work is done on other threads, so real time is what counts here.
BENCHMARK(commands)->Arg(1)->Arg(100)->Arg(1000)->UseRealTime();

ZarScipPacket request() {
  ZarScipCommand command;
  command.dialogId = {.local = 1, .remote = 1};
  command.payload = ZarScipSessionUpdate{};
  ZarScipPacket packet{
      .srcUri = "scip:127.0.0.1:5070;transport=TCP", .dstUri = "scip:127.0.0.1:5071;transport=TCP", .version = 2};
  packet.items.push_back(
      ZarScipRequest{.transactionId = 1, .commands = {.version = 1, .from = packet.srcUri, .command = {command}}});
  return packet;
}

void bareSockets(benchmark::State& state) {
  const int listener = socket(AF_INET, SOCK_STREAM, 0), client = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  auto* const name = reinterpret_cast<sockaddr*>(&address);
  // The order matters: getsockname fills in the port that bind was given, and connect needs it.
  // The connection completes in the listen queue, so one thread can connect first and accept
  // afterwards.
  if (bind(listener, name, size) || listen(listener, 1) || getsockname(listener, name, &size) ||
      connect(client, name, size))
    return state.SkipWithError("no sockets");
  // The accept runs on this thread, before the new one starts; the echo thread then owns the
  // descriptor and closes it.
  std::thread echo([peer = accept(listener, nullptr, nullptr)] {
    char data[65536];
    for (ssize_t got; (got = read(peer, data, sizeof data)) > 0;)
      if (write(peer, data, static_cast<std::size_t>(got)) != got) break;
    close(peer);
  });
  const std::string text = xml::write(request(), {.shortNames = true});
  std::string back(text.size(), ' ');
  for (auto _ : state) {
    if (write(client, text.data(), text.size()) < 0) break;
    // TCP may hand the echo back in pieces, so reading goes on until as many bytes are back as
    // were sent.
    for (std::size_t got = 0; got < back.size();)
      got += static_cast<std::size_t>(read(client, back.data() + got, back.size() - got));
  }
  // Makes the echo thread's read return 0, without which the join below would wait for ever.
  close(client);
  close(listener);
  echo.join();
  state.counters["pairs"] = benchmark::Counter(static_cast<double>(state.iterations()), benchmark::Counter::kIsRate);
}
BENCHMARK(bareSockets)->UseRealTime();

// Both packets of an exchange, written and parsed.
void bareXml(benchmark::State& state) {
  const auto packet = request();
  for (auto _ : state)
    for (int i = 0; i < 2; ++i)
      benchmark::DoNotOptimize(xml::parse<ZarScipPacket>(xml::write(packet, {.shortNames = true})));
  state.counters["pairs"] = benchmark::Counter(static_cast<double>(state.iterations()), benchmark::Counter::kIsRate);
}
BENCHMARK(bareXml);

}  // namespace
