#pragma once

#include <climits>
#include <cmath>
#include <random>
#include <string>

namespace storm {

/// Mostly sensible values, and now and then the worst.
class Dice {
 public:
  explicit Dice(unsigned seed) : engine_(seed) {}

  unsigned roll() { return static_cast<unsigned>(engine_()); }
  int below(std::size_t limit) { return static_cast<int>(roll() % limit); }
  bool oneIn(int times) { return below(times) == 0; }
  bool flag() { return oneIn(2); }
  template <class T>
  T of(std::initializer_list<T> all) {
    return all.begin()[below(all.size())];
  }
  int number(int limit) { return oneIn(5) ? of({0, -1, 1, 1 << 30, INT_MAX, INT_MIN}) : below(limit); }
  double real(int limit) { return oneIn(8) ? of<double>({0, -1, 1e-300, 1e300, NAN, INFINITY}) : below(limit); }
  std::string text(const std::string& sensible = "text") { return oneIn(4) ? oddText() : sensible; }
  const char* textOrNull(const char* sensible = "text") {
    if (!oneIn(4)) return sensible;
    return oneIn(4) ? nullptr : oddText();
  }

 private:
  const char* oddText() {
    static const std::string huge(70000, 'x');
    return oneIn(20) ? huge.c_str() : of<const char*>({"", "%s%n%s", "\"\\\r\n&=", "\xff\xc0 no UTF-8"});
  }
  std::mt19937 engine_;
};

}  // namespace storm
