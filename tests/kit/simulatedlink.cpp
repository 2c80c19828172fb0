#include "tests/kit/simulatedlink.h"

#include <algorithm>
#include <utility>

namespace test {

using std::chrono::nanoseconds;

void SimulatedLink::change(Settings settings) {
  const std::lock_guard guard(lock_);
  settings_ = settings;
}

bool SimulatedLink::send(std::size_t bytes, std::function<void()> arrive) {
  const std::lock_guard guard(lock_);
  const auto now = clock_.now();
  const auto timeFor = [this](std::uint64_t size) {
    return nanoseconds(settings_.bitsPerSecond == 0 ? 0 : size * 8'000'000'000 / settings_.bitsPerSecond);
  };
  counts_.offeredBytes += bytes;
  const auto through = std::max(now, busyUntil_) + timeFor(bytes);
  if (settings_.bitsPerSecond != 0 && through - now > timeFor(settings_.queueBytes)) {
    ++counts_.overflowed;
    return false;
  }
  busyUntil_ = through;
  if (std::bernoulli_distribution(settings_.loss)(random_)) {
    ++counts_.lost;
    return false;
  }
  auto arrival = through + settings_.delay +
                 nanoseconds(std::uniform_int_distribution<nanoseconds::rep>(0, settings_.jitter.count())(random_));
  if (settings_.keepsOrder) arrival = lastArrival_ = std::max(arrival, lastArrival_);
  ++counts_.passed;
  counts_.passedBytes += bytes;
  clock_.callAt(arrival, std::move(arrive));
  return true;
}

nanoseconds SimulatedLink::queueingDelay() const {
  const std::lock_guard guard(lock_);
  return std::max<nanoseconds>(busyUntil_ - clock_.now(), {});
}

SimulatedLink::Counts SimulatedLink::counts() const {
  const std::lock_guard guard(lock_);
  return counts_;
}

}  // namespace test
