#pragma once

#include <boost/shared_ptr.hpp>

#include "src/limitter/ktclientlimitter.h"

namespace ovra5::core::conference::limitter {

class KtClientLimitterFactory {
 public:
  /// By the settings file beside the host program, if there is one, on the process-wide event loop.
  static boost::shared_ptr<IKtClientLimitter> createDefault();
};

}  // namespace ovra5::core::conference::limitter
