// What a camera or an application calls a picture: format, width, height and pitch in a byte each, then the pixels.
#include <vector>

#include "platform/frames/videoframe.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr ZarFourCC kFormats[] = {kZarI420, kZarNV12, kZarYUY2, kZarUYVY, kZarBGRA, kZarMJPG, ZarFourCCOf("24BG")};
  if (size < 4) return 0;
  const std::vector<std::uint8_t> pixels(data + 4, data + size);
  const auto frame = ZarVideoFrameWrap(kFormats[data[0] % std::size(kFormats)], {data[1] % 32u, data[2] % 32u}, pixels,
                                       nullptr, data[3]);
  if (!frame) return 0;
  ZarBufferPool pool;
  ZarVideoFrameToBGRA(*frame, pool);
  ZarVideoFrameScale(*frame, {1, 3, frame->width / 2, frame->height / 2}, {7, 5}, pool);
  return 0;
}
