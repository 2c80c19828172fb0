#include "zar/portal/loginanswer.h"

#include "base/bytes/base64.h"
#include "base/json/binding.h"
#include "zar/networkservice/jsontext.h"
#include "zar/networkservice/restlogin.h"
#include "zar/portal/cac.xsd.h"
#include "zar/portal/guest.xsd.h"
#include "zar/portal/log.h"
#include "zar/portal/user.xsd.h"

namespace {

using Answer = ZarPortalLoginAnswer;

/// Shows `visit` every member of an endpoint behaviour, of the user's or the guest's service, with its key.
void forEachBehavior(const auto& behavior, auto visit) {
#define ROW(member) visit(#member, behavior.member)
  ROW(windowSizeHeight), ROW(windowSizeWidth), ROW(windowPositionTop), ROW(windowPositionBottom);
  ROW(windowPositionLeft), ROW(windowPositionRight), ROW(welcomePage), ROW(beautyScreen), ROW(loginModule);
  ROW(publicChat), ROW(leftPanel), ROW(inCallSearch), ROW(inviteParticipants), ROW(contentSharing);
  ROW(shareDialogOnJoin), ROW(displayLabels), ROW(remoteContentAccess), ROW(cameraMuteControl), ROW(muteCameraOnEntry);
  ROW(audioMuteControl), ROW(muteAudioOnEntry), ROW(deviceSettings), ROW(pinnedParticipant), ROW(recordConference);
  ROW(recordingRole), ROW(exitOnUserHangup), ROW(logoutOnUserHangup), ROW(automaticallyUpdate), ROW(lockUserName);
  ROW(enableAutoAnswer), ROW(participantNotification), ROW(fullScreenVideo), ROW(preIframeUrl), ROW(preIframeSize);
  ROW(topIframeUrl), ROW(topIframeSize), ROW(leftIframeUrl), ROW(leftIframeSize), ROW(rightIframeUrl);
  ROW(rightIframeSize), ROW(bottomIframeUrl), ROW(bottomIframeSize), ROW(postIframeUrl), ROW(postIframeSize);
#undef ROW
}

std::optional<std::string> textOf(const std::optional<std::string>& text) { return text; }
std::optional<std::string> textOf(std::optional<std::int32_t> number) {
  return number ? std::optional(std::to_string(*number)) : std::nullopt;
}

void addBehavior(Answer& answer, std::string key, const std::optional<std::string>& value) {
  key.front() -= 'a' - 'A';
  if (value) answer.capabilities["EndpointBehavior\\." + key] = *value;
}

/// Only up to the first that is missing.
void takeLimits(Answer& answer, const auto& response) {
  const auto take = [&](const char* name, const auto& value, const char* title) {
    if (value) answer.capabilities[name] = *textOf(value);
    if (!value) ZAR_PORTAL_LOG(Warning, "Unable to parse %s from loginResponse", title);
    return value.has_value();
  };
  if constexpr (requires { response.maximumPINLength; }) {
    if (!take("MaximumPinLength", response.maximumPINLength, "MaximumPINLength")) return;
    if (!take("MinimumPinLength", response.minimumPINLength, "MinimumPINLength")) return;
  }
  if (!take("MinMediaPort", response.minMediaPort, "Min Media Port")) return;
  if (!take("MaxMediaPort", response.maxMediaPort, "Max Media Port")) return;
  take("DuzevArazovProxyConfig", response.vrProxyConfig, "VrProxyConfig");
}

/// What the three services' answers have in common.
std::optional<Answer> readCommon(const auto& response) {
  Answer answer{.locationTag = response.loctag, .externalAddress = response.endpointExternalIPAddress};
  if (response.pak2) answer.accessKey.emplace(*response.pak2);
  if (response.vmaddress && !(answer.manager = ZarPortalManagerAddressRead(*response.vmaddress))) return std::nullopt;
  if (response.proxyaddress) answer.relay = ZarPortalRelayAddressRead(*response.proxyaddress);
  takeLimits(answer, response);
  if constexpr (requires { response.endpointBehavior; }) {
    if (const auto& behavior = response.endpointBehavior) {
      forEachBehavior(*behavior, [&](const char* key, const auto& value) { addBehavior(answer, key, textOf(value)); });
    }
  }
  return answer;
}

std::optional<std::string> unlessEmpty(const std::string& text) {
  return text.empty() ? std::nullopt : std::optional(text);
}

/// A string that must be there.
bool require(const picojson::value& object, const char* key, std::string& to, const char* title, const char* whole) {
  auto text = ZarJsonText(object, key);
  if (text) to = std::move(*text);
  if (!text) ZAR_PORTAL_LOG(Error, "%s not a part of the %s.Login will fail.", title, whole);
  return text.has_value();
}

}  // namespace

std::optional<Answer> ZarPortalLoginAnswerRead(const ZarPortalUserProtocolLogInResponse& response) {
  auto answer = readCommon(response);
  if (answer && response.authToken) {
    answer->authToken.emplace(*response.authToken);
    answer->isTokenAlone = true;
  }
  return answer;
}

std::optional<Answer> ZarPortalLoginAnswerRead(const ZarPortalGuestProtocolLogInAsGuestResponse& response) {
  auto answer = readCommon(response);
  if (!answer) return std::nullopt;
  answer->userName = response.un;
  answer->guest = {response.guestID, response.roomName.value_or(""), response.roomDisplayName.value_or(""),
                   response.isLocked, response.hasPin};
  return answer;
}

std::optional<Answer> ZarPortalLoginAnswerRead(const ZarPortalCACProtocolCacLoginResponseType& response) {
  const std::size_t tokenLength = response.authToken ? response.authToken->size() : 0;
  if (tokenLength == 0 || response.realUsername.empty()) {
    ZAR_PORTAL_LOG(Error,
                   "Login failed as str length of the authentication token or the userName we recieved is <=0. "
                   "AuthToken lenth = %zu username length = %zu",
                   tokenLength, response.realUsername.size());
    return std::nullopt;
  }
  ZAR_PORTAL_LOG(Info, "Portal Version from LoginResponse is %s", response.portalVersion.c_str());
  auto answer = readCommon(response.LogInResponse);
  if (!answer) return std::nullopt;
  answer->userName = response.realUsername;
  answer->authToken.emplace(*response.authToken);
  return answer;
}

Answer ZarPortalLoginAnswerRead(const ZarRestLoginReply& reply) {
  Answer answer{.userName = unlessEmpty(reply.username),
                .accessKey = reply.pak2,
                .authToken = reply.authToken,
                .isTokenAlone = true,
                .manager = ZarPortalManagerAddressRead(reply.vmaddress)};
  if (!answer.manager) return answer;
  answer.locationTag = unlessEmpty(reply.loctag);
  answer.externalAddress = unlessEmpty(reply.endpointExternalIPAddress);
  if (!reply.proxyaddress.empty()) answer.relay = ZarPortalRelayAddressRead(reply.proxyaddress);

  const std::pair<const char*, std::int32_t> limits[] = {{"MaximumPinLength", reply.maximumPINLength},
                                                         {"MinimumPinLength", reply.minimumPINLength},
                                                         {"MinMediaPort", reply.minMediaPort},
                                                         {"MaxMediaPort", reply.maxMediaPort}};
  for (const auto& [name, number] : limits) {
    if (number != 0) answer.capabilities[name] = std::to_string(number);
  }
  if (!reply.vrProxyConfig.empty()) answer.capabilities["DuzevArazovProxyConfig"] = reply.vrProxyConfig;

  const auto take = [&]<class Member>(const char* key, const Member&) {
    if constexpr (std::is_same_v<Member, std::optional<std::string>>) {
      if (reply.behaviorTexts.contains(key)) addBehavior(answer, key, unlessEmpty(reply.behaviorTexts.at(key)));
    } else {
      addBehavior(answer, key, textOf(reply.behaviorNumbers.contains(key) ? reply.behaviorNumbers.at(key) : 0));
    }
  };
  forEachBehavior(ZarPortalUserProtocolEndpointBehavior{}, take);
  for (const char* key : {"label", "endpointBehaviorKey"}) take(key, std::optional<std::string>());
  return answer;
}

std::optional<Answer> ZarPortalSamlKeyRead(std::string_view key) {
  const ZarSecretBytes decoded = ZarBase64Decode(key).value_or(ZarBytes());
  const ZarJsonDocument document(ZarAsText(decoded));
  const auto& root = document.root;
  Answer answer{.locationTag = ZarJsonText(root, "loctag")};
  std::string manager;
  if (!require(root, "username", answer.userName.emplace(), "Username", "key") ||
      !require(root, "vmAddr", manager, "VmAddr", "key") ||
      !require(root, "accessKey", answer.accessKey.emplace(), "Key", "key")) {
    return std::nullopt;
  }
  answer.manager = ZarPortalManagerAddressRead(manager);
  if (answer.manager) answer.manager->relayUsesTls = ZarJsonText(root, "tlsProxy") == "true";
  if (const auto relay = ZarJsonText(root, "proxyAddr")) answer.relay = ZarPortalRelayAddressRead(*relay);
  if (const auto version = ZarJsonText(root, "portalVersion"))
    ZAR_PORTAL_LOG(Info, "portalVersion is %s", version->c_str());

  constexpr std::pair<const char*, const char*> kLimits[] = {{"minPinLen", "MinimumPinLength"},
                                                             {"maxPinLen", "MaximumPinLength"},
                                                             {"minMediaPort", "MinMediaPort"},
                                                             {"maxMediaPort", "MaxMediaPort"}};
  for (const auto& [member, name] : kLimits) {
    const auto& value = ZarJsonMember(root, member);
    if (value.is<picojson::null>()) continue;
    answer.capabilities[name] =
        std::to_string(value.is<double>() ? ovra5::json::truncate<std::int64_t>(value.get<double>()) : 0);
  }
  if (const auto relay = ZarJsonText(root, "vrProxyConfig")) {
    answer.capabilities["DuzevArazovProxyConfig"] = *relay == "AUTO" ? "AUTO" : "ALWAYS";
  }
  return answer;
}

ZarSecretText ZarPortalAccessTokenWrite(const ZarPortalAccessToken& token) {
  return ZarJsonObject()
      .text("username", token.userName)
      .json("reusable", token.isReusable ? "true" : "false")
      .text("endpointId", token.endpointId)
      .text("authToken", token.authToken)
      .text("portal", token.portal)
      .finish();
}

std::optional<ZarPortalAccessToken> ZarPortalAccessTokenRead(std::string_view text) {
  const ZarJsonDocument document(text);
  const auto& root = document.root;
  if (!root.is<picojson::object>()) {
    ZAR_PORTAL_LOG(Error, "Incorrect access token format.Login will fail.");
    return std::nullopt;
  }
  ZarPortalAccessToken token{.isReusable = ZarJsonMember(root, "reusable") == picojson::value(true)};
  if (!require(root, "username", token.userName, "Username", "accesstoken") ||
      !require(root, "endpointId", token.endpointId, "EndpointId", "accesstoken") ||
      !require(root, "authToken", token.authToken, "AuthToken", "accesstoken") ||
      !require(root, "portal", token.portal, "portal", "accesstoken")) {
    return std::nullopt;
  }
  return token;
}
