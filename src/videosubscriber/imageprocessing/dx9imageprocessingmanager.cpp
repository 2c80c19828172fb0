/*
 * Owns the image worker between `start` and `stop` and hands out processers that are tied to it.
 * `mutex_` guards `worker_`, which is null whenever nothing runs, so a second start and a
 * processer without a worker are both refused. At the end, the factory function goes through the
 * kinds of manager by preference and returns the first that starts.
 */
#include "src/videosubscriber/imageprocessing/dx9imageprocessingmanager.h"

#include <map>
#include <string_view>
#include <utility>

#include <boost/make_shared.hpp>

#include "base/lifecycle/trace.h"
#include "src/videosubscriber/imageprocessing/imageprocesser.h"
#include "src/videosubscriber/imageprocessing/imageworker.h"

namespace ovra5::core::conference::videoSubscriber::imageProcessing {

Dx9ImageProcessingManager::Dx9ImageProcessingManager(std::vector<platform::PixelAdapter> adapters)
    : adapters_(std::move(adapters)) {}

Dx9ImageProcessingManager::~Dx9ImageProcessingManager() {
  const Trace trace("Dx9ImageProcessingManager::~Dx9ImageProcessingManager() :");
  stop();
}

bool Dx9ImageProcessingManager::start() {
  const Trace trace("Dx9ImageProcessingManager::start() :");
  const std::lock_guard lock(mutex_);
  if (worker_) {
    trace.log(logLevel::Error, "Alread running");
    return false;
  }
  // Returns only when the new thread has reported whether it has a device; the lock is held
  // meanwhile, so other callers wait for the outcome.
  worker_ = ImageWorker::start(adapters_);
  if (!worker_) trace.log(logLevel::Error, "Failed to start an image processing thread.");
  return worker_ != nullptr;
}

void Dx9ImageProcessingManager::stop() {
  const Trace trace("Dx9ImageProcessingManager::stop() :");
  std::shared_ptr<ImageWorker> worker;
  {
    const std::lock_guard lock(mutex_);
    // Only the pointer is taken under the lock. The wait for the thread comes after it, because a
    // subscriber on that thread may be asking this manager for a processer and would otherwise
    // block on `mutex_`.
    worker.swap(worker_);
  }
  if (worker) {
    worker->stop();
  } else {
    trace.log(logLevel::Debug, "Not running");
  }
}

boost::shared_ptr<IImageProcesser> Dx9ImageProcessingManager::createProcesser(VideoFrameFormat format) {
  const std::lock_guard lock(mutex_);
  // The processer shares ownership of the worker, which therefore outlives `stop` for as long as a
  // processer exists.
  return worker_ ? boost::make_shared<ImageProcesser>(format, worker_) : nullptr;
}
boost::shared_ptr<IImageProcesser> Dx9ImageProcessingManager::createI420ImageProcesser() {
  return createProcesser(VideoFrameFormat::I420);
}
boost::shared_ptr<IImageProcesser> Dx9ImageProcessingManager::createBgraImageProcesser() {
  return createProcesser(VideoFrameFormat::BGRA);
}

boost::shared_ptr<IImageProcessingManager> createImageProcessingManager() {
  using Factory = boost::shared_ptr<IImageProcessingManager> (*)();
  const std::map<std::string_view, Factory> imageProcessingManagerFactories = {
      {"gpu",
       []() -> boost::shared_ptr<IImageProcessingManager> { return boost::make_shared<Dx9ImageProcessingManager>(); }}};
  // In the order of preference. A build need not have them all.
  static constexpr std::string_view imageProcessingManagerTypes[] = {"fillColor", "gpu", "cpu"};

  for (const auto type : imageProcessingManagerTypes) {
    const auto factory = imageProcessingManagerFactories.find(type);
    // A type without an entry in the map is passed over: here "fillColor" and "cpu" have none, so
    // "gpu" is the one that is tried.
    if (factory == imageProcessingManagerFactories.end()) continue;
    if (const auto manager = factory->second(); manager->start()) return manager;
  }
  return nullptr;
}

}  // namespace ovra5::core::conference::videoSubscriber::imageProcessing
