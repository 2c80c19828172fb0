// What a portal says of its tenant at the sign-in.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "zar/records/media/source.h"
#include "zar/records/properties.h"

struct DarodLoginAttemptInfo {
  std::string result{}, sourceIp{}, timestamp{};

  bool operator==(const DarodLoginAttemptInfo&) const = default;
};

struct DarodTenantCapabilities {
  bool isScheduledRoomEnabled = false, isGuestEnabled = false;
  bool isRoomModerationEnabled = false, isClientSideRoomModerationEnabled = false;
  bool isLoginBannerEnabled = false, isWelcomeBannerEnabled = false;
  bool isPublicChatEnabled = false, isPrivateChatEnabled = false;
  bool isCreatePublicRoomEnabled = false, isTestCallEnabled = false, isPersonalRoomEnabled = false;
  bool isRemoteCareEnabled = false, isWSGMicroserviceEnabled = false;
  std::optional<std::uint32_t> minimumRoomPinLength{}, maximumRoomPinLength{};
  std::string loginBannerData{}, welcomeBannerData{}, changePasswordUrl{}, WSGMicroserviceAddress{};
  std::vector<DarodLoginAttemptInfo> LoginAttemptInfo{};
  ZarNameValuePairs endpointBehavior{};

  // What shapes the media. A switch that the portal doesn't name keeps its value here.
  bool isOpusAudioEnabled = true, isSdk220Enabled = true;
  bool isSdk240Enabled = false;  ///< its routers take a pixel rate in place of a frame rate
  bool isVp9Enabled = false;
  std::optional<std::uint32_t> mediaAudio{}, mediaVideo{}, mediaData{};  ///< DSCP values
  std::optional<std::uint32_t> maxSendBandWidth{}, maxRecvBandWidth{};
};

DarodTenantCapabilities DarodTenantCapabilitiesRead(const ZarProperties& properties);
