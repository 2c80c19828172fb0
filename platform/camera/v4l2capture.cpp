#include <sys/mman.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <span>
#include <system_error>
#include <utility>

#include "platform/camera/v4l2node.h"

using namespace std::chrono_literals;

namespace {

// One being filled, one being read, and two for a reader that is late.
constexpr std::uint32_t kBuffers = 4;
// An encoder that is slower than the camera keeps the thread, and then all buffers are always full. A frame that is
// older than this gives way to a newer one, else each would be sent as late as four take to encode.
constexpr auto kMostAge = 100ms;

v4l2_buffer bufferNumber(std::uint32_t index) {
  v4l2_buffer buffer{};
  buffer.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  buffer.memory = V4L2_MEMORY_MMAP;
  buffer.index = index;
  return buffer;
}

/// When the camera took the picture, if the driver knows; else now.
ZarFrameTimes timesOf(const v4l2_buffer& buffer) {
  ZarFrameTimes times = ZarFrameTimes::now();
  if ((buffer.flags & V4L2_BUF_FLAG_TIMESTAMP_MASK) != V4L2_BUF_FLAG_TIMESTAMP_MONOTONIC) return times;
  const auto age = times.elapsed - (buffer.timestamp.tv_sec * 1s + buffer.timestamp.tv_usec * 1us);
  // For a slow encoder frames wait for seconds. One that seems older has its time from another clock.
  if (age > 0s && age < 5s) times = {times.elapsed - age, *times.timestamp - age};
  return times;
}

/// Closing the node stops the camera and frees its buffers.
class Stream {
 public:
  Stream(const std::filesystem::path& path, const ZarVideoCaptureFormat& wanted) : node_(path) {
    setFormat(wanted);
    setInterval(wanted.frameInterval);
    mapBuffers();
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    node_.require(VIDIOC_STREAMON, &type, "starting the stream");
  }

  const ZarVideoCaptureFormat& format() const { return format_; }

  void run(ZarWaiter& waiter, const ZarVideoCapturer::FrameCallback& onFrame) {
    while (waiter.wait(ZarWaiter::Time::max(), node_.descriptor())) {
      v4l2_buffer buffer = bufferNumber(0);
      const int error = node_.call(VIDIOC_DQBUF, &buffer);
      if (error == EAGAIN) continue;
      if (error) throw std::system_error(error, std::generic_category(), "reading a frame");
      for (v4l2_buffer newer = bufferNumber(0); ZarFrameTimes::now().elapsed - timesOf(buffer).elapsed > kMostAge &&
                                                node_.call(VIDIOC_DQBUF, &newer) == 0;) {
        giveBack(std::exchange(buffer, newer));
      }
      const auto frame = copyOf(buffer);
      giveBack(buffer);
      if (frame && !waiter.isStopped()) onFrame(*frame);
    }
  }

 private:
  struct Mapping {
    std::shared_ptr<const void> start;
    std::size_t length;
  };

  void giveBack(v4l2_buffer buffer) { node_.require(VIDIOC_QBUF, &buffer, "giving a buffer back"); }

  /// The driver answers with the nearest that it can do.
  void setFormat(const ZarVideoCaptureFormat& wanted) {
    v4l2_format format{};
    format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    v4l2_pix_format& picture = format.fmt.pix;
    picture.width = wanted.size.width;
    picture.height = wanted.size.height;
    picture.pixelformat = ZarV4l2FromFourCC(wanted.format);
    picture.field = V4L2_FIELD_ANY;
    node_.require(VIDIOC_S_FMT, &format, "setting the format");
    format_ = {{picture.width, picture.height}, wanted.frameInterval, ZarV4l2ToFourCC(picture.pixelformat)};
    pitch_ = picture.bytesperline;
    if (format_.format == kZarNoFormat)
      throw std::system_error(ENOTSUP, std::generic_category(), "the camera's format");
  }

  /// A camera with one fixed rate may refuse.
  void setInterval(std::chrono::nanoseconds wanted) {
    constexpr std::uint32_t kTicksPerSecond = 10'000'000;  // as USB cameras count
    v4l2_streamparm parameters{};
    parameters.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    v4l2_fract& interval = parameters.parm.capture.timeperframe;
    interval = {static_cast<std::uint32_t>(std::min<std::chrono::nanoseconds>(wanted, 1min) / 100ns), kTicksPerSecond};
    if (node_.call(VIDIOC_S_PARM, &parameters) != 0) return;
    // A fraction that differs only by its rounding is the interval that was asked for.
    const auto actual = ZarV4l2ToInterval(interval);
    if (actual > 0s && abs(actual - wanted) > 1us) format_.frameInterval = actual;
  }

  void mapBuffers() {
    v4l2_requestbuffers request{};
    request.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    request.memory = V4L2_MEMORY_MMAP;
    request.count = kBuffers;
    node_.require(VIDIOC_REQBUFS, &request, "asking for buffers");
    for (std::uint32_t index = 0; index < request.count; ++index) {
      v4l2_buffer buffer = bufferNumber(index);
      node_.require(VIDIOC_QUERYBUF, &buffer, "finding a buffer");
      const std::size_t length = buffer.length;
      // Nothing is written, but this is the only access that every driver must grant.
      void* const start =
          mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED, node_.descriptor(), buffer.m.offset);
      if (start == MAP_FAILED) throw std::system_error(errno, std::generic_category(), "mapping a buffer");
      mappings_.push_back({std::shared_ptr<void>(start, [length](void* start) { munmap(start, length); }), length});
      node_.require(VIDIOC_QBUF, &buffer, "queueing a buffer");
    }
  }

  /// A copy, because frames may be kept for any time: the camera would run out of buffers, and stay taken after its
  /// stop. Nothing for a frame that is damaged or cut short.
  std::optional<ZarVideoFrame> copyOf(const v4l2_buffer& buffer) {
    if (buffer.index >= mappings_.size() || buffer.flags & V4L2_BUF_FLAG_ERROR) return std::nullopt;
    const Mapping& mapping = mappings_[buffer.index];
    const std::size_t size = std::min<std::size_t>(buffer.bytesused, mapping.length);
    const auto bytes = pool_.take(size);
    std::memcpy(bytes.get(), mapping.start.get(), size);
    auto frame = ZarVideoFrameWrap(format_.format, format_.size, {bytes.get(), size}, bytes, pitch_);
    if (!frame) return std::nullopt;
    frame->times = timesOf(buffer);
    frame->times.elapsed = elapsed_ = std::max(elapsed_, frame->times.elapsed);
    return frame;
  }

  const ZarV4l2Node node_;
  std::vector<Mapping> mappings_;
  ZarVideoCaptureFormat format_;
  std::uint32_t pitch_ = 0;
  std::chrono::nanoseconds elapsed_{};
  ZarBufferPool pool_;
};

}  // namespace

ZarVideoCapture ZarV4l2Capture(const std::filesystem::path& path, const ZarVideoCaptureFormat& wanted,
                               ZarVideoCapturer::FrameCallback onFrame, ZarFailureCallback onFailure) {
  auto stream = std::make_shared<Stream>(path, wanted);
  const ZarVideoCaptureFormat actual = stream->format();
  auto body = [stream = std::move(stream), onFrame = std::move(onFrame)](ZarWaiter& waiter) {
    stream->run(waiter, onFrame);
  };
  return {{ZarStartThread("VideoCapturer", std::move(body), std::move(onFailure))}, actual};
}
