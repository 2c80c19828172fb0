// From which category up a shaper drops packets without looking at their delay. The level falls by one when the most
// expendable category has been dropped for a quarter of a second, and rises when the queue has been short for as long.
#pragma once

#include <array>
#include <optional>
#include <utility>

#include "base/timer/clock.h"

class ZarDropLevel {
 public:
  using Time = ovra5::Clock::Time;

  static constexpr unsigned kCategories = 8;
  static constexpr unsigned kFirstExpendable = 2;

  unsigned level() const { return level_; }

  /// A packet of this category has come. A category is out of use after a second without packets; that is checked with
  /// those that are never dropped, which keep coming.
  void fed(unsigned category, Time now) {
    lastFed_[category] = now;
    if (category >= kFirstExpendable) return;
    for (auto& last : lastFed_)
      if (last && now - *last > kInUse) last.reset();
  }

  /// The highest category in use below the level: the one that is dropped for its delay before any other.
  unsigned top() const {
    unsigned category = level_ - 1;
    while (category > kFirstExpendable && !lastFed_[category]) --category;
    return category;
  }

  /// Whether the queue is within the budget of the level's own category. True when the level has risen.
  bool noteBudget(bool within, Time now) {
    const bool rises = trackCondition(within, recovering_, dropping_, now);
    level_ += rises;
    return rises;
  }

  /// What became of a packet of the top category. True when the level has fallen.
  bool noteRelease(bool dropped, Time now) {
    const bool falls = trackCondition(dropped, dropping_, recovering_, now);
    level_ -= falls;
    return falls;
  }

 private:
  static constexpr std::chrono::seconds kInUse{1};
  static constexpr std::chrono::milliseconds kPatience{250};

  /// True when it has held for `kPatience`, which then begins anew.
  static bool trackCondition(bool holds, std::optional<Time>& since, std::optional<Time>& opposite, Time now) {
    if (holds && !since) {
      since = now;
      opposite.reset();
    }
    const bool lasted = holds && now - *since > kPatience;
    if (lasted || !holds) since.reset();
    return lasted;
  }

  unsigned level_ = kCategories;
  std::array<std::optional<Time>, kCategories> lastFed_;
  std::optional<Time> dropping_, recovering_;
};
