// What a user signs in with. It serves one attempt.
#pragma once

#include <cstdint>
#include <string>

#include "base/bytes/secret.h"

enum class ZarPortalLogInKind : std::uint32_t {
  None = 0,
  Password = 1,
  RefreshToken = 2,  ///< not a portal's way
  AccessToken = 3,
  Guest = 6,
  Saml = 7,
  AccessCard = 8,
  ExtData = 9,
};

struct ZarPortalLogInCredentials {
  ZarPortalLogInKind kind = ZarPortalLogInKind::None;
  std::string name{};      ///< of the user, or the one that a guest wants to be shown by
  ZarSecretText secret{};  ///< password, access token, a guest's room key, SAML key or extended data
  std::string resource{};  ///< the user object's own text; a portal doesn't read it
};
