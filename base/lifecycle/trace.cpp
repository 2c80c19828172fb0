#include "base/lifecycle/trace.h"

#include <cstdarg>
#include <cstdio>
#include <string_view>

namespace ovra5 {

using core::conference::ConferenceLogger;

namespace {

bool passes(int level) { return ConferenceLogger::passes(ConferenceLogger::kEngine, level); }

std::string print(const char* format, va_list arguments) {
  va_list again;
  va_copy(again, arguments);
  const int length = std::vsnprintf(nullptr, 0, format, again);
  va_end(again);
  std::string text(length > 0 ? static_cast<std::size_t>(length) : 0, '\0');
  std::vsnprintf(text.data(), text.size() + 1, format, arguments);
  return text;
}

}  // namespace

Trace::Trace(Name name) : name_(name) { write(logLevel::Debug, "Enter", {}); }

Trace::Trace(Name name, const char* format, ...) : name_(name) {
  if (!passes(logLevel::Debug)) return;
  va_list arguments;
  va_start(arguments, format);
  write(logLevel::Debug, "Enter", print(format, arguments));
  va_end(arguments);
}

Trace::~Trace() { write(logLevel::Debug, "Exit", exit_); }

void Trace::log(int level, const char* format, ...) const {
  if (!passes(level)) return;
  va_list arguments;
  va_start(arguments, format);
  write(level, "", print(format, arguments));
  va_end(arguments);
}

void Trace::refuse(int level, const char* why) const { write(level, why, {}, true); }

void Trace::exit(const char* format, ...) {
  if (!passes(logLevel::Debug)) return;
  va_list arguments;
  va_start(arguments, format);
  exit_ = print(format, arguments);
  va_end(arguments);
}

void Trace::write(int level, const char* text, const std::string& details, bool isBare) const {
  if (!passes(level) || !name_.name || !*name_.name) return;
  const std::string_view name = name_.name;
  const auto length = isBare && name.ends_with(" :") ? name.size() - 2 : name.size();
  ConferenceLogger::logPrintf(ConferenceLogger::kEngine, level, "AppGui", name_.at.file_name(),
                              static_cast<int>(name_.at.line()), name_.at.function_name(), "%.*s %s%s",
                              static_cast<int>(length), name.data(), text, details.c_str());
}

}  // namespace ovra5
