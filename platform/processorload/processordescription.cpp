/*
 * Turns the text of /proc/cpuinfo into a description of the processor, with a generation code that
 * compares different makers. The parser goes through the text line by line, gathers values, and
 * derives generation, hyper-threading and physical cores after the last line. For this machine,
 * processorDescription() runs it once and then replaces what the text lacks or tells badly: the
 * architecture, the logical cores and the top speed. The parser reads no files itself, so its
 * result depends on the text alone.
 */
#include "platform/processorload/processordescription.h"

#include <algorithm>
#include <charconv>
#include <fstream>
#include <set>
#include <sstream>
#include <string>
#include <thread>

namespace ovra5::platform {

namespace {

using Architecture = ProcessorDescription::Architecture;
using Vendor = ProcessorDescription::Vendor;

/// Which models belong to a generation, or are as fast as it. What /proc/cpuinfo calls "model" has its "cpu family"
/// beside it; ARM has a "CPU part" alone.
constexpr struct {
  Vendor vendor;
  // Models are parted by single blanks and spelled as in the text: decimal for "model",
  // hexadecimal for "CPU part". An empty family isn't a wildcard; it equals that of a processor
  // whose text has no "cpu family".
  std::string_view family, models;  ///< none: all of that family
  unsigned generation;
} kGenerations[] = {
    {Vendor::Intel, "6", "15 22 23 29", 16},
    {Vendor::Intel, "6", "26 30 31 46", 19},
    {Vendor::Intel, "6", "37 44 47", 20},
    {Vendor::Intel, "6", "42 45", 21},
    {Vendor::Intel, "6", "58 62", 22},
    {Vendor::Intel, "6", "60 63 69 70", 23},
    {Vendor::Intel, "6", "61 71 79 86", 24},
    {Vendor::Intel, "6", "78 85 94", 25},
    {Vendor::Intel, "6", "142 158", 26},
    {Vendor::Intel, "6", "165 166", 27},
    {Vendor::Intel, "6", "102", 28},
    {Vendor::Intel, "6", "106 108 125 126 140 141 143 151 154 167 170 172 183 186 189 191 197 198 207", 29},
    {Vendor::Amd, "23", "1 8 17 24 32", 24},
    {Vendor::Amd, "23", "", 25},
    {Vendor::Amd, "25", "", 29},
    {Vendor::Amd, "26", "", 29},
    {Vendor::Qualcomm, "", "0x801", 65},
    {Vendor::Qualcomm, "", "0x800", 66},
    {Vendor::Apple, "", "0x022 0x023 0x024 0x025 0x028 0x029", 75},
};
constexpr unsigned kFirstGenerationWithAvx2 = 23;

// Names from "vendor_id" and numbers from "CPU implementer" share one table. A value that isn't
// here leaves the vendor Unknown.
constexpr std::pair<std::string_view, Vendor> kVendors[] = {{"GenuineIntel", Vendor::Intel},
                                                            {"AuthenticAMD", Vendor::Amd},
                                                            {"0x41", Vendor::Arm},
                                                            {"0x51", Vendor::Qualcomm},
                                                            {"0x61", Vendor::Apple}};

// Settled when compiling, so a 32-bit build reports a 32-bit architecture on a 64-bit processor
// too.
constexpr Architecture kArchitecture =
#if defined(__x86_64__)
    Architecture::X64;
#elif defined(__i386__)
    Architecture::X86;
#elif defined(__aarch64__)
    Architecture::Arm64;
#elif defined(__arm__)
    Architecture::Arm;
#else
    Architecture::Other;
#endif

// For blanks alone the first line removes everything; then npos + 1 wraps to 0 and the result is
// empty.
std::string_view trimmed(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
  return text.substr(0, text.find_last_not_of(" \t") + 1);
}

// "2400.123" gives 2400. Without a digit at the start, or with a number too large for unsigned, it
// stays 0.
unsigned leadingNumber(std::string_view text) {
  unsigned number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

// The added blanks make whole words match: "15" isn't found in "142 158". An empty word becomes
// two blanks, which no list in the table has.
bool hasWord(std::string_view words, std::string_view word) {
  return (" " + std::string(words) + " ").find(" " + std::string(word) + " ") != std::string::npos;
}

/// An unlisted model with AVX2 counts as the first generation that had it.
unsigned generationOf(Vendor vendor, std::string_view family, std::string_view model, bool hasAvx2) {
  // The first fitting row wins, so rows with models must stand before the one for the rest of
  // their family: AMD's family 23 gives 24 for model 8, but 25 for model 49.
  for (const auto& row : kGenerations)
    if (row.vendor == vendor && row.family == family && (row.models.empty() || hasWord(row.models, model)))
      return row.generation;
  return hasAvx2 ? kFirstGenerationWithAvx2 : 0;
}

// A file that can't be opened gives an empty string, which the callers turn into defaults or 0.
std::string contentsOf(const char* path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

}  // namespace

ProcessorDescription parseProcessorDescription(std::string_view text) {
  ProcessorDescription processor;
  unsigned threadsPerPackage = 0, coresPerPackage = 0;
  std::string_view family, model;
  bool hasAvx2 = false;
  std::set<std::string_view> packages;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    // The last line may have no newline. Without the limit, size + 1 would then go past the end,
    // which remove_prefix doesn't allow.
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    const std::size_t colon = line.find(':');
    if (colon == std::string_view::npos) continue;
    const std::string_view key = trimmed(line.substr(0, colon)), value = trimmed(line.substr(colon + 1));

    if (key == "processor") ++processor.cores;
    if (key == "cpu MHz") processor.megahertz = std::max(processor.megahertz, leadingNumber(value));
    if (key == "siblings") threadsPerPackage = leadingNumber(value);
    if (key == "cpu cores") coresPerPackage = leadingNumber(value);
    if (key == "physical id") packages.insert(value);
    if (key == "model name" || (key == "CPU part" && processor.name.empty())) processor.name = value;
    if (key == "cpu family") family = value;
    // The last processor in the text decides, while a name from "CPU part" stays that of the
    // first. With Qualcomm's 0x801 followed by 0x800 the generation is 66 and the name "0x801".
    if (key == "model" || key == "CPU part") model = value;
    if (key == "flags") hasAvx2 = hasWord(value, "avx2");
    if (key == "Features") processor.neon = hasWord(value, "neon") || hasWord(value, "asimd");
    if (key == "vendor_id" || key == "CPU implementer")
      for (const auto& [name, vendor] : kVendors)
        if (value == name) processor.vendor = vendor;
  }
  // Needs vendor, family, model and flags together, so it has to wait for the end of the text.
  processor.model = generationOf(processor.vendor, family, model, hasAvx2);
  processor.hyperThreading = coresPerPackage > 0 && threadsPerPackage > coresPerPackage;
  // Cores of one package times the distinct packages: 8 cores with the ids 0 and 1 give 16.
  // Without ids it counts as one package; without "cpu cores" the product is 0, and the logical
  // cores stand in.
  processor.physicalCores = coresPerPackage * std::max<unsigned>(packages.size(), 1);
  if (processor.physicalCores == 0) processor.physicalCores = processor.cores;
  return processor;
}

const ProcessorDescription& processorDescription() {
  static const ProcessorDescription described = [] {
    ProcessorDescription processor = parseProcessorDescription(contentsOf("/proc/cpuinfo"));
    processor.architecture = kArchitecture;
    // hardware_concurrency() gives 0 when it can't tell; then the count from the text stays.
    if (const unsigned online = std::thread::hardware_concurrency()) processor.cores = online;
    // The two sources may disagree: 8 physical cores in the text and 4 logical ones here give 4.
    processor.physicalCores = std::min(processor.physicalCores, processor.cores);
    // /proc/cpuinfo has the speed of the moment, which on an idle machine is far below what it can do.
    if (const unsigned kilohertz = leadingNumber(contentsOf("/sys/devices/system/cpu/cpu0/cpufreq/cpuinfo_max_freq")))
      processor.megahertz = kilohertz / 1000;
    return processor;
  }();
  return described;
}

// On ARM a part "0xd0b" at 2400 MHz reads "ARM 0xd0b 2400". A description straight from the parser
// has the architecture Other, so its name comes back alone.
std::optional<std::string> processorBrand(const ProcessorDescription& processor) {
  if (processor.name.empty()) return std::nullopt;
  const bool isArm = processor.architecture == Architecture::Arm || processor.architecture == Architecture::Arm64;
  return isArm ? "ARM " + processor.name + " " + std::to_string(processor.megahertz) : processor.name;
}

}  // namespace ovra5::platform
