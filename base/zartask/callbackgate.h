// Lets callbacks in while their owner is at work and makes its stop wait for those that are still inside.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "platform/thread/thread.h"

/// Open when constructed. A callback asks for a pass and does nothing without one:
///
///   if (auto pass = gate.enter()) { … }
class ZarCallbackGate {
 public:
  class Pass {
   public:
    Pass(Pass&& other) noexcept : gate_(std::exchange(other.gate_, nullptr)) {}
    Pass& operator=(Pass&&) = delete;
    ~Pass();
    explicit operator bool() const { return gate_ != nullptr; }

   private:
    friend class ZarCallbackGate;
    explicit Pass(ZarCallbackGate* gate) : gate_(gate) {}
    ZarCallbackGate* gate_;
  };

  [[nodiscard]] Pass enter();

  /// Lets nobody in any more and returns when every callback on another thread has left. One on the calling thread
  /// (it is what closes the gate) is not waited for.
  void close();
  /// The same, but waits no longer than this, as a rule ZarThread::kPatience: false when a callback is still inside.
  bool close(std::chrono::milliseconds atMost);
  void open();

  /// Whether the calling thread is in a callback of any gate, so that whoever closes that gate waits for it.
  static bool isInsideAny();

 private:
  void leave();
  bool othersLeft() const;

  std::mutex lock_;
  std::condition_variable left_;
  std::vector<std::thread::id> inside_;
  bool open_ = true;
};
