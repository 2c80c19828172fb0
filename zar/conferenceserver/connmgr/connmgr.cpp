#include "zar/conferenceserver/connmgr/connmgr.h"

#include <cerrno>
#include <mutex>
#include <set>
#include <utility>

#include "base/xml/xml.h"
#include "base/zarlog/log.h"
#include "base/zarnet/packetframer.h"
#include "zar/conferenceserver/tls/tlstransport.h"

namespace {
constinit ZarLogCategory ZarCsConnMgrLog{"ZarCsConnMgr", "Conference Server Connection Manager"};
}

struct ZarCsConnMgrConn final : ZarReceiver, std::enable_shared_from_this<ZarCsConnMgrConn> {
  enum class State { Connecting, Open, Closed };

  ZarCsConnMgrConn(std::shared_ptr<ovra5::Clock> clock, std::shared_ptr<ZarConnection> stream, bool useFramer,
                   std::chrono::nanoseconds autoCloseTime, ZarCsConnMgrConnCallbacks callbacks)
      : clock(std::move(clock)),
        useFramer(useFramer),
        autoCloseTime(autoCloseTime),
        callbacks(std::move(callbacks)),
        stream(std::move(stream)) {}

  void connected(int status) override {
    if (status != 0) return closed(status);
    {
      const std::lock_guard guard(lock);
      if (state != State::Connecting) return;
      state = State::Open;
      limit(autoCloseTime);
    }
    ZAR_LOG(ZarCsConnMgrLog, Info, "ConnEstablished %p.", id());
    if (callbacks.established) callbacks.established(shared_from_this());
  }

  void received(std::string_view data) override {
    const auto deliver = [this](std::string_view message) {
      if (streamIn(State::Open) && callbacks.msgReceived) callbacks.msgReceived(shared_from_this(), message);
    };
    if (!useFramer) return deliver(data);
    if (messages.feed(data, deliver)) return;
    ZAR_LOG(ZarCsConnMgrLog, Error, "ConnRecvMsg %p StreamFramer error, data probably invalid or corrupted.", id());
    closed(EPROTO);
  }

  void closed(int reason) override {
    if (!close()) return;
    ZAR_LOG(ZarCsConnMgrLog, Info, "ConnClosed %p (reason %d).", id(), reason);
    if (callbacks.closed) callbacks.closed(shared_from_this(), reason);
  }

  /// False when it was closed before. It lets go of the stream, since a command's handle may keep this object for long.
  bool close() {
    std::unique_lock guard(lock);
    if (std::exchange(state, State::Closed) == State::Closed) return false;
    clock->cancel(timer);
    const auto dropped = std::exchange(stream, nullptr);
    verifyResult = ZarCsTlsTransportConnectionGetVerifyResult(*dropped);
    guard.unlock();
    dropped->close();
    return true;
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
  const ZarCsConnMgrConnCallbacks callbacks;
  ZarPacketCollector messages{xml::kMaxDocumentSize};

  mutable std::mutex lock;
  State state = State::Connecting;
  std::shared_ptr<ZarConnection> stream;
  ovra5::Clock::Ticket timer;
  long verifyResult = 0;
};

struct ZarCsConnMgr {
  ~ZarCsConnMgr() { ZarCsConnMgrStop(*this); }

  const std::shared_ptr<ovra5::Clock> clock;
  const std::shared_ptr<ZarTransport> plain, secure;
  const int precedence;
  const bool useFramer;

  std::mutex lock{};
  bool isStarted = false;
  std::set<std::shared_ptr<ZarCsConnMgrConn>> connections{};
};

std::shared_ptr<ZarCsConnMgr> ZarCsConnMgrConstruct(const ZarCsNetwork& network, bool useFramer) {
  if (!network.clock || !network.tcp) return nullptr;
  const auto plain = ZarCsProxyTransportConstruct(network.tcp, network.proxyInfo, {}, network.clock);
  if (!plain) {
    ZAR_LOG(ZarCsConnMgrLog, Error, "ConnMgrConstruct failed - could not construct proxy transport");
    return nullptr;
  }
  const int precedence = network.precedence >= 0 && network.precedence <= 255 ? network.precedence : -1;
  const auto secure = network.enableTls ? ZarCsTlsTransportConstruct(plain, {}, network.clock) : nullptr;
  std::shared_ptr<ZarCsConnMgr> manager(new ZarCsConnMgr{network.clock, plain, secure, precedence, useFramer});
  ZAR_LOG(ZarCsConnMgrLog, Info, "ConnMgr %p constructed (proxyInfo=%s, enableTls=%d, useFramer=%d, precedence=%d)",
          static_cast<void*>(manager.get()), plain == network.tcp ? "no" : "yes", network.enableTls, useFramer,
          precedence);
  return manager;
}

void ZarCsConnMgrStart(ZarCsConnMgr& manager) {
  const std::lock_guard guard(manager.lock);
  if (std::exchange(manager.isStarted, true))
    ZAR_LOG(ZarCsConnMgrLog, Warning, "ConnMgrStart %p failed - already started", static_cast<void*>(&manager));
}

void ZarCsConnMgrStop(ZarCsConnMgr& manager) {
  std::unique_lock guard(manager.lock);
  manager.isStarted = false;
  const auto connections = std::exchange(manager.connections, {});
  guard.unlock();
  for (const auto& connection : connections) connection->close();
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

  const auto socket =
      transport->createSocket({transport, "", 0, destination.tls ? ZarCsTlsSettingsShare(*destination.tls) : nullptr});
  if (manager.precedence >= 0) socket->setDscp(manager.precedence);
  const auto stream = socket->connect(*remote);
  auto connection = std::make_shared<ZarCsConnMgrConn>(manager.clock, stream, manager.useFramer,
                                                       destination.autoCloseTime, std::move(callbacks));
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

bool ZarCsConnMgrDeleteConn(ZarCsConnMgr& manager, const std::shared_ptr<ZarCsConnMgrConn>& connection) {
  connection->close();
  const std::lock_guard guard(manager.lock);
  const bool wasThere = manager.connections.erase(connection) > 0;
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
  const auto stream = connection.streamIn(ZarCsConnMgrConn::State::Open);
  return stream ? std::optional(ZarTransportAddressFormat(stream->localAddress())) : std::nullopt;
}

std::optional<std::string> ZarCsConnMgrConnGetRemoteAddressStr(const ZarCsConnMgrConn& connection) {
  const auto stream = connection.streamIn(ZarCsConnMgrConn::State::Open);
  return stream ? std::optional(ZarTransportAddressFormat(stream->remoteAddress())) : std::nullopt;
}

long ZarCsConnMgrConnGetVerifyResult(const ZarCsConnMgrConn& connection) {
  const std::lock_guard guard(connection.lock);
  return connection.verifyResult;
}
