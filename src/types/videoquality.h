// Video constraints that several threads read and replace: each value carries its own lock and is copied whole.
#pragma once

#include <cstdint>
#include <mutex>

namespace ovra5::core::conference::types {

/// Width and height in pixels.
class VideoResolution {
 public:
  VideoResolution() = default;
  VideoResolution(std::uint32_t width, std::uint32_t height) : size_{width, height} {}
  VideoResolution(const VideoResolution& other) : size_(other.size()) {}
  VideoResolution& operator=(const VideoResolution& other);
  bool operator==(const VideoResolution& other) const;

  void get(std::uint32_t& width, std::uint32_t& height) const;
  std::uint32_t getWidth() const { return size().width; }
  std::uint32_t getHeight() const { return size().height; }
  void set(std::uint32_t width, std::uint32_t height);

 private:
  struct Size {
    std::uint32_t width = 0, height = 0;
    bool operator==(const Size&) const = default;
  };
  Size size() const;

  mutable std::mutex mutex_;
  Size size_;
};

/// A resolution and a frame rate, frames per second.
class VideoQuality {
 public:
  VideoQuality() = default;
  VideoQuality(std::uint32_t width, std::uint32_t height, std::uint32_t frameRate)
      : resolution_(width, height), frameRate_(frameRate) {}
  VideoQuality(const VideoQuality& other);
  VideoQuality& operator=(const VideoQuality& other);
  bool operator==(const VideoQuality& other) const;

  void get(std::uint32_t& width, std::uint32_t& height, std::uint32_t& frameRate) const;
  std::uint32_t getFrameRate() const;
  const VideoResolution& getResolution() const { return resolution_; }

 private:
  mutable std::mutex mutex_;  // taken before the resolution's
  VideoResolution resolution_;
  std::uint32_t frameRate_ = 1;
};

/// What the application's video preference code stands for.
VideoQuality videoQualityOfPreference(std::uint32_t code);

}  // namespace ovra5::core::conference::types
