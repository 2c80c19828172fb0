#include "base/bytes/base64.h"

#include <array>

namespace {

constexpr std::string_view kDigits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::uint8_t kPadding = 64, kBlank = 65, kForeign = 66;

/// For each character the value of its base64 digit, or what else it is.
constexpr auto kValues = [] {
  std::array<std::uint8_t, 256> values{};
  values.fill(kForeign);
  for (std::uint8_t value = 0; value < kDigits.size(); ++value) values[kDigits[value]] = value;
  for (const char blank : std::string_view(" \t\r\n")) values[blank] = kBlank;
  values['='] = kPadding;
  return values;
}();

}  // namespace

/// Three bytes make a group of four digits.
void ZarBase64Append(std::string& out, ZarByteView bytes) {
  const std::size_t start = out.size();
  out.resize(start + (bytes.size() + 2) / 3 * 4, '=');
  char* digits = out.data() + start;
  for (std::size_t at = 0; at < bytes.size(); at += 3, digits += 4) {
    const std::size_t left = bytes.size() - at;
    std::uint32_t group = bytes[at] << 16;
    if (left > 1) group |= bytes[at + 1] << 8;
    if (left > 2) group |= bytes[at + 2];
    digits[0] = kDigits[group >> 18];
    digits[1] = kDigits[group >> 12 & 63];
    if (left > 1) digits[2] = kDigits[group >> 6 & 63];
    if (left > 2) digits[3] = kDigits[group & 63];
  }
}

std::string ZarBase64Encode(ZarByteView bytes) {
  std::string text;
  ZarBase64Append(text, bytes);
  return text;
}

std::optional<ZarBytes> ZarBase64Decode(std::string_view text) {
  ZarBytes bytes(text.size() / 4 * 3);
  std::uint8_t* next = bytes.data();
  std::uint32_t group = 0;
  std::size_t digits = 0, padding = 0;
  for (const unsigned char letter : text) {
    std::uint8_t value = kValues[letter];
    if (value == kBlank) continue;
    if (value == kPadding) {
      ++padding;
      value = 0;
    } else if (value == kForeign || padding > 0) {
      return std::nullopt;
    }
    group = group << 6 | value;
    if (++digits % 4 != 0) continue;
    for (const int shift : {16, 8, 0}) *next++ = static_cast<std::uint8_t>(group >> shift);
  }
  if (digits % 4 != 0 || padding > 2) return std::nullopt;
  bytes.resize(digits / 4 * 3 - padding);
  return bytes;
}
