#include "tests/simulation/videoframe.h"

std::shared_ptr<DarodVideoFrame> DarodVideoFrameConstructFromKnownFormatWithExternalBuffer(
    DarodMediaFormat format, const std::uint8_t* buffer, std::size_t size, std::function<void()> onReleased,
    std::uint32_t width, std::uint32_t height) {
  if (!buffer || width == 0 || height == 0) return nullptr;
  const std::uint64_t pixels = std::uint64_t{width} * height;
  const std::uint32_t halfWidth = width - width / 2;
  const std::uint64_t chroma = std::uint64_t{halfWidth} * (height - height / 2);
  const bool isBgra = format == DarodMediaFormat::BGRA;
  if (pixels > size || size < (isBgra ? pixels * 4 : pixels + 2 * chroma)) return nullptr;
  auto frame = std::make_shared<DarodVideoFrame>();
  frame->format = isBgra ? "BGRA" : "I420";
  frame->width = width;
  frame->height = height;
  frame->data = buffer;
  if (!isBgra) {
    frame->planes = {{{buffer, 0, width}, {buffer + pixels, 0, halfWidth}, {buffer + pixels + chroma, 0, halfWidth}}};
  }
  frame->onReleased = std::move(onReleased);
  return frame;
}

std::uint32_t DarodVideoFrameGetWidth(const DarodVideoFrame& frame) { return frame.width; }
std::uint32_t DarodVideoFrameGetHeight(const DarodVideoFrame& frame) { return frame.height; }
const std::string& DarodVideoFrameGetFormat(const DarodVideoFrame& frame) { return frame.format; }
const std::uint8_t* DarodVideoFrameGetData(const DarodVideoFrame& frame) { return frame.data; }
const std::uint8_t* DarodVideoFrameGetDataY(const DarodVideoFrame& frame) { return frame.planes[0].data; }
const std::uint8_t* DarodVideoFrameGetDataCb(const DarodVideoFrame& frame) { return frame.planes[1].data; }
const std::uint8_t* DarodVideoFrameGetDataCr(const DarodVideoFrame& frame) { return frame.planes[2].data; }
std::uint32_t DarodVideoFrameGetOffsetY(const DarodVideoFrame& frame) { return frame.planes[0].offset; }
std::uint32_t DarodVideoFrameGetOffsetCb(const DarodVideoFrame& frame) { return frame.planes[1].offset; }
std::uint32_t DarodVideoFrameGetOffsetCr(const DarodVideoFrame& frame) { return frame.planes[2].offset; }
std::uint32_t DarodVideoFrameGetPitchY(const DarodVideoFrame& frame) { return frame.planes[0].pitch; }
std::uint32_t DarodVideoFrameGetPitchCb(const DarodVideoFrame& frame) { return frame.planes[1].pitch; }
std::uint32_t DarodVideoFrameGetPitchCr(const DarodVideoFrame& frame) { return frame.planes[2].pitch; }
