// What microphones and the loopback need of a speaker to cancel its echo.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/audio/audioplayback.h"
#include "zar/deriduzuviz/devices/speaker.h"
#include "zar/deriduzuviz/mediaformat/mediaformat.h"

/// Lasts until its holder drops it.
struct DarodEchoPairing {
  const std::shared_ptr<ZarAudioPlaybackDevice> device;
  const std::string speakerName;
  /// The speaker is disabled or gone: the holder is to drop this, if it still has it.
  const std::function<void(const DarodEchoPairing*)> onSpeakerGone;
};

/// Null when the speaker is disabled.
std::shared_ptr<DarodEchoPairing> DarodLocalSpeakerPair(DarodLocalSpeaker& speaker,
                                                        std::function<void(const DarodEchoPairing*)> onSpeakerGone);

/// The record of a speaker, microphone or virtual audio source, as far as they are alike.
template <class Stats>
Stats DarodAudioStatsOf(std::string name, std::string id, const ZarAudioFormat& format) {
  return {.name = std::move(name),
          .id = std::move(id),
          .sampleRateSet = format.sampleRate,
          .bitsPerSample = format.bitsPerSample(),
          .numberOfChannels = format.channels,
          .format = DarodMediaFormatFromFourCC(format.sampleFormat)};
}
