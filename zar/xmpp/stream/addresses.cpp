/*
 * Compares normalized addresses to tell whether a response comes from the one that was asked.
 */
#include "zar/xmpp/stream/addresses.h"

#include <algorithm>
#include <iterator>

#include "zar/xmpp/address.h"

bool ZarXmppCanAnswer(const std::string& from, const std::string& to, const std::string& own) {
  const std::string answering = ZarXmppAddressNormalize(from), asked = ZarXmppAddressNormalize(to);
  const std::string server[] = {"", own, ZarXmppBareAddress(own), ZarXmppDomain(own)};
  const auto isServer = [&](const std::string& address) {
    return std::ranges::find(server, address) != std::end(server);
  };
  // With own "a@b/c", a response from "a@b" fits an empty `to`, but not a request to "b".
  return answering == asked || (isServer(answering) && isServer(asked) && (from.empty() || to.empty()));
}
