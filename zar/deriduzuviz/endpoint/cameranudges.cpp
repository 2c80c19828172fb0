/*
 * Looks up how long the motors of one camera run on one operating system, in a list given as JSON
 * text. Each element of the array is read through the table of rows into an entry and compared
 * with the camera and the system, and the first that fits gives the times. An unknown system or a
 * text that isn't an array gives nothing.
 */
#include "zar/deriduzuviz/endpoint/cameranudges.h"

#include "base/json/binding.h"

namespace json = ovra5::json;

namespace {

struct Entry {
  std::string system{}, camera{};
  std::optional<unsigned> majorVersion{}, minorVersion{};
  unsigned pan = 0, tilt = 0, zoom = 0;
};

}  // namespace

template <>
constexpr auto json::rows<Entry> = std::tuple(json::row(&Entry::system, "OS"), json::row(&Entry::camera, "Camera Name"),
                                              json::row(&Entry::majorVersion, "Major Version", json::optional),
                                              json::row(&Entry::minorVersion, "Minor Version", json::optional),
                                              json::row(&Entry::pan, "Pan", json::ifFits()),
                                              json::row(&Entry::tilt, "Tilt", json::ifFits()),
                                              json::row(&Entry::zoom, "Zoom", json::ifFits()));

namespace {

// The camera's name must be equal, but the system's name need only contain the entry's. An entry
// without a major version fits every version, even if it has a minor one. With major 6 and no
// minor, both 6.0 and 6.1 fit.
bool isFor(const Entry& entry, const std::string& camera, const ovra5::platform::OsVersion& system) {
  if (entry.camera != camera || system.name.find(entry.system) == std::string::npos) return false;
  return !entry.majorVersion ||
         (*entry.majorVersion == system.major && entry.minorVersion.value_or(system.minor) == system.minor);
}

}  // namespace

std::optional<DarodCameraNudges> DarodCameraNudgesFind(const std::string& list, const std::string& camera,
                                                       const std::optional<ovra5::platform::OsVersion>& system) {
  json::value entries;
  std::string error;
  if (!system || !json::parse(list, entries, error) || !entries.is<picojson::array>()) return std::nullopt;
  for (const auto& element : entries.get<picojson::array>()) {
    Entry entry;
    try {
      json::read(entry, element);
    } catch (const std::exception&) {
      continue;  // it is for no camera
    }
    using std::chrono::milliseconds;
    if (isFor(entry, camera, *system))
      return DarodCameraNudges{milliseconds(entry.pan), milliseconds(entry.tilt), milliseconds(entry.zoom)};
  }
  return std::nullopt;
}
