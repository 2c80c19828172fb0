#include "base/json/binding.h"

#include <charconv>
#include <typeinfo>

namespace ovra5::json {
namespace {

// What picojson says when a key is looked up in something else.
constexpr char kNoObject[] = "is<object>()";

bool isDigit(char c) { return c >= '0' && c <= '9'; }

// std::from_chars takes no "+"; the texts that we read may have one.
std::string_view withoutPlus(std::string_view text) {
  if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
  return text;
}

/// Reads digits and stays at the limit of the type instead of overflowing.
std::int64_t decimal(std::string_view digits, bool negative) {
  std::int64_t result = 0;
  for (const char digit : digits) {
    const int step = negative ? '0' - digit : digit - '0';
    if (__builtin_mul_overflow(result, 10, &result) || __builtin_add_overflow(result, step, &result)) {
      return negative ? std::numeric_limits<std::int64_t>::min() : std::numeric_limits<std::int64_t>::max();
    }
  }
  return result;
}

}  // namespace

const value* find(const value& from, std::string_view path) {
  if (!from.is<picojson::object>()) throw std::runtime_error(kNoObject);
  const auto slash = path.find('/');
  const bool isLast = slash == path.npos;
  auto key = path.substr(0, slash);
  const bool mayBeAbsent = key.ends_with('?');
  if (mayBeAbsent) key.remove_suffix(1);

  const auto& members = from.get<picojson::object>();
  const auto member = members.find(std::string(key));
  if (member != members.end()) return isLast ? &member->second : find(member->second, path.substr(slash + 1));
  if (isLast || mayBeAbsent) return nullptr;
  throw std::runtime_error(kNoObject);
}

std::optional<std::int64_t> digitsValue(std::string_view text) {
  for (const char c : text) {
    if (!isDigit(c)) return std::nullopt;
  }
  return decimal(text, false);
}

std::optional<std::int64_t> leadingNumber(std::string_view text) {
  if (text.find_first_of("-0123456789") == text.npos) return std::nullopt;
  text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  std::size_t length = 0;
  while (length < text.size() && isDigit(text[length])) ++length;
  return decimal(text.substr(0, length), negative);
}

std::uint32_t hexValue(std::string_view text) {
  if (text.starts_with("0x") || text.starts_with("0X")) text.remove_prefix(2);
  constexpr int kBase = 16;
  std::uint32_t result = 0;
  for (const char& c : text) {
    std::uint32_t digit = 0;
    if (std::from_chars(&c, &c + 1, digit, kBase).ec != std::errc()) throw std::bad_cast();
    result = result * kBase + digit;
  }
  return result;
}

std::int64_t integerValue(std::string_view text, std::int64_t lowest, std::int64_t highest) {
  text = withoutPlus(text);
  std::int64_t result = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), result);
  if (error != std::errc() || end != text.data() + text.size() || result < lowest || result > highest) {
    throw std::bad_cast();
  }
  return result;
}

double numberValue(std::string_view text) {
  text = withoutPlus(text);
  double result = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), result);
  if (error != std::errc() || end != text.data() + text.size() || !std::isfinite(result)) throw std::bad_cast();
  return result;
}

}  // namespace ovra5::json
