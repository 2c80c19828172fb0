#pragma once

#include <utility>

#include "base/rxcpp/rx.hpp"

namespace ovra5::core::conference {

/// A value that others may read and follow.
template <class T>
class State {
 public:
  explicit State(T first) : m_rx(std::move(first)) {}

  void set(const T& value) const { m_rx.on_next(value); }
  T get() const { return m_rx.get_value(); }
  /// The present value, then every other one that replaces it.
  rxcpp::observable<T> observe() const { return m_rx.get_observable().distinct_until_changed(); }

 private:
  rxcpp::subjects::behavior<T> m_rx;
};

}  // namespace ovra5::core::conference
