// The conferencing stack's timers. They run on a clock that their owner is given: an ovra5::TimerService, which has a
// thread of its own, or in a test a test::ManualClock.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "base/timer/clock.h"

/// Calls back once for each start. It may be started, stopped and dropped at any time, also by its own callback.
struct ZarTimer;

std::shared_ptr<ZarTimer> ZarTimerConstruct(std::shared_ptr<ovra5::Clock> clock, std::function<void()> callback);

/// A timer that calls `expired` with the object while that lives.
template <class T>
std::shared_ptr<ZarTimer> ZarTimerConstructFor(std::shared_ptr<ovra5::Clock> clock, const std::shared_ptr<T>& object,
                                               void (*expired)(T&)) {
  return ZarTimerConstruct(std::move(clock), [weak = std::weak_ptr(object), expired] {
    if (const auto alive = weak.lock()) expired(*alive);
  });
}

/// The timer forgets the time that it was set to before.
void ZarTimerStart(ZarTimer& timer, std::chrono::nanoseconds after);
void ZarTimerStartAt(ZarTimer& timer, ovra5::Clock::Time time);

/// When this returns the callback has ended and won't begin again: one that runs on another thread is waited for, so
/// the caller holds no lock that the callback takes. Dropping the last reference does the same.
void ZarTimerStop(ZarTimer& timer);

/// "30 s", "112.5 ms", "20 us": a duration as log lines show it.
std::string ZarDurationFormat(std::chrono::nanoseconds duration);
