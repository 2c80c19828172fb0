// Takes frames off a device's thread, so that a slow consumer costs frames but never stalls the capture.
#pragma once

#include <cstddef>
#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/zartask/queue.h"
#include "platform/frames/videoframe.h"
#include "platform/thread/activity.h"
#include "zar/deriduzuviz/log.h"

/// Threads that empty a queue.
template <class Item>
class DarodFrameThreads final : public ZarActivity {
 public:
  DarodFrameThreads(const std::string& name, unsigned count, std::shared_ptr<ZarQueue<Item>> queue,
                    std::function<void(const Item&)> handle)
      : queue_(std::move(queue)) {
    const auto work = [name, queue = queue_, handle](ZarWaiter& waiter) {
      while (const auto item = queue->pop()) {
        if (waiter.isStopped()) return;
        try {
          handle(*item);
        } catch (const std::exception& failure) {
          ZAR_LOG(DeridUzuvizLog, Error, "A frame of %s failed: %s", name.c_str(), failure.what());
        }
      }
    };
    while (threads_.size() < count) threads_.push_back(ZarStartThread(name, work));
  }
  ~DarodFrameThreads() override { queue_->stop(); }

 private:
  const std::shared_ptr<ZarQueue<Item>> queue_;
  std::vector<std::unique_ptr<ZarActivity>> threads_;
};

/// Converts pictures on several threads at once, and delivers them one by one in the order in which they came. One that
/// a slow reader has made late is left out where a newer one waits.
struct DarodFrameConverter {
  using Convert = std::function<std::optional<ZarVideoFrame>(const ZarVideoFrame&)>;
  using Deliver = std::function<void(const ZarVideoFrame&)>;

  /// It has room for a frame per thread and `waiting` more. Without threads, all is done inside `add`.
  DarodFrameConverter(const std::string& name, unsigned threads, std::size_t waiting, Convert convert, Deliver deliver);

  /// Never waits: false, and the frame is dropped, when there is no room. Copies may outlive `running`.
  std::function<bool(const ZarVideoFrame&)> add;
  std::unique_ptr<ZarActivity> running;
};
