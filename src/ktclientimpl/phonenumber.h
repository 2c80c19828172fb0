#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/log/log.h"

namespace ovra5 {

/// The number to dial, digits only; nothing when it holds anything that can't be dialled. Japanese numbers lose the
/// zero that is dialled inside the country only.
inline std::optional<std::string> conversionPhoneNumber(const std::string& countryCode,
                                                        const std::string& phoneNumber) {
  constexpr std::string_view kJapan = "81";
  const auto undecorated = [](std::string text) {
    std::erase_if(text, [](char c) { return std::string_view(" ()-+").find(c) != std::string_view::npos; });
    return text;
  };
  const std::string country = undecorated(countryCode);
  std::string national = undecorated(phoneNumber);
  if (country == kJapan && national.starts_with('0')) national.erase(0, 1);
  const std::string number = country + national;

  KT_LOG(logLevel::Info, "CountryCode   : %s", countryCode.c_str());
  KT_LOG(logLevel::Info, "PhoneNumber   : %s", phoneNumber.c_str());
  KT_LOG(logLevel::Info, "dialOutNumber : %s", number.c_str());
  KT_LOG(logLevel::Info, "conversion dialOutNumber : %s", number.c_str());
  if (number.find_first_not_of("0123456789") != std::string::npos) return std::nullopt;
  return number;
}

}  // namespace ovra5
