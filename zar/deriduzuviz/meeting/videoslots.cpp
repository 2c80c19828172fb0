#include "zar/deriduzuviz/meeting/videoslots.h"

#include <limits>

#include "zar/deriduzuviz/meeting/log.h"
#include "zar/records/media/framerate.h"

ZarShowRequest DarodRoomShowRequestOf(const ZarVideoSinkConfiguration& configuration, bool isStaticCamera,
                                      bool pixelRateMode) {
  ZarShowRequest request{.size = {{configuration.width, configuration.height}}};
  if (const std::uint32_t frameRate = ZarFrameRateOf(configuration.frameInterval); !pixelRateMode && frameRate != 0)
    request.frameRate = frameRate;
  if (isStaticCamera && !pixelRateMode) return request;

  if (configuration.pixelRate < std::numeric_limits<std::uint32_t>::max()) {
    request.pixelRate = static_cast<std::uint32_t>(configuration.pixelRate);
  } else {
    ZAR_LOG(DeridUzuvizLog, Warning,
            "SinkConfigChanged Show pixel rate %llu not representable as unsigned int, not sending",
            static_cast<unsigned long long>(configuration.pixelRate));
  }
  return request;
}

bool DarodRoomShowThrottleDrops(const ZarShowRequest& earlier, const ZarShowRequest& request) {
  constexpr std::uint64_t kThresholdPercent = 40;
  if (!earlier.size || !request.size || earlier.size->height == 0) return false;
  const std::uint64_t before = earlier.size->height, now = request.size->height;
  return (std::max(before, now) - std::min(before, now)) * 100 / before < kThresholdPercent;
}
