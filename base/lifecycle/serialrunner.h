// One background worker for one kind of task: web requests that must not overtake each other, for instance.
//
//   requests_.post(weak_from_this(), [id](Facade& self) { self.join(id); });
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

namespace ovra5 {

/// The tasks run one after another on a thread of their own, which exists only once there was a task. A task may post,
/// stop or even destroy the runner.
class SerialRunner {
 public:
  SerialRunner() = default;
  SerialRunner(const SerialRunner&) = delete;
  SerialRunner& operator=(const SerialRunner&) = delete;
  ~SerialRunner() { stop(); }

  /// False when the task is dropped, because `stop` is at work or the system gives no thread.
  bool post(std::function<void()> task);
  /// The task runs only if its owner is still there, and holds it only while it runs.
  template <class WeakOwner, class Task>
  bool post(WeakOwner owner, Task task) {
    return post([owner = std::move(owner), task = std::move(task)]() mutable {
      if (const auto alive = owner.lock()) task(*alive);
    });
  }

  /// Drops what waits and waits for the running task, except when that task is the caller. False when it still ran
  /// after `atMost`: it then goes on alone and holds up nobody. Tasks posted afterwards run again.
  bool stop(std::optional<std::chrono::milliseconds> atMost = std::nullopt);

 private:
  struct Worker;
  std::mutex mutex_;
  std::shared_ptr<Worker> worker_;
};

}  // namespace ovra5
