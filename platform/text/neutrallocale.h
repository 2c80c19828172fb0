#pragma once

#include <locale.h>

namespace ovra5::platform {

/// While it lives, the C library serves this thread without the application's locale: numbers have a decimal point, and
/// texts are in UTF-8.
class NeutralLocale {
 public:
  NeutralLocale() : before_(uselocale(neutral())) {}
  ~NeutralLocale() { uselocale(before_); }
  NeutralLocale(const NeutralLocale&) = delete;
  NeutralLocale& operator=(const NeutralLocale&) = delete;

 private:
  static locale_t neutral() {
    static const locale_t locale = newlocale(LC_ALL_MASK, "C.UTF-8", nullptr);
    return locale;
  }

  const locale_t before_;
};

}  // namespace ovra5::platform
