// One picture on its way between the stack and the engine.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

/// Never changes once it exists. A frame that a listener receives is valid until the listener returns.
struct DarodVideoFrame;

/// Formats of samples and pixels, named after their four-character codes.
enum class DarodMediaFormat : int {
  // clang-format off
  IN16, FL32, Null, I420, YU12, YUYV, YUY2, yuvs, _2vuy, UYVY, HDYC, yuv2, yuvu, NV12, NV21, _24BG, raw, BGRA, RGBA,
  ARGB, BYR1, BYR2, JPEG, MJPG, dmb1, avc1, hvc1, M420, _420f, _420v, Y8
  // clang-format on
};

/// A frame over the caller's pixels, which are not copied and must not change until `onReleased` is called: the last
/// user of the frame is then done with them. Null when `size` bytes are too few for the picture.
std::shared_ptr<DarodVideoFrame> DarodVideoFrameConstructFromKnownFormatWithExternalBuffer(
    DarodMediaFormat format, const std::uint8_t* buffer, std::size_t size, std::function<void()> onReleased,
    std::uint32_t width, std::uint32_t height);

std::uint32_t DarodVideoFrameGetWidth(const DarodVideoFrame& frame);
std::uint32_t DarodVideoFrameGetHeight(const DarodVideoFrame& frame);
/// "I420", "BGRA" or another four-character name. Listeners receive these two.
const std::string& DarodVideoFrameGetFormat(const DarodVideoFrame& frame);
/// The packed pixels of a format with one plane.
const std::uint8_t* DarodVideoFrameGetData(const DarodVideoFrame& frame);

// A plane begins `offset` bytes after its data pointer; `pitch` is the distance between two of its rows in bytes.
const std::uint8_t* DarodVideoFrameGetDataY(const DarodVideoFrame& frame);
const std::uint8_t* DarodVideoFrameGetDataCb(const DarodVideoFrame& frame);
const std::uint8_t* DarodVideoFrameGetDataCr(const DarodVideoFrame& frame);
std::uint32_t DarodVideoFrameGetOffsetY(const DarodVideoFrame& frame);
std::uint32_t DarodVideoFrameGetOffsetCb(const DarodVideoFrame& frame);
std::uint32_t DarodVideoFrameGetOffsetCr(const DarodVideoFrame& frame);
std::uint32_t DarodVideoFrameGetPitchY(const DarodVideoFrame& frame);
std::uint32_t DarodVideoFrameGetPitchCb(const DarodVideoFrame& frame);
std::uint32_t DarodVideoFrameGetPitchCr(const DarodVideoFrame& frame);
