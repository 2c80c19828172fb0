// Sends the application's latest picture to the stack at a steady rate.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include <boost/shared_ptr.hpp>

#include "base/rxcpp/rx.hpp"

struct DarodVirtualVideoSource;

namespace ovra5 {
class Clock;
class Timer2;
}  // namespace ovra5

namespace ovra5::core::conference {

class DarodRun;
class VirtualSourceImage;

/// The feed of one share. The sending ends with this object.
class DarodVirtualVideoSourceFrameStream : public std::enable_shared_from_this<DarodVirtualVideoSourceFrameStream> {
 public:
  DarodVirtualVideoSourceFrameStream(std::shared_ptr<DarodVirtualVideoSource> source, std::shared_ptr<Clock> clock);
  ~DarodVirtualVideoSourceFrameStream();

  /// Copies the picture; the first one starts the sending. False when `size` bytes are too few for it or memory is
  /// short: the picture before it goes on being sent then.
  bool putImage(DarodRun& run, const void* bgra, std::uint32_t size, std::uint32_t width, std::uint32_t height);

 private:
  void startTimer(DarodRun& run);
  void sendImage();

  const std::shared_ptr<DarodVirtualVideoSource> source_;
  const std::shared_ptr<Clock> clock_;
  const rxcpp::schedulers::worker worker_ = rxcpp::observe_on_event_loop().create_worker();
  std::atomic<bool> isDue_ = false;               // a sending waits on the worker
  std::uint32_t lastWidth_ = 0, lastHeight_ = 0;  // as last told to the stack; used on the worker only
  std::mutex mutex_;
  std::shared_ptr<VirtualSourceImage> image_;
  boost::shared_ptr<Timer2> timer_;
};

}  // namespace ovra5::core::conference
