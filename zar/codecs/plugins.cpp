#include "zar/codecs/plugins.h"

#include "zar/codecs/shells.h"

namespace {

// VP9 has the usual CPU factors; for the others bench_packets measures them beside it.
constexpr std::uint32_t kH264EncodeFactor = 10'100, kH264DecodeFactor = 20'300;

constexpr ZarPictureLimits kH264Sizes{
    .step = 2, .smallestSide = 16, .mostMacroblocks = 36864, .pixelsPerThread = 1280 * 720};

// Both tables are in the order in which an endpoint offers them.

constexpr ZarVideoCodecRow kVideoCodecs[] = {
    {.name = "preVP9",
     .payload = &kZarVp9Payload,
     .compressor = ZarVp9Compressor,
     .decompressor = ZarVp9Decompressor,
     .encodeFactor = 2970,
     .decodeFactor = 8910,
     .needsPermission = true,
     .isChosenFirst = true},
    {.name = "H264-SVC",  // with one layer it is plain H.264
     .profile = "83",
     .payload = &kZarH264Payload,
     .limits = kH264Sizes,
     .compressor = ZarH264Compressor,
     .decompressor = ZarH264Decompressor,
     .encodeFactor = kH264EncodeFactor,
     .decodeFactor = kH264DecodeFactor},
    {.name = "VP8",
     .payload = &kZarVp8Payload,
     .compressor = ZarVp8Compressor,
     .decompressor = ZarVp8Decompressor,
     .encodeFactor = 6900,
     .decodeFactor = 11'000,
     .needsPermission = true},
    {.name = "H264",
     .profile = "66",
     .payload = &kZarH264Payload,
     .limits = kH264Sizes,
     .compressor = ZarH264Compressor,
     .decompressor = ZarH264Decompressor,
     .encodeFactor = kH264EncodeFactor,
     .decodeFactor = kH264DecodeFactor},
};

constexpr ZarAudioCodecRow kAudioCodecs[] = {
    {"OPUS", 48000, 2, 32'000, true, true, true, ZarOpusCompressor, ZarOpusDecompressor},
    {"SPEEX", 32000, 1, 29'600, false, true, false, ZarSpeexCompressor, ZarSpeexDecompressor},
    {"SPEEX", 16000, 1, 27'800, false, true, false, ZarSpeexCompressor, ZarSpeexDecompressor},
    {"PCMU", 8000, 1, 64'000, false, false, false, ZarPcmuCompressor, ZarPcmuDecompressor},
};

ZarCodec codecOf(const ZarVideoCodecRow& row) {
  ZarCodec codec{.kind = ZarMediaKind::Video, .name = row.name, .clockRate = kZarVideoClockRate};
  if (row.profile) codec.parameters = {{"profile", row.profile}, {"level", "50"}};
  return codec;
}

ZarCodec codecOf(const ZarAudioCodecRow& row) {
  return {.kind = ZarMediaKind::Audio, .name = row.name, .clockRate = row.sampleRate, .channels = row.channels};
}

/// Whether a far end may mean this codec of ours. It may leave out the rate, and want another number of channels, which
/// makes no difference: Opus's decoder takes either.
bool fits(const ZarCodec& own, const ZarCodec& described) {
  return own.kind == described.kind && ZarCodecIsNamed(described, own.name) &&
         (described.clockRate == own.clockRate || described.clockRate == 0);
}

template <class Row, std::size_t kCount>
const Row* findRow(const Row (&rows)[kCount], const ZarCodec& codec) {
  for (const Row& row : rows)
    if (fits(codecOf(row), codec)) return &row;
  return nullptr;
}

const ZarAudioCodecRow* findAudioRow(const ZarCodec& codec) {
  return findRow(kAudioCodecs, ZarCodecIsNamed(codec, "RED") && !codec.bound.empty() ? *codec.bound.front() : codec);
}

}  // namespace

std::vector<std::shared_ptr<const ZarCodec>> ZarCodecsGetDefault(ZarMediaKind kind, bool isPermitted) {
  std::vector<std::shared_ptr<const ZarCodec>> codecs;
  if (kind == ZarMediaKind::Video) {
    for (const auto& row : kVideoCodecs)
      if (isPermitted || !row.needsPermission) codecs.push_back(std::make_shared<const ZarCodec>(codecOf(row)));
  }
  if (kind == ZarMediaKind::Audio) {
    for (const auto& row : kAudioCodecs) {
      if (!isPermitted && row.needsPermission) continue;
      const auto codec = std::make_shared<const ZarCodec>(codecOf(row));
      if (row.isOfferedInRed) codecs.push_back(ZarCodecConstructRed(codec));
      codecs.push_back(codec);
    }
  }
  return codecs;
}

bool ZarCodecIsChosenFirst(const ZarCodec& codec) {
  const auto* row = findRow(kVideoCodecs, codec);
  return row && row->isChosenFirst;
}

bool ZarCodecTakesFeedback(const ZarCodec& codec) {
  // Others speak H.265 too, and expect it with feedback.
  return findRow(kVideoCodecs, codec) || ZarCodecIsNamed(codec, "preH265");
}

std::uint32_t ZarCodecGetClockRate(const ZarCodec& codec) {
  if (codec.clockRate != 0) return codec.clockRate;
  if (codec.kind == ZarMediaKind::Video) return kZarVideoClockRate;
  const auto* row = findAudioRow(codec);
  return row ? row->sampleRate : 0;
}

bool ZarCodecCanBeginWith(const ZarCodec& codec, ZarByteView payload) {
  const auto* row = findRow(kVideoCodecs, codec);
  if (!row) return true;
  const auto piece = row->payload->inspect(payload);
  return piece && piece->opensKey;
}

std::optional<ZarCodecPlugIn> ZarCodecPlugInFind(const ZarCodec& wanted, std::shared_ptr<ovra5::Clock> clock) {
  if (!findRow(kVideoCodecs, wanted) && !findAudioRow(wanted)) return std::nullopt;
  return ZarCodecPlugIn{
      [clock](const ZarCodec& codec, bool isShare, std::weak_ptr<ZarEncoderSink> sink) -> std::shared_ptr<ZarEncoder> {
        if (const auto* row = findRow(kVideoCodecs, codec))
          return ZarVideoEncoderConstruct(*row, codec, isShare, std::move(sink), clock);
        if (const auto* row = findAudioRow(codec))
          return ZarAudioEncoderConstruct(*row, codec, isShare, std::move(sink));
        return nullptr;
      },
      [clock](const ZarCodec& codec, std::weak_ptr<ZarDecoderContext> context) -> std::shared_ptr<ZarDecoder> {
        if (const auto* row = findRow(kVideoCodecs, codec))
          return ZarVideoDecoderConstruct(*row, std::move(context), clock);
        if (const auto* row = findAudioRow(codec))
          return ZarAudioDecoderConstruct(*row, codec, std::move(context), clock);
        return nullptr;
      }};
}
