// Sockets and XML hold bytes in strings, media and cryptography in lists of octets. Each can be viewed as the other.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

using ZarBytes = std::vector<std::uint8_t>;
using ZarByteView = std::span<const std::uint8_t>;

inline ZarByteView ZarAsBytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

inline std::string_view ZarAsText(ZarByteView bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
