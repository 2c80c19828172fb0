// A request to show or hide a source, as the entries of an RTCP SHOW.
#pragma once

#include <optional>
#include <vector>

#include "zar/records/media/showrequest.h"
#include "zar/rtp/rtcp/packet.h"

struct ZarShowMessage {
  bool enable = false;
  ZarShowRequest request{};  ///< its trade-off and its connection don't travel this way

  bool operator==(const ZarShowMessage&) const = default;
};

std::vector<ZarRtcpShowEntry> ZarShowMessageWrite(const ZarShowMessage& message);

/// Nothing when no entry says whether to show or hide. A size counts only with both of its sides.
std::optional<ZarShowMessage> ZarShowMessageRead(const std::vector<ZarRtcpShowEntry>& entries);
