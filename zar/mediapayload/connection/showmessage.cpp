/*
 * Converts a show request to numbered RTCP entries and back. Two tables tie the entry ids to
 * fields of the request, and both directions loop over them, so the two can't disagree about an
 * id. Writing puts the enable entry first and leaves out fields without a value; reading takes the
 * entries in any order and ignores ids that it doesn't look for.
 */
#include "zar/mediapayload/connection/showmessage.h"

#include <algorithm>
#include <limits>

namespace {

constexpr std::uint8_t kEnableId = 1;

struct Number {
  std::uint8_t id;
  std::optional<std::uint32_t> ZarShowRequest::*field;
};
constexpr Number kNumbers[]{
    {2, &ZarShowRequest::preference},    {5, &ZarShowRequest::frameRate},     {6, &ZarShowRequest::pixelRate},
    {7, &ZarShowRequest::bandwidth},     {10, &ZarShowRequest::minFrameRate}, {11, &ZarShowRequest::minPixelRate},
    {12, &ZarShowRequest::minBandwidth},
};

struct Size {
  std::uint8_t widthId, heightId;
  std::optional<ZarShowRequest::Size> ZarShowRequest::*field;
};
constexpr Size kSizes[]{{3, 4, &ZarShowRequest::size}, {8, 9, &ZarShowRequest::minSize}};

}  // namespace

std::vector<ZarRtcpShowEntry> ZarShowMessageWrite(const ZarShowMessage& message) {
  std::vector<ZarRtcpShowEntry> entries{{kEnableId, message.enable}};
  for (const auto& [id, field] : kNumbers)
    if (const auto& value = message.request.*field) entries.push_back({id, *value});
  // A size of 1280 by 720 becomes the entries {3, 1280} and {4, 720}.
  for (const auto& [widthId, heightId, field] : kSizes)
    if (const auto& size = message.request.*field)
      entries.insert(entries.end(), {{widthId, size->width}, {heightId, size->height}});
  return entries;
}

std::optional<ZarShowMessage> ZarShowMessageRead(const std::vector<ZarRtcpShowEntry>& entries) {
  const auto last = [&](std::uint8_t id) {
    std::optional<std::uint32_t> value;
    // A repeated id overwrites, so its last entry wins. A value of 4294967296 becomes 4294967295
    // instead of wrapping to 0.
    for (const auto& entry : entries)
      if (entry.id == id) value = std::min<std::uint64_t>(entry.value, std::numeric_limits<std::uint32_t>::max());
    return value;
  };
  const auto enable = last(kEnableId);
  if (!enable) return std::nullopt;

  ZarShowMessage message{.enable = *enable != 0};
  for (const auto& [id, field] : kNumbers) message.request.*field = last(id);
  for (const auto& [widthId, heightId, field] : kSizes)
    if (const auto width = last(widthId), height = last(heightId); width && height)
      message.request.*field = ZarShowRequest::Size{*width, *height};
  return message;
}
