// Pictures on their way from the conferencing stack to the views. Nothing here owns pixels: the pointers are valid only
// during the emission that carries the frame.
#pragma once

#include <cstdint>

#include <boost/shared_ptr.hpp>

namespace ovra5::core::conference {

class Participant;

enum class VideoFrameFormat : std::int32_t { I420, BGRA };
inline constexpr std::uint32_t kBgraPixelBytes = 4;

/// I420 uses three planes; BGRA only the first.
struct TemporaryLocalVideoFrame {
  VideoFrameFormat format = VideoFrameFormat::I420;
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  const std::uint8_t* plane0 = nullptr;
  std::uint32_t pitch0 = 0;
  const std::uint8_t* plane1 = nullptr;
  std::uint32_t pitch1 = 0;
  const std::uint8_t* plane2 = nullptr;
  std::uint32_t pitch2 = 0;
};

struct TemporaryRemoteVideoFrame : TemporaryLocalVideoFrame {
  boost::shared_ptr<Participant> participant;
};

}  // namespace ovra5::core::conference
