/*
 * Turns the default codecs of the plug-ins into the lists that an endpoint offers, and writes
 * audio entries as text.
 */
#include "zar/deriduzuviz/endpoint/codecs.h"

#include <fmt/format.h>

#include "zar/codecs/plugins.h"

// Without redundancy the last underscore stays, as in "OPUS_48000_2_".
std::string DarodAudioCodecEntryGetKey(const DarodAudioCodecEntry& entry) {
  return fmt::format("{}_{}_{}_{}", entry.name, entry.sampleRate, entry.channels, entry.hasRedundancy ? "RED" : "");
}

std::string DarodAudioCodecEntryGetDescription(const DarodAudioCodecEntry& entry) {
  return fmt::format("{} {}Hz {}ch {}", entry.name, entry.sampleRate, entry.channels,
                     entry.hasRedundancy ? "with RED" : "");
}

DarodCodecPreference DarodCodecPreferenceBuild(bool withVp9, bool withOpus) {
  DarodCodecPreference all;
  for (const auto& codec : ZarCodecsGetDefault(ZarMediaKind::Video, withVp9)) {
    DarodVideoCodecEntry entry{codec->name};
    for (const auto& [name, value] : codec->parameters) entry.formatParameters.push_back({name, value});
    all.video.push_back(std::move(entry));
  }
  for (const auto& codec : ZarCodecsGetDefault(ZarMediaKind::Audio, withOpus)) {
    // A codec that is bound to others is listed under the name of the first of them, but with its
    // own rate and channels: RED around OPUS becomes an OPUS entry with redundancy.
    const bool isInRed = !codec->bound.empty();
    all.audio.push_back(
        {isInRed ? codec->bound.front()->name : codec->name, codec->clockRate, codec->channels, isInRed});
  }
  return all;
}

DarodCodecPreference DarodCodecPreferenceVp9Only() { return {{{"preVP9"}}, {{"OPUS", 48000, 2, false}}}; }
