#include "platform/system/system.h"

#include <sys/resource.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string_view>

namespace ovra5::platform {
namespace {

/// The value of the first "key: value" or "key=value" line, without blanks and quotes around it.
std::optional<std::string> valueIn(const char* file, std::string_view key, char separator) {
  std::ifstream lines(file);
  for (std::string line; std::getline(lines, line);) {
    const auto end = line.find(separator);
    if (end == std::string::npos || !line.starts_with(key) || line.find_last_not_of(" \t", end - 1) + 1 != key.size())
      continue;
    const auto first = line.find_first_not_of(" \t\"'", end + 1);
    if (first == std::string::npos) return std::string();
    return line.substr(first, line.find_last_not_of(" \t\"'") + 1 - first);
  }
  return std::nullopt;
}

/// A figure that the kernel gives in kB.
std::optional<std::uint64_t> bytesIn(const char* file, std::string_view key) {
  const auto text = valueIn(file, key, ':');
  unsigned long long kilobytes = 0;
  if (!text || std::sscanf(text->c_str(), "%llu kB", &kilobytes) != 1) return std::nullopt;
  return kilobytes * 1024;
}

std::filesystem::path folderOfUser(const char* variable, const char* usual) {
  const char *const folder = std::getenv(variable), *const home = std::getenv("HOME");
  return (folder && *folder ? folder : std::filesystem::path(home ? home : "/") / usual) / "ktlite";
}

}  // namespace

std::optional<OsVersion> osVersion() {
  utsname system{};
  OsVersion version;
  if (uname(&system) != 0 ||
      std::sscanf(system.release, "%u.%u.%u", &version.major, &version.minor, &version.build) < 2)
    return std::nullopt;
  version.name = valueIn("/etc/os-release", "PRETTY_NAME", '=').value_or(system.sysname);
  return version;
}

std::optional<std::string> hardwareModel() {
  const auto lineOf = [](const char* file) {
    std::string line;
    std::getline(std::ifstream(file), line);
    std::ranges::replace_if(
        line, [](unsigned char letter) { return letter < ' '; }, ' ');
    return line;
  };
  const std::string maker = lineOf("/sys/class/dmi/id/sys_vendor"), product = lineOf("/sys/class/dmi/id/product_name");
  if (maker.empty() && product.empty()) return std::nullopt;
  return maker + " - " + product;
}

std::string machineArchitecture() {
  utsname system{};
  return uname(&system) == 0 ? system.machine : "";
}

std::optional<std::string> machineId() {
  for (const char* file : {"/etc/machine-id", "/var/lib/dbus/machine-id", "/proc/sys/kernel/hostname"})
    if (std::string id; std::ifstream(file) >> id) return id;
  return std::nullopt;
}

std::optional<MemoryStatus> memoryStatus() {
  constexpr const char* kMachine = "/proc/meminfo";
  const auto total = bytesIn(kMachine, "MemTotal"), available = bytesIn(kMachine, "MemAvailable");
  const auto swapTotal = bytesIn(kMachine, "SwapTotal"), swapFree = bytesIn(kMachine, "SwapFree");
  const auto used = bytesIn("/proc/self/status", "VmSize");
  rlimit space{};
  if (!total || !available || !swapTotal || !swapFree || !used || getrlimit(RLIMIT_AS, &space) != 0)
    return std::nullopt;
  // Without a limit a 64-bit process has the lower half of 48-bit addresses.
  const std::uint64_t addresses = std::min<std::uint64_t>(space.rlim_cur, std::uint64_t{1} << 47);
  return MemoryStatus{*total, *available, addresses, addresses - std::min(addresses, *used), *swapTotal, *swapFree};
}

std::filesystem::path programPath() {
  std::error_code failure;
  return std::filesystem::read_symlink("/proc/self/exe", failure);
}

std::filesystem::path configFolder() { return folderOfUser("XDG_CONFIG_HOME", ".config"); }
std::filesystem::path stateFolder() { return folderOfUser("XDG_STATE_HOME", ".local/state"); }

}  // namespace ovra5::platform
