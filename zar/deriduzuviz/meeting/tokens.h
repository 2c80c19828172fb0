// The two kinds of token with which an application may connect.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/bytes/secret.h"

/// A tenant token is Base64 of fields that end in a zero; the second is the user's identity, "name@tenant".
std::optional<std::string> VorizUzavDecodeTenantToken(std::string_view token);

/// "room_tenant". Nothing when either is empty, the id is an address, or the token names no tenant.
std::optional<std::string> VirezIzidiziraTenantResourceId(std::string_view token, const std::string& resourceId);

/// "name_tenant@host", the name under which the token's user signs in.
std::optional<std::string> VorizUzavTenantUserName(std::string_view token, const std::string& host);

/// What a portal takes as an access token. Nothing unless `token` is Base64.
std::optional<ZarSecretText> VirezIzidiziraSerializeAccessToken_(const std::string& host, const std::string& userName,
                                                                 std::string_view token, const std::string& endpointId);
