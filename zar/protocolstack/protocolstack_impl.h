// The objects behind the stack's interface. Only this module's own files include it.
//
// Two locks guard them: the stack's (listeners, the map of peers, the state of connections) and each peer's (its way
// out, what waits to be sent, its requests). Nothing that could call back is called under either, and no thread holds
// both.
#pragma once

#include <atomic>
#include <chrono>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/zarnet/incomingconnections.h"
#include "base/zartask/callbackgate.h"
#include "base/zartimer/timer.h"
#include "zar/protocolstack/packetstream.h"
#include "zar/protocolstack/protocolstack.h"

struct ZarTransaction {
  const std::uint32_t id;
  const bool outgoing;
  const ovra5::Clock::Time created;
  ZarResponseCallback respond;

  // Guarded by the peer's lock.
  ZarTransactionState state = outgoing ? ZarTransactionState::RequestNew : ZarTransactionState::ResponseNew;
  std::optional<ovra5::Clock::Time> sent{};
  ovra5::Clock::Time deadline = ovra5::Clock::Time::max();
  bool endedSilently = false;  // without a call of `respond`
};

/// A local address and what goes for the peers that are reached through it.
struct ZarStackListener {
  std::string localUri;
  ZarTransactionParameters parameters;
  std::shared_ptr<ZarTransport> transport;
  std::shared_ptr<ZarSocket> socket;
  ZarStackAccess access;
};

/// One connection of the transport, made to a peer or by one.
struct ZarStackConnection final : ZarReceiver, std::enable_shared_from_this<ZarStackConnection> {
  enum class State { New, Bound, Closed };

  /// Without `remote` the peer is the one that the first packet names.
  ZarStackConnection(std::shared_ptr<ZarProtocolStack> stack, const ZarStackListener& listener,
                     std::shared_ptr<ZarConnection> transport, const std::shared_ptr<ZarRemoteEntity>& remote);

  void connected(int status) override;
  void received(std::string_view data) override;
  void closed(int status) override;

  /// Ends the connection from this side.
  void close();
  /// The same for want of room, and at once.
  void drop(const char* why);

  const std::shared_ptr<ZarProtocolStack> stack;
  const ZarStackListener& listener;
  const std::shared_ptr<ZarConnection> transport;
  const ovra5::Clock::Time created;

  // Guarded by the stack's lock. A connection that the peer has made keeps the peer's entity, until it closes: an idle
  // peer would otherwise lose its connection, and perhaps the request that it is just sending.
  State state;
  std::weak_ptr<ZarRemoteEntity> remote;
  std::shared_ptr<ZarRemoteEntity> kept;
  std::size_t unfinished = 0;  // size of its incomplete packet, as far as it counts in the common limit
  bool isExempt = false;       // that packet doesn't count

 private:
  void watchPacket();
  void timePacket();

  const bool isInbound_;
  // Only the connection's events use these.
  DorUdavoZedirezuStream stream_;
  std::uint64_t packet_ = 0;                 // the unfinished one's number
  std::optional<ovra5::Clock::Time> begun_;  // and when it began
  bool isTimed_ = false;
};

struct ZarProtocolStack : std::enable_shared_from_this<ZarProtocolStack> {
  struct TunnelEnd {
    std::string localUri;
    ZarTransactionParameters parameters;
  };

  ZarProtocolStack(std::shared_ptr<ZarProtocol> protocol, std::shared_ptr<ovra5::Clock> clock,
                   ZarRequestHandler handler)
      : protocol(std::move(protocol)), clock(std::move(clock)), handler(std::move(handler)) {
    gate.close();
  }

  /// A peer has opened a connection.
  void accept(const ZarStackListener& listener, std::shared_ptr<ZarConnection> transport);
  /// The peer that the connection belongs to, from its first packet on; null when it may not have that peer.
  std::shared_ptr<ZarRemoteEntity> attach(ZarStackConnection& connection, const std::string& sourceUri);
  /// Notes the size of the connection's incomplete packet; `isAnother`: it is another packet than the last time. Gives
  /// the connection that has to be dropped when all incomplete packets together are too large.
  std::shared_ptr<ZarStackConnection> updateUnfinished(ZarStackConnection& connection, std::size_t size,
                                                       bool isAnother);
  /// Null while the stack doesn't run.
  std::shared_ptr<ZarRemoteEntity> findOrMake(const std::string& uri,
                                              const std::function<std::shared_ptr<ZarRemoteEntity>()>& make);

  const std::shared_ptr<ZarProtocol> protocol;
  const std::shared_ptr<ovra5::Clock> clock;
  // The time within the hour: that stays small, and is 1 when a test's clock begins.
  const std::uint32_t firstNumber =
      1 + clock->now().time_since_epoch() % std::chrono::hours(1) / std::chrono::milliseconds(1);
  const ZarRequestHandler handler;
  ZarCallbackGate gate;  // open while the stack runs
  std::atomic<int> remoteCount{0};

  std::mutex lock;
  bool running = false;
  std::list<ZarStackListener> listeners;  // unchanged while the stack runs, and never shortened
  std::optional<TunnelEnd> tunnelEnd;
  std::unordered_map<std::string, std::weak_ptr<ZarRemoteEntity>> remotes;
  // The connections that came in: those whose peer isn't known yet, and the others.
  ZarIncomingConnections<ZarStackConnection> newConnections{100}, boundConnections{500, ZarEvictionPolicy::Newest};
  std::size_t unfinished = 0;  // of all of them
};

struct ZarRemoteEntity : std::enable_shared_from_this<ZarRemoteEntity> {
  ZarRemoteEntity(std::shared_ptr<ZarProtocolStack> stack, const std::string& address, const std::string& localUri,
                  const ZarTransactionParameters& parameters, std::shared_ptr<ZarTunnel> tunnel);
  ~ZarRemoteEntity();

  /// Where to connect to, and from which local address, unless that is known. A connection that somebody else made in
  /// the peer's name is closed, and what it called this side is forgotten.
  void setTransportAddress(const ZarTransportAddress& where, const ZarStackListener& from);
  /// False when the connection comes from another host than the peer's, and its listener doesn't allow that.
  bool attachInbound(const std::shared_ptr<ZarStackConnection>& connection);
  void onConnectionResult(const ZarStackConnection& connection, bool success);
  void onConnectionClosed(const ZarStackConnection& connection);
  /// Ends every request and refuses new ones.
  void stop();

  enum class Link { None, Connecting, Usable };
  struct Envelope : ZarProtocol::Envelope {
    std::string sourceUri;
  };
  struct Batch {
    std::string text;
    std::vector<std::shared_ptr<ZarTransaction>> transactions;
  };
  /// Of a transaction's step: what remains to be done without the lock.
  struct Outcome {
    std::shared_ptr<ZarTransaction> transaction;
    ZarTransactionState before;
    ZarTransactionEvent event;
    ovra5::rules::Actions<ZarTransactionAction> actions;
    ZarMessage* response;
    std::chrono::nanoseconds elapsed{0};
    std::size_t open = 0;  // transactions of its direction afterwards
    ZarResponseCallback respond{};
    std::shared_ptr<ZarRemoteEntity> self{};  // let go after the last request
  };
  using Outcomes = std::vector<Outcome>;
  using Guard = std::unique_lock<std::mutex>;

  // With the lock held. Those that are given the guard release it on the way, and return with it held.
  Link link() const;
  std::shared_ptr<ZarTransaction> add(std::uint32_t number, bool outgoing, ZarResponseCallback respond);
  void advance(const std::shared_ptr<ZarTransaction>& transaction, ZarTransactionEvent event, Outcomes& outcomes,
               ZarMessage* response = nullptr);
  std::vector<std::shared_ptr<ZarTransaction>> dueBy(ovra5::Clock::Time time) const;
  void startTimer(ovra5::Clock::Time deadline);
  bool queue(Guard& guard, const std::shared_ptr<ZarTransaction>& transaction, const std::string& message);
  bool flush(Guard& guard);

  // Without the lock.
  void finish(Outcomes& outcomes);
  void log(const Outcome& outcome) const;
  void logRoundTrip(const Outcome& outcome) const;
  bool send(Batch& batch, const Envelope& envelope, const std::shared_ptr<ZarStackConnection>& connection);
  void setSourceUri(const std::string& uri);
  void expire();
  ZarTransactionStatistics currentStatistics() const;

  const std::shared_ptr<ZarProtocolStack> stack;
  const std::string address;
  const std::string localUri;
  const ZarTransactionParameters parameters;
  const std::shared_ptr<ZarTunnel> tunnel;  // null: the peer is reached by connections
  std::shared_ptr<ZarTimer> timer;

  mutable std::mutex lock;
  std::shared_ptr<const Envelope> envelope;
  Batch ready;  // the next packet
  Batch held;   // what waits until the request that is being handled is answered
  bool sending = false;
  std::shared_ptr<ZarTransaction> handling;
  std::optional<ZarTransportAddress> transportAddress;
  const ZarStackListener* listener = nullptr;  // from which connections to that address go out
  std::string peerHost;                        // where the peer was last seen
  std::shared_ptr<ZarStackConnection> outbound, inbound;
  bool outboundOpen = false;
  bool stopped = false;
  std::uint32_t nextRequest = stack->firstNumber;
  std::unordered_map<std::uint32_t, std::shared_ptr<ZarTransaction>> requests;  // of this side
  std::unordered_map<std::uint32_t, std::shared_ptr<ZarTransaction>> answers;   // owed to the peer
  std::shared_ptr<ZarRemoteEntity> self;                                        // while any request is open
  ovra5::Clock::Time armed = ovra5::Clock::Time::max();                         // when the timer runs next
  ZarTransactionStatistics statistics;
};
