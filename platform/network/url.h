// The parts of a web address, and what can be told from a host's name.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct ZarUrl {
  std::string scheme{};    ///< in lower case; empty: none is given
  std::string host{};      ///< in lower case, without user and brackets
  std::uint16_t port = 0;  ///< 0: none is given
  std::string path{};      ///< all that follows, from its "/" or "?" on

  bool operator==(const ZarUrl&) const = default;
};

/// Reads "[scheme://][user@]host[:port][/path]". Nothing when the port is no number up to 65535 or a bracket stays
/// open.
std::optional<ZarUrl> ZarUrlParse(std::string_view text);
std::string ZarUrlFormat(const ZarUrl& url);

/// A host as it stands in a URL: a numeric IPv6 address is in brackets there.
std::string ZarUrlHost(const std::string& host);

/// Writes every other character as "%40" and the like.
std::string ZarUrlEscape(std::string_view text, bool (*staysAsItIs)(char));
/// Any text can be read: a "%" that begins no escape stands for itself. In a form "+" is a blank.
std::string ZarUrlUnescape(std::string_view text, char plus = '+');

/// "localhost", 127.x.x.x or ::1.
bool ZarHostIsLoopback(const std::string& host);

/// Asks the system, which may take seconds. Why the name has no address; empty when it has one.
std::string ZarHostResolve(const std::string& host);
