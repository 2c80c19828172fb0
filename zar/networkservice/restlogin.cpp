#include "zar/networkservice/restlogin.h"

#include "base/json/binding.h"
#include "zar/networkservice/jsontext.h"

namespace json = ovra5::json;
using Reply = ZarRestLoginReply;

template <>
constexpr auto ovra5::json::rows<Reply> = std::tuple(
    row(&Reply::vmaddress, "vmaddress", ifFits()), row(&Reply::proxyaddress, "proxyaddress", ifFits()),
    row(&Reply::loctag, "loctag", ifFits()),
    row(&Reply::endpointExternalIPAddress, "endpointExternalIPAddress", ifFits()),
    row(&Reply::username, "username", ifFits()), row(&Reply::vrProxyConfig, "vrProxyConfig", ifFits()),
    row(&Reply::minimumPINLength, "minimumPINLength", ifFits()),
    row(&Reply::maximumPINLength, "maximumPINLength", ifFits()), row(&Reply::minMediaPort, "minMediaPort", ifFits()),
    row(&Reply::maxMediaPort, "maxMediaPort", ifFits()));

std::string ZarRestLoginEncode(const ZarRestLoginRequest& request) {
  const auto wanted = [](bool flag) { return flag ? "true" : ""; };
  const std::pair<const char*, std::string> members[] = {
      {"ClientType", request.clientType},
      {"EBM", request.endpointBehaviorMode},
      {"returnAuthToken", wanted(request.returnAuthToken)},
      {"returnPortalVersion", wanted(request.returnPortalVersion)},
      {"returnServiceAddress", wanted(request.returnServiceAddress)},
      {"returnVudRoomPermanentPairingDeviceUserAttribute", wanted(request.returnPairingAttribute)},
      {"returnUserRole", wanted(request.returnUserRole)},
  };
  ZarJsonObject login;
  for (const auto& [name, value] : members) {
    if (!value.empty()) login.text(name, value);
  }
  return ZarJsonObject().json("loginRequest", login.finish()).finish();
}

std::optional<Reply> ZarRestLoginDecode(std::string_view text) {
  const ZarJsonDocument document(text);
  if (ZarJsonText(document.root, "status") != "success") return std::nullopt;
  Reply reply;
  const auto& login = ZarJsonMember(ZarJsonMember(document.root, "data"), "loginResponse");
  if (!login.is<picojson::object>()) return reply;
  json::read(reply, login);
  reply.pak = ZarJsonText(login, "pak").value_or("");
  reply.pak2 = ZarJsonText(login, "pak2").value_or("");
  reply.authToken = ZarJsonText(login, "authToken").value_or("");
  if (const auto& behavior = ZarJsonMember(login, "endpointBehavior"); behavior.is<picojson::object>()) {
    for (const auto& [key, value] : behavior.get<picojson::object>()) {
      if (value.is<std::string>()) reply.behaviorTexts[key] = value.get<std::string>();
      if (value.is<double>()) reply.behaviorNumbers[key] = json::truncate<std::int32_t>(value.get<double>());
    }
  }
  return reply;
}
