#include "src/darod/framestream.h"

namespace ovra5::core::conference {

bool convertFrame(TemporaryLocalVideoFrame& description, const DarodVideoFrame& frame) {
  const std::string& format = DarodVideoFrameGetFormat(frame);
  description.width = DarodVideoFrameGetWidth(frame);
  description.height = DarodVideoFrameGetHeight(frame);
  if (format == "I420") {
    description.format = VideoFrameFormat::I420;
    description.plane0 = DarodVideoFrameGetDataY(frame) + DarodVideoFrameGetOffsetY(frame);
    description.pitch0 = DarodVideoFrameGetPitchY(frame);
    description.plane1 = DarodVideoFrameGetDataCb(frame) + DarodVideoFrameGetOffsetCb(frame);
    description.pitch1 = DarodVideoFrameGetPitchCb(frame);
    description.plane2 = DarodVideoFrameGetDataCr(frame) + DarodVideoFrameGetOffsetCr(frame);
    description.pitch2 = DarodVideoFrameGetPitchCr(frame);
    return true;
  }
  if (format == "BGRA") {
    description.format = VideoFrameFormat::BGRA;
    description.plane0 = DarodVideoFrameGetData(frame);
    description.pitch0 = description.width * kBgraPixelBytes;
    return true;
  }
  return false;
}

}  // namespace ovra5::core::conference
