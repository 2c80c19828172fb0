// What kind of processor this machine has, as far as it tells how much video it can encode.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace ovra5::platform {

struct ProcessorDescription {
  enum class Architecture { X86 = 1, X64 = 2, Arm = 4, Arm64 = 5, Other = 10 };
  enum class Vendor { Unknown, Intel, Amd, Arm, Qualcomm, Apple };

  Architecture architecture = Architecture::Other;
  Vendor vendor = Vendor::Unknown;
  /// The code of its generation, or of Intel's that is as fast: 16 for Core 2; from 19 on Nehalem, Westmere, Sandy
  /// Bridge, Ivy Bridge, Haswell, Broadwell, Skylake, Kaby Lake, Coffee Lake, Cannon Lake, and 29 for Ice Lake and all
  /// later ones. 65 and 66 are the small and large cores of a Snapdragon 835, 75 those of Apple's A14. Else 0.
  unsigned model = 0;
  unsigned cores = 0;  ///< logical ones
  unsigned megahertz = 0;
  bool neon = false;
  bool hyperThreading = false;
  unsigned physicalCores = 0;
  std::string name{};  ///< its maker's, or on ARM the number of the part

  bool operator==(const ProcessorDescription&) const = default;
};

/// From the text of /proc/cpuinfo, which doesn't name the architecture.
ProcessorDescription parseProcessorDescription(std::string_view text);

/// Read once.
const ProcessorDescription& processorDescription();

/// As people read it: the name, and on ARM its speed too. Nothing for one without a name.
std::optional<std::string> processorBrand(const ProcessorDescription& processor = processorDescription());

}  // namespace ovra5::platform
