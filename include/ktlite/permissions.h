// The permissions of the running session, with a signal for each area.
#pragma once

#include <bitset>
#include <cstddef>
#include <functional>
#include <mutex>

#include <boost/signals2/signal.hpp>

namespace ovra5 {

/// A word of flags that tells when it changes. Safe to read while the engine writes.
template <std::size_t N>
class ObservableBitArray {
 public:
  using Slot = std::function<void(const ObservableBitArray&)>;

  std::bitset<N> get() const {
    const std::lock_guard lock(mutex_);
    return bits_;
  }
  bool operator[](std::size_t index) const { return get()[index]; }

  /// Stores the bits; the slots hear of it when they differ.
  ObservableBitArray& operator=(const std::bitset<N>& bits) {
    {
      const std::lock_guard lock(mutex_);
      if (bits_ == bits) return *this;
      bits_ = bits;
    }
    changed_(*this);
    return *this;
  }

  /// The slot runs on the thread that changes the bits.
  boost::signals2::connection connect(const Slot& slot) { return changed_.connect(slot); }

 private:
  mutable std::mutex mutex_;
  std::bitset<N> bits_;
  boost::signals2::signal<void(const ObservableBitArray&)> changed_;
};

/// One word for each area; a set bit allows. All are clear until a session has begun.
struct PermissionProperties {
  ObservableBitArray<32> conferenceOperation, quickEnquete, sharing, cameraDevice, microphoneDevice, speakerDevice,
      roomSetting, whiteboard, feature;
};

}  // namespace ovra5
