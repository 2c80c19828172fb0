#include "src/conference/signallinglog.h"

namespace ovra5 {

std::string describeError(const boost::system::error_code& error) {
  return '"' + std::string(error.category().name()) + "\"-\"" + std::to_string(error.value()) + "\"-\"" +
         error.message() + '"';
}

void logError(const std::string& failure, const boost::system::error_code& error) {
  KT_LOG(logLevel::Error, "%s", failure.c_str());
  KT_LOG(logLevel::Error, "Error Category : %s", error.category().name());
  KT_LOG(logLevel::Error, "Error Code : %d", error.value());
  KT_LOG(logLevel::Error, "Error Reason : %s", error.message().c_str());
}

}  // namespace ovra5
