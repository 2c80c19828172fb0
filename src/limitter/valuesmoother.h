// A moving average, so that one busy second doesn't change the limits.
#pragma once

#include <cstddef>
#include <deque>

namespace ovra5::core::conference::limitter {

class ValueSmoother {
 public:
  /// A window of 0 ignores every sample.
  explicit ValueSmoother(unsigned windowSize) : windowSize_(windowSize) {}

  void add(double sample) {
    if (windowSize_ == 0) return;
    if (window_.size() >= windowSize_) {
      sum_ -= window_.front();
      window_.pop_front();
    }
    window_.push_back(sample);
    sum_ += sample;
    average_ = sum_ / static_cast<double>(window_.size());
  }

  double average() const { return average_; }  ///< 0 before the first sample

 private:
  const std::size_t windowSize_;
  std::deque<double> window_;  // oldest first
  double sum_ = 0;
  double average_ = 0;
};

}  // namespace ovra5::core::conference::limitter
