// A media format as descriptions name it. It never changes once it is made, so descriptions share it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "zar/records/media/feedback.h"

enum class ZarMediaKind { Audio, Video, Application, Message, Text };

/// "audio", "video", "application", "message", "text".
const char* ZarMediaKindGetName(ZarMediaKind kind);
std::optional<ZarMediaKind> ZarMediaKindFromName(std::string_view name);

struct ZarCodec {
  ZarMediaKind kind = ZarMediaKind::Audio;
  std::string name{};  ///< "VP8", "OPUS", "RED", "rtx", "ulpfec" …
  std::uint32_t clockRate{};
  std::uint32_t channels = 1;
  std::vector<std::pair<std::string, std::string>> parameters{};
  std::vector<ZarRtcpFeedbackDescription> feedback{};
  std::vector<std::shared_ptr<const ZarCodec>> bound{};  ///< what "RED" or "rtx" carries; never null

  /// Parameters, feedback and the case of the name make no difference.
  bool operator==(const ZarCodec& other) const;
};

/// Ignores case.
bool ZarCodecIsNamed(const ZarCodec& codec, std::string_view name);

/// The name that selection and statistics use: "OPUS RED" for Opus in RED, else the codec's own.
std::string ZarCodecGetShownName(const ZarCodec& codec);

/// The number that RFC 3551 gives it. Of our codecs only "PCMU" has one.
std::optional<std::uint8_t> ZarCodecGetStaticPayloadType(const ZarCodec& codec);

/// "RED" or "rtx" around `carried`, with its kind, rate and channels.
std::shared_ptr<const ZarCodec> ZarCodecConstructRed(std::shared_ptr<const ZarCodec> carried);
std::shared_ptr<const ZarCodec> ZarCodecConstructRtx(std::shared_ptr<const ZarCodec> carried);
