#include "src/environmentinfo/environmentinfo.h"

#include <cstdio>
#include <optional>
#include <string>

#include "base/log/log.h"
#include "platform/processorload/processordescription.h"
#include "platform/system/system.h"

namespace ovra5::core::conference {

using platform::MemoryStatus;

void EnvironmentInfo::log(const platform::SettingsStore& settings) {
  const auto report = [](const std::string& label, const std::optional<std::string>& value) {
    KT_LOG(logLevel::Info, "%s : %s", label.c_str(), value ? value->c_str() : "unknown");
  };
  const auto reportNumber = [&](const std::string& label, const auto& value) {
    report(label, value ? std::optional(std::to_string(*value)) : std::nullopt);
  };

  std::optional<std::string> name, kernel, servicePack;
  if (const auto os = platform::osVersion()) {
    name = os->name;
    kernel = std::to_string(os->major) + "." + std::to_string(os->minor) + "." + std::to_string(os->build);
    servicePack = "0.0";  // Linux has none, but the logs of all platforms are searched for this line
  }
  report("OS Version", kernel);
  report("SP Version", servicePack);
  report("OS Name", name);
  report("CPU Brand", platform::processorBrand());

  static constexpr std::pair<const char*, std::uint64_t MemoryStatus::*> kMemory[] = {
      {"Physical Memory (Total)    ", &MemoryStatus::physicalTotal},
      {"Physical Memory (Available)", &MemoryStatus::physicalAvailable},
      {"Virtual Memory (Total)     ", &MemoryStatus::virtualTotal},
      {"Virtual Memory (Available) ", &MemoryStatus::virtualAvailable},
      {"Page File (Total)          ", &MemoryStatus::swapTotal},
      {"Page File (Available)      ", &MemoryStatus::swapAvailable}};
  const auto memory = platform::memoryStatus();
  for (const auto& [label, figure] : kMemory)
    reportNumber(label, memory ? std::optional((*memory).*figure) : std::nullopt);

  const std::string internet = "Internet Settings";
  for (const char* value : {"MigrateProxy", "ProxyEnable"})
    reportNumber(std::string("IE ") + value, settings.number(internet, value));
  for (const char* value : {"ProxyServer", "ProxyOverride", "AutoConfigURL"})
    report(std::string("IE ") + value, settings.text(internet, value));

  // Byte 8 of these records holds the ways to find a proxy, one bit each.
  for (const char* value : {"DefaultConnectionSettings", "SavedLegacySettings"}) {
    std::optional<std::string> ways;
    if (const auto bytes = settings.bytes(internet + "/Connections", value); bytes && bytes->size() > 8) {
      const auto bit = [&](int number) { return (*bytes)[8] >> number & 1; };
      char text[80];
      std::snprintf(text, sizeof text, "Nothing = %d, WPAD = %d, PAC = %d, Manual = %d", bit(0), bit(3), bit(2),
                    bit(1));
      ways = text;
    }
    report(std::string("IE ") + value + "[8]", ways);
  }
}

}  // namespace ovra5::core::conference
