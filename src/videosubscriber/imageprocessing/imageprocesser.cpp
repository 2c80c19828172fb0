/*
 * Takes the frames of one view, has each converted by the worker's device and publishes the
 * result. `process` checks the frame, uploads it and queues a request; the worker's thread then
 * calls `render`, which publishes the picture and clears `isBusy_`, so there is one frame under
 * way at most. `stop` queues a last request behind it that completes the stream. `mutex_` is taken
 * before the worker's own mutex, so the worker must not call in here while it holds its own.
 */
#include "src/videosubscriber/imageprocessing/imageprocesser.h"

#include <algorithm>
#include <utility>

#include "src/videosubscriber/imageprocessing/imageworker.h"

namespace ovra5::core::conference::videoSubscriber::imageProcessing {
namespace {

using platform::PixelConversion;
using platform::PixelPlane;

// A row length of 0 means that the plane isn't needed and may be null. A negative stride is
// refused.
bool holds(const PixelPlane& plane, std::int64_t rowBytes) {
  return rowBytes == 0 || (plane.rows && plane.stride >= rowBytes);
}

/// Whether the planes are as large as the picture needs.
bool hasWholePlanes(const TemporaryLocalVideoFrame& frame, const PixelPlane* planes) {
  if (frame.width == 0 || frame.height == 0) return false;
  if (frame.format == VideoFrameFormat::BGRA) return holds(planes[0], std::int64_t(frame.width) * 4);
  // Chroma has half the width, rounded down: 641 pixels need 320 bytes per row. A picture of a
  // single row needs no chroma at all.
  const std::int64_t chromaWidth = frame.height > 1 ? frame.width / 2 : 0;
  return holds(planes[0], frame.width) && holds(planes[1], chromaWidth) && holds(planes[2], chromaWidth);
}

/// Shrinks to the box without changing the aspect; a side of 0 doesn't limit.
PixelConversion fit(const TemporaryLocalVideoFrame& frame, std::uint64_t maxWidth, std::uint64_t maxHeight) {
  const std::uint64_t width = frame.width, height = frame.height;
  std::uint64_t outputWidth = width, outputHeight = height;
  // Compares the two aspects by cross multiplication in 64 bits, without rounding. A frame of
  // 1280x720 in a box of 640x640 gives 460800 against 819200, so the width limits and the output
  // is 640x360.
  if (maxHeight != 0 && (maxWidth == 0 || maxWidth * height > maxHeight * width)) {
    outputHeight = maxHeight;
    outputWidth = maxHeight * width / height;
  } else if (maxWidth != 0) {
    outputWidth = maxWidth;
    outputHeight = maxWidth * height / width;
  }
  if (outputWidth > width || outputHeight > height) {
    outputWidth = width;
    outputHeight = height;
  }

  PixelConversion conversion;
  conversion.source =
      frame.format == VideoFrameFormat::I420 ? PixelConversion::Source::I420 : PixelConversion::Source::Bgra;
  conversion.width = frame.width;
  conversion.height = frame.height;
  // Integer division can give 0: a frame of 1000x1 with a maximum width of 100 would get a height
  // of 0.
  conversion.outputWidth = std::max<std::uint32_t>(outputWidth, 1);
  conversion.outputHeight = std::max<std::uint32_t>(outputHeight, 1);
  return conversion;
}

}  // namespace

ImageProcesser::ImageProcesser(VideoFrameFormat format, std::shared_ptr<ImageWorker> worker)
    : format_(format), worker_(std::move(worker)) {}

bool ImageProcesser::start() {
  {
    const std::lock_guard lock(mutex_);
    if (std::exchange(isStarted_, true)) return false;
  }
  worker_->add(shared_from_this());
  return true;
}

bool ImageProcesser::process(const TemporaryLocalVideoFrame& frame) {
  const PixelPlane planes[] = {{frame.plane0, std::int32_t(frame.pitch0)},
                               {frame.plane1, std::int32_t(frame.pitch1)},
                               {frame.plane2, std::int32_t(frame.pitch2)}};
  if (frame.format != format_ || !hasWholePlanes(frame, planes)) return false;

  const std::lock_guard lock(mutex_);
  if (!isStarted_ || !isAccepting_ || isBusy_) return false;
  const Size maximum = maximumSize_;
  const PixelConversion conversion = fit(frame, maximum.width, maximum.height);
  // The converter is kept from frame to frame. A new one is made when the frame size or the box
  // changes the conversion, or after the worker released the old one.
  if (!converter_ || conversion != conversion_) {
    auto converter = worker_->createConverter(conversion);
    if (!converter) return false;
    converter_ = std::move(converter);
    conversion_ = conversion;
  }
  converter_->upload(planes);
  // Posted under the lock, so that `render` can't clear `isBusy_` before it is set here.
  isBusy_ = worker_->post(shared_from_this(), ImageWorker::Task::Render);
  return isBusy_;
}

void ImageProcesser::stop() {
  {
    const std::lock_guard lock(mutex_);
    // Before `start` this does nothing and leaves `isAccepting_` as it is, so a later start still
    // works. The exchange lets only one call go on.
    if (!isStarted_ || !std::exchange(isAccepting_, false)) return;
  }
  // A worker that has ended takes no requests; the stream is then completed on the calling thread.
  if (!worker_->post(shared_from_this(), ImageWorker::Task::Finish)) finish();
}

void ImageProcesser::render(bool isDeviceUsable) {
  TemporaryBgraImage image;
  platform::PixelConverter* converter;
  {
    const std::lock_guard lock(mutex_);
    converter = converter_.get();
    image.width = conversion_.outputWidth;
    image.height = conversion_.outputHeight;
  }
  if (converter && isDeviceUsable) {
    const PixelPlane picture = converter->convert();
    image.pixels = picture.rows;
    image.pitch = picture.stride;
    // No picture is published when the device was reset just before, since that released the
    // converter with the uploaded frame. The view goes on with the next frame.
    if (image.pixels) images_.on_next(image);
  }
  // Only now may the next frame overwrite the picture.
  const std::lock_guard lock(mutex_);
  isBusy_ = false;
}

void ImageProcesser::finish() {
  images_.on_completed();
  releaseConverter();
}

void ImageProcesser::releaseConverter() {
  const std::lock_guard lock(mutex_);
  converter_.reset();
}

}  // namespace ovra5::core::conference::videoSubscriber::imageProcessing
