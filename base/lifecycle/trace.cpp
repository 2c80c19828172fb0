#include "base/lifecycle/trace.h"

#include <cstdarg>
#include <string_view>

#include "base/log/printf.h"

namespace ovra5 {

using core::conference::ConferenceLogger;

namespace {

bool passes(int level) { return ConferenceLogger::passes(ConferenceLogger::kEngine, level); }

}  // namespace

Trace::Trace(Name name) : name_(name) { write(logLevel::Debug, "Enter", {}); }

Trace::Trace(Name name, const char* format, ...) : name_(name) {
  if (!passes(logLevel::Debug)) return;
  va_list arguments;
  va_start(arguments, format);
  write(logLevel::Debug, "Enter", printToString(format, arguments));
  va_end(arguments);
}

Trace::~Trace() { write(logLevel::Debug, "Exit", exit_); }

void Trace::log(int level, const char* format, ...) const {
  if (!passes(level)) return;
  va_list arguments;
  va_start(arguments, format);
  write(level, "", printToString(format, arguments));
  va_end(arguments);
}

void Trace::refuse(int level, const char* why) const { write(level, why, {}, true); }

void Trace::exit(const char* format, ...) {
  if (!passes(logLevel::Debug)) return;
  va_list arguments;
  va_start(arguments, format);
  exit_ = printToString(format, arguments);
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
