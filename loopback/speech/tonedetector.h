// What the speech servers take for speech.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace loopback {

/// A sentence is a tone that half a second of silence follows. Gives its pitch, to the nearest 10 Hz.
class ToneDetector {
 public:
  /// 16-bit samples at 16 kHz, low byte first.
  std::vector<int> feed(std::string_view bytes);
  /// No more sound will come: the tone that hasn't had its silence.
  std::optional<int> finish();

 private:
  std::int64_t position_ = 0;  ///< in samples, as the next two
  std::int64_t firstWave_ = 0, lastWave_ = 0;
  int waves_ = 0;
  bool isLow_ = false;
};

}  // namespace loopback
