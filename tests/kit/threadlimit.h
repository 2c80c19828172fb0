// A process that has nearly reached its limit of threads.
#pragma once

#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstddef>
#include <fstream>

namespace test {

/// While it lives, so many more threads can start, and the next one can't: the address space has no room for its stack.
/// The limits on threads themselves belong to the user or the machine.
class ThreadLimit {
 public:
  explicit ThreadLimit(std::size_t more) {
    constexpr std::size_t kStack = std::size_t{256} << 20;  // far more than everything else takes meanwhile
    pthread_getattr_default_np(&usualThread_);
    pthread_attr_t large;
    pthread_attr_init(&large);
    pthread_attr_setstacksize(&large, kStack);
    pthread_setattr_default_np(&large);
    pthread_attr_destroy(&large);

    std::size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    getrlimit(RLIMIT_AS, &usualSpace_);
    const rlimit little{pages * static_cast<std::size_t>(getpagesize()) + more * kStack + kStack / 2,
                        usualSpace_.rlim_max};
    setrlimit(RLIMIT_AS, &little);
  }
  ~ThreadLimit() {
    setrlimit(RLIMIT_AS, &usualSpace_);
    pthread_setattr_default_np(&usualThread_);
    pthread_attr_destroy(&usualThread_);
  }
  ThreadLimit(const ThreadLimit&) = delete;
  ThreadLimit& operator=(const ThreadLimit&) = delete;

 private:
  pthread_attr_t usualThread_;
  rlimit usualSpace_;
};

}  // namespace test
