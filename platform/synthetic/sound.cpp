/*
 * Measures tones in recorded sound, and writes and reads the WAV file that carries it. Both
 * measurements rest on `amplitudes`, which compares short pieces of the sound with a tone:
 * `toneLevel` averages the power of the pieces, `beepDelays` looks for the places where they grow
 * loud after a pause. Writer and reader share `WavHeader`, and the writer adds samples before it
 * renews the sizes, so a reader can come at any moment between.
 */
#include "platform/synthetic/sound.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <complex>
#include <cstring>
#include <numbers>

#include "platform/frames/audioframe.h"

using namespace std::chrono_literals;

namespace {

// At this length the Hann window lets nothing through from a steady tone 40 or 60 Hz away, as
// these are whole multiples, from two up, of 1 / 50 ms = 20 Hz.
constexpr auto kMeasuredPiece = 50ms;

static_assert(std::endian::native == std::endian::little, "the header and the samples are written as they lie");
struct WavHeader {
  WavHeader(std::uint32_t sampleRate, std::uint32_t bytes)
      : restSize(bytes + sizeof(WavHeader) - 8), sampleRate(sampleRate), byteRate(sampleRate * 2), dataSize(bytes) {}
  bool operator==(const WavHeader&) const = default;

  ZarFourCC riff = ZarFourCCOf("RIFF");
  // What follows this field: the data and 36 bytes of header. 96000 bytes of samples give 96036.
  std::uint32_t restSize;
  ZarFourCC wave = ZarFourCCOf("WAVE"), format = ZarFourCCOf("fmt ");
  std::uint32_t formatSize = 16;
  std::uint16_t encoding = 1, channels = 1;
  std::uint32_t sampleRate, byteRate;
  std::uint16_t bytesPerSample = 2, bitsPerSample = 16;
  ZarFourCC data = ZarFourCCOf("data");
  std::uint32_t dataSize;
};
static_assert(sizeof(WavHeader) == 44);

/// Of this frequency, in pieces that begin a step apart.
std::vector<double> amplitudes(const ZarSound& sound, double frequency, std::chrono::nanoseconds piece,
                               std::chrono::nanoseconds step) {
  const ZarAudioFormat format{.sampleRate = sound.sampleRate};
  const std::size_t length = format.samplesIn(piece), stride = format.samplesIn(step);
  std::vector<std::complex<double>> probe(length);  // the tone under a Hann window, whose mean is a half
  for (std::size_t i = 0; i < length; ++i) {
    const double turn = 2 * std::numbers::pi * static_cast<double>(i);
    probe[i] =
        std::polar(0.5 - 0.5 * std::cos(turn / static_cast<double>(length)), turn * frequency / sound.sampleRate);
  }
  std::vector<double> found;
  // A step of less than one sample would never advance, so it finds nothing. Neither does a sound
  // shorter than one piece, and a remainder at the end is left out.
  for (std::size_t first = 0; stride > 0 && first + length <= sound.samples.size(); first += stride) {
    std::complex<double> sum;
    for (std::size_t i = 0; i < length; ++i) sum += probe[i] * double{sound.samples[first + i]};
    // A sine of amplitude A adds up to A * length / 4: one half from the sine itself, one from the
    // window's mean. The 4 undoes both.
    found.push_back(4 * std::abs(sum) / static_cast<double>(length));
  }
  return found;
}

}  // namespace

std::chrono::nanoseconds ZarSound::duration() const {
  return ZarAudioFormat{.sampleRate = sampleRate}.durationOf(samples.size());
}

ZarSound ZarSound::last(std::chrono::nanoseconds duration) const {
  const std::size_t count = std::min(samples.size(), ZarAudioFormat{.sampleRate = sampleRate}.samplesIn(duration));
  return {sampleRate, {samples.end() - static_cast<std::ptrdiff_t>(count), samples.end()}};
}

double ZarSound::toneLevel(double frequency) const {
  const std::vector<double> pieces = amplitudes(*this, frequency, kMeasuredPiece, kMeasuredPiece);
  double power = 0;
  // The mean power of a sine is half its squared amplitude: 0.1 gives 0.005, or -23 dBFS. With no
  // pieces the power stays 0, its logarithm is minus infinity, and the lower limit is returned.
  for (const double amplitude : pieces) power += amplitude * amplitude / 2 / static_cast<double>(pieces.size());
  return std::max<double>(10 * std::log10(power), kZarSilentEnergy);
}

std::vector<std::chrono::milliseconds> ZarSound::beepDelays(double frequency) const {
  constexpr auto kPiece = 20ms, kStep = 2ms, kShortestPause = 300ms;
  constexpr double kFaintest = 0.005;
  const std::vector<double> pieces = amplitudes(*this, frequency, kPiece, kStep);
  std::vector<std::chrono::milliseconds> delays;
  if (pieces.empty()) return delays;
  // A piece has half the amplitude when the beep begins in its middle.
  const double half = std::max(std::ranges::max(pieces) / 2, kFaintest);
  // `time` is the middle of the piece. The record starts at a whole second, as the beeps do, so a
  // beep heard from 1.150 s on gives about 150 ms. A gap under 300 ms doesn't split a beep, and
  // one that begins before the record has had that much quiet isn't counted.
  auto time = kPiece / 2, pause = 0ms;
  for (const double amplitude : pieces) {
    if (amplitude >= half && pause >= kShortestPause) delays.push_back(time % 1s);
    pause = amplitude < half ? pause + kStep : 0ms;
    time += kStep;
  }
  return delays;
}

ZarWavWriter::ZarWavWriter(const std::filesystem::path& file, std::uint32_t sampleRate)
    : file_(file, std::ios::binary | std::ios::trunc), sampleRate_(sampleRate) {
  writeHeader();
}

void ZarWavWriter::append(std::span<const float> samples) {
  std::vector<std::int16_t> narrow(samples.size());
  std::ranges::transform(samples, narrow.begin(), ZarSampleToInt16);
  const std::size_t bytes = narrow.size() * sizeof(std::int16_t);
  // Keeps both sizes in the header within 32 bits. A block that doesn't fit is dropped whole, and
  // `bytes_` stays as it was.
  if (bytes > UINT32_MAX - sizeof(WavHeader) - bytes_) return;
  // The last header left the position near the start, hence the seek. Until the header is renewed
  // it names the old size, so a reader ignores these samples instead of missing some.
  file_.seekp(0, std::ios::end)
      .write(reinterpret_cast<const char*>(narrow.data()), static_cast<std::streamsize>(bytes));
  bytes_ += static_cast<std::uint32_t>(bytes);
  writeHeader();
}

void ZarWavWriter::writeHeader() {
  const WavHeader header(sampleRate_, bytes_);
  file_.seekp(0).write(reinterpret_cast<const char*>(&header), sizeof header).flush();
}

std::optional<ZarSound> ZarWavRead(const std::filesystem::path& path, std::optional<std::chrono::nanoseconds> last) {
  std::ifstream file(path, std::ios::binary);
  WavHeader header(0, 0);
  if (!file.read(reinterpret_cast<char*>(&header), sizeof header)) return std::nullopt;
  header.restSize = WavHeader(0, header.dataSize).restSize;  // the writer may be between the two sizes
  // Compares all the fixed fields too, so stereo, another sample width or an additional chunk
  // before the data is refused.
  if (header != WavHeader(header.sampleRate, header.dataSize)) return std::nullopt;

  ZarSound sound{header.sampleRate};
  const std::size_t all = header.dataSize / sizeof(std::int16_t);
  std::size_t left = last ? std::min(all, ZarAudioFormat{.sampleRate = header.sampleRate}.samplesIn(*last)) : all;
  file.seekg(static_cast<std::streamoff>((all - left) * sizeof(std::int16_t)), std::ios::cur);
  // Also ends when the file holds less than its header says; the samples that did arrive are kept.
  while (left > 0 && file) {
    std::int16_t piece[4096];
    file.read(reinterpret_cast<char*>(piece), static_cast<std::streamsize>(std::min(left * 2, sizeof piece)));
    const std::size_t count = static_cast<std::size_t>(file.gcount()) / sizeof(std::int16_t);
    std::transform(piece, piece + count, std::back_inserter(sound.samples), ZarSampleToFloat);
    left -= count;
  }
  return sound;
}
