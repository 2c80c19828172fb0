#include "zar/deriduzuviz/endpoint/codecs.h"

#include <fmt/format.h>

std::string DarodAudioCodecEntryGetKey(const DarodAudioCodecEntry& entry) {
  return fmt::format("{}_{}_{}_{}", entry.name, entry.sampleRate, entry.channels, entry.hasRedundancy ? "RED" : "");
}

std::string DarodAudioCodecEntryGetDescription(const DarodAudioCodecEntry& entry) {
  return fmt::format("{} {}Hz {}ch {}", entry.name, entry.sampleRate, entry.channels,
                     entry.hasRedundancy ? "with RED" : "");
}

DarodCodecPreference DarodCodecPreferenceBuild(bool withVp9, bool withOpus) {
  DarodCodecPreference all{
      {
          {"preVP9"},
          {"H264-SVC", {{"profile", "83"}, {"level", "50"}}},
          {"VP8"},
          {"H264", {{"profile", "66"}, {"level", "50"}}},
      },
      {
          {"OPUS", 48000, 2, true},
          {"OPUS", 48000, 2, false},
          {"SPEEX", 32000, 1, true},
          {"SPEEX", 32000, 1, false},
          {"SPEEX", 16000, 1, true},
          {"SPEEX", 16000, 1, false},
          {"PCMU", 8000, 1, false},
      },
  };
  if (!withVp9) std::erase_if(all.video, [](const auto& entry) { return !entry.name.starts_with("H264"); });
  if (!withOpus) std::erase_if(all.audio, [](const auto& entry) { return entry.name == "OPUS"; });
  return all;
}

DarodCodecPreference DarodCodecPreferenceVp9Only() { return {{{"preVP9"}}, {{"OPUS", 48000, 2, false}}}; }
