/*
 * Translates source types to and from three vocabularies through one table, and reads name-value
 * attributes. A type's numeric value is its row, so writing a name is an indexed read, and reading
 * one is a search whose row number becomes the type.
 */
#include "zar/records/media/source.h"

#include <algorithm>
#include <array>

#include "base/bytes/anycase.h"

namespace {

struct TypeNames {
  const char* shown;
  const char* scel;
  const char* enumerator;
};

// The rows keep the order of the ZarSourceType enumerators; a misplaced row would swap names in
// both directions.
constexpr std::array<TypeNames, 6> kTypeNames{{
    {"interactive audio", "audio", "ZAR_SOURCETYPE_InteractiveAudio"},
    {"non-interactive audio", "streaming audio", "ZAR_SOURCETYPE_NoninteractiveAudio"},
    {"interactive video", "video", "ZAR_SOURCETYPE_InteractiveVideo"},
    {"non-interactive video", "application", "ZAR_SOURCETYPE_NoninteractiveVideo"},
    {"interactive other", "other", "ZAR_SOURCETYPE_InteractiveOther"},
    {"non-interactive other", "other2", "ZAR_SOURCETYPE_NoninteractiveOther"},
}};

// The member pointer picks the vocabulary: under scel, "VIDEO" matches row 2, which is
// ZAR_SOURCETYPE_InteractiveVideo.
std::optional<ZarSourceType> findType(std::string_view name, const char* TypeNames::*column) {
  for (std::uint32_t type = 0; type < kTypeNames.size(); ++type) {
    if (ZarEqualInAnyCase(kTypeNames[type].*column, name)) return static_cast<ZarSourceType>(type);
  }
  return std::nullopt;
}

}  // namespace

// For a value beyond the six rows, at() throws std::out_of_range.
const char* ZarSourceTypeGetName(ZarSourceType type) { return kTypeNames.at(type).shown; }
const char* ZarSourceTypeGetScelName(ZarSourceType type) { return kTypeNames.at(type).scel; }
const char* ZarSourceTypeGetEnumName(ZarSourceType type) { return kTypeNames.at(type).enumerator; }

std::optional<ZarSourceType> ZarSourceTypeFromName(std::string_view name) { return findType(name, &TypeNames::shown); }

std::optional<ZarSourceType> ZarSourceTypeFromScelName(std::string_view name) {
  return findType(name, &TypeNames::scel);
}

std::optional<ZarSourceType> ZarSourceTypeFromEnumName(std::string_view name) {
  return findType(name, &TypeNames::enumerator);
}

std::optional<ZarMediaKind> ZarSourceTypeGetMediaKind(ZarSourceType type) {
  // Relies on the enumerators' order: 0 and 1 are audio, 2 and 3 video, anything higher has no
  // kind.
  if (type <= ZAR_SOURCETYPE_NoninteractiveAudio) return ZarMediaKind::Audio;
  if (type <= ZAR_SOURCETYPE_NoninteractiveVideo) return ZarMediaKind::Video;
  return std::nullopt;
}

bool ZarNameValuePairsMatch(const ZarNameValuePairs& pairs, std::string_view name, std::string_view value) {
  const auto found = std::ranges::find(pairs, name, &ZarNameValuePair::name);
  return found != pairs.end() && found->value == value;
}

std::optional<bool> ZarSourceDescriptionIsPaused(const ZarSourceDescription& source) {
  // Only the exact text "true" means paused; "TRUE" or an empty value yields false.
  for (const auto& [name, value] : source.attributes)
    if (name == "paused" || name == "mute") return value == "true";
  return std::nullopt;
}
