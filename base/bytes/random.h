// The system's random numbers, good enough for keys. They throw when it has none to give.
#pragma once

#include <concepts>
#include <string>

#include "base/bytes/bytes.h"

void ZarRandomFill(std::span<std::uint8_t> bytes);
ZarBytes ZarRandomBytes(std::size_t count);

/// Letters and digits.
std::string ZarRandomText(std::size_t length);

template <std::unsigned_integral Number>
Number ZarRandomNumber() {
  Number number;
  ZarRandomFill({reinterpret_cast<std::uint8_t*>(&number), sizeof number});
  return number;
}
