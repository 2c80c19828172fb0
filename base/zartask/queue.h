// A bounded queue between threads that can be stopped. Whoever hands an item over keeps the queue for as long as the
// call takes: its reader may be done with the item, and with the queue, before that.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <deque>
#include <mutex>
#include <optional>
#include <utility>

template <class Item>
class ZarQueue {
 public:
  explicit ZarQueue(std::size_t capacity) : capacity_(capacity) {}

  /// Waits for room. False once the queue is stopped.
  bool push(Item item) {
    std::unique_lock guard(lock_);
    room_.wait(guard, [this] { return stopped_ || items_.size() < capacity_; });
    return append(std::move(item), guard);
  }

  /// False when the queue is full or stopped.
  bool tryPush(Item item) {
    std::unique_lock guard(lock_);
    return items_.size() < capacity_ && append(std::move(item), guard);
  }

  /// Waits for an item. Nothing once the queue is stopped and what was in it has been taken.
  std::optional<Item> pop() {
    std::unique_lock guard(lock_);
    filled_.wait(guard, [this] { return stopped_ || !items_.empty(); });
    if (items_.empty()) return std::nullopt;
    std::optional<Item> item(std::move(items_.front()));
    items_.pop_front();
    room_.notify_one();
    return item;
  }

  std::size_t size() {
    const std::lock_guard guard(lock_);
    return items_.size();
  }

  void stop() {
    const std::lock_guard guard(lock_);
    stopped_ = true;
    room_.notify_all();
    filled_.notify_all();
  }

 private:
  /// Wakes the reader after unlocking, or it would only wake to wait for the lock.
  bool append(Item&& item, std::unique_lock<std::mutex>& guard) {
    if (stopped_) return false;
    items_.push_back(std::move(item));
    guard.unlock();
    filled_.notify_one();
    return true;
  }

  const std::size_t capacity_;
  std::mutex lock_;
  std::condition_variable room_, filled_;
  std::deque<Item> items_;
  bool stopped_ = false;
};
