#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "base/timer/clock.h"
#include "zar/deriduzuviz/endpoint/reports.h"

/// A timer that rings on a worker. It is set, cleared and dropped on that worker too, so it never rings afterwards and
/// nothing has to wait for it.
class DarodAlarm {
 public:
  DarodAlarm(std::shared_ptr<ovra5::Clock> clock, std::shared_ptr<ZarWorker> worker)
      : clock_(std::move(clock)), worker_(std::move(worker)) {}
  DarodAlarm(const DarodAlarm&) = delete;
  DarodAlarm& operator=(const DarodAlarm&) = delete;
  ~DarodAlarm() { clear(); }

  void set(std::chrono::nanoseconds after, std::function<void()> ring) {
    clear();
    ring_ = std::make_shared<std::function<void()>>(std::move(ring));
    ticket_ = clock_->callAt(clock_->now() + after, [worker = worker_, wanted = std::weak_ptr(ring_)] {
      worker->post([wanted] {
        if (const auto call = wanted.lock()) (*call)();
      });
    });
  }

  void clear() {
    if (std::exchange(ring_, nullptr)) clock_->cancel(ticket_);
  }

 private:
  const std::shared_ptr<ovra5::Clock> clock_;
  const std::shared_ptr<ZarWorker> worker_;
  std::shared_ptr<std::function<void()>> ring_;
  ovra5::Clock::Ticket ticket_;
};
