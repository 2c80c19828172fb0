#include "zar/rtp/rtcp/members.h"

#include <algorithm>
#include <cstdlib>

#include "zar/rtp/rtcp/log.h"
#include "zar/rtp/rtcp/session.h"

using namespace std::chrono_literals;
using std::chrono::nanoseconds;
using std::chrono::system_clock;

namespace {

constexpr std::chrono::seconds kFrom1900To1970{2'208'988'800};

// A number further off than this is no loss or reordering. A packet that is sent again may be as late as the cache
// allows.
constexpr int kMaxDropout = 3000, kMaxMisorder = 2048;

std::uint32_t middleOf(std::uint64_t ntpTimestamp) { return static_cast<std::uint32_t>(ntpTimestamp >> 16); }

std::int64_t ticksIn(nanoseconds duration, std::int64_t ticksPerSecond) {
  return duration / 1s * ticksPerSecond + duration % 1s * ticksPerSecond / 1s;
}

}  // namespace

std::uint64_t ZarRtcpToNtp(system_clock::time_point time) {
  const nanoseconds since1900 = time.time_since_epoch() + kFrom1900To1970;
  const auto fraction = static_cast<std::uint64_t>(ticksIn(since1900 % 1s, std::int64_t{1} << 32));
  return static_cast<std::uint64_t>(since1900 / 1s) << 32 | fraction;
}

system_clock::time_point ZarRtcpFromNtp(std::uint64_t ntpTimestamp) {
  // Counted from 1970 in 32 bits, which carries it over NTP's wrap in 2036.
  const std::chrono::seconds seconds(static_cast<std::uint32_t>((ntpTimestamp >> 32) - kFrom1900To1970.count()));
  return system_clock::time_point(seconds +
                                  nanoseconds(((ntpTimestamp & UINT32_MAX) * 1'000'000'000 + (1u << 31)) >> 32));
}

void ZarRtcpLocalMember::sent(const ZarRtpHeader& header, std::size_t payloadSize,
                              std::optional<system_clock::time_point> captured, std::uint32_t clockRate, Time now) {
  if (clockRate != 0) clockRate_ = clockRate;
  if (clockRate_ == 0) ZAR_LOG(ZarRtcpLog, Error, "Sending RTP for a packet with sample rate 0");
  if (captured) association_ = {*captured, now};
  if (captured || !association_) timestamp_ = header.timestamp;
  ++packets_;
  octets_ += static_cast<std::uint32_t>(payloadSize);
  sentSinceReport_ = true;
}

ZarRtcpSr ZarRtcpLocalMember::report(std::uint32_t ssrc, Time now) {
  sentSinceReport_ = false;
  ZarRtcpSr report{.ssrc = ssrc, .rtpTimestamp = timestamp_, .packetCount = packets_, .octetCount = octets_};
  if (!association_) {
    ZAR_LOG(ZarRtcpLog, Debug, "Sending SR for source %u: never associated timestamps.  NTP=0, RTP=%u.", ssrc,
            timestamp_);
    return report;
  }
  const nanoseconds since = now - association_->time;
  report.ntpTimestamp = ZarRtcpToNtp(association_->captured + since);
  report.rtpTimestamp += static_cast<std::uint32_t>(ticksIn(since, clockRate_));
  std::shift_right(reports_.begin(), reports_.end(), 1);
  reports_.front() = {middleOf(report.ntpTimestamp), now};
  return report;
}

std::optional<nanoseconds> ZarRtcpLocalMember::roundTripTime(const ZarRtcpReportBlock& block, Time now) const {
  if (block.lastSr == 0 || block.delaySinceLastSr == 0) return std::nullopt;
  const auto answered = std::ranges::find(reports_, block.lastSr, &SentReport::ntpMiddle);
  if (answered == reports_.end()) return std::nullopt;
  const nanoseconds held = nanoseconds(1s) * block.delaySinceLastSr / 65536;
  return std::max(now - answered->time - held, 0ns);
}

std::string ZarRtcpLocalMember::setItem(ZarRtcpSdesType type, std::string_view text) {
  auto item = std::ranges::lower_bound(items_, type, {}, &ZarRtcpSdesItem::type);
  if (item == items_.end() || item->type != type) item = items_.insert(item, {type});
  return std::exchange(item->value, text);
}

const ZarRtcpSdesItem* ZarRtcpLocalMember::cname() const {
  return !items_.empty() && items_.front().type == ZarRtcpSdesType::Cname ? &items_.front() : nullptr;
}

bool ZarRtcpReception::received(const ZarRtpHeader& header, Time arrival, std::uint32_t clockRate) {
  receivedSinceReport_ = true;
  const int distance = ZarRtpSequenceDistance(header.sequence, static_cast<std::uint16_t>(highest_));
  const bool jumped = received_ > 0 && (distance >= kMaxDropout || distance <= -kMaxMisorder);
  const bool restarted = restart_.confirm(header.sequence, jumped);
  if (received_ == 0 || restarted) {
    first_ = highest_ = header.sequence;
    received_ = 0;
    reported_ = {};
    last_.reset();
  } else if (jumped) {
    return false;
  } else {
    highest_ += std::max(distance, 0);
  }
  ++received_;
  measureJitter({header.timestamp, clockRate, arrival});
  return restarted;
}

void ZarRtcpReception::measureJitter(const Packet& packet) {
  const auto before = std::exchange(last_, packet);
  if (!before || packet.clockRate == 0 || before->clockRate != packet.clockRate) return;
  const std::int64_t change = ticksIn(packet.arrival - before->arrival, packet.clockRate) -
                              static_cast<std::int32_t>(packet.timestamp - before->timestamp);
  sixteenfoldJitter_ += static_cast<std::uint64_t>(std::abs(change)) - (sixteenfoldJitter_ + 8) / 16;
}

void ZarRtcpReception::senderReportReceived(const ZarRtcpSr& report, Time arrival) {
  lastSr_ = middleOf(report.ntpTimestamp);
  lastSrArrival_ = arrival;
}

ZarRtcpReportBlock ZarRtcpReception::report(std::uint32_t ssrc, Time now) {
  receivedSinceReport_ = false;
  const Counts counts{highest_ - first_ + 1, received_};
  const Counts before = std::exchange(reported_, counts);
  const std::int64_t expected = counts.expected - before.expected;
  const std::int64_t lost = std::max<std::int64_t>(expected - (counts.received - before.received), 0);
  lossFraction_ = ZarBinaryFraction(static_cast<std::uint64_t>(lost), static_cast<std::uint64_t>(expected));

  // The stack's peers read the count without a sign, so duplicates must not take it below 0.
  const auto allLost = std::clamp<std::int64_t>(counts.expected - counts.received, 0, 0x7FFFFF);
  const nanoseconds held = lastSr_ != 0 ? std::max(now - lastSrArrival_, 0ns) : 0ns;
  return {.ssrc = ssrc,
          .fractionLost = static_cast<std::uint8_t>(lossFraction_ >> 24),
          .cumulativeLost = static_cast<std::uint32_t>(allLost),
          .highestSequence = static_cast<std::uint32_t>(highest_),
          .jitter = static_cast<std::uint32_t>(sixteenfoldJitter_ / 16),
          .lastSr = lastSr_,
          .delaySinceLastSr = static_cast<std::uint32_t>(ticksIn(held, 65536))};
}

ZarRtcpRemoteMember* ZarRtcpRemoteMembers::find(std::uint32_t ssrc) const {
  const auto found = bySsrc_.find(ssrc);
  return found == bySsrc_.end() ? nullptr : &found->second->second;
}

ZarRtcpRemoteMember& ZarRtcpRemoteMembers::findOrAdd(std::uint32_t ssrc) {
  if (const auto found = bySsrc_.find(ssrc); found != bySsrc_.end()) {
    members_.splice(members_.end(), members_, found->second);
  } else {
    if (members_.size() == kMostMembers) erase(members_.front().first);
    members_.emplace_back(ssrc, ZarRtcpRemoteMember());
    bySsrc_[ssrc] = std::prev(members_.end());
  }
  return members_.back().second;
}

bool ZarRtcpRemoteMembers::erase(std::uint32_t ssrc) {
  const auto found = bySsrc_.find(ssrc);
  if (found == bySsrc_.end()) return false;
  members_.erase(found->second);
  bySsrc_.erase(found);
  return true;
}

void ZarRtcpRemoteMembers::clear() {
  bySsrc_.clear();
  members_.clear();
}
