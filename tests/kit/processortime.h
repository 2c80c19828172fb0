// What something costs the thread that does it, however busy the machine is.
#pragma once

#include <time.h>

#include <chrono>

namespace test {

template <class Work>
std::chrono::nanoseconds processorTimeOf(Work work) {
  const auto now = [] {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
  };
  const auto before = now();
  work();
  return now() - before;
}

}  // namespace test
