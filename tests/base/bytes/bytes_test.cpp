#include <gmock/gmock.h>

#include "base/bytes/base64.h"
#include "base/bytes/bigendian.h"
#include "base/bytes/random.h"
#include "base/bytes/secret.h"

namespace {

using testing::Each;
using testing::ElementsAre;

TEST(Base64Test, SpeaksTheStandardsVectorsAndRefusesTheRest) {
  const std::pair<std::string_view, std::string_view> kVectors[] = {
      {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}, {"\xfb\xff", "+/8="}};
  for (const auto& [plain, encoded] : kVectors) {
    EXPECT_EQ(ZarBase64Encode(ZarAsBytes(plain)), encoded);
    EXPECT_EQ(ZarAsText(ZarBase64Decode(encoded).value()), plain);
  }
  EXPECT_EQ(ZarAsText(ZarBase64Decode(" Zm9v\r\nYg==\n").value()), "foob");
  for (const auto bad : {"Zg", "Zg=", "Z===", "Zg==Zg==", "Zm9-"}) EXPECT_FALSE(ZarBase64Decode(bad)) << bad;
}

TEST(BigEndianTest, AReaderThatRanOutStaysFailed) {
  ZarBytes bytes;
  ZarByteWriter(bytes).u16(0x0102).u24(0x030405).u32(0xf6070809);
  EXPECT_THAT(bytes, ElementsAre(1, 2, 3, 4, 5, 0xf6, 7, 8, 9));

  ZarByteReader reader(bytes);
  EXPECT_EQ(reader.u24(), 0x010203u);
  EXPECT_EQ(reader.u32(), 0x0405f607u);
  EXPECT_TRUE(reader.ok());
  EXPECT_EQ(reader.u32(), 0u);
  EXPECT_EQ(reader.u8(), 0);
  EXPECT_FALSE(reader.ok());
}

TEST(RandomTest, TextsUseEveryLetterAndNothingElse) {
  const std::string text = ZarRandomText(10'000);
  EXPECT_EQ(text.size(), 10'000u);
  EXPECT_EQ(std::set(text.begin(), text.end()).size(), 62u);
  EXPECT_THAT(text, Each(testing::Truly([](char letter) { return std::isalnum(letter) != 0; })));
}

TEST(SecretTest, WhatWasCutOffIsWipedToo) {
  std::string secret(100, 'x');
  const char* const storage = secret.data();
  secret.resize(10);
  ZarWipe(secret);
  ASSERT_EQ(secret.data(), storage);
  EXPECT_THAT(std::string_view(storage, 100), Each('\0'));
}

}  // namespace
