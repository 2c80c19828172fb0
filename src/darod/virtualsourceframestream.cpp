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
  /// Not while it is lent. Throws std::bad_alloc, and is unchanged then.
  void store(const void* bgra, std::uint32_t width, std::uint32_t height) {
    const auto* const pixels = static_cast<const std::uint8_t*>(bgra);
    const std::size_t size = std::size_t{width} * height * kBgraPixelBytes;
    m_pixels.reserve(size);
    m_pixels.assign(pixels, pixels + size);
    m_width = width;
    m_height = height;
  }

  /// A frame over these very pixels. They are lent until the stack has let go of it.
  std::shared_ptr<DarodVideoFrame> lend() {
    auto frame = DarodVideoFrameConstructFromKnownFormatWithExternalBuffer(
        DarodMediaFormat::BGRA, m_pixels.data(), m_pixels.size(), [self = shared_from_this()] { --self->m_frames; },
        m_width, m_height);
    if (frame) ++m_frames;
    return frame;
  }
  bool isLent() const { return m_frames > 0; }

 private:
  std::vector<std::uint8_t> m_pixels;
  std::uint32_t m_width = 0, m_height = 0;
  std::atomic<int> m_frames{0};
};

DarodVirtualVideoSourceFrameStream::DarodVirtualVideoSourceFrameStream(std::shared_ptr<DarodVirtualVideoSource> source,
                                                                       std::shared_ptr<Clock> clock)
    : m_source(std::move(source)), m_clock(std::move(clock)) {}

DarodVirtualVideoSourceFrameStream::~DarodVirtualVideoSourceFrameStream() {
  if (m_timer) m_timer->stop();
}

bool DarodVirtualVideoSourceFrameStream::putImage(DarodRun& run, const void* bgra, std::uint32_t size,
                                                  std::uint32_t width, std::uint32_t height) {
  if (!bgra || width == 0 || height == 0 || size / kBgraPixelBytes < std::uint64_t{width} * height) return false;
  const std::lock_guard lock(m_mutex);
  try {
    const auto image = m_image && !m_image->isLent() ? m_image : std::make_shared<VirtualSourceImage>();
    image->store(bgra, width, height);
    m_image = image;
  } catch (const std::bad_alloc&) {
    return false;
  }
  if (!m_timer) startTimer(run);
  return true;
}

void DarodVirtualVideoSourceFrameStream::startTimer(DarodRun& run) {
  m_timer = Timer2::createTimer(std::chrono::duration_cast<std::chrono::milliseconds>(kFrameInterval), true, m_clock);
  const auto send = run.callback([self = weak_from_this()](DarodRun&) {
    if (const auto alive = self.lock()) alive->sendImage();
  });
  // The clock serves every timer of the process, and the stack encodes what it is sent, so the sending is the worker's.
  m_timer->connect([self = weak_from_this(), send] {
    const auto alive = self.lock();
    if (alive && !alive->m_isDue.exchange(true)) alive->m_worker.schedule(send);
  });
  m_timer->start();
}

void DarodVirtualVideoSourceFrameStream::sendImage() {
  m_isDue = false;
  std::shared_ptr<DarodVideoFrame> frame;
  {
    const std::lock_guard lock(m_mutex);
    frame = m_image->lend();
  }
  if (!frame) return;
  const std::uint32_t width = DarodVideoFrameGetWidth(*frame), height = DarodVideoFrameGetHeight(*frame);
  if (width != m_lastWidth || height != m_lastHeight) {
    m_lastWidth = width;
    m_lastHeight = height;
    DarodVirtualVideoSourceSetBoundsConstraints(*m_source,
                                                {kFrameInterval, kFrameInterval, width, width, height, height});
  }
  DarodVirtualVideoSourceOnFrame(*m_source, frame);
}

}  // namespace ovra5::core::conference
