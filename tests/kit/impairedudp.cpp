#include "tests/kit/impairedudp.h"

#include <pthread.h>

#include <random>

#include "base/timer/timerservice.h"
#include "base/zarnet/sockets.h"

namespace test {
namespace {

using Line = ImpairedUdp::Line;

constexpr std::size_t kIpAndUdpHeaders = 28;
constexpr unsigned kSocketThreads = 2;

class Connection final : public ZarConnection, public ZarReceiver, public std::enable_shared_from_this<Connection> {
 public:
  Connection(std::shared_ptr<ZarConnection> real, std::shared_ptr<Line> line)
      : real_(std::move(real)), line_(std::move(line)) {}

  void start(std::weak_ptr<ZarReceiver> receiver) override {
    receiver_ = std::move(receiver);
    real_->start(weak_from_this());
  }

  bool send(std::span<const std::string_view> parts) override {
    std::string datagram;
    for (const auto part : parts) datagram += part;
    line_->down.send(datagram.size() + kIpAndUdpHeaders, [weak = std::weak_ptr(real_), datagram] {
      if (const auto real = weak.lock()) real->send(datagram);
    });
    return true;
  }

  void close() override { real_->close(); }
  void post(std::function<void()> task) override { real_->post(std::move(task)); }
  ZarTransportAddress remoteAddress() const override { return real_->remoteAddress(); }
  ZarTransportAddress localAddress() const override { return real_->localAddress(); }

 private:
  void connected(int status) override {
    if (const auto receiver = receiver_.lock()) receiver->connected(status);
  }

  void received(std::string_view data) override {
    const auto deliver = [weak = receiver_, datagram = std::string(data)](ovra5::Clock::Time seen) {
      if (const auto receiver = weak.lock()) receiver->receivedDatagram(datagram, seen);
    };
    line_->up.send(data.size() + kIpAndUdpHeaders, [weak = std::weak_ptr(real_), deliver, &clock = *line_->clock] {
      if (const auto real = weak.lock()) real->post([deliver, seen = clock.now()] { deliver(seen); });
    });
  }

  void closed(int status) override {
    if (const auto receiver = receiver_.lock()) receiver->closed(status);
  }

  const std::shared_ptr<ZarConnection> real_;
  const std::shared_ptr<Line> line_;
  std::weak_ptr<ZarReceiver> receiver_;
};

class Socket final : public ZarSocket {
 public:
  Socket(std::shared_ptr<ZarSocket> real, std::shared_ptr<Line> line)
      : real_(std::move(real)), line_(std::move(line)) {}

  std::shared_ptr<ZarConnection> connect(const ZarTransportAddress& remote) override {
    return std::make_shared<Connection>(real_->connect(remote), line_);
  }

  bool listen(std::function<void(std::shared_ptr<ZarConnection>)> accepted) override {
    return real_->listen([accepted, line = line_](std::shared_ptr<ZarConnection> real) {
      accepted(std::make_shared<Connection>(std::move(real), line));
    });
  }

  void open(std::function<void(int status)> done) override { real_->open(std::move(done)); }
  void stopListening() override { real_->stopListening(); }
  ZarTransportAddress localAddress() const override { return real_->localAddress(); }
  bool reaches(const ZarTransportAddress& remote) const override { return real_->reaches(remote); }
  void setDscp(int value) override { real_->setDscp(value); }
  ZarSocketBuffers ensureBuffers(ZarSocketBuffers least) override { return real_->ensureBuffers(least); }

 private:
  const std::shared_ptr<ZarSocket> real_;
  const std::shared_ptr<Line> line_;
};

}  // namespace

Line::Line(std::shared_ptr<ovra5::Clock> given, unsigned seed)
    : clock(std::move(given)), up(*clock, {}, seed), down(*clock, {}, seed + 1) {}

void Line::changeBothWays(const SimulatedLink::Settings& settings) {
  up.change(settings);
  down.change(settings);
}

ImpairedUdp::ImpairedUdp()
    : clock_(std::make_shared<ovra5::TimerService>()),
      udp_(ZarUdpTransportConstruct(ZarSocketEngineConstruct(kSocketThreads))) {
  // Real-time priority, so that a busy machine adds no delay to the simulated one. Where the system forbids it, nothing
  // changes.
  clock_->callAt({}, [] {
    const sched_param first{.sched_priority = 1};
    pthread_setschedparam(pthread_self(), SCHED_RR, &first);
  });
  newLine();
}

// The seed is random: in real time no two runs are alike, so a fixed one wouldn't make them repeatable.
std::shared_ptr<Line> ImpairedUdp::newLine() {
  const std::lock_guard guard(lock_);
  return line_ = std::make_shared<Line>(clock_, std::random_device()());
}

std::shared_ptr<ZarSocket> ImpairedUdp::createSocket(const ZarTransportAddress& local) {
  const std::lock_guard guard(lock_);
  return std::make_shared<Socket>(udp_->createSocket(local), line_);
}

}  // namespace test
