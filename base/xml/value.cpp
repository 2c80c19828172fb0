#include "base/xml/value.h"

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <cstring>
#include <type_traits>

#include "base/bytes/base64.h"

namespace xml::detail {
namespace {

constexpr std::string_view kBlanks = " \t\n\r\f\v";

std::string_view withoutLeadingBlanks(std::string_view text) {
  return text.substr(std::min(text.find_first_not_of(kBlanks), text.size()));
}

struct Magnitude {
  std::uint64_t value = 0;  // the largest number when the digits say more
  bool negative = false;
};

/// Peers write numbers for a reader that guesses the base (0x10, 010), stops at the first foreign character and clamps.
Magnitude readMagnitude(std::string_view text, bool guessBase) {
  Magnitude result;
  text = withoutLeadingBlanks(text);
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

/// 64-bit numbers are always decimal. A minus before an unsigned number counts back from the end of its range.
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

void appendDouble(std::string& out, double number) {
  constexpr int kDecimals = 6;
  std::array<char, 400> digits;  // the largest number has 309 digits before the point
  const auto [end, error] =
      std::to_chars(digits.data(), digits.data() + digits.size(), number, std::chars_format::fixed, kDecimals);
  out.append(digits.data(), end);
}

double readDouble(std::string_view text) {
  text = withoutLeadingBlanks(text);
  if (text.starts_with('+')) text.remove_prefix(1);
  double number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

/// A number without a name is written as nothing; but where there is only one name ("OK"), that is always written.
void appendEnumeration(std::string& out, const Enumeration& enumeration, const void* value) {
  std::int32_t number = 0;
  if (enumeration.names.size() > 1) std::memcpy(&number, value, sizeof(number));
  if (number >= 0 && static_cast<std::size_t>(number) < enumeration.names.size()) out += enumeration.text(number);
}

bool isTrue(std::string_view text) {
  constexpr std::string_view kTrue = "true";
  return std::equal(text.begin(), text.end(), kTrue.begin(), kTrue.end(),
                    [](char a, char b) { return (a >= 'A' && a <= 'Z' ? a + ('a' - 'A') : a) == b; });
}

/// What stands for a special character after `before`.
std::string_view escaped(char special, std::string_view before, std::string_view apostrophe) {
  switch (special) {
    case '"':
      return "&quot;";
    case '&':
      return "&amp;";
    case '<':
      return "&lt;";
    case '\'':
      return apostrophe;
    default:
      // ">" stays as it is, but "]]>" would make the whole document malformed.
      return before.ends_with("]]") ? "&gt;" : ">";
  }
}

/// How many bytes the character has that `text` begins with; 0 when it is no UTF-8, or one that XML forbids.
std::size_t allowedLength(std::string_view text) {
  const auto first = static_cast<unsigned char>(text.front());
  if (first < 0x80) return first >= 0x20 || first == '\t' || first == '\n' || first == '\r';
  const auto length = static_cast<std::size_t>(std::countl_one(first));
  if (length < 2 || length > 4 || text.size() < length) return 0;
  char32_t code = first & (0x7Fu >> length);
  for (const unsigned char next : text.substr(1, length - 1)) {
    if ((next & 0xC0) != 0x80) return 0;
    code = code << 6 | (next & 0x3F);
  }
  constexpr char32_t kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};
  const bool surrogate = code >= 0xD800 && code <= 0xDFFF;
  return code < kSmallest[length] || code > 0x10FFFF || surrogate || code == 0xFFFE || code == 0xFFFF ? 0 : length;
}

constexpr std::string_view kSpecials = "\"&<>'";
constexpr std::string_view kReplacementCharacter = "\xEF\xBF\xBD";

/// The bytes that are written without a second look.
constexpr auto kPlain = [] {
  std::array<bool, 256> plain{};
  for (std::size_t c = 0x20; c < 0x80; ++c) plain[c] = kSpecials.find(static_cast<char>(c)) == kSpecials.npos;
  return plain;
}();

}  // namespace

bool isUtf8(std::string_view text) {
  while (true) {
    const auto other = std::find_if(text.begin(), text.end(), [](unsigned char c) { return c < 0x20 || c >= 0x80; });
    if (other == text.end()) return true;
    text = {other, text.end()};
    const auto length = allowedLength(text);
    if (length == 0) return false;
    text.remove_prefix(length);
  }
}

void appendEscaped(std::string& out, std::string_view text, std::string_view apostrophe) {
  while (!text.empty()) {
    const auto other = std::find_if(text.begin(), text.end(), [](unsigned char c) { return !kPlain[c]; });
    out.append(text.begin(), other);
    if (other == text.end()) return;
    text = {other, text.end()};
    const auto length = allowedLength(text);
    if (kSpecials.find(text.front()) != kSpecials.npos)
      out += escaped(text.front(), out, apostrophe);
    else
      out += length ? text.substr(0, length) : kReplacementCharacter;
    text.remove_prefix(std::max<std::size_t>(length, 1));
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
    case Kind::float64:
      return appendDouble(out, *static_cast<const double*>(value));
    case Kind::bytes:
      return ZarBase64Append(out, *static_cast<const std::vector<std::uint8_t>*>(value));
    case Kind::enumeration:
      return appendEnumeration(out, member.names(), value);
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
    case Kind::float64:
      *static_cast<double*>(value) = readDouble(text);
      return;
    case Kind::bytes:
      *static_cast<std::vector<std::uint8_t>*>(value) = ZarBase64Decode(text).value_or(ZarBytes{});
      return;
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
