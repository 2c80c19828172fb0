// A kind of RTCP feedback that one end of a connection says it understands.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

struct ZarRtcpFeedbackDescription {
  std::string name{};  ///< "nack", "ccm fir", "abafb", "albr"
  std::vector<std::pair<std::string, std::string>> parameters{};
  std::uint32_t value{};

  bool operator==(const ZarRtcpFeedbackDescription&) const = default;
};
