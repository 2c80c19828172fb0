#pragma once

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "src/videosubscriber/watching/occupantstate.h"
#include "src/videosubscriber/watching/watchingcontext.h"

namespace ovra5::core::conference {

/// Follows which view the application wants in the main area, until that view ends.
class OccupantWatchingManager : public boost::enable_shared_from_this<OccupantWatchingManager> {
 public:
  using View = boost::shared_ptr<VideoView>;

  explicit OccupantWatchingManager(const WatchingContext& context) : context_(context) {}

  bool start();
  void unsubscribe() { lifecycle_.unsubscribe(); }
  void stop();

  /// Null for none. What is asked for outside a meeting counts from the next one on.
  void changeOccupant(const View& view);
  rxcpp::observable<OccupantState> rxOccupantState() const { return rxOccupantState_.get_observable(); }

 private:
  void updateOccupant(const View& view);

  const WatchingContext context_;
  const rxcpp::subjects::behavior<OccupantState> rxOccupantState_{OccupantState()};
  const rxcpp::subjects::subject<View> rxRequest_;
  rxcpp::composite_subscription occupantLifetime_;  // only used on the worker
  ManagerLifecycle lifecycle_{"OccupantWatchingManager"};
};

}  // namespace ovra5::core::conference
