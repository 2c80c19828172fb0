// How a membership works inside. A handler changes the state under the lock and queues its calls in the outbox, which
// makes them afterwards and in order.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>

#include "base/timer/clock.h"
#include "base/zartask/notifier.h"
#include "zar/cmcp/cmcpmembership.h"

template <class Self>
class ZarMembershipBase : public ZarCmcpMembership, public std::enable_shared_from_this<Self> {
 public:
  using Listener = ZarRoomMembershipListener;

  void setListener(std::weak_ptr<Listener> listener) final {
    const std::lock_guard guard(lock_);
    listener_ = std::move(listener);
  }

  /// A callback that runs `handler` under the lock, unless the membership has gone or is dead.
  template <class Handler>
  auto locked(Handler handler) {
    return [weak = this->weak_from_this(), handler](const auto&... arguments) {
      const auto self = weak.lock();
      if (!self) return;
      ZarMembershipBase& base = *self;
      const ZarNotifier::Lock guard(base.outbox_, base.lock_);
      if (!base.isDead()) std::invoke(handler, *self, arguments...);
    };
  }

 protected:
  static constexpr std::chrono::seconds kJoinLimit{30};
  /// The room gathers its candidates, and may ask its user, before it starts the media.
  static constexpr std::chrono::seconds kStartMediaLimit{300};

  /// A timer that is set and cleared under the lock, and so can't expire after it was cleared.
  struct Alarm {
    ovra5::Clock::TaskId task{};
    std::uint64_t setting = 0;
  };

  explicit ZarMembershipBase(std::shared_ptr<ovra5::Clock> clock) : clock_(std::move(clock)) {}

  // All of these are called under the lock.

  virtual bool isDead() const = 0;

  /// Like `locked`, but only until another attempt begins.
  template <class Handler>
  auto inAttempt(Handler handler) {
    return locked([attempt = attempt_, handler](Self& self, const auto&... arguments) {
      if (static_cast<ZarMembershipBase&>(self).attempt_ == attempt) std::invoke(handler, self, arguments...);
    });
  }
  template <class Event, class... Arguments>
  void tell(Event event, Arguments... arguments) {
    outbox_.post([weak = listener_, event, ... arguments = std::move(arguments)] {
      if (const auto listener = weak.lock()) std::invoke(event, *listener, arguments...);
    });
  }

  void arm(Alarm Self::*alarm, std::chrono::nanoseconds after, void (Self::*expired)()) {
    Alarm& mine = static_cast<Self*>(this)->*alarm;
    disarm(mine);
    mine.task = clock_->callAt(clock_->now() + after, locked([alarm, expired, setting = mine.setting](Self& self) {
                                 if ((self.*alarm).setting == setting) (self.*expired)();
                               }));
  }
  void disarm(Alarm& alarm) {
    clock_->cancel(std::exchange(alarm.task, {}));
    ++alarm.setting;
  }

  const std::shared_ptr<ovra5::Clock> clock_;
  mutable std::mutex lock_;
  ZarNotifier outbox_;
  std::weak_ptr<Listener> listener_;
  std::uint64_t attempt_ = 0;  ///< the number of the current attempt to have media
};
