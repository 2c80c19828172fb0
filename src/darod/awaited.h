// What was asked of the stack and is still to be reported by it, in the order of asking.
#pragma once

#include <algorithm>
#include <deque>
#include <iterator>
#include <utility>

namespace ovra5::core::conference {

/// Its owner's lock guards it.
template <class Change>
class Awaited {
 public:
  /// To be called before the stack is asked, since its report may come before that call returns.
  void add(Change change) { changes_.push_back(std::move(change)); }
  /// The stack has refused the latest request for this change.
  void withdraw(const Change& change) {
    const auto refused = std::ranges::find(changes_.rbegin(), changes_.rend(), change);
    if (refused != changes_.rend()) changes_.erase(std::next(refused).base());
  }
  /// Also drops the requests before this one, which the stack won't report any more.
  void reported(const Change& change) {
    const auto answered = std::ranges::find(changes_, change);
    if (answered != changes_.end()) changes_.erase(changes_.begin(), std::next(answered));
  }
  void clear() { changes_.clear(); }
  const std::deque<Change>& all() const { return changes_; }

 private:
  std::deque<Change> changes_;
};

}  // namespace ovra5::core::conference
