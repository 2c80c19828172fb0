#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/codecs/h264syntax.h"
#include "platform/codecs/videocodec.h"
#include "zar/codecs/payload/red.h"
#include "zar/codecs/payload/videoformat.h"

using testing::ElementsAre;

namespace {

std::optional<ZarBytes> join(const ZarVideoPayloadFormat& format, const std::vector<ZarBytes>& payloads) {
  return format.join(std::vector<ZarByteView>(payloads.begin(), payloads.end()));
}

TEST(Payload, IsWrittenAsTheStandardsSay) {
  const ZarBytes frame{0, 1, 2, 3, 4};
  EXPECT_THAT(kZarVp8Payload.split({frame, true, {}, 0x1234}, 7),
              ElementsAre(ZarBytes{0x90, 0x80, 0x92, 0x34, 0, 1, 2}, ZarBytes{0x80, 0x80, 0x92, 0x34, 3, 4}));
  EXPECT_THAT(
      kZarVp9Payload.split({frame, true, {640, 360}, 0x1234}, 11),
      ElementsAre(ZarBytes{0x8A, 0x92, 0x34, 0x10, 2, 0x80, 1, 0x68, 0, 1, 2}, ZarBytes{0x84, 0x92, 0x34, 3, 4}));
  const ZarBytes units{0, 0, 0, 1, 0x67, 1, 0, 0, 1, 0x28, 0, 0, 0, 1, 0x65, 1, 2, 3, 4, 5, 6, 7, 8, 0, 0, 1, 0x06, 9};
  const auto payloads = kZarH264Payload.split({units, true}, 8);
  EXPECT_THAT(payloads, ElementsAre(ZarBytes{0x78, 0, 2, 0x67, 1, 0, 1, 0x28}, ZarBytes{0x7C, 0x85, 1, 2, 3, 4},
                                    ZarBytes{0x7C, 0x45, 5, 6, 7, 8}, ZarBytes{0x06, 9}));
  EXPECT_EQ(kZarH264Payload.split({join(kZarH264Payload, payloads).value()}, 8), payloads);

  const ZarBytes earlier{1, 2}, own{3}, tooLong(1024);
  EXPECT_EQ(ZarRedWrite(std::vector<ZarRedBlock>{{111, 1920, tooLong}, {111, 960, earlier}, {111, 0, own}}),
            (ZarBytes{0xEF, 0x0F, 0x00, 0x02, 0x6F, 1, 2, 3}));
  EXPECT_FALSE(ZarRedRead(ZarBytes{0xEF, 0x0F, 0x00, 0x03, 0x6F, 1, 2}));
}

TEST(Payload, OtherSendersDescriptorsAreSkipped) {
  const struct {
    const ZarVideoPayloadFormat& format;
    ZarBytes descriptor;
    bool key;
    std::optional<std::uint8_t> pictureId;
  } cases[] = {
      {kZarVp8Payload, {0x10}, true, {}},
      {kZarVp8Payload, {0x90, 0xF0, 0x11, 5, 0x20}, true, 0x11},
      {kZarVp9Payload, {0xE8, 0x81, 0x92, 0, 7}, false, 0x12},
      {kZarVp9Payload, {0xF8, 0x05, 0, 0x03, 0x04}, false, 5},
      {kZarVp9Payload, {0x0A, 0x38, 0, 1, 0, 1, 0, 2, 0, 2, 2, 0x04, 1, 0x08, 1, 2}, true, {}},
  };
  for (const auto& c : cases) {
    EXPECT_FALSE(c.format.inspect(c.descriptor)) << "nothing behind it";
    ZarBytes payload = c.descriptor;
    payload.push_back(0x42);
    const ZarVideoPiece piece = c.format.inspect(payload).value();
    EXPECT_EQ(std::tuple(piece.opensKey, piece.pictureId), std::tuple(c.key, c.pictureId));
    EXPECT_EQ(join(c.format, {payload}), ZarBytes{0x42});
  }
}

TEST(Payload, ReservedUnitsOfH264AreIgnored) {
  EXPECT_EQ(join(kZarH264Payload, {{0x7E, 1}, {0x41, 2}, {0x00, 3}, {0x1F, 4}}), (ZarBytes{0, 0, 0, 1, 0x41, 2}));
}

TEST(Payload, PiecesThatDontFitAreRefused) {
  const std::pair<const ZarVideoPayloadFormat&, std::vector<ZarBytes>> cases[] = {
      {kZarVp8Payload, {{0x00, 1}}},
      {kZarVp8Payload, {{0x10, 1}, {0x10, 1}}},
      {kZarVp9Payload, {{0x04, 1}}},
      {kZarH264Payload, {{0x7C, 0x45, 1}}},
      {kZarH264Payload, {{0x7C, 0x85, 1}}},
      {kZarH264Payload, {{0x7C, 0x85, 1}, {0x06, 9}, {0x7C, 0x45, 1}}},
      {kZarH264Payload, {{0x78, 0, 3, 0x67, 1}}},
      {kZarH264Payload, {{0x79, 0, 0, 0, 1, 0x67}}},  // STAP-B
  };
  for (const auto& [format, payloads] : cases) EXPECT_FALSE(join(format, payloads)) << testing::PrintToString(payloads);
}

TEST(Decompressors, RefuseAPictureThatIsTooLarge) {
  const std::pair<decltype(&ZarVp8Compressor), decltype(&ZarVp8Decompressor)> codecs[] = {
      {ZarVp8Compressor, ZarVp8Decompressor},
      {ZarVp9Compressor, ZarVp9Decompressor},
      {ZarH264Compressor, ZarH264Decompressor}};
  for (const auto& [compressorOf, decompressorOf] : codecs) {
    for (const std::uint32_t width : {4096u, 4112u}) {
      const ZarBytes grey(width * 32 * 3 / 2, 128);
      const auto compressor = compressorOf({{width, 32}}, {500'000, 150, 30});
      const auto coded =
          compressor->compress(ZarVideoFrameWrap(kZarI420, {width, 32}, grey, nullptr).value(), {}, true);
      EXPECT_EQ(decompressorOf()->decompress(coded.value().bytes).picture.has_value(), width == 4096);
    }
  }
  // High profile, 1080p: the size stands behind the chroma format.
  EXPECT_EQ(ZarH264CodedSize(ZarBytes{0x67, 0x64, 0x00, 0x28, 0xAC, 0xD9, 0x40, 0x78, 0x02, 0x27, 0xE5, 0x84}),
            (ZarVideoSize{1920, 1088}));
}

}  // namespace
