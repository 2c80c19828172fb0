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
  /// A generation's code. We keep no table of models: it is 23, the first generation with AVX2, for every processor
  /// that has that, and else 0.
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
