#pragma once

#include <chrono>

namespace ovra5::core::conference {

/// Paces the questions for the meeting's publish list while pictures and announcements of the shares disagree. Whoever
/// drives it calls `tick` every `kInterval` from `begin` until it says Stop or Agreed.
class PublishListRequests {
 public:
  enum class Action { Wait, Send, Agreed, Stop };

  static constexpr std::chrono::milliseconds kInterval{100};
  static constexpr int kTicksBetweenRequests = 15, kMaxRequests = 10;

  void begin() {
    m_ticksLeft = 1;
    m_requestsLeft = kMaxRequests;
  }
  /// `isConsistent()` is asked while there are questions left.
  template <class Check>
  Action tick(Check isConsistent) {
    if (m_requestsLeft == 0) return Action::Stop;
    --m_ticksLeft;
    if (isConsistent()) return Action::Agreed;
    if (m_ticksLeft > 0) return Action::Wait;
    m_ticksLeft = kTicksBetweenRequests;
    --m_requestsLeft;
    return Action::Send;
  }
  int ticksLeft() const { return m_ticksLeft; }
  int requestsLeft() const { return m_requestsLeft; }

 private:
  int m_ticksLeft = 0, m_requestsLeft = 0;
};

}  // namespace ovra5::core::conference
