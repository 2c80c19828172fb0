#include "base/zarnet/transportaddress.h"

#include <arpa/inet.h>

#include <algorithm>
#include <charconv>
#include <utility>

std::optional<ZarTransportAddress> ZarTransportAddressParse(std::shared_ptr<ZarTransport> transport,
                                                            std::string_view text) {
  std::string_view host = text, port;
  bool hasPort = false;
  if (text.starts_with('[')) {
    const auto end = text.find(']');
    if (end == text.npos) return std::nullopt;
    host = text.substr(1, end - 1);
    port = text.substr(end + 1);
    hasPort = !port.empty();
    if (hasPort && port.front() != ':') return std::nullopt;
    port.remove_prefix(hasPort ? 1 : 0);
  } else if (const auto colon = text.find(':'); colon != text.npos && text.find(':', colon + 1) == text.npos) {
    host = text.substr(0, colon);
    port = text.substr(colon + 1);
    hasPort = true;
  }
  ZarTransportAddress address{std::move(transport), std::string(host), 0, nullptr};
  if (hasPort) {
    const auto [end, error] = std::from_chars(port.data(), port.data() + port.size(), address.port);
    if (error != std::errc() || end != port.data() + port.size()) return std::nullopt;
  }
  return address;
}

std::string ZarTransportAddressFormat(const ZarTransportAddress& address) {
  const bool brackets = address.host.find(':') != address.host.npos;
  return (brackets ? '[' + address.host + ']' : address.host) + ':' + std::to_string(address.port);
}

std::string ZarTransportAddressGetNetwork(const std::string& host) {
  in6_addr address;
  if (inet_pton(AF_INET6, host.c_str(), &address) != 1) return host;
  std::fill(std::begin(address.s6_addr) + 8, std::end(address.s6_addr), 0);
  char text[INET6_ADDRSTRLEN];
  return inet_ntop(AF_INET6, &address, text, sizeof text);
}
