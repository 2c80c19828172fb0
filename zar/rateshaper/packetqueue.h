// One of a shaper's three queues: a ring that is allocated once and knows its bytes and frames.
#pragma once

#include <algorithm>
#include <vector>

#include "zar/rateshaper/rateshaper.h"

/// Whole milliseconds, and 0 for a time that runs backwards.
inline std::uint32_t ZarMillisecondsBetween(ovra5::Clock::Time earlier, ovra5::Clock::Time later) {
  const std::int64_t count = (later - earlier) / std::chrono::milliseconds(1);
  return static_cast<std::uint32_t>(std::clamp<std::int64_t>(count, 0, kZarRateShaperNever));
}

class ZarPacketQueue {
 public:
  struct Entry {
    ZarRateShaperPacket packet;
    ovra5::Clock::Time enqueued;
    bool erased = false;  ///< it keeps its place, but no longer counts as bytes
  };

  explicit ZarPacketQueue(std::size_t capacity) : ring_(capacity) {}

  std::size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  bool full() const { return size_ == ring_.size(); }
  std::uint32_t fill(std::uint32_t whole) const {
    return empty() ? 0 : static_cast<std::uint32_t>(size_ * whole / ring_.size());
  }
  std::uint64_t bytes() const { return bytes_; }
  /// Runs of packets with one timestamp.
  std::uint32_t frames() const { return frames_; }
  std::uint32_t headAge(ovra5::Clock::Time now) const {
    return empty() ? 0 : ZarMillisecondsBetween(ring_[head_].enqueued, now);
  }

  /// It is not full.
  const Entry& push(ZarRateShaperPacket packet, ovra5::Clock::Time now) {
    frames_ += empty() || at(size_ - 1).packet.timestamp != packet.timestamp;
    bytes_ += packet.length;
    return at(size_++) = {std::move(packet), now};
  }

  /// It is not empty.
  Entry pop() {
    Entry entry = std::move(at(0));
    head_ = index(1);
    --size_;
    frames_ -= empty() || at(0).packet.timestamp != entry.packet.timestamp;
    if (!entry.erased) bytes_ -= entry.packet.length;
    return entry;
  }

  /// Gives their number.
  template <class Matches>
  std::size_t erase(Matches matches) {
    std::size_t count = 0;
    for (std::size_t i = 0; i < size_; ++i) {
      Entry& entry = at(i);
      if (entry.erased || !matches(entry.packet)) continue;
      entry.erased = true;
      bytes_ -= entry.packet.length;
      ++count;
    }
    return count;
  }

 private:
  std::size_t index(std::size_t fromHead) const {
    const std::size_t position = head_ + fromHead;
    return position < ring_.size() ? position : position - ring_.size();
  }
  Entry& at(std::size_t fromHead) { return ring_[index(fromHead)]; }

  std::vector<Entry> ring_;
  std::size_t head_ = 0, size_ = 0;
  std::uint64_t bytes_ = 0;
  std::uint32_t frames_ = 0;
};
