// The address of an XMPP agent: xmpp:[node@]host[:port][/resource]. Its functions are called by tests alone.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct ZarXmppAgentAddress {
  std::string node{}, host{};
  std::uint16_t port = 0;  ///< 0 is not written
  std::string resource{};  ///< with its slash

  bool operator==(const ZarXmppAgentAddress&) const = default;
};

std::string ZarXmppAgentAddressFormat(const ZarXmppAgentAddress& address);

/// Without a port it is 5222. Nothing when the scheme is another one, or the port is no number up to 65535.
std::optional<ZarXmppAgentAddress> ZarXmppAgentAddressParse(std::string_view text);
