// What every printf-style entry of the logs needs.
#pragma once

#include <cstdarg>
#include <cstdio>
#include <string>

namespace ovra5 {

/// The text that vprintf would write; empty when the format is faulty.
inline std::string printToString(const char* format, std::va_list arguments) {
  char brief[512];  // nearly every line fits, and is then formatted once
  std::va_list first;
  va_copy(first, arguments);
  const int length = std::vsnprintf(brief, sizeof brief, format, first);
  va_end(first);
  if (length < 0) return {};
  const auto size = static_cast<std::size_t>(length);
  if (size < sizeof brief) return {brief, size};
  std::string text(size, '\0');
  std::vsnprintf(text.data(), size + 1, format, arguments);
  return text;
}

}  // namespace ovra5
