/*
 * Builds protected components and keeps the table that links payload numbers to codecs in a
 * connection description. The table is a list in order of preference, and lookups search it from
 * the front, so the order decides which of several matches wins.
 */
#include "zar/records/media/connectiondescription.h"

#include <algorithm>
#include <array>

namespace {
// RTP has seven bits for the payload type.
constexpr std::uint32_t kLargestPayloadType = 127;
}

const char* ZarMediaTypeGetName(ZarMediaType type) {
  // The array is temporary, but the string literals it points to live on.
  return std::array{"audio", "video", "application"}.at(static_cast<std::size_t>(type));
}

ZarComponent ZarComponentConstructProtected(std::uint32_t id) {
  return {.id = id,
          .authentication = ZarComponentAuthentication{"SHA-1", "HMAC", 160, 80},
          .encryption = ZarComponentEncryption{"AES", "CM", 256}};
}

const ZarComponent* ZarMediaConnectionDescriptionGetComponent(const ZarMediaConnectionDescription& description,
                                                              std::uint32_t id) {
  const auto found = std::ranges::find(description.components, id, &ZarComponent::id);
  // Points into the description, so it holds only until the components change.
  return found == description.components.end() ? nullptr : &*found;
}

std::vector<std::shared_ptr<const ZarCodec>> ZarMediaConnectionDescriptionGetCodecs(
    const ZarMediaConnectionDescription& description) {
  std::vector<std::shared_ptr<const ZarCodec>> codecs;
  for (const auto& entry : description.streams) codecs.push_back(entry.codec);
  return codecs;
}

bool ZarMediaConnectionDescriptionSetCodecs(ZarMediaConnectionDescription& description,
                                            const std::vector<std::shared_ptr<const ZarCodec>>& codecs) {
  auto& streams = description.streams;
  streams.clear();
  for (const auto& codec : codecs) {
    // Compares the codecs and not the pointers. Two that differ only in parameters, feedback or
    // the case of the name therefore count as equal, as FindNumber couldn't tell them apart
    // either.
    if (std::ranges::any_of(streams, [&](const ZarStreamEntry& entry) { return *entry.codec == *codec; })) {
      streams.clear();
      return false;
    }
    // The size before the push gives the number: the first codec gets 1, the second 2.
    streams.push_back({static_cast<std::uint32_t>(streams.size() + 1), codec});
  }
  return true;
}

std::shared_ptr<const ZarCodec> ZarMediaConnectionDescriptionFindCodec(const ZarMediaConnectionDescription& description,
                                                                       std::uint32_t payloadType) {
  const auto found = std::ranges::find(description.streams, payloadType, &ZarStreamEntry::payloadType);
  return found == description.streams.end() ? nullptr : found->codec;
}

std::optional<std::uint8_t> ZarMediaConnectionDescriptionFindNumber(const ZarMediaConnectionDescription& description,
                                                                    const ZarCodec& codec) {
  // An entry numbered above 127 is passed over even if its codec fits, and a later one may still
  // match. The check also keeps the cast from losing bits.
  for (const auto& entry : description.streams)
    if (entry.payloadType <= kLargestPayloadType && *entry.codec == codec)
      return static_cast<std::uint8_t>(entry.payloadType);
  return std::nullopt;
}
