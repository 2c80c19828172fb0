// The sound that a client has compressed.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include <ogg/ogg.h>

#include "platform/codecs/audiocodec.h"

namespace loopback {

/// Reads Speex in an Ogg stream of one channel at 16 kHz.
class SpeexReader {
 public:
  SpeexReader();
  ~SpeexReader();

  /// Gives 16-bit samples, low byte first. Nothing when the pages break a rule.
  std::optional<std::string> take(std::string_view pages);

 private:
  bool takePacket(const ogg_packet& packet, std::string& samples);

  const std::unique_ptr<ZarSoundDecompressor> decompressor_ = ZarSpeexDecompressor({kZarInt16, 16000, 1});
  ogg_sync_state pages_{};
  ogg_stream_state stream_{};
};

}  // namespace loopback
