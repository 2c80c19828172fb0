// Addresses as stanzas carry them: [node@]domain[/resource]
#pragma once

#include <string>
#include <string_view>

/// Without the resource: of an occupant its room, of a client its account.
inline std::string ZarXmppBareAddress(std::string_view address) {
  return std::string(address.substr(0, address.find('/')));
}

/// In a room the occupant's nickname. Empty when there is none.
inline std::string ZarXmppResource(std::string_view address) {
  const auto slash = address.find('/');
  return slash == address.npos ? "" : std::string(address.substr(slash + 1));
}

inline std::string ZarXmppDomain(std::string_view address) {
  const std::string bare = ZarXmppBareAddress(address);
  return bare.substr(bare.find('@') + 1);
}

/// As servers write it: "ÉCOLE@host" is "école@host" to them, and full-width letters are the usual ones. Whoever
/// compares what a user has typed with what a server says needs this form. The resource stays as it is, and so does
/// what a server would refuse.
std::string ZarXmppAddressNormalize(const std::string& address);
