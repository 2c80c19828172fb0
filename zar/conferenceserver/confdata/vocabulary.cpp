#include "zar/conferenceserver/confdata/vocabulary.h"

#include <algorithm>
#include <span>

#include "base/bytes/anycase.h"
#include "base/tables/lookup.h"

namespace {

using Names = std::span<const char* const>;

constexpr const char* kClientTypes[] = {"None", "Guest", "Recorder", "Legacy", "Control"};
constexpr const char* kClearances[] = {"None", "Owner", "Admin", "Moderator", "Operator"};
constexpr const char* kJobs[] = {"None", "Lecturer"};
constexpr const char* kCameraStatuses[] = {"", "Ready", "Privacy", "Locked", "Error"};
constexpr const char* kRecorderFlags[] = {"Error", "Recording", "WebCasting", "Paused"};
constexpr const char* kCameraFlags[] = {"Camera",    "Visca",    "PanTiltNudge",   "PanTiltMove", "PanTiltRubberBand",
                                        "ZoomNudge", "ZoomMove", "ZoomRubberBand", "PhotoCapture"};
constexpr std::uint32_t kCameraTypes = zarCameraControl::Camera | zarCameraControl::Visca;

template <class Value>
Value valueOf(Names names, std::string_view text, Value otherwise) {
  const auto found = std::find(names.begin(), names.end(), text);
  return found == names.end() ? otherwise : static_cast<Value>(found - names.begin());
}

std::uint32_t flagsOf(Names names, std::string_view text, std::uint32_t unknown) {
  std::uint32_t flags = 0;
  while (!text.empty()) {
    const auto word = text.substr(0, text.find(' '));
    text.remove_prefix(std::min(word.size() + 1, text.size()));
    if (word.empty()) continue;
    const auto found =
        std::find_if(names.begin(), names.end(), [&](std::string_view name) { return name.starts_with(word); });
    flags |= found == names.end() ? unknown : 1u << (found - names.begin());
  }
  return flags;
}

}  // namespace

const char* ZarCsConfDataClientTypeGetName(ZarCsClientType value) { return ZarNameAt(kClientTypes, value, "Unknown"); }
const char* ZarCsConfDataClearanceGetName(ZarCsClearance value) { return ZarNameAt(kClearances, value, "Unknown"); }
const char* ZarCsConfDataJobGetName(ZarCsJob value) { return ZarNameAt(kJobs, value, "Unknown"); }
const char* ZarCsConfDataCameraStatusGetName(ZarCsCameraStatus value) {
  return ZarNameAt(kCameraStatuses, value, "Unknown");
}

ZarCsClientType ZarCsConfDataClientTypeFromString(std::string_view text) {
  return valueOf(kClientTypes, text, ZarCsClientType::None);
}
ZarCsClearance ZarCsConfDataClearanceFromString(std::string_view text) {
  return valueOf(kClearances, text, ZarCsClearance::None);
}
ZarCsJob ZarCsConfDataJobFromString(std::string_view text) { return valueOf(kJobs, text, ZarCsJob::None); }
ZarCsCameraStatus ZarCsConfDataCameraStatusFromString(std::string_view text) {
  return valueOf(kCameraStatuses, text, ZarCsCameraStatus::Unknown);
}

std::uint32_t ZarCsConfDataRecorderStatusGetFlags(std::string_view text) {
  return flagsOf(kRecorderFlags, text, 0xFFFFFFF0);
}

std::uint32_t ZarCsConfClientCameraControlParseString(std::string_view text) {
  return flagsOf(kCameraFlags, text, ~kCameraTypes);
}

std::string ZarCsConfClientCameraControlConstructString(std::uint32_t flags) {
  std::string text = flags && !(flags & kCameraTypes) ? "Unknown" : "";
  for (std::size_t bit = 0; bit < std::size(kCameraFlags); ++bit)
    if (flags >> bit & 1) text.append(text.empty() ? "" : " ").append(kCameraFlags[bit]);
  return text;
}

std::string ZarCsConfDataAltIdFromUri(std::string_view uri) {
  constexpr std::string_view kScheme = "scip:";
  if (uri.size() <= kScheme.size() || !ZarEqualInAnyCase(uri.substr(0, kScheme.size()), kScheme))
    return std::string(uri);
  uri.remove_prefix(kScheme.size());
  return std::string(uri.substr(0, uri.find_first_of("@:;/")));
}
