// What every way of carrying bytes looks like from above: plain TCP and UDP (sockets.h), and the layers that stand on
// another transport, such as TLS, a web proxy or a relay.
//
//   transport -> createSocket(local address) -> connect(remote address) -> start(receiver)
//                                            -> listen(accepted) … accepted(connection) -> start(receiver)
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/zarnet/transportaddress.h"

/// What happens on one connection. The events of a connection come one at a time and in order, on a thread of its
/// transport; no lock is held. A status of 0 is good; others are the system's error numbers or a layer's own.
class ZarReceiver {
 public:
  virtual ~ZarReceiver() = default;

  /// The outcome of a connect, reported once. After a failure nothing follows.
  virtual void connected(int status) { static_cast<void>(status); }
  /// Bytes as they came; on a transport that keeps messages apart, one whole message.
  virtual void received(std::string_view data) = 0;
  /// Called instead of `received` for a datagram that the system has stamped with its time of arrival, `seen`.
  virtual void receivedDatagram(std::string_view data, std::chrono::steady_clock::time_point seen) {
    static_cast<void>(seen);
    received(data);
  }
  /// The peer closed (0) or the connection broke. Nothing follows, and nothing of this after one's own close.
  virtual void closed(int status) = 0;
};

/// Dropping the last reference closes it.
class ZarConnection {
 public:
  virtual ~ZarConnection() = default;

  /// Begins to connect, or to read from a peer that was accepted. A receiver that has gone closes the connection, and
  /// after `close` nothing begins.
  virtual void start(std::weak_ptr<ZarReceiver> receiver) = 0;

  /// Queues the parts as one piece; also before the connect has succeeded. False, with nothing queued, when the
  /// connection is closed or so much is waiting already that the peer must have stopped reading.
  virtual bool send(std::span<const std::string_view> parts) = 0;
  bool send(std::string_view data) { return send(std::span(&data, 1)); }
  /// The bytes of a stream that the system hasn't taken yet, for those who would rather leave something out than be
  /// late.
  virtual std::size_t backlog() const { return 0; }

  /// No event begins after this. What was queued is still sent, if the peer takes it within a few seconds.
  virtual void close() = 0;
  /// The same, but what was queued is given up, in the system too. A stream's peer sees that it broke.
  virtual void abort() { close(); }

  /// Runs `task` as if it were one of the connection's events: alone, and in order with them.
  virtual void post(std::function<void()> task) = 0;

  /// The peer's numeric address once connected, before that the address that was asked for.
  virtual ZarTransportAddress remoteAddress() const = 0;
  virtual ZarTransportAddress localAddress() const = 0;
};

/// In bytes.
struct ZarSocketBuffers {
  std::size_t receive = 0, send = 0;
};

/// A local address, from which connections go out and at which they come in. Dropping it stops the listening; its
/// connections live on.
class ZarSocket {
 public:
  virtual ~ZarSocket() = default;

  /// Tells once whether the local address could be had (0), after which `localAddress` is the one that peers see. A
  /// socket of this machine answers within the call; one that a relay keeps for us, when the relay has answered.
  virtual void open(std::function<void(int status)> done) { done(0); }

  /// Never null; whether it can connect shows in the receiver's `connected`.
  virtual std::shared_ptr<ZarConnection> connect(const ZarTransportAddress& remote) = 0;

  /// Every connection that comes in is handed to `accepted`, which keeps and starts it, or drops and so closes it.
  /// False when the local address cannot be had.
  virtual bool listen(std::function<void(std::shared_ptr<ZarConnection>)> accepted) = 0;
  virtual void stopListening() = 0;

  /// The port is the one in use when the socket listens.
  virtual ZarTransportAddress localAddress() const = 0;

  /// Whether a connection to `remote` can go out from here: the address families must fit.
  virtual bool reaches(const ZarTransportAddress& remote) const = 0;

  /// Marks the packets of all connections made from now on.
  virtual void setDscp(int value) = 0;

  /// Enlarges the system's buffers for datagrams to at least this, and gives what they were. Streams size their own.
  virtual ZarSocketBuffers ensureBuffers(ZarSocketBuffers least) { return least; }
};

/// Bytes of payload, over all connections that a transport has ever had.
struct ZarTraffic {
  std::uint64_t sent = 0, received = 0;
};

class ZarTransport {
 public:
  virtual ~ZarTransport() = default;

  /// The name by which addresses ask for it: "TCP", "TLS" …
  virtual const std::string& name() const = 0;
  /// With those that it stands on: "ZarCsTls/TCP".
  virtual std::string plugInName() const { return name(); }
  virtual bool isReliable() const = 0;
  /// Whether one send arrives as one `received`.
  virtual bool keepsMessages() const = 0;

  virtual std::shared_ptr<ZarSocket> createSocket(const ZarTransportAddress& local) = 0;

  /// Only TCP and UDP count; what a layer carries is part of their figures.
  virtual ZarTraffic traffic() const { return {}; }
};
