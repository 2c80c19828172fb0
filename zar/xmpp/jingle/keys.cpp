#include "zar/xmpp/jingle/keys.h"

#include <bit>
#include <limits>
#include <string>

#include "base/bytes/base64.h"
#include "base/zarlog/log.h"
#include "zar/xmpp/words.h"

using xmpp::decimal, xmpp::takeWord;

namespace {

constinit ZarLogCategory category{"ZarJingle", "Jingle"};

constexpr std::size_t kLongestParameters = 1023;
constexpr std::size_t kSaltBytes = 14;
constexpr std::uint32_t kHashBits = 160;
constexpr std::uint32_t kLargestDerivationRate = 24, kSmallestReplayWindow = 64;

struct Suite {
  std::string_view name;
  std::uint32_t keyBits, tagBits;

  ZarComponentEncryption cipher() const { return {"AES", "CM", keyBits}; }
  ZarComponentAuthentication authentication() const { return {"SHA-1", "HMAC", kHashBits, tagBits}; }
};

constexpr Suite kSuites[] = {{"AES_CM_128_HMAC_SHA1_80", 128, 80}, {"AES_CM_128_HMAC_SHA1_32", 128, 32},
                             {"AES_192_CM_HMAC_SHA1_80", 192, 80}, {"AES_192_CM_HMAC_SHA1_32", 192, 32},
                             {"AES_256_CM_HMAC_SHA1_80", 256, 80}, {"AES_256_CM_HMAC_SHA1_32", 256, 32}};

const Suite* suiteOf(const ZarComponent& component) {
  const auto cipher = component.encryption.value_or(ZarComponentEncryption{});
  auto authentication = component.authentication.value_or(ZarComponentAuthentication{});
  authentication.keyLength = kHashBits;  // no suite names it
  for (const Suite& suite : kSuites)
    if (suite.cipher() == cipher && suite.authentication() == authentication) return &suite;
  ZAR_LOG(category, Error, "Unsupported crypto suite: %s/%s/%u, %s/%s/%u", cipher.method.c_str(),
          cipher.mode.value_or("").c_str(), cipher.keyLength, authentication.method.c_str(),
          authentication.mode.value_or("").c_str(), authentication.tagLength);
  return nullptr;
}

/// "2^20", or the count itself.
std::optional<std::uint32_t> readLifetime(std::string_view text) {
  using Limits = std::numeric_limits<std::uint32_t>;
  if (text.empty()) return 0;
  const auto power = text.find('^');
  const auto number = decimal<std::uint64_t>(power == text.npos ? text : text.substr(power + 1));
  if (!number) return std::nullopt;
  if (power != text.npos) return 1u << *number % Limits::digits;
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(*number, Limits::max()));
}

/// "inline:<key and salt>[|<lifetime>][|<MKI>:<its length>]"
std::optional<ZarMasterKey> readKeyParameters(std::string_view text, std::size_t keyBytes) {
  takeWord(text, ':');
  const ZarSecretBytes bytes = ZarBase64Decode(takeWord(text, '|')).value_or(ZarBytes());
  const bool skipsLifetime = text.find(':') < text.find('|');
  const auto lifetime = readLifetime(skipsLifetime ? "" : takeWord(text, '|'));
  if (bytes.size() < keyBytes + kSaltBytes || !lifetime) return std::nullopt;

  const auto salt = bytes.begin() + static_cast<std::ptrdiff_t>(keyBytes);
  ZarMasterKey key{.key = ZarSecretBytes(bytes.begin(), salt),
                   .salt = ZarSecretBytes(salt, salt + kSaltBytes),
                   .lifetime = *lifetime};
  if (text.empty()) return key;
  key.mki = takeWord(text, ':');
  const auto mkiLength = decimal(takeWord(text, ':'));
  if (!mkiLength) return std::nullopt;
  key.mkiLength = *mkiLength;
  return key;
}

struct SessionParameters {
  bool encryptsRtp = true, encryptsRtcp = true, authenticatesRtp = true;
  std::uint32_t derivationRate = 0, replayWindow = 0;
};

SessionParameters readSessionParameters(std::string_view text) {
  SessionParameters session;
  while (!text.empty()) {
    const auto word = takeWord(text, ' ');
    const auto numberAfter = [word](std::string_view start) {
      return word.starts_with(start) ? decimal(word.substr(start.size())).value_or(0) : 0;
    };
    if (word == "UNENCRYPTED_SRTP") session.encryptsRtp = false;
    if (word == "UNENCRYPTED_SRTCP") session.encryptsRtcp = false;
    if (word == "UNAUTHENTICATED_SRTP") session.authenticatesRtp = false;
    if (const auto rate = numberAfter("KDR="); rate >= 1 && rate <= kLargestDerivationRate)
      session.derivationRate = rate;
    if (const auto window = numberAfter("WSH="); window >= kSmallestReplayWindow) session.replayWindow = window;
  }
  return session;
}

}  // namespace

std::optional<ZarJingleRtpCryptoElementType> ZarJingleRtpCryptoElementTypeConstructFromGeneric(
    const ZarMasterKey& key, const ZarComponent& rtp) {
  const Suite* const suite = suiteOf(rtp);
  if (!suite) return std::nullopt;
  ZarSecretBytes bytes(key.key.size() + key.salt.size());
  std::ranges::copy(key.salt, std::ranges::copy(key.key, bytes.begin()).out);

  ZarJingleRtpCryptoElementType crypto{
      .cryptoSuite = std::string(suite->name),
      .keyParams = "inline:",
      .sessionParams = "KDR=" + std::to_string(key.keyDerivationRate) + " WSH=" + std::to_string(key.replayWindowSize),
      .tag = "1"};
  ZarBase64Append(crypto.keyParams, bytes);
  crypto.keyParams += "|2^" + std::to_string(std::bit_width(std::max(key.lifetime, 1u)) - 1);
  if (key.mki) crypto.keyParams += '|' + *key.mki + ':' + std::to_string(key.mkiLength);
  return crypto;
}

std::optional<ZarMasterKey> ZarMasterKeyConstructFromJingle(const ZarJingleRtpCryptoElementType& crypto,
                                                            ZarComponent& rtp, ZarComponent& rtcp) {
  const auto suite = std::ranges::find(kSuites, crypto.cryptoSuite, &Suite::name);
  if (suite == std::end(kSuites)) {
    ZAR_LOG(category, Error, "Unsupported crypto suite: %s", crypto.cryptoSuite.c_str());
    return std::nullopt;
  }
  const auto sessionText = crypto.sessionParams.value_or("");
  if (std::max(crypto.keyParams.size(), sessionText.size()) > kLongestParameters) return std::nullopt;
  auto key = readKeyParameters(crypto.keyParams, suite->keyBits / 8);
  if (!key) return std::nullopt;

  const auto session = readSessionParameters(sessionText);
  key->keyDerivationRate = session.derivationRate;
  key->replayWindowSize = session.replayWindow;
  if (session.encryptsRtp) rtp.encryption = suite->cipher();
  if (session.encryptsRtcp) rtcp.encryption = suite->cipher();
  if (session.authenticatesRtp) rtp.authentication = suite->authentication();
  rtcp.authentication = suite->authentication();
  return key;
}
