// What an RTCP session knows of each SSRC, and the reports that it makes of that (RFC 3550, 6.4 and appendix A).
#pragma once

#include <array>
#include <chrono>
#include <list>
#include <optional>
#include <string>
#include <unordered_map>

#include "base/timer/clock.h"
#include "zar/rtp/packet.h"
#include "zar/rtp/rtcp/nacktracker.h"
#include "zar/rtp/rtcp/packet.h"
#include "zar/rtp/streamrestart.h"

class ZarRtcpLocalMember {
 public:
  using Time = ovra5::Clock::Time;

  void sent(const ZarRtpHeader& header, std::size_t payloadSize,
            std::optional<std::chrono::system_clock::time_point> captured, std::uint32_t clockRate, Time now);
  bool sentSinceReport() const { return sentSinceReport_; }
  ZarRtcpSr report(std::uint32_t ssrc, Time now);

  /// Nothing unless the block answers one of the last few reports.
  std::optional<std::chrono::nanoseconds> roundTripTime(const ZarRtcpReportBlock& block, Time now) const;

  /// Gives the text that it replaces.
  std::string setItem(ZarRtcpSdesType type, std::string_view text);
  const std::vector<ZarRtcpSdesItem>& items() const { return items_; }
  const ZarRtcpSdesItem* cname() const;

 private:
  struct Association {
    std::chrono::system_clock::time_point captured;
    Time time;
  };
  // The time of sending is kept for the round-trip time. The NTP time can't serve for that: it follows the capture
  // times, and so jumps with the shaper's queue.
  struct SentReport {
    std::uint32_t ntpMiddle = 0;
    Time time;
  };

  std::uint32_t clockRate_ = 0, packets_ = 0, octets_ = 0;
  std::uint32_t timestamp_ = 0;
  std::optional<Association> association_;  // of that timestamp
  bool sentSinceReport_ = false;
  std::array<SentReport, 4> reports_;  // the newest first
  std::vector<ZarRtcpSdesItem> items_;
};

class ZarRtcpReception {
 public:
  using Time = ovra5::Clock::Time;

  /// True when this packet shows that the source has begun anew with other numbers.
  bool received(const ZarRtpHeader& header, Time arrival, std::uint32_t clockRate);
  void senderReportReceived(const ZarRtcpSr& report, Time arrival);
  bool receivedSinceReport() const { return receivedSinceReport_; }
  ZarRtcpReportBlock report(std::uint32_t ssrc, Time now);

  /// Over the interval that the last report covered; 2^32 is 1.
  std::uint32_t lossFraction() const { return lossFraction_; }

 private:
  struct Counts {
    std::int64_t expected = 0, received = 0;
  };
  struct Packet {
    std::uint32_t timestamp, clockRate;
    Time arrival;
  };

  void measureJitter(const Packet& packet);

  std::int64_t first_ = 0, highest_ = 0, received_ = 0;
  ZarStreamRestart restart_;
  Counts reported_;
  std::uint32_t lossFraction_ = 0;
  std::optional<Packet> last_;
  std::uint64_t sixteenfoldJitter_ = 0;
  std::uint32_t lastSr_ = 0;
  Time lastSrArrival_;
  bool receivedSinceReport_ = false;
};

struct ZarRtcpRemoteMember {
  std::string cname;
  ZarRtcpReception reception;
  ZarNackTracker nacks;
  bool firPending = false, firSent = false;
  std::uint8_t firSequence = 0;
  std::optional<std::chrono::nanoseconds> roundTripTime;

  bool hasRequests() const { return firPending || nacks.hasRequests(); }
  void clearRequests() {
    firPending = false;
    nacks.reset();
  }
};

/// By SSRC, in the order in which they were last heard. They don't time out, so the one that was heard longest ago
/// makes room for a new one.
class ZarRtcpRemoteMembers {
 public:
  static constexpr std::size_t kMostMembers = 2048;

  /// Null for an unknown one.
  ZarRtcpRemoteMember* find(std::uint32_t ssrc) const;
  /// For one that was just heard. Adds it if need be.
  ZarRtcpRemoteMember& findOrAdd(std::uint32_t ssrc);
  bool erase(std::uint32_t ssrc);
  void clear();

  std::size_t size() const { return members_.size(); }
  auto begin() { return members_.begin(); }
  auto end() { return members_.end(); }
  auto begin() const { return members_.begin(); }
  auto end() const { return members_.end(); }

 private:
  using Members = std::list<std::pair<const std::uint32_t, ZarRtcpRemoteMember>>;

  Members members_;
  std::unordered_map<std::uint32_t, Members::iterator> bySsrc_;
};
