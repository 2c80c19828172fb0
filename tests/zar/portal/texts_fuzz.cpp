// Any bytes as each of the texts that a portal, its manager or an application hands to the session.
#include <cstdlib>

#include "base/bytes/base64.h"
#include "platform/network/url.h"
#include "zar/networkservice/restlogin.h"
#include "zar/portal/loginanswer.h"
#include "zar/portal/user.xsd.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto text = ZarAsText({data, size});
  if (const auto manager = ZarPortalManagerAddressRead(text); manager && manager->address.empty()) std::abort();
  if (ZarPortalRelayAddressRead(text).port == 0) std::abort();
  ZarPortalGatewayConnectRead(text);
  ZarPortalGatewayCodeRead(text);
  ZarPortalVersionRead(text, ZarPortalLogInKind::Password);
  ZarPortalRouterInfoRead(text);
  ZarUrlParse(text);
  ZarPortalEntityConstructFrom(ZarPortalUserProtocolEntity{.thumbnailUpdateTime = std::string(text)});
  if (const auto token = ZarPortalAccessTokenRead(text)) {
    if (ZarPortalAccessTokenRead(ZarPortalAccessTokenWrite(*token)) != token) std::abort();
  }
  ZarPortalSamlKeyRead(text);
  ZarPortalSamlKeyRead(ZarBase64Encode({data, size}));
  if (const auto reply = ZarRestLoginDecode(text)) ZarPortalLoginAnswerRead(*reply);
  return 0;
}
