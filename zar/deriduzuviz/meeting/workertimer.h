#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "base/timer/clock.h"
#include "zar/deriduzuviz/endpoint/reports.h"

/// A timer that calls back on a worker. It is set, cleared and dropped on that worker too, so it never calls afterwards
/// and nothing has to wait for it.
class DarodWorkerTimer {
 public:
  DarodWorkerTimer(std::shared_ptr<ovra5::Clock> clock, std::shared_ptr<ZarWorker> worker)
      : clock_(std::move(clock)), worker_(std::move(worker)) {}
  DarodWorkerTimer(const DarodWorkerTimer&) = delete;
  DarodWorkerTimer& operator=(const DarodWorkerTimer&) = delete;
  ~DarodWorkerTimer() { clear(); }

  void set(std::chrono::nanoseconds after, std::function<void()> callback) {
    clear();
    callback_ = std::make_shared<std::function<void()>>(std::move(callback));
    task_ = clock_->callAt(clock_->now() + after, [worker = worker_, wanted = std::weak_ptr(callback_)] {
      worker->post([wanted] {
        if (const auto call = wanted.lock()) (*call)();
      });
    });
  }

  void clear() {
    if (std::exchange(callback_, nullptr)) clock_->cancel(task_);
  }

 private:
  const std::shared_ptr<ovra5::Clock> clock_;
  const std::shared_ptr<ZarWorker> worker_;
  std::shared_ptr<std::function<void()>> callback_;
  ovra5::Clock::TaskId task_;
};
