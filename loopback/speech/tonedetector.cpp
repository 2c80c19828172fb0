#include "loopback/speech/tonedetector.h"

#include <cmath>
#include <utility>

namespace loopback {
namespace {

constexpr int kRate = 16000;
constexpr int kAudible = 500;
constexpr int kShortestTone = kRate / 20, kPause = kRate / 2;

}  // namespace

std::vector<int> ToneDetector::feed(std::string_view bytes) {
  std::vector<int> pitches;
  for (std::size_t i = 0; i + 1 < bytes.size(); i += 2, ++position_) {
    const auto sample = static_cast<std::int16_t>(std::uint8_t(bytes[i]) | std::uint8_t(bytes[i + 1]) << 8);
    if (sample < -kAudible) isLow_ = true;
    if (sample > kAudible && std::exchange(isLow_, false)) {
      if (waves_++ == 0) firstWave_ = position_;
      lastWave_ = position_;
    }
    if (waves_ == 0 || position_ - lastWave_ < kPause) continue;
    if (const auto pitch = finish()) pitches.push_back(*pitch);
  }
  return pitches;
}

std::optional<int> ToneDetector::finish() {
  const int waves = std::exchange(waves_, 0);
  isLow_ = false;
  if (waves == 0 || lastWave_ - firstWave_ < kShortestTone) return std::nullopt;
  return 10 * static_cast<int>(std::lround((waves - 1) * (kRate / 10.) / static_cast<double>(lastWave_ - firstWave_)));
}

}  // namespace loopback
