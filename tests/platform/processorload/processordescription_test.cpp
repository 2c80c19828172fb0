#include "platform/processorload/processordescription.h"

#include <gtest/gtest.h>

namespace {

using namespace ovra5::platform;
using Vendor = ProcessorDescription::Vendor;

TEST(ProcessorDescription, ComesFromTheKernelsText) {
  const std::pair<const char*, ProcessorDescription> cases[] = {
      {"processor\t: 0\nvendor_id\t: AuthenticAMD\ncpu MHz\t\t: 3400.5\nsiblings\t: 2\ncpu cores\t: 1\n"
       "flags\t\t: fpu avx avx2\n\nprocessor\t: 1\ncpu MHz\t\t: 1200.0",
       {.vendor = Vendor::Amd, .model = 23, .cores = 2, .megahertz = 3400, .hyperThreading = true}},
      {"processor : 0\nvendor_id : GenuineIntel\nsiblings : 1\ncpu cores : 1\nflags : avx noavx2\npower management:\n",
       {.vendor = Vendor::Intel, .cores = 1}},
      {"processor : 0\nFeatures : fp asimd\nCPU implementer : 0x41\n",
       {.vendor = Vendor::Arm, .cores = 1, .neon = true}},
      {"", {}}};
  for (const auto& [text, description] : cases) EXPECT_EQ(parseProcessorDescription(text), description) << text;
  EXPECT_GT(processorDescription().cores, 0u);
}

}  // namespace
