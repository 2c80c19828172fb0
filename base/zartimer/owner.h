// For an object that calls back from its own timers. The timers and its running operations keep it alive, so that a
// callback may drop it; but it ends, and falls silent, as soon as its owners have let go.
#pragma once

#include <memory>
#include <utility>

#include "base/zartimer/timer.h"

/// A timer that calls `expired` with the object while that lives.
template <class T>
std::shared_ptr<ZarTimer> ZarTimerConstructFor(std::shared_ptr<ovra5::Clock> clock, const std::shared_ptr<T>& object,
                                               void (*expired)(T&)) {
  return ZarTimerConstruct(std::move(clock), [weak = std::weak_ptr(object), expired] {
    if (const auto alive = weak.lock()) expired(*alive);
  });
}

/// What the owners get. Whoever drops the last copy of it runs `end`, which stops the timers.
template <class T, class End>
std::shared_ptr<T> ZarOwnerHandle(const std::shared_ptr<T>& object, End end) {
  const auto ending = [held = object, end](void*) mutable { end(*std::exchange(held, nullptr)); };
  return std::shared_ptr<T>(std::shared_ptr<void>(nullptr, ending), object.get());
}
