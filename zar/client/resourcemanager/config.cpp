/*
 * Checks a whole configuration by checking each of its parts with an overload for that part's
 * type, and accepts it only if all pass.
 */
#include "zar/client/resourcemanager/config.h"

namespace {

bool isValid(const ZarResourceManagerEncodeParams& params) {
  // The upper bounds also keep the height loop of the capability table from wrapping around 32
  // bits.
  const bool heights = params.minHeight > 0 && params.heightStep > 0 && params.minHeight <= params.maxHeight &&
                       params.maxHeight <= 16384 && params.heightStep <= 16384;
  const bool frameRates = params.minFrameRate > 0 && params.minFrameRate <= params.maxFrameRate &&
                          params.maxFrameRate <= 1000 && params.firstDivider > 0;
  // The step is used in whole hundredths of a frame per second. 1/100 gives 1 and passes, but
  // 1/101 would round to 0, and the expansion of a range would never end.
  const bool step = params.frameRateStepDenominator > 0 &&
                    params.frameRateStepNumerator * std::uint64_t{100} >= params.frameRateStepDenominator;
  return heights && frameRates && step && params.pixelsPerBit > 0 && params.sinkPixelRate > 0 &&
         params.aspectWidth > 0 && params.aspectHeight > 0;
}

bool isValid(const ZarResourceManagerUtilizationParams& params) {
  return params.cpuPeriod.count() > 0 && params.cpuSamples > 0 && params.cpuSamples <= 100 &&
         params.cpuMultiplierDenominator > 0;
}

bool isValid(const ZarResourceManagerRateParams& params) {
  return params.startingPeriod.count() > 0 && params.steadyPeriod.count() > 0 && params.rateFactorDenominator > 0;
}

}  // namespace

bool ZarResourceManagerConfigIsValid(const ZarResourceManagerConfig& config) {
  return isValid(config.encodeParams) && isValid(config.utilizationParams) && isValid(config.sendRateParams) &&
         isValid(config.recvRateParams);
}
