#include "src/videosubscriber/latestvaluethrottle.h"

#include <utility>

#include "base/log/log.h"

namespace ovra5 {

LatestValueThrottle::LatestValueThrottle(std::chrono::milliseconds interval, const char* tickText,
                                         std::shared_ptr<Clock> clock, Post post)
    : m_interval(interval), m_tickText(tickText), m_clock(std::move(clock)), m_post(std::move(post)) {}

void LatestValueThrottle::push(Send send) {
  {
    const std::lock_guard lock(m_mutex);
    if (m_isRunning) {
      m_heldBack = std::move(send);
      return;
    }
    m_isRunning = true;
  }
  send();
  arm();  // only now, so that the next one can't overtake it
}

void LatestValueThrottle::arm() {
  std::uint64_t interval;
  {
    const std::lock_guard lock(m_mutex);
    interval = ++m_current;
  }
  m_clock->callAt(m_clock->now() + m_interval, [weak = weak_from_this(), interval] {
    if (const auto self = weak.lock()) {
      self->m_post([weak, interval] {
        if (const auto self = weak.lock()) self->onTick(interval);
      });
    }
  });
}

void LatestValueThrottle::onTick(std::uint64_t interval) {
  Send send;
  {
    const std::lock_guard lock(m_mutex);
    if (!m_isRunning || interval != m_current) return;
    send = std::exchange(m_heldBack, nullptr);
    m_isRunning = send != nullptr;
  }
  KT_LOG(logLevel::Info, "%s", m_tickText);
  if (!send) return;
  send();
  arm();
}

void LatestValueThrottle::flush() {
  Send heldBack;
  end(heldBack);
  if (heldBack) heldBack();
}

bool LatestValueThrottle::cancel() {
  Send heldBack;
  return end(heldBack);
}

bool LatestValueThrottle::end(Send& heldBack) {
  const std::lock_guard lock(m_mutex);
  ++m_current;
  heldBack.swap(m_heldBack);
  return std::exchange(m_isRunning, false);
}

}  // namespace ovra5
