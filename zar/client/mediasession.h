// The media engine of one call or room: its connections, a sender for each local source, a receiver for each remote
// one, and the division of the bandwidth among them. This is what the owners of calls and rooms may do with it.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <vector>

#include "zar/client/statistics.h"
#include "zar/mediapayload/connection/localconnection.h"
#include "zar/records/media/source.h"

struct ZarResourceManager;

/// Any thread may call any operation, also from a callback. Rates are in bits per second.
struct ZarClientMediaSession;

/// Takes the constraints of sinks and their count, and has the figures of the processor.
ZarResourceManager& ZarClientMediaSessionGetResourceManager(ZarClientMediaSession& session);

/// Each is 100,000,000 at first.
void ZarClientMediaSessionSetMaxSendBandwidth(ZarClientMediaSession& session, std::uint32_t rate);
std::uint32_t ZarClientMediaSessionGetMaxReceiveBandwidth(const ZarClientMediaSession& session);

/// For the connections of that type, also the later ones.
void ZarClientMediaSessionSetQos(ZarClientMediaSession& session, ZarMediaType type, const ZarQos& qos);

struct ZarOpusSettings {
  unsigned packetInterval = 20;  ///< in milliseconds
  unsigned packetLossPercentage = 0;
  unsigned bitrateMultiplier = 1;
};

/// For the next choice of plain "OPUS".
void ZarClientMediaSessionSetOpusSettings(ZarClientMediaSession& session, const ZarOpusSettings& settings);

/// Gathers anew and restarts ICE, as soon as no connection is busy with it.
void ZarClientMediaSessionSetLocalTransportAddresses(ZarClientMediaSession& session,
                                                     std::vector<ZarLocalAddress> addresses);

/// Nothing while there is no estimate.
std::optional<std::uint32_t> ZarClientMediaSessionGetAvailableSendBandwidth(const ZarClientMediaSession& session);
std::optional<std::uint32_t> ZarClientMediaSessionGetEstimatedReceiveBandwidth(const ZarClientMediaSession& session);

/// Microphones, cameras and shares are counted apart; for any other type these give the total.
std::uint32_t ZarClientMediaSessionGetSendBitRate(ZarClientMediaSession& session, ZarSourceType type);
std::uint32_t ZarClientMediaSessionGetReceiveBitRate(ZarClientMediaSession& session, ZarSourceType type);
std::uint32_t ZarClientMediaSessionGetTotalSendBitRate(ZarClientMediaSession& session);
std::uint32_t ZarClientMediaSessionGetTotalReceiveBitRate(ZarClientMediaSession& session);
/// Nothing for those other types.
std::optional<ZarClientSendStatistics> ZarClientMediaSessionGetSendStatistics(ZarClientMediaSession& session,
                                                                              ZarSourceType type);

/// RTP and then RTCP of each connection.
std::vector<ZarMediaConnectionPath> ZarClientMediaSessionGetConnectionPaths(const ZarClientMediaSession& session);

// ---- Called by tests alone ----

/// Each is 100,000,000 at first.
std::uint32_t ZarClientMediaSessionGetMaxSendBandwidth(const ZarClientMediaSession& session);
std::uint32_t ZarClientMediaSessionGetRemoteMaxBandwidth(const ZarClientMediaSession& session);
