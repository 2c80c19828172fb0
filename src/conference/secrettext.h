#pragma once

#include <cstring>
#include <string>
#include <string_view>
#include <utility>

namespace ovra5 {

/// An address or a message with a token in it: overwritten when it goes.
struct SecretText {
  explicit SecretText(std::string&& whole) : text(std::move(whole)) {}
  /// Joins the parts in one allocation, since a text that grows leaves copies in freed memory.
  template <class... Rest>
  SecretText(std::string_view first, std::string_view second, const Rest&... rest) {
    const std::string_view parts[] = {first, second, rest...};
    std::size_t length = 0;
    for (const auto part : parts) length += part.size();
    text.reserve(length);
    for (const auto part : parts) text += part;
  }
  ~SecretText() { explicit_bzero(text.data(), text.size()); }
  SecretText(const SecretText&) = delete;
  SecretText& operator=(const SecretText&) = delete;

  std::string text;
};

}  // namespace ovra5
