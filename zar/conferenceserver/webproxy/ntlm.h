// The client's two messages of NTLM version 1 (MS-NLMP), without version field and integrity code.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes/secret.h"

struct ZarCsWebProxyLogin {
  std::string domain{}, user{};
  ZarSecretText password{};
};

/// Reads "user:password" or "domain\user:password". Nothing without a colon.
std::optional<ZarCsWebProxyLogin> ZarCsWebProxyLoginParse(std::string_view authInfo);

ZarBytes ZarCsWebProxyNtlmConstructNegotiate();

/// Answers the proxy's Challenge message. `clientChallenge` is random. Texts are widened byte by byte, as Latin-1.
/// Nothing for a malformed challenge, an empty password, one above 14 bytes where the proxy offers no extended session
/// security, or names that don't fit.
std::optional<ZarSecretBytes> ZarCsWebProxyNtlmConstructAuthenticate(
    ZarByteView challenge, const ZarCsWebProxyLogin& login, const std::array<std::uint8_t, 8>& clientChallenge);
