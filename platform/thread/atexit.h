#pragma once

#include <unistd.h>

#include <functional>
#include <utility>

/// A static one runs its task when the process ends. In a child that the application has forked it does nothing: the
/// child has none of our threads, so when no program could be started there and it exits, it would wait for them for
/// good, and hold our connections and devices.
class ZarAtExit {
 public:
  explicit ZarAtExit(std::function<void()> task) : task_(std::move(task)) {}
  ~ZarAtExit() {
    if (getpid() == process_) task_();
  }
  ZarAtExit(const ZarAtExit&) = delete;
  ZarAtExit& operator=(const ZarAtExit&) = delete;

 private:
  const pid_t process_ = getpid();
  const std::function<void()> task_;
};
