// What callbacks have said, as lines in their order. Any thread may write and read.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "tests/kit/wait.h"

namespace test {

using Lines = std::vector<std::string>;

class Journal {
 public:
  void note(const std::string& line) {
    std::unique_lock guard(lock_);
    lines_.push_back(line);
    const auto react = react_;
    guard.unlock();
    if (react) react(line);
  }

  /// Calls `react` with each new line, inside the callback that writes it.
  void onEach(std::function<void(const std::string&)> react) {
    const std::lock_guard guard(lock_);
    react_ = std::move(react);
  }

  /// The lines that begin with `prefix`.
  Lines lines(const std::string& prefix = {}) const {
    const std::lock_guard guard(lock_);
    Lines found;
    std::ranges::copy_if(lines_, std::back_inserter(found), [&](const auto& line) { return line.starts_with(prefix); });
    return found;
  }

  long count(const std::string& line) const { return std::ranges::count(lines(line), line); }

  // The functions below wait.

  [[nodiscard]] testing::AssertionResult gets(const std::string& line, long atLeast = 1) const {
    return comesTrue([&] { return count(line) >= atLeast; });
  }

  [[nodiscard]] testing::AssertionResult getsExactly(const std::string& line, long times = 1) const {
    return comesTrue([&] { return count(line) == times; });
  }

  /// The nth line that begins with `prefix`; when it doesn't come in time, a complaint.
  std::string await(const std::string& prefix, std::size_t nth = 1) const {
    const auto outcome = comesTrue([&] { return lines(prefix).size() >= nth; });
    return outcome ? lines(prefix)[nth - 1] : "no " + prefix + ' ' + outcome.message();
  }

  /// Waits for this many lines, then removes and returns all.
  Lines take(std::size_t atLeast = 0) {
    comesTrue([&] { return lines().size() >= atLeast; });
    const std::lock_guard guard(lock_);
    return std::exchange(lines_, {});
  }

 private:
  /// Enough for a whole join under a sanitizer.
  static constexpr std::chrono::seconds kLimit{60};

  testing::AssertionResult comesTrue(const std::function<bool()>& condition) const {
    if (waitFor(condition, kLimit)) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "among " << testing::PrintToString(lines());
  }

  mutable std::mutex lock_;
  Lines lines_;
  std::function<void(const std::string&)> react_;
};

}  // namespace test
