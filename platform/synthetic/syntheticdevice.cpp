/*
 * Calls a tick at a given pace on a thread of its own for each start, and lets other threads
 * disturb that pace. The controls change `State` under its lock and, where a running loop must
 * notice at once, wake it; the loop reads the settings afresh on each turn. The threads share
 * ownership of `State`, so it outlives the device if need be. `step` waits on `changed`, which the
 * loops signal when they have caught up or ended.
 */
#include "platform/synthetic/syntheticdevice.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <stdexcept>
#include <vector>

using std::chrono::nanoseconds;
using std::chrono::steady_clock;

struct ZarSyntheticDevice::State {
  struct Run {
    const std::shared_ptr<ZarWaiter> waiter = std::make_shared<ZarWaiter>();
    unsigned steps = 0;
    // `isClocked` is set before the thread starts and then stays, so the loop reads it without the
    // lock. `steps` and `isBroken` change later and need it.
    bool isBroken = false, isClocked = false;
  };

  /// Takes the run off the list when the loop ends.
  struct RunRemover {
    ~RunRemover() {
      const std::lock_guard guard(state.lock);
      std::erase(state.runs, run);
      state.changed.notify_all();
    }
    State& state;
    const std::shared_ptr<Run>& run;
  };

  void loop(const std::shared_ptr<Run>& run, nanoseconds asked, Lateness lateness, const Tick& tick) {
    // Declared before the guard, so that a throw releases the lock first; the remover takes the
    // same lock and would otherwise block. Its signal frees a `step` that waits for this run.
    const RunRemover remover{*this, run};
    const auto soonest = [&] {
      const auto now = steady_clock::now();
      // The next multiple of the interval on the clock: with 10 ms, 47 becomes 50, and 50 itself
      // becomes 60. `run` lets no interval of zero get here.
      return run->isClocked ? now + (asked - now.time_since_epoch() % asked) : now;
    };
    for (auto due = soonest(); !run->waiter->isStopped();) {
      std::unique_lock guard(lock);
      if (run->isBroken) throw std::runtime_error("the synthetic device has broken down");
      const bool isStep = run->steps > 0, stands = realRate && !(*realRate > 0);
      const auto pace = realRate && !stands ? nanoseconds(static_cast<std::int64_t>(1e9 / *realRate)) : asked;
      // The tick runs without the lock, so it may ask the device for its state, and the controls
      // don't have to wait for it.
      guard.unlock();

      if (!isStep && (stands || steady_clock::now() < due)) {
        run->waiter->wait(stands ? steady_clock::time_point::max() : due);
        continue;
      }
      if (!tick(due)) return;
      due += pace;
      // After a tick of 35 ms at a pace of 10 ms, CatchUp makes the missed ones in quick
      // succession, each with its own due time. Skip drops them and starts again from now, or from
      // the next multiple when clocked.
      if (lateness == Lateness::Skip && due < steady_clock::now()) due = soonest();
      guard.lock();
      // Only a tick that began as a step counts as one, so a step asked for during an ordinary
      // tick still gets its own.
      if (isStep && --run->steps == 0) changed.notify_all();
    }
  }

  void wakeAll() {
    for (const auto& run : runs) run->waiter->wake();
  }

  std::mutex lock;
  std::condition_variable changed;
  std::vector<std::shared_ptr<Run>> runs;
  bool refuses = false, isClocked = false;
  std::optional<double> realRate;
  unsigned starts = 0;
  nanoseconds interval{};
};

ZarSyntheticDevice::ZarSyntheticDevice() : state_(std::make_shared<State>()) {}

ZarStarted<> ZarSyntheticDevice::run(nanoseconds interval, Lateness lateness, Tick tick, ZarFailureCallback onFailure) {
  const auto run = std::make_shared<State::Run>();
  {
    const std::lock_guard guard(state_->lock);
    if (state_->refuses) return {.error = "the synthetic device refuses to start"};
    run->isClocked = state_->isClocked && interval > nanoseconds::zero();
    state_->runs.push_back(run);
    ++state_->starts;
    state_->interval = interval;
  }
  return {ZarStartThread(
      "Synthetic",
      [state = state_, run, interval, lateness, tick = std::move(tick)](ZarWaiter&) {
        // The limit keeps `due` from overflowing when the interval is huge. `interval()` still
        // reports what was asked for.
        state->loop(run, std::min<nanoseconds>(interval, std::chrono::hours(24)), lateness, tick);
      },
      std::move(onFailure), run->waiter)};
}

void ZarSyntheticDevice::refuseToStart(bool refuse) {
  const std::lock_guard guard(state_->lock);
  state_->refuses = refuse;
}

void ZarSyntheticDevice::breakDown() {
  const std::lock_guard guard(state_->lock);
  for (const auto& run : state_->runs) run->isBroken = true;
  state_->wakeAll();
}

void ZarSyntheticDevice::setRealRate(std::optional<double> perSecond) {
  const std::lock_guard guard(state_->lock);
  state_->realRate = perSecond;
  state_->wakeAll();
}

void ZarSyntheticDevice::setClocked(bool clocked) {
  const std::lock_guard guard(state_->lock);
  state_->isClocked = clocked;
}

bool ZarSyntheticDevice::isClocked() const {
  const std::lock_guard guard(state_->lock);
  return state_->isClocked;
}

bool ZarSyntheticDevice::step(unsigned count) {
  std::unique_lock guard(state_->lock);
  // A copy, so that runs which start meanwhile aren't waited for, and those that end can still be
  // asked whether they finished. A tick must not call this: it would wait for itself.
  const auto stepped = state_->runs;
  for (const auto& run : stepped) run->steps += count;
  state_->wakeAll();
  const auto isDone = [](const auto& run) { return run->steps == 0; };
  state_->changed.wait(guard, [&] {
    return std::ranges::all_of(stepped, [&](const auto& run) {
      return isDone(run) || std::ranges::find(state_->runs, run) == state_->runs.end();
    });
  });
  return !stepped.empty() && std::ranges::all_of(stepped, isDone);
}

bool ZarSyntheticDevice::isRunning() const {
  const std::lock_guard guard(state_->lock);
  return !state_->runs.empty();
}

unsigned ZarSyntheticDevice::starts() const {
  const std::lock_guard guard(state_->lock);
  return state_->starts;
}

nanoseconds ZarSyntheticDevice::interval() const {
  const std::lock_guard guard(state_->lock);
  return state_->interval;
}
