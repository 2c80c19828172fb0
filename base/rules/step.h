// The form of state machines: `…StepOn(state, event)`, a function without effects, says which state comes next and
// what is to be done. The caller enters that state and then carries out the actions. The step is optional where an
// event may be refused or come too late.
#pragma once

#include <algorithm>
#include <cstddef>
#include <initializer_list>
#include <iterator>
#include <optional>
#include <variant>
#include <vector>

namespace ovra5::rules {

/// In the order in which they are carried out.
template <class Action>
struct Actions : std::vector<Action> {
  using std::vector<Action>::vector;

  bool has(Action action) const { return std::ranges::find(*this, action) != this->end(); }
};

/// A machine that says more than this has a struct of its own, which begins with `next`.
template <class State, class Action = std::monostate>
struct Step {
  State next{};
  Actions<Action> actions{};

  bool operator==(const Step&) const = default;
};

/// One state, or all from the first to the last.
template <class State>
struct Range {
  constexpr Range(State only) : first(only), last(only) {}
  constexpr Range(State from, State to) : first(from), last(to) {}

  State first, last;
};

/// A row of a machine that is a table.
template <class State, class Event, class Action = std::monostate>
struct Transition {
  Event event;
  Range<State> from;
  State to;
  std::initializer_list<Action> actions{};
};

/// The first row for the event in that state, or null. Rows may have more members than a `Transition`.
template <class Row, std::size_t count, class State, class Event>
const Row* find(const Row (&rows)[count], State state, Event event) {
  const auto* const row = std::ranges::find_if(
      rows, [&](const Row& one) { return one.event == event && one.from.first <= state && state <= one.from.last; });
  return row == std::end(rows) ? nullptr : row;
}

template <class State, class Event, class Action, std::size_t count>
std::optional<Step<State, Action>> stepOn(const Transition<State, Event, Action> (&rows)[count], State state,
                                          Event event) {
  const auto* const row = find(rows, state, event);
  return row ? std::optional(Step<State, Action>{row->to, row->actions}) : std::nullopt;
}

}  // namespace ovra5::rules
