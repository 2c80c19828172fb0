// Where recorded sound waits for the recogniser.
#pragma once

#include <cstddef>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace ovra5::translation {

/// Blocks in the order in which they came. From any thread; pushing neither waits nor allocates.
class RingBuffer {
 public:
  RingBuffer(std::size_t slotSize, std::size_t slotCount);

  /// A full buffer drops the new block, and one that is too long is cut.
  void push(std::string_view block);
  std::optional<std::string> pop();
  bool isEmpty() const;

 private:
  const std::size_t slotSize_;
  mutable std::mutex mutex_;
  std::vector<std::string> slots_;
  std::size_t written_ = 0, read_ = 0;
};

}  // namespace ovra5::translation
