#include "platform/frames/bufferpool.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace {

// Enough for the frames that are between a camera and its encoder at one time.
constexpr std::size_t kMostSpares = 8;

struct Block {
  std::unique_ptr<std::uint8_t[]> bytes;
  std::size_t size = 0;
};

}  // namespace

struct ZarBufferPool::Shelf {
  Block take(std::size_t size) {
    {
      const std::lock_guard guard(lock);
      const auto fits = [size](const Block& block) { return block.size >= size && block.size / 2 <= size; };
      if (const auto found = std::find_if(spares.rbegin(), spares.rend(), fits); found != spares.rend()) {
        Block block = std::move(*found);
        spares.erase(std::next(found).base());
        return block;
      }
    }
    return {std::make_unique_for_overwrite<std::uint8_t[]>(size), size};
  }

  /// The oldest spare makes room, so sizes that are no longer asked for leave by themselves.
  void put(Block block) {
    Block oldest;
    const std::lock_guard guard(lock);
    if (spares.size() == kMostSpares) {
      oldest = std::move(spares.front());
      spares.erase(spares.begin());
    }
    spares.push_back(std::move(block));
  }

  std::mutex lock;
  std::vector<Block> spares;
};

ZarBufferPool::ZarBufferPool() : shelf_(std::make_shared<Shelf>()) { shelf_->spares.reserve(kMostSpares); }

std::shared_ptr<std::uint8_t> ZarBufferPool::take(std::size_t size) {
  Block block = shelf_->take(size);
  return {block.bytes.release(), [home = std::weak_ptr(shelf_), size = block.size](std::uint8_t* bytes) {
            Block returned{std::unique_ptr<std::uint8_t[]>(bytes), size};
            if (const auto shelf = home.lock()) shelf->put(std::move(returned));
          }};
}
