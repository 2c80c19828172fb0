/*
 * Rates a processor with a single number and derives from the processor and the picture size how
 * many threads an encoder gets. The score is cores × megahertz × a factor, which is built up from
 * architecture, vendor, hyper-threading and model. The thread count doesn't use the score. The one
 * thing shared between calls is the flag that limits a warning to once per process.
 */
#include "zar/client/resourcemanager/cpuscore.h"

#include <algorithm>
#include <atomic>

#include "zar/client/resourcemanager/log.h"

using ovra5::platform::ProcessorDescription;
using Architecture = ProcessorDescription::Architecture;
using Vendor = ProcessorDescription::Vendor;

namespace {

constexpr unsigned kDefaultMegahertz = 1500, kDefaultCores = 4;
constexpr unsigned kCore2 = 16, kFirstCoreIx = 19;

// A fraction of whole numbers, never reduced, so that rounding happens only once, in the final
// division of the score.
struct Factor {
  unsigned numerator = 1, denominator = 1;

  void operator*=(Factor other) {
    numerator *= other.numerator;
    denominator *= other.denominator;
  }
};

struct Generation {
  unsigned firstModel, lastModel;
  Factor factor;
};

// 19 to 29 are desktop generations, the others those of telephones and tablets.
constexpr Generation kGenerations[] = {{19, 19, {2}},     {20, 20, {6, 2}},  {21, 22, {4}},     {23, 23, {6}},
                                       {24, 24, {32, 5}}, {25, 25, {35, 5}}, {26, 28, {18, 2}}, {29, 29, {10}},
                                       {65, 66, {8}},     {67, 68, {2}},     {69, 70, {4}},     {71, 72, {6}},
                                       {73, 73, {8}},     {74, 74, {10}},    {75, 75, {12}}};

}  // namespace

std::uint32_t ZarResourceManagerGetCpuScore(const ProcessorDescription& processor) {
  const auto& [architecture, vendor, model, cores, megahertz, neon, hyperThreading, physicalCores, name] = processor;
  const bool isArm = architecture == Architecture::Arm;
  const bool isCore2 = vendor == Vendor::Intel && model == kCore2;
  const bool isCoreIx = vendor == Vendor::Intel && model >= kFirstCoreIx;
  const bool isCoreIxHt =
      isCoreIx && hyperThreading && (architecture == Architecture::X86 || architecture == Architecture::X64);

  // The first match wins, so the order matters: an Arm processor without NEON falls through to the
  // vendor tests and may end at 3/5.
  Factor factor = isArm && neon                         ? Factor{1, 1}
                  : architecture == Architecture::Other ? Factor{2, 1}
                  : isCoreIx                            ? Factor{5, 4}
                  : isCore2                             ? Factor{1, 1}
                  : vendor == Vendor::Amd               ? Factor{81, 100}
                                                        : Factor{3, 5};
  if (isCoreIxHt) factor *= {9, 5};
  // The ranges don't overlap, so at most one applies. The vendor isn't looked at here.
  for (const Generation& generation : kGenerations)
    if (model >= generation.firstModel && model <= generation.lastModel) factor *= generation.factor;
  // A model that isn't known is taken to be a new one.
  if (model == 0 && (vendor == Vendor::Intel || vendor == Vendor::Apple)) factor *= {10};
  // This comes on top of the line before: an Apple Arm processor with NEON and no known model gets
  // 10 × 4 = 40.
  if (model == 0 && isArm) factor *= {4};

  // Computed in 64 bits and capped at the end. Four cores at 2000 MHz, Intel x64 model 23 with
  // hyper-threading: 5/4 × 9/5 × 6 = 270/20, which gives 108000.
  const std::uint64_t score = std::uint64_t{factor.numerator} * cores * megahertz / factor.denominator;
  if (score > 0) return static_cast<std::uint32_t>(std::min<std::uint64_t>(score, UINT32_MAX));

  // The score is 0 when cores or speed are reported as 0. Later calls return the default without
  // logging again.
  if (static std::atomic_flag warned; !warned.test_and_set()) {
    ZAR_LOG(ZarResourceManagerLog, Warning,
            "Cpu Score is 0, using default value of (speed * num cores) -> %u * %u, rateFactor numerator: %u, "
            "rateFactor Denominator: %u,",
            kDefaultMegahertz, kDefaultCores, factor.numerator, factor.denominator);
    ZAR_LOG(ZarResourceManagerLog, Warning,
            "processor speed: %u, num cores: %u, isArm: %d, isAmd: %d, hasNeon: %d, isCore2: %d, isCoreIx: %d, "
            "isCoreIxHT: %d",
            megahertz, cores, isArm, vendor == Vendor::Amd, neon, isCore2, isCoreIx, isCoreIxHt);
  }
  return kDefaultMegahertz * kDefaultCores;
}

std::uint32_t ZarResourceManagerGetEncoderThreadCount(std::uint32_t width, std::uint32_t height,
                                                      const ProcessorDescription& processor) {
  const std::uint64_t pixels = std::uint64_t{width} * height;
  // The first bound leaves 1920 × 1080 at six.
  const unsigned useful = pixels >= 1980 * 1080 ? 8 : pixels >= 1280 * 720 ? 6 : pixels >= 640 * 360 ? 3 : 1;
  // Elsewhere the cap has no effect, as four fifths of the cores are never more than all of them.
  const unsigned cap = processor.architecture == Architecture::Arm ? 2 : processor.cores;
  // The smallest bound decides: 1920 × 1080 on eight cores gets 6 threads, or 2 on Arm. A single
  // core gives 4 / 5 = 0, which is raised to 1.
  return std::max(1u, std::min({processor.cores * 4 / 5, cap, useful}));
}
