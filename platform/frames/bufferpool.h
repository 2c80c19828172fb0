// Memory for pictures that is used again, since a fresh megabyte costs more than converting it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

/// For one stream of frames. Any thread may take and drop buffers, also after the pool has gone. Copies share the pool.
class ZarBufferPool {
 public:
  ZarBufferPool();

  /// At least `size` bytes with any content. They come back when the last reference is dropped.
  std::shared_ptr<std::uint8_t> take(std::size_t size);

 private:
  struct Shelf;
  std::shared_ptr<Shelf> shelf_;
};
