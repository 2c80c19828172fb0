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

/// In the default order of preference, without feedback lists:
///
///   video   "preVP9", "H264-SVC", "VP8", "H264"
///   audio   "OPUS" 48000/2, "SPEEX" 32000 and "SPEEX" 16000, each in "RED" and then alone; "PCMU"
std::vector<std::shared_ptr<const ZarCodec>> ZarCodecsGetDefault(ZarMediaKind kind);

/// Whether a decoder can begin with this payload. For a codec that isn't video's it always can.
bool ZarCodecCanBeginWith(const ZarCodec& codec, ZarByteView payload);

/// The plug-in for one of those, or for any of the audio codecs in "RED". Nothing for others, such as "rtx".
std::optional<ZarCodecPlugIn> ZarCodecPlugInFind(const ZarCodec& codec, std::shared_ptr<ovra5::Clock> clock);
