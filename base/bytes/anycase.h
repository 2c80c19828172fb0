// Texts whose case doesn't matter: ASCII letters only, and alike in every locale. In a Turkish one the C library takes
// "I" for no "i".
#pragma once

#include <algorithm>
#include <string_view>

constexpr char ZarLowerCase(char letter) {
  return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter;
}

constexpr bool ZarEqualInAnyCase(std::string_view one, std::string_view other) {
  return std::ranges::equal(one, other, {}, ZarLowerCase, ZarLowerCase);
}
