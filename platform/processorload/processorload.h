// How busy all processors of this machine are together.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace ovra5::platform {

/// Ticks since the machine was started.
struct ProcessorTimes {
  std::uint64_t busy = 0, idle = 0;
};

/// From the text of /proc/stat.
std::optional<ProcessorTimes> parseProcessorTimes(std::string_view text);
std::optional<ProcessorTimes> readProcessorTimes();

/// In percent. Waiting for a disk counts as idle. Nothing when no time has passed.
std::optional<double> loadBetween(const ProcessorTimes& before, const ProcessorTimes& after);

/// Measures from one call to the next.
class ProcessorLoad {
 public:
  /// The load since the last call. Nothing for the first one, and when the system doesn't tell.
  std::optional<double> operator()();

 private:
  std::optional<ProcessorTimes> last_;
};

}  // namespace ovra5::platform
