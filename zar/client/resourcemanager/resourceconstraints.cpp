/*
 * Keeps the lists of video source and sink constraints that the solver reads, with one record for
 * each id. Adding a source or setting a sink sorts its list by falling preference, using the
 * normalised preferences from the getters here. An operation that doesn't find what it needs, or
 * finds a duplicate, reports that by its result and leaves the list as it was. There is no locking
 * here, so the caller guards the constraints.
 */
#include "zar/client/resourcemanager/resourceconstraints.h"

#include <functional>

#include "zar/client/resourcemanager/capabilities.h"
#include "zar/client/resourcemanager/log.h"

// Unset, 0 and values above 10 all become the middle value 5, while 1 and 10 are kept.
std::uint32_t ZarVideoSourceConstraintsGetPreference(const ZarVideoSourceConstraints& source) {
  const std::uint32_t preference = source.preference.effective().value_or(0);
  return preference >= 1 && preference <= 10 ? preference : 5;
}

// Unset or small preferences are raised to 0.5; there is no upper bound.
float ZarVideoSinkConstraintsGetPreference(const ZarVideoSinkConstraints& sink) {
  return std::max(0.5F, sink.preference.value_or(0));
}

std::string ZarVideoSinkConstraintsToString(const ZarVideoSinkConstraints& sink) {
  std::string text;
  const auto add = [&](const char* name, const std::string& value) {
    // The inner parentheses make a std::string first; without them two plain character pointers
    // would be added.
    text += (text.empty() ? "" : "; ") + (name + (": " + value));
  };
  const auto addSize = [&](const char* name, std::optional<std::uint32_t> size) {
    if (size) add(name, std::to_string(*size));
  };
  const auto addInterval = [&](const char* name, std::optional<std::chrono::nanoseconds> interval) {
    if (interval)
      add(name, std::to_string(interval->count()) + " (" + std::to_string(ZarFrameRateOf(*interval)) + ".00 fps)");
  };
  addSize("maxWidth", sink.maxWidth);
  addSize("minWidth", sink.minWidth);
  addSize("maxHeight", sink.maxHeight);
  addSize("minHeight", sink.minHeight);
  addInterval("maxFrameInterval", sink.maxFrameInterval);
  addInterval("minFrameInterval", sink.minFrameInterval);
  // With a maximum width of 640 and a preference of 1, the text after the sink's name is
  // "maxWidth: 640; pref: 1.000000".
  if (sink.preference) add("pref", std::to_string(*sink.preference));
  return sink.sink.name + ": " + text;
}

bool ZarResourceManagerConstraintsAddVideoSourceConstraints(ZarResourceConstraints& constraints,
                                                            ZarVideoSourceConstraints source) {
  auto& sources = constraints.videoSourceConstraints;
  // A duplicate is dropped and the earlier record stays unchanged.
  if (ZarFindSource(sources, source.sourceId)) {
    ZAR_LOG(ZarResourceManagerLog, Warning, "Duplicate video source constraint for source %s", source.sourceId.c_str());
    return false;
  }
  sources.push_back(std::move(source));
  // Stable, so a new source goes behind earlier ones of equal preference: 8, 5 and a new 5 stay in
  // that order.
  std::ranges::stable_sort(sources, std::greater(), ZarVideoSourceConstraintsGetPreference);
  return true;
}

bool ZarResourceManagerConstraintsUpdateVideoSourceConstraints(ZarResourceConstraints& constraints,
                                                               ZarVideoSourceConstraints source) {
  auto* found = ZarFindSource(constraints.videoSourceConstraints, source.sourceId);
  // The new record takes the old one's place without sorting, so the order remains that of adding.
  if (found)
    *found = std::move(source);
  else
    ZAR_LOG(ZarResourceManagerLog, Warning, "Video source constraint for source %s not found when updating",
            source.sourceId.c_str());
  return found != nullptr;
}

bool ZarResourceManagerConstraintsRemoveVideoSourceConstraints(ZarResourceConstraints& constraints,
                                                               const std::string& sourceId) {
  if (std::erase_if(constraints.videoSourceConstraints, [&](const auto& each) { return each.sourceId == sourceId; }))
    return true;
  ZAR_LOG(ZarResourceManagerLog, Warning, "Video source constraint for source %s not found when removing",
          sourceId.c_str());
  return false;
}

bool ZarResourceManagerConstraintsSetVideoSinkConstraints(ZarResourceConstraints& constraints,
                                                          ZarVideoSinkConstraints sink) {
  auto& sinks = constraints.videoSinkConstraints;
  const auto found = std::ranges::find(sinks, sink.sink, &ZarVideoSinkConstraints::sink);
  // Decided before emplace_back, which may reallocate the list and invalidate `found`.
  const bool replaces = found != sinks.end();
  (replaces ? *found : sinks.emplace_back()) = std::move(sink);
  // Sorted after a replacement too, since the new record may carry another preference.
  std::ranges::stable_sort(sinks, std::greater(), ZarVideoSinkConstraintsGetPreference);
  return replaces;
}

bool ZarResourceManagerConstraintsRemoveVideoSinkConstraints(ZarResourceConstraints& constraints,
                                                             const ZarVideoSinkId& sink) {
  if (std::erase_if(constraints.videoSinkConstraints, [&](const auto& each) { return each.sink == sink; })) return true;
  ZAR_LOG(ZarResourceManagerLog, Warning, "Video sink constraint for source %s not found when removing",
          sink.name.c_str());
  return false;
}
