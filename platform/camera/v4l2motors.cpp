#include <algorithm>
#include <cmath>
#include <mutex>
#include <thread>

#include "platform/camera/v4l2node.h"

using namespace std::chrono_literals;

namespace {

constexpr double kArcSecondsPerDegree = 3600;
constexpr int kNudgesPerRange = 20;
constexpr std::chrono::nanoseconds kLongestNudge = 1s;

class Control {
 public:
  Control(const ZarV4l2Node& node, std::uint32_t id) {
    range_.id = id;
    constexpr std::uint32_t kUnusable = V4L2_CTRL_FLAG_DISABLED | V4L2_CTRL_FLAG_READ_ONLY;
    exists_ =
        node.call(VIDIOC_QUERYCTRL, &range_) == 0 && !(range_.flags & kUnusable) && range_.minimum < range_.maximum;
  }

  explicit operator bool() const { return exists_; }

  std::optional<std::int32_t> get(const ZarV4l2Node& node) const {
    v4l2_control control{range_.id, 0};
    return exists_ && node.call(VIDIOC_G_CTRL, &control) == 0 ? std::optional(control.value) : std::nullopt;
  }

  /// To the nearest value within its range.
  bool set(const ZarV4l2Node& node, double value) const {
    if (!exists_ || std::isnan(value)) return false;
    v4l2_control control{range_.id,
                         static_cast<std::int32_t>(std::clamp<double>(value, range_.minimum, range_.maximum))};
    return node.call(VIDIOC_S_CTRL, &control) == 0;
  }

  /// For a speed: the camera's usual one, in that direction. Drivers know that it may be negative, but some don't say
  /// so.
  bool run(const ZarV4l2Node& node, int direction) const {
    v4l2_control control{range_.id, direction * std::max(range_.default_value, 1)};
    return exists_ && node.call(VIDIOC_S_CTRL, &control) == 0;
  }

  /// For a position.
  bool nudge(const ZarV4l2Node& node, int direction) const {
    const double step = std::max(range_.step, 1);
    const double steps = std::max(std::round((1. * range_.maximum - range_.minimum) / kNudgesPerRange / step), 1.);
    const auto from = get(node);
    return from && set(node, *from + direction * steps * step);
  }

 private:
  v4l2_queryctrl range_{};
  bool exists_;
};

struct Axis {
  Control speed, position;

  bool nudge(const ZarV4l2Node& node, int direction, std::chrono::nanoseconds time) const {
    if (direction == 0) return true;
    if (position) return position.nudge(node, direction);
    if (!speed.run(node, direction)) return false;
    std::this_thread::sleep_for(std::min(time, kLongestNudge));
    return speed.run(node, 0);
  }
};

/// The node is opened for each move: controls need no stream, and one that is kept open keeps the camera awake.
class Motors final : public ZarCameraMotors {
 public:
  Motors(std::filesystem::path path, const ZarV4l2Node& node)
      : path_(std::move(path)),
        pan_{{node, V4L2_CID_PAN_SPEED}, {node, V4L2_CID_PAN_ABSOLUTE}},
        tilt_{{node, V4L2_CID_TILT_SPEED}, {node, V4L2_CID_TILT_ABSOLUTE}},
        zoom_{{node, V4L2_CID_ZOOM_CONTINUOUS}, {node, V4L2_CID_ZOOM_ABSOLUTE}} {}

  Abilities abilities() const override {
    const bool runs = pan_.speed && tilt_.speed, aims = pan_.position && tilt_.position;
    return {.panTiltContinuous = runs,
            .panTiltAbsolute = aims,
            .panTiltNudge = runs || aims,
            .zoomContinuous = bool(zoom_.speed),
            .zoomNudge = zoom_.speed || zoom_.position};
  }

  bool movePanTilt(int pan, int tilt) override {
    const ZarV4l2Node node(path_);
    const bool pans = pan_.speed.run(node, pan);
    return tilt_.speed.run(node, tilt) && pans;
  }

  bool moveZoom(int direction) override { return zoom_.speed.run(ZarV4l2Node(path_), direction); }

  std::optional<Position> position() override {
    const ZarV4l2Node node(path_);
    const auto pan = pan_.position.get(node), tilt = tilt_.position.get(node);
    if (!pan || !tilt) return std::nullopt;
    return Position{*pan / kArcSecondsPerDegree, *tilt / kArcSecondsPerDegree};
  }

  bool moveTo(Position to) override {
    const ZarV4l2Node node(path_);
    return pan_.position.set(node, std::round(to.pan * kArcSecondsPerDegree)) &&
           tilt_.position.set(node, std::round(to.tilt * kArcSecondsPerDegree));
  }

  bool nudge(int pan, int tilt, int zoom) override {
    std::unique_lock guard(lock_);
    const NudgeTimes times = times_;
    guard.unlock();
    const ZarV4l2Node node(path_);
    const bool pans = pan_.nudge(node, pan, times.pan), tilts = tilt_.nudge(node, tilt, times.tilt);
    return zoom_.nudge(node, zoom, times.zoom) && pans && tilts;
  }

  void setNudgeTimes(NudgeTimes times) override {
    const std::lock_guard guard(lock_);
    times_ = times;
  }

 private:
  const std::filesystem::path path_;
  const Axis pan_, tilt_, zoom_;
  std::mutex lock_;
  NudgeTimes times_;
};

}  // namespace

std::shared_ptr<ZarCameraMotors> ZarV4l2FindMotors(const std::filesystem::path& path, const ZarV4l2Node& node) {
  auto motors = std::make_shared<Motors>(path, node);
  return motors->abilities() == ZarCameraMotors::Abilities{} ? nullptr : motors;
}
