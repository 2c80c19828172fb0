#include "platform/text/text.h"

#include <gtest/gtest.h>

using namespace ovra5::platform;
using namespace std::string_literals;

TEST(Text, CharactersOfEveryLengthTravelBothWays) {
  const std::string narrow = "aé会😀";
  const std::wstring wide = {L'a', 0xE9, 0x4F1A, 0x1F600};
  EXPECT_EQ(toWide(narrow), wide);
  EXPECT_EQ(toUtf8(wide), narrow);
  EXPECT_EQ(toUtf8(L""), "");
}

TEST(Text, EndsAtTheFirstNul) {
  EXPECT_EQ(toWide("a\0b"s), L"a");
  EXPECT_EQ(toUtf8(L"a\0b"s), "a");
}

TEST(Text, WhatIsNoCharacterIsReplacedAndTheRestKept) {
  EXPECT_EQ(toWide("\xC3z"), L"\uFFFDz");          // broken off
  EXPECT_EQ(toWide("z\xC3"), L"z\uFFFD");          // at the end
  EXPECT_EQ(toWide("\xC0\xAF"), L"\uFFFD\uFFFD");  // an overlong slash
  EXPECT_EQ(toUtf8(std::wstring{0xD800, L'z', 0x110000}), "\uFFFDz\uFFFD");
}
