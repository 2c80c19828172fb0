#include "src/translation/ringbuffer.h"

namespace ovra5::translation {

RingBuffer::RingBuffer(std::size_t slotSize, std::size_t slotCount)
    : slotSize_(slotSize), slots_(slotCount, std::string(slotSize, '\0')) {}

void RingBuffer::push(std::string_view block) {
  const std::lock_guard lock(mutex_);
  if (written_ - read_ < slots_.size()) slots_[written_++ % slots_.size()].assign(block.substr(0, slotSize_));
}

std::optional<std::string> RingBuffer::pop() {
  const std::lock_guard lock(mutex_);
  if (read_ == written_) return std::nullopt;
  return slots_[read_++ % slots_.size()];
}

bool RingBuffer::isEmpty() const {
  const std::lock_guard lock(mutex_);
  return read_ == written_;
}

}  // namespace ovra5::translation
