#include "platform/processorload/processordescription.h"

#include <gtest/gtest.h>

namespace {

using namespace ovra5::platform;
using Vendor = ProcessorDescription::Vendor;

TEST(ProcessorDescription, ComesFromTheKernelsText) {
  const std::pair<const char*, ProcessorDescription> cases[] = {
      {"processor\t: 0\nvendor_id\t: AuthenticAMD\ncpu MHz\t\t: 3400.5\nsiblings\t: 2\ncpu cores\t: 1\n"
       "flags\t\t: fpu avx avx2\n\nprocessor\t: 1\ncpu MHz\t\t: 1200.0",
       {.vendor = Vendor::Amd, .model = 23, .cores = 2, .megahertz = 3400, .hyperThreading = true, .physicalCores = 1}},
      {"processor : 0\nvendor_id : GenuineIntel\nsiblings : 1\ncpu cores : 1\nflags : avx noavx2\npower management:\n",
       {.vendor = Vendor::Intel, .cores = 1, .physicalCores = 1}},
      {"processor : 0\nFeatures : fp asimd\nCPU implementer : 0x41\nCPU part : 0xd0c\n",
       {.vendor = Vendor::Arm, .cores = 1, .neon = true, .physicalCores = 1, .name = "0xd0c"}},
      {"cpu family : 6\nmodel : 85\nvendor_id : GenuineIntel\n", {.vendor = Vendor::Intel, .model = 25}},
      {"vendor_id : GenuineIntel\ncpu family : 6\nmodel : 250\nflags : avx2", {.vendor = Vendor::Intel, .model = 23}},
      {"vendor_id : AuthenticAMD\ncpu family : 23\nmodel : 17", {.vendor = Vendor::Amd, .model = 24}},
      {"vendor_id : AuthenticAMD\ncpu family : 23\nmodel : 113", {.vendor = Vendor::Amd, .model = 25}},
      {"CPU implementer : 0x51\nCPU part : 0x801\nCPU implementer : 0x51\nCPU part : 0x800",
       {.vendor = Vendor::Qualcomm, .model = 66, .name = "0x801"}},
      // Two packages, each with one core of two threads and two of one.
      {"processor : 0\nmodel name : Hybrid\nphysical id : 0\nsiblings : 4\ncpu cores : 3\n"
       "processor : 1\nmodel name : Hybrid\nphysical id : 1\nsiblings : 4\ncpu cores : 3\n",
       {.cores = 2, .hyperThreading = true, .physicalCores = 6, .name = "Hybrid"}},
      {"", {}}};
  for (const auto& [text, description] : cases) EXPECT_EQ(parseProcessorDescription(text), description) << text;
  EXPECT_GT(processorDescription().cores, 0u);
  EXPECT_EQ(
      processorBrand({.architecture = ProcessorDescription::Architecture::Arm64, .megahertz = 2500, .name = "0xd0c"}),
      "ARM 0xd0c 2500");
  EXPECT_EQ(processorBrand({.architecture = ProcessorDescription::Architecture::X64, .megahertz = 2500, .name = "X"}),
            "X");
}

}  // namespace
