// Calls that are decided under a lock and made after it, in the order in which they were decided. It has no thread of
// its own: whoever flushes first makes all calls that are waiting, also those that others add meanwhile.
//
//   const ZarNotifier::Lock guard(room.notifier, room.lock);    // flushes when it has unlocked
//   room.state = State::Joined;
//   room.notifier.post([listener] { listener->joined(); });
#pragma once

#include <functional>
#include <memory>
#include <mutex>

class ZarNotifier {
  struct Calls;

 public:
  class Lock {
   public:
    Lock(ZarNotifier& notifier, std::mutex& lock) : calls_(notifier.calls_), guard_(lock) {}
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;
    ~Lock();

   private:
    const std::shared_ptr<Calls> calls_;
    std::unique_lock<std::mutex> guard_;
  };

  ZarNotifier();
  ZarNotifier(const ZarNotifier&) = delete;
  ZarNotifier& operator=(const ZarNotifier&) = delete;
  /// Drops the calls that wait, and waits for none. A call may destroy the notifier.
  ~ZarNotifier();

  /// Only queues, so any lock may be held.
  void post(std::function<void()> call);

  /// Makes the calls one by one; the caller holds no lock that they take. While a call is running, on this thread or
  /// another, it returns at once and leaves the work to that one. What a call throws is logged.
  void flush();

  /// Drops the calls that wait and takes no more. Returns when one that runs on another thread has ended.
  void close();
  void open();

 private:
  const std::shared_ptr<Calls> calls_;
};
