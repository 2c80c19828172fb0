// Something that a device does until it is told to stop: capturing, playing, watching for its like.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>

/// Dropping it stops it: no callback begins afterwards, and one that runs on another thread is waited for, at most two
/// seconds. A callback may drop it too.
class ZarActivity {
 public:
  virtual ~ZarActivity() = default;
};

/// An activity that has begun, or why it could not.
template <class Activity = ZarActivity>
struct ZarStarted {
  std::unique_ptr<Activity> activity{};
  std::string error{};

  explicit operator bool() const { return activity != nullptr; }
};

/// Tells why an activity has ended by itself. Nothing follows it.
using ZarFailureCallback = std::function<void(const std::string& error)>;

/// Tells that the system has taken the device away for a while, and then that it has given it back.
using ZarInterruptionCallback = std::function<void(bool interrupted)>;

/// What a device's thread waits with. Every wait is false when the thread is to end.
class ZarWaiter {
 public:
  using Time = std::chrono::steady_clock::time_point;

  ZarWaiter();
  ZarWaiter(const ZarWaiter&) = delete;
  ZarWaiter& operator=(const ZarWaiter&) = delete;
  ~ZarWaiter();

  /// Until `wake` is called, the descriptor has something to read or has failed, or the time has come.
  bool wait(Time until = Time::max(), int descriptor = -1);
  bool sleepUntil(Time time);
  /// Until `tick` is one interval later, where it is then left. Ticks that were missed are skipped, not made up for.
  bool sleepToNextTick(Time& tick, std::chrono::nanoseconds interval);
  bool isStopped() const;

  /// These two from any thread.
  void wake();
  void stop();

 private:
  struct State;
  const std::unique_ptr<State> state_;
};

/// An activity that is a thread. It may outlive whoever started it, so `body` owns all that it uses. What `body` throws
/// ends the thread and goes to `onFailure`, or else to the log. Give it a waiter when others have to wake it.
std::unique_ptr<ZarActivity> ZarStartThread(const std::string& name, std::function<void(ZarWaiter&)> body,
                                            ZarFailureCallback onFailure = {},
                                            std::shared_ptr<ZarWaiter> waiter = std::make_shared<ZarWaiter>());
