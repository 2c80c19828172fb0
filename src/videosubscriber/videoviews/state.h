#pragma once

#include <utility>

#include "base/rxcpp/rx.hpp"

namespace ovra5::core::conference {

/// A value that others may read and follow.
template <class T>
class State {
 public:
  explicit State(T first) : rx_(std::move(first)) {}

  void set(const T& value) const { rx_.on_next(value); }
  T get() const { return rx_.get_value(); }
  /// The present value, then every other one that replaces it.
  rxcpp::observable<T> observe() const { return rx_.get_observable().distinct_until_changed(); }

 private:
  rxcpp::subjects::behavior<T> rx_;
};

}  // namespace ovra5::core::conference
