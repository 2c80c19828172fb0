// How packets come into a shaper, and what its owner sets and asks.
#include <cinttypes>
#include <cstdio>

#include "base/zartask/handle.h"
#include "zar/rateshaper/log.h"
#include "zar/rateshaper/rateshaper_impl.h"

using Time = ZarRateShaper::Time;
using Guard = ZarRateShaper::Guard;
using enum ZarRateShaperQueue;

namespace {

constexpr std::uint32_t kThinningFill = 80;      // percent
constexpr std::uint32_t kLongestLowDrain = 500;  // milliseconds

unsigned number(auto value) { return static_cast<unsigned>(value); }

std::uint32_t currentDelay(ZarRateShaper& shaper, ZarRateShaperQueue queue, ZarRateShaperDelay what, Time now) {
  return what == ZarRateShaperDelay::Drain ? ZarRateShaperDrainDelay(shaper, queue)
                                           : shaper.packets(queue).headAge(now);
}

std::uint32_t recordDelay(ZarRateShaper& shaper, ZarRateShaperQueue queue, ZarRateShaperDelay what, Time now) {
  const std::uint32_t delay = currentDelay(shaper, queue, what, now);
  auto& [window, maximum] = shaper.queue(queue).delays[number(what)];
  window.add(delay, now);
  maximum = std::max(maximum, delay);
  return delay;
}

std::uint32_t readDelay(ZarRateShaper& shaper, ZarRateShaperQueue queue, ZarRateShaperDelay what,
                        ZarRateShaperStatistic statistic) {
  const Time now = shaper.clock->now();
  if (!shaper.config.collectStatistics) return currentDelay(shaper, queue, what, now);
  // The age of the head grows even while the queue doesn't change, so asking adds a sample first,
  // and the average and the maxima include this moment.
  const std::uint32_t delay = recordDelay(shaper, queue, what, now);
  auto& [window, maximum] = shaper.queue(queue).delays[number(what)];
  switch (statistic) {
    case ZarRateShaperStatistic::Average:
      return window.average(now);
    case ZarRateShaperStatistic::Maximum:
      return window.maximum(now);
    case ZarRateShaperStatistic::MaximumSinceStart:
      return maximum;
    case ZarRateShaperStatistic::Current:
      break;
  }
  return delay;
}

// Marks and logs the matching packets without calling the owner back. Their bytes go at once, but
// they keep their places, and count in the size and the frames, until they are popped and handed
// to the drop callback.
template <class Matches>
std::size_t erase(ZarRateShaper& shaper, ZarRateShaperQueue queue, const char* reason, Matches matches) {
  return shaper.packets(queue).erase([&](const ZarRateShaperPacket& packet) {
    if (!matches(packet)) return false;
    ZAR_LOG(ZarRateShaperCleanLog, Debug, "%s Packet erased from queue %u. Reason %s, srcId %u, seq# %u, category %u",
            shaper.name(), number(queue), reason, packet.sourceId, packet.sequence, packet.category);
    return true;
  });
}

void recover(ZarRateShaper& shaper, Time now) {
  ZarDropLevel& level = shaper.dropLevel;
  // At the highest level nothing is dropped for its category alone, and there is no category 8
  // whose budget could be read below.
  if (level.level() == ZarDropLevel::kCategories) return;
  // The level rises when the head has been younger than the budget for more than 250 ms: at level
  // 5, with 100 ms for category 5, it becomes 6 and category 5 passes again.
  if (level.noteBudget(shaper.norm().headAge(now) < shaper.budgets[level.level()], now))
    ZAR_LOG(ZarRateShaperDropLog, Debug, "%s Drop level set to %u", shaper.name(), level.level());
}

// High packets get past, and so does everything when `dropOnFeed` is off. A low one is also
// refused when the normal queue's head is older than the packet's budget, or when the low drain
// delay exceeds 500 ms while sending uses over 95% of the bandwidth: at 2,000,000 bit/s, more than
// 1,900,000.
bool dropsOnFeed(ZarRateShaper& shaper, unsigned category, ZarRateShaperQueue queue, Time now) {
  if (!shaper.config.dropOnFeed || queue == High) return false;
  if (category >= shaper.dropLevel.level()) return true;
  // The low queue gets only what the others leave.
  return queue == Low && (shaper.norm().headAge(now) > shaper.budgets[category] ||
                          (ZarRateShaperDrainDelay(shaper, Low) > kLongestLowDrain &&
                           shaper.sentRate.rate(now) > std::uint64_t{shaper.bandwidth} * 95 / 100));
}

void thin(ZarRateShaper& shaper, ZarRateShaperQueue queue, Time now) {
  const std::uint32_t age = shaper.norm().headAge(now);
  const std::uint32_t drainDelay = ZarRateShaperDrainDelay(shaper, queue);
  const bool backlog =
      age > shaper.budgets[ZarDropLevel::kFirstExpendable] && drainDelay > shaper.config.thinDrainDelay;
  // The fill is in whole percent and must exceed 80, so a queue of 2000 places is thinned from
  // 1620 packets on. Erasing shortens the drain delay at once, while the fill falls as the timer
  // pops the entries.
  if (!backlog && shaper.packets(queue).fill(100) <= kThinningFill) return;
  if (const std::size_t erased = ZarRateShaperEraseFromCategory(shaper, queue, ZarDropLevel::kFirstExpendable))
    ZAR_LOG(ZarRateShaperCleanLog, Debug, "%s Queue %u thinned, %zu packets removed. p-delay %u -> %u, a-delay %u  %s",
            shaper.name(), number(queue), erased, drainDelay, ZarRateShaperDrainDelay(shaper, queue), age,
            ZarRateShaperDescribeRates(shaper, now).c_str());
}

/// Makes room if it must. Gives the reason for a refusal, or null.
const char* admit(ZarRateShaper& shaper, unsigned category, ZarRateShaperQueue queue, Time now) {
  // Noted for refused packets too, so that their category stays in use. The level may rise before
  // the refusal is decided, and thinning comes after it, so a packet refused for its category or
  // delay erases no others.
  shaper.dropLevel.fed(category, now);
  if (queue == Norm && category >= ZarDropLevel::kFirstExpendable) recover(shaper, now);
  if (dropsOnFeed(shaper, category, queue, now)) return "Drop (feed)";
  if (queue != Low) thin(shaper, queue, now);
  if (!shaper.packets(queue).full()) return nullptr;
  return queue == Low ? "Drop due (BufferIsFull)" : "Drop (overflow)";
}

void checkOrder(ZarRateShaper& shaper, const ZarRateShaperPacket& packet) {
  if (packet.sourceId >= shaper.sequences.size()) return;
  // The cast below lets 0 follow 65535. A gap is logged and changes nothing else.
  const auto before = std::exchange(shaper.sequences[packet.sourceId].fed, packet.sequence);
  if (before && packet.sequence != static_cast<std::uint16_t>(*before + 1))
    ZAR_LOG(ZarRateShaperSeqNumLog, Debug, "%s Sequence number misordered for src %u: prev %u, this %u", shaper.name(),
            packet.sourceId, *before, packet.sequence);
}

}  // namespace

// Counts the queue's own bytes with those of the queues numbered above it: 125,000 bytes at
// 2,000,000 bit/s take 500 ms. The order of the checks matters, as empty queues give 0 even
// without bandwidth, and the division needs one.
std::uint32_t ZarRateShaperDrainDelay(ZarRateShaper& shaper, ZarRateShaperQueue queue) {
  std::uint64_t bytes = 0;
  for (std::size_t i = number(queue); i < shaper.queues.size(); ++i) bytes += shaper.queues[i].packets.bytes();
  if (bytes == 0) return 0;
  if (shaper.bandwidth == 0) return kZarRateShaperNever;
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(bytes * 8000 / shaper.bandwidth, kZarRateShaperNever));
}

std::size_t ZarRateShaperEraseFromCategory(ZarRateShaper& shaper, ZarRateShaperQueue queue, unsigned category) {
  return erase(shaper, queue, "dropCategory", [&](const auto& packet) { return packet.category >= category; });
}

// Needs the lock and runs no callback; notices wait in the list for ZarRateShaperNotify.
void ZarRateShaperQueueChanged(ZarRateShaper& shaper, ZarRateShaperQueue queue, Time now) {
  if (shaper.config.collectStatistics) {
    recordDelay(shaper, queue, ZarRateShaperDelay::Drain, now);
    recordDelay(shaper, queue, ZarRateShaperDelay::HeadAge, now);
  }
  if (queue != Norm) return;
  const ZarPacketQueue& norm = shaper.norm();
  for (unsigned i = 0; i < shaper.thresholds.size(); ++i) {
    const auto& [value, callback] = shaper.thresholds[i];
    if (!callback) continue;
    const auto type = static_cast<ZarRateShaperThreshold>(i);
    const std::uint64_t measured = type == ZarRateShaperThreshold::Bytes    ? norm.bytes()
                                   : type == ZarRateShaperThreshold::Frames ? norm.frames()
                                                                            : norm.fill(100);
    // A notice arises at each change while the value is reached, not just at the crossing, and
    // with false when the queue runs empty. With a threshold of 10 frames, 12 give true, 9 give
    // nothing and 0 gives false.
    if (!norm.empty() && measured < value) continue;
    // While a slow callback holds them up, only the latest news of each type waits.
    std::erase_if(shaper.notices, [&](const auto& notice) { return notice.type == type; });
    shaper.notices.push_back({type, !norm.empty()});
  }
}

void ZarRateShaperNotify(ZarRateShaper& shaper, Guard& guard) {
  if (std::exchange(shaper.notifying, true)) return;  // that call, on whichever thread, takes these along
  while (!shaper.notices.empty()) {
    const auto [type, crossed] = shaper.notices.front();
    // Removed before the lock is given up, because the list can change during the callback.
    shaper.notices.erase(shaper.notices.begin());
    // The copied shared pointer keeps the callback alive if it is replaced while it runs. If the
    // threshold was reset after the notice arose, the notice is let go.
    auto [value, callback] = shaper.thresholds[number(type)];
    if (!callback) continue;
    ZAR_LOG(ZarRateShaperThreshLog, Debug, "%s Threshold notified: type %u, value %u, crossed %d", shaper.name(),
            number(type), value, crossed);
    const unsigned shaperType = shaper.type;
    guard.unlock();
    (*callback)(type, shaperType, crossed);
    // This may be the last reference, and what the callback holds must be destroyed without the
    // lock.
    callback = nullptr;
    guard.lock();
  }
  shaper.notifying = false;
}

std::string ZarRateShaperDescribeRates(ZarRateShaper& shaper, Time now) {
  char text[80];
  std::snprintf(text, sizeof text, "BR: av %4u, rx %4u, tx %4u, txInst %4u", shaper.bandwidth / 1000,
                shaper.fedRate.rate(now) / 1000, shaper.sentRate.rate(now) / 1000, shaper.instantRate.rate(now) / 1000);
  return text;
}

// A queue size of 0 makes a shaper that doesn't run and refuses packets. The budgets start as a
// copy of the configured delays, which remain as the base for scaling.
ZarRateShaper::ZarRateShaper(std::shared_ptr<ovra5::Clock> clock, const ZarRateShaperConfig& config,
                             ZarRateShaperCallbacks callbacks)
    : clock(std::move(clock)),
      config(config),
      callbacks(std::move(callbacks)),
      running(config.queueSize > 0),
      budgets(config.delayThreshold),
      queues{Queue{ZarPacketQueue(config.queueSize)}, Queue{ZarPacketQueue(config.queueSize)},
             Queue{ZarPacketQueue(config.queueSize)}} {}

std::shared_ptr<ZarRateShaper> ZarRateShaperConstruct(std::shared_ptr<ovra5::Clock> clock,
                                                      const ZarRateShaperConfig& config,
                                                      ZarRateShaperCallbacks callbacks) {
  const auto shaper = std::make_shared<ZarRateShaper>(clock, config, std::move(callbacks));
  shaper->timer = ZarTimerConstructFor(std::move(clock), shaper, ZarRateShaperWake);
  return ZarHandleConstruct(shaper, ZarRateShaperFlush);
}

void ZarRateShaperSetName(ZarRateShaper& shaper, const std::string& name, unsigned type) {
  const std::lock_guard guard(shaper.lock);
  // The type also picks the limit for congestion and is passed to threshold callbacks. Type 1 with
  // the name "cam" logs as "[L] cam : ".
  shaper.type = type;
  shaper.logName = type == 1 ? "[L]" : type == 2 ? "[H]" : "[Unsupported]";
  if (!name.empty()) shaper.logName += " " + name + " : ";
}

void ZarRateShaperStart(ZarRateShaper& shaper) {
  const std::lock_guard guard(shaper.lock);
  // Packets that a stop left and the timer hasn't dropped yet stay queued and can still be sent.
  // The timer needs no kick, as it keeps running while packets wait.
  shaper.running = shaper.config.queueSize > 0;
  shaper.dropped = 0;
  shaper.dropLevel = {};
  for (auto& queue : shaper.queues)
    for (auto& delays : queue.delays) delays.maximum = 0;
}

void ZarRateShaperStop(ZarRateShaper& shaper) {
  const std::lock_guard guard(shaper.lock);
  // The queues are left alone: ZarRateShaperWake finds `running` false and drops their packets, so
  // no callback is needed here.
  if (!std::exchange(shaper.running, false)) return;
  shaper.dropped = 0;
  shaper.congested = false;
}

void ZarRateShaperFlush(ZarRateShaper& shaper) {
  // Held because drop callbacks run below, in which the owner may let go of the shaper.
  const auto self = shaper.shared_from_this();
  Guard guard(shaper.lock);
  // A burst under way sees this after its current packet and ends. The timer is then stopped
  // without the lock, which a waking needs to finish.
  shaper.running = false;
  guard.unlock();
  ZarTimerStop(*shaper.timer);
  guard.lock();
  // Lets the kick below, or a feed during the dropping, start the timer again.
  shaper.timerRunning = false;
  ZarRateShaperDropAll(shaper, guard);
  ZarRateShaperKick(shaper, shaper.clock->now());  // it may have been started again meanwhile
}

bool ZarRateShaperFeedPacket(ZarRateShaper& shaper, ZarRateShaperPacket packet, ZarRateShaperQueue queue) {
  if (shaper.config.queueSize == 0) return false;
  const Time now = shaper.clock->now();
  // Declared before the guard and so destroyed after it: if this is the last reference, the mutex
  // is unlocked before the shaper goes.
  std::shared_ptr<ZarRateShaper> self;
  Guard guard(shaper.lock);
  if (!shaper.running) {
    ZAR_LOG(ZarRateShaperLog, Info, "%s Failed to feed packet: seq# %4u, srcId %3u (Rate Shaper is stopped)",
            shaper.name(), packet.sequence, packet.sourceId);
    return false;
  }
  // The category indexes the budgets and the drop level's times, so a larger one must stop here.
  if (packet.category >= ZarDropLevel::kCategories) {
    ZAR_LOG(ZarRateShaperLog, Error, "%s Invalid drop category %u", shaper.name(), packet.category);
    return false;
  }

  shaper.fedRate.add(packet.length * 8, now);
  // The caller learns of a refusal from the result; the drop callback isn't called. The fed rate
  // has counted the packet all the same.
  if (const char* refusal = admit(shaper, packet.category, queue, now)) {
    ZAR_LOG(ZarRateShaperDropLog, Debug,
            "%s %s: len %4u, seq# %u, srcId %u, category %u, prio %u, dropLevel %u, p-delay %4u, a-delay %4u, thresh "
            "%u  %s",
            shaper.name(), refusal, packet.length, packet.sequence, packet.sourceId, packet.category, number(queue),
            shaper.dropLevel.level(), ZarRateShaperDrainDelay(shaper, queue), shaper.norm().headAge(now),
            shaper.budgets[packet.category], ZarRateShaperDescribeRates(shaper, now).c_str());
    return false;
  }

  // `packet` has been moved from, so the lines below read the entry in the ring, which stays put
  // while the lock is held.
  const ZarRateShaperPacket& queued = shaper.packets(queue).push(std::move(packet), now).packet;
  ZAR_LOG(ZarRateShaperFeedLog, Debug,
          "%s Feed: len %4u, seq# %4u, srcId %3u, category %u, prio %u, packets %4zu, p-delay %4u, a-delay %4u  %s",
          shaper.name(), queued.length, queued.sequence, queued.sourceId, queued.category, number(queue),
          shaper.packets(queue).size(), ZarRateShaperDrainDelay(shaper, queue), shaper.norm().headAge(now),
          ZarRateShaperDescribeRates(shaper, now).c_str());
  if (queue == Norm) checkOrder(shaper, queued);
  ZarRateShaperQueueChanged(shaper, queue, now);
  ZarRateShaperKick(shaper, now);
  if (!shaper.notices.empty()) {
    self = shaper.shared_from_this();
    ZarRateShaperNotify(shaper, guard);
  }
  return true;
}

void ZarRateShaperSetAvailableBandwidth(ZarRateShaper& shaper, std::uint32_t bitsPerSecond) {
  const std::lock_guard guard(shaper.lock);
  // The timer isn't moved. A watching shaper sees the change within about 10 ms, another at its
  // next waking, which is at most about 100 ms away.
  shaper.bandwidth = bitsPerSecond;
}

std::uint32_t ZarRateShaperGetAvailableBandwidth(ZarRateShaper& shaper) {
  const std::lock_guard guard(shaper.lock);
  return shaper.bandwidth;
}

void ZarRateShaperScaleDelayThresholds(ZarRateShaper& shaper, std::uint32_t delay) {
  const auto& configured = shaper.config.delayThreshold;
  const std::uint64_t base = configured.back();
  if (base == 0) return;
  const std::lock_guard guard(shaper.lock);
  for (std::size_t i = ZarDropLevel::kFirstExpendable; i < configured.size(); ++i) {
    // Scales the configured delays and not the present budgets, so repeated calls don't add up.
    // With 200 for category 2, 60 for the last and a new delay of 120, the ratio is 20030 / 60 =
    // 333 percent and the budget 399 ms; the last gets 120. The cap keeps the product below within
    // 64 bits.
    const std::uint64_t percent =
        std::min<std::uint64_t>((configured[i] * std::uint64_t{100} + base / 2) / base, UINT32_MAX);
    shaper.budgets[i] = static_cast<std::uint32_t>(std::min<std::uint64_t>(delay * percent / 100, kZarRateShaperNever));
  }
}

std::size_t ZarRateShaperEraseSource(ZarRateShaper& shaper, std::optional<ZarRateShaperQueue> only,
                                     std::uint32_t sourceId, const ZarRateShaperProtection& protection) {
  const auto matches = [&](const ZarRateShaperPacket& packet) {
    // The signed difference works across the wrap: 3 counts as 5 after 65534.
    const bool recent = packet.timestamp == protection.timestamp ||
                        static_cast<std::int16_t>(packet.sequence - protection.sequence) >= 0;
    // A protection timestamp of 0 turns the shielding of recent packets off, but the category must
    // still be above the protected one.
    return packet.sourceId == sourceId && packet.category > protection.category &&
           !(protection.timestamp != 0 && recent);
  };
  const std::lock_guard guard(shaper.lock);
  std::size_t total = 0;
  for (const ZarRateShaperQueue queue : {Low, Norm, High}) {
    if (!shaper.running || only.value_or(queue) != queue) continue;
    const std::uint64_t bytes = shaper.packets(queue).bytes();
    const std::uint32_t drainDelay = ZarRateShaperDrainDelay(shaper, queue);
    const std::size_t erased = erase(shaper, queue, "SOURCE", matches);
    total += erased;
    if (erased > 0)
      ZAR_LOG(
          ZarRateShaperCleanLog, Debug,
          "%s %zu packets (src %u) removed from queue %u. Protected: rtpTs %u, dropCat %u, seqNum %u. Size: %" PRIu64
          " -> %" PRIu64 ", p-delay: %u -> %u",
          shaper.name(), erased, sourceId, number(queue), protection.timestamp, protection.category,
          protection.sequence, bytes, shaper.packets(queue).bytes(), drainDelay,
          ZarRateShaperDrainDelay(shaper, queue));
  }
  return total;
}

void ZarRateShaperRegisterThreshold(ZarRateShaper& shaper, ZarRateShaperThreshold type, std::uint32_t value,
                                    ZarRateShaperThresholdCallback callback) {
  // What it replaces goes after the unlocking.
  ZarRateShaper::Threshold threshold{value, nullptr};
  // An empty function becomes a null pointer, which switches the threshold off. Sharing lets
  // ZarRateShaperNotify hold the callback while it is replaced here.
  if (callback) threshold.callback = std::make_shared<const ZarRateShaperThresholdCallback>(std::move(callback));
  const std::lock_guard guard(shaper.lock);
  ZAR_LOG(ZarRateShaperThreshLog, Debug, "%s Threshold %s: type %u, value %u", shaper.name(),
          threshold.callback ? "registered" : "reset", number(type), value);
  // Nothing is measured here, so a value already reached is first heard of at the next change of
  // the normal queue. A notice still waiting goes to the new callback.
  std::swap(shaper.thresholds[number(type)], threshold);
}

void ZarRateShaperResetThreshold(ZarRateShaper& shaper, std::optional<ZarRateShaperThreshold> only) {
  using enum ZarRateShaperThreshold;
  for (const ZarRateShaperThreshold type : {Bytes, Frames, FillPercent})
    if (only.value_or(type) == type) ZarRateShaperRegisterThreshold(shaper, type, 0, nullptr);
}

std::size_t ZarRateShaperGetQueueCount(ZarRateShaper& shaper, ZarRateShaperQueue queue) {
  const std::lock_guard guard(shaper.lock);
  return shaper.packets(queue).size();
}

ZarRateShaperFill ZarRateShaperGetQueueFill(ZarRateShaper& shaper, ZarRateShaperQueue queue) {
  const std::lock_guard guard(shaper.lock);
  const ZarPacketQueue& packets = shaper.packets(queue);
  // Erased packets are in both fills but not in the bytes. 300 packets in 2000 places give 15 and
  // 150.
  return shaper.running ? ZarRateShaperFill{packets.fill(100), packets.fill(1000), packets.bytes()}
                        : ZarRateShaperFill{};
}

std::uint32_t ZarRateShaperGetQueueStatistic(ZarRateShaper& shaper, ZarRateShaperQueue queue, ZarRateShaperDelay what,
                                             ZarRateShaperStatistic statistic) {
  const std::lock_guard guard(shaper.lock);
  // An empty queue reads 0 for averages and maxima too, and adds no sample.
  return shaper.running && !shaper.packets(queue).empty() ? readDelay(shaper, queue, what, statistic) : 0;
}

ZarRateShaperQueueStatistics ZarRateShaperGetQueueStatistics(ZarRateShaper& shaper, ZarRateShaperQueue queue,
                                                             ZarRateShaperDelay what,
                                                             ZarRateShaperStatistic statistic) {
  const std::lock_guard guard(shaper.lock);
  ZarRateShaperQueueStatistics statistics{.dropped = shaper.dropped, .dropLevel = shaper.dropLevel.level()};
  // Without bandwidth a filled queue's drain delay has no end, so delay and count are left out;
  // the drops and the level are still given.
  const bool endless = what == ZarRateShaperDelay::Drain && shaper.bandwidth == 0;
  if (!shaper.running || !shaper.config.collectStatistics || shaper.packets(queue).empty() || endless)
    return statistics;
  statistics.delay = readDelay(shaper, queue, what, statistic);
  statistics.count = static_cast<std::uint32_t>(shaper.packets(queue).size());
  return statistics;
}
