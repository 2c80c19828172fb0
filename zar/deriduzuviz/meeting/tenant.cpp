#include "zar/deriduzuviz/meeting/tenant.h"

#include <charconv>
#include <string_view>
#include <variant>

namespace {

using Tenant = DarodTenantCapabilities;

struct Row {
  const char* name;
  std::variant<bool Tenant::*, std::optional<std::uint32_t> Tenant::*, std::string Tenant::*> member;
};

constexpr Row kRows[] = {
    {"ScheduledRoom2", &Tenant::isScheduledRoomEnabled},
    {"Guest", &Tenant::isGuestEnabled},
    {"ModeratorURL", &Tenant::isRoomModerationEnabled},
    {"SoftMuteUserAPI", &Tenant::isClientSideRoomModerationEnabled},
    {"LoginBanner", &Tenant::isLoginBannerEnabled},
    {"WelcomeBanner", &Tenant::isWelcomeBannerEnabled},
    {"EndpointPublicChat", &Tenant::isPublicChatEnabled},
    {"EndpointPrivateChat", &Tenant::isPrivateChatEnabled},
    {"CreatePublicRoom", &Tenant::isCreatePublicRoomEnabled},
    {"TestCall", &Tenant::isTestCallEnabled},
    {"PersonalRoom", &Tenant::isPersonalRoomEnabled},
    {"RemoteCare", &Tenant::isRemoteCareEnabled},
    {"RovirIzidiruvoRadizivUrazoduzider", &Tenant::isWSGMicroserviceEnabled},
    {"RovirIzidiruvoRadizivUrazoduziderAddress", &Tenant::WSGMicroserviceAddress},
    {"MinimumPinLength", &Tenant::minimumRoomPinLength},
    {"MaximumPinLength", &Tenant::maximumRoomPinLength},
    {"LoginBannerData", &Tenant::loginBannerData},
    {"WelcomeBannerData", &Tenant::welcomeBannerData},
    {"HTMLChangePswd", &Tenant::changePasswordUrl},
    {"OpusAudio", &Tenant::isOpusAudioEnabled},
    {"SDK220", &Tenant::isSdk220Enabled},
    {"SDK240", &Tenant::isSdk240Enabled},
    {"VP9", &Tenant::isVp9Enabled},
    {"mediaAudio", &Tenant::mediaAudio},
    {"mediaVideo", &Tenant::mediaVideo},
    {"mediaData", &Tenant::mediaData},
    {"maxSendBandWidth", &Tenant::maxSendBandWidth},
    {"maxRecvBandWidth", &Tenant::maxRecvBandWidth},
};

void read(const std::string& text, bool& flag) { flag = text == "enabled"; }
void read(const std::string& text, std::string& copy) { copy = text; }
void read(const std::string& text, std::optional<std::uint32_t>& number) {
  std::uint32_t value = 0;
  if (std::from_chars(text.data(), text.data() + text.size(), value).ec == std::errc()) number = value;
}

/// "result1", "ip1" and "time1" up to 5. Every three that are there make an entry.
std::vector<DarodLoginAttemptInfo> readAttempts(const ZarProperties& properties) {
  std::vector<DarodLoginAttemptInfo> attempts;
  std::size_t found = 0;
  for (char number = '1'; number <= '5'; ++number) {
    const auto value = [&](std::string name) {
      const auto property = properties.find(name += number);
      if (property == properties.end()) return std::string();
      ++found;
      return property->second;
    };
    attempts.push_back({value("result"), value("ip"), value("time")});
  }
  attempts.resize(found / 3);
  return attempts;
}

}  // namespace

DarodTenantCapabilities DarodTenantCapabilitiesRead(const ZarProperties& properties) {
  Tenant tenant{.LoginAttemptInfo = readAttempts(properties)};
  for (const Row& row : kRows) {
    if (const auto property = properties.find(row.name); property != properties.end())
      std::visit([&](auto member) { read(property->second, tenant.*member); }, row.member);
  }
  constexpr std::string_view kBehavior = "EndpointBehavior\\.";
  for (const auto& [name, value] : properties) {
    if (name.starts_with(kBehavior)) tenant.endpointBehavior.push_back({name.substr(kBehavior.size()), value});
  }
  return tenant;
}
