/*
 * Merges newly solved video configurations into the stored ones and gathers what the owner of each
 * source has to be told. Each of the source updates hands merge a rule that picks, for a source in
 * both lists, the old entry, the new one or neither. The stored list is changed in place, and the
 * returned changes are for the caller to pass on, as no encoder is called here. Sinks need no such
 * rule: their list is replaced as a whole.
 */
#include "zar/client/resourcemanager/resourceupdate.h"

#include <tuple>

#include "zar/client/resourcemanager/capabilities.h"
#include "zar/client/resourcemanager/log.h"

namespace {

using Source = ZarVideoSourceConfiguration;

/// `keep` gives what is stored for a source that had a configuration before, if anything. A new source is stored as it
/// is, and announced if there is a list for that.
template <class Keep>
void merge(ZarVideoSourceConfigurations& stored, const ZarVideoSourceConfigurations& solved,
           ZarEncoderChanges* announcements, Keep keep) {
  ZarVideoSourceConfigurations merged;
  for (const Source& before : stored)
    if (const Source* after = ZarFindSource(solved, before.sourceId))
      if (const Source* kept = keep(before, *after)) merged.push_back(*kept);
  // `stored` still holds the old list here, so a source that `keep` has just dropped counts as
  // known and is not added again. To a later call it is new.
  for (const Source& after : solved) {
    if (ZarFindSource(stored, after.sourceId)) continue;
    merged.push_back(after);
    if (announcements) announcements->push_back(ZarVideoSourceConfigurationAnnounce(after));
  }
  stored = std::move(merged);
}

ZarEncoderConfiguration difference(const Source& before, const Source& after) {
  // A member that stays the same becomes nullopt: if only the bit rate goes from 1000 to 1500,
  // only the bit rate is set in the change.
  const auto ifChanged = [&](auto member) {
    return before.*member == after.*member ? std::nullopt : std::optional(after.*member);
  };
  return {ifChanged(&Source::format), ifChanged(&Source::operatingMode), ifChanged(&Source::encodingThreads),
          ifChanged(&Source::bitrate), ifChanged(&Source::paceBitrate)};
}

}  // namespace

ZarEncoderChange ZarVideoSourceConfigurationAnnounce(const Source& source) {
  if (!source.active()) return {source.sourceId, source.userData, {source.format}};
  return {
      source.sourceId, source.userData, {source.format, source.operatingMode, source.encodingThreads, source.bitrate}};
}

ZarEncoderChanges ZarResourceManagerUpdateSourceConfiguration(
    ZarVideoSourceConfigurations& stored, const ZarVideoSourceConfigurations& solved,
    const std::function<bool(const std::string& sourceId)>& applies) {
  ZarEncoderChanges changes;
  merge(stored, solved, &changes, [&](const Source& before, const Source& after) {
    // An inactive source stays inactive here even if it would fit now;
    // ZarResourceManagerUpdateSourceActivity is what brings it back.
    if (!before.active() || !applies(before.sourceId)) return &before;
    const ZarEncoderConfiguration change = difference(before, after);
    if (change.format)
      ZAR_LOG(ZarResourceManagerLog, Info,
              "Changing encode resolution to match resource update changes. New resolution: %ux%u @ %u",
              after.format.width, after.format.height, ZarFrameRateOf(after.format.frameInterval));
    if (change != ZarEncoderConfiguration{}) changes.push_back({after.sourceId, after.userData, change});
    // Stored even when there is nothing to tell, because difference does not compare userData.
    return &after;
  });
  return changes;
}

ZarEncoderChanges ZarResourceManagerUpdateSourceActivity(ZarVideoSourceConfigurations& stored,
                                                         const ZarVideoSourceConfigurations& solved) {
  ZarEncoderChanges changes;
  // The return type is spelled out because nullptr and a pointer would not deduce to one type.
  merge(stored, solved, nullptr, [&](const Source& before, const Source& after) -> const Source* {
    if (!after.active()) return nullptr;
    // Active before and after: the old configuration stays, even where the solver now gives
    // another.
    if (before.active()) return &before;
    changes.push_back({after.sourceId, after.userData, {after.format, after.operatingMode, after.encodingThreads}});
    return &after;
  });
  ZAR_LOG(ZarResourceManagerUpdatesLog, Info, "ConfigSize: %zu", stored.size());
  return changes;
}

ZarEncoderChanges ZarResourceManagerNotifySourceFail(ZarVideoSourceConfigurations& stored,
                                                     const ZarVideoSourceConfigurations& solved) {
  ZarEncoderChanges changes;
  merge(stored, solved, &changes, [&](const Source& before, const Source& after) {
    // A source without room is announced on each call, also when it was inactive already.
    if (after.active()) return &before;
    changes.push_back(ZarVideoSourceConfigurationAnnounce(after));
    return &after;
  });
  ZAR_LOG(ZarResourceManagerUpdatesLog, Info, "ConfigSize: %zu", stored.size());
  return changes;
}

std::vector<ZarVideoSinkConfiguration> ZarResourceManagerApplySinkConfigurations(
    std::vector<ZarVideoSinkConfiguration>& stored, std::vector<ZarVideoSinkConfiguration> solved) {
  const auto values = [](const ZarVideoSinkConfiguration& sink) {
    return std::tie(sink.sink, sink.width, sink.height, sink.frameInterval, sink.pixelRate);
  };
  std::vector<ZarVideoSinkConfiguration> changes;
  // The owner is not among the values compared, so a new owner alone is stored but not reported.
  for (const ZarVideoSinkConfiguration& sink : solved)
    if (std::ranges::find(stored, values(sink), values) == stored.end()) changes.push_back(sink);
  stored = std::move(solved);
  return changes;
}
