// One allocation at a TURN server, with its channels. For turn.cpp, which makes it look like a socket.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "base/zartimer/timer.h"
#include "zar/ice/stun.h"
#include "zar/ice/turn.h"
#include "zar/ice/turnframes.h"

/// The datagrams between an allocation and one remote address.
struct ZarTurnPeer {
  explicit ZarTurnPeer(ZarHostAndPort address) : address(std::move(address)) {}

  const ZarHostAndPort address;
  std::weak_ptr<ZarReceiver> receiver;    ///< used among the allocation's events only
  std::atomic<std::uint16_t> channel{0};  ///< 0 until the server has bound one
  std::atomic<bool> wantsChannel{false};
  std::atomic<bool> closed{false};
};

/// All that it decides happens among the events of its connection to the server, so that data passes without a lock.
/// Dropping it gives the allocation back.
class ZarTurnAllocation final : public ZarReceiver, public std::enable_shared_from_this<ZarTurnAllocation> {
 public:
  using Peer = std::shared_ptr<ZarTurnPeer>;
  using Accepted = std::function<void(Peer)>;

  ZarTurnAllocation(ZarTurnServer server, const ZarTransportAddress& local, std::shared_ptr<ovra5::Clock> clock);
  ~ZarTurnAllocation() override;

  void open(std::function<void(int status)> done);
  /// Null stops it.
  void listen(Accepted accepted);
  void start(Peer peer, std::weak_ptr<ZarReceiver> receiver, bool outgoing);
  bool send(const Peer& peer, std::span<const std::string_view> parts);
  void forget(Peer peer);
  void post(std::function<void()> task) { connection_->post(std::move(task)); }

  std::optional<ZarHostAndPort> relayedAddress() const;
  ZarSocket& socketBelow() const { return *socket_; }

 private:
  enum class State { Idle, Allocating, Open, Lost };

  struct Request {
    ZarStunMethod method{};
    ZarHostAndPort peer{};  // of a ChannelBind
    unsigned challenges = 0;
    ZarBytes bytes{};
    unsigned sent = 0;
    ovra5::Clock::Time due{};
  };

  void connected(int status) override;
  void received(std::string_view data) override;
  void receivedDatagram(std::string_view data, ovra5::Clock::Time seen) override { handle(ZarAsBytes(data), seen); }
  void closed(int status) override { lose(status != 0 ? status : ECONNRESET); }

  /// Among the events, if the allocation is still there.
  void later(std::function<void()> task);

  /// `seen`: when it reached this computer, if the system has noted that.
  void handle(ZarByteView message, std::optional<ovra5::Clock::Time> seen = std::nullopt);
  void deliver(const ZarHostAndPort& from, ZarByteView data, std::optional<ovra5::Clock::Time> seen);
  void answered(const ZarStunMessage& answer, ZarByteView bytes);
  void succeeded(const Request& request, const ZarStunMessage& answer);
  bool meetChallenge(const ZarStunMessage& answer, const Request& request);

  void bindChannel(const ZarHostAndPort& peer);
  void ask(Request request);
  ZarBytes write(ZarStunMessage message) const;
  void transmit(Request& request);
  void tick();
  void arm();

  void closePeer(const ZarHostAndPort& address, int status);
  void lose(int status);

  const ZarTurnServer server_;
  const std::shared_ptr<ovra5::Clock> clock_;
  const std::shared_ptr<ZarSocket> socket_;
  const std::shared_ptr<ZarConnection> connection_;
  const bool isStream_;

  State state_ = State::Idle;
  int status_ = 0;  // why it was lost
  std::vector<std::function<void(int)>> opening_;
  Accepted accepted_;
  ZarTurnDeframer deframer_;
  std::string realm_, nonce_;
  ZarSecretBytes key_;
  std::map<ZarStunTransactionId, Request> requests_;
  ovra5::Clock::Time renewal_ = ovra5::Clock::Time::max();
  std::map<ZarHostAndPort, Peer> peers_;
  // By number. An address keeps its channel for good, since the server refuses it another for minutes.
  std::vector<ZarHostAndPort> channels_;
  std::shared_ptr<ZarTimer> timer_;

  mutable std::mutex relayedLock_;
  std::optional<ZarHostAndPort> relayed_;
};
