// Recorded sound of one channel: how to measure a tone in it, and how it gets to another process.
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <optional>
#include <span>
#include <vector>

struct ZarSound {
  std::uint32_t sampleRate = 48000;
  std::vector<float> samples{};

  std::chrono::nanoseconds duration() const;
  /// Its end; all of it when it is shorter.
  ZarSound last(std::chrono::nanoseconds duration) const;

  /// The energy at this frequency in dBFS, as `ZarAudioEnergy` counts it; -127 for less than 50 ms. It is measured in
  /// pieces of that length, so a jump in the tone hardly shows, and tones that are 60 Hz apart are told apart.
  double toneLevel(double frequency) const;

  /// In the whole record of a clocked speaker: how late each beep of a clocked microphone begins, which must be less
  /// than a second.
  std::vector<std::chrono::milliseconds> beepDelays(double frequency) const;
};

/// Writes a WAV file of 16 bits. It is whole after every `append`, so it can be read while it grows, and after its
/// program was killed.
class ZarWavWriter {
 public:
  ZarWavWriter(const std::filesystem::path& file, std::uint32_t sampleRate);

  bool isGood() const { return file_.good(); }
  /// A file that has reached the format's limit takes no more.
  void append(std::span<const float> samples);

 private:
  void writeHeader();

  std::ofstream file_;
  const std::uint32_t sampleRate_;
  std::uint32_t bytes_ = 0;
};

/// Reads what `ZarWavWriter` writes, or only so much of its end. Nothing for any other file.
std::optional<ZarSound> ZarWavRead(const std::filesystem::path& file,
                                   std::optional<std::chrono::nanoseconds> last = {});
