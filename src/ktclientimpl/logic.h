// The components that work between `startLogic` and `stopLogic`, and the order in which they start and stop.
#pragma once

#include <memory>
#include <mutex>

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

class Logic {
 public:
  explicit Logic(ClientCore& core) : core_(core) {}
  ~Logic() { stop(); }

  /// All or nothing. False when it runs already, a component doesn't start, or a stop has overtaken it.
  bool start();
  /// Also waits for a stop that another thread has begun, unless it is called from a handler.
  void stop();

  // Empty while the logic is stopped.
  boost::shared_ptr<core::conference::RxDeridUzuviz> adapter() const;
  boost::shared_ptr<core::conference::StatisticsInfoMonitor> statistics() const;
  boost::shared_ptr<core::conference::limitter::IKtClientLimitter> limitter() const;

 private:
  struct Components;  // those that are made anew for each run

  bool startComponents(const ManagerLifecycle::Run& run, Components& made);
  void stopComponents(const Components& made);
  /// Makes these the running components. False when a stop has passed meanwhile, which didn't wait for them.
  bool publish(const std::shared_ptr<const Components>& made);

  ClientCore& core_;
  ManagerLifecycle lifecycle_{"Logic"};
  mutable std::mutex mutex_;
  std::weak_ptr<const Components> starting_;
  std::shared_ptr<const Components> running_;
};

}  // namespace ovra5
