// The latest packets of one source, by sequence number, kept to answer NACKs. It has no lock: its owner has.
#pragma once

#include <cstdint>
#include <optional>

#include "base/timer/clock.h"
#include "zar/rtp/packet.h"
#include "zar/rtp/sequencewindow.h"

struct ZarRtpPacketCacheEntry {
  ZarRtpPacket packet{};  ///< its payload is null when only the header was to be kept
  ovra5::Clock::Time sent{};
  bool start = false;  ///< nothing before it is needed to decode it

  // For the owner's own use.
  std::optional<ovra5::Clock::Time> lastRetransmission{};
  bool queued = false;
  bool retransmitted = false;
};

/// Of size 0 at first, which keeps nothing.
struct ZarRtpPacketCache {
  ZarSequenceWindow<std::optional<ZarRtpPacketCacheEntry>> window{};
  std::int64_t earliest{};
};

/// At most 32,767. The newest packets stay.
void ZarRtpPacketCacheSetSize(ZarRtpPacketCache& cache, std::size_t size);
std::size_t ZarRtpPacketCacheGetSize(const ZarRtpPacketCache& cache);

/// Shares the payload. Packets before a start packet are no longer served. False for a packet that is older than all
/// that is kept, unless it is a start packet, with which the cache begins anew.
bool ZarRtpPacketCacheAddEntry(ZarRtpPacketCache& cache, const ZarRtpPacket& packet, bool keepPayload, bool start,
                               ovra5::Clock::Time now);

/// Null when it isn't kept. Good until the cache is changed.
ZarRtpPacketCacheEntry* ZarRtpPacketCacheGetEntry(ZarRtpPacketCache& cache, std::uint16_t sequence);

/// The range that is served; nothing before the first packet.
std::optional<std::uint16_t> ZarRtpPacketCacheGetEarliest(const ZarRtpPacketCache& cache);
std::optional<std::uint16_t> ZarRtpPacketCacheGetLatest(const ZarRtpPacketCache& cache);
