#include <openssl/hmac.h>

#include <algorithm>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "base/bytes/hex.h"
#include "platform/system/system.h"
#include "zar/deriduzuviz/devices/camera.h"
#include "zar/deriduzuviz/endpoint/endpoint_impl.h"
#include "zar/deriduzuviz/participants/localrenderer.h"

namespace {

void changeSettings(DarodEndpoint& endpoint, const std::function<void(DarodConferenceSettings&)>& change) {
  const ZarNotifier::Lock guard(endpoint.notifier, endpoint.lock);
  const auto before = endpoint.settings;
  change(endpoint.settings);
  if (endpoint.settings == before) return;
  endpoint.notifier.post([conferences = endpoint.conferences, settings = endpoint.settings] {
    for (const auto& weak : conferences)
      if (const auto conference = weak.lock()) conference->settingsChanged(settings);
  });
}

std::optional<std::uint32_t> limitOf(std::uint32_t bitRate) {
  return bitRate == kDarodNoBitRateLimit ? std::nullopt : std::optional(bitRate);
}

void applyToView(DarodEndpoint& endpoint, const DarodOptions& options) {
  constexpr std::string_view kOrientations[] = {"up", "down", "left", "right"};
  const auto* orientation = std::ranges::find(kOrientations, options.orientation.value_or(""));
  const bool turns = orientation != std::end(kOrientations);
  const auto renderer = DarodEndpointGetDefaultRenderer_(endpoint);
  if (!renderer) {
    if (options.maxCropping)
      ZAR_LOG(DeridUzuvizLog, Warning,
              "DarodEndpointSetMaxCropping Custom Layout renderer is already set, can not set cropped");
    if (turns) ZAR_LOG(DeridUzuvizLog, Warning, "Custom Layout renderer is already set, can not set orientation");
    return;
  }
  if (options.maxCropping) ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointSetMaxCropping %u", *options.maxCropping);
  if (options.numPreferred) ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointSetNumPreferred_ %u", *options.numPreferred);
  DarodLocalRendererChangeSettings(*renderer, [&](DarodRendererSettings& settings) {
    if (options.maxCropping) settings.maxCropping = options.maxCropping;
    if (options.numPreferred) settings.numPreferred = options.numPreferred;
    if (turns) settings.orientation = static_cast<DarodOrientation>(orientation - kOrientations);
  });
}

void applyExternalData(DarodEndpoint& endpoint, const DarodOptions& options) {
  if (!options.extData || !options.extDataType) return;
  auto info = DarodEndpointGetProductInfo(endpoint);
  std::erase_if(info.product, [](const auto& pair) { return pair.name == "extData" || pair.name == "extDataType"; });
  info.product.push_back({"extDataType", std::to_string(*options.extDataType)});
  info.product.push_back({"extData", *options.extData});
  DarodEndpointSetProductInfo(endpoint, std::move(info));
}

/// The portal session reads it from the environment, which is written only when it has to be: other threads read it.
void applyRemainInConference(const DarodOptions& options) {
  constexpr char kVariable[] = "DAROD_REMAIN_IN_CONF_UPON_NETWORKINTERFACE_INTERRUPTION";
  if (!options.remainInConferenceWithoutNetwork) return;
  const char *wanted = *options.remainInConferenceWithoutNetwork ? "TRUE" : "FALSE", *present = std::getenv(kVariable);
  if (!present || std::string_view(present) != wanted) setenv(kVariable, wanted, 1);
}

/// The machine's own id is confidential, so it is only the key of a hash.
std::string idOfThisMachine() {
  constexpr unsigned char kPurpose[] = "ktlite endpoint id";
  const auto machine = ovra5::platform::machineId();
  unsigned char digest[EVP_MAX_MD_SIZE];
  if (!machine || !HMAC(EVP_sha256(), machine->data(), static_cast<int>(machine->size()), kPurpose, sizeof kPurpose - 1,
                        digest, nullptr)) {
    ZAR_LOG(DeridUzuvizLog, Error, "Failed to get endpoint id");
    return "";
  }
  return ZarHexEncode({digest, 16});
}

}  // namespace

void DarodLocalCameraApplyOptions(DarodLocalCamera& camera, const DarodOptions& options) {
  if (options.ptz) {
    DarodLocalCameraShowCameraControl(camera, *options.ptz);
    DarodLocalCameraAllowRemoteCameraControl(camera, *options.ptz);
  }
  if (options.ptz || options.forceDigitalPtz)
    DarodLocalCameraSetControlDigital(camera, options.forceDigitalPtz.value_or(false));
}

bool DarodEndpointSetAdvancedOptions(DarodEndpoint& endpoint, const std::string& json) {
  if (!DeridUzuvizSetExperimentalOptions(json)) {
    ZAR_LOG(DeridUzuvizLog, Error, "Failed to set advance options");
    return false;
  }
  const auto options = DeridUzuvizGetOptions();
  const auto selection = endpoint.read(&DarodEndpoint::selection);
  for (const auto& camera : selection.of(DarodDeviceType::LocalCamera).detected)
    DarodLocalCameraApplyOptions(*DarodDeviceAs<DarodLocalCamera>(camera), options);
  applyExternalData(endpoint, options);
  applyRemainInConference(options);
  applyToView(endpoint, options);
  constexpr int kInfo = 3, kDebug = 4;
  if (options.cameraEffectDebugLog)
    DarodCameraEffectSetLogLevel(*endpoint.effect, *options.cameraEffectDebugLog ? kDebug : kInfo);
  changeSettings(endpoint, [&](DarodConferenceSettings& settings) {
    settings.dropWhiteboardMessages = options.dropWhiteboardMessages;
    settings.lowBandwidth = options.lowBandwidth;
  });
  if (const auto& tell = endpoint.setup.owner.onOptionsChanged) tell(options);
  return true;
}

DarodTradeOffProfile DarodEndpointGetCpuTradeOffProfile(const DarodEndpoint&) {
  return DeridUzuvizGetOptions().cpuTradeOffProfile;
}

std::string DarodEndpointGetId(DarodEndpoint&) {
  if (const auto chosen = DeridUzuvizGetOptions().endpointId) return *chosen;
  return idOfThisMachine();
}

void DarodEndpointSetAudioVideoCodecPreference(DarodEndpoint& endpoint, DarodCodecPreference codecs) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointSetAudioVideoCodecPreference");
  const std::lock_guard guard(endpoint.lock);
  endpoint.codecs = std::move(codecs);
}

DarodCodecPreference DarodEndpointGetAudioVideoCodecPreference(DarodEndpoint& endpoint) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointGetAudioVideoCodecPreference");
  return DeridUzuvizGetOptions().vp9Only ? DarodCodecPreferenceVp9Only() : endpoint.read(&DarodEndpoint::codecs);
}

void DarodEndpointSetProductInfo(DarodEndpoint& endpoint, DarodProductInfo info) {
  if (info.product.empty()) ZAR_LOG(DeridUzuvizLog, Debug, "DarodEndpointSetProductInfo is called with empty list");
  const auto architecture = ovra5::platform::machineArchitecture();
  for (auto& [name, value] : info.product) {
    if ((name == "ApplicationName" || name == "ApplicationOS") && !value.ends_with(architecture))
      value += (value.ends_with(' ') ? "" : " ") + architecture;
  }
  if (std::ranges::find(info.features, "LectureMode", &ZarNameValuePair::name) == info.features.end())
    info.features.push_back({"LectureMode", "Enable"});
  {
    const std::lock_guard guard(endpoint.lock);
    endpoint.productInfo = info;
  }
  if (const auto& tell = endpoint.setup.owner.onProductInfoChanged) tell(info);
}

DarodProductInfo DarodEndpointGetProductInfo(DarodEndpoint& endpoint) {
  return endpoint.read(&DarodEndpoint::productInfo);
}

void DarodEndpointSetUserSettings(DarodEndpoint& endpoint, DarodUserSettings settings) {
  {
    const std::lock_guard guard(endpoint.lock);
    endpoint.userSettings = std::move(settings);
  }
  if (const auto& tell = endpoint.setup.owner.onUserSettingsChanged) tell();
}

DarodUserSettings DarodEndpointGetUserSettings(DarodEndpoint& endpoint) {
  return endpoint.read(&DarodEndpoint::userSettings);
}

void DarodEndpointSetMaxSendBitRate(DarodEndpoint& endpoint, std::uint32_t bitRate) {
  changeSettings(endpoint, [&](DarodConferenceSettings& settings) { settings.maxSendBitRate = limitOf(bitRate); });
}

void DarodEndpointSetMaxReceiveBitRate(DarodEndpoint& endpoint, std::uint32_t bitRate) {
  changeSettings(endpoint, [&](DarodConferenceSettings& settings) { settings.maxReceiveBitRate = limitOf(bitRate); });
}

std::uint32_t DarodEndpointGetMaxSendBitRate(DarodEndpoint& endpoint) {
  return endpoint.read(&DarodEndpoint::settings).maxSendBitRate.value_or(kDarodNoBitRateLimit);
}

std::uint32_t DarodEndpointGetMaxReceiveBitRate(DarodEndpoint& endpoint) {
  return endpoint.read(&DarodEndpoint::settings).maxReceiveBitRate.value_or(kDarodNoBitRateLimit);
}
