#include "zar/deriduzuviz/devices/videoframe.h"

#include "zar/deriduzuviz/devices/videorules.h"
#include "zar/deriduzuviz/log.h"
#include "zar/deriduzuviz/mediaformat/mediaformat.h"

namespace {

std::optional<ZarVideoFrame> resize(const ZarVideoFrame& frame, ZarVideoSize size, ZarFourCC format,
                                    bool preserveAspect, ZarBufferPool& pool) {
  if (format != kZarI420 && format != kZarBGRA) return std::nullopt;
  ZarVideoRect part{0, 0, frame.width & ~1u, frame.height & ~1u};
  ZarVideoSize target{size.width & ~1u, size.height & ~1u};
  if (const ZarVideoSize whole{part.width, part.height}; target == whole) {
    if (frame.format == format) return ZarVideoFrameCrop(frame, part);
  } else if (preserveAspect) {
    const ZarVideoRect shrunk = DarodVideoFitAspect(target, whole);
    target = {shrunk.width, shrunk.height};
    ZAR_LOG(DeridUzuvizLog, Debug,
            "DarodVideoFrameResizeFrame Preserve Orignial Aspect with rotation 0 Set Crop to %ux%u Set Resize %ux%u",
            part.width, part.height, target.width, target.height);
  } else {
    part = DarodVideoFitAspect(whole, target);
    ZAR_LOG(DeridUzuvizLog, Debug,
            "DarodVideoFrameResizeFrame Discard Original Aspect with rotation 0 Set Crop to %ux%u at %ux%u Set Resize "
            "%ux%u",
            part.width, part.height, part.x, part.y, target.width, target.height);
  }
  const auto scaled = ZarVideoFrameScale(frame, part, target, pool);
  return scaled && format == kZarBGRA ? ZarVideoFrameToBGRA(*scaled, pool) : scaled;
}

}  // namespace

std::optional<ZarVideoFrame> DarodVideoFrameResizeFrame(const ZarVideoFrame& frame, ZarVideoSize size, ZarFourCC format,
                                                        bool preserveAspect, ZarBufferPool& pool) {
  auto resized = resize(frame, size, format, preserveAspect, pool);
  if (!resized) {
    ZAR_LOG(DeridUzuvizLog, Warning,
            "DarodVideoFrameResizeFrame Failed with rotation 0 width/height %ux%u image width/hegiht %ux%u", size.width,
            size.height, frame.width, frame.height);
  }
  return resized;
}

std::shared_ptr<DarodVideoFrame> DarodVideoFrameConstructFromKnownFormatWithExternalBuffer(
    DarodMediaFormat format, const std::uint8_t* buffer, std::size_t size, std::function<void()> onReleased,
    std::uint32_t width, std::uint32_t height) {
  // The buffer is taken over only once the frame is sure, so that a null result releases nothing.
  auto frame = ZarVideoFrameWrap(DarodMediaFormatToFourCC(format), {width, height}, {buffer, size}, nullptr);
  if (!frame) return nullptr;
  frame->times = ZarFrameTimes::now();
  frame->buffer = std::shared_ptr<const void>(buffer, [onReleased = std::move(onReleased)](const void*) mutable {
    if (const auto release = std::exchange(onReleased, nullptr)) release();
  });
  return std::make_shared<DarodVideoFrame>(std::move(*frame), size);
}

std::uint32_t DarodVideoFrameGetWidth(const DarodVideoFrame& frame) { return frame.frame.width; }
std::uint32_t DarodVideoFrameGetHeight(const DarodVideoFrame& frame) { return frame.frame.height; }
const std::string& DarodVideoFrameGetFormat(const DarodVideoFrame& frame) { return frame.format; }
const std::uint8_t* DarodVideoFrameGetData(const DarodVideoFrame& frame) { return frame.frame.planes[0].data; }

// Every plane has a pointer of its own, so there is never an offset.
const std::uint8_t* DarodVideoFrameGetDataY(const DarodVideoFrame& frame) { return frame.frame.planes[0].data; }
const std::uint8_t* DarodVideoFrameGetDataCb(const DarodVideoFrame& frame) { return frame.frame.planes[1].data; }
const std::uint8_t* DarodVideoFrameGetDataCr(const DarodVideoFrame& frame) { return frame.frame.planes[2].data; }
std::uint32_t DarodVideoFrameGetOffsetY(const DarodVideoFrame&) { return 0; }
std::uint32_t DarodVideoFrameGetOffsetCb(const DarodVideoFrame&) { return 0; }
std::uint32_t DarodVideoFrameGetOffsetCr(const DarodVideoFrame&) { return 0; }
std::uint32_t DarodVideoFrameGetPitchY(const DarodVideoFrame& frame) { return frame.frame.planes[0].pitch; }
std::uint32_t DarodVideoFrameGetPitchCb(const DarodVideoFrame& frame) { return frame.frame.planes[1].pitch; }
std::uint32_t DarodVideoFrameGetPitchCr(const DarodVideoFrame& frame) { return frame.frame.planes[2].pitch; }
