// The machine's settings, read only: typed values by section and name, in a text file.
//
//   [Internet Settings]
//   ProxyEnable = 1
//   ProxyServer = "proxy.example:8080"
//   Connections = hex: 46 00 00 00 09
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

namespace ovra5::platform {

class SettingsStore {
 public:
  /// The file of the current user: "ktlite/settings" in the user's configuration folder.
  static SettingsStore ofUser();

  /// What can't be read isn't there: a missing file gives an empty store, a malformed line is passed over.
  explicit SettingsStore(const std::filesystem::path& file);

  /// Nothing where the value is missing or of another type.
  std::optional<std::uint32_t> number(const std::string& section, const std::string& name) const;
  std::optional<std::string> text(const std::string& section, const std::string& name) const;
  std::optional<std::vector<std::uint8_t>> bytes(const std::string& section, const std::string& name) const;

 private:
  using Value = std::variant<std::uint32_t, std::string, std::vector<std::uint8_t>>;
  static std::optional<Value> parse(std::string_view text);
  template <typename T>
  std::optional<T> get(const std::string& section, const std::string& name) const;

  std::map<std::pair<std::string, std::string>, Value> values_;
};

}  // namespace ovra5::platform
