#include "zar/scip/scipuri.h"

#include <charconv>

namespace {

constexpr std::string_view kScheme = "scip:";
constexpr std::string_view kTransport = "transport=";

}  // namespace

std::optional<ZarScipUri> ZarScipUriParse(std::string_view text) {
  if (!text.starts_with(kScheme)) return std::nullopt;
  text.remove_prefix(kScheme.size());
  auto address = text.substr(0, text.find_first_of(";/"));
  auto parameters = text.substr(address.size());
  parameters = parameters.substr(0, parameters.find('/'));
  ZarScipUri uri;
  if (const auto at = address.find('@'); at != address.npos) {
    uri.user = address.substr(0, at);
    address.remove_prefix(at + 1);
  }
  // The colons of an IPv6 address stand in brackets.
  const auto bracket = address.starts_with('[') ? address.find(']') : 0;
  if (bracket == address.npos) return std::nullopt;
  const auto colon = address.find(':', bracket);
  uri.host = bracket ? address.substr(1, bracket - 1) : address.substr(0, colon);
  if (colon != address.npos) {
    const auto port = address.substr(colon + 1);
    const auto [end, error] = std::from_chars(port.data(), port.data() + port.size(), uri.port);
    if (error == std::errc::result_out_of_range) return std::nullopt;
  }
  while (!parameters.empty()) {
    parameters.remove_prefix(1);
    const auto parameter = parameters.substr(0, parameters.find(';'));
    if (parameter.starts_with(kTransport)) uri.transport = parameter.substr(kTransport.size());
    parameters.remove_prefix(parameter.size());
  }
  return uri;
}

std::string ZarScipUriFormat(const ZarScipUri& uri) {
  std::string text(kScheme);
  if (!uri.user.empty()) text += uri.user + '@';
  text += uri.host.find(':') == uri.host.npos ? uri.host : '[' + uri.host + ']';
  if (uri.port != 0) text += ':' + std::to_string(uri.port);
  if (!uri.transport.empty()) text += ';' + std::string(kTransport) + uri.transport;
  return text;
}
