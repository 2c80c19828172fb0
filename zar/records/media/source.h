// A media source as both ends describe it: a microphone, a camera or a share, with the SSRCs on which it travels.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "zar/records/media/codec.h"

enum ZarSourceType : std::uint32_t {
  ZAR_SOURCETYPE_InteractiveAudio,
  ZAR_SOURCETYPE_NoninteractiveAudio,
  ZAR_SOURCETYPE_InteractiveVideo,     ///< cameras
  ZAR_SOURCETYPE_NoninteractiveVideo,  ///< screens, windows and virtual shares
  ZAR_SOURCETYPE_InteractiveOther,
  ZAR_SOURCETYPE_NoninteractiveOther,
};

/// "interactive audio", for people; "audio", for session descriptions.
const char* ZarSourceTypeGetName(ZarSourceType type);
const char* ZarSourceTypeGetScelName(ZarSourceType type);

/// These ignore case.
std::optional<ZarSourceType> ZarSourceTypeFromName(std::string_view name);
std::optional<ZarSourceType> ZarSourceTypeFromScelName(std::string_view name);

/// Nothing for the two "other" types.
std::optional<ZarMediaKind> ZarSourceTypeGetMediaKind(ZarSourceType type);

struct ZarNameValuePair {
  std::string name{};
  std::string value{};

  bool operator==(const ZarNameValuePair&) const = default;
};
using ZarNameValuePairs = std::vector<ZarNameValuePair>;

/// How a camera can be steered from afar: `parameters["zoom"]["nudge"]` is there when its zoom can be nudged.
struct ZarCameraControlCapabilities {
  struct Range {
    std::int64_t minimum{}, maximum{};
    bool operator==(const Range&) const = default;
  };

  std::string id{};
  std::map<std::string, std::map<std::string, std::optional<Range>>> parameters{};
  bool firstGeneration = false;  ///< understands only the first generation of commands; never travels

  bool operator==(const ZarCameraControlCapabilities&) const = default;
};

/// The SSRCs of a source on one connection. The secondary one carries its retransmissions and error correction.
struct ZarSourceStream {
  std::uint32_t ssrc{};
  std::optional<std::uint32_t> secondarySsrc{};
  std::uint16_t connectionId{};

  bool operator==(const ZarSourceStream&) const = default;
};

struct ZarSourceDescription {
  std::string id = "0";  ///< tells the sources of one session apart
  std::string name{};
  ZarSourceType type = ZAR_SOURCETYPE_InteractiveAudio;
  std::string processing{};  ///< "unprocessed" for raw audio
  std::optional<ZarCameraControlCapabilities> cameraControl{};
  ZarNameValuePairs attributes{};  ///< such as "paused"
  std::vector<ZarSourceStream> streams{ZarSourceStream{}};
  bool processed = true;

  /// The stream that the media uses.
  ZarSourceStream stream() const { return streams.empty() ? ZarSourceStream{} : streams.front(); }

  bool operator==(const ZarSourceDescription&) const = default;
};

/// What the first attribute "paused" or "mute" says; nothing without one.
std::optional<bool> ZarSourceDescriptionIsPaused(const ZarSourceDescription& source);

// ---- Called by tests alone ----

/// "ZAR_SOURCETYPE_InteractiveAudio"; reading ignores case.
const char* ZarSourceTypeGetEnumName(ZarSourceType type);
std::optional<ZarSourceType> ZarSourceTypeFromEnumName(std::string_view name);

/// Whether the first pair of this name has this value.
bool ZarNameValuePairsMatch(const ZarNameValuePairs& pairs, std::string_view name, std::string_view value);
