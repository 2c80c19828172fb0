// What a login has learnt, whichever of the five ways it went; and the token with which the next one can be made.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "zar/portal/session.h"
#include "zar/portal/texts.h"

/// What is absent leaves the session as it was.
struct ZarPortalLoginAnswer {
  std::optional<std::string> userName{};
  std::optional<ZarSecretText> accessKey{}, authToken{};
  bool isTokenAlone = false;  ///< it serves as the whole credential, not as the endpoint's password
  std::optional<ZarPortalManagerAddress> manager{};
  std::optional<ZarPortalRelayAddress> relay{};
  std::optional<std::string> locationTag{}, externalAddress{};
  std::optional<ZarPortalGuest> guest{};
  ZarProperties capabilities{};  ///< with the endpoint behaviour
};

struct ZarPortalUserProtocolLogInResponse;
struct ZarPortalGuestProtocolLogInAsGuestResponse;
struct ZarPortalCACProtocolCacLoginResponseType;
struct ZarRestLoginReply;

// Nothing, with a line in the log, when the answer lacks what the login needs.
std::optional<ZarPortalLoginAnswer> ZarPortalLoginAnswerRead(const ZarPortalUserProtocolLogInResponse& response);
std::optional<ZarPortalLoginAnswer> ZarPortalLoginAnswerRead(
    const ZarPortalGuestProtocolLogInAsGuestResponse& response);
std::optional<ZarPortalLoginAnswer> ZarPortalLoginAnswerRead(const ZarPortalCACProtocolCacLoginResponseType& response);
ZarPortalLoginAnswer ZarPortalLoginAnswerRead(const ZarRestLoginReply& reply);
/// The key is a JSON object in Base64.
std::optional<ZarPortalLoginAnswer> ZarPortalSamlKeyRead(std::string_view key);

struct ZarPortalAccessToken {
  std::string userName{};
  bool isReusable = false;
  std::string endpointId{};
  ZarSecretText authToken{};
  std::string portal{};  ///< with its scheme

  bool operator==(const ZarPortalAccessToken&) const = default;
};

ZarSecretText ZarPortalAccessTokenWrite(const ZarPortalAccessToken& token);
std::optional<ZarPortalAccessToken> ZarPortalAccessTokenRead(std::string_view text);
