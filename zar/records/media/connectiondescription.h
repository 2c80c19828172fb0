// One media connection as an offer or an answer describes it: its addresses, its protection and its codecs.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes/secret.h"
#include "zar/records/media/candidate.h"
#include "zar/records/media/codec.h"
#include "zar/records/media/feedback.h"

enum class ZarMediaType { Audio, Video, Application };

/// "audio", "video", "application".
const char* ZarMediaTypeGetName(ZarMediaType type);

enum class ZarRtpProfile { Avp = 1, Avpf = 2 };

struct ZarComponentAuthentication {
  std::string method{};               ///< "SHA-1"
  std::optional<std::string> mode{};  ///< "HMAC"
  std::uint32_t keyLength{};          ///< in bits, as the next
  std::uint32_t tagLength{};

  bool operator==(const ZarComponentAuthentication&) const = default;
};

struct ZarComponentEncryption {
  std::string method{};               ///< "AES"
  std::optional<std::string> mode{};  ///< "CM"
  std::uint32_t keyLength{};          ///< in bits

  bool operator==(const ZarComponentEncryption&) const = default;
};

inline constexpr std::uint32_t kZarRtpComponent = 0;
inline constexpr std::uint32_t kZarRtcpComponent = 1;

struct ZarComponent {
  std::uint32_t id{};
  std::vector<ZarCandidate> addresses{};
  std::optional<ZarComponentAuthentication> authentication{};
  std::optional<ZarComponentEncryption> encryption{};

  bool operator==(const ZarComponent&) const = default;
};

/// A component that asks for SRTP as we always do: AES-256 in counter mode with HMAC-SHA1-80.
ZarComponent ZarComponentConstructProtected(std::uint32_t id);

struct ZarMasterKey {
  ZarSecretBytes key{};
  ZarSecretBytes salt{};
  std::uint32_t keyDerivationRate{};  ///< 0 when not given, as the last two
  std::optional<std::string> mki{};
  std::uint32_t mkiLength{};  ///< its octets on the wire
  std::uint32_t replayWindowSize{};
  std::uint32_t lifetime{};  ///< in packets

  bool operator==(const ZarMasterKey&) const = default;
};

struct ZarRtpExtensionHeaderDescription {
  enum class Direction { SendReceive, Inactive, ReceiveOnly, SendOnly };

  std::string uri{};
  std::uint32_t id{};  ///< 1 to 14 can be used
  Direction direction = Direction::Inactive;

  bool operator==(const ZarRtpExtensionHeaderDescription&) const = default;
};

/// A codec with the payload number under which the describing end wants to receive it.
struct ZarStreamEntry {
  std::uint32_t payloadType{};
  std::shared_ptr<const ZarCodec> codec{};  ///< never null

  bool operator==(const ZarStreamEntry& other) const {
    return payloadType == other.payloadType && *codec == *other.codec;
  }
};

/// What is absent here is absent on the wire.
struct ZarMediaConnectionDescription {
  std::uint32_t id{};  ///< the same at both ends; ours are 1 video, 2 audio, 3 application
  ZarMediaType mediaType = ZarMediaType::Audio;
  ZarRtpProfile profile = ZarRtpProfile::Avpf;
  std::optional<std::string> iceUfrag{};
  std::optional<ZarSecretText> icePassword{};
  std::vector<ZarComponent> components{};
  std::vector<ZarStreamEntry> streams{};  ///< the most wanted first
  std::optional<std::vector<ZarRtcpFeedbackDescription>> feedback{};
  std::optional<std::vector<ZarRtpExtensionHeaderDescription>> headerExtensions{};
  std::vector<ZarMasterKey> masterKeys{};
  bool optional = false;
  bool noFeedback = false;  ///< this end sends no bandwidth feedback
  bool headerExtensionsWanted = true;
  bool rtcpMux = true;
  bool videoConnection = false;

  bool operator==(const ZarMediaConnectionDescription&) const = default;
};

/// Null when there is none.
const ZarComponent* ZarMediaConnectionDescriptionGetComponent(const ZarMediaConnectionDescription& description,
                                                              std::uint32_t id);

std::vector<std::shared_ptr<const ZarCodec>> ZarMediaConnectionDescriptionGetCodecs(
    const ZarMediaConnectionDescription& description);

/// Numbers them 1, 2, 3 … until a connection gives them their real numbers. Two equal codecs leave the description
/// without any, and give false.
bool ZarMediaConnectionDescriptionSetCodecs(ZarMediaConnectionDescription& description,
                                            const std::vector<std::shared_ptr<const ZarCodec>>& codecs);

/// The first entry decides in both directions. Null, or nothing, when there is none.
std::shared_ptr<const ZarCodec> ZarMediaConnectionDescriptionFindCodec(const ZarMediaConnectionDescription& description,
                                                                       std::uint32_t payloadType);
std::optional<std::uint8_t> ZarMediaConnectionDescriptionFindNumber(const ZarMediaConnectionDescription& description,
                                                                    const ZarCodec& codec);
