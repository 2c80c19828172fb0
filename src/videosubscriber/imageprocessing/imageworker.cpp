/*
 * Runs one thread that makes the device, serves the queued requests of all processers in order and
 * releases the device at its end. `start` waits until the thread has reported on the device. After
 * that, frame threads add requests and create converters under `mutex_`, while the thread takes
 * the whole queue at once and works on it without the lock. `stop` sets a flag that takes effect
 * when the queue is empty; what is still alive is finished then.
 */
#include "src/videosubscriber/imageprocessing/imageworker.h"

#include <chrono>
#include <future>

#include "base/lifecycle/trace.h"
#include "src/videosubscriber/imageprocessing/imageprocesser.h"

namespace ovra5::core::conference::videoSubscriber::imageProcessing {
namespace {

constexpr std::chrono::milliseconds kLostDevicePause{50};  // between two looks at a device that was taken away

void logProperties(const platform::PixelAdapter& adapter, const char* indent) {
  for (const auto& [name, value] : adapter.properties) {
    KT_LOG(logLevel::Info, "%s%s : %s", indent, name.c_str(), value.c_str());
  }
}

/// The device of the first adapter that gives one.
std::shared_ptr<platform::PixelDevice> createDevice(const std::vector<platform::PixelAdapter>& adapters) {
  KT_LOG(logLevel::Info, "Direct3D Adapter List : Start");
  for (std::size_t i = 0; i < adapters.size(); ++i) {
    KT_LOG(logLevel::Info, "  Direct3D Adapter[%u] : ", unsigned(i));
    logProperties(adapters[i], "    ");
  }
  KT_LOG(logLevel::Info, "Direct3D Adapter List : End");

  for (const platform::PixelAdapter& adapter : adapters) {
    if (auto device = adapter.createDevice()) {
      KT_LOG(logLevel::Info, "Selected Direct3D Adapter : Start");
      logProperties(adapter, "  ");
      KT_LOG(logLevel::Info, "Selected Direct3D Adapter : End");
      return device;
    }
  }
  KT_LOG(logLevel::Error, "Dx9ImageProcessingManager::setupDirect3DDevice() : Failed to select Direct3D adapter");
  return nullptr;
}

}  // namespace

// What `start` shares with the new thread: the worker, a copy of the adapters and the promise
// through which the thread reports.
struct ImageWorker::Startup {
  const std::shared_ptr<ImageWorker> worker = std::make_shared<ImageWorker>();
  const std::vector<platform::PixelAdapter> adapters;
  std::promise<bool> hasDevice{};
};

std::shared_ptr<ImageWorker> ImageWorker::start(const std::vector<platform::PixelAdapter>& adapters) {
  std::shared_ptr<Startup> startup(new Startup{.adapters = adapters});
  const auto worker = startup->worker;
  auto hasDevice = startup->hasDevice.get_future();
  try {
    worker->thread_ = ZarThread("kt-images", std::move(startup), work);
    // Blocks until `work` has set the promise. Without a device the thread runs to its end by
    // itself and is joined below.
    if (hasDevice.get()) return worker;
  } catch (const std::exception& failure) {
    KT_LOG(logLevel::Error, "No image processing : %s", failure.what());
  }
  worker->thread_.end();
  return nullptr;
}

/// Graphics interfaces tie a device to the thread that makes it.
void ImageWorker::work(Startup& startup) {
  ImageWorker& self = *startup.worker;
  self.device_ = createDevice(startup.adapters);
  const bool hasDevice = self.device_ != nullptr;
  // Set only after `device_`, so whoever gets the worker from `start` can already create
  // converters.
  startup.hasDevice.set_value(hasDevice);
  if (hasDevice) self.run();
  self.tidy();
}

void ImageWorker::stop() {
  {
    const std::lock_guard lock(mutex_);
    isQuitting_ = true;
  }
  condition_.notify_all();
  if (!thread_.end()) KT_LOG(logLevel::Warn, "The application still holds up a picture; going on without it");
}

void ImageWorker::add(const Processer& processer) {
  const std::lock_guard lock(mutex_);
  // Processers don't sign off. Those that are gone are dropped whenever a new one is added, which
  // keeps the list from growing.
  std::erase_if(processers_, [](const auto& each) { return each.expired(); });
  processers_.push_back(processer);
}

std::vector<ImageWorker::Processer> ImageWorker::processers() {
  std::vector<Processer> alive;
  const std::lock_guard lock(mutex_);
  for (const auto& each : processers_) {
    // Collects strong references for use after the lock is released. A processer takes its own
    // mutex first and then this one, so calling it from under this lock could deadlock.
    if (auto processer = each.lock()) alive.push_back(std::move(processer));
  }
  return alive;
}

bool ImageWorker::post(Processer processer, Task task) {
  {
    const std::lock_guard lock(mutex_);
    // Requests are still accepted after `stop` was called, until the thread has found the queue
    // empty.
    if (hasEnded_) return false;
    requests_.push_back({std::move(processer), task});
  }
  condition_.notify_one();
  return true;
}

std::unique_ptr<platform::PixelConverter> ImageWorker::createConverter(const platform::PixelConversion& conversion) {
  const std::lock_guard lock(mutex_);
  // Null while the device is being reset, which makes `process` refuse the frame. The lock also
  // makes a reset wait for a creation that has already begun.
  return isResetting_ || hasEnded_ ? nullptr : device_->createConverter(conversion);
}

void ImageWorker::run() {
  std::vector<Request> requests;  // swapped with the queue, so that neither allocates once both are large enough
  for (;;) {
    {
      std::unique_lock lock(mutex_);
      condition_.wait(lock, [this] { return isQuitting_ || !requests_.empty(); });
      if (requests_.empty()) {
        // Set under the same lock that showed the queue to be empty, so each request is either
        // served or refused by `post`, and none is left lying.
        hasEnded_ = true;
        break;
      }
      requests.swap(requests_);
    }
    for (const Request& request : requests) {
      if (request.task == Task::Render) {
        request.processer->render(recoverDevice());
      } else {
        request.processer->finish();
      }
    }
    // Lets go of the processers at once, not just at the next swap, but keeps the memory of the
    // vector.
    requests.clear();
  }
  // Completes the streams of views that nobody stopped, so that their subscribers aren't left
  // waiting.
  for (const Processer& each : processers()) each->finish();
}

/// The device ends on the thread that made it, although processers may keep the worker for much longer.
void ImageWorker::tidy() {
  const Trace trace("Dx9ImageProcessingManager::tidy() :");
  if (device_) trace.log(logLevel::Debug, "releasing device_");
  device_.reset();
}

/// False when the worker is told to quit while the device is lost.
bool ImageWorker::recoverDevice() {
  using State = platform::PixelDevice::State;
  State state;
  while ((state = device_->state()) == State::Lost) {
    std::unique_lock lock(mutex_);
    // Wakes early only for quitting; a new request doesn't cut the pause short. Once the worker is
    // quitting, each queued picture is given up at the first look that finds the device lost.
    if (condition_.wait_for(lock, kLostDevicePause, [this] { return isQuitting_; })) return false;
  }
  if (state == State::NeedsReset) {
    const auto setResetting = [this](bool isResetting) {
      const std::lock_guard lock(mutex_);
      isResetting_ = isResetting;
    };
    // The order matters: first no new converters are given out, then the existing ones are
    // released, and only then is the device reset. Otherwise a frame thread could create a
    // converter in the middle of the reset.
    setResetting(true);
    for (const Processer& each : processers()) each->releaseConverter();
    device_->reset();
    setResetting(false);
  }
  return true;
}

}  // namespace ovra5::core::conference::videoSubscriber::imageProcessing
