#include "platform/screen/xgrabber.h"

#include <sys/mman.h>
#include <sys/socket.h>
#include <unistd.h>
#include <xcb/shm.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace {

constexpr std::size_t kBytesPerPixel = 4;

/// Memory is shared by handing over a descriptor. Trying that over a network ends the connection.
bool canHandOverMemory(const ZarXConnection& connection) {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  getsockname(xcb_get_file_descriptor(connection.get()), reinterpret_cast<sockaddr*>(&address), &size);
  if (address.ss_family != AF_UNIX || !connection.has(xcb_shm_id)) return false;
  const auto version = connection.ask(xcb_shm_query_version, xcb_shm_query_version_reply);
  return version && std::pair<int, int>(version->major_version, version->minor_version) >= std::pair(1, 2);
}

void copyPixels(const ZarVideoCanvas& canvas, const void* pixels, std::size_t size, std::uint8_t depth) {
  if ((depth != 24 && depth != 32) || size != std::size_t{canvas.frame.height} * canvas.pitch(0))
    throw std::runtime_error("the display's pixels are not of 32 bits");
  std::memcpy(canvas.data(0), pixels, size);
}

}  // namespace

std::shared_ptr<ZarXGrabber> ZarXGrabber::open() {
  auto connection = ZarXConnection::open();
  return connection ? std::make_shared<ZarXGrabber>(std::move(connection)) : nullptr;
}

ZarXGrabber::ZarXGrabber(std::shared_ptr<ZarXConnection> connection)
    : connection_(std::move(connection)),
      canShare_(canHandOverMemory(*connection_)),
      showsCursor_(connection_->has(xcb_xfixes_id) &&
                   connection_->ask(xcb_xfixes_query_version, xcb_xfixes_query_version_reply, 4, 0)) {}

std::optional<ZarVideoFrame> ZarXGrabber::grab(xcb_drawable_t drawable, const ZarDesktopRect& part,
                                               std::optional<ZarDesktopRect> onDesktop) {
  auto canvas = ZarVideoFrameAllocate(kZarBGRA, {part.width, part.height}, pool_);
  if (!canvas) return std::nullopt;
  canvas->frame.times = ZarFrameTimes::now();
  if (!read(drawable, part, *canvas)) {
    if (!connection_->isAlive()) throw std::runtime_error("the display server has gone");
    return std::nullopt;
  }
  if (onDesktop && showsCursor_) drawCursor(*canvas, *onDesktop);
  return std::move(canvas->frame);
}

bool ZarXGrabber::share(std::size_t size) {
  if (size <= sharedSize_) return true;
  xcb_connection_t* const server = connection_->get();
  if (sharedSize_ > 0) xcb_shm_detach(server, segment_);
  sharedSize_ = 0;
  const int memory = memfd_create("screen", MFD_CLOEXEC);
  if (memory < 0) return false;
  void* const start = ftruncate(memory, static_cast<off_t>(size)) == 0
                          ? mmap(nullptr, size, PROT_READ, MAP_SHARED, memory, 0)
                          : MAP_FAILED;
  if (start == MAP_FAILED) {
    close(memory);
    return false;
  }
  shared_ = std::shared_ptr<void>(start, [size](void* start) { munmap(start, size); });
  segment_ = xcb_generate_id(server);
  if (!connection_->succeeds(xcb_shm_attach_fd_checked(server, segment_, memory, false))) return false;  // closes it
  sharedSize_ = size;
  return true;
}

bool ZarXGrabber::read(xcb_drawable_t drawable, const ZarDesktopRect& part, const ZarVideoCanvas& canvas) {
  constexpr std::uint32_t kAllPlanes = ~0u;
  canShare_ = canShare_ && share(std::size_t{part.width} * part.height * kBytesPerPixel);
  if (canShare_) {
    const auto image = connection_->ask(xcb_shm_get_image, xcb_shm_get_image_reply, drawable, part.x, part.y,
                                        part.width, part.height, kAllPlanes, XCB_IMAGE_FORMAT_Z_PIXMAP, segment_, 0);
    if (image) copyPixels(canvas, shared_.get(), image->size, image->depth);
    return image != nullptr;
  }
  const auto image = connection_->ask(xcb_get_image, xcb_get_image_reply, XCB_IMAGE_FORMAT_Z_PIXMAP, drawable, part.x,
                                      part.y, part.width, part.height, kAllPlanes);
  if (image) copyPixels(canvas, xcb_get_image_data(image.get()), xcb_get_image_data_length(image.get()), image->depth);
  return image != nullptr;
}

void ZarXGrabber::drawCursor(const ZarVideoCanvas& canvas, const ZarDesktopRect& onDesktop) {
  const auto cursor = connection_->ask(xcb_xfixes_get_cursor_image, xcb_xfixes_get_cursor_image_reply);
  if (!cursor || cursor->length < std::uint32_t{cursor->width} * cursor->height) return;
  const std::uint32_t* const pixels = xcb_xfixes_get_cursor_image_cursor_image(cursor.get());
  const int left = cursor->x - cursor->xhot - onDesktop.x, top = cursor->y - cursor->yhot - onDesktop.y;
  const int right = std::min<int>(left + cursor->width, canvas.frame.width);
  const int bottom = std::min<int>(top + cursor->height, canvas.frame.height);
  for (int y = std::max(top, 0); y < bottom; ++y) {
    for (int x = std::max(left, 0); x < right; ++x) {
      const std::uint32_t over = pixels[(y - top) * cursor->width + x - left];  // ARGB, multiplied by its alpha
      std::uint8_t* const under = canvas.data(0) + std::ptrdiff_t{y} * canvas.pitch(0) + x * kBytesPerPixel;
      for (int colour = 0; colour < 3; ++colour)
        under[colour] = std::min((over >> 8 * colour & 0xFF) + under[colour] * (255 - (over >> 24)) / 255, 255u);
    }
  }
}
