// The optional settings files beside the host program. A file counts as a whole: when a value is missing or cannot be
// used, the built-in values hold for everything. Include this header in source files only.
#pragma once

#include <cmath>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <limits>
#include <stdexcept>
#include <string>

#include "base/json/binding.h"
#include "base/log/log.h"
#include "platform/system/system.h"

namespace ovra5::core::conference {

/// Why a file cannot be used, in words for whoever wrote it.
struct BadSetting : std::runtime_error {
  using runtime_error::runtime_error;
};

/// A number whose whole part lies within the member's range and is at least `lowest`.
struct WithinRange {
  double lowest = std::numeric_limits<double>::lowest();
  template <class T>
  void convert(T& to, const json::value& from) const {
    const double whole = std::trunc(from.get<double>());
    if (whole < lowest || whole < static_cast<double>(std::numeric_limits<T>::min()) ||
        whole > static_cast<double>(std::numeric_limits<T>::max())) {
      throw BadSetting(from.to_str() + " is out of range");
    }
    to = static_cast<T>(whole);
  }
};
inline constexpr WithinRange withinRange;
inline constexpr WithinRange atLeastOne{1};

/// A row of the JSON binding whose failure names its key, so that the log tells what to put right.
template <class Owner, class Member, class Reader = json::Plain>
constexpr auto settingRow(Member Owner::*member, const char* path, Reader reader = {}) {
  return [row = json::row(member, path, reader), path](Owner& setting, const json::value& from) {
    try {
      row(setting, from);
    } catch (const BadSetting& inner) {
      throw BadSetting(std::string(path) + ": " + inner.what());
    } catch (const std::exception&) {
      throw BadSetting(std::string(path) + ": missing or of the wrong type");
    }
  };
}

inline std::filesystem::path besideProgram(const char* fileName) {
  return platform::programPath().replace_filename(fileName);
}

/// `reader` begins the line that tells of a file that cannot be used.
template <class Setting>
Setting readSettingFile(const std::filesystem::path& file, const char* reader) {
  try {
    std::ifstream stream(file, std::ios::binary);
    if (!stream) throw BadSetting("it cannot be opened");
    const std::string text(std::istreambuf_iterator<char>(stream), {});
    json::value content;
    std::string error;
    json::parsePart(text, content, error);  // an error behind the values does no harm
    if (!content.is<picojson::object>()) throw BadSetting("it holds no JSON object");
    Setting setting;
    json::read(setting, content);
    return setting;
  } catch (const std::exception& error) {
    KT_LOG(logLevel::Error, "%s : failed to read setting file %s (%s)", reader, file.c_str(), error.what());
    return {};
  }
}

}  // namespace ovra5::core::conference
