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
/// The converter belongs to the latter while `m_isBusy`, else to the former.
class Dx9ImageProcesser final : public IImageProcesser, public boost::enable_shared_from_this<Dx9ImageProcesser> {
 public:
  Dx9ImageProcesser(VideoFrameFormat format, std::shared_ptr<ImageWorker> worker);

  bool start() override;
  void setMaximumSize(std::uint32_t width, std::uint32_t height) override { m_maximumSize = Size{width, height}; }
  bool process(const TemporaryLocalVideoFrame& frame) override;
  void stop() override;
  rxcpp::observable<TemporaryBgraImage> rxBgraImage() override { return m_images.get_observable(); }

  // Only for the image processing thread.
  void render(bool isDeviceUsable);
  void finish();
  void releaseConverter();

 private:
  struct Size {
    std::uint32_t width, height;
  };

  const VideoFrameFormat m_format;
  const std::shared_ptr<ImageWorker> m_worker;
  const rxcpp::subjects::subject<TemporaryBgraImage> m_images;
  std::atomic<Size> m_maximumSize{Size{0, 0}};

  std::mutex m_mutex;  // guards the rest
  bool m_isStarted = false, m_isAccepting = true, m_isBusy = false;
  platform::PixelConversion m_conversion;
  std::unique_ptr<platform::PixelConverter> m_converter;
};

}  // namespace ovra5::core::conference::videoSubscriber::imageProcessing
