#include "base/bytes/random.h"

#include <sys/random.h>

#include <cerrno>
#include <system_error>

void ZarRandomFill(std::span<std::uint8_t> bytes) {
  while (!bytes.empty()) {
    const ssize_t got = getrandom(bytes.data(), bytes.size(), 0);
    if (got < 0 && errno != EINTR) throw std::system_error(errno, std::generic_category(), "getrandom");
    if (got > 0) bytes = bytes.subspan(static_cast<std::size_t>(got));
  }
}

ZarBytes ZarRandomBytes(std::size_t count) {
  ZarBytes bytes(count);
  ZarRandomFill(bytes);
  return bytes;
}

std::string ZarRandomText(std::size_t length) {
  constexpr std::string_view kLetters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
  std::string text;
  text.reserve(length);
  while (text.size() < length) {
    // Six bits that name no letter are drawn again, so that all letters are equally likely.
    for (const std::uint8_t byte : ZarRandomBytes(length - text.size())) {
      if (byte % 64u < kLetters.size()) text += kLetters[byte % 64u];
    }
  }
  return text;
}
