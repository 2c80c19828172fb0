// The portal's login with extended data: a request and a reply in JSON.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes/secret.h"

struct ZarRestLoginRequest {
  std::string clientType{}, endpointBehaviorMode{};  ///< left out when empty
  bool returnAuthToken = true, returnPortalVersion = true, returnServiceAddress = true;
  bool returnPairingAttribute = true, returnUserRole = true;
};

/// What the reply lacks, or has with another type, stays empty or 0.
struct ZarRestLoginReply {
  ZarSecretText pak{}, pak2{}, authToken{};
  std::string vmaddress{}, proxyaddress{}, loctag{}, endpointExternalIPAddress{}, username{}, vrProxyConfig{};
  std::int32_t minimumPINLength = 0, maximumPINLength = 0, minMediaPort = 0, maxMediaPort = 0;
  /// The members of "endpointBehavior", by their keys.
  std::map<std::string, std::string> behaviorTexts{};
  std::map<std::string, std::int32_t> behaviorNumbers{};
};

std::string ZarRestLoginEncode(const ZarRestLoginRequest& request);

/// Nothing unless the text is JSON whose "status" is "success".
std::optional<ZarRestLoginReply> ZarRestLoginDecode(std::string_view text);
