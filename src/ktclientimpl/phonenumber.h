#pragma once

#include <algorithm>
#include <optional>
#include <string>

namespace ovra5 {

/// The number to dial, digits only; nothing when it holds anything that can't be dialled. Japanese numbers lose the
/// zero that is dialled inside the country only.
inline std::optional<std::string> numberToDial(std::string countryCode, std::string number) {
  const auto isDecoration = [](char c) { return std::string_view(" ()-+").find(c) != std::string_view::npos; };
  std::erase_if(countryCode, isDecoration);
  std::erase_if(number, isDecoration);
  if (countryCode == "81" && number.starts_with('0')) number.erase(0, 1);
  number.insert(0, countryCode);
  const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
  return std::all_of(number.begin(), number.end(), isDigit) ? std::optional(number) : std::nullopt;
}

}  // namespace ovra5
