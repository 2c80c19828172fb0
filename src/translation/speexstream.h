// Sound for a recognition service, at an eighth of what its samples take.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include <ogg/ogg.h>

#include "platform/codecs/audiocodec.h"

namespace ovra5::translation {

/// Speex in an Ogg stream, a page for each block.
class SpeexStream {
 public:
  SpeexStream();
  ~SpeexStream();

  /// The page for these samples, behind those that begin the stream if it is the first. Silence fills up a block that
  /// isn't whole, and so brings out what the codec holds back.
  std::string add(std::string_view block);

 private:
  void put(const void* packet, std::size_t size);
  std::string takePages();

  const std::unique_ptr<ZarSoundCompressor> compressor_;
  ogg_stream_state stream_{};
  std::int64_t position_ = 0;  ///< in samples
};

}  // namespace ovra5::translation
