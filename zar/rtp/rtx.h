// The payload of a retransmission (RFC 4588): the original's sequence number, then its payload.
#pragma once

#include <utility>

#include "zar/rtp/packet.h"

ZarPayload ZarRtxWrap(const ZarRtpPacket& original);

/// The original's sequence number and payload. Nothing when it is too short to hold a number.
std::optional<std::pair<std::uint16_t, ZarPayload>> ZarRtxUnwrap(const ZarPayload& payload);
