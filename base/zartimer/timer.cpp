#include "base/zartimer/timer.h"

#include <array>
#include <charconv>
#include <cmath>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <tuple>
#include <utility>

using ovra5::Clock;

namespace {

// It holds itself (`heldForCalls`) while the clock has calls of it to make, and so may outlive its timer. The calls
// can't hold it: a std::function allocates for anything but two plain words, and a timer that paces packets is set
// hundreds of times a second.
struct State {
  explicit State(std::function<void()> callback) : callback(std::move(callback)) {}

  /// Under the lock, when a call has come or was cancelled. What it gives is dropped after the unlocking.
  [[nodiscard]] std::shared_ptr<State> settleCall() { return --calls == 0 ? std::move(heldForCalls) : heldForCalls; }

  /// Under the lock, for the timer, which holds it too.
  void disarm(Clock& clock) {
    ++arming;
    if (clock.cancel(std::exchange(taskId, {}))) std::ignore = settleCall();
  }

  void expire(std::uint64_t expired) {
    std::shared_ptr<State> self;
    std::unique_lock guard(lock);
    self = settleCall();
    if (expired != arming) return;  // stopped or started anew meanwhile
    runner = std::this_thread::get_id();
    guard.unlock();
    try {
      callback();
    } catch (...) {
      leave();  // a stop must not wait in vain; the clock logs the failure
      throw;
    }
    leave();
  }

  void leave() {
    const std::lock_guard guard(lock);
    runner = {};
    ended.notify_all();
  }

  const std::function<void()> callback;
  std::mutex lock;
  std::condition_variable ended;
  std::uint64_t arming = 0;
  Clock::TaskId taskId;
  int calls = 0;  // that the clock has yet to make
  std::shared_ptr<State> heldForCalls;
  std::thread::id runner;
  int stopping = 0;  // stops that wait for the callback, which cannot start the timer again
};

}  // namespace

struct ZarTimer {
  ~ZarTimer() { ZarTimerStop(*this); }

  const std::shared_ptr<Clock> clock;
  const std::shared_ptr<State> state;
};

std::shared_ptr<ZarTimer> ZarTimerConstruct(std::shared_ptr<Clock> clock, std::function<void()> callback) {
  return std::shared_ptr<ZarTimer>(new ZarTimer{std::move(clock), std::make_shared<State>(std::move(callback))});
}

void ZarTimerStart(ZarTimer& timer, std::chrono::nanoseconds after) {
  ZarTimerStartAt(timer, timer.clock->now() + after);
}

void ZarTimerStartAt(ZarTimer& timer, Clock::Time time) {
  const auto& state = timer.state;
  const std::lock_guard guard(state->lock);
  if (state->stopping > 0) return;
  state->disarm(*timer.clock);
  state->taskId = timer.clock->callAt(time, [plain = state.get(), arming = state->arming] { plain->expire(arming); });
  if (state->calls++ == 0) state->heldForCalls = state;
}

void ZarTimerStop(ZarTimer& timer) {
  State& state = *timer.state;
  std::unique_lock guard(state.lock);
  state.disarm(*timer.clock);
  if (state.runner == std::this_thread::get_id()) return;
  ++state.stopping;
  state.ended.wait(guard, [&] { return state.runner == std::thread::id(); });
  --state.stopping;
}

std::string ZarDurationFormat(std::chrono::nanoseconds duration) {
  struct Unit {
    double nanoseconds;
    const char* name;
  };
  static constexpr std::array<Unit, 4> units{{{1e9, "s"}, {1e6, "ms"}, {1e3, "us"}, {1, "ns"}}};
  const auto count = static_cast<double>(duration.count());
  const Unit* unit = units.begin();
  while (unit != units.end() - 1 && std::abs(count) < unit->nanoseconds) ++unit;
  char text[32];
  const auto end = std::to_chars(text, std::end(text), count / unit->nanoseconds, std::chars_format::general, 6).ptr;
  return std::string(text, end) + ' ' + unit->name;
}
