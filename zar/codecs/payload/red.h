// Redundant audio (RFC 2198): a packet's own sound, and before it that of earlier packets.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/bytes/bytes.h"

struct ZarRedBlock {
  std::uint8_t payloadType{};
  std::uint32_t age{};  ///< how far its timestamp lies before the packet's
  ZarByteView bytes{};
};

/// The last block is the packet's own. An earlier one that is too old or too long for its header is left out.
ZarBytes ZarRedWrite(std::span<const ZarRedBlock> blocks);

/// At least one block, which point into `payload`. Nothing when their lengths don't fit.
std::optional<std::vector<ZarRedBlock>> ZarRedRead(ZarByteView payload);
