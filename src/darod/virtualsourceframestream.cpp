#include "src/darod/virtualsourceframestream.h"

#include <chrono>

#include "base/timer/timer2.h"
#include "src/darod/run.h"
#include "zar/deriduzuviz/virtualvideosource.h"

namespace ovra5::core::conference {
namespace {

constexpr int kFramesPerSecond = 3;

}  // namespace

DarodVirtualVideoSourceFrameStream::DarodVirtualVideoSourceFrameStream(std::shared_ptr<DarodVirtualVideoSource> source)
    : m_source(std::move(source)) {}

DarodVirtualVideoSourceFrameStream::~DarodVirtualVideoSourceFrameStream() {
  if (m_timer) m_timer->stop();
}

bool DarodVirtualVideoSourceFrameStream::putImage(DarodRun& run, const void* bgra, std::uint32_t size,
                                                  std::uint32_t width, std::uint32_t height) {
  if (!bgra || width == 0 || height == 0 || size / 4 < std::uint64_t{width} * height) return false;
  const std::lock_guard lock(m_mutex);
  // The picture before this one may be on its way to the stack; its memory serves again after that.
  if (!m_image || m_image == m_imageBeingSent) m_image = std::make_shared<Image>();
  const auto* const pixels = static_cast<const std::uint8_t*>(bgra);
  m_image->pixels.assign(pixels, pixels + std::size_t{width} * height * 4);
  m_image->width = width;
  m_image->height = height;
  if (!m_timer) {
    m_timer = Timer2::createTimer(std::chrono::milliseconds(1000 / kFramesPerSecond), true);
    m_timer->connect(run.callback([self = weak_from_this()](DarodRun&) {
      if (const auto alive = self.lock()) alive->send();
    }));
    m_timer->start();
  }
  return true;
}

void DarodVirtualVideoSourceFrameStream::send() {
  std::shared_ptr<Image> image;
  {
    const std::lock_guard lock(m_mutex);
    image = m_imageBeingSent = m_image;
  }
  if (image->width != m_sentWidth || image->height != m_sentHeight) {
    m_sentWidth = image->width;
    m_sentHeight = image->height;
    constexpr std::chrono::nanoseconds interval = std::chrono::nanoseconds(std::chrono::seconds(1)) / kFramesPerSecond;
    DarodVirtualVideoSourceSetBoundsConstraints(
        *m_source, {interval, interval, image->width, image->width, image->height, image->height});
  }
  if (const auto frame = DarodVideoFrameConstructFromKnownFormatWithExternalBuffer(
          DarodMediaFormat::BGRA, image->pixels.data(), image->pixels.size(), [image] {}, image->width, image->height))
    DarodVirtualVideoSourceOnFrame(*m_source, frame);
  const std::lock_guard lock(m_mutex);
  m_imageBeingSent = nullptr;
}

}  // namespace ovra5::core::conference
