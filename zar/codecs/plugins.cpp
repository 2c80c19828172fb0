#include "zar/codecs/plugins.h"

#include "zar/codecs/shells.h"

namespace {

// VP9 has the usual CPU factors; for the others bench_packets measures them beside it.
constexpr std::uint32_t kH264EncodeFactor = 10'100, kH264DecodeFactor = 20'300;

constexpr ZarPictureLimits kAnySize{};
constexpr ZarPictureLimits kH264Sizes{
    .step = 2, .smallestSide = 16, .mostMacroblocks = 36864, .pixelsPerThread = 1280 * 720};

// In the default order of preference. "H264-SVC" with one layer is plain H.264.
constexpr ZarVideoCodecRow kVideoCodecs[] = {
    {"preVP9", nullptr, &kZarVp9Payload, kAnySize, ZarVp9Compressor, ZarVp9Decompressor, 2970, 8910},
    {"H264-SVC", "83", &kZarH264Payload, kH264Sizes, ZarH264Compressor, ZarH264Decompressor, kH264EncodeFactor,
     kH264DecodeFactor},
    {"VP8", nullptr, &kZarVp8Payload, kAnySize, ZarVp8Compressor, ZarVp8Decompressor, 6900, 11'000},
    {"H264", "66", &kZarH264Payload, kH264Sizes, ZarH264Compressor, ZarH264Decompressor, kH264EncodeFactor,
     kH264DecodeFactor},
};

constexpr ZarAudioCodecRow kAudioCodecs[] = {
    {"OPUS", 48000, 2, 32'000, true, true, ZarOpusCompressor, ZarOpusDecompressor},
    {"SPEEX", 32000, 1, 29'600, false, true, ZarSpeexCompressor, ZarSpeexDecompressor},
    {"SPEEX", 16000, 1, 27'800, false, true, ZarSpeexCompressor, ZarSpeexDecompressor},
    {"PCMU", 8000, 1, 64'000, false, false, ZarPcmuCompressor, ZarPcmuDecompressor},
};

ZarCodec codecOf(const ZarVideoCodecRow& row) {
  ZarCodec codec{.kind = ZarMediaKind::Video, .name = row.name, .clockRate = kZarVideoClockRate};
  if (row.profile) codec.parameters = {{"profile", row.profile}, {"level", "50"}};
  return codec;
}

ZarCodec codecOf(const ZarAudioCodecRow& row) {
  return {.kind = ZarMediaKind::Audio, .name = row.name, .clockRate = row.sampleRate, .channels = row.channels};
}

template <class Row, std::size_t kCount>
const Row* findRow(const Row (&rows)[kCount], const ZarCodec& codec) {
  for (const Row& row : rows)
    if (codecOf(row) == codec) return &row;
  return nullptr;
}

const ZarAudioCodecRow* findAudioRow(const ZarCodec& codec) {
  return findRow(kAudioCodecs, ZarCodecIsNamed(codec, "RED") && !codec.bound.empty() ? *codec.bound.front() : codec);
}

}  // namespace

std::vector<std::shared_ptr<const ZarCodec>> ZarCodecsGetDefault(ZarMediaKind kind) {
  std::vector<std::shared_ptr<const ZarCodec>> codecs;
  if (kind == ZarMediaKind::Video)
    for (const auto& row : kVideoCodecs) codecs.push_back(std::make_shared<const ZarCodec>(codecOf(row)));
  if (kind == ZarMediaKind::Audio) {
    for (const auto& row : kAudioCodecs) {
      const auto codec = std::make_shared<const ZarCodec>(codecOf(row));
      if (row.isOfferedInRed) codecs.push_back(ZarCodecConstructRed(codec));
      codecs.push_back(codec);
    }
  }
  return codecs;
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
