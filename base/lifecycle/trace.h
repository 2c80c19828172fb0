// The lines with which an operation says that it begins and ends.
//
//   void OccupantWatchingManager::changeOccupant(View view) {
//     Trace trace("OccupantWatchingManager::changeOccupant() :");   // "… : Enter", and "… : Exit" on every way out
//     …
//     trace.log(logLevel::Info, "kind = %d", kind);                 // "… : kind = 1"
//   }
#pragma once

#include <source_location>
#include <string>

#include "base/log/log.h"

namespace ovra5 {

namespace logLevel = core::conference::logLevel;

/// `name` is what every line begins with and must outlive the object; without one (null or "") nothing is written.
/// Lines carry the caller's place in the source.
class Trace {
 public:
  struct Name {
    Name(const char* name_, std::source_location at_ = std::source_location::current()) : name(name_), at(at_) {}
    const char* name;
    std::source_location at;
  };

  Trace(const char* name, std::source_location at = std::source_location::current()) : Trace(Name(name, at)) {}
  Trace(Name name);
  /// Trace({"…::select()"}, ": id = %s", id): the text directly follows "Enter".
  Trace(Name name, const char* format, ...) __attribute__((format(printf, 3, 4)));
  Trace(const Trace&) = delete;
  Trace& operator=(const Trace&) = delete;
  ~Trace();

  /// One more line of the operation.
  void log(int level, const char* format, ...) const __attribute__((format(printf, 3, 4)));
  /// The same without the colon that the name may end with: some operations say so why they do nothing.
  void refuse(int level, const char* why) const;
  /// What follows "Exit" in the last line.
  void exit(const char* format, ...) __attribute__((format(printf, 2, 3)));
  /// The last line begins with this instead.
  void exitAs(const char* name) { name_.name = name; }

 private:
  void write(int level, const char* text, const std::string& details, bool isBare = false) const;

  Name name_;
  std::string exit_;
};

}  // namespace ovra5
