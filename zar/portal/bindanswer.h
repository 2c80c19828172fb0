// How an endpoint proves to the endpoint manager that it is the one that has signed in. The manager must reckon the
// same way: for one that has another, this is the only function to change.
#pragma once

#include <string>
#include <string_view>

/// HMAC-SHA-256 with the access key over the challenge and a block counter (32 bits, big-endian, from 0), cut to the
/// challenge's length, in lower-case hexadecimal.
std::string ZarPortalSessionMakeChallengeResponse(std::string_view challenge, std::string_view accessKey);
