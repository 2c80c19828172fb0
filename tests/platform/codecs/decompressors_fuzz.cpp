// Frames from the far end: one byte chooses VP8, VP9 or H.264, then each frame follows the two bytes of its length. Any
// picture that comes out has a permitted size, and all its bytes are there.
#include <array>
#include <numeric>

#include "base/bytes/bigendian.h"
#include "platform/codecs/videocodec.h"
#include "tests/kit/require.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr std::array kDecompressors{&ZarVp8Decompressor, &ZarVp9Decompressor, &ZarH264Decompressor};
  ZarByteReader reader({data, size});
  const auto decompressor = kDecompressors[reader.u8() % kDecompressors.size()]();
  while (!reader.rest().empty()) {
    const std::size_t length = reader.u16();
    const auto picture = decompressor->decompress(reader.take(std::min(length, reader.rest().size()))).picture;
    if (!picture) continue;
    test::require(std::max(picture->width, picture->height) <= kZarLargestCodedSide);
    for (std::size_t i = 0; i < 3; ++i) {
      const std::size_t half = i > 0, rows = (picture->height + half) >> half,
                        columns = (picture->width + half) >> half;
      const auto& plane = picture->planes[i];
      for (std::size_t y = 0; y < rows; ++y) {
        const std::uint8_t* const row = plane.data + y * plane.pitch;
        [[maybe_unused]] const volatile int sum = std::accumulate(row, row + columns, 0);  // for the sanitizers
      }
    }
  }
  return 0;
}
