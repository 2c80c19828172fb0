/*
 * Turns the size and rates that a video sink is configured for into a show request, and holds back
 * requests for a slot that has already had one. The throttle remembers per slot what it let
 * through, and later requests are queued or compared against that. Forgetting a slot starts it
 * afresh.
 */
#include "zar/deriduzuviz/meeting/videoslots.h"

#include <limits>

#include "zar/deriduzuviz/meeting/log.h"
#include "zar/records/media/framerate.h"

namespace {

// Measured against the earlier height: 360 to 500 is alike (38 percent), 360 to 504 isn't (40). A
// missing size, or an earlier height of zero that would divide by zero, counts as different.
bool isAlike(const ZarShowRequest& earlier, const ZarShowRequest& request) {
  constexpr std::uint64_t kThresholdPercent = 40;
  if (!earlier.size || !request.size || earlier.size->height == 0) return false;
  const std::uint64_t before = earlier.size->height, now = request.size->height;
  return (std::max(before, now) - std::min(before, now)) * 100 / before < kThresholdPercent;
}

}  // namespace

ZarShowRequest DarodRoomShowRequestOf(const ZarVideoSinkConfiguration& configuration, bool isStaticCamera,
                                      bool pixelRateMode, std::uint64_t mediumSize) {
  constexpr std::uint32_t kSmallTileFrameRate = 15;
  ZarShowRequest request{.size = {{configuration.width, configuration.height}}};
  if (const std::uint32_t frameRate = ZarFrameRateOf(configuration.frameInterval);
      isStaticCamera && frameRate > kSmallTileFrameRate &&
      std::uint64_t{configuration.width} * configuration.height < mediumSize) {
    ZAR_LOG(DeridUzuvizLog, Info, "SinkConfigChanged Show frame rate %u changed to small tile %u", frameRate,
            kSmallTileFrameRate);
    request.frameRate = kSmallTileFrameRate;
    return request;
  }
  if (const std::uint32_t frameRate = ZarFrameRateOf(configuration.frameInterval); !pixelRateMode && frameRate != 0)
    request.frameRate = frameRate;
  if (isStaticCamera && !pixelRateMode) return request;

  // A rate at or above the 32-bit maximum is left out, and the rest of the request still stands.
  if (configuration.pixelRate < std::numeric_limits<std::uint32_t>::max()) {
    request.pixelRate = static_cast<std::uint32_t>(configuration.pixelRate);
  } else {
    ZAR_LOG(DeridUzuvizLog, Warning,
            "SinkConfigChanged Show pixel rate %llu not representable as unsigned int, not sending",
            static_cast<unsigned long long>(configuration.pixelRate));
  }
  return request;
}

bool DarodRoomShowThrottle::admit(std::uint32_t slot, const std::optional<ZarShowRequest>& request) {
  if (kind_ == Kind::None || (kind_ == Kind::WindowSize && !request)) return true;
  const auto [earlier, isFirst] = sent_.try_emplace(slot, request.value_or(ZarShowRequest{}));
  if (isFirst) return true;
  if (kind_ == Kind::Timed) {
    // Replaces what was waiting for the slot, so only the latest is kept.
    waiting_.insert_or_assign(slot, request);
    return false;
  }
  if (isAlike(earlier->second, *request)) return false;
  // Moves only with a request that goes out, so small steps add up: after 360, 450 is held back
  // but 540 is sent.
  earlier->second = *request;
  return true;
}

void DarodRoomShowThrottle::forget(std::uint32_t slot) {
  sent_.erase(slot);
  waiting_.erase(slot);
}
