#pragma once

#include <chrono>

namespace ovra5::core::conference {

/// Paces the requests for the meeting's publish list while pictures and announcements of the shares disagree. Whoever
/// drives it calls `tick` every `kInterval` from `begin` until it says Stop or Agreed.
class PublishListRequests {
 public:
  enum class Action { Wait, Send, Agreed, Stop };

  static constexpr std::chrono::milliseconds kInterval{100};
  static constexpr int kTicksBetweenRequests = 15, kMaxRequests = 10;

  void begin() {
    ticksLeft_ = 1;
    requestsLeft_ = kMaxRequests;
  }
  /// `isConsistent()` is asked while there are requests left.
  template <class Check>
  Action tick(Check isConsistent) {
    if (requestsLeft_ == 0) return Action::Stop;
    --ticksLeft_;
    if (isConsistent()) return Action::Agreed;
    if (ticksLeft_ > 0) return Action::Wait;
    ticksLeft_ = kTicksBetweenRequests;
    --requestsLeft_;
    return Action::Send;
  }
  int ticksLeft() const { return ticksLeft_; }
  int requestsLeft() const { return requestsLeft_; }

 private:
  int ticksLeft_ = 0, requestsLeft_ = 0;
};

}  // namespace ovra5::core::conference
