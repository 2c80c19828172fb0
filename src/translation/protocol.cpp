#include "src/translation/protocol.h"

#include <algorithm>

namespace ovra5::translation {

std::optional<std::string> originOf(std::string_view host, std::string_view punctuation, std::string_view domain) {
  constexpr std::string_view kScheme = "wss://";
  if (host.starts_with(kScheme)) {
    host.remove_prefix(kScheme.size());
    if (host.ends_with('/')) host.remove_suffix(1);
    punctuation = "-.:[]";
    domain = {};
  }
  const auto isAllowed = [punctuation](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
           punctuation.find(c) != punctuation.npos;
  };
  if (host.empty() || !std::ranges::all_of(host, isAllowed)) return std::nullopt;
  return std::string(kScheme).append(host).append(domain);
}

bool hasControlCharacter(std::string_view text) {
  return std::ranges::any_of(text, [](unsigned char c) { return c < ' '; });
}

}  // namespace ovra5::translation
