#include "zar/conferenceserver/connmgr/connmgr.h"

#include <cerrno>
#include <mutex>
#include <set>
#include <utility>

#include "base/xml/xml.h"
#include "base/zarlog/pacedlog.h"
#include "base/zarnet/incomingconnections.h"
#include "base/zarnet/packetframer.h"
#include "zar/conferenceserver/tls/tlstransport.h"

using namespace std::chrono_literals;

namespace {

constinit ZarLogCategory ZarCsConnMgrLog{"ZarCsConnMgr", "Conference Server Connection Manager"};

constexpr std::size_t kMostStrangers = 20;
constexpr auto kStrangerLimit = 20s;
/// Of a connection that has come in. A server's longest commands take some kB.
constexpr std::size_t kLargestAccepted = 1 << 20;

}  // namespace

struct ZarCsConnMgrConn final : ZarReceiver, std::enable_shared_from_this<ZarCsConnMgrConn> {
  enum class State { Connecting, Open, Closed };
  using Callbacks = std::shared_ptr<const ZarCsConnMgrConnCallbacks>;

  ZarCsConnMgrConn(std::shared_ptr<ovra5::Clock> clock, std::shared_ptr<ZarConnection> stream, State state,
                   bool useFramer, std::size_t largestMessage, std::chrono::nanoseconds autoCloseTime,
                   ZarCsConnMgrConnCallbacks callbacks)
      : clock(std::move(clock)),
        useFramer(useFramer),
        autoCloseTime(autoCloseTime),
        messages(largestMessage),
        state(state),
        stream(std::move(stream)),
        callbacks(std::make_shared<const ZarCsConnMgrConnCallbacks>(std::move(callbacks))) {}

  void connected(int status) override {
    if (status != 0) return closed(status);
    Callbacks tell;
    {
      const std::lock_guard guard(lock);
      if (state != State::Connecting) return;
      state = State::Open;
      limit(autoCloseTime);
      tell = callbacks;
    }
    ZAR_LOG(ZarCsConnMgrLog, Info, "ConnEstablished %p.", id());
    if (tell->established) tell->established(shared_from_this());
  }

  void received(std::string_view data) override {
    const auto deliver = [this](std::string_view message) {
      std::unique_lock guard(lock);
      const auto tell = state == State::Open ? callbacks : nullptr;
      guard.unlock();
      if (tell && tell->msgReceived) tell->msgReceived(shared_from_this(), message);
    };
    if (!useFramer) return deliver(data);
    if (messages.feed(data, deliver)) return;
    ZAR_LOG_PACED(ZarCsConnMgrLog, Error, "ConnRecvMsg %p StreamFramer error, data probably invalid or corrupted.",
                  id());
    closed(EPROTO);
  }

  void closed(int reason) override {
    const auto tell = close();
    if (!tell) return;
    ZAR_LOG(ZarCsConnMgrLog, Info, "ConnClosed %p (reason %d).", id(), reason);
    if (tell->closed) tell->closed(shared_from_this(), reason);
  }

  /// Gives the callbacks that the end is reported to; null when it was closed before. Releases the stream, since the
  /// handle of a command (`ZarCsContactMgrReplyInfo`) may keep this object for long.
  Callbacks close() {
    std::unique_lock guard(lock);
    if (std::exchange(state, State::Closed) == State::Closed) return nullptr;
    clock->cancel(timer);
    const auto dropped = std::exchange(stream, nullptr);
    verifyResult = ZarCsTlsTransportConnectionGetVerifyResult(*dropped);
    const auto last = callbacks;
    guard.unlock();
    dropped->close();
    return last;
  }

  /// Closes it if it is still in its present state after this time. The lock is held.
  void limit(std::chrono::nanoseconds time) {
    clock->cancel(timer);
    if (time <= time.zero()) return;
    timer = clock->callAt(clock->now() + time, [weak = weak_from_this(), limited = state] {
      const auto alive = weak.lock();
      const auto events = alive ? alive->streamIn(limited) : nullptr;
      if (!events) return;
      events->post([weak, limited] {
        const auto self = weak.lock();
        if (self && self->streamIn(limited)) self->closed(ETIMEDOUT);
      });
    });
  }

  /// Null in any other state.
  std::shared_ptr<ZarConnection> streamIn(State wanted) const {
    const std::lock_guard guard(lock);
    return state == wanted ? stream : nullptr;
  }

  const void* id() const { return this; }

  const std::shared_ptr<ovra5::Clock> clock;
  const bool useFramer;
  const std::chrono::nanoseconds autoCloseTime;
  ZarPacketCollector messages;

  mutable std::mutex lock;
  State state;
  std::shared_ptr<ZarConnection> stream;
  Callbacks callbacks;
  ovra5::Clock::TaskId timer;
  long verifyResult = 0;
};

using State = ZarCsConnMgrConn::State;

struct ZarCsConnMgr : std::enable_shared_from_this<ZarCsConnMgr> {
  ZarCsConnMgr(const ZarCsNetwork& network, std::shared_ptr<ZarTransport> route, bool useFramer,
               ZarCsConnMgrConnCallbacks accepted)
      : network(network),
        plain(std::move(route)),
        secure(network.enableTls ? ZarCsTlsTransportConstruct(plain, {}, network.clock) : nullptr),
        precedence(network.precedence >= 0 && network.precedence <= 255 ? network.precedence : -1),
        useFramer(useFramer),
        accepted(std::move(accepted)) {}
  ~ZarCsConnMgr() { ZarCsConnMgrStop(*this); }

  std::shared_ptr<ZarSocket> socketAt(ZarTransportAddress local, const std::optional<ZarCsTlsSettings>& tls) const {
    local.settings = tls ? ZarCsTlsSettingsShare(*tls) : nullptr;
    auto socket = local.transport->createSocket(local);
    if (precedence >= 0) socket->setDscp(precedence);
    return socket;
  }

  std::shared_ptr<ZarSocket> listen();
  void accept(const std::shared_ptr<ZarConnection>& stream);

  const ZarCsNetwork network;
  const std::shared_ptr<ZarTransport> plain, secure;
  const int precedence;
  const bool useFramer;
  const ZarCsConnMgrConnCallbacks accepted;

  std::mutex lock;
  bool isStarted = false;
  std::shared_ptr<ZarSocket> listener;
  std::set<std::shared_ptr<ZarCsConnMgrConn>> connections;
  ZarIncomingConnections<ZarCsConnMgrConn> strangers{kMostStrangers};  // those that nobody has taken over
};

/// Null on failure. Incoming connections don't use the route's proxies.
std::shared_ptr<ZarSocket> ZarCsConnMgr::listen() {
  const auto& [text, tls] = *network.listen;
  const auto transport = tls ? ZarCsTlsTransportConstruct(network.tcp, {}, network.clock) : network.tcp;
  const auto local = ZarTransportAddressParse(transport, text);
  auto socket = local ? socketAt(*local, tls) : nullptr;
  const auto admit = [weak = weak_from_this()](const std::shared_ptr<ZarConnection>& stream) {
    if (const auto manager = weak.lock()) manager->accept(stream);
  };
  if (!socket || !socket->listen(admit)) {
    ZAR_LOG(ZarCsConnMgrLog, Error, "ConnMgrStart %p - Could not start listener at %s", static_cast<void*>(this),
            text.c_str());
    return nullptr;
  }
  ZAR_LOG(ZarCsConnMgrLog, Info, "ConnMgr %p listening at %s (isSecure=%d)", static_cast<void*>(this),
          ZarTransportAddressFormat(socket->localAddress()).c_str(), tls.has_value());
  return socket;
}

void ZarCsConnMgr::accept(const std::shared_ptr<ZarConnection>& stream) {
  auto callbacks = accepted;
  callbacks.closed = [weak = weak_from_this(), closed = accepted.closed](const auto& connection, int reason) {
    if (const auto manager = weak.lock()) ZarCsConnMgrDeleteConn(*manager, connection);
    if (closed) closed(connection, reason);
  };
  const auto connection =
      std::make_shared<ZarCsConnMgrConn>(network.clock, stream, State::Open, useFramer, kLargestAccepted,
                                         std::chrono::nanoseconds::zero(), std::move(callbacks));
  const std::string from = ZarTransportAddressFormat(stream->remoteAddress());
  std::shared_ptr<ZarCsConnMgrConn> crowdedOut;
  {
    const std::scoped_lock guard(lock, connection->lock);
    if (!isStarted) return;
    crowdedOut = strangers.add(connection, stream->remoteAddress().host);
    connection->limit(kStrangerLimit);
  }
  ZAR_LOG_PACED(ZarCsConnMgrLog, Info, "ConnAccepted %p from %s", connection->id(), from.c_str());
  if (crowdedOut) {
    ZAR_LOG_PACED(ZarCsConnMgrLog, Warning, "Too many connections come in. Closing %p", crowdedOut->id());
    if (const auto dropped = crowdedOut->streamIn(State::Open)) dropped->abort();
    crowdedOut->close();
  }
  stream->start(connection);
}

std::shared_ptr<ZarCsConnMgr> ZarCsConnMgrConstruct(const ZarCsNetwork& network, bool useFramer,
                                                    ZarCsConnMgrConnCallbacks accepted) {
  if (!network.clock || !network.tcp) return nullptr;
  const auto plain = ZarCsProxyTransportConstruct(network.tcp, network.proxyInfo, {}, network.clock);
  if (!plain) {
    ZAR_LOG(ZarCsConnMgrLog, Error, "ConnMgrConstruct failed - could not construct proxy transport");
    return nullptr;
  }
  auto manager = std::make_shared<ZarCsConnMgr>(network, plain, useFramer, std::move(accepted));
  ZAR_LOG(ZarCsConnMgrLog, Info, "ConnMgr %p constructed (proxyInfo=%s, enableTls=%d, useFramer=%d, precedence=%d)",
          static_cast<void*>(manager.get()), plain == network.tcp ? "no" : "yes", network.enableTls, useFramer,
          manager->precedence);
  return manager;
}

void ZarCsConnMgrStart(ZarCsConnMgr& manager) {
  {
    const std::lock_guard guard(manager.lock);
    if (std::exchange(manager.isStarted, true)) {
      ZAR_LOG(ZarCsConnMgrLog, Warning, "ConnMgrStart %p failed - already started", static_cast<void*>(&manager));
      return;
    }
  }
  if (!manager.network.listen) return;
  const auto listener = manager.listen();
  const std::lock_guard guard(manager.lock);
  manager.listener = listener;
}

void ZarCsConnMgrStop(ZarCsConnMgr& manager) {
  std::unique_lock guard(manager.lock);
  manager.isStarted = false;
  const auto listener = std::exchange(manager.listener, nullptr);
  const auto connections = std::exchange(manager.connections, {});
  const auto strangers = manager.strangers.takeAll();
  guard.unlock();
  if (listener) listener->stopListening();
  for (const auto& connection : connections) connection->close();
  for (const auto& entry : strangers) entry.connection->close();
}

std::shared_ptr<ZarCsConnMgrConn> ZarCsConnMgrEstablishConn(ZarCsConnMgr& manager,
                                                            const ZarCsConnMgrDestination& destination,
                                                            ZarCsConnMgrConnCallbacks callbacks) {
  const auto refuse = [&](const char* why) {
    ZAR_LOG(ZarCsConnMgrLog, Error, "ConnEstablish to %s failed, %s.", destination.address.c_str(), why);
    return nullptr;
  };
  const auto& transport = destination.tls ? manager.secure : manager.plain;
  if (!transport) return refuse("TLS is not enabled");
  const auto remote = ZarTransportAddressParse(transport, destination.address);
  if (!remote || remote->host.empty()) return refuse("could not create transport address");

  const auto stream = manager.socketAt({transport, "", 0, nullptr}, destination.tls)->connect(*remote);
  auto connection =
      std::make_shared<ZarCsConnMgrConn>(manager.network.clock, stream, State::Connecting, manager.useFramer,
                                         xml::kMaxDocumentSize, destination.autoCloseTime, std::move(callbacks));
  {
    const std::scoped_lock guard(manager.lock, connection->lock);
    if (!manager.isStarted) return refuse("ConnMgr not started");
    manager.connections.insert(connection);
    connection->limit(destination.connAbortTime);
  }
  ZAR_LOG(ZarCsConnMgrLog, Info, "Connection %p establishing to %s (isSecure=%d)", connection->id(),
          destination.address.c_str(), destination.tls.has_value());
  stream->start(connection);
  return connection;
}

bool ZarCsConnMgrTakeConn(ZarCsConnMgr& manager, const std::shared_ptr<ZarCsConnMgrConn>& connection,
                          ZarCsConnMgrConnCallbacks callbacks) {
  const std::scoped_lock guard(manager.lock, connection->lock);
  // When its time limit has expired already, the connection can't be kept from closing.
  if (connection->state != State::Open || !manager.network.clock->cancel(connection->timer)) return false;
  if (!manager.strangers.remove(connection.get())) return false;
  manager.connections.insert(connection);
  connection->callbacks = std::make_shared<const ZarCsConnMgrConnCallbacks>(std::move(callbacks));
  return true;
}

bool ZarCsConnMgrDeleteConn(ZarCsConnMgr& manager, const std::shared_ptr<ZarCsConnMgrConn>& connection) {
  connection->close();
  const std::lock_guard guard(manager.lock);
  const bool wasThere = manager.connections.erase(connection) > 0 || manager.strangers.remove(connection.get());
  ZAR_LOG(ZarCsConnMgrLog, Info, "ConnMgr %p DeleteConn %p%s", static_cast<void*>(&manager), connection->id(),
          wasThere ? "" : " - already deleted");
  return wasThere;
}

bool ZarCsConnMgrConnSendMsg(ZarCsConnMgrConn& connection, std::string_view message) {
  std::unique_lock guard(connection.lock);
  const auto stream = connection.stream;
  guard.unlock();
  if (!stream) return false;
  if (!connection.useFramer) return stream->send(message);
  if (message.size() > xml::kMaxDocumentSize) return false;
  const auto header = ZarFrameHeader(static_cast<std::uint32_t>(message.size()));
  const std::string_view parts[] = {{header.data(), header.size()}, message};
  return stream->send(parts);
}

std::optional<std::string> ZarCsConnMgrConnGetLocalAddressStr(const ZarCsConnMgrConn& connection) {
  const auto stream = connection.streamIn(State::Open);
  return stream ? std::optional(ZarTransportAddressFormat(stream->localAddress())) : std::nullopt;
}

std::optional<std::string> ZarCsConnMgrConnGetRemoteAddressStr(const ZarCsConnMgrConn& connection) {
  const auto stream = connection.streamIn(State::Open);
  return stream ? std::optional(ZarTransportAddressFormat(stream->remoteAddress())) : std::nullopt;
}

std::shared_ptr<const x509_st> ZarCsConnMgrConnGetPeerCertificate(const ZarCsConnMgrConn& connection) {
  const auto stream = connection.streamIn(State::Open);
  return stream ? ZarCsTlsTransportConnectionGetPeerCertificate(*stream) : nullptr;
}

long ZarCsConnMgrConnGetVerifyResult(const ZarCsConnMgrConn& connection) {
  const std::lock_guard guard(connection.lock);
  return connection.verifyResult;
}
