// What the entries of both logs have in common.
#pragma once

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>

#include "platform/text/neutrallocale.h"

namespace ovra5 {

/// The text that vprintf would write, with a decimal point in every locale; empty when the format is faulty.
inline std::string printToString(const char* format, std::va_list arguments) {
  const platform::NeutralLocale locale;
  // One pass whatever the length. Measuring first costs more than the formatting itself when a text is large.
  char* text = nullptr;
  const int length = vasprintf(&text, format, arguments);
  if (length < 0) return {};
  const std::unique_ptr<char, void (*)(void*)> owned(text, std::free);
  return {text, static_cast<std::size_t>(length)};
}

/// Messages hold names and texts of strangers. None may begin a line that looks like the log's own, or steer the
/// terminal on which the log is read.
inline void appendMessage(std::string& entry, std::string_view message) {
  // 0xC2 begins U+0080 to U+00BF, of which the first half are controls.
  const auto isPlain = [](unsigned char c) { return (c >= ' ' && c != 0x7f && c != 0xc2) || c == '\t'; };
  while (true) {
    const auto plain = static_cast<std::size_t>(std::ranges::find_if_not(message, isPlain) - message.begin());
    entry.append(message, 0, plain);
    message.remove_prefix(plain);
    if (message.empty()) return;
    if (message[0] == '\n' || message.starts_with("\r\n")) {
      const auto lineEnd = message.find('\n') + 1;
      entry.append(message, 0, lineEnd);
      message.remove_prefix(lineEnd);
      if (!message.empty()) entry += '\t';
    } else {
      const bool isWide = message[0] == '\xc2';
      const int next = message.size() > 1 ? static_cast<unsigned char>(message[1]) : 0;
      const bool isControl = !isWide || (next >= 0x80 && next < 0xa0);
      entry += isControl ? '?' : message[0];
      message.remove_prefix(isWide && isControl ? 2 : 1);
    }
  }
}

}  // namespace ovra5
