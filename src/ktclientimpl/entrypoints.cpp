#include <atomic>
#include <chrono>
#include <optional>
#include <string>

#include "base/http/client.h"
#include "base/log/log.h"
#include "ktlite/ktclient.h"
#include "src/darod/rxderiduzuviz.h"
#include "src/environmentinfo/environmentinfo.h"
#include "src/ktclientimpl/processstate.h"

namespace ovra5 {
namespace {

using core::conference::ConferenceLogger;
using core::conference::RxDeridUzuviz;

// Long enough for the notice that tells the service of the last meeting's end.
constexpr std::chrono::seconds kLastTransfers{5};

std::atomic<KtPlatformType> applicationPlatform = KT_PLATFORM_DEFAULT;
std::optional<std::string> logBaseName;

}  // namespace

KtPlatformType platformType() { return applicationPlatform; }

/// Always succeeds: a client without a log, or without media, is still of use, and says itself what it can't do.
KtCODE_tag KtClient::initialize(const char* logFolder, KtLogLevel level, const char* stackLogFilter, unsigned keepCount,
                                unsigned maxLogFileSize, unsigned maxRotatedFiles, KtPlatformType platformType) try {
  applicationPlatform = platformType;
  ConferenceLogger::setThreshold(ConferenceLogger::kEngine, level);
  ConferenceLogger::setThreshold(ConferenceLogger::kStack, 9);  // the stack has a filter of its own
  ConferenceLogger::setup(logFolder ? logFolder : "", logBaseName.value_or("KtLite_").c_str(), keepCount,
                          maxLogFileSize, maxRotatedFiles);
  core::conference::EnvironmentInfo::log();

  if (!RxDeridUzuviz::initializeSdk(stackLogFilter ? stackLogFilter : ""))
    KT_LOG(logLevel::Error, "The conferencing stack did not start");
  return KT_SUCCESS;
} catch (const std::exception& failure) {
  KT_LOG(logLevel::Error, "initialize() : %s", failure.what());
  return KT_SUCCESS;
}

KtCODE_tag KtClient::finalize() try {
  http::drain(kLastTransfers);
  RxDeridUzuviz::uninitializeSdk();
  ConferenceLogger::shutdown();
  return KT_SUCCESS;
} catch (const std::exception& failure) {
  KT_LOG(logLevel::Error, "finalize() : %s", failure.what());
  return KT_SUCCESS;
}

void KtClient::logBaseFileNameChange(const char* baseName) {
  logBaseName = baseName ? std::optional<std::string>(baseName) : std::nullopt;
}

}  // namespace ovra5
