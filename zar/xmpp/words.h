// Reading the texts inside attributes.
#pragma once

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <optional>
#include <string_view>

namespace xmpp {

/// Takes what stands before the first `separator` off `text`, and the separator with it; without one, all of it.
inline std::string_view takeWord(std::string_view& text, char separator) {
  const auto word = text.substr(0, text.find(separator));
  text.remove_prefix(std::min(text.size(), word.size() + 1));
  return word;
}

/// Nothing unless the whole text is a decimal number that fits.
template <class Number = std::uint32_t>
std::optional<Number> decimal(std::string_view text) {
  Number number{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  return error == std::errc() && end == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

}  // namespace xmpp
