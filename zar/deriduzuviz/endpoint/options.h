// The options of the stack. They belong to the process: what one call has stored holds for every endpoint.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "zar/deriduzuviz/devices/tradeoffprofile.h"
#include "zar/portal/settings.h"

/// When a room gives up the others' pictures to keep their sound. Times are seconds, the threshold is kbit/s.
struct DarodLowBandwidthSettings {
  bool enabled = false;
  std::uint32_t responseTime = 30, sampleTime = 5, recoveryTime = 0;
  std::uint32_t bandwidthThreshold = 200;
  std::uint32_t audioStreams = 3;

  bool operator==(const DarodLowBandwidthSettings&) const = default;
};

/// What is absent was never set.
struct DarodOptions {
  std::optional<std::string> endpointId{};
  std::optional<std::string> extData{};  ///< a credential: never logged
  std::optional<std::int64_t> extDataType{};
  bool useSignalingUriAsParticipantId = false;
  bool dropWhiteboardMessages = false;
  std::optional<bool> remainInConferenceWithoutNetwork{};
  bool enableUsageEvents = true;
  ZarPortalManagerListener managerListener{};  ///< from the next sign-in on

  std::optional<bool> enableAutoReconnect{};
  std::optional<std::uint32_t> maxReconnectAttempts{}, reconnectBackoff{};
  DarodLowBandwidthSettings lowBandwidth{};

  std::optional<bool> ptz{}, forceDigitalPtz{};
  std::optional<std::uint32_t> maxCropping{}, numPreferred{};
  std::optional<std::string> orientation{};
  bool vp9Only = false;
  DarodTradeOffProfile cpuTradeOffProfile = DarodTradeOffProfile::Medium;
  std::optional<bool> cameraEffectDebugLog{};

  std::string preferredAudioCodec = "OPUS RED";
  std::uint32_t audioPacketInterval = 40, audioPacketLossPercentage = 10, audioBitrateMultiplier = 2;
  std::uint32_t minMicrophoneVolume = 50, microphoneMaxBoostLevel = 12;
};

struct DarodOptionsReading {
  bool isJson = false;
  std::vector<std::string> stored{};      ///< the names of those that were taken
  std::vector<std::string> complaints{};  ///< a line for each that has the wrong type

  bool succeeded() const { return !stored.empty() && complaints.empty(); }
};

/// Takes the known options of a JSON object into `options`; one of the wrong type is left as it was.
DarodOptionsReading DarodOptionsRead(DarodOptions& options, std::string_view json);

/// Stores what the text has. True when it has at least one known option and none of the wrong type; the others stay
/// stored either way. Before the stack is initialised only "disableCrashHandler" is read, which has no effect later.
bool DeridUzuvizSetExperimentalOptions(const std::string& json);

DarodOptions DeridUzuvizGetOptions();

// What a new room is told. The first three write their value to the log.
std::uint32_t DarodEndpointGetAudioPacketInterval();
std::uint32_t DarodEndpointGetAudioPacketLossPercentage();
std::uint32_t DarodEndpointGetAudioBitrateMultiplier();
std::string DarodEndpointGetPreferredAudioCodec_();

/// For the package: options exist, with their defaults at first, while it is initialised. True when a crash handler is
/// wanted.
bool DarodOptionsSetInitialized(bool initialized);
