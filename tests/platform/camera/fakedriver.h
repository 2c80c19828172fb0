// A strict driver behind FIFOs. The test is linked so that `ioctl`, `mmap` and `close` come here first.
#pragma once

#include <linux/videodev2.h>

#include <chrono>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace test {

struct FakeCameraModel {
  struct Mode {
    std::uint32_t format, width, height;
    std::vector<std::uint32_t> rates;
  };

  std::string card = "Camera", bus = "usb-1";
  std::uint32_t can = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
  std::vector<Mode> modes{};
  std::optional<v4l2_frmsize_stepwise> anySize{};  ///< what it lists in place of its modes' sizes
  std::optional<Mode> insistsOn{};                 ///< its answer to any format
  std::map<std::uint32_t, v4l2_queryctrl> controls{};
  std::chrono::milliseconds age{100};  ///< of a frame when it is read
};

/// Plugged in while it lives. A call that a real driver would refuse fails the test. Every third call is interrupted.
class FakeCamera {
 public:
  static constexpr std::uint32_t kPadding = 32;  ///< after each row

  FakeCamera(std::filesystem::path node, FakeCameraModel model);
  ~FakeCamera();

  void capture(std::vector<std::uint8_t> bytes, std::uint32_t flags = 0);
  /// Programs that have it open can still call it, and are told that the device has gone.
  void unplug();
  void setTakenByOthers(bool taken);
  /// Has it say from now on what it can do, without a change that a program could watch for.
  void setAbilities(std::uint32_t can, std::vector<FakeCameraModel::Mode> modes);

  bool isStreaming() const;
  /// Its format and its one rate.
  FakeCameraModel::Mode mode() const;
  std::int32_t control(std::uint32_t id) const;

  // For the wrappers, under their lock.
  bool isAt(int descriptor) const;
  int call(int descriptor, unsigned long request, void* argument);
  int memory() const { return memory_; }
  void closed(int descriptor);

 private:
  int describe(unsigned long request, void* argument) const;
  int stream(int descriptor, unsigned long request, void* argument);
  int set(const v4l2_ext_controls& request);
  int dequeue(v4l2_buffer& buffer);
  const FakeCameraModel::Mode* find(std::uint32_t format, std::uint32_t width, std::uint32_t height) const;

  const std::filesystem::path node_;
  FakeCameraModel model_;
  int fifo_, memory_;
  unsigned calls_ = 0;
  bool isUnplugged_ = false, isTaken_ = false, isStreaming_ = false;
  int owner_ = -1;
  std::optional<FakeCameraModel::Mode> mode_;
  std::uint32_t buffers_ = 0;
  std::deque<std::uint32_t> queued_;
  std::deque<std::pair<std::vector<std::uint8_t>, std::uint32_t>> frames_;
  std::map<std::uint32_t, std::int32_t> values_, reached_;  // a motor has got there by the time that it is asked
};

}  // namespace test
