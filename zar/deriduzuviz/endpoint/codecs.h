// The codecs that an endpoint offers, the preferred one first. Their plug-ins are found by name.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "zar/records/media/source.h"

struct DarodVideoCodecEntry {
  std::string name{};
  ZarNameValuePairs formatParameters{};
  std::uint32_t clockRate = 90000;

  bool operator==(const DarodVideoCodecEntry&) const = default;
};

struct DarodAudioCodecEntry {
  std::string name{};
  std::uint32_t sampleRate = 0, channels = 0;
  bool hasRedundancy = false;  ///< it travels inside "RED" of the same rate and channels

  bool operator==(const DarodAudioCodecEntry&) const = default;
};

struct DarodCodecPreference {
  std::vector<DarodVideoCodecEntry> video{};
  std::vector<DarodAudioCodecEntry> audio{};

  bool operator==(const DarodCodecPreference&) const = default;
};

/// With both it is what an endpoint begins with. Without `withVp9` there is no VP8 either.
DarodCodecPreference DarodCodecPreferenceBuild(bool withVp9, bool withOpus);

/// What the option "VP9" puts in the place of any other.
DarodCodecPreference DarodCodecPreferenceVp9Only();

// ---- Called by tests alone ----

std::string DarodAudioCodecEntryGetKey(const DarodAudioCodecEntry& entry);          ///< "OPUS_48000_2_RED"
std::string DarodAudioCodecEntryGetDescription(const DarodAudioCodecEntry& entry);  ///< "OPUS 48000Hz 2ch with RED"
