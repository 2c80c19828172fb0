#include "zar/deriduzuviz/meeting/tokens.h"

#include "base/bytes/base64.h"
#include "zar/deriduzuviz/meeting/log.h"
#include "zar/networkservice/jsontext.h"

namespace {

std::optional<ZarSecretBytes> decode(std::string_view token) {
  auto bytes = ZarBase64Decode(token);
  if (!bytes) return std::nullopt;
  return ZarSecretBytes(std::move(*bytes));
}

}  // namespace

std::optional<std::string> VorizUzavDecodeTenantToken(std::string_view token) {
  const auto bytes = decode(token);
  if (!bytes) return std::nullopt;
  const std::string_view fields = ZarAsText(*bytes);
  const auto first = fields.find('\0');
  const auto second = first == fields.npos ? first : fields.find('\0', first + 1);
  if (second == fields.npos) return std::nullopt;
  return std::string(fields.substr(first + 1, second - first - 1));
}

std::optional<std::string> VirezIzidiziraTenantResourceId(std::string_view token, const std::string& resourceId) {
  if (token.empty() || resourceId.empty()) {
    ZAR_LOG(VirezIzidiziraLog, Error, "Token or resourceId is empty.");
    return std::nullopt;
  }
  // The tenant's name is appended to the id. Behind an "@" or "/" it would no longer be a part of the room's name.
  if (resourceId.find_first_of("@/") != std::string::npos) {
    ZAR_LOG(VirezIzidiziraLog, Error, "resourceId is an address.");
    return std::nullopt;
  }
  const auto identity = VorizUzavDecodeTenantToken(token);
  if (!identity) return std::nullopt;
  const auto at = identity->rfind('@');
  if (at == std::string::npos) {
    ZAR_LOG(VirezIzidiziraLog, Error, "user jid missing @ in token");
    return std::nullopt;
  }
  return resourceId + '_' + identity->substr(at + 1);
}

std::optional<std::string> VorizUzavTenantUserName(std::string_view token, const std::string& host) {
  auto identity = VorizUzavDecodeTenantToken(token);
  const auto at = identity ? identity->rfind('@') : std::string::npos;
  if (at == std::string::npos) return std::nullopt;
  (*identity)[at] = '_';
  return *identity + '@' + host;
}

std::optional<ZarSecretText> VirezIzidiziraSerializeAccessToken_(const std::string& host, const std::string& userName,
                                                                 std::string_view token,
                                                                 const std::string& endpointId) {
  const auto bytes = decode(token);
  if (!bytes) {
    ZAR_LOG(VirezIzidiziraLog, Error, "Failed to decode token");
    return std::nullopt;
  }
  const ZarSecretText authToken(ZarAsText(*bytes));
  const std::string portal = host.find("://") == std::string::npos ? "https://" + host : host;
  return ZarJsonObject()
      .text("username", userName)
      .json("reusable", "true")
      .text("endpointId", endpointId)
      .text("authToken", authToken)
      .text("portal", portal)
      .finish();
}
