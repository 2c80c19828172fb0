// One slot for each of the last N sequence numbers of an RTP stream. Slots are found by the extended number, so that
// any N works across the step from 65535 to 0.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "zar/rtp/packet.h"

template <class Slot>
class ZarSequenceWindow {
 public:
  /// Beyond half of the numbers, older and newer can't be told apart.
  static constexpr std::size_t kMaxSize = 32767;

  std::size_t size() const { return slots_.size(); }
  bool started() const { return started_; }

  /// Extended numbers: they never wrap, and their low 16 bits are the number on the wire.
  std::int64_t latest() const { return latest_; }
  std::int64_t oldest() const { return latest_ - static_cast<std::int64_t>(size()) + 1; }
  std::int64_t extend(std::uint16_t sequence) const {
    return started_ ? ZarRtpSequenceExtend(sequence, latest_) : kOrigin + sequence;
  }

  /// Null outside the window.
  Slot* find(std::int64_t number) { return holds(number) ? &slots_[index(number)] : nullptr; }
  const Slot* find(std::int64_t number) const { return holds(number) ? &slots_[index(number)] : nullptr; }

  /// Moves the window on to a newer number. `leave` sees every slot before it is emptied for its next number.
  template <class Leave>
  void advance(std::int64_t number, Leave leave) {
    if (slots_.empty() || (started_ && number <= latest_)) return;
    const std::int64_t passed = started_ ? std::min(number - latest_, static_cast<std::int64_t>(size())) : 0;
    for (std::int64_t entering = number - passed + 1; entering <= number; ++entering) {
      Slot& slot = slots_[index(entering)];
      leave(slot);
      slot = Slot{};
    }
    latest_ = number;
    started_ = true;
  }

  /// Keeps the newest slots.
  void resize(std::size_t size) {
    ZarSequenceWindow resized;
    resized.slots_.resize(std::min(size, kMaxSize));
    resized.latest_ = latest_;
    resized.started_ = started_ && size > 0;
    for (std::int64_t number = resized.oldest(); resized.started_ && number <= latest_; ++number)
      if (Slot* slot = find(number)) *resized.find(number) = std::move(*slot);
    *this = std::move(resized);
  }

  void clear() {
    std::ranges::fill(slots_, Slot{});
    started_ = false;
  }

 private:
  static constexpr std::int64_t kOrigin = 1 << 16;  // keeps what lies before the first number positive

  bool holds(std::int64_t number) const { return started_ && number <= latest_ && number >= oldest(); }
  std::size_t index(std::int64_t number) const { return static_cast<std::size_t>(number) % size(); }

  std::vector<Slot> slots_;
  std::int64_t latest_ = 0;
  bool started_ = false;
};
