/*
 * Builds a limiter from a settings file and logs the values it will go by. The public factory only
 * picks the file beside the program; the Impl class reads it, logs the thresholds and the table,
 * and creates the object. The limiter is returned idle, so the caller still has to start it with a
 * receiver and a monitor.
 */
#include "src/limitter/ktclientlimitterfactory.h"

#include <boost/make_shared.hpp>

#include "src/limitter/settingsfile.h"

namespace ovra5::core::conference::limitter {

namespace {

void log(const char* side, const CpuUsageThreshold& threshold) {
  KT_LOG(logLevel::Info, "Limitter System CPU Usage %s Threshold Value : %lf", side, threshold.value);
  KT_LOG(logLevel::Info, "Limitter System CPU Usage %s Threshold Interval[trigger] : %d", side, threshold.trigger);
  KT_LOG(logLevel::Info, "Limitter System CPU Usage %s Threshold Interval[update] : %d", side, threshold.update);
}

}  // namespace

boost::shared_ptr<IKtClientLimitter> KtClientLimitterFactory::createDefault() {
  const Trace trace("KtClientLimitterFactory::createDefault() :");
  return KtClientLimitterFactoryImpl::createDefault(besideProgram("libdovan-conference-limitter.json"));
}

boost::shared_ptr<IKtClientLimitter> KtClientLimitterFactoryImpl::createDefault(
    const std::filesystem::path& settingsFile) {
  const Trace trace("KtClientLimitterFactoryImpl::createDefault() :");
  KT_LOG(logLevel::Info, "Limitter Type : %s", "LimitterType003");
  // Read before the values are logged, so the log shows what is in effect, built-in values
  // included.
  const LimitterSetting setting = readLimitterSetting(settingsFile);
  KT_LOG(logLevel::Info, "Limitter System CPU Usage Average Window Size : %u", setting.averageWindowSize);
  log("Higher", setting.higherThreshold);
  log("Lower", setting.lowerThreshold);
  // Numbers the rows from 0 as the limiter does, so its messages about moving between rows can be
  // matched with this list.
  unsigned index = 0;
  for (const auto& row : setting.limitterOptions) {
    KT_LOG(logLevel::Info,
           "Limitter Options[%u] (maxSendBitRateKbps, maxReceiveBitRateKbps, maxLocalCameraFrameRate) : (%u, %u, %u)",
           index++, row.maxSendBitRateKbps, row.maxReceiveBitRateKbps, row.maxLocalCameraFrameRate);
  }
  // Has to be owned by a shared pointer, because `start` calls weak_from_this().
  return boost::make_shared<KtClientLimitter2Jx>(setting, rxcpp::observe_on_event_loop());
}

}  // namespace ovra5::core::conference::limitter
