/*
 * Converts between an agent's address and its text; parsing takes off the scheme, the resource and
 * the node in turn, so that each search sees only what is left.
 */
#include "zar/xmpp/agentaddress.h"

#include <charconv>

namespace {
constexpr std::string_view kScheme = "xmpp:";
constexpr std::uint16_t kUsualPort = 5222;
}  // namespace

std::string ZarXmppAgentAddressFormat(const ZarXmppAgentAddress& address) {
  std::string text(kScheme);
  if (!address.node.empty()) text += address.node + '@';
  text += address.host;
  // Port 0 leaves no trace in the text, so parsing that text gives 5222 instead.
  if (address.port != 0) text += ':' + std::to_string(address.port);
  return text + address.resource;
}

std::optional<ZarXmppAgentAddress> ZarXmppAgentAddressParse(std::string_view text) {
  if (!text.starts_with(kScheme)) return std::nullopt;
  text.remove_prefix(kScheme.size());
  auto place = text.substr(0, text.find('/'));
  ZarXmppAgentAddress address{.port = kUsualPort, .resource = std::string(text.substr(place.size()))};
  if (const auto at = place.find('@'); at != place.npos) {
    address.node = place.substr(0, at);
    place.remove_prefix(at + 1);
  }
  address.host = place.substr(0, place.find(':'));
  // Equal sizes mean that there is no colon, so the preset port stays.
  if (address.host.size() == place.size()) return address;
  // Digits must fill the rest: "host:", "host:50x" and "host:65536" all give nothing.
  const auto [end, error] = std::from_chars(place.begin() + address.host.size() + 1, place.end(), address.port);
  return error == std::errc() && end == place.end() ? std::optional(address) : std::nullopt;
}
