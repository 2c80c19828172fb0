// Comparing texts without regard to case. Only ASCII letters count, in every locale alike: with a Turkish one the C
// library doesn't match "I" with "i".
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

constexpr char ZarLowerCase(char letter) {
  return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter;
}

inline std::string ZarLowerCase(std::string text) {
  std::ranges::transform(text, text.begin(), [](char letter) { return ZarLowerCase(letter); });
  return text;
}

constexpr bool ZarEqualInAnyCase(std::string_view one, std::string_view other) {
  return std::ranges::equal(one, other, [](char a, char b) { return ZarLowerCase(a) == ZarLowerCase(b); });
}
