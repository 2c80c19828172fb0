#include "zar/deriduzuviz/devices/framethreads.h"

#include <algorithm>
#include <cstdint>
#include <map>
#include <mutex>
#include <utility>

using namespace std::chrono_literals;

namespace {

using Numbered = std::pair<std::uint64_t, ZarVideoFrame>;

// An encoder that is slower than the device keeps every place filled. A frame that has waited longer than this gives
// way to the next, else each would be sent as late as all of them take to encode.
constexpr auto kMostAge = 100ms;

bool isLate(std::chrono::nanoseconds since) { return ZarFrameTimes::now().elapsed - since > kMostAge; }

/// The frames between `add` and the end of their delivery.
class Pipeline {
 public:
  Pipeline(std::size_t capacity, DarodFrameConverter::Convert convert, DarodFrameConverter::Deliver deliver)
      : queue(std::make_shared<ZarQueue<Numbered>>(capacity)),
        capacity_(capacity),
        convert_(std::move(convert)),
        deliver_(std::move(deliver)) {}

  bool add(const ZarVideoFrame& frame) {
    const std::lock_guard guard(lock_);
    if (added_ - delivered_ >= capacity_ || !queue->tryPush({added_, frame})) return false;
    ++added_;
    return true;
  }

  /// Keeps the order without waiting: whoever finishes the oldest frame also delivers the newer ones that are ready.
  void handle(const Numbered& numbered) {
    std::optional<ZarVideoFrame> converted;
    if (queue->size() == 0 || !isLate(numbered.second.times.elapsed))
      attempt([&] { converted = convert_(numbered.second); });
    std::unique_lock guard(lock_);
    finished_.emplace(numbered.first, std::move(converted));
    // What a slow conversion has held up becomes ready all at once. That it is late is no sign of a slow reader.
    const auto began = ZarFrameTimes::now().elapsed;
    while (!closed_) {
      auto oldest = finished_.extract(delivered_);  // removed while it is delivered, so that no other thread delivers
      if (!oldest) return;
      const auto& frame = oldest.mapped();
      const auto next = finished_.find(delivered_ + 1);
      const bool hasNext = next != finished_.end() && next->second;
      guard.unlock();
      if (frame && !(hasNext && isLate(std::max(began, frame->times.elapsed)))) attempt([&] { deliver_(*frame); });
      oldest = {};
      guard.lock();
      ++delivered_;
    }
  }

  void close() {
    const std::lock_guard guard(lock_);
    closed_ = true;
  }

  const std::shared_ptr<ZarQueue<Numbered>> queue;

 private:
  /// A frame that throws must still give up its place.
  static void attempt(const std::function<void()>& step) {
    try {
      step();
    } catch (const std::exception& failure) {
      ZAR_LOG(DeridUzuvizLog, Error, "A frame could not be converted and sent: %s", failure.what());
    }
  }

  const std::size_t capacity_;
  const DarodFrameConverter::Convert convert_;
  const DarodFrameConverter::Deliver deliver_;
  std::mutex lock_;
  std::uint64_t added_ = 0, delivered_ = 0;
  std::map<std::uint64_t, std::optional<ZarVideoFrame>> finished_;
  bool closed_ = false;
};

class Running final : public ZarActivity {
 public:
  Running(const std::string& name, unsigned threads, const std::shared_ptr<Pipeline>& pipeline)
      : pipeline_(pipeline),
        threads_(name, threads, pipeline->queue, [pipeline](const Numbered& frame) { pipeline->handle(frame); }) {}
  ~Running() override { pipeline_->close(); }

 private:
  const std::shared_ptr<Pipeline> pipeline_;
  DarodFrameThreads<Numbered> threads_;
};

}  // namespace

DarodFrameConverter::DarodFrameConverter(const std::string& name, unsigned threads, std::size_t waiting,
                                         Convert convert, Deliver deliver) {
  if (threads == 0) {
    add = [convert = std::move(convert), deliver = std::move(deliver)](const ZarVideoFrame& frame) {
      if (const auto converted = convert(frame)) deliver(*converted);
      return true;
    };
    return;
  }
  const auto pipeline = std::make_shared<Pipeline>(threads + waiting, std::move(convert), std::move(deliver));
  add = [pipeline](const ZarVideoFrame& frame) { return pipeline->add(frame); };
  running = std::make_unique<Running>(name, threads, pipeline);
}
