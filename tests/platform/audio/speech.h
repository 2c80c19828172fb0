#pragma once

#include <cmath>
#include <string>
#include <vector>

#include "platform/frames/audioconverter.h"
#include "platform/synthetic/sound.h"
#include "tests/kit/files.h"
#include "tests/kit/process.h"

namespace test {

/// At 48 kHz and half its loudness, repeated to fill the time.
inline std::vector<float> speech(const std::string& voice, const std::string& text, int seconds) {
  const ScratchFolder folder;
  run({"espeak-ng", "-v", voice, "-a", "50", "-w", folder / "speech.wav", text});
  const ZarSound spoken = ZarWavRead(folder / "speech.wav").value();
  ZarAudioConverter converter(48000, 1);
  const auto once = converter.convert(spoken.samples, spoken.sampleRate, 1);
  std::vector<float> all(48000 * seconds);
  for (std::size_t i = 0; i < all.size(); ++i) all[i] = once[i % once.size()];
  return all;
}

inline constexpr char kLongSentence[] =
    "The quarterly figures look better than expected although shipping costs rose sharply in the northern region and "
    "nobody knows yet whether the new warehouse will open before the end of the year";

}  // namespace test
