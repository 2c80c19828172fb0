// The address of a signalling peer: scip:[user@]host[:port][;transport=name]
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct ZarScipUri {
  std::string user{};
  std::string host{};
  std::uint16_t port = 0;   ///< 0: none is given
  std::string transport{};  ///< empty: none is given
};

/// Nothing when the scheme is another one, the port is beyond 65535 or a bracket stays open. A port that is no number
/// counts as none.
std::optional<ZarScipUri> ZarScipUriParse(std::string_view text);
std::string ZarScipUriFormat(const ZarScipUri& uri);
