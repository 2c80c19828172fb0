#include "src/translation/speexstream.h"

#include <array>

#include <speex/speex.h>
#include <speex/speex_header.h>

#include "src/translation/microphones.h"

namespace ovra5::translation {
namespace {

using namespace std::string_view_literals;

constexpr std::size_t kFrameSamples = kSamplesPerSecond / 50;
constexpr auto kComments = "\6\0\0\0ktlite\0\0\0\0"sv;  // who has made the stream, and nothing else

}  // namespace

SpeexStream::SpeexStream() : compressor_(ZarSpeexCompressor({kZarFloat32, kSamplesPerSecond, 1})) {
  ogg_stream_init(&stream_, 1);
  SpeexHeader header;
  speex_init_header(&header, kSamplesPerSecond, 1, speex_lib_get_mode(SPEEX_MODEID_WB));
  header.frames_per_packet = 1;
  int size = 0;
  char* const packet = speex_header_to_packet(&header, &size);
  put(packet, size);
  speex_header_free(packet);
  put(kComments.data(), kComments.size());
}

SpeexStream::~SpeexStream() { ogg_stream_clear(&stream_); }

std::string SpeexStream::add(std::string_view block) {
  auto pages = takePages();
  std::array<std::int16_t, kBlockSize / sizeof(std::int16_t)> samples{};
  block.copy(reinterpret_cast<char*>(samples.data()), sizeof samples);
  for (auto next = samples.begin(); next != samples.end();) {
    std::array<float, kFrameSamples> frame;
    for (float& sample : frame) sample = ZarSampleToFloat(*next++);
    std::array<std::uint8_t, 200> packet;
    position_ += kFrameSamples;
    put(packet.data(), compressor_->compress(frame, packet));
  }
  return pages + takePages();
}

void SpeexStream::put(const void* packet, std::size_t size) {
  ogg_iovec_t bytes{const_cast<void*>(packet), size};
  ogg_stream_iovecin(&stream_, &bytes, 1, false, position_);
}

std::string SpeexStream::takePages() {
  std::string pages;
  for (ogg_page page; ogg_stream_flush(&stream_, &page);) {
    pages.append(page.header, page.header + page.header_len);
    pages.append(page.body, page.body + page.body_len);
  }
  return pages;
}

}  // namespace ovra5::translation
