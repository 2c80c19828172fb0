// What every printf-style entry of the logs needs.
#pragma once

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>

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

}  // namespace ovra5
