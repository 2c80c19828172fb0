// A locale like those of many countries: a comma before the decimals, and digits in groups, "8.443".
#pragma once

#include <clocale>
#include <cstdlib>
#include <locale>

#include "tests/kit/files.h"
#include "tests/kit/process.h"

namespace test {

/// The program has it as long as this lives, in C and in C++, as an application has that asks for its user's.
class CommaLocale {
 public:
  CommaLocale() {
    writeFile(folder_ / "map", "<code_set_name> ASCII\nCHARMAP\n<U0000>..<U007F> \\x00\nEND CHARMAP\n");
    writeFile(folder_ / "source",
              "LC_NUMERIC\ndecimal_point \"<U002C>\"\nthousands_sep \"<U002E>\"\ngrouping 3;3\nEND LC_NUMERIC\n");
    Process({"localedef", "-c", "-f", folder_ / "map", "-i", folder_ / "source", folder_ / "comma"}).wait();
    struct Comma : std::numpunct<char> {
      char do_decimal_point() const override { return ','; }
      char do_thousands_sep() const override { return '.'; }
      std::string do_grouping() const override { return "\3"; }
    };
    std::locale::global(std::locale(std::locale::classic(), new Comma));
    setenv("LOCPATH", folder_.path().c_str(), 1);
    std::setlocale(LC_NUMERIC, "comma");
  }
  ~CommaLocale() {
    std::locale::global(std::locale::classic());
    unsetenv("LOCPATH");
  }

 private:
  const ScratchFolder folder_;
};

}  // namespace test
