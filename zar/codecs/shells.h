// One encoder and one decoder serve all video codecs, and another pair all audio codecs. A codec is a row for them.
#pragma once

#include <memory>

#include "base/timer/clock.h"
#include "base/zarlog/log.h"
#include "platform/codecs/audiocodec.h"
#include "platform/codecs/videocodec.h"
#include "zar/codecs/decoder.h"
#include "zar/codecs/encoder.h"
#include "zar/codecs/payload/videoformat.h"
#include "zar/codecs/videoplan.h"

inline constinit ZarLogCategory ZarCodecLog{"ZarCodec", "Encoders and decoders"};

struct ZarVideoCodecRow {
  const char* name;
  const char* profile = nullptr;  ///< null for a codec without parameters
  const ZarVideoPayloadFormat* payload;
  ZarPictureLimits limits{};
  std::unique_ptr<ZarPictureCompressor> (*compressor)(const ZarPictureCompressor::Setup&,
                                                      const ZarPictureCompressor::Rate&);
  std::unique_ptr<ZarPictureDecompressor> (*decompressor)();
  std::uint32_t encodeFactor{}, decodeFactor{};  ///< see `ZarEncoder::State` and `ZarDecoder`
  bool needsPermission = false;                  ///< the tenant's: "VP9"
  bool isChosenFirst = false;                    ///< sent whenever the far end takes it, wherever that has listed it
};

struct ZarAudioCodecRow {
  const char* name;
  std::uint32_t sampleRate, channels;
  std::uint32_t bitsPerSecond;  ///< of one channel
  bool isTunable;               ///< in rate and packet length
  bool isOfferedInRed;
  bool needsPermission;  ///< the tenant's: "OpusAudio"
  std::unique_ptr<ZarSoundCompressor> (*compressor)(const ZarAudioFormat&);
  std::unique_ptr<ZarSoundDecompressor> (*decompressor)(const ZarAudioFormat&);
};

// Rows last as long as the process. The codec of an audio shell may be "RED" around the row's.

std::shared_ptr<ZarEncoder> ZarVideoEncoderConstruct(const ZarVideoCodecRow& row, const ZarCodec& codec, bool isShare,
                                                     std::weak_ptr<ZarEncoderSink> sink,
                                                     std::shared_ptr<ovra5::Clock> clock);
std::shared_ptr<ZarDecoder> ZarVideoDecoderConstruct(const ZarVideoCodecRow& row,
                                                     std::weak_ptr<ZarDecoderContext> context,
                                                     std::shared_ptr<ovra5::Clock> clock);
std::shared_ptr<ZarEncoder> ZarAudioEncoderConstruct(const ZarAudioCodecRow& row, const ZarCodec& codec, bool isShare,
                                                     std::weak_ptr<ZarEncoderSink> sink);
std::shared_ptr<ZarDecoder> ZarAudioDecoderConstruct(const ZarAudioCodecRow& row, const ZarCodec& codec,
                                                     std::weak_ptr<ZarDecoderContext> context,
                                                     std::shared_ptr<ovra5::Clock> clock);
