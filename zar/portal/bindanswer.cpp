#include "zar/portal/bindanswer.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/sha.h>

#include <array>
#include <stdexcept>

#include "base/bytes/bigendian.h"
#include "base/bytes/hex.h"

std::string ZarPortalSessionMakeChallengeResponse(std::string_view challenge, std::string_view accessKey) {
  std::string answer;
  for (std::uint32_t counter = 0; answer.size() < 2 * challenge.size(); ++counter) {
    ZarBytes input;
    ZarByteWriter(input).append(ZarAsBytes(challenge)).u32(counter);
    std::array<std::uint8_t, SHA256_DIGEST_LENGTH> block;
    if (!HMAC(EVP_sha256(), accessKey.data(), static_cast<int>(accessKey.size()), input.data(), input.size(),
              block.data(), nullptr)) {
      throw std::runtime_error("HMAC-SHA-256 is not available");
    }
    answer += ZarHexEncode(block);
  }
  answer.resize(2 * challenge.size());
  return answer;
}
