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

/// Servers fold the case of all but the resource. Whoever compares what a user has typed with what a server says needs
/// this form.
inline std::string ZarXmppAddressNormalize(std::string address) {
  for (char& letter : address) {
    if (letter == '/') break;
    if (letter >= 'A' && letter <= 'Z') letter = static_cast<char>(letter - 'A' + 'a');
  }
  return address;
}
