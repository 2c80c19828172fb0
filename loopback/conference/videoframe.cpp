/*
 * Wraps a picture that stays in the caller's memory in a frame object, and reads that object's
 * fields back. The one construct function checks the buffer against the picture size and then
 * stores the bare pointer, without copying a pixel. The getters after it only return fields; those
 * for Y, Cb and Cr read planes 0, 1 and 2.
 */
#include "loopback/conference/videoframe.h"

std::shared_ptr<DarodVideoFrame> DarodVideoFrameConstructFromKnownFormatWithExternalBuffer(
    DarodMediaFormat format, const std::uint8_t* buffer, std::size_t size, std::function<void()> onReleased,
    std::uint32_t width, std::uint32_t height) {
  // Widened before the multiplication: in 32 bits, 65536 by 65536 would wrap to 0.
  const std::uint64_t pixels = std::uint64_t{width} * height;
  // For 1280 by 720, that is 921600 pixels, BGRA needs 3686400 bytes and any other format 1382400.
  // A longer buffer passes. A null return leaves onReleased uncalled.
  if (!buffer || pixels == 0 || size < (format == DarodMediaFormat::BGRA ? pixels * 4 : pixels * 3 / 2)) return nullptr;
  auto frame = std::make_shared<DarodVideoFrame>();
  frame->format = format == DarodMediaFormat::BGRA ? "BGRA" : "I420";
  frame->width = width;
  frame->height = height;
  // Borrowed, so the buffer must stay in place while the frame's data is read.
  frame->data = buffer;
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
