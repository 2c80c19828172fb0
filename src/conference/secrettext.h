#pragma once

#include <cstring>
#include <string>
#include <string_view>
#include <utility>

namespace ovra5 {

/// An address or a message with a token in it: overwritten when it goes.
struct SecretText {
  explicit SecretText(std::string&& whole) : text(std::move(whole)) {}
  /// Joins the parts in one piece, so that no shorter copy stays behind.
  template <class... Parts>
  explicit SecretText(std::string_view first, const Parts&... parts) {
    text.reserve((first.size() + ... + std::string_view(parts).size()));
    ((text += first) += ... += parts);
  }
  ~SecretText() { explicit_bzero(text.data(), text.size()); }
  SecretText(const SecretText&) = delete;
  SecretText& operator=(const SecretText&) = delete;

  std::string text;
};

}  // namespace ovra5
