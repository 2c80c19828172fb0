/*
 * Measures the processor load once a second and publishes each known value, with its time, to the
 * subscribers of `samples_`; the timer belongs to the run and stops with it.
 */
#include "src/limitter/ktclientmonitor.h"

#include <utility>

#include "base/timer/timer2.h"
#include "platform/processorload/processorload.h"

namespace ovra5::core::conference::limitter {

KtClientMonitor::KtClientMonitor(Source source, std::shared_ptr<Clock> clock)
    : source_(source ? std::move(source) : platform::ProcessorLoad()), clock_(std::move(clock)) {}

bool KtClientMonitor::start() {
  return lifecycle_.start([this](const auto& run) {
    // Each run works on its own copy, so what the source remembers between calls doesn't carry
    // over to the next run.
    auto source = source_;
    source();  // begins the measurement, so that the first sample covers a second like every other one
    const auto timer = Timer2::createTimer(std::chrono::seconds(1), true, clock_);
    // Captures copies and not `this`, so a tick needs nothing of the monitor itself. `hasFailed`
    // limits the error to one line per run, while measuring goes on.
    timer->connect([source, clock = clock_, samples = samples_, hasFailed = false]() mutable {
      if (const auto load = source()) {
        samples.on_next({clock->now(), *load});
      } else if (!std::exchange(hasFailed, true)) {
        KT_LOG(logLevel::Error, "setupPdh() failed");
      }
    });
    timer->start();
    run.lifetime.add([timer] { timer->stop(); });
    return true;
  });
}

}  // namespace ovra5::core::conference::limitter
