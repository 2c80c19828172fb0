#pragma once

#include <filesystem>

#include <boost/shared_ptr.hpp>

#include "src/limitter/ktclientlimitter.h"

namespace ovra5::core::conference::limitter {

class KtClientLimitterFactory {
 public:
  /// By the settings file beside the host program, if there is one.
  static boost::shared_ptr<IKtClientLimitter> createDefault();
};

class KtClientLimitterFactoryImpl {
 public:
  /// A limiter on the process-wide event loop. The values that it goes by are written to the log.
  static boost::shared_ptr<IKtClientLimitter> createDefault(const std::filesystem::path& settingsFile);
};

}  // namespace ovra5::core::conference::limitter
