#include <linux/sockios.h>
#include <sys/ioctl.h>

#include <array>
#include <atomic>
#include <deque>
#include <functional>
#include <mutex>
#include <string>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ip/v6_only.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/strand.hpp>
#include <boost/asio/write.hpp>

#include "base/zarnet/engine.h"
#include "base/zarnet/resolve.h"
#include "platform/network/keepalive.h"
#include "platform/process/closeonexec.h"

namespace asio = boost::asio;
using asio::ip::tcp;
using boost::system::error_code;
using ovra5::platform::setCloseOnExec;
using namespace std::chrono_literals;

namespace {

constexpr auto kConnectLimit = 20s;
constexpr auto kAddressLimit = 1s;  // for each address but the host's last; many networks drop IPv6 silently
constexpr auto kLongestFarewell = 25s;
constexpr std::size_t kMostOfFarewell = 64 << 10;  // that the system hasn't taken
constexpr std::size_t kSendLimit = 4 << 20;
constexpr std::size_t kKeptCapacity = 256 << 10;  // of the send buffer, once a burst is `kKeptTime` ago
constexpr auto kKeptTime = 1s;
constexpr std::size_t kReadSize = 32 << 10;

// One connection. All socket calls run on its strand; `lock_` guards what send, close and the address queries touch.
class Link final : public ZarAddressWatch::Listener, public std::enable_shared_from_this<Link> {
 public:
  Link(const ZarSocketEngine& engine, std::shared_ptr<ZarTrafficCounters> counters, tcp::socket socket, int dscp)
      : context_(engine.context),
        addresses_(engine.addresses),
        counters_(std::move(counters)),
        dscp_(dscp),
        socket_(std::move(socket)),
        timer_(socket_.get_executor()),
        addressTimer_(socket_.get_executor()) {}

  void start(std::weak_ptr<ZarReceiver> receiver) {
    asio::post(socket_.get_executor(), [this, self = shared_from_this(), receiver = std::move(receiver)] {
      if (isClosing()) return finish();
      receiver_ = receiver;
      readEndpoints();
      open();
    });
  }

  void connect(std::weak_ptr<ZarReceiver> receiver, const ZarTransportAddress& remote, const std::string& local) {
    post([this, self = shared_from_this(), receiver = std::move(receiver), remote, local] {
      if (isClosing()) return finish();
      receiver_ = receiver;
      route_ = {.port = remote.port, .local = local, .untried = {}};
      limit(timer_, kConnectLimit, [this] { connected(asio::error::timed_out); });
      // Held weakly: a look-up may take long after the connection was given up.
      ZarSocketResolve(context_, remote.host, [weak = weak_from_this()](int status, auto addresses) {
        if (const auto link = weak.lock()) link->post([link, status, addresses] { link->resolved(status, addresses); });
      });
    });
  }

  bool send(std::span<const std::string_view> parts) {
    const std::lock_guard guard(lock_);
    if (closing_ || pending_.size() > kSendLimit) return false;
    for (const auto part : parts) pending_ += part;
    if (open_ && !writing_) {
      writing_ = true;
      asio::post(socket_.get_executor(), [this, self = shared_from_this()] { write(); });
    }
    return true;
  }

  std::size_t backlog() const {
    const std::lock_guard guard(lock_);
    return outputSize_ + pending_.size();
  }

  void close() {
    {
      const std::lock_guard guard(lock_);
      if (std::exchange(closing_, true)) return;
    }
    asio::post(socket_.get_executor(), [this, self = shared_from_this()] {
      if (!open_ || finished_) return finish();
      limit(timer_, kZarSocketCloseLimit,
            [this] { isSayingFarewell() ? limit(timer_, kLongestFarewell, [this] { finish(); }) : finish(); });
      if (!writing_) shutDown();
    });
  }

  void abort() {
    {
      const std::lock_guard guard(lock_);
      closing_ = true;
    }
    asio::post(socket_.get_executor(), [this, self = shared_from_this()] {
      error_code ignored;
      if (!finished_) socket_.set_option(asio::socket_base::linger(true, 0), ignored);
      finish();
    });
  }

  void post(std::function<void()> task) { asio::post(socket_.get_executor(), std::move(task)); }

  tcp::endpoint endpoint(bool remote) const {
    const std::lock_guard guard(lock_);
    return remote ? remote_ : local_;
  }

 private:
  bool isClosing() const {
    const std::lock_guard guard(lock_);
    return closing_;
  }

  template <class Action>
  void limit(asio::steady_timer& timer, std::chrono::seconds time, Action action) {
    timer.expires_after(time);
    timer.async_wait([self = shared_from_this(), action](error_code cancelled) {
      if (!cancelled) action();
    });
  }

  void resolved(int status, const std::vector<asio::ip::address>& addresses) {
    if (finished_) return;
    if (status != 0) return connected(error_code(status, boost::system::system_category()));
    route_.untried.assign(addresses.begin(), addresses.end());
    connectNext();
  }

  void connectNext() {
    const tcp::endpoint remote(route_.untried.front(), route_.port);
    route_.untried.pop_front();
    error_code failure;
    socket_.close(failure);
    socket_.open(remote.protocol(), failure);
    setCloseOnExec(socket_.native_handle());
    ovra5::platform::limitSegments(socket_.native_handle());
    if (!failure && !route_.local.empty()) {
      const auto from = asio::ip::make_address(route_.local, failure);
      if (!failure && !from.is_unspecified()) socket_.bind({from, 0}, failure);
    }
    const auto done = [this, self = shared_from_this(), left = route_.untried.size()](error_code status) {
      if (finished_ || open_ || left != route_.untried.size()) return;
      if (status && left > 0) return connectNext();
      connected(status);
    };
    if (failure) return done(failure);
    socket_.async_connect(remote, done);
    if (!route_.untried.empty()) limit(addressTimer_, kAddressLimit, [done] { done(asio::error::timed_out); });
  }

  void connected(error_code status) {
    if (finished_ || open_) return;  // the time limit may strike just when the connection is there
    timer_.cancel();
    addressTimer_.cancel();
    if (isClosing()) return finish();
    if (status) {
      finish();
      ZarSocketDeliver(receiver_, [&](ZarReceiver& receiver) { receiver.connected(status.value()); });
      return;
    }
    readEndpoints();
    if (!ZarSocketDeliver(receiver_, [](ZarReceiver& receiver) { receiver.connected(0); })) return finish();
    open();
  }

  void open() {
    error_code ignored;
    socket_.set_option(tcp::no_delay(true), ignored);
    socket_.set_option(asio::socket_base::keep_alive(true), ignored);
    ZarSocketSetDscp(socket_.native_handle(), socket_.local_endpoint(ignored).protocol() == tcp::v6(), dscp_);
    bool queued;
    {
      const std::lock_guard guard(lock_);
      open_ = true;
      queued = writing_ = !pending_.empty();
    }
    if (queued) write();
    read();
    if (const auto local = endpoint(false).address(); !local.is_loopback())
      addresses_->add(ZarSocketHost(local), ZarSocketHost(endpoint(true).address()), weak_from_this());
  }

  void addressLost() override {
    post([this, self = shared_from_this()] {
      if (!finished_ && !isClosing()) breakOff(ENETDOWN);  // a farewell can wait until the address is back
    });
  }

  void breakOff(int reason) {
    const bool isWanted = !isClosing();
    finish();
    if (isWanted) ZarSocketDeliver(receiver_, [&](ZarReceiver& receiver) { receiver.closed(reason); });
  }

  void readEndpoints() {
    error_code ignored;
    const std::lock_guard guard(lock_);
    remote_ = socket_.remote_endpoint(ignored);
    local_ = socket_.local_endpoint(ignored);
  }

  void read() { socket_.async_read_some(asio::buffer(input_), std::bind_front(&Link::onRead, shared_from_this())); }

  void onRead(error_code status, std::size_t size) {
    if (finished_) return;
    if (status) return breakOff(status == asio::error::eof ? failureBehindEnd() : status.value());
    const bool isWanted = !isClosing();
    counters_->addReceived(size);
    // A closed connection reads on, and drops what comes, until the peer has closed too: closing with unread bytes
    // would reset it, and the peer might lose the last message.
    const std::string_view data(input_.data(), size);
    if (isWanted && !ZarSocketDeliver(receiver_, [&](ZarReceiver& receiver) { receiver.received(data); }))
      return finish();
    read();
  }

  // The system reports a socket's error only once. If a write has met it, the read sees an ordinary end. While the
  // result of that write is still pending, a reset connection is recognised by having no remote endpoint any more.
  int failureBehindEnd() const {
    if (sendFailure_) return sendFailure_.value();
    error_code gone;
    socket_.remote_endpoint(gone);
    const std::lock_guard guard(lock_);
    return gone && writing_ ? ECONNRESET : 0;
  }

  void write() {
    {
      const std::lock_guard guard(lock_);
      output_.swap(pending_);
      outputSize_ = output_.size();
    }
    asio::async_write(socket_, asio::buffer(output_), std::bind_front(&Link::onWritten, shared_from_this()));
  }

  void onWritten(error_code status, std::size_t size) {
    counters_->addSent(size);
    emptyOutput();
    sendFailure_ = status;
    if (finished_ || status) return;  // the pending read reports the failure
    bool more, last;
    {
      const std::lock_guard guard(lock_);
      outputSize_ = 0;
      more = writing_ = !pending_.empty();
      last = closing_;
    }
    if (more) {
      write();
    } else if (last) {
      shutDown();
    }
  }

  // A large buffer is kept while the traffic needs it: fresh memory costs more than the sending itself.
  void emptyOutput() {
    const bool wasFilled = output_.size() > kKeptCapacity / 2;
    output_.clear();
    if (output_.capacity() <= kKeptCapacity) return;
    const auto now = std::chrono::steady_clock::now();
    if (wasFilled) lastFilled_ = now;
    if (now - lastFilled_ > kKeptTime) output_.shrink_to_fit();
  }

  // The last words of whoever has called must outlast a gap of the network, and what the peer answers would reset a
  // socket that is gone. Many are media, which nobody wants late.
  bool isSayingFarewell() {
    int unacknowledged = 0;
    return route_.port != 0 && backlog() <= kMostOfFarewell &&
           ioctl(socket_.native_handle(), SIOCOUTQ, &unacknowledged) == 0 && unacknowledged > 0;
  }

  void shutDown() {
    error_code ignored;
    socket_.shutdown(tcp::socket::shutdown_send, ignored);
  }

  void finish() {
    finished_ = true;
    error_code ignored;
    timer_.cancel();
    addressTimer_.cancel();
    socket_.close(ignored);
    const std::lock_guard guard(lock_);
    closing_ = true;
    pending_.clear();
    pending_.shrink_to_fit();
  }

  const std::shared_ptr<asio::io_context> context_;
  const std::shared_ptr<ZarAddressWatch> addresses_;
  const std::shared_ptr<ZarTrafficCounters> counters_;
  const int dscp_;
  tcp::socket socket_;
  asio::steady_timer timer_, addressTimer_;
  std::weak_ptr<ZarReceiver> receiver_;
  struct {
    std::uint16_t port = 0;
    std::string local;
    std::deque<asio::ip::address> untried;
  } route_;  // of a connection that goes out
  std::array<char, kReadSize> input_;
  std::string output_;
  std::chrono::steady_clock::time_point lastFilled_;
  error_code sendFailure_;
  bool finished_ = false;

  mutable std::mutex lock_;
  std::string pending_;
  std::size_t outputSize_ = 0;
  tcp::endpoint remote_, local_;
  bool open_ = false;     // written on the strand only
  bool writing_ = false;  // a write is under way or about to begin
  bool closing_ = false;
};

class TcpConnection final : public ZarConnection {
 public:
  TcpConnection(std::shared_ptr<ZarSocketEngine> engine, std::shared_ptr<Link> link, ZarTransportAddress remote,
                std::string local, bool outgoing)
      : engine_(std::move(engine)),
        link_(std::move(link)),
        remote_(std::move(remote)),
        local_(std::move(local)),
        outgoing_(outgoing) {}
  ~TcpConnection() override { link_->close(); }

  void start(std::weak_ptr<ZarReceiver> receiver) override {
    if (outgoing_) {
      link_->connect(std::move(receiver), remote_, local_);
    } else {
      link_->start(std::move(receiver));
    }
  }
  bool send(std::span<const std::string_view> parts) override { return link_->send(parts); }
  std::size_t backlog() const override { return link_->backlog(); }
  void close() override { link_->close(); }
  void abort() override { link_->abort(); }
  void post(std::function<void()> task) override { link_->post(std::move(task)); }

  ZarTransportAddress remoteAddress() const override {
    const auto endpoint = link_->endpoint(true);
    if (endpoint.port() == 0) return remote_;
    return {remote_.transport, ZarSocketHost(endpoint.address()), endpoint.port(), remote_.settings};
  }
  ZarTransportAddress localAddress() const override {
    const auto endpoint = link_->endpoint(false);
    return {remote_.transport, ZarSocketHost(endpoint.address()), endpoint.port(), nullptr};
  }

 private:
  const std::shared_ptr<ZarSocketEngine> engine_;  // held here and not by the link, which runs on the engine's threads
  const std::shared_ptr<Link> link_;
  const ZarTransportAddress remote_;
  const std::string local_;
  const bool outgoing_;
};

// Accepts until it is stopped. It runs on a strand of its own.
class Acceptor : public std::enable_shared_from_this<Acceptor> {
 public:
  using Accepted = std::function<void(tcp::socket)>;

  Acceptor(asio::io_context& context, Accepted accepted)
      : context_(context),
        acceptor_(asio::make_strand(context)),
        pause_(acceptor_.get_executor()),
        accepted_(accepted) {}

  error_code open(const std::string& host, std::uint16_t port) {
    const auto status = ZarSocketBind(host, [&](const asio::ip::address& address, bool oneFamily, error_code& result) {
      bind({address, port}, oneFamily, result);
    });
    if (!status) asio::post(acceptor_.get_executor(), [this, self = shared_from_this()] { accept(); });
    return status;
  }

  std::uint16_t port() const { return port_; }

  void stop() {
    if (stopped_.exchange(true)) return;
    // Frees the port at once, for whoever wants to listen there next; closing has to wait for the strand.
    ::shutdown(acceptor_.native_handle(), SHUT_RDWR);
    asio::post(acceptor_.get_executor(), [this, self = shared_from_this()] {
      error_code ignored;
      acceptor_.close(ignored);
      pause_.cancel();
    });
  }

 private:
  void bind(const tcp::endpoint& endpoint, bool oneFamily, error_code& status) {
    error_code ignored;
    acceptor_.close(ignored);
    acceptor_.open(endpoint.protocol(), status);
    if (status) return;
    setCloseOnExec(acceptor_.native_handle());
    acceptor_.set_option(asio::socket_base::reuse_address(true), ignored);
    if (endpoint.protocol() == tcp::v6()) acceptor_.set_option(asio::ip::v6_only(oneFamily), ignored);
    acceptor_.bind(endpoint, status);
    if (!status) acceptor_.listen(asio::socket_base::max_listen_connections, status);
    if (!status) port_ = acceptor_.local_endpoint(ignored).port();
  }

  void accept() {
    if (stopped_) return;
    acceptor_.async_accept(
        asio::make_strand(context_), [this, self = shared_from_this()](error_code status, tcp::socket socket) {
          if (stopped_) return;
          if (!status) {
            setCloseOnExec(socket.native_handle());
            accept();
            return accepted_(std::move(socket));
          }
          // Mostly too many open files: that passes, and trying without a pause would only burn the processor.
          ZAR_LOG(ZarTransportLog, Warning, "A connection could not be accepted: %s", status.message().c_str());
          pause_.expires_after(100ms);
          pause_.async_wait([this, self](error_code cancelled) {
            if (!cancelled) accept();
          });
        });
  }

  asio::io_context& context_;
  tcp::acceptor acceptor_;
  asio::steady_timer pause_;
  const Accepted accepted_;
  std::atomic<bool> stopped_{false};
  std::uint16_t port_ = 0;
};

class TcpSocket final : public ZarSocket {
 public:
  static constexpr const char* kName = "TCP";
  static constexpr bool kIsStream = true;

  TcpSocket(std::shared_ptr<ZarSocketEngine> engine, std::shared_ptr<ZarTrafficCounters> counters,
            ZarTransportAddress local)
      : engine_(std::move(engine)),
        counters_(std::move(counters)),
        local_(std::move(local)),
        dscp_(std::make_shared<std::atomic<int>>(-1)) {}
  ~TcpSocket() override { stopListening(); }

  std::shared_ptr<ZarConnection> connect(const ZarTransportAddress& remote) override {
    return connection(engine_, counters_, tcp::socket(asio::make_strand(*engine_->context)), remote, local_.host, true,
                      *dscp_);
  }

  bool listen(std::function<void(std::shared_ptr<ZarConnection>)> accepted) override {
    // The engine is held weakly: it waits for the acceptor.
    const auto wrap = [engine = std::weak_ptr(engine_), counters = counters_, transport = local_.transport,
                       dscp = dscp_, accepted = std::move(accepted)](tcp::socket socket) {
      error_code gone;
      const auto peer = socket.remote_endpoint(gone);
      const auto alive = engine.lock();
      if (gone || !alive) return;
      accepted(connection(alive, counters, std::move(socket),
                          {transport, ZarSocketHost(peer.address()), peer.port(), nullptr}, {}, false, *dscp));
    };
    const auto acceptor = std::make_shared<Acceptor>(*engine_->context, wrap);
    const auto status = acceptor->open(local_.host, local_.port);
    if (status) {
      ZAR_LOG(ZarTransportLog, Error, "Cannot listen at %s: %s", ZarTransportAddressFormat(local_).c_str(),
              status.message().c_str());
      return false;
    }
    const std::lock_guard guard(lock_);
    acceptor_ = acceptor;
    return true;
  }

  void stopListening() override {
    const std::lock_guard guard(lock_);
    if (acceptor_) acceptor_->stop();
    acceptor_ = nullptr;
  }

  ZarTransportAddress localAddress() const override {
    const std::lock_guard guard(lock_);
    ZarTransportAddress address = local_;
    if (acceptor_) address.port = acceptor_->port();
    return address;
  }

  bool reaches(const ZarTransportAddress& remote) const override { return ZarSocketReaches(local_.host, remote.host); }
  void setDscp(int value) override { *dscp_ = value; }

 private:
  static std::shared_ptr<ZarConnection> connection(const std::shared_ptr<ZarSocketEngine>& engine,
                                                   const std::shared_ptr<ZarTrafficCounters>& counters,
                                                   tcp::socket socket, const ZarTransportAddress& remote,
                                                   const std::string& local, bool outgoing, int dscp) {
    auto link = std::make_shared<Link>(*engine, counters, std::move(socket), dscp);
    return std::make_shared<TcpConnection>(engine, std::move(link), remote, local, outgoing);
  }

  const std::shared_ptr<ZarSocketEngine> engine_;
  const std::shared_ptr<ZarTrafficCounters> counters_;
  const ZarTransportAddress local_;
  const std::shared_ptr<std::atomic<int>> dscp_;
  mutable std::mutex lock_;
  std::shared_ptr<Acceptor> acceptor_;
};

}  // namespace

std::shared_ptr<ZarTransport> ZarTcpTransportConstruct(std::shared_ptr<ZarSocketEngine> engine) {
  return std::make_shared<ZarSocketTransport<TcpSocket>>(std::move(engine));
}
