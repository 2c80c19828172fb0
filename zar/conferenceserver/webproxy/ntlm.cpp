// MD4 and DES are deprecated. Their successors would need OpenSSL's legacy provider loaded for the whole process.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "zar/conferenceserver/webproxy/ntlm.h"

#include <openssl/des.h>
#include <openssl/md4.h>
#include <openssl/md5.h>

#include <algorithm>

#include "zar/conferenceserver/webproxy/log.h"

namespace {

constexpr std::string_view kSignature = "NTLMSSP";
constexpr std::uint32_t kOem = 0x2, kExtendedSessionSecurity = 0x80000;
constexpr std::uint32_t kFlags = 0x88205;  // Unicode, request target, NTLM, always sign, extended session security
constexpr std::size_t kChallengeSize = 48, kHeaderSize = 64, kLargestMessage = kHeaderSize + 1024;
constexpr std::size_t kLongestLmPassword = 14;

std::uint32_t load32(ZarByteView bytes, std::size_t at) {
  return bytes[at] | bytes[at + 1] << 8 | bytes[at + 2] << 16 | std::uint32_t{bytes[at + 3]} << 24;
}

void store(ZarBytes& bytes, std::size_t at, std::size_t width, std::size_t value) {
  for (std::size_t i = 0; i < width; ++i) bytes[at + i] = static_cast<std::uint8_t>(value >> 8 * i);
}

void beginMessage(ZarBytes& message, std::uint32_t type, std::size_t size) {
  message.assign(size, 0);
  std::copy(kSignature.begin(), kSignature.end(), message.begin());
  store(message, 8, 4, type);
}

/// Appends an item, and writes its length, room and offset into the header.
void addItem(ZarBytes& message, std::size_t field, ZarByteView item = {}) {
  store(message, field, 2, item.size());
  store(message, field + 2, 2, item.size());
  store(message, field + 4, 4, message.size());
  message.insert(message.end(), item.begin(), item.end());
}

ZarSecretBytes widen(std::string_view text) {
  ZarSecretBytes units(2 * text.size());
  for (std::size_t i = 0; i < text.size(); ++i) units[2 * i] = static_cast<std::uint8_t>(text[i]);
  return units;
}

/// Encrypts eight bytes under each seven of the key, which is filled up with zeros. Empty when the first key is weak.
ZarSecretBytes encrypt(ZarByteView key, std::size_t parts, ZarByteView data) {
  ZarSecretBytes result(8 * parts);
  DES_cblock block, partKey;
  DES_key_schedule schedule;
  std::copy_n(data.begin(), sizeof block, block);
  for (std::size_t part = 0; part < parts; ++part) {
    std::uint64_t bits = 0;
    for (std::size_t at = 7 * part; at < 7 * part + 7; ++at) bits = bits << 8 | (at < key.size() ? key[at] : 0);
    for (int i = 0; i < 8; ++i) partKey[i] = static_cast<std::uint8_t>(bits >> (49 - 7 * i) << 1);
    DES_set_odd_parity(&partKey);
    if (part == 0 && DES_is_weak_key(&partKey)) {
      ZAR_LOG(ZarCsWebProxyLog, Error, "lowkey-2 not strong enough");
      return {};
    }
    DES_set_key_unchecked(&partKey, &schedule);
    DES_ecb_encrypt(&block, reinterpret_cast<DES_cblock*>(&result[8 * part]), &schedule, DES_ENCRYPT);
  }
  explicit_bzero(partKey, sizeof partKey);
  explicit_bzero(&schedule, sizeof schedule);
  return result;
}

ZarSecretBytes ntResponse(std::string_view password, ZarByteView challenge) {
  const auto units = widen(password);
  ZarSecretBytes key(MD4_DIGEST_LENGTH);
  MD4(units.data(), units.size(), key.data());
  return encrypt(key, 3, challenge);
}

ZarSecretBytes lmResponse(std::string_view password, ZarByteView challenge) {
  if (password.size() > kLongestLmPassword) {
    ZAR_LOG(ZarCsWebProxyLog, Error,
            "password is over 14 bytes long, not supported by NTLM v1 (server must support v1 extended to allow longer "
            "passwords)");
    return {};
  }
  ZarSecretBytes capitals(password.begin(), password.end());
  for (auto& letter : capitals)
    if (letter >= 'a' && letter <= 'z') letter -= 'a' - 'A';
  const auto key = encrypt(capitals, 2, ZarAsBytes("KGS!@#$%"));
  return key.empty() ? key : encrypt(key, 3, challenge);
}

bool isChallenge(ZarByteView message) {
  if (message.size() < kChallengeSize) {
    ZAR_LOG(ZarCsWebProxyLog, Error, "challenge buffer received size: %zu, too small", message.size());
  } else if (!ZarAsText(message).starts_with(kSignature)) {
    ZAR_LOG(ZarCsWebProxyLog, Error, "NTLM signature not found");
  } else if (load32(message, 8) != 2) {
    ZAR_LOG(ZarCsWebProxyLog, Error, "invalid msgType %u", load32(message, 8));
  } else {
    return true;
  }
  return false;
}

}  // namespace

std::optional<ZarCsWebProxyLogin> ZarCsWebProxyLoginParse(std::string_view authInfo) {
  const auto colon = authInfo.find(':');
  if (colon == authInfo.npos) return std::nullopt;
  const auto name = authInfo.substr(0, colon);
  const auto slash = name.find('\\');
  ZarCsWebProxyLogin login{.user = std::string(name), .password = std::string(authInfo.substr(colon + 1))};
  if (slash != name.npos) {
    login.domain = name.substr(0, slash);
    login.user = name.substr(slash + 1);
  }
  return login;
}

ZarBytes ZarCsWebProxyNtlmConstructNegotiate() {
  ZarBytes message;
  beginMessage(message, 1, 32);
  store(message, 12, 4, kFlags | kOem);
  addItem(message, 16);  // domain
  addItem(message, 24);  // workstation
  return message;
}

std::optional<ZarSecretBytes> ZarCsWebProxyNtlmConstructAuthenticate(
    ZarByteView challenge, const ZarCsWebProxyLogin& login, const std::array<std::uint8_t, 8>& clientChallenge) {
  if (!isChallenge(challenge) || login.password.empty()) return std::nullopt;
  const auto serverChallenge = challenge.subspan(24, 8);
  ZarSecretBytes lm, nt;
  if (load32(challenge, 20) & kExtendedSessionSecurity) {
    std::array<std::uint8_t, 16> both, digest;
    std::copy(clientChallenge.begin(), clientChallenge.end(),
              std::copy(serverChallenge.begin(), serverChallenge.end(), both.begin()));
    MD5(both.data(), both.size(), digest.data());
    lm.resize(24);
    std::copy(clientChallenge.begin(), clientChallenge.end(), lm.begin());
    nt = ntResponse(login.password, digest);
  } else {
    lm = lmResponse(login.password, serverChallenge);
    nt = ntResponse(login.password, serverChallenge);
  }
  if (lm.empty() || nt.empty()) return std::nullopt;

  const std::size_t names = 2 * (login.domain.size() + login.user.size());
  if (kHeaderSize + lm.size() + nt.size() + names > kLargestMessage) {
    ZAR_LOG(ZarCsWebProxyLog, Error, "couldn't add %zu bytes payload", names);
    return std::nullopt;
  }
  ZarSecretBytes message;
  message.reserve(kLargestMessage);
  beginMessage(message, 3, kHeaderSize);
  addItem(message, 12, lm);
  addItem(message, 20, nt);
  addItem(message, 28, widen(login.domain));
  if (!login.user.empty()) addItem(message, 36, widen(login.user));
  addItem(message, 44);  // workstation
  addItem(message, 52);  // session key
  store(message, 60, 4, kFlags);
  return message;
}
