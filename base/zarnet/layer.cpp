#include "base/zarnet/layer.h"

#include <atomic>
#include <cerrno>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "base/timer/timerservice.h"
#include "base/zarnet/deliver.h"
#include "base/zarnet/incomingconnections.h"
#include "base/zartask/handle.h"

using namespace std::chrono_literals;

namespace {

constexpr auto kOpenLimit = 20s;
constexpr auto kAcceptLimit = 10s;
constexpr std::size_t kQueueLimit = 4 << 20;
constexpr std::size_t kMostWaiting = 100;  // incoming connections of a socket whose layer isn't open yet

class PassThrough final : public ZarLayer {
  ZarLayerStep begin(ZarConnection&) override { return {.opens = true}; }
  ZarLayerStep received(ZarConnection&, std::string_view data) override { return {.upward = data}; }
  int send(ZarConnection& below, std::span<const std::string_view> parts) override {
    return below.send(parts) ? 0 : ENOBUFS;
  }
};

struct Transport final : ZarTransport, std::enable_shared_from_this<Transport> {
  Transport(ZarLayerKind kind, std::shared_ptr<ZarTransport> lower, std::shared_ptr<ovra5::Clock> clock)
      : kind(std::move(kind)), lower(std::move(lower)), clock(std::move(clock)) {}

  const std::string& name() const override { return kind.name; }
  std::string plugInName() const override { return kind.plugIn + ("/" + lower->plugInName()); }
  bool isReliable() const override { return true; }
  bool keepsMessages() const override { return kind.keepsMessages; }
  std::shared_ptr<ZarSocket> createSocket(const ZarTransportAddress& local) override;

  ZarTransportAddress own(const ZarTransportAddress& below, std::shared_ptr<const ZarTransportSettings> settings = {}) {
    return {shared_from_this(), below.host, below.port, std::move(settings)};
  }

  const ZarLayerKind kind;
  const std::shared_ptr<ZarTransport> lower;
  const std::shared_ptr<ovra5::Clock> clock;
};

// One connection. Its events are those of the connection below; `lock_` guards what the other threads touch too.
class Stream final : public ZarConnection, public ZarReceiver, public std::enable_shared_from_this<Stream> {
 public:
  using Dial = std::function<std::shared_ptr<ZarConnection>()>;

  /// An outgoing connection. When started it connects, or reports `failure` if that isn't 0.
  Stream(std::shared_ptr<Transport> transport, std::unique_ptr<ZarLayer> layer, ZarTransportAddress remote, Dial dial,
         int failure)
      : transport_(std::move(transport)),
        asked_(std::move(remote)),
        dial_(std::move(dial)),
        failure_(failure),
        layer_(std::move(layer)),
        lower_(dial_()) {}

  /// An incoming connection.
  Stream(std::shared_ptr<Transport> transport, std::unique_ptr<ZarLayer> layer, std::shared_ptr<ZarConnection> lower)
      : transport_(std::move(transport)),
        asked_(transport_->own(lower->remoteAddress())),
        layer_(std::move(layer)),
        lower_(std::move(lower)) {}

  /// Opens the layer of an incoming connection, and reports the result once.
  void accept(std::function<void(bool isOpen)> done) {
    accepted_ = std::move(done);
    limitOpening(kAcceptLimit);
    later([](Stream& self) { self.connected(0); });
    lower()->start(weak_from_this());
  }

  void start(std::weak_ptr<ZarReceiver> receiver) override {
    if (!dial_) return later([receiver](Stream& self) { self.catchUp(receiver); });
    receiver_ = std::move(receiver);
    if (failure_) return later([](Stream& self) { self.end(self.failure_); });
    limitOpening(kOpenLimit);
    lower()->start(weak_from_this());
  }

  bool send(std::span<const std::string_view> parts) override {
    std::unique_lock guard(lock_);
    if (hasEnded_ || isBroken_) return false;
    if (!isOpen_) return enqueue(parts);
    const int status = layer_->send(*lower_, parts);
    if (status == 0) return true;
    isBroken_ = true;
    guard.unlock();
    later([status](Stream& self) { self.end(status); });
    return false;
  }

  std::size_t backlog() const override { return lower()->backlog(); }
  bool isSecure() const { return transport_->kind.isSecure; }

  void close() override {
    isDismissed_ = true;
    shutDown();
  }

  void abort() override {
    close();
    lower()->abort();
  }

  void post(std::function<void()> task) override {
    std::unique_lock guard(lock_);
    const auto lower = lower_;
    const unsigned dials = dials_;
    guard.unlock();
    lower->post([weak = weak_from_this(), dials, task = std::move(task)]() mutable {
      // After a redial the events come from the new connection below, so the task is posted there.
      const auto self = weak.lock();
      if (self && self->dials_ != dials) return self->post(std::move(task));
      task();
    });
  }

  ZarTransportAddress remoteAddress() const override {
    return isOpen_ ? transport_->own(lower()->remoteAddress(), asked_.settings) : asked_;
  }
  ZarTransportAddress localAddress() const override { return transport_->own(lower()->localAddress()); }

  void inspect(const std::function<void(const ZarLayer&)>& look) const {
    {
      const std::lock_guard guard(lock_);
      if (layer_) look(*layer_);
    }
    ZarLayerInspect(*lower(), look);
  }

 private:
  void connected(int status) override {
    if (status != 0) return end(status);
    advance([this] { return layer_->begin(*lower_); });
  }
  void received(std::string_view data) override {
    while (advance([&] { return layer_->received(*lower_, data); })) data = {};
  }
  // To a receiver that waits for the connect, a status of 0 would say that it has succeeded.
  void closed(int status) override { end(status == 0 && !isOpen_ ? ECONNRESET : status); }

  /// Takes one step of the layer and carries out its result. True when the layer has more data to hand over.
  template <class Run>
  bool advance(Run run) {
    ZarLayerStep step;
    {
      const std::lock_guard guard(lock_);
      if (hasEnded_) return false;
      step = run();
      if (const int status = step.opens ? sendQueued() : 0) step = {.failure = status};
      if (step.opens) isOpen_ = true;
    }
    if (step.redials) redial();
    if (step.opens) reportOpen();
    passUp(step.upward);
    if (step.failure) end(step.failure);
    return step.hasMore && !step.failure;
  }

  bool enqueue(std::span<const std::string_view> parts) {
    if (queuedBytes_ > kQueueLimit) return false;
    const std::size_t begun = queued_.size();
    for (const auto part : parts) {
      queuedBytes_ += part.size() + sizeof(std::string);
      if (transport_->kind.keepsMessages && queued_.size() > begun) {
        queued_.back() += part;
      } else {
        queued_.emplace_back(part);
      }
    }
    return true;
  }

  int sendQueued() {
    const auto queued = std::exchange(queued_, {});
    const std::vector<std::string_view> parts(queued.begin(), queued.end());
    const std::size_t most = transport_->kind.keepsMessages ? 1 : parts.size();  // in one call
    int status = 0;
    for (std::size_t at = 0; at < parts.size() && !status; at += most)
      status = layer_->send(*lower_, std::span(parts).subspan(at, most));
    return status;
  }

  void redial() {
    const auto fresh = dial_();
    std::unique_lock guard(lock_);
    if (hasEnded_) return;
    const auto old = std::exchange(lower_, fresh);
    ++dials_;
    guard.unlock();
    old->close();
    fresh->start(weak_from_this());
  }

  void reportOpen() {
    stopLimit();
    ZAR_LOG(transport_->kind.log, Info, "%s connection %p with %s completed", transport_->kind.title, id(),
            ZarTransportAddressFormat(asked_).c_str());
    if (!dial_) return std::exchange(accepted_, nullptr)(true);
    tell([](ZarReceiver& receiver) { receiver.connected(0); });
  }

  void passUp(std::string_view data) {
    if (!receiver_) {
      early_ += data;
      if (early_.size() > kQueueLimit) end(ENOBUFS);
      return;
    }
    while (!data.empty()) {
      const auto piece = data.substr(0, transport_->kind.largestPiece);
      data.remove_prefix(piece.size());
      tell([piece](ZarReceiver& receiver) { receiver.received(piece); });
    }
  }

  // Delivers what an incoming peer has sent before there was a receiver.
  void catchUp(const std::weak_ptr<ZarReceiver>& receiver) {
    receiver_ = receiver;
    passUp(std::exchange(early_, {}));
    if (earlyEnd_) tell([this](ZarReceiver& target) { target.closed(*earlyEnd_); });
  }

  void end(int status) {
    if (!shutDown()) return;
    ZAR_LOG(transport_->kind.log, Info, "%s connection %p with %s %s (statusCode=%d)", transport_->kind.title, id(),
            ZarTransportAddressFormat(asked_).c_str(), isOpen_ ? "closed" : "failed", status);
    if (accepted_) return std::exchange(accepted_, nullptr)(false);
    if (!receiver_) return static_cast<void>(earlyEnd_ = status);
    tell([&](ZarReceiver& receiver) { isOpen_ ? receiver.closed(status) : receiver.connected(status); });
  }

  /// False when it had ended before.
  bool shutDown() {
    {
      const std::lock_guard guard(lock_);
      if (std::exchange(hasEnded_, true)) return false;
      queued_.clear();
    }
    stopLimit();
    lower()->close();
    return true;
  }

  template <class Event>
  void tell(Event event) {
    if (!isDismissed_ && !ZarSocketDeliver(*receiver_, event)) close();
  }

  void limitOpening(std::chrono::seconds limit) {
    auto& clock = *transport_->clock;
    const std::lock_guard guard(lock_);
    if (hasEnded_) return;
    limit_ = clock.callAt(clock.now() + limit, [weak = weak_from_this()] {
      const auto alive = weak.lock();
      if (!alive) return;
      alive->later([](Stream& self) {
        if (!self.isOpen_) self.end(ETIMEDOUT);
      });
    });
  }

  void stopLimit() {
    const std::lock_guard guard(lock_);
    transport_->clock->cancel(limit_);
  }

  void later(std::function<void(Stream&)> event) {
    post([weak = weak_from_this(), event = std::move(event)] {
      if (const auto self = weak.lock()) event(*self);
    });
  }

  std::shared_ptr<ZarConnection> lower() const {
    const std::lock_guard guard(lock_);
    return lower_;
  }

  const void* id() const { return this; }

  const std::shared_ptr<Transport> transport_;
  const ZarTransportAddress asked_;
  const Dial dial_;  // empty for an incoming connection
  const int failure_ = 0;
  std::atomic<bool> isDismissed_{false};  // its user has closed it, and gets no more events

  // Only events use these.
  std::optional<std::weak_ptr<ZarReceiver>> receiver_;
  std::function<void(bool)> accepted_;
  std::string early_;
  std::optional<int> earlyEnd_;

  mutable std::mutex lock_;
  const std::unique_ptr<ZarLayer> layer_;
  std::shared_ptr<ZarConnection> lower_;
  std::atomic<unsigned> dials_{0};
  std::atomic<bool> isOpen_{false};  // stays set after the end
  bool isBroken_ = false;            // a send has failed, and the end is on its way
  bool hasEnded_ = false;
  std::vector<std::string> queued_;
  std::size_t queuedBytes_ = 0;
  ovra5::Clock::TaskId limit_;
};

std::shared_ptr<ZarConnection> handleOf(std::shared_ptr<Stream> stream) {
  return ZarHandleConstruct(std::move(stream), [](Stream& dropped) { dropped.close(); });
}

// Holds incoming connections until their layer is open, as after a TLS handshake.
class IncomingHandshakes : public std::enable_shared_from_this<IncomingHandshakes> {
 public:
  explicit IncomingHandshakes(std::function<void(std::shared_ptr<ZarConnection>)> accepted)
      : accepted_(std::move(accepted)) {}

  void admit(const std::shared_ptr<Stream>& stream) {
    std::shared_ptr<ZarConnection> evicted;
    {
      const std::lock_guard guard(lock_);
      evicted = waiting_.add(handleOf(stream), stream->remoteAddress().host);
    }
    if (evicted) evicted->abort();
    stream->accept([weak = weak_from_this(), key = stream.get()](bool isOpen) {
      const auto self = weak.lock();
      if (!self) return;
      std::unique_lock guard(self->lock_);
      auto handle = self->waiting_.remove(key);
      guard.unlock();
      if (isOpen && handle) self->accepted_(std::move(handle));
    });
  }

 private:
  const std::function<void(std::shared_ptr<ZarConnection>)> accepted_;
  std::mutex lock_;
  ZarIncomingConnections<ZarConnection> waiting_{kMostWaiting};
};

class Socket final : public ZarSocket {
 public:
  Socket(std::shared_ptr<Transport> transport, const ZarTransportAddress& local)
      : transport_(std::move(transport)),
        settings_(local.settings),
        plan_(transport_->kind.plan(local)),
        lower_(transport_->lower->createSocket({transport_->lower, local.host, local.port, plan_.lowerSettings})) {}
  ~Socket() override { stopListening(); }

  void open(std::function<void(int)> done) override {
    if (plan_.failure) return done(plan_.failure);
    lower_->open(std::move(done));
  }

  std::shared_ptr<ZarConnection> connect(const ZarTransportAddress& remote) override {
    const auto dial = [socket = lower_, address = below(remote)] { return socket->connect(address); };
    return handleOf(std::make_shared<Stream>(transport_, plan_.failure ? nullptr : plan_.outgoing(remote),
                                             transport_->own(remote, remote.settings), dial, plan_.failure));
  }

  bool listen(std::function<void(std::shared_ptr<ZarConnection>)> accepted) override {
    if (plan_.failure) return false;
    auto handshakes = std::make_shared<IncomingHandshakes>(std::move(accepted));
    const auto admit = [weak = std::weak_ptr(handshakes), transport = std::weak_ptr(transport_),
                        incoming = plan_.incoming](std::shared_ptr<ZarConnection> lower) {
      const auto alive = weak.lock();
      const auto owner = transport.lock();
      if (!alive || !owner) return;
      alive->admit(
          std::make_shared<Stream>(owner, incoming ? incoming() : std::make_unique<PassThrough>(), std::move(lower)));
    };
    if (!lower_->listen(admit)) return false;
    const std::lock_guard guard(lock_);
    handshakes_.swap(handshakes);
    return true;
  }

  void stopListening() override {
    lower_->stopListening();
    std::shared_ptr<IncomingHandshakes> dropped;
    const std::lock_guard guard(lock_);
    handshakes_.swap(dropped);
  }

  ZarTransportAddress localAddress() const override { return transport_->own(lower_->localAddress(), settings_); }
  bool reaches(const ZarTransportAddress& remote) const override { return lower_->reaches(below(remote)); }
  void setDscp(int value) override { lower_->setDscp(value); }

 private:
  ZarTransportAddress below(const ZarTransportAddress& remote) const {
    return plan_.via.host.empty() ? ZarTransportAddress{transport_->lower, remote.host, remote.port, nullptr}
                                  : plan_.via;
  }

  const std::shared_ptr<Transport> transport_;
  const std::shared_ptr<const ZarTransportSettings> settings_;
  const ZarLayerSocketPlan plan_;
  const std::shared_ptr<ZarSocket> lower_;
  std::mutex lock_;
  std::shared_ptr<IncomingHandshakes> handshakes_;
};

std::shared_ptr<ZarSocket> Transport::createSocket(const ZarTransportAddress& local) {
  return std::make_shared<Socket>(shared_from_this(), local);
}

}  // namespace

std::shared_ptr<ZarTransport> ZarLayerTransportConstruct(ZarLayerKind kind, std::shared_ptr<ZarTransport> lower,
                                                         std::shared_ptr<ovra5::Clock> clock) {
  if (!lower) return nullptr;
  if (!clock) clock = ovra5::TimerService::instance();
  return std::make_shared<Transport>(std::move(kind), std::move(lower), std::move(clock));
}

bool ZarLayerIsSecure(const ZarConnection& connection) {
  const auto* stream = dynamic_cast<const Stream*>(&connection);
  return stream && stream->isSecure();
}

void ZarLayerInspect(const ZarConnection& connection, const std::function<void(const ZarLayer&)>& inspect) {
  if (const auto* stream = dynamic_cast<const Stream*>(&connection)) stream->inspect(inspect);
}
