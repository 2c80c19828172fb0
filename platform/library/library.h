// A shared library of the system that not every computer has.
//
//   struct Clock : ZarLibrary {
//     Clock() : ZarLibrary("libclock.so.1") {}
//     decltype(&clock_strike) const strike = find<decltype(clock_strike)>("clock_strike");
//   };
#pragma once

#include <dlfcn.h>

/// It is never unloaded.
class ZarLibrary {
 public:
  explicit ZarLibrary(const char* name) : handle_(dlopen(name, RTLD_NOW | RTLD_LOCAL)), isComplete_(handle_) {}

  /// Whether it was there, with all that has been looked for.
  bool isComplete() const { return isComplete_; }

  /// A function or a value; null where it is missing.
  template <class Type>
  Type* find(const char* name) {
    void* const found = handle_ ? dlsym(handle_, name) : nullptr;
    isComplete_ = isComplete_ && found;
    return reinterpret_cast<Type*>(found);
  }

 private:
  void* const handle_;
  bool isComplete_;
};
