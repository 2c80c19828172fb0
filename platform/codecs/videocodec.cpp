#include "platform/codecs/videocodec.h"

#include <libyuv/convert.h>

ZarPictureDecompressor::Output ZarDecodedPictureCopy(ZarVideoSize size, const std::array<ZarVideoPlane, 3>& planes,
                                                     ZarBufferPool& pool) {
  if (size.width > kZarLargestCodedSide || size.height > kZarLargestCodedSide) return {};
  const auto canvas = ZarVideoFrameAllocate(kZarI420, size, pool);
  if (!canvas) return {};
  const auto pitch = [&](std::size_t plane) { return static_cast<int>(planes[plane].pitch); };
  libyuv::I420Copy(planes[0].data, pitch(0), planes[1].data, pitch(1), planes[2].data, pitch(2), canvas->data(0),
                   canvas->pitch(0), canvas->data(1), canvas->pitch(1), canvas->data(2), canvas->pitch(2),
                   static_cast<int>(size.width), static_cast<int>(size.height));
  return {true, canvas->frame};
}
