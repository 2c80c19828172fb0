#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "platform/frames/audioconverter.h"
#include "platform/frames/videoframe.h"
#include "platform/synthetic/picture.h"
#include "platform/synthetic/sound.h"
#include "tests/platform/frames/jpeg.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using testing::ElementsAre;

Bytes repeated(const Bytes& pattern, std::size_t times) {
  Bytes all;
  while (times-- > 0) all.insert(all.end(), pattern.begin(), pattern.end());
  return all;
}

Bytes operator+(Bytes first, const Bytes& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

TEST(VideoFrame, EveryFormatGivesTheSameRedAndNeedsAllItsBytes) {
  constexpr std::uint8_t y = 82, u = 90, v = 240;
  const Bytes luma = repeated({y}, 15);  // 5 × 3 pixels have 3 × 2 colours
  const std::pair<ZarFourCC, Bytes> cases[] = {
      {ZarFourCCOf("YU12"), luma + repeated({u}, 6) + repeated({v}, 6)},
      {kZarNV12, luma + repeated({u, v}, 6)},
      {ZarFourCCOf("NV21"), luma + repeated({v, u}, 6)},
      {ZarFourCCOf("YUYV"), repeated({y, u, y, v}, 9)},
      {kZarUYVY, repeated({u, y, v, y}, 9)},
      {kZarBGRA, repeated({0, 0, 255, 128}, 15)},
      {ZarFourCCOf("RGBA"), repeated({255, 0, 0, 128}, 15)},
      {ZarFourCCOf("ARGB"), repeated({128, 255, 0, 0}, 15)},
      {ZarFourCCOf("24BG"), repeated({0, 0, 255}, 15)},
      {ZarFourCCOf("raw "), repeated({255, 0, 0}, 15)},
  };
  ZarBufferPool pool;
  for (const auto& [format, bytes] : cases) {
    SCOPED_TRACE(ZarFourCCName(format));
    EXPECT_FALSE(ZarVideoFrameWrap(format, {5, 3}, std::span(bytes).first(bytes.size() - 1), nullptr));
    auto frame = ZarVideoFrameWrap(format, {5, 3}, bytes, nullptr).value();
    frame.times.elapsed = std::chrono::seconds(7);
    const auto planar = ZarVideoFrameToI420(frame, pool).value();
    EXPECT_EQ(planar.format, kZarI420);
    EXPECT_EQ(planar.times.elapsed, frame.times.elapsed);
    EXPECT_NEAR(planar.planes[0].data[14], y, 1);
    EXPECT_NEAR(planar.planes[1].data[5], u, 1);
    EXPECT_NEAR(planar.planes[2].data[5], v, 1);
  }
}

TEST(VideoFrame, ImpossibleSizesAreRefused) {
  const Bytes bytes(1000);
  for (const ZarVideoSize size :
       {ZarVideoSize{0, 1}, {1, 0}, {0x40000000, 4}, {65536, 65536}, {UINT32_MAX, UINT32_MAX}})
    EXPECT_FALSE(ZarVideoFrameWrap(kZarBGRA, size, bytes, nullptr));
  EXPECT_FALSE(ZarVideoFrameWrap(ZarFourCCOf("avc1"), {2, 2}, bytes, nullptr));
  EXPECT_FALSE(ZarVideoFrameWrap(kZarBGRA, {10, 2}, bytes, nullptr, 39));
  EXPECT_FALSE(ZarVideoFrameWrap(kZarBGRA, {10, 2}, bytes, nullptr, 961));
  EXPECT_TRUE(ZarVideoFrameWrap(kZarBGRA, {10, 2}, bytes, nullptr, 960));
}

TEST(VideoFrame, APartSharesThePixels) {
  const Bytes bytes(8 * 6 * 3 / 2);
  const auto frame = *ZarVideoFrameWrap(kZarI420, {8, 6}, bytes, nullptr);
  const auto part = ZarVideoFrameCrop(frame, {2, 4, 5, 2}).value();
  const auto offset = [&](int plane) { return part.planes[plane].data - bytes.data(); };
  EXPECT_THAT((std::array{offset(0), offset(1), offset(2)}), ElementsAre(34, 48 + 9, 60 + 9));
  for (const ZarVideoRect wrong : {ZarVideoRect{1, 0, 2, 2}, {0, 0, 9, 2}, {0, 4, 2, 3}, {2, 0, UINT32_MAX, 2}, {}})
    EXPECT_FALSE(ZarVideoFrameCrop(frame, wrong));
}

TEST(VideoFrame, TurnsClockwise) {
  const Bytes pixels{1, 2, 3, 4, 5, 6, 7, 8, 128, 128, 128, 128};  // 4 × 2
  const auto frame = ZarVideoFrameWrap(kZarI420, {4, 2}, pixels, nullptr).value();
  const std::tuple<unsigned, ZarVideoSize, Bytes> cases[] = {{90, {2, 4}, {5, 1, 6, 2, 7, 3, 8, 4}},
                                                             {180, {4, 2}, {8, 7, 6, 5, 4, 3, 2, 1}},
                                                             {270, {2, 4}, {4, 8, 3, 7, 2, 6, 1, 5}}};
  ZarBufferPool pool;
  for (const auto& [degrees, size, turned] : cases) {
    const auto result = ZarVideoFrameRotate(frame, degrees, pool).value();
    EXPECT_EQ(result.size(), size);
    Bytes luma;
    for (std::uint32_t y = 0; y < size.height; ++y)
      luma.insert(luma.end(), result.planes[0].data + y * result.planes[0].pitch,
                  result.planes[0].data + y * result.planes[0].pitch + size.width);
    EXPECT_EQ(luma, turned) << degrees;
  }
}

TEST(VideoFrame, AJpegIsDecodedUnlessItIsBroken) {
  ZarBufferPool pool;
  const auto picture = *ZarPictureDraw({9, 12345}, {640, 360}, pool);
  auto jpeg = test::asJpeg(picture);
  const auto small = ZarVideoFrameScale(jpeg, {160, 90}, pool).value();
  EXPECT_EQ(ZarPictureRead(small), (ZarPictureLabel{9, 12345}));
  EXPECT_GT(ZarPicturePsnr(small, picture.size()), 40);
  EXPECT_FALSE(ZarVideoFrameToI420(test::asJpeg(picture, 0.7), pool));
  jpeg.width = 320;
  EXPECT_FALSE(ZarVideoFrameToI420(jpeg, pool));
}

TEST(BufferPool, ReusesWhatIsFreeAndMayGoFirst) {
  std::shared_ptr<std::uint8_t> last;
  ZarBufferPool pool;
  auto first = pool.take(1000);
  const auto* const address = first.get();
  EXPECT_NE(pool.take(1000).get(), address);
  first = nullptr;
  EXPECT_NE(pool.take(1001).get(), address);
  EXPECT_NE(pool.take(10).get(), address);
  const auto larger = pool.take(1001);
  last = pool.take(900);
  EXPECT_EQ(last.get(), address);
}

TEST(AudioFrame, Energy) {
  const auto energy = [](auto... samples) { return ZarAudioEnergy(ZarAudioFrameOf(std::vector{samples...}, 8000, 1)); };
  EXPECT_THAT((std::array{energy(1.f, -1.f), energy(.1f, -.1f), energy(0.f, 0.f), energy(1e-9f), energy(9.f),
                          energy(NAN), energy(std::int16_t{-32768}), energy(std::int16_t{328})}),
              ElementsAre(0, -20, -127, -127, 0, -127, 0, -40));
  EXPECT_THAT((std::array{ZarSampleToInt16(2), ZarSampleToInt16(-2), ZarSampleToInt16(NAN)}),
              ElementsAre(32767, -32768, 0));
}

TEST(AudioConverter, KeepsAToneWhileItsFormatChanges) {
  ZarAudioConverter converter(48000, 1);
  for (const ZarAudioFormat format :
       {ZarAudioFormat{kZarInt16, 8000, 1}, {kZarFloat32, 44100, 2}, {kZarInt16, 48000, 2}}) {
    ZarSound sound;
    for (std::size_t at = 0; at < format.sampleRate;) {
      std::vector<float> samples;
      for (std::size_t i = 0; i < format.sampleRate / 50; ++i, ++at)
        samples.insert(samples.end(), format.channels,
                       0.5 * std::sin(2 * std::numbers::pi * 1000 * at / format.sampleRate));
      const auto converted = converter.convert(ZarAudioFrameOf(std::span<const float>(samples), format));
      sound.samples.insert(sound.samples.end(), converted.begin(), converted.end());
    }
    EXPECT_NEAR(sound.samples.size(), 48000, 2);
    EXPECT_NEAR(sound.toneLevel(1000), -9, 0.2);
    EXPECT_LT(sound.last(std::chrono::milliseconds(900)).toneLevel(1300), -75) << "no clicks between the frames";
  }
  EXPECT_TRUE(converter.convert(ZarAudioFrameOf(std::vector<float>(10), 0, 1)).empty());
}

}  // namespace
