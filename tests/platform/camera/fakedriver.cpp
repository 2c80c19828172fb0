#include "tests/platform/camera/fakedriver.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <span>

extern "C" {
int __real_ioctl(int, unsigned long, void*);
void* __real_mmap(void*, std::size_t, int, int, int, off_t);
int __real_close(int);
}

namespace test {
namespace {

using Mode = FakeCameraModel::Mode;

constexpr std::uint32_t kBufferSize = 1 << 20, kMostBuffers = 3;

std::mutex lock;
std::vector<FakeCamera*> cameras;

FakeCamera* cameraAt(int descriptor) {
  const auto found = std::ranges::find_if(cameras, [&](auto* camera) { return camera->isAt(descriptor); });
  return found == cameras.end() ? nullptr : *found;
}

int misuse(const char* what) {
  ADD_FAILURE() << what;
  return EINVAL;
}

template <class Type>
Type& as(void* argument) {
  return *static_cast<Type*>(argument);
}

}  // namespace

FakeCamera::FakeCamera(std::filesystem::path node, FakeCameraModel model)
    : node_(std::move(node)), model_(std::move(model)), memory_(memfd_create("camera", MFD_CLOEXEC)) {
  EXPECT_EQ(ftruncate(memory_, kBufferSize * kMostBuffers), 0);
  for (const auto& [id, control] : model_.controls) values_[id] = reached_[id] = control.default_value;
  const std::lock_guard guard(lock);
  mkfifo(node_.c_str(), 0600);
  fifo_ = open(node_.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
  cameras.push_back(this);
}

FakeCamera::~FakeCamera() {
  unplug();
  const std::lock_guard guard(lock);
  std::erase(cameras, this);
  __real_close(fifo_);
  __real_close(memory_);
}

void FakeCamera::unplug() {
  const std::lock_guard guard(lock);
  if (std::exchange(isUnplugged_, true)) return;
  unlink(node_.c_str());
  EXPECT_EQ(write(fifo_, "!", 1), 1);
}

void FakeCamera::capture(std::vector<std::uint8_t> bytes, std::uint32_t flags) {
  const std::lock_guard guard(lock);
  frames_.emplace_back(std::move(bytes), flags);
  EXPECT_EQ(write(fifo_, "f", 1), 1);
}

void FakeCamera::setTakenByOthers(bool taken) {
  const std::lock_guard guard(lock);
  isTaken_ = taken;
}

void FakeCamera::setAbilities(std::uint32_t can, std::vector<Mode> modes) {
  const std::lock_guard guard(lock);
  model_.can = can;
  model_.modes = std::move(modes);
}

bool FakeCamera::isStreaming() const {
  const std::lock_guard guard(lock);
  return isStreaming_;
}

Mode FakeCamera::mode() const {
  const std::lock_guard guard(lock);
  return mode_.value();
}

std::int32_t FakeCamera::control(std::uint32_t id) const {
  const std::lock_guard guard(lock);
  return values_.at(id);
}

bool FakeCamera::isAt(int descriptor) const {
  struct stat ours, theirs;
  return fstat(fifo_, &ours) == 0 && fstat(descriptor, &theirs) == 0 && ours.st_ino == theirs.st_ino &&
         ours.st_dev == theirs.st_dev;
}

void FakeCamera::closed(int descriptor) {
  if (descriptor != owner_) return;
  owner_ = -1;
  isStreaming_ = false;
  buffers_ = 0;
  queued_.clear();
}

const Mode* FakeCamera::find(std::uint32_t format, std::uint32_t width, std::uint32_t height) const {
  for (const Mode& mode : model_.modes)
    if (mode.format == format && mode.width == width && mode.height == height) return &mode;
  return nullptr;
}

int FakeCamera::call(int descriptor, unsigned long request, void* argument) {
  if (isUnplugged_) return ENODEV;
  if (++calls_ % 3 == 0) return EINTR;
  if (request == VIDIOC_S_EXT_CTRLS) return set(as<v4l2_ext_controls>(argument));
  if (request == VIDIOC_G_CTRL) {
    auto& control = as<v4l2_control>(argument);
    if (!model_.controls.contains(control.id)) return misuse("an unknown control");
    control.value = reached_[control.id] = values_[control.id];
    return 0;
  }
  const int described = describe(request, argument);
  return described != ENOTTY ? described : stream(descriptor, request, argument);
}

/// As over USB, pan and tilt are sent as one: the axis that a request leaves out stays where it is now.
int FakeCamera::set(const v4l2_ext_controls& request) {
  const std::span controls(request.controls, request.count);
  const std::pair<std::uint32_t, std::uint32_t> pairs[] = {{V4L2_CID_PAN_ABSOLUTE, V4L2_CID_TILT_ABSOLUTE},
                                                           {V4L2_CID_PAN_SPEED, V4L2_CID_TILT_SPEED}};
  for (const auto& [pan, tilt] : pairs) {
    for (const v4l2_ext_control& control : controls) {
      if (control.id != pan && control.id != tilt) continue;
      values_[pan] = reached_[pan];
      values_[tilt] = reached_[tilt];
    }
  }
  for (const v4l2_ext_control& control : controls) {
    const std::uint32_t id = control.id;
    if (!model_.controls.contains(id) || V4L2_CTRL_ID2WHICH(id) != request.which) return misuse("an unknown control");
    const v4l2_queryctrl& range = model_.controls.at(id);
    if (control.value < range.minimum || control.value > range.maximum) return misuse("a value out of range");
    values_[id] = control.value;
  }
  return 0;
}

int FakeCamera::describe(unsigned long request, void* argument) const {
  switch (request) {
    case VIDIOC_QUERYCAP: {
      auto& device = as<v4l2_capability>(argument);
      // A name that fills its field has no end mark.
      std::memcpy(device.card, model_.card.c_str(), std::min(model_.card.size() + 1, sizeof device.card));
      std::memcpy(device.bus_info, model_.bus.c_str(), model_.bus.size() + 1);
      device.capabilities = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING | V4L2_CAP_DEVICE_CAPS;
      device.device_caps = model_.can;
      return 0;
    }
    case VIDIOC_ENUM_FMT: {
      auto& entry = as<v4l2_fmtdesc>(argument);
      std::vector<std::uint32_t> formats;
      for (const Mode& mode : model_.modes)
        if (!std::ranges::count(formats, mode.format)) formats.push_back(mode.format);
      if (entry.type != V4L2_BUF_TYPE_VIDEO_CAPTURE || entry.index >= formats.size()) return EINVAL;
      entry.pixelformat = formats[entry.index];
      return 0;
    }
    case VIDIOC_ENUM_FRAMESIZES: {
      auto& entry = as<v4l2_frmsizeenum>(argument);
      if (model_.anySize) {
        entry.type = V4L2_FRMSIZE_TYPE_STEPWISE;
        entry.stepwise = *model_.anySize;
        return entry.index == 0 ? 0 : EINVAL;
      }
      std::uint32_t index = 0;
      for (const Mode& mode : model_.modes) {
        if (mode.format != entry.pixel_format || index++ != entry.index) continue;
        entry.type = V4L2_FRMSIZE_TYPE_DISCRETE;
        entry.discrete = {mode.width, mode.height};
        return 0;
      }
      return EINVAL;
    }
    case VIDIOC_ENUM_FRAMEINTERVALS: {
      auto& entry = as<v4l2_frmivalenum>(argument);
      const Mode* const mode = find(entry.pixel_format, entry.width, entry.height);
      if (!mode || entry.index >= mode->rates.size()) return EINVAL;
      entry.type = V4L2_FRMIVAL_TYPE_DISCRETE;
      entry.discrete = {1, mode->rates[entry.index]};
      return 0;
    }
    case VIDIOC_QUERYCTRL: {
      auto& control = as<v4l2_queryctrl>(argument);
      if (!model_.controls.contains(control.id)) return EINVAL;
      control = model_.controls.at(control.id);
      return 0;
    }
  }
  return ENOTTY;
}

int FakeCamera::stream(int descriptor, unsigned long request, void* argument) {
  if (isTaken_ || (owner_ >= 0 && owner_ != descriptor)) return EBUSY;
  if (as<std::uint32_t>(argument) != V4L2_BUF_TYPE_VIDEO_CAPTURE &&
      (request == VIDIOC_S_FMT || request == VIDIOC_S_PARM || request == VIDIOC_STREAMON))
    return misuse("another type of stream");
  switch (request) {
    case VIDIOC_S_FMT: {
      if (buffers_ > 0) return misuse("a format after the buffers");
      auto& picture = as<v4l2_format>(argument).fmt.pix;
      const Mode* const mode = find(picture.pixelformat, picture.width, picture.height);
      if (!mode) return misuse("a format that was not offered");
      mode_ = model_.insistsOn.value_or(*mode);
      picture.pixelformat = mode_->format;
      picture.width = mode_->width;
      picture.height = mode_->height;
      picture.bytesperline = mode_->format == V4L2_PIX_FMT_MJPEG ? 0 : 2 * mode_->width + kPadding;
      return 0;
    }
    case VIDIOC_S_PARM: {
      if (!mode_ || isStreaming_) return misuse("a rate before the format, or while streaming");
      auto& interval = as<v4l2_streamparm>(argument).parm.capture.timeperframe;
      const double wanted = 1. * interval.denominator / interval.numerator;
      mode_->rates = {std::ranges::min(mode_->rates, {}, [&](double rate) { return std::abs(rate - wanted); })};
      interval = {1, mode_->rates[0]};
      return 0;
    }
    case VIDIOC_REQBUFS: {
      auto& wanted = as<v4l2_requestbuffers>(argument);
      if (wanted.type != V4L2_BUF_TYPE_VIDEO_CAPTURE || wanted.memory != V4L2_MEMORY_MMAP || isStreaming_)
        return misuse("buffers of another kind, or while streaming");
      buffers_ = wanted.count = std::min(wanted.count, kMostBuffers);
      owner_ = buffers_ > 0 ? descriptor : -1;
      return 0;
    }
    case VIDIOC_STREAMON:
      if (queued_.empty()) return misuse("a stream without buffers");
      isStreaming_ = true;
      return 0;
  }

  auto& buffer = as<v4l2_buffer>(argument);
  if (buffer.type != V4L2_BUF_TYPE_VIDEO_CAPTURE || buffer.memory != V4L2_MEMORY_MMAP || buffer.index >= buffers_)
    return misuse("an unknown buffer");
  switch (request) {
    case VIDIOC_QUERYBUF:
      buffer.length = kBufferSize;
      buffer.m.offset = buffer.index * kBufferSize;
      return 0;
    case VIDIOC_QBUF: {
      if (std::ranges::count(queued_, buffer.index)) return misuse("a buffer queued twice");
      queued_.push_back(buffer.index);
      const std::vector<char> next(kBufferSize);  // what it held is overwritten at once
      return pwrite(memory_, next.data(), next.size(), buffer.index * kBufferSize) < 0 ? EIO : 0;
    }
    case VIDIOC_DQBUF:
      return isStreaming_ ? dequeue(buffer) : misuse("a frame without a stream");
  }
  return misuse("an unknown request");
}

int FakeCamera::dequeue(v4l2_buffer& buffer) {
  char mark;
  if (read(fifo_, &mark, 1) != 1) return EAGAIN;
  if (queued_.empty()) return misuse("no buffer was given back");
  const auto [bytes, flags] = std::move(frames_.front());
  frames_.pop_front();
  buffer.index = queued_.front();
  queued_.pop_front();
  buffer.bytesused = bytes.size();
  buffer.flags = flags;
  const auto taken = std::chrono::steady_clock::now().time_since_epoch() - model_.age;
  buffer.timestamp = {taken / std::chrono::seconds(1), taken % std::chrono::seconds(1) / std::chrono::microseconds(1)};
  return pwrite(memory_, bytes.data(), bytes.size(), buffer.index * kBufferSize) < 0 ? EIO : 0;
}

}  // namespace test

extern "C" int __wrap_ioctl(int descriptor, unsigned long request, void* argument) {
  const std::lock_guard guard(test::lock);
  auto* const camera = test::cameraAt(descriptor);
  if (!camera) return __real_ioctl(descriptor, request, argument);
  errno = camera->call(descriptor, request, argument);
  return errno ? -1 : 0;
}

extern "C" void* __wrap_mmap(void* at, std::size_t length, int access, int flags, int descriptor, off_t offset) {
  if (descriptor < 0) return __real_mmap(at, length, access, flags, descriptor, offset);
  const std::lock_guard guard(test::lock);
  const auto* const camera = test::cameraAt(descriptor);
  if (camera && (access != (PROT_READ | PROT_WRITE) || flags != MAP_SHARED)) test::misuse("a mapping of another kind");
  return __real_mmap(at, length, access, flags, camera ? camera->memory() : descriptor, offset);
}

extern "C" int __wrap_close(int descriptor) {
  const std::lock_guard guard(test::lock);
  for (auto* const camera : test::cameras) camera->closed(descriptor);
  return __real_close(descriptor);
}
