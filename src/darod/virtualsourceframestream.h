// Sends the application's latest picture to the stack at a steady rate.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include <boost/shared_ptr.hpp>

struct DarodVirtualVideoSource;

namespace ovra5 {
class Timer2;
}

namespace ovra5::core::conference {

class DarodRun;

class DarodVirtualVideoSourceFrameStream : public std::enable_shared_from_this<DarodVirtualVideoSourceFrameStream> {
 public:
  explicit DarodVirtualVideoSourceFrameStream(std::shared_ptr<DarodVirtualVideoSource> source);
  ~DarodVirtualVideoSourceFrameStream();

  /// The first picture starts the sending. False when `size` bytes are too few for it.
  bool putImage(DarodRun& run, const void* bgra, std::uint32_t size, std::uint32_t width, std::uint32_t height);

 private:
  struct Image {
    std::vector<std::uint8_t> pixels;
    std::uint32_t width = 0, height = 0;
  };
  void send();

  const std::shared_ptr<DarodVirtualVideoSource> m_source;
  std::uint32_t m_sentWidth = 0, m_sentHeight = 0;  // of the timer's thread
  std::mutex m_mutex;
  std::shared_ptr<Image> m_image, m_imageBeingSent;
  boost::shared_ptr<Timer2> m_timer;
};

}  // namespace ovra5::core::conference
