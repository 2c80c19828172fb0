// Which of a remote source's latest packets have come, and which are being asked for.
#pragma once

#include <cstdint>
#include <optional>

#include "zar/rtp/rtcp/packet.h"
#include "zar/rtp/sequencewindow.h"

class ZarNackTracker {
 public:
  /// 0 switches it off and forgets everything.
  void setWindow(std::size_t size);
  bool enabled() const { return window_.size() > 0; }
  void reset();

  void received(std::uint16_t sequence);
  /// False for a number that is older than the window.
  bool request(std::uint16_t sequence);
  bool clear(std::uint16_t sequence);

  bool isPending(std::uint16_t sequence) const;
  bool hasRequests() const { return requested_ > 0; }

  /// One NACK for every 17 numbers that have a request among them. Those that have left before are left out unless it
  /// `repeats` them.
  void appendNackPackets(std::uint32_t senderSsrc, std::uint32_t mediaSsrc, bool repeats, ZarRtcpPacket& packet);

  /// Each number counts once, however often it was repeated.
  std::uint32_t nacksSent() const { return nacksSent_; }
  /// 2^32 is 1.
  std::uint32_t lossFraction() const;

 private:
  enum class State : std::uint8_t { Unknown, Received, Requested, Sent };

  static bool isRequested(State state) { return state == State::Requested || state == State::Sent; }
  State* reach(std::uint16_t sequence);
  void set(State& slot, State state);
  int latest() const { return static_cast<std::uint16_t>(window_.latest()); }

  ZarSequenceWindow<State> window_;
  std::optional<std::int64_t> earliestReceived_;
  std::size_t received_ = 0, requested_ = 0;
  std::uint32_t nacksSent_ = 0;
};

/// `part` of `whole` where 2^32 is 1, and 0 of nothing.
std::uint32_t ZarBinaryFraction(std::uint64_t part, std::uint64_t whole);
