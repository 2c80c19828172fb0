// A media session's four subjects: its connections (mediasession.cpp), its sources (sessionsources.cpp), what arrives
// (sessionpackets.cpp) and its bandwidth (sessionbandwidth.cpp).
//
// Locks are taken in this order: the session's, a source map's, a sender's or receiver's, a connection's.
#pragma once

#include <array>
#include <atomic>
#include <mutex>

#include "base/zartask/whilealive.h"
#include "zar/client/receiver.h"
#include "zar/client/sender.h"
#include "zar/client/sourcemap.h"

struct ZarClientMediaSession : std::enable_shared_from_this<ZarClientMediaSession> {
  using Connection = std::shared_ptr<ZarMediaConnection>;

  struct Entry {
    Connection connection;
    bool gathering = false, checking = false;
  };

  static constexpr std::uint32_t kUnlimited = 100'000'000;

  /// A callback that calls `function` with the session, while there is one; else it gives an empty result.
  template <class Function>
  auto bound(Function function) {
    return ZarWhileAlive(weak_from_this(), function);
  }

  std::vector<Connection> allConnections() const;
  /// Under the lock. The connection of that type's own kind, or else the next best; null when there is none.
  Connection findConnection(ZarSourceType type) const;
  /// Moves the senders whose connections were closed to others.
  void rehomeSenders();
  /// After a sender was enabled or disabled, or has changed its class: shapers run, and connections count as enabled,
  /// while an enabled sender uses them.
  void recountUse();
  ZarResourceManagerSession resourceManagerInterface();

  void receiveRtp(const Connection& connection, const ZarReceivedPacket& received);
  void receiveRtcp(const Connection& connection, const ZarRtcpSubpacket& subpacket);
  void sendAbaFeedback(const ZarAbaFeedback& feedback);

  /// Runs one at a time: a call during a run makes that one repeat.
  void reallocateBandwidth();
  /// Once it is time for that.
  void gatherAgain();
  void startTicking();
  void stopTicking();
  void expireDecoders();
  void shaperCongested(ZarRateShaperThreshold, unsigned tolerance, bool congested);

  // These never change.
  std::string participantId, displayName;
  ZarMediaEnvironment environment;
  std::shared_ptr<ZarWatchdog> watchdog;
  const std::shared_ptr<ZarSessionServices> services = std::make_shared<ZarSessionServices>();
  const std::shared_ptr<ZarRateTracker> receiveRate = std::make_shared<ZarRateTracker>();

  ZarSourceMap<ZarClientSender> senders{"local", "Local"};
  ZarSourceMap<ZarClientReceiver> receivers{"remote", "Remote"};
  std::atomic<std::uint32_t> maxSendBandwidth = kUnlimited, maxReceiveBandwidth = kUnlimited;
  std::atomic<std::uint32_t> remoteMaxBandwidth = kUnlimited;
  std::atomic<bool> isRemoteViverOvevidevid = false;

  mutable std::mutex lock;
  bool stopped = false;
  std::vector<Entry> connections;
  bool gathering = false, checking = false;  // a round has begun, and its end isn't reported yet
  std::optional<std::vector<ZarLocalAddress>> bufferedAddresses;
  /// Set while a connection that has had a path finds no candidates. Connections to a relay break while the network
  /// changes, also those that have only just been made.
  std::optional<ovra5::Clock::Time> gathersAgain;
  std::chrono::seconds gatheringPause{};
  std::array<ZarQos, 3> qos;
  ZarOpusSettings opus;
  std::array<unsigned, kZarClassCount> shaperUse{};
  std::array<std::uint32_t, kZarClassCount> classTargets{};
  std::uint32_t shareDelayMemory = 0;
  bool reallocating = false, reallocateAgain = false;
  bool ticking = false;
  std::uint64_t tickRun = 0;  // counts the stops, so that a tick from before one is ignored
  ovra5::Clock::TaskId tickTask;
};
