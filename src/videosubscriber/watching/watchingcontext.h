#pragma once

#include <memory>
#include <string>

#include <boost/shared_ptr.hpp>

#include "base/rxcpp/rx.hpp"
#include "base/timer/clock.h"
#include "src/darod/irxderiduzuviz.h"
#include "src/videosubscriber/imageprocessing/iimageprocessingmanager.h"

namespace ovra5::core::conference {

/// What the watchers of one video subscriber have in common.
struct WatchingContext {
  /// Always the same worker: what happens is handled in the order in which it happened, by one watcher after another.
  /// Of the application's code only its layout policies run there.
  rxcpp::observe_on_one_worker coordination;
  std::shared_ptr<Clock> clock;
  rxcpp::subjects::behavior<bool> isInConference{false};
  rxcpp::subjects::behavior<std::string> selfDisplayName{std::string()};

  rxcpp::observable<bool> rxIsInConference() const { return isInConference.get_observable().distinct_until_changed(); }
};

/// Where the pictures of a run come from.
struct VideoSources {
  boost::shared_ptr<IRxDeridUzuviz> adapter;
  boost::shared_ptr<videoSubscriber::imageProcessing::IImageProcessingManager> imageProcessingManager;

  explicit operator bool() const { return adapter && imageProcessingManager; }
  static constexpr const char* kMissing = "rxDeridUzuviz and/or imageProcessingManager is nullptr";
};

}  // namespace ovra5::core::conference
