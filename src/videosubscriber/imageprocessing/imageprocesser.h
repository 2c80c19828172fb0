#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include <boost/enable_shared_from_this.hpp>

#include "platform/pixeldevice/pixeldevice.h"
#include "src/videosubscriber/imageprocessing/iimageprocessingmanager.h"

namespace ovra5::core::conference::videoSubscriber::imageProcessing {

class ImageWorker;

/// Has two sides. Frames arrive on the threads of their devices; the image processing thread converts and publishes.
/// The converter belongs to the latter while `isBusy_`, else to the former.
class ImageProcesser final : public IImageProcesser, public boost::enable_shared_from_this<ImageProcesser> {
 public:
  ImageProcesser(VideoFrameFormat format, std::shared_ptr<ImageWorker> worker);

  bool start() override;
  void setMaximumSize(std::uint32_t width, std::uint32_t height) override { maximumSize_ = Size{width, height}; }
  bool process(const TemporaryLocalVideoFrame& frame) override;
  void stop() override;
  rxcpp::observable<TemporaryBgraImage> rxBgraImage() override { return images_.get_observable(); }

  // Only for the image processing thread.
  void render(bool isDeviceUsable);
  void finish();
  void releaseConverter();

 private:
  struct Size {
    std::uint32_t width, height;
  };

  const VideoFrameFormat format_;
  const std::shared_ptr<ImageWorker> worker_;
  const rxcpp::subjects::subject<TemporaryBgraImage> images_;
  std::atomic<Size> maximumSize_{Size{0, 0}};

  std::mutex mutex_;  // guards the rest
  bool isStarted_ = false, isAccepting_ = true, isBusy_ = false;
  platform::PixelConversion conversion_;
  std::unique_ptr<platform::PixelConverter> converter_;
};

}  // namespace ovra5::core::conference::videoSubscriber::imageProcessing
