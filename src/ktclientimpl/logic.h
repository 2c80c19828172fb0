#pragma once

#include <functional>
#include <mutex>
#include <vector>

#include <boost/shared_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"

namespace ovra5 {

struct ClientCore;
namespace core::conference {
class RxDeridUzuviz;
class StatisticsInfoMonitor;
namespace limitter {
class IKtClientLimitter;
}
}  // namespace core::conference

/// What works between `startLogic` and `stopLogic`.
class Logic {
 public:
  explicit Logic(ClientCore& core) : core_(core) {}
  ~Logic() { stop(); }

  /// All or nothing. False when it runs already or a component doesn't start.
  bool start();
  void stop();

  // Empty while the logic is stopped.
  boost::shared_ptr<core::conference::RxDeridUzuviz> adapter() const { return running().adapter; }
  boost::shared_ptr<core::conference::StatisticsInfoMonitor> statistics() const { return running().statistics; }
  boost::shared_ptr<core::conference::limitter::IKtClientLimitter> limitter() const { return running().limitter; }

 private:
  struct Running {
    boost::shared_ptr<core::conference::RxDeridUzuviz> adapter;
    boost::shared_ptr<core::conference::StatisticsInfoMonitor> statistics;
    boost::shared_ptr<core::conference::limitter::IKtClientLimitter> limitter;
  };
  /// What has been started. It ends backwards.
  class Undo {
   public:
    Undo() = default;
    Undo(Undo&&) = default;
    Undo& operator=(Undo&&) = default;
    ~Undo() {
      for (; !steps_.empty(); steps_.pop_back()) steps_.back()();
    }
    void add(std::function<void()> step) { steps_.push_back(std::move(step)); }

   private:
    std::vector<std::function<void()>> steps_;
  };

  Running running() const {
    const std::lock_guard lock(mutex_);
    return running_;
  }

  ClientCore& core_;
  ManagerLifecycle lifecycle_{"KtClientImpl"};
  mutable std::mutex mutex_;
  Running running_;
  Undo undo_;
};

}  // namespace ovra5
