#include "zar/mediapayload/extension.h"

#include <gtest/gtest.h>

namespace {

constexpr ZarRtpExtensionIds kIds{6, 7, 8, 9, 10};

TEST(RtpExtension, AllFiveElementsAreWrittenAndRead) {
  const ZarRtpExtensionElements all{
      {{0x010203, 0x04050607}}, 0x08090A, {{-30, true}}, ZarBytes{11, 12}, {{13, 14, 15}}};
  const ZarBytes golden{0x66, 1, 2, 3, 4, 5, 6, 7, 0x72, 8, 9, 10, 0x80, 0x9E, 0x91, 11, 12, 0xA2, 13, 14, 15, 0, 0, 0};
  ZarBytes block;
  EXPECT_TRUE(ZarRtpExtensionHeaderWrite(all, kIds, block));
  EXPECT_EQ(block, golden);
  ZarRtpExtensionElements read;
  EXPECT_TRUE(ZarRtpExtensionHeaderParse(golden, kIds, read));
  EXPECT_EQ(read, all);

  EXPECT_TRUE(ZarRtpExtensionHeaderWrite({.timing = all.timing, .energy = {{-200, false}}},
                                         {.sessionSequence = 7, .energy = 1}, block));
  EXPECT_EQ(block, (ZarBytes{0x10, 0x7F, 0, 0}));
  EXPECT_FALSE(ZarRtpExtensionHeaderWrite(all, {.timing = 15}, block));
  EXPECT_FALSE(ZarRtpExtensionHeaderWrite({.selectedSource = ZarBytes(17)}, kIds, block));
}

TEST(RtpExtension, StrangeElementsArePassedOverAndDamageEndsTheReading) {
  const std::tuple<const char*, ZarBytes, bool> cases[] = {
      {"padding", {0, 0}, true},
      {"an unknown id", {0x11, 1, 2}, true},
      {"a timing of six bytes", {0x65, 1, 2, 3, 4, 5, 6}, true},
      {"id 15", {0xF0, 0}, false},
      {"id 0 with a length", {0x01, 0, 0}, false},
      {"a length past the end", {0x92}, false},
  };
  for (auto [what, block, goesOn] : cases) {
    block.insert(block.begin(), {0x72, 0, 0, 5});
    block.insert(block.end(), {0x80, 20});
    ZarRtpExtensionElements read, expected{.sessionSequence = 5};
    if (goesOn) expected.energy = {-20, false};
    EXPECT_TRUE(ZarRtpExtensionHeaderParse(block, kIds, read)) << what;
    EXPECT_EQ(read, expected) << what;
  }
}

}  // namespace
