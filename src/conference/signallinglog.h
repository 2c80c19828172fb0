// How the log shows the steps of the signalling. Its texts are what a search in a customer's log looks for.
#pragma once

#include <string>

#include <boost/system/error_code.hpp>

#include "base/log/log.h"

namespace ovra5 {

/// "[Websocket Close] ---->" at once, and "[Websocket Close] <----" on every way out.
class SignallingTrace {
 public:
  explicit SignallingTrace(const char* step, int level = core::conference::logLevel::Info)
      : step_(step), level_(level) {
    if (step_) KT_LOG(level_, "[Websocket %s] ---->", step_);
  }
  ~SignallingTrace() {
    if (step_) KT_LOG(level_, "[Websocket %s] <----", step_);
  }
  SignallingTrace(const SignallingTrace&) = delete;
  SignallingTrace& operator=(const SignallingTrace&) = delete;

  void endAs(const char* step) { step_ = step; }
  void omitEnd() { step_ = nullptr; }

 private:
  const char* step_;  ///< null: nothing is written
  const int level_;
};

/// `"category"-"value"-"message"`, as error records carry it.
std::string describeError(const boost::system::error_code& error);
/// The same for the log, under what has failed.
void logError(const std::string& failure, const boost::system::error_code& error);

}  // namespace ovra5
