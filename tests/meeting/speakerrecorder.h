#pragma once

#include <algorithm>

#include "platform/synthetic/sound.h"
#include "tests/kit/soundserver.h"

namespace test {

/// Listens at a sound server's speaker.
class SpeakerRecorder {
 public:
  explicit SpeakerRecorder(const SoundServer& server)
      : process_({"parec", "--server", server.address(), "--device=speaker.monitor", "--format=float32le",
                  "--rate=48000", "--channels=1", "--latency-msec=50"}) {}

  /// The last half second.
  ZarSound heard() const {
    const auto bytes = process_.output();
    ZarSound sound{.samples = std::vector<float>(bytes.size() / sizeof(float))};
    std::copy_n(bytes.data(), sound.samples.size() * sizeof(float), reinterpret_cast<char*>(sound.samples.data()));
    return sound.last(std::chrono::milliseconds(500));
  }

 private:
  const Process process_;
};

}  // namespace test
