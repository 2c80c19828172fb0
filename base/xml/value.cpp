#include "base/xml/value.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <type_traits>

namespace xml::detail {
namespace {

constexpr std::string_view kBlanks = " \t\n\r\f\v";
constexpr std::string_view kDigits64 = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

struct Magnitude {
  std::uint64_t value = 0;  // the largest number when the digits say more
  bool negative = false;
};

/// Peers write numbers for a reader that guesses the base (0x10, 010), stops at the first foreign character and clamps.
Magnitude readMagnitude(std::string_view text, bool guessBase) {
  Magnitude result;
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  if (!text.empty() && (text.front() == '-' || text.front() == '+')) {
    result.negative = text.front() == '-';
    text.remove_prefix(1);
  }
  int base = 10;
  if (guessBase && text.size() > 1 && text.front() == '0') {
    const bool hex = text[1] == 'x' || text[1] == 'X';
    base = hex ? 16 : 8;
    text.remove_prefix(hex ? 2 : 1);
  }
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), result.value, base);
  if (error == std::errc::result_out_of_range) result.value = std::numeric_limits<std::uint64_t>::max();
  return result;
}

template <class Number>
void readNumber(std::string_view text, void* value) {
  const auto [magnitude, negative] = readMagnitude(text, sizeof(Number) < 8);
  auto& number = *static_cast<Number*>(value);
  using Limits = std::numeric_limits<Number>;
  if constexpr (std::is_signed_v<Number>) {
    const std::uint64_t most = static_cast<std::uint64_t>(Limits::max()) + (negative ? 1 : 0);
    const std::uint64_t clamped = std::min(magnitude, most);
    number = static_cast<Number>(negative ? std::uint64_t{0} - clamped : clamped);
  } else {
    const std::uint64_t clamped = std::min<std::uint64_t>(magnitude, Limits::max());
    number = static_cast<Number>(negative && clamped == magnitude ? std::uint64_t{0} - clamped : clamped);
  }
}

template <class Number>
void appendNumber(std::string& out, const void* value) {
  std::array<char, 24> digits;
  const auto [end, error] =
      std::to_chars(digits.data(), digits.data() + digits.size(), *static_cast<const Number*>(value));
  out.append(digits.data(), end);
}

void appendBase64(std::string& out, const std::vector<std::uint8_t>& bytes) {
  std::size_t i = 0;
  const auto put = [&](std::uint32_t group, int letters) {
    for (int letter = 0; letter < 4; ++letter)
      out += letter < letters ? kDigits64[group >> (18 - 6 * letter) & 63] : '=';
  };
  for (; i + 3 <= bytes.size(); i += 3) put(bytes[i] << 16 | bytes[i + 1] << 8 | bytes[i + 2], 4);
  if (bytes.size() - i == 1) put(bytes[i] << 16, 2);
  if (bytes.size() - i == 2) put(bytes[i] << 16 | bytes[i + 1] << 8, 3);
}

void readBase64(std::string_view text, std::vector<std::uint8_t>& bytes) {
  bytes.clear();
  bytes.reserve(text.size() / 4 * 3);
  std::uint32_t group = 0;
  std::size_t letters = 0, padding = 0;
  for (const char letter : text) {
    if (kBlanks.find(letter) != kBlanks.npos) continue;
    const auto digit = kDigits64.find(letter);
    if (letter == '=' ? ++padding > 2 : padding > 0 || digit == kDigits64.npos) return bytes.clear();
    group = group << 6 | (letter == '=' ? 0 : static_cast<std::uint32_t>(digit));
    if (++letters % 4 != 0) continue;
    for (int shift = 16; shift >= 0; shift -= 8) bytes.push_back(static_cast<std::uint8_t>(group >> shift));
  }
  if (letters % 4 != 0) return bytes.clear();
  bytes.resize(bytes.size() - padding);
}

bool isTrue(std::string_view text) {
  constexpr std::string_view kTrue = "true";
  return std::equal(text.begin(), text.end(), kTrue.begin(), kTrue.end(),
                    [](char a, char b) { return (a >= 'A' && a <= 'Z' ? a + ('a' - 'A') : a) == b; });
}

}  // namespace

void appendEscaped(std::string& out, std::string_view text, std::string_view apostrophe) {
  const auto special = [](char c) { return c == '"' || c == '&' || c == '<' || c == '>' || c == '\''; };
  while (!text.empty()) {
    const auto plain = std::find_if(text.begin(), text.end(), special);
    out.append(text.begin(), plain);
    if (plain == text.end()) return;
    // ">" stays as it is, but "]]>" would make the whole document malformed.
    out += *plain == '"'         ? "&quot;"
           : *plain == '&'       ? "&amp;"
           : *plain == '<'       ? "&lt;"
           : *plain == '\''      ? apostrophe
           : out.ends_with("]]") ? "&gt;"
                                 : ">";
    text.remove_prefix(static_cast<std::size_t>(plain - text.begin()) + 1);
  }
}

void appendValue(std::string& out, const Member& member, const void* value) {
  switch (member.kind) {
    case Kind::text:
      return appendEscaped(out, *static_cast<const std::string*>(value));
    case Kind::verbatim:
    case Kind::wildcard:
      out += *static_cast<const std::string*>(value);
      return;
    case Kind::boolean:
      out += *static_cast<const bool*>(value) ? "true" : "false";
      return;
    case Kind::int8:
      return appendNumber<std::int8_t>(out, value);
    case Kind::int16:
      return appendNumber<std::int16_t>(out, value);
    case Kind::int32:
      return appendNumber<std::int32_t>(out, value);
    case Kind::int64:
      return appendNumber<std::int64_t>(out, value);
    case Kind::uint8:
      return appendNumber<std::uint8_t>(out, value);
    case Kind::uint16:
      return appendNumber<std::uint16_t>(out, value);
    case Kind::uint32:
      return appendNumber<std::uint32_t>(out, value);
    case Kind::uint64:
      return appendNumber<std::uint64_t>(out, value);
    case Kind::float64: {
      std::array<char, 400> digits;  // the largest number has 309 digits before the point
      const auto [end, error] = std::to_chars(digits.data(), digits.data() + digits.size(),
                                              *static_cast<const double*>(value), std::chars_format::fixed, 6);
      out.append(digits.data(), end);
      return;
    }
    case Kind::bytes:
      return appendBase64(out, *static_cast<const std::vector<std::uint8_t>*>(value));
    case Kind::enumeration: {
      std::int32_t number;
      std::memcpy(&number, value, sizeof(number));
      if (number >= 0 && static_cast<std::size_t>(number) < member.names().names.size())
        out += member.names().text(number);
      return;
    }
    case Kind::record:
    case Kind::choice:
      return;
  }
}

void readValue(std::string_view text, const Member& member, void* value) {
  switch (member.kind) {
    case Kind::text:
    case Kind::verbatim:
    case Kind::wildcard:
      *static_cast<std::string*>(value) = text;
      return;
    case Kind::boolean:
      *static_cast<bool*>(value) = isTrue(text);
      return;
    case Kind::int8:
      return readNumber<std::int8_t>(text, value);
    case Kind::int16:
      return readNumber<std::int16_t>(text, value);
    case Kind::int32:
      return readNumber<std::int32_t>(text, value);
    case Kind::int64:
      return readNumber<std::int64_t>(text, value);
    case Kind::uint8:
      return readNumber<std::uint8_t>(text, value);
    case Kind::uint16:
      return readNumber<std::uint16_t>(text, value);
    case Kind::uint32:
      return readNumber<std::uint32_t>(text, value);
    case Kind::uint64:
      return readNumber<std::uint64_t>(text, value);
    case Kind::float64: {
      auto& number = *static_cast<double*>(value);
      number = 0;
      text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
      if (!text.empty() && text.front() == '+') text.remove_prefix(1);
      std::from_chars(text.data(), text.data() + text.size(), number);
      return;
    }
    case Kind::bytes:
      return readBase64(text, *static_cast<std::vector<std::uint8_t>*>(value));
    case Kind::enumeration: {
      const std::int32_t number = member.names().read(text);
      std::memcpy(value, &number, sizeof(number));
      return;
    }
    case Kind::record:
    case Kind::choice:
      return;
  }
}

}  // namespace xml::detail
