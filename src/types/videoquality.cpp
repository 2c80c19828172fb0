#include "src/types/videoquality.h"

// Two values are never locked at once: the other one is read first. So threads may compare or assign the same pair in
// opposite directions.
namespace ovra5::core::conference::types {

VideoResolution::Size VideoResolution::size() const {
  std::lock_guard lock(mutex_);
  return size_;
}

VideoResolution& VideoResolution::operator=(const VideoResolution& other) {
  const Size size = other.size();
  set(size.width, size.height);
  return *this;
}

bool VideoResolution::operator==(const VideoResolution& other) const {
  return this == &other || size() == other.size();
}

void VideoResolution::get(std::uint32_t& width, std::uint32_t& height) const {
  const Size now = size();
  width = now.width;
  height = now.height;
}

void VideoResolution::set(std::uint32_t width, std::uint32_t height) {
  std::lock_guard lock(mutex_);
  size_ = {width, height};
}

VideoQuality::VideoQuality(const VideoQuality& other) { *this = other; }

VideoQuality& VideoQuality::operator=(const VideoQuality& other) {
  std::uint32_t width, height, frameRate;
  other.get(width, height, frameRate);
  std::lock_guard lock(mutex_);
  resolution_.set(width, height);
  frameRate_ = frameRate;
  return *this;
}

bool VideoQuality::operator==(const VideoQuality& other) const {
  if (this == &other) return true;
  std::uint32_t width, height, frameRate;
  other.get(width, height, frameRate);
  std::lock_guard lock(mutex_);
  return frameRate_ == frameRate && resolution_ == VideoResolution(width, height);
}

void VideoQuality::get(std::uint32_t& width, std::uint32_t& height, std::uint32_t& frameRate) const {
  std::lock_guard lock(mutex_);
  resolution_.get(width, height);
  frameRate = frameRate_;
}

std::uint32_t VideoQuality::getFrameRate() const {
  std::lock_guard lock(mutex_);
  return frameRate_;
}

VideoQuality videoQualityOfPreference(std::uint32_t code) {
  switch (code) {
    case 0:
      return {800, 600, 15};
    case 1:
    case 12:
      return {1280, 720, 30};
    case 2:
    case 11:
      return {1280, 720, 15};
    case 3:
      return {352, 288, 30};
    case 10:
      return {800, 450, 30};
    case 20:
      return {1920, 1080, 30};
    default:
      return {640, 360, 30};
  }
}

}  // namespace ovra5::core::conference::types
