#include "src/darod/virtualsourceframestream.h"

#include <chrono>
#include <new>
#include <vector>

#include "base/timer/timer2.h"
#include "src/darod/run.h"
#include "src/darod/videoframe.h"
#include "zar/deriduzuviz/virtualvideosource.h"

namespace ovra5::core::conference {
namespace {

constexpr int kFramesPerSecond = 3;
constexpr auto kFrameInterval = std::chrono::nanoseconds(std::chrono::seconds(1)) / kFramesPerSecond;

}  // namespace

/// One BGRA picture in a buffer that only grows.
class VirtualSourceImage : public std::enable_shared_from_this<VirtualSourceImage> {
 public:
  /// Must not be called while the picture is lent. Throws std::bad_alloc, and is unchanged then.
  void store(const void* bgra, std::uint32_t width, std::uint32_t height) {
    const auto* const pixels = static_cast<const std::uint8_t*>(bgra);
    const std::size_t size = std::size_t{width} * height * kBgraPixelBytes;
    pixels_.reserve(size);
    pixels_.assign(pixels, pixels + size);
    width_ = width;
    height_ = height;
  }

  /// A frame that refers to these pixels without a copy. They are lent until the stack has released the frame.
  std::shared_ptr<DarodVideoFrame> lend() {
    auto frame = DarodVideoFrameConstructFromKnownFormatWithExternalBuffer(
        DarodMediaFormat::BGRA, pixels_.data(), pixels_.size(), [self = shared_from_this()] { --self->frames_; },
        width_, height_);
    if (frame) ++frames_;
    return frame;
  }
  bool isLent() const { return frames_ > 0; }

 private:
  std::vector<std::uint8_t> pixels_;
  std::uint32_t width_ = 0, height_ = 0;
  std::atomic<int> frames_{0};
};

DarodVirtualVideoSourceFrameStream::DarodVirtualVideoSourceFrameStream(std::shared_ptr<DarodVirtualVideoSource> source,
                                                                       std::shared_ptr<Clock> clock)
    : source_(std::move(source)), clock_(std::move(clock)) {}

DarodVirtualVideoSourceFrameStream::~DarodVirtualVideoSourceFrameStream() {
  if (timer_) timer_->stop();
}

bool DarodVirtualVideoSourceFrameStream::putImage(DarodRun& run, const void* bgra, std::uint32_t size,
                                                  std::uint32_t width, std::uint32_t height) {
  if (!bgra || width == 0 || height == 0 || size / kBgraPixelBytes < std::uint64_t{width} * height) return false;
  const std::lock_guard lock(mutex_);
  try {
    const auto image = image_ && !image_->isLent() ? image_ : std::make_shared<VirtualSourceImage>();
    image->store(bgra, width, height);
    image_ = image;
  } catch (const std::bad_alloc&) {
    return false;
  }
  if (!timer_) startTimer(run);
  return true;
}

void DarodVirtualVideoSourceFrameStream::startTimer(DarodRun& run) {
  timer_ = Timer2::createTimer(std::chrono::duration_cast<std::chrono::milliseconds>(kFrameInterval), true, clock_);
  const auto send = run.callback([self = weak_from_this()](DarodRun&) {
    if (const auto alive = self.lock()) alive->sendImage();
  });
  // Sent on the worker: the stack encodes within the call, and the clock's thread serves every timer of the process.
  timer_->connect([self = weak_from_this(), send] {
    const auto alive = self.lock();
    if (alive && !alive->isDue_.exchange(true)) alive->worker_.schedule(send);
  });
  timer_->start();
}

void DarodVirtualVideoSourceFrameStream::sendImage() {
  isDue_ = false;
  std::shared_ptr<DarodVideoFrame> frame;
  {
    const std::lock_guard lock(mutex_);
    frame = image_->lend();
  }
  if (!frame) return;
  const std::uint32_t width = DarodVideoFrameGetWidth(*frame), height = DarodVideoFrameGetHeight(*frame);
  if (width != lastWidth_ || height != lastHeight_) {
    lastWidth_ = width;
    lastHeight_ = height;
    DarodVirtualVideoSourceSetBoundsConstraints(*source_,
                                                {kFrameInterval, kFrameInterval, width, width, height, height});
  }
  DarodVirtualVideoSourceOnFrame(*source_, frame);
}

}  // namespace ovra5::core::conference
