#include "loopback/speech/speexreader.h"

#include <algorithm>

#include <speex/speex_header.h>

namespace loopback {

SpeexReader::SpeexReader() { ogg_stream_init(&stream_, 0); }

SpeexReader::~SpeexReader() {
  ogg_stream_clear(&stream_);
  ogg_sync_clear(&pages_);
}

std::optional<std::string> SpeexReader::take(std::string_view pages) {
  const auto size = static_cast<long>(pages.size());
  std::ranges::copy(pages, ogg_sync_buffer(&pages_, size));
  ogg_sync_wrote(&pages_, size);
  std::string samples;
  ogg_page page;
  while (const int found = ogg_sync_pageout(&pages_, &page)) {
    if (found < 0) return std::nullopt;
    if (ogg_page_bos(&page)) ogg_stream_reset_serialno(&stream_, ogg_page_serialno(&page));
    if (ogg_stream_pagein(&stream_, &page) != 0) return std::nullopt;
    ogg_packet packet;
    while (const int next = ogg_stream_packetout(&stream_, &packet)) {
      if (next < 0 || !takePacket(packet, samples)) return std::nullopt;
    }
  }
  return samples;
}

bool SpeexReader::takePacket(const ogg_packet& packet, std::string& samples) {
  if (packet.packetno == 0) {
    const std::unique_ptr<SpeexHeader, void (*)(void*)> header(
        speex_packet_to_header(reinterpret_cast<char*>(packet.packet), static_cast<int>(packet.bytes)),
        speex_header_free);
    return header && header->rate == 16000 && header->nb_channels == 1;
  }
  if (packet.packetno == 1) return true;  // comments
  const auto frame = decompressor_->decompress({packet.packet, static_cast<std::size_t>(packet.bytes)});
  for (const auto sample : frame) samples += {static_cast<char>(sample & 0xff), static_cast<char>(sample >> 8)};
  return !frame.empty();
}

}  // namespace loopback
