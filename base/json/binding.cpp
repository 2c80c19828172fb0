#include "base/json/binding.h"

#include <charconv>
#include <typeinfo>

namespace ovra5::json {
namespace {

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
  const value* at = &from;
  while (true) {
    const auto slash = path.find('/');
    auto key = path.substr(0, slash);
    const bool mayBeAbsent = key.ends_with('?');
    if (mayBeAbsent) key.remove_suffix(1);
    const bool isLast = slash == path.npos;
    if (!at->is<picojson::object>()) at->get(std::string());  // throws picojson's "is<object>()"
    const auto& members = at->get<picojson::object>();
    const auto member = members.find(std::string(key));
    if (member != members.end()) {
      at = &member->second;
      if (isLast) return at;
    } else if (isLast || mayBeAbsent) {
      return nullptr;
    } else {
      value().get(std::string());  // the same error for an outer object that isn't there
    }
    path.remove_prefix(slash + 1);
  }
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
  std::uint32_t result = 0;
  for (const char c : text) {
    const auto digit = isDigit(c)             ? c - '0'
                       : c >= 'a' && c <= 'f' ? c - 'a' + 10
                       : c >= 'A' && c <= 'F' ? c - 'A' + 10
                                              : -1;
    if (digit < 0) throw std::bad_cast();
    result = result << 4 | static_cast<std::uint32_t>(digit);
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
