// The image processing thread with its device and its queue.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include <boost/shared_ptr.hpp>
#include <boost/weak_ptr.hpp>

#include "platform/pixeldevice/pixeldevice.h"
#include "platform/thread/thread.h"

namespace ovra5::core::conference::videoSubscriber::imageProcessing {

class ImageProcesser;

class ImageWorker {
 public:
  using Processer = boost::shared_ptr<ImageProcesser>;
  enum class Task { Render, Finish };

  /// Null when no adapter gives a device.
  static std::shared_ptr<ImageWorker> start(const std::vector<platform::PixelAdapter>& adapters);

  /// Ends the thread after everything that is queued, and waits for it, except when it calls this itself, and not for
  /// long when a subscriber holds it up. Processers that are still alive finish then.
  void stop();

  void add(const Processer& processer);
  bool post(Processer processer, Task task);  ///< false when the worker has ended
  /// Null when the device can't do it now.
  std::unique_ptr<platform::PixelConverter> createConverter(const platform::PixelConversion& conversion);

 private:
  struct Request {
    Processer processer;
    Task task;
  };

  struct Startup;
  static void work(Startup& startup);
  void run();
  void tidy();
  bool recoverDevice();
  std::vector<Processer> processers();

  ZarThread thread_;
  std::shared_ptr<platform::PixelDevice> device_;  // set before `start` returns, reset at the thread's end

  std::mutex mutex_;  // guards the rest
  std::condition_variable condition_;
  std::vector<Request> requests_;
  std::vector<boost::weak_ptr<ImageProcesser>> processers_;
  bool isResetting_ = false, isQuitting_ = false, hasEnded_ = false;
};

}  // namespace ovra5::core::conference::videoSubscriber::imageProcessing
