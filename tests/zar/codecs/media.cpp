#include "tests/zar/codecs/media.h"

#include <cstring>
#include <numbers>
#include <random>
#include <stdexcept>

#include <libyuv/compare.h>

namespace test::media {
namespace {

constexpr std::uint32_t kTextureSide = 256;

/// Waves with grain on them, twice side by side so that any row of it can be copied in one piece.
const std::vector<std::uint8_t>& texture() {
  static const auto pixels = [] {
    std::vector<std::uint8_t> made(2 * kTextureSide * kTextureSide);
    std::mt19937 random(1);
    const double turn = 2 * std::numbers::pi / kTextureSide;
    for (std::uint32_t y = 0; y < kTextureSide; ++y)
      for (std::uint32_t x = 0; x < kTextureSide; ++x)
        made[2 * kTextureSide * y + x] = made[2 * kTextureSide * y + kTextureSide + x] =
            static_cast<std::uint8_t>(120 + 50 * std::sin(turn * x) * std::cos(2 * turn * y) +
                                      20 * std::sin(turn * (9 * x + 5 * y)) + random() % 9);
    return made;
  }();
  return pixels;
}

void paint(const ZarVideoCanvas& canvas, std::size_t plane, ZarVideoRect part, std::uint32_t x, std::uint32_t y) {
  for (std::uint32_t row = 0; row < part.height; ++row) {
    const std::uint8_t* from = &texture()[2 * kTextureSide * ((y + row) % kTextureSide) + x % kTextureSide];
    std::uint8_t* to = canvas.data(plane) + (part.y + row) * canvas.pitch(plane) + part.x;
    for (std::uint32_t done = 0; done < part.width; done += kTextureSide)
      std::memcpy(to + done, from, std::min(kTextureSide, part.width - done));
  }
}

}  // namespace

ZarCodec codecNamed(const std::string& name, std::uint32_t clockRate) {
  for (const auto kind : {ZarMediaKind::Video, ZarMediaKind::Audio})
    for (const auto& codec : ZarCodecsGetDefault(kind))
      if (ZarCodecGetShownName(*codec) == name && (clockRate == 0 || codec->clockRate == clockRate)) return *codec;
  throw std::invalid_argument(name);
}

ZarVideoFrame scene(ZarVideoSize size, int index) {
  ZarBufferPool pool;
  ZarVideoCanvas canvas = ZarVideoFrameAllocate(kZarI420, size, pool).value();
  const auto step = static_cast<std::uint32_t>(index);
  paint(canvas, 0, {0, 0, size.width, size.height}, 4 * step, 2 * step);
  paint(canvas, 0, {7 * step % (size.width / 2), size.height / 3, size.width / 4, size.height / 4}, 90, 11 * step);
  const ZarVideoRect chroma{0, 0, (size.width + 1) / 2, (size.height + 1) / 2};
  paint(canvas, 1, chroma, 2 * step + 40, step);
  paint(canvas, 2, chroma, 2 * step, step + 70);
  canvas.frame.times.elapsed = std::chrono::nanoseconds(std::chrono::seconds(index)) / 30;
  return canvas.frame;
}

double psnr(const ZarVideoFrame& sent, const ZarVideoFrame& got) {
  const auto &a = sent.planes, &b = got.planes;
  return libyuv::I420Psnr(a[0].data, a[0].pitch, a[1].data, a[1].pitch, a[2].data, a[2].pitch, b[0].data, b[0].pitch,
                          b[1].data, b[1].pitch, b[2].data, b[2].pitch, got.width, got.height);
}

ZarAudioFrame tone(double hertz, const ZarAudioFormat& format, int index, std::chrono::milliseconds duration) {
  const std::size_t length = format.samplesIn(duration);
  std::vector<float> samples;
  for (std::size_t i = index * length; i < (index + 1) * length; ++i)
    samples.insert(samples.end(), format.channels,
                   static_cast<float>(0.5 * std::sin(2 * std::numbers::pi * hertz * i / format.sampleRate)));
  ZarAudioFrame frame = ZarAudioFrameOf(samples, format);
  frame.times.elapsed = index * duration;
  return frame;
}

std::vector<float> samplesOf(const std::vector<ZarAudioFrame>& frames) {
  std::vector<float> samples;
  for (const ZarAudioFrame& frame : frames)
    for (std::size_t i = 0; i < frame.length; ++i)
      samples.push_back(ZarSampleToFloat(frame.int16s()[i * frame.format.channels]));
  return samples;
}

double pitchOf(const std::vector<float>& samples, std::uint32_t sampleRate) {
  constexpr float kSwing = 0.15f;
  const std::span<const float> half = std::span(samples).subspan(samples.size() / 2);
  int rises = 0;
  bool low = false;
  for (const float sample : half) {
    rises += low && sample > kSwing;
    low = sample < -kSwing || (low && sample <= kSwing);
  }
  return half.empty() ? 0 : static_cast<double>(rises) * sampleRate / half.size();
}

void Sender::send(ZarEncodedPacket packet) {
  if (onSend) onSend();
  const std::lock_guard guard(lock_);
  sent_.push_back(
      {packet, {{packet.marker, kPayloadType, sequence_++, timestamp_ += packet.timestampStep, 1}, packet.payload}});
}

std::vector<Sender::Sent> Sender::take() {
  const std::lock_guard guard(lock_);
  return std::exchange(sent_, {});
}

Receiver::Received Receiver::received() const {
  const std::lock_guard guard(lock_);
  return received_;
}

void Receiver::frame(ZarMediaFrame frame) {
  if (onFrame) onFrame();
  const std::lock_guard guard(lock_);
  if (const auto* picture = std::get_if<ZarVideoFrame>(&frame)) received_.pictures.push_back(*picture);
  if (const auto* sound = std::get_if<ZarAudioFrame>(&frame)) received_.sounds.push_back(*sound);
}

void Receiver::count(Counter counter, unsigned amount) {
  const std::lock_guard guard(lock_);
  (counter == Counter::Lost        ? received_.lost
   : counter == Counter::Concealed ? received_.concealed
                                   : received_.reordered) += amount;
}

void Receiver::sendFir() {
  const std::lock_guard guard(lock_);
  ++received_.firs;
  received_.firStands = true;
}

void Receiver::clearFir() {
  const std::lock_guard guard(lock_);
  received_.firStands = false;
}

void Receiver::sendNack(std::uint16_t sequence) {
  const std::lock_guard guard(lock_);
  received_.asked.push_back(sequence);
  received_.pending.insert(sequence);
}

void Receiver::clearNack(std::uint16_t sequence) {
  const std::lock_guard guard(lock_);
  received_.pending.erase(sequence);
}

std::chrono::nanoseconds Receiver::elapsedTime(std::uint32_t timestamp, std::uint32_t clockRate) {
  return std::chrono::nanoseconds(std::chrono::seconds(timestamp - 0xFFFF0000)) / clockRate;
}

}  // namespace test::media
