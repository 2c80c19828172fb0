// Hexadecimal digits with small letters, two for each byte.
#pragma once

#include <string>

#include "base/bytes/bytes.h"

inline std::string ZarHexEncode(ZarByteView bytes) {
  std::string digits;
  digits.reserve(2 * bytes.size());  // reallocating would leave copies of a secret behind
  for (const auto byte : bytes) digits += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
  return digits;
}
