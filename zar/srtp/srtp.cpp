#include "zar/srtp/srtp.h"

#include <arpa/inet.h>

#include <algorithm>
#include <mutex>
#include <unordered_map>

#include <srtp2/srtp.h>

#include "base/bytes/bigendian.h"
#include "base/bytes/random.h"

namespace {

constexpr std::size_t kSaltSize = 14;
constexpr unsigned long kReplayWindow = 2048;
constexpr std::size_t kLargestPacket = 65535;
constexpr std::size_t kTrailerRoom = SRTP_MAX_TRAILER_LEN + 4;  // RTCP adds its index
// The library keeps half a kilobyte for each SSRC that it has ever sent or authenticated, so old ones are removed. A
// stream that goes on afterwards can't be decrypted if it has had more than 65,536 packets, since its rollover counter
// is lost. So there is room for all who take turns in a large meeting.
constexpr std::size_t kMostForgettable = 512;

struct Suite {
  ZarSrtpKey::Suite sizes;
  void (*rtp)(srtp_crypto_policy_t*);
  void (*rtcp)(srtp_crypto_policy_t*);  // its tag always has 80 bits
};

constexpr Suite kSuites[] = {
    {{256, 80}, srtp_crypto_policy_set_aes_cm_256_hmac_sha1_80, srtp_crypto_policy_set_aes_cm_256_hmac_sha1_80},
    {{256, 32}, srtp_crypto_policy_set_aes_cm_256_hmac_sha1_32, srtp_crypto_policy_set_aes_cm_256_hmac_sha1_80},
    {{192, 80}, srtp_crypto_policy_set_aes_cm_192_hmac_sha1_80, srtp_crypto_policy_set_aes_cm_192_hmac_sha1_80},
    {{192, 32}, srtp_crypto_policy_set_aes_cm_192_hmac_sha1_32, srtp_crypto_policy_set_aes_cm_192_hmac_sha1_80},
    {{128, 80}, srtp_crypto_policy_set_rtp_default, srtp_crypto_policy_set_rtcp_default},
    {{128, 32}, srtp_crypto_policy_set_aes_cm_128_hmac_sha1_32, srtp_crypto_policy_set_rtcp_default},
};

const Suite* suiteOf(const ZarSrtpKey& key) {
  const auto found = std::ranges::find(kSuites, key.suite, &Suite::sizes);
  const bool fits = key.key.size() * 8 == key.suite.keyBits && key.salt.size() == kSaltSize;
  return found != std::end(kSuites) && fits ? found : nullptr;
}

std::size_t ssrcPlaceIn(ZarSrtpPacketKind kind) { return kind == ZarSrtpPacketKind::Rtp ? 8 : 4; }

}  // namespace

struct ZarSrtp {
  ~ZarSrtp() {
    if (session) srtp_dealloc(session);
  }

  /// Marks the stream as removable. Of too many, removes the one that was marked longest ago.
  void mayForget(std::uint32_t ssrc) {
    forgettable[ssrc] = ++calls;
    if (forgettable.size() <= kMostForgettable) return;
    const auto oldest = std::ranges::min_element(forgettable, {}, [](const auto& entry) { return entry.second; });
    srtp_remove_stream(session, htonl(oldest->first));
    forgettable.erase(oldest);
  }

  std::mutex lock;
  srtp_t session = nullptr;
  /// The streams that may be removed: all received ones, and those sent ones that have ended. Otherwise a sent stream
  /// would go on with new counters, and use its key stream twice.
  std::unordered_map<std::uint32_t, std::uint64_t> forgettable;
  std::uint64_t calls = 0;
};

ZarSrtpKey ZarSrtpKeyGenerate(ZarSrtpKey::Suite suite) {
  return {suite, ZarRandomBytes(suite.keyBits / 8), ZarRandomBytes(kSaltSize)};
}

bool ZarSrtpKeyIsUsable(const ZarSrtpKey& key) { return suiteOf(key) != nullptr; }

void ZarSrtpPrepare() {
  // It fails when the application has started the library already; `srtp_create` tells whether it works.
  [[maybe_unused]] static const auto started = srtp_init();
}

std::shared_ptr<ZarSrtp> ZarSrtpConstruct(const ZarSrtpKey& key, ZarSrtpDirection direction) {
  ZarSrtpPrepare();
  const Suite* suite = suiteOf(key);
  if (!suite) return nullptr;

  ZarSecretBytes master;
  master.reserve(SRTP_MAX_KEY_LEN);
  ZarByteWriter(master).append(key.key).append(key.salt);
  master.resize(SRTP_MAX_KEY_LEN);

  srtp_policy_t policy{};
  suite->rtp(&policy.rtp);
  suite->rtcp(&policy.rtcp);
  policy.ssrc.type = direction == ZarSrtpDirection::Send ? ssrc_any_outbound : ssrc_any_inbound;
  policy.key = master.data();
  policy.window_size = kReplayWindow;
  policy.allow_repeat_tx = 1;

  auto srtp = std::make_shared<ZarSrtp>();
  srtp_t session = nullptr;
  if (srtp_create(&session, &policy) != srtp_err_status_ok) return nullptr;
  srtp->session = session;
  return srtp;
}

bool ZarSrtpProtect(ZarSrtp& srtp, ZarSrtpPacketKind kind, ZarBytes& packet) {
  const std::size_t ssrcAt = ssrcPlaceIn(kind);
  if (packet.size() < ssrcAt + 4 || packet.size() > kLargestPacket) return false;
  const auto ssrc = ZarLoadBigEndian<std::uint32_t>(&packet[ssrcAt]);
  int size = static_cast<int>(packet.size());
  packet.resize(packet.size() + kTrailerRoom);
  const auto protect = kind == ZarSrtpPacketKind::Rtp ? srtp_protect : srtp_protect_rtcp;
  const std::lock_guard guard(srtp.lock);
  srtp.forgettable.erase(ssrc);
  const bool done = protect(srtp.session, packet.data(), &size) == srtp_err_status_ok;
  packet.resize(done ? size : 0);
  return done;
}

void ZarSrtpEndStream(ZarSrtp& srtp, std::uint32_t ssrc) {
  const std::lock_guard guard(srtp.lock);
  srtp.mayForget(ssrc);
}

bool ZarSrtpUnprotect(ZarSrtp& srtp, ZarSrtpPacketKind kind, ZarBytes& packet) {
  const std::size_t ssrcAt = ssrcPlaceIn(kind);
  if (packet.size() < ssrcAt + 4 || packet.size() > kLargestPacket) return false;
  int size = static_cast<int>(packet.size());
  const auto unprotect = kind == ZarSrtpPacketKind::Rtp ? srtp_unprotect : srtp_unprotect_rtcp;
  const std::lock_guard guard(srtp.lock);
  if (unprotect(srtp.session, packet.data(), &size) != srtp_err_status_ok) return false;
  srtp.mayForget(ZarLoadBigEndian<std::uint32_t>(&packet[ssrcAt]));
  packet.resize(size);
  return true;
}
