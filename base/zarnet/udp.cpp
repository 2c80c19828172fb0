#include <sys/socket.h>
#include <sys/uio.h>

#include <array>
#include <climits>
#include <cstring>
#include <ctime>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include <boost/asio/ip/udp.hpp>
#include <boost/asio/ip/v6_only.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/strand.hpp>

#include "base/zarnet/engine.h"
#include "base/zarnet/resolve.h"
#include "platform/process/closeonexec.h"

namespace asio = boost::asio;
using asio::ip::udp;
using boost::system::error_code;

namespace {

constexpr std::size_t kSourceLimit = 1000;
constexpr int kMostAtOnce = 32;  // datagrams, before others get their turn

using SteadyTime = std::chrono::steady_clock::time_point;

/// When the datagram reached this computer. The system notes it by the wall clock, which may have been set since, so
/// what counts is only how long ago that was.
std::optional<SteadyTime> timeOfArrival(msghdr& message) {
  for (cmsghdr* note = CMSG_FIRSTHDR(&message); note; note = CMSG_NXTHDR(&message, note)) {
    if (note->cmsg_level != SOL_SOCKET || note->cmsg_type != SCM_TIMESTAMPNS) continue;
    timespec stamp{};
    std::memcpy(&stamp, CMSG_DATA(note), sizeof stamp);
    const std::chrono::nanoseconds age = std::chrono::system_clock::now().time_since_epoch() -
                                         std::chrono::seconds(stamp.tv_sec) - std::chrono::nanoseconds(stamp.tv_nsec);
    return std::chrono::steady_clock::now() - std::max(age, std::chrono::nanoseconds(0));
  }
  return std::nullopt;
}

class Port;

// The datagrams between a port and one remote endpoint.
class Exchange {
 public:
  explicit Exchange(ZarTransportAddress remote) : asked(std::move(remote)) {}

  const ZarTransportAddress asked;
  std::weak_ptr<ZarReceiver> receiver;  // used on the port's strand only
  std::atomic<bool> closed{false};

  udp::endpoint remote() const {
    const std::lock_guard guard(lock_);
    return remote_;
  }
  void setRemote(const udp::endpoint& remote) {
    const std::lock_guard guard(lock_);
    remote_ = remote;
  }

 private:
  mutable std::mutex lock_;
  udp::endpoint remote_;
};

// One bound socket and everybody it talks with. All events run on its strand; sends go out at once, on any thread.
class Port : public std::enable_shared_from_this<Port> {
 public:
  using Accepted = std::function<void(std::shared_ptr<Exchange>)>;

  Port(const std::shared_ptr<asio::io_context>& context, std::shared_ptr<ZarTrafficCounters> counters)
      : context_(context), counters_(std::move(counters)), socket_(asio::make_strand(*context)) {}

  error_code open(const std::string& host, std::uint16_t port) {
    const auto status = ZarSocketBind(host, [&](const asio::ip::address& address, bool oneFamily, error_code& result) {
      bind({address, port}, oneFamily, result);
    });
    if (!status) asio::post(socket_.get_executor(), [this, self = shared_from_this()] { read(); });
    return status;
  }

  void listen(Accepted accepted) {
    post([this, accepted = std::move(accepted)] { accepted_ = accepted; });
  }

  void start(const std::shared_ptr<Exchange>& exchange, std::weak_ptr<ZarReceiver> receiver, bool outgoing) {
    post([this, exchange, receiver = std::move(receiver), outgoing] {
      exchange->receiver = receiver;
      if (!outgoing) return;
      ZarSocketResolve(context_, exchange->asked.host, [weak = weak_from_this(), exchange](int status, auto addresses) {
        if (const auto port = weak.lock())
          port->post([port, exchange, status, addresses] { port->resolved(exchange, status, addresses); });
      });
    });
  }

  bool send(Exchange& exchange, std::span<const std::string_view> parts) {
    const auto remote = exchange.remote();
    if (exchange.closed || remote.port() == 0) return false;
    std::vector<asio::const_buffer> buffers;
    for (const auto part : parts) buffers.emplace_back(part.data(), part.size());
    error_code status;
    const std::lock_guard guard(sending_);
    counters_->addSent(socket_.send_to(buffers, remote, 0, status));
    return !status;
  }

  void forget(const std::shared_ptr<Exchange>& exchange) {
    exchange->closed = true;
    post([this, exchange] {
      const auto found = exchanges_.find(exchange->remote());
      if (found != exchanges_.end() && found->second == exchange) exchanges_.erase(found);
    });
  }

  void close() {
    post([this] {
      const std::lock_guard guard(sending_);
      error_code ignored;
      socket_.close(ignored);
      accepted_ = nullptr;
    });
  }

  void post(std::function<void()> task) {
    asio::post(socket_.get_executor(), [self = shared_from_this(), task = std::move(task)] { task(); });
  }

  udp::endpoint local() const { return local_; }
  void setDscp(int value) { ZarSocketSetDscp(socket_.native_handle(), local_.protocol() == udp::v6(), value); }

  /// Gives the size that it had.
  template <class Option>
  std::size_t ensureBuffer(std::size_t least) {
    const std::lock_guard guard(sending_);
    Option option;
    error_code ignored;
    socket_.get_option(option, ignored);
    const auto size = static_cast<std::size_t>(option.value());
    if (size < least) socket_.set_option(Option(static_cast<int>(std::min<std::size_t>(least, INT_MAX))), ignored);
    return size;
  }

 private:
  void bind(const udp::endpoint& endpoint, bool oneFamily, error_code& status) {
    error_code ignored;
    socket_.close(ignored);
    socket_.open(endpoint.protocol(), status);
    if (status) return;
    ovra5::platform::setCloseOnExec(socket_.native_handle());
    if (endpoint.protocol() == udp::v6()) socket_.set_option(asio::ip::v6_only(oneFamily), ignored);
    socket_.bind(endpoint, status);
    socket_.non_blocking(true, ignored);
    const int on = 1;  // if the system refuses, datagrams come without their time
    setsockopt(socket_.native_handle(), SOL_SOCKET, SO_TIMESTAMPNS, &on, sizeof on);
    local_ = socket_.local_endpoint(ignored);
  }

  void resolved(const std::shared_ptr<Exchange>& exchange, int status,
                const std::vector<asio::ip::address>& addresses) {
    if (exchange->closed) return;
    for (auto address : addresses) {
      // A dual-stack socket reaches IPv4 peers by their IPv4-mapped addresses.
      if (local_.protocol() == udp::v6() && address.is_v4())
        address = asio::ip::make_address_v6(asio::ip::v4_mapped, address.to_v4());
      if (address.is_v6() != (local_.protocol() == udp::v6())) continue;
      exchange->setRemote({address, exchange->asked.port});
      exchanges_[exchange->remote()] = exchange;
      break;
    }
    if (!status && exchange->remote().port() == 0) status = EAFNOSUPPORT;
    ZarSocketDeliver(exchange->receiver, [&](ZarReceiver& receiver) { receiver.connected(status); });
  }

  void read() {
    socket_.async_wait(udp::socket::wait_read, [this, self = shared_from_this()](error_code) {
      for (int i = 0; i < kMostAtOnce && socket_.is_open() && receive(); ++i) continue;
      if (socket_.is_open()) read();
    });
  }

  /// Whether to receive another one at once. Errors are ignored: each concerns one datagram, as one to a closed port.
  bool receive() {
    iovec buffer{input_.data(), input_.size()};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(timespec))];
    msghdr message{.msg_name = source_.data(),
                   .msg_namelen = static_cast<socklen_t>(source_.capacity()),
                   .msg_iov = &buffer,
                   .msg_iovlen = 1,
                   .msg_control = control,
                   .msg_controllen = sizeof control,
                   .msg_flags = 0};
    const ssize_t size = recvmsg(socket_.native_handle(), &message, MSG_DONTWAIT);
    if (size < 0) return false;
    source_.resize(message.msg_namelen);
    counters_->addReceived(size);
    return deliver({input_.data(), static_cast<std::size_t>(size)}, timeOfArrival(message));
  }

  /// False when the datagram was posted behind this event. The next ones must then wait for that too.
  bool deliver(std::string_view datagram, std::optional<SteadyTime> seen) {
    auto found = exchanges_.find(source_);
    if (found == exchanges_.end()) {
      if (!accepted_ || exchanges_.size() >= kSourceLimit) return true;
      const auto exchange = std::make_shared<Exchange>(
          ZarTransportAddress{nullptr, ZarSocketHost(source_.address()), source_.port(), nullptr});
      exchange->setRemote(source_);
      found = exchanges_.emplace(source_, exchange).first;
      accepted_(exchange);
      // The start that `accepted` asked for is queued behind this event, and so must be the first datagram.
      post([this, exchange, first = std::string(datagram), seen] { deliver(exchange, first, seen); });
      return false;
    }
    deliver(found->second, datagram, seen);
    return true;
  }

  void deliver(const std::shared_ptr<Exchange>& exchange, std::string_view datagram, std::optional<SteadyTime> seen) {
    if (exchange->closed) return;
    ZarSocketDeliver(exchange->receiver, [&](ZarReceiver& receiver) {
      seen ? receiver.receivedDatagram(datagram, *seen) : receiver.received(datagram);
    });
  }

  const std::shared_ptr<asio::io_context> context_;
  const std::shared_ptr<ZarTrafficCounters> counters_;
  udp::socket socket_;
  std::mutex sending_;  // against closing the socket under a send
  udp::endpoint local_;
  std::array<char, 65536> input_;
  udp::endpoint source_;
  std::map<udp::endpoint, std::shared_ptr<Exchange>> exchanges_;
  Accepted accepted_;
};

// What the socket and its connections hold: the port closes when the last of them goes, and the engine ends after it.
struct OpenPort {
  ~OpenPort() { port->close(); }

  const std::shared_ptr<ZarSocketEngine> engine;
  const std::shared_ptr<Port> port;
  const error_code status;
};

class UdpConnection final : public ZarConnection {
 public:
  UdpConnection(std::shared_ptr<OpenPort> port, std::shared_ptr<ZarTransport> transport,
                std::shared_ptr<Exchange> exchange, bool outgoing)
      : port_(std::move(port)), transport_(std::move(transport)), exchange_(std::move(exchange)), outgoing_(outgoing) {}
  ~UdpConnection() override { close(); }

  void start(std::weak_ptr<ZarReceiver> receiver) override {
    if (!port_->status) return port_->port->start(exchange_, std::move(receiver), outgoing_);
    post([receiver, status = port_->status.value()] {
      ZarSocketDeliver(receiver, [&](ZarReceiver& target) { target.connected(status); });
    });
  }
  bool send(std::span<const std::string_view> parts) override { return port_->port->send(*exchange_, parts); }
  void close() override { port_->port->forget(exchange_); }
  void post(std::function<void()> task) override { port_->port->post(std::move(task)); }

  ZarTransportAddress remoteAddress() const override {
    const auto endpoint = exchange_->remote();
    if (endpoint.port() == 0) return exchange_->asked;
    return {transport_, ZarSocketHost(endpoint.address()), endpoint.port(), exchange_->asked.settings};
  }
  ZarTransportAddress localAddress() const override {
    const auto endpoint = port_->port->local();
    return {transport_, ZarSocketHost(endpoint.address()), endpoint.port(), nullptr};
  }

 private:
  const std::shared_ptr<OpenPort> port_;
  const std::shared_ptr<ZarTransport> transport_;
  const std::shared_ptr<Exchange> exchange_;
  const bool outgoing_;
};

class UdpSocket final : public ZarSocket {
 public:
  static constexpr const char* kName = "UDP";
  static constexpr bool kIsStream = false;

  UdpSocket(const std::shared_ptr<ZarSocketEngine>& engine, std::shared_ptr<ZarTrafficCounters> counters,
            ZarTransportAddress local)
      : local_(std::move(local)) {
    const auto port = std::make_shared<Port>(engine->context, std::move(counters));
    const auto status = port->open(local_.host, local_.port);
    if (status)
      ZAR_LOG(ZarTransportLog, Error, "Cannot open %s: %s", ZarTransportAddressFormat(local_).c_str(),
              status.message().c_str());
    port_ = std::shared_ptr<OpenPort>(new OpenPort{engine, port, status});
  }
  ~UdpSocket() override { stopListening(); }

  void open(std::function<void(int)> done) override { done(port_->status.value()); }

  std::shared_ptr<ZarConnection> connect(const ZarTransportAddress& remote) override {
    return std::make_shared<UdpConnection>(port_, local_.transport, std::make_shared<Exchange>(remote), true);
  }

  bool listen(std::function<void(std::shared_ptr<ZarConnection>)> accepted) override {
    if (port_->status) return false;
    port_->port->listen(
        [port = std::weak_ptr(port_), transport = local_.transport, accepted = std::move(accepted)](auto exchange) {
          if (const auto open = port.lock())
            accepted(std::make_shared<UdpConnection>(open, transport, exchange, false));
        });
    return true;
  }
  void stopListening() override { port_->port->listen(nullptr); }

  ZarTransportAddress localAddress() const override {
    ZarTransportAddress address = local_;
    address.port = port_->port->local().port();
    return address;
  }
  bool reaches(const ZarTransportAddress& remote) const override { return ZarSocketReaches(local_.host, remote.host); }
  void setDscp(int value) override { port_->port->setDscp(value); }
  ZarSocketBuffers ensureBuffers(ZarSocketBuffers least) override {
    return {port_->port->ensureBuffer<udp::socket::receive_buffer_size>(least.receive),
            port_->port->ensureBuffer<udp::socket::send_buffer_size>(least.send)};
  }

 private:
  const ZarTransportAddress local_;
  std::shared_ptr<OpenPort> port_;
};

}  // namespace

std::shared_ptr<ZarTransport> ZarUdpTransportConstruct(std::shared_ptr<ZarSocketEngine> engine) {
  return std::make_shared<ZarSocketTransport<UdpSocket>>(std::move(engine));
}
