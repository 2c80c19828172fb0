// What turns the frames of the views into BGRA pictures of the size in which they are shown.
#pragma once

#include <cstdint>

#include <boost/shared_ptr.hpp>

#include "base/rxcpp/rx.hpp"
#include "src/darod/videoframe.h"

namespace ovra5::core::conference {

/// A converted picture. The pixels are valid only while it is being published: copy what you keep.
struct TemporaryBgraImage {
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  const std::uint8_t* pixels = nullptr;  ///< top row first; blue, green, red, alpha
  std::int32_t pitch = 0;                ///< bytes from one row to the next
};

namespace videoSubscriber::imageProcessing {

/// Converts the frames of one view, one at a time: what arrives while it is busy is refused.
class IImageProcesser {
 public:
  virtual ~IImageProcesser() = default;

  virtual bool start() = 0;  ///< false when it was started already

  /// The box that pictures must fit in; 0 means no limit in that direction. Pictures are never enlarged.
  virtual void setMaximumSize(std::uint32_t width, std::uint32_t height) = 0;

  /// True when the frame was taken; its pixels have been copied then.
  virtual bool process(const TemporaryLocalVideoFrame& frame) = 0;

  /// No frame is taken any more; the stream of pictures completes after the last one.
  virtual void stop() = 0;

  /// Publishes on the image processing thread, without a lock. A slow subscriber holds up the pictures of all views.
  virtual rxcpp::observable<TemporaryBgraImage> rxBgraImage() = 0;
};

class IImageProcessingManager {
 public:
  virtual ~IImageProcessingManager() = default;

  virtual bool start() = 0;
  virtual void unsubscribe() = 0;
  virtual void stop() = 0;  ///< what was asked for before is still done

  virtual boost::shared_ptr<IImageProcesser> createI420ImageProcesser() = 0;
  virtual boost::shared_ptr<IImageProcesser> createBgraImageProcesser() = 0;
};

/// The first kind of manager that starts; null when none does.
boost::shared_ptr<IImageProcessingManager> createImageProcessingManager();

}  // namespace videoSubscriber::imageProcessing
}  // namespace ovra5::core::conference
