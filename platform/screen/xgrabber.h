// Reads pictures from the X server. Only this module includes it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>

#include "platform/screen/xconnection.h"

/// For one capture, with a connection of its own, on one thread at a time.
class ZarXGrabber {
 public:
  /// Null when there is no server.
  static std::shared_ptr<ZarXGrabber> open();
  explicit ZarXGrabber(std::shared_ptr<ZarXConnection> connection);

  ZarXConnection& connection() { return *connection_; }

  /// `part` of a window or pixmap, as BGRA. The cursor is drawn in if `onDesktop` says where that part is. Nothing when
  /// the server refuses; throws when it has gone, or its pixels are not of 32 bits.
  std::optional<ZarVideoFrame> grab(xcb_drawable_t drawable, const ZarDesktopRect& part,
                                    std::optional<ZarDesktopRect> onDesktop);

 private:
  bool share(std::size_t size);
  bool read(xcb_drawable_t drawable, const ZarDesktopRect& part, const ZarVideoCanvas& canvas);
  void drawCursor(const ZarVideoCanvas& canvas, const ZarDesktopRect& onDesktop);

  const std::shared_ptr<ZarXConnection> connection_;
  bool canShare_, showsCursor_;
  std::uint32_t segment_ = 0;
  std::shared_ptr<const void> shared_;
  std::size_t sharedSize_ = 0;
  ZarBufferPool pool_;
};
