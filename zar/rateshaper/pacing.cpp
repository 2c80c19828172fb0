// How packets leave a shaper: the timer that sends what is due, and what it drops instead.
#include <cinttypes>

#include "zar/rateshaper/log.h"
#include "zar/rateshaper/rateshaper_impl.h"

using namespace std::chrono_literals;
using Time = ZarRateShaper::Time;
using Guard = ZarRateShaper::Guard;
using enum ZarRateShaperQueue;

namespace {

constexpr auto kShortestSleep = 5ms;
constexpr auto kLongestSleep = 100ms;  // instead of a longer one, the shaper watches for a change of the bandwidth
constexpr auto kPoll = 10ms;
constexpr auto kHeadStart = 50us;  // for the timer's own lateness
constexpr auto kLongestWaking = 250ms;
constexpr auto kCongestionCheckPeriod = 500ms;
constexpr unsigned kFarBehind = 1024;  // packets

double inMs(std::chrono::nanoseconds duration) { return duration / 1.0ms; }

// Whole seconds and the remainder are computed apart, so that the factor of a billion meets a
// number below the bandwidth and the product fits 64 bits. 1500 bytes at 1,000,000 bit/s are
// 12,000 bits: 0 s and 12,000,000 ns. The bandwidth must not be 0.
std::chrono::nanoseconds sendingTime(std::uint64_t bytes, std::uint32_t bandwidth) {
  return bytes * 8 / bandwidth * 1s + std::chrono::nanoseconds(bytes * 8 % bandwidth * 1'000'000'000 / bandwidth);
}

// Strict priority: a low packet goes only when both other queues are empty. Erased entries still
// make a queue non-empty, because they have to be popped to go back to their owner.
std::optional<ZarRateShaperQueue> nextQueue(ZarRateShaper& shaper) {
  for (const ZarRateShaperQueue queue : {High, Norm, Low})
    if (!shaper.packets(queue).empty()) return queue;
  return std::nullopt;
}

// `estimated` is when the bandwidth allows the next packet, `expiry` when the timer fires. They
// are kept apart so that a waking after the estimate can make up for the difference.
void schedule(ZarRateShaper& shaper, Time estimated, Time expiry) {
  shaper.timerRunning = true;
  shaper.estimated = estimated;
  shaper.expiry = expiry;
  ZarTimerStartAt(*shaper.timer, expiry);
}

void lapse(ZarRateShaper& shaper) {
  shaper.timerRunning = false;
  ZAR_LOG(ZarRateShaperTimerLog, Debug, "%s Timer not reset: no more packets to send", shaper.name());
}

/// Gives a packet back to its owner, without the lock. True when it was sent.
bool handBack(ZarRateShaper& shaper, Guard& guard, ZarRateShaperPacket& packet, ZarRateShaperQueue queue, bool drop) {
  // Callbacks may take long or call this shaper, which locks the same mutex. Meanwhile other
  // threads can feed or stop it, so callers must look at `running` and the queues afresh.
  guard.unlock();
  const auto& callbacks = shaper.callbacks;
  if (drop && callbacks.drop) callbacks.drop(packet);
  const bool sent = !drop && callbacks.send && callbacks.send(packet, queue);
  // Let go before locking again, so that whatever this sets off in the owner runs without the
  // lock.
  packet.handle = nullptr;
  guard.lock();
  ZarRateShaperNotify(shaper, guard);
  return sent;
}

/// For a packet that has just left its queue. Moves the drop level too.
bool decideDrop(ZarRateShaper& shaper, unsigned category, ZarRateShaperQueue queue, Time now) {
  ZarDropLevel& level = shaper.dropLevel;
  // The packet has been popped already, so frames and age are those of what remains. The age is
  // the normal queue's for packets of the other queues too; when that queue is empty it is 0 and
  // nothing is late.
  const bool late = category >= ZarDropLevel::kFirstExpendable &&
                    shaper.packets(queue).frames() >= shaper.config.minFrames &&
                    shaper.norm().headAge(now) > shaper.budgets[category];
  const bool drop = late || category >= level.level();
  if (queue != Norm) return drop;

  // With level 8 and category 5 the highest in use, a late packet of category 4 is still sent.
  // Categories 0 and 1 can't be late, so the level stops falling at 2.
  const unsigned top = level.top();
  if (category == top && level.noteRelease(drop, now)) {
    const std::size_t erased = ZarRateShaperEraseFromCategory(shaper, Norm, level.level());
    ZAR_LOG(ZarRateShaperDropLog, Debug, "%s Drop level set to %u, %zu packets erased from queue 1", shaper.name(),
            level.level(), erased);
  }
  return drop && category >= top;
}

void noteSent(ZarRateShaper& shaper, const ZarRateShaperPacket& packet, ZarRateShaperQueue queue, Time now) {
  shaper.sentRate.add(packet.length * 8, now);
  shaper.instantRate.add(packet.length * 8, now);
  shaper.lastSend = now;
  if (packet.sourceId >= shaper.sequences.size()) return;
  auto& last = shaper.sequences[packet.sourceId].sent;
  // An empty `last` compares as less than any number, so it is read only when set. After 5000, a
  // low packet numbered 3000 is logged, as 3000 + 1024 is below 5000.
  if (queue != Low)
    last = packet.sequence;
  else if (last > packet.sequence + kFarBehind)
    ZAR_LOG(ZarRateShaperSeqNumLog, Debug,
            "%s The low-priority packet's sequence number is more than %u behind (ssrc %u, low-prio sn %u, norm-prio "
            "sn %u)",
            shaper.name(), kFarBehind, packet.sourceId, packet.sequence, *last);
}

/// Gives the bytes sent.
std::uint32_t release(ZarRateShaper& shaper, Guard& guard, ZarRateShaperQueue queue, Time now) {
  const std::uint32_t frames = shaper.packets(queue).frames();
  auto [packet, enqueued, erased] = shaper.packets(queue).pop();
  const bool endsFrame = shaper.packets(queue).frames() < frames;
  // An erased packet skips the decision and so doesn't move the drop level, but its owner still
  // gets it through the drop callback.
  const bool drop = erased || decideDrop(shaper, packet.category, queue, now);
  shaper.dropped += drop && queue == Norm;
  // Comes before the handing back, which delivers the notices gathered here.
  ZarRateShaperQueueChanged(shaper, queue, now);

  const bool sent = handBack(shaper, guard, packet, queue, drop);
  if (sent) noteSent(shaper, packet, queue, now);
  if (endsFrame)
    ZAR_LOG(ZarFrameTrackerLog, Debug, "%s The end of frame %u of srcId %u was %s", shaper.name(), packet.timestamp,
            packet.sourceId, sent ? "relayed" : "dropped");
  if (sent)
    ZAR_LOG(ZarRateShaperSendLog, Debug,
            "%s Send: len %4u, seq# %4u, srcId %3u, category %u, prio %d, packets %zu, p-delay %u, a-delay %u  %s",
            shaper.name(), packet.length, packet.sequence, packet.sourceId, packet.category, static_cast<int>(queue),
            shaper.packets(queue).size(), ZarRateShaperDrainDelay(shaper, queue), ZarMillisecondsBetween(enqueued, now),
            ZarRateShaperDescribeRates(shaper, now).c_str());
  else if (drop && !erased)
    ZAR_LOG(ZarRateShaperDropLog, Debug,
            "%s Drop (release): len %4u, seq# %u, srcId %u, category %u, prio %d, dropLevel %u, p-delay %4u, a-delay "
            "%4u  %s",
            shaper.name(), packet.length, packet.sequence, packet.sourceId, packet.category, static_cast<int>(queue),
            shaper.dropLevel.level(), ZarRateShaperDrainDelay(shaper, queue), ZarMillisecondsBetween(enqueued, now),
            ZarRateShaperDescribeRates(shaper, now).c_str());
  // A packet that was dropped, or that the send callback refused, uses no bandwidth, so the next
  // one may follow at once.
  return sent ? packet.length : 0;
}

void checkCongestion(ZarRateShaper& shaper, Time now) {
  if (now - shaper.lastCongestionCheck < kCongestionCheckPeriod) return;
  shaper.lastCongestionCheck = now;
  const std::uint32_t age = shaper.norm().headAge(now);
  ZAR_LOG(ZarRateShaperDelayStatsLog, Debug,
          "%s  NORM packets %3zu, p-delay %4u, a-delay %4u\t %s  dropLevel %u  burst %" PRIu64, shaper.name(),
          shaper.norm().size(), ZarRateShaperDrainDelay(shaper, Norm), age,
          ZarRateShaperDescribeRates(shaper, now).c_str(), shaper.dropLevel.level(), shaper.largestBurst);
  shaper.largestBurst = 0;
  for (const ZarRateShaperQueue queue : {High, Low})
    if (const ZarPacketQueue& packets = shaper.packets(queue); !packets.empty())
      ZAR_LOG(ZarRateShaperDelayStatsLog, Debug, "%s  %s packets %3zu, p-delay %4u, a-delay %4u", shaper.name(),
              queue == High ? "HIGH" : "LOW ", packets.size(), ZarRateShaperDrainDelay(shaper, queue),
              packets.headAge(now));

  // `congested` keeps the last verdict, so the warning comes when it changes and not at each
  // check.
  const bool congested = age >= (shaper.type == 2 ? 3000u : 500u);
  if (std::exchange(shaper.congested, congested) != congested)
    ZAR_LOG(ZarRateShaperLog, Warning, "%s  Congestion%s: delay %u ms, %s", shaper.name(), congested ? "" : " cleared",
            age, ZarRateShaperDescribeRates(shaper, now).c_str());
}

/// True while the last burst would still be on its way at the bandwidth of this moment.
bool updateWatching(ZarRateShaper& shaper, Time now) {
  // Worked out anew at each poll, so that a changed bandwidth counts soon. A burst of 50,000 bytes
  // takes 400 ms at 1,000,000 bit/s, but 100 ms from the same start once there are 4,000,000.
  // Without bandwidth the end stays 10 ms ahead and the watching goes on.
  const Time drained =
      shaper.bandwidth == 0 ? now + kPoll : shaper.lastSend + sendingTime(shaper.burst, shaper.bandwidth);
  shaper.watching = drained > now;
  ZAR_LOG(ZarRateShaperWatchLog, Debug, "%s WATCH %s: rev %.3f ms from now, avBw %u", shaper.name(),
          shaper.watching ? "CONT" : "OFF ", inMs(drained - now), shaper.bandwidth);
  if (!shaper.watching) return false;
  const Time next = std::min(drained, now + kPoll);
  schedule(shaper, next, next);
  return true;
}

void logLateness(const ZarRateShaper& shaper, Time now) {
  const auto late = now - shaper.expiry;
  if (late > 1s)
    ZAR_LOG(ZarRateShaperTimerLog, Warning, "%s Timer delay: %.3f ms", shaper.name(), inMs(late));
  else if (late > 50ms)
    ZAR_LOG(ZarRateShaperTimerLog, Debug, "%s Timer delay: %.3f ms", shaper.name(), inMs(late));
}

/// Sends what is due, moving `now` along. Gives the time of the next packet, which has passed only when none is left.
Time sendBurst(ZarRateShaper& shaper, Guard& guard, Time& now) {
  const Time woken = now, estimated = shaper.estimated;
  const std::uint32_t bandwidth = shaper.bandwidth;
  shaper.burst = 0;
  if (bandwidth == 0) return now + kPoll;

  // Not later than now, so that a waking with bandwidth sends at least one waiting packet. From
  // then on time counts from the estimate: at 2 ms a packet and 5 ms late, those planned for 0, 2
  // and 4 ms go out together, and the next is due at 6.
  Time next = std::min(estimated, now);
  // A callback may have stopped the shaper, or a more urgent packet may have come, so both are
  // looked up again for each packet.
  for (auto queue = nextQueue(shaper); queue && shaper.running && next <= now; queue = nextQueue(shaper)) {
    const Time began = now;
    shaper.burst += release(shaper, guard, *queue, now);
    now = shaper.clock->now();
    if (now - began > 20ms)
      ZAR_LOG(ZarRateShaperLog, Warning, "%s Sending a packet took %u msec", shaper.name(),
              ZarMillisecondsBetween(began, now));
    // Ends a waking that slow callbacks have drawn out; the rest goes on at the next one, 10 ms
    // later.
    if (now - woken > kLongestWaking) {
      ZAR_LOG(ZarRateShaperLog, Warning, "%s Callback has been executing for %u msec, breaking out", shaper.name(),
              ZarMillisecondsBetween(woken, now));
      return now + kPoll;
    }
    next = estimated + sendingTime(shaper.burst, bandwidth);
  }
  return next;
}

}  // namespace

void ZarRateShaperKick(ZarRateShaper& shaper, Time now) {
  if (shaper.timerRunning || !nextQueue(shaper)) return;
  // The pacing starts from now, so time spent idle earns no burst.
  schedule(shaper, now, now);
  ZAR_LOG(ZarRateShaperTimerLog, Debug, "%s Timer started", shaper.name());
}

void ZarRateShaperDropAll(ZarRateShaper& shaper, Guard& guard) {
  for (const ZarRateShaperQueue queue : {Low, Norm, High}) {
    std::size_t count = 0;
    // Looked at before each packet, as handing back gives up the lock and the shaper may be
    // started again; what is left then stays queued.
    for (; !shaper.running && !shaper.packets(queue).empty(); ++count) {
      auto entry = shaper.packets(queue).pop();
      ++shaper.dropped;
      ZarRateShaperQueueChanged(shaper, queue, shaper.clock->now());
      handBack(shaper, guard, entry.packet, queue, true);
    }
    if (count > 0)
      ZAR_LOG(ZarRateShaperLog, Debug, "%s Queue %d has been flushed, %zu packets removed", shaper.name(),
              static_cast<int>(queue), count);
  }
}

void ZarRateShaperWake(ZarRateShaper& shaper) {
  Guard guard(shaper.lock);
  Time now = shaper.clock->now(), next = now;
  if (shaper.running && nextQueue(shaper)) {
    checkCongestion(shaper, now);
    if (shaper.watching && updateWatching(shaper, now)) return;
    logLateness(shaper, now);
    next = sendBurst(shaper, guard, now);
    shaper.largestBurst = std::max(shaper.largestBurst, shaper.burst);
  }
  // Here go the packets of a shaper that ZarRateShaperStop has halted, since that function leaves
  // them to the timer.
  if (!shaper.running) ZarRateShaperDropAll(shaper, guard);

  // With empty queues too the timer waits out the last burst, so that the next packet doesn't follow it at once.
  if (!nextQueue(shaper) && (next <= now || !shaper.running)) return lapse(shaper);
  if (next > now + kLongestSleep) {
    ZAR_LOG(ZarRateShaperWatchLog, Debug, "%s WATCH ON  : sleep %.2f, avBw %u", shaper.name(), inMs(next - now),
            shaper.bandwidth);
    shaper.watching = true;
    next = now + kPoll;
  }
  next -= kHeadStart;
  // Only the expiry is rounded up. For a packet due in 2 ms the estimate is 1.95 ms away and the
  // expiry 5 ms; that waking then sends what fell due in between.
  schedule(shaper, next, std::max(next, now + kShortestSleep));
  ZAR_LOG(ZarRateShaperTimerLog, Debug, "%s Timer: sent %" PRIu64 ", est %.2f ms from now, expiry %.2f ms from now",
          shaper.name(), shaper.burst, inMs(next - now), inMs(shaper.expiry - now));
}
