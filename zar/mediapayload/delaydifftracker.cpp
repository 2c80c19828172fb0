/*
 * Compares how far apart packets arrive with how far apart they were sent. A packet passes three
 * gates in add: it isn't part of a blocked burst, its type is the busiest, and it is far enough
 * from the previous sample. It is then measured against the oldest sample in a ring buffer, and
 * the result goes into two running averages. The gates keep state of their own, so their order
 * decides what each of them gets to see.
 */
#include "zar/mediapayload/delaydifftracker.h"

#include <algorithm>
#include <cinttypes>

#include "zar/mediapayload/log.h"

using namespace std::chrono_literals;
using std::chrono::nanoseconds;

namespace {

constexpr nanoseconds kWindow = 1s;
constexpr auto kSampleSpacing = 10ms;
constexpr std::size_t kLeastSamples = 5;
constexpr auto kLeastSpan = 200ms;
constexpr auto kLongestSystemDelay = 50ms;
constexpr std::chrono::microseconds kOldestSample{INT32_MAX};  // beyond it the send timestamps say nothing

// Head-of-line blocking: one long wait, of a round trip or so, and then a burst.
constexpr nanoseconds kShortestBlocking = 200ms, kLongestBlockingThreshold = 400ms;
constexpr auto kStillDelayed = 2ms, kInBurst = -5ms;

// The unsigned subtraction survives a wrap of the timestamp: from 0xFFFFFFF0 to 0x10 is 32 us.
// Read as signed, it turns negative when the second was sent first.
nanoseconds between(std::uint32_t earlier, std::uint32_t later) {
  return std::chrono::microseconds(static_cast<std::int32_t>(later - earlier));
}

// A new value weighs one sixteenth. The averages start at 0, so a first value of 16 ms gives 1 ms.
nanoseconds smoothed(nanoseconds average, nanoseconds value) {
  return nanoseconds((15 * average + value).count() >> 4);
}

}  // namespace

bool ZarDelayDiffTracker::trackBlocking(const ZarAbaPacket& packet, const char* name) {
  const unsigned index = packet.sourceType;
  SourceType& type = types_[index];
  const Sample current{packet.arrival, packet.timing.sendTimestamp};
  // After more than a second of silence a long gap says nothing about blocking, so an episode in
  // progress ends too.
  if (!type.last || current.arrival - type.last->arrival > kWindow) {
    type.last = current;
    type.discarded = type.delaysInARow = 0;
    return false;
  }

  const nanoseconds gap = current.arrival - type.last->arrival;
  const nanoseconds sendGap = between(type.last->sendTimestamp, current.sendTimestamp);
  const nanoseconds growth = gap - sendGap;
  // The last packet stays as it was, so the next one is compared with the newest in order. The
  // episode's counters don't change either.
  if (gap < 0s || sendGap < 0s) {
    ZAR_LOG(ZarDelayDiffTrackerLog, Debug,
            "[%s]: out of order packets??? for type %u: tsDiff = %" PRId64 ", consecutivePacketArrivalDiff = %" PRId64
            ", dd = %" PRId64 " ms",
            name, index, sendGap.count(), gap.count(), growth / 1ms);
    return false;
  }
  type.last = current;

  if (type.discarded == 0) {
    const nanoseconds roundTrip = std::chrono::microseconds(packet.timing.roundTripTime);
    // With a round trip of 80 ms the threshold is 200 ms. A packet sent 20 ms after the last but
    // arriving 260 ms after it has a growth of 240 ms and opens an episode.
    const nanoseconds threshold = std::clamp(roundTrip, kShortestBlocking, kLongestBlockingThreshold);
    if (growth <= threshold) return false;
    type.discarded = 1;
    type.delaysInARow = 0;
    ZAR_LOG(ZarDelayDiffTrackerLog, Debug, "[%s]: potential HOLB[src%u]: dd = %" PRId64 " ms, thresh = %" PRId64 " ms",
            name, index, growth / 1ms, threshold / 1ms);
  } else if (growth > kStillDelayed) {
    ++type.delaysInARow;
    ZAR_LOG(ZarDelayDiffTrackerLog, Debug,
            "[%s]: HOLB[src%u]: consecutiveDelayAfterBlocking = %u, # of discarded packets = %u, dd = %" PRId64 " ms",
            name, index, type.delaysInARow, type.discarded, growth / 1ms);
    // One late packet may still belong to the episode. A second without a burst packet between
    // them ends it, so that a queue which really grows gets measured.
    if (type.delaysInARow > 1) {
      ZAR_LOG(ZarDelayDiffTrackerLog, Debug,
              "[%s]: HOLB[src%u] recovering since this might be real congestion: # of discarded packets = %u", name,
              index, type.discarded);
      type.discarded = 0;
    }
  } else if (growth < kInBurst) {
    // Packets sent 20 ms apart that arrive 1 ms apart have a growth of -19 ms: they were waiting
    // together and are now let go.
    ++type.discarded;
    type.delaysInARow = 0;
  } else {
    // Between -5 and 2 ms the spacing is normal again, and this packet is already let through.
    ZAR_LOG(ZarDelayDiffTrackerLog, Debug, "[%s]: HOLB[src%u] recovered: # of discarded packets = %u", name, index,
            type.discarded);
    type.discarded = 0;
  }
  return type.discarded > 0;
}

bool ZarDelayDiffTracker::trackDominantType(const ZarAbaPacket& packet) {
  SourceType& own = types_[packet.sourceType];
  // Counted before the comparison, so the packet adds to its own type's rate. Of equal rates the
  // type with the lowest index wins.
  own.packets.add(1, packet.arrival);
  const auto packetRate = [&](SourceType& type) { return type.packets.rate(packet.arrival); };
  return &own == &*std::ranges::max_element(types_, {}, packetRate);
}

void ZarDelayDiffTracker::dropOldest() {
  oldest_ = (oldest_ + 1) % samples_.size();
  --size_;
}

bool ZarDelayDiffTracker::accept(const ZarAbaPacket& packet, const char* name) {
  // The wait between firstSeen and arrival arose in this system and would look like a queue on the
  // path.
  if (packet.firstSeen && packet.arrival - *packet.firstSeen > kLongestSystemDelay) {
    ZAR_LOG(ZarDelayDiffTrackerLog, Debug, "[%s]: Packet discarded due to system delay of %" PRId64 " ms", name,
            (packet.arrival - *packet.firstSeen) / 1ms);
    return false;
  }
  if (size_ > 0) {
    const auto last = sample(size_ - 1).arrival;
    if (packet.arrival < last)
      ZAR_LOG(ZarDelayDiffTrackerLog, Debug,
              "[%s]: packet being discarded. OOO packet: lastRcvTime %" PRId64 " ns, rcvTime %" PRId64 " ns", name,
              last.time_since_epoch().count(), packet.arrival.time_since_epoch().count());
    // This also turns away a packet that arrived before the last sample, as the difference is then
    // negative; the branch above only logs it.
    if (packet.arrival - last < kSampleSpacing) return false;
  }

  const auto isStale = [&](const Sample& old) {
    // The distance in sending counts in both directions, so a jump of the send timestamps either
    // way empties the buffer.
    return abs(between(old.sendTimestamp, packet.timing.sendTimestamp)) > kWindow ||
           packet.arrival - old.arrival > kOldestSample;
  };
  while (size_ == samples_.size() || (size_ > 0 && isStale(sample(0)))) dropOldest();
  sample(size_++) = {packet.arrival, packet.timing.sendTimestamp};
  // The sample is kept even when this is false. At one sample every 10 ms, five of them span only
  // 40 ms, and the 200 ms decide.
  return size_ >= kLeastSamples && packet.arrival - sample(0).arrival >= kLeastSpan;
}

bool ZarDelayDiffTracker::add(const ZarAbaPacket& packet, const char* name) {
  if (packet.sourceType >= types_.size()) return false;
  // Each gate runs only if those before it let the packet through, so packets of a blocked burst
  // don't count towards their type's rate.
  if (trackBlocking(packet, name) || !trackDominantType(packet) || !accept(packet, name)) return false;

  const Sample& reference = sample(0);
  const nanoseconds arrivalDifference = packet.arrival - reference.arrival;
  const nanoseconds sendDifference = between(reference.sendTimestamp, packet.timing.sendTimestamp);
  // If the oldest sample was sent 900 ms earlier and arrived 930 ms earlier, the delay has grown
  // by 30 ms, which moves an average of 0 to 1.875 ms.
  const nanoseconds growth = arrivalDifference - sendDifference;
  if (growth > kWindow)
    ZAR_LOG(ZarDelayDiffTrackerLog, Warning,
            "[%s]: Delay difference is too large: dd = %" PRId64 " ns: tsDiff = %" PRId64
            " ns (%u us - %u us); arrivalDiff = %" PRId64 " ns (%" PRId64 " ns - %" PRId64 " ns)",
            name, growth.count(), sendDifference.count(), packet.timing.sendTimestamp, reference.sendTimestamp,
            arrivalDifference.count(), packet.arrival.time_since_epoch().count(),
            reference.arrival.time_since_epoch().count());
  // The clamp limits what one outlier can do: at most a sixteenth of a second.
  delayDifference_ = smoothed(delayDifference_, std::clamp(growth, -kWindow, kWindow));
  arrivalDifference_ = smoothed(arrivalDifference_, arrivalDifference);
  return true;
}
