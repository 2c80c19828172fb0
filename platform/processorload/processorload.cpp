/*
 * Computes the load as the share of busy ticks among those that passed between two readings of
 * /proc/stat. Each call of ProcessorLoad takes a reading, keeps it in last_ and compares it with
 * the one it replaces. A failed reading is kept too, so the call after it also returns nothing.
 */
#include "platform/processorload/processorload.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <fstream>
#include <numeric>
#include <string>
#include <utility>

namespace ovra5::platform {

std::optional<ProcessorTimes> parseProcessorTimes(std::string_view text) {
  constexpr std::string_view kBegin = "cpu ";  // "cpu0" and so on are single processors
  if (!text.starts_with(kBegin)) return std::nullopt;
  text = text.substr(kBegin.size(), text.find('\n') - kBegin.size());

  // The columns that follow these are contained in User and Nice. Old kernels end with Idle.
  enum Column { User, Nice, System, Idle, IoWait, Irq, SoftIrq, Steal, ColumnCount };
  std::array<std::uint64_t, ColumnCount> ticks{};
  std::size_t count = 0;
  while (count < ticks.size()) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), ticks[count]);
    if (error != std::errc()) break;
    text.remove_prefix(static_cast<std::size_t>(end - text.data()));
    ++count;
  }
  // At least the columns up to Idle must be there. Later ones that are missing stay 0 and add
  // nothing.
  if (count <= Idle) return std::nullopt;
  const std::uint64_t idle = ticks[Idle] + ticks[IoWait];
  // "cpu  10 0 5 80 5" gives 85 idle, and 100 - 85 = 15 busy.
  return ProcessorTimes{std::accumulate(ticks.begin(), ticks.end(), std::uint64_t{0}) - idle, idle};
}

std::optional<ProcessorTimes> readProcessorTimes() {
  std::ifstream file("/proc/stat");
  std::string line;
  if (!std::getline(file, line)) return std::nullopt;
  return parseProcessorTimes(line);
}

std::optional<double> loadBetween(const ProcessorTimes& before, const ProcessorTimes& after) {
  // Single counters may step back a little.
  const double busy = after.busy > before.busy ? static_cast<double>(after.busy - before.busy) : 0;
  // Unsigned subtraction would wrap to a huge number, so a step back counts as 0.
  const double idle = after.idle > before.idle ? static_cast<double>(after.idle - before.idle) : 0;
  if (busy + idle == 0) return std::nullopt;
  return 100 * busy / (busy + idle);
}

std::optional<double> ProcessorLoad::operator()() {
  const auto now = readProcessorTimes();
  const auto before = std::exchange(last_, now);
  return before && now ? loadBetween(*before, *now) : std::nullopt;
}

}  // namespace ovra5::platform
