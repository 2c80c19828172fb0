#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "platform/pixeldevice/pixeldevice.h"
#include "src/videosubscriber/imageprocessing/iimageprocessingmanager.h"

namespace ovra5::core::conference::videoSubscriber::imageProcessing {

class ImageWorker;

/// One device and one thread convert the pictures of all views. Each start makes both anew. In spite of its name, which
/// the log has too, it uses whatever device the platform gives.
class Dx9ImageProcessingManager final : public IImageProcessingManager {
 public:
  explicit Dx9ImageProcessingManager(std::vector<platform::PixelAdapter> adapters = platform::pixelAdapters());
  ~Dx9ImageProcessingManager() override;

  bool start() override;
  void unsubscribe() override {}
  void stop() override;

  boost::shared_ptr<IImageProcesser> createI420ImageProcesser() override;
  boost::shared_ptr<IImageProcesser> createBgraImageProcesser() override;

 private:
  boost::shared_ptr<IImageProcesser> createProcesser(VideoFrameFormat format);

  const std::vector<platform::PixelAdapter> adapters_;
  std::mutex mutex_;
  std::shared_ptr<ImageWorker> worker_;  // while it runs
};

}  // namespace ovra5::core::conference::videoSubscriber::imageProcessing
