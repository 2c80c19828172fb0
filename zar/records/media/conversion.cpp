/*
 * Translates show requests, name and value pairs, camera control and source descriptions between
 * the program's records and the protocol's elements. The source conversions call those for pairs
 * and camera control for their nested parts. What is absent in a record is mostly left out of the
 * element, and the reading side fills in the matching default, so the two directions must be
 * changed together.
 */
#include "zar/records/media/conversion.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

using Element = ZarProtocolShowParameters;

// Drives both directions, so a new number needs just one row here. The optionals are copied whole,
// which keeps an absent value distinct from 0.
constexpr std::pair<std::optional<std::uint32_t> ZarShowRequest::*, std::optional<std::uint32_t> Element::*> kNumbers[]{
    {&ZarShowRequest::preference, &Element::preference},
    {&ZarShowRequest::frameRate, &Element::framesPerSec},
    {&ZarShowRequest::pixelRate, &Element::pixelRate},
    {&ZarShowRequest::bandwidth, &Element::bandwidth},
    {&ZarShowRequest::minFrameRate, &Element::minFramesPerSec},
    {&ZarShowRequest::minPixelRate, &Element::minPixelRate},
    {&ZarShowRequest::minBandwidth, &Element::minBandwidth},
    {&ZarShowRequest::temporalSpatialTradeoff, &Element::temporalSpatialTradeoff},
    {&ZarShowRequest::connectionId, &Element::connectionId},
};

// Kept apart from the numbers because the two sides have different size types, which need a
// conversion of width and height.
constexpr std::pair<std::optional<ZarShowRequest::Size> ZarShowRequest::*,
                    std::optional<ZarProtocolResolution> Element::*>
    kSizes[]{{&ZarShowRequest::size, &Element::windowSize}, {&ZarShowRequest::minSize, &Element::minWindowSize}};

// The wire has floating-point numbers, and a far end may send any of them.
std::int64_t toBound(double value) {
  // Just below the limit of a signed 64-bit integer, about 9.22e18, since casting a double beyond
  // that limit is undefined. Infinity becomes 9e18, and 2.7 becomes 2, as the cast drops the
  // fraction. NaN is tested first because clamping would let it through.
  constexpr double kLargest = 9e18;
  return std::isnan(value) ? 0 : static_cast<std::int64_t>(std::clamp(value, -kLargest, kLargest));
}

}  // namespace

Element ZarShowRequestToProtocol(const ZarShowRequest& request) {
  Element element;
  for (const auto& [field, member] : kNumbers) element.*member = request.*field;
  for (const auto& [field, member] : kSizes)
    if (const auto& size = request.*field) element.*member = ZarProtocolResolution{size->width, size->height};
  return element;
}

ZarShowRequest ZarShowRequestFromProtocol(const Element& element) {
  ZarShowRequest request;
  for (const auto& [field, member] : kNumbers) request.*field = element.*member;
  for (const auto& [field, member] : kSizes)
    if (const auto& size = element.*member) request.*field = ZarShowRequest::Size{size->width, size->height};
  return request;
}

// Order and repeated names are kept.
std::vector<ZarProtocolProperty> ZarNameValuePairsToProtocol(const ZarNameValuePairs& pairs) {
  std::vector<ZarProtocolProperty> elements;
  for (const auto& [name, value] : pairs) elements.push_back({name, value});
  return elements;
}

ZarNameValuePairs ZarNameValuePairsFromProtocol(const std::vector<ZarProtocolProperty>& elements) {
  ZarNameValuePairs pairs;
  for (const auto& element : elements) pairs.push_back({element.name, element.value});
  return pairs;
}

// Flattens the two levels, key and then mode, into one list. A key with three modes gives three
// parameters that share the id.
ZarProtocolRemoteControl ZarCameraControlToProtocol(const ZarCameraControlCapabilities& capabilities) {
  ZarProtocolRemoteControl element{.id = capabilities.id};
  for (const auto& [key, modes] : capabilities.parameters) {
    for (const auto& [mode, range] : modes) {
      auto& parameter = element.parameter.emplace_back(ZarProtocolRemoteControlParameter{.id = key, .mode = mode});
      // The parameter stays in the element without bounds, so the far end still learns of the
      // mode.
      if (!range) continue;
      parameter.min = range->minimum;
      parameter.max = range->maximum;
    }
  }
  return element;
}

ZarCameraControlCapabilities ZarCameraControlFromProtocol(const ZarProtocolRemoteControl& element) {
  ZarCameraControlCapabilities capabilities{.id = element.id};
  for (const auto& parameter : element.parameter) {
    // The lookup creates the entry, so a mode without a range is remembered too.
    auto& range = capabilities.parameters[parameter.id][parameter.mode];
    // One bound alone is not a range. If the same id and mode come twice, a later complete pair
    // replaces the earlier one, and an incomplete one leaves it.
    if (parameter.min && parameter.max) range = {toBound(*parameter.min), toBound(*parameter.max)};
  }
  return capabilities;
}

ZarProtocolSource ZarSourceDescriptionToProtocol(const ZarSourceDescription& source) {
  // The ids at the top level repeat those of one stream, while the map below lists all the streams
  // with their connections. A reader that finds no map can still use the former.
  ZarProtocolSource element{.id = source.stream().ssrc,
                            .idStr = source.id,
                            .secondaryId = source.stream().secondarySsrc,
                            .type = ZarSourceTypeGetScelName(source.type),
                            .properties = ZarNameValuePairsToProtocol(source.attributes)};
  // An empty name or processing is left out, and so is `processed` when true; reading gives the
  // same values back for what is missing.
  if (!source.name.empty()) element.name = source.name;
  if (!source.processing.empty()) element.signal = source.processing;
  if (!source.processed) element.dyn = false;
  if (source.cameraControl) element.rc = ZarCameraControlToProtocol(*source.cameraControl);
  for (const auto& stream : source.streams) {
    auto& binding = element.ssrcMap.emplace_back(ZarProtocolSsrcMap{stream.connectionId, {stream.ssrc}});
    // The order matters: the reader takes the first number as the primary and the second as the
    // secondary.
    if (stream.secondarySsrc) binding.ssrc.push_back(*stream.secondarySsrc);
  }
  return element;
}

std::optional<ZarSourceDescription> ZarSourceDescriptionFromProtocol(const ZarProtocolSource& element) {
  const auto type = ZarSourceTypeFromScelName(element.type);
  // A type that has no counterpart here rejects the whole source.
  if (!type) return std::nullopt;
  // Without a text id the number serves as one, so 42 becomes "42". A text id that is present but
  // empty is taken as it is.
  ZarSourceDescription source{.id = element.idStr.value_or(std::to_string(element.id)),
                              .name = element.name.value_or(""),
                              .type = *type,
                              .processing = element.signal.value_or(""),
                              .attributes = ZarNameValuePairsFromProtocol(element.properties),
                              .streams = {},
                              .processed = element.dyn.value_or(true)};
  if (element.rc) source.cameraControl = ZarCameraControlFromProtocol(*element.rc);
  for (const auto& [connection, ssrcs, unparsed] : element.ssrcMap) {
    // Without this, reading the first number of an empty binding would be undefined. Numbers after
    // the second are ignored.
    if (ssrcs.empty()) continue;
    source.streams.push_back(
        {ssrcs[0], ssrcs.size() > 1 ? std::optional(ssrcs[1]) : std::nullopt, static_cast<std::uint16_t>(connection)});
  }
  // Applies when the map is missing or all its bindings were empty. The result therefore has at
  // least one stream, here with the default connection id.
  if (source.streams.empty()) source.streams.push_back({element.id, element.secondaryId});
  return source;
}
