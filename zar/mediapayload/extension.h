// The stack's RTP header extension elements, in the one-byte form of RFC 5285.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "base/bytes/bytes.h"

/// In microseconds.
struct ZarRtpTiming {
  std::uint32_t roundTripTime{};  ///< the sender's estimate, 24 bits; 0 when it has none
  std::uint32_t sendTimestamp{};  ///< wraps every 71 minutes
  bool operator==(const ZarRtpTiming&) const = default;
};

struct ZarRtpAudioEnergy {
  int dbfs = -127;  ///< -127 to 0
  bool voice = false;
  bool operator==(const ZarRtpAudioEnergy&) const = default;
};

struct ZarRtpExtensionElements {
  std::optional<ZarRtpTiming> timing{};
  std::optional<std::uint32_t> sessionSequence{};  ///< 24 bits, counted over all connections of a session
  std::optional<ZarRtpAudioEnergy> energy{};
  std::optional<ZarBytes> selectedSource{};  ///< 1 to 16 bytes
  std::optional<std::array<std::uint8_t, 3>> selectedGeneration{};
  bool operator==(const ZarRtpExtensionElements&) const = default;
};

/// The ids that a connection has agreed on, 1 to 14; 0 for an element that it doesn't use.
struct ZarRtpExtensionIds {
  std::uint8_t timing{}, sessionSequence{}, energy{}, selectedSource{}, selectedGeneration{};
};

/// Elements of an unknown id or the wrong length are passed over; damage ends the reading and keeps what came before
/// it. False when no element was taken.
bool ZarRtpExtensionHeaderParse(ZarByteView block, const ZarRtpExtensionIds& ids, ZarRtpExtensionElements& elements);

/// Makes `block` the elements that are present and have an id, in the order above, padded to whole words. False for an
/// id above 14 or a selected source of the wrong length.
bool ZarRtpExtensionHeaderWrite(const ZarRtpExtensionElements& elements, const ZarRtpExtensionIds& ids,
                                ZarBytes& block);
