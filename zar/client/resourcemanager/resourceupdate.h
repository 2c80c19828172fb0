// What the solver finds, and what follows for encoders and renderers when that takes the place of what they have.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/records/media/constraints.h"

struct ZarVideoSourceConfiguration {
  std::string sourceId{};
  ZarVideoCapability format = kZarVideoNoCapability;
  ZarVideoOperatingMode operatingMode{};
  std::uint32_t encodingThreads = 1;
  std::uint32_t bitrate{};
  std::uint32_t paceBitrate{};  ///< the least that PACE asked for
  std::weak_ptr<void> userData{};

  bool active() const { return format != kZarVideoNoCapability; }
};
using ZarVideoSourceConfigurations = std::vector<ZarVideoSourceConfiguration>;

struct ZarAudioSourceConfiguration {
  ZarAudioSourceCapability format{};
  std::uint32_t sourceValue{};
};

struct ZarResourceUpdate {
  ZarVideoSourceConfigurations videoSourceConfigurations{};
  std::vector<ZarAudioSourceConfiguration> audioSourceConfigurations{};
  std::vector<ZarVideoSinkConfiguration> videoSinkConfigurations{};
  std::optional<std::uint32_t> videoSinkCount{};
};

/// What the owner of one source is to be told.
struct ZarEncoderChange {
  std::string sourceId{};
  std::weak_ptr<void> userData{};
  ZarEncoderConfiguration configuration{};
};
using ZarEncoderChanges = std::vector<ZarEncoderChange>;

/// All that an encoder needs to begin with.
ZarEncoderChange ZarVideoSourceConfigurationAnnounce(const ZarVideoSourceConfiguration& source);

// Each of these merges `solved` into `stored`, source by source. A source that was not solved for is dropped.

/// Active sources for which `applies` holds take their new configuration. New sources always do.
ZarEncoderChanges ZarResourceManagerUpdateSourceConfiguration(
    ZarVideoSourceConfigurations& stored, const ZarVideoSourceConfigurations& solved,
    const std::function<bool(const std::string& sourceId)>& applies);
/// Sources that have room again come back, and those that have none any more are dropped.
ZarEncoderChanges ZarResourceManagerUpdateSourceActivity(ZarVideoSourceConfigurations& stored,
                                                         const ZarVideoSourceConfigurations& solved);
/// Sources without room are told so. The others stay as they are.
ZarEncoderChanges ZarResourceManagerNotifySourceFail(ZarVideoSourceConfigurations& stored,
                                                     const ZarVideoSourceConfigurations& solved);

/// Gives the configurations that are new or have changed.
std::vector<ZarVideoSinkConfiguration> ZarResourceManagerApplySinkConfigurations(
    std::vector<ZarVideoSinkConfiguration>& stored, std::vector<ZarVideoSinkConfiguration> solved);
