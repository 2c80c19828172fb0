// The frame that the application sees.
#pragma once

#include <cstddef>
#include <string>
#include <utility>

#include "platform/frames/videoframe.h"
#include "zar/deriduzuviz/videoframe.h"

/// No pixel is copied, so one is made on the stack for each call of a listener: `listener(device, DarodVideoFrame(f))`.
struct DarodVideoFrame {
  explicit DarodVideoFrame(ZarVideoFrame frame, std::size_t bufferSize = 0)
      : frame(std::move(frame)), format(ZarFourCCName(this->frame.format)), bufferSize(bufferSize) {}

  const ZarVideoFrame frame;
  const std::string format;
  const std::size_t bufferSize;  ///< 0 unless it was made over the application's pixels
};

/// The frame in another size and format (I420 or BGRA), both sides even. Where the shapes differ, `preserveAspect`
/// makes the result smaller than `size`; without it the frame's edges are cut off. Nothing, with a warning, when it
/// fails.
std::optional<ZarVideoFrame> DarodVideoFrameResizeFrame(const ZarVideoFrame& frame, ZarVideoSize size, ZarFourCC format,
                                                        bool preserveAspect, ZarBufferPool& pool);
