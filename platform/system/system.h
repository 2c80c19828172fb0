// What the operating system tells about itself, the machine and this program.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

namespace ovra5::platform {

struct OsVersion {
  std::string name;                          ///< with the distribution's own version: "Debian GNU/Linux 12 (bookworm)"
  unsigned major = 0, minor = 0, build = 0;  ///< of the kernel, the version that every distribution has
};
std::optional<OsVersion> osVersion();

/// "Maker - Product", as the firmware tells it.
std::optional<std::string> hardwareModel();

/// "x86_64".
std::string machineArchitecture();

/// What tells this installation from others, or else its host name. It is confidential: show only a keyed hash of it.
std::optional<std::string> machineId();

/// In bytes. Virtual memory is the address space of this process.
struct MemoryStatus {
  std::uint64_t physicalTotal = 0, physicalAvailable = 0;
  std::uint64_t virtualTotal = 0, virtualAvailable = 0;
  std::uint64_t swapTotal = 0, swapAvailable = 0;
};
std::optional<MemoryStatus> memoryStatus();

/// Of the program that runs, not of this library; empty when the system doesn't tell.
std::filesystem::path programPath();

/// What this user sets for this library, and what it keeps for him from one run to the next: "~/.config/ktlite" and
/// "~/.local/state/ktlite", unless the environment names other places. They may not exist yet.
std::filesystem::path configFolder();
std::filesystem::path stateFolder();

}  // namespace ovra5::platform
