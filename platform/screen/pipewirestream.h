// Pictures out of PipeWire. Only this module includes it.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "platform/frames/videoframe.h"

struct spa_buffer;
struct spa_video_info_raw;

/// The pictures of one node, for one thread. They come only when something has changed.
class ZarPipeWireStream {
 public:
  /// Whether PipeWire's library is installed. It is loaded when it is first asked for, since other desktops do without.
  static bool isAvailable();

  /// Takes the connection over, and calls `onPicture` from inside `process`. Throws when it can't.
  static std::unique_ptr<ZarPipeWireStream> open(int connection, std::uint32_t node,
                                                 std::function<void(const ZarVideoFrame&)> onPicture);
  virtual ~ZarPipeWireStream() = default;

  /// `descriptor` can be read also when this one can.
  virtual void include(int descriptor) = 0;

  virtual int descriptor() const = 0;
  /// To be called when the descriptor can be read. Throws when there will be no more pictures.
  virtual void process() = 0;
};

/// A copy of what a program has put into the buffer, as it is to be seen; nothing without a whole picture.
std::optional<ZarVideoFrame> ZarPipeWireFrameOf(const spa_buffer& buffer, const spa_video_info_raw& format,
                                                ZarBufferPool& pool);
