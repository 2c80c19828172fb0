#include "zar/packetcache/packetcache.h"

#include "base/zarlog/log.h"

namespace {

constinit ZarLogCategory ZarPacketCacheLog{"ZarPacketCache", "Packet caching and tracking"};

int onWire(std::int64_t number) { return static_cast<std::uint16_t>(number); }

}  // namespace

void ZarRtpPacketCacheSetSize(ZarRtpPacketCache& cache, std::size_t size) {
  if (size > cache.window.kMaxSize)
    ZAR_LOG(ZarPacketCacheLog, Warning, "Requested packet cache size %zu too big, setting to %zu for packet cache %p",
            size, cache.window.kMaxSize, static_cast<void*>(&cache));
  if (size == cache.window.size()) return;
  cache.window.resize(size);
  cache.earliest = std::max(cache.earliest, cache.window.oldest());
}

std::size_t ZarRtpPacketCacheGetSize(const ZarRtpPacketCache& cache) { return cache.window.size(); }

bool ZarRtpPacketCacheAddEntry(ZarRtpPacketCache& cache, const ZarRtpPacket& packet, bool keepPayload, bool start,
                               ovra5::Clock::Time now) {
  auto& window = cache.window;
  const std::uint16_t sequence = packet.header.sequence;
  void* const self = &cache;
  if (window.size() == 0) {
    ZAR_LOG(ZarPacketCacheLog, Debug, "Not adding entry, c=%p, seq=%d: cacheSize == 0", self, sequence);
    return false;
  }
  if (window.started() && window.extend(sequence) < cache.earliest) {
    ZAR_LOG(ZarPacketCacheLog, Debug,
            start ? "Resetting cache: start entry c=%p, seq=%d not in range from seq=%d to seq=%d"
                  : "Not adding entry, c=%p, seq=%d: not in range from seq=%d to seq=%d",
            self, sequence, onWire(cache.earliest), onWire(window.latest()));
    if (!start) return false;
    window.clear();
  }

  if (!window.started()) cache.earliest = 0;
  const std::int64_t number = window.extend(sequence);
  window.advance(number, [](const auto&) {});
  cache.earliest = std::max(cache.earliest, start ? number : window.oldest());

  auto& slot = *window.find(number);
  ZAR_LOG(ZarPacketCacheLog, Debug, "%s entry, c=%p, seq=%d", slot ? "Updating repeated" : "Adding", self, sequence);
  slot = ZarRtpPacketCacheEntry{
      .packet = {packet.header, keepPayload ? packet.payload : nullptr}, .sent = now, .start = start};
  return true;
}

ZarRtpPacketCacheEntry* ZarRtpPacketCacheGetEntry(ZarRtpPacketCache& cache, std::uint16_t sequence) {
  const std::int64_t number = cache.window.extend(sequence);
  auto* slot = number >= cache.earliest ? cache.window.find(number) : nullptr;
  return slot && *slot ? &**slot : nullptr;
}

std::optional<std::uint16_t> ZarRtpPacketCacheGetEarliest(const ZarRtpPacketCache& cache) {
  return cache.window.started() ? std::optional<std::uint16_t>(onWire(cache.earliest)) : std::nullopt;
}

std::optional<std::uint16_t> ZarRtpPacketCacheGetLatest(const ZarRtpPacketCache& cache) {
  return cache.window.started() ? std::optional<std::uint16_t>(onWire(cache.window.latest())) : std::nullopt;
}
