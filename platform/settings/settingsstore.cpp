#include "platform/settings/settingsstore.h"

#include <charconv>
#include <fstream>
#include <string_view>

#include "platform/system/system.h"

namespace ovra5::platform {
namespace {

std::string_view trim(std::string_view text) {
  const auto first = text.find_first_not_of(" \t\r");
  return first == text.npos ? std::string_view() : text.substr(first, text.find_last_not_of(" \t\r") + 1 - first);
}

template <typename Number>
std::optional<Number> whole(std::string_view text, int base) {
  Number number{};
  const auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), number, base);
  return failure == std::errc() && end == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

}  // namespace

SettingsStore SettingsStore::ofUser() { return SettingsStore(configFolder() / "settings"); }

SettingsStore::SettingsStore(const std::filesystem::path& file) {
  std::ifstream lines(file);
  std::string section;
  for (std::string line; std::getline(lines, line);) {
    const auto content = trim(line);
    if (content.starts_with('[') && content.ends_with(']')) {
      section = content.substr(1, content.size() - 2);
    } else if (const auto equals = content.find('='); equals != content.npos) {
      if (auto value = parse(trim(content.substr(equals + 1))))
        values_[{section, std::string(trim(content.substr(0, equals)))}] = std::move(*value);
    }
  }
}

std::optional<SettingsStore::Value> SettingsStore::parse(std::string_view text) {
  if (text.size() >= 2 && text.front() == '"' && text.back() == '"')
    return std::string(text.substr(1, text.size() - 2));
  if (!text.starts_with("hex:")) return whole<std::uint32_t>(text, 10);
  std::vector<std::uint8_t> bytes;
  for (text = trim(text.substr(4)); !text.empty(); text = trim(text.substr(std::min(text.find(' '), text.size())))) {
    const auto byte = whole<std::uint8_t>(text.substr(0, text.find(' ')), 16);
    if (!byte) return std::nullopt;
    bytes.push_back(*byte);
  }
  return bytes;
}

template <typename T>
std::optional<T> SettingsStore::get(const std::string& section, const std::string& name) const {
  const auto found = values_.find({section, name});
  const T* value = found == values_.end() ? nullptr : std::get_if<T>(&found->second);
  return value ? std::optional(*value) : std::nullopt;
}

std::optional<std::uint32_t> SettingsStore::number(const std::string& section, const std::string& name) const {
  return get<std::uint32_t>(section, name);
}
std::optional<std::string> SettingsStore::text(const std::string& section, const std::string& name) const {
  return get<std::string>(section, name);
}
std::optional<std::vector<std::uint8_t>> SettingsStore::bytes(const std::string& section,
                                                              const std::string& name) const {
  return get<std::vector<std::uint8_t>>(section, name);
}

}  // namespace ovra5::platform
