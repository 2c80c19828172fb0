// The codecs that this library speaks, and their encoders and decoders.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "base/timer/clock.h"
#include "zar/codecs/decoder.h"
#include "zar/codecs/encoder.h"
#include "zar/records/media/codec.h"

/// Both give null when the codec is not one of ours, or its library refuses.
struct ZarCodecPlugIn {
  std::function<std::shared_ptr<ZarEncoder>(const ZarCodec&, bool isShare, std::weak_ptr<ZarEncoderSink>)> encoder{};
  std::function<std::shared_ptr<ZarDecoder>(const ZarCodec&, std::weak_ptr<ZarDecoderContext>)> decoder{};
};

/// What an endpoint offers, in that order and without feedback lists. A sound codec may come in "RED" before it comes
/// alone. Without `isPermitted` those are left out that need the tenant's permission.
std::vector<std::shared_ptr<const ZarCodec>> ZarCodecsGetDefault(ZarMediaKind kind, bool isPermitted = true);

/// Whether it is sent whenever the far end takes it. Among the others the far end's order counts.
bool ZarCodecIsChosenFirst(const ZarCodec& codec);

/// Whether descriptions list feedback messages with it, as they do with all video codecs.
bool ZarCodecTakesFeedback(const ZarCodec& codec);

/// Also where a description leaves it out. 0 for an audio codec that isn't ours.
std::uint32_t ZarCodecGetClockRate(const ZarCodec& codec);

/// Whether a decoder can begin with this payload. For a codec that isn't video's it always can.
bool ZarCodecCanBeginWith(const ZarCodec& codec, ZarByteView payload);

/// The plug-in for one of those, or for any of the audio codecs in "RED". Nothing for others, such as "rtx".
std::optional<ZarCodecPlugIn> ZarCodecPlugInFind(const ZarCodec& codec, std::shared_ptr<ovra5::Clock> clock);
