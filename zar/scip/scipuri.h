// The address of a signalling peer: scip:[user@]host[:port][;transport=name]
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct ZarScipUri {
  std::string user;
  std::string host;
  std::uint16_t port = 0;  ///< 0: none is given
  std::string transport;   ///< empty: none is given
};

/// Nothing when the scheme is another one or the port is no port.
std::optional<ZarScipUri> ZarScipUriParse(std::string_view text);
std::string ZarScipUriFormat(const ZarScipUri& uri);
