#include <algorithm>
#include <cmath>
#include <mutex>
#include <thread>
#include <tuple>

#include "platform/camera/v4l2node.h"

using namespace std::chrono_literals;

namespace {

constexpr double kArcSecondsPerDegree = 3600;
constexpr int kNudgesPerRange = 20;
constexpr std::chrono::nanoseconds kLongestNudge = 1s;

/// A value for a control; nothing where the camera lacks the control, or the value can't be worked out.
using Setting = std::optional<v4l2_control>;

/// All in one request. For a USB camera pan and tilt are two halves of one command: were they set one after the other,
/// the second would carry the first axis's state of that moment, and so end its move.
bool set(const ZarV4l2Node& node, const std::vector<Setting>& settings) {
  std::vector<v4l2_ext_control> controls;
  for (const Setting& setting : settings) {
    if (!setting) return false;
    v4l2_ext_control& control = controls.emplace_back();
    control.id = setting->id;
    control.value = setting->value;
  }
  v4l2_ext_controls request{};
  request.which = V4L2_CTRL_CLASS_CAMERA;
  request.count = static_cast<std::uint32_t>(controls.size());
  request.controls = controls.data();
  return controls.empty() || node.call(VIDIOC_S_EXT_CTRLS, &request) == 0;
}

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

  /// The nearest value within its range.
  Setting at(double value) const {
    if (!exists_ || std::isnan(value)) return std::nullopt;
    return {{range_.id, static_cast<std::int32_t>(std::clamp<double>(value, range_.minimum, range_.maximum))}};
  }

  /// For a speed: the camera's default one, in that direction. Drivers accept a negative speed even if their range
  /// begins at 0.
  Setting running(int direction) const {
    return exists_ ? Setting({range_.id, direction * std::max(range_.default_value, 1)}) : std::nullopt;
  }

  /// For a position.
  Setting nudged(const ZarV4l2Node& node, int direction) const {
    const double step = std::max(range_.step, 1);
    const double steps = std::max(std::round((1. * range_.maximum - range_.minimum) / kNudgesPerRange / step), 1.);
    const auto from = get(node);
    return from ? at(*from + direction * steps * step) : std::nullopt;
  }

 private:
  v4l2_queryctrl range_{};
  bool exists_;
};

struct Axis {
  Control speed, position;

  bool runFor(const ZarV4l2Node& node, int direction, std::chrono::nanoseconds time) const {
    if (!set(node, {speed.running(direction)})) return false;
    std::this_thread::sleep_for(std::min(time, kLongestNudge));
    return set(node, {speed.running(0)});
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
    return set(ZarV4l2Node(path_), {pan_.speed.running(pan), tilt_.speed.running(tilt)});
  }

  bool moveZoom(int direction) override { return set(ZarV4l2Node(path_), {zoom_.speed.running(direction)}); }

  std::optional<Position> position() override {
    const ZarV4l2Node node(path_);
    const auto pan = pan_.position.get(node), tilt = tilt_.position.get(node);
    if (!pan || !tilt) return std::nullopt;
    return Position{*pan / kArcSecondsPerDegree, *tilt / kArcSecondsPerDegree};
  }

  bool moveTo(Position to) override {
    return set(ZarV4l2Node(path_), {pan_.position.at(std::round(to.pan * kArcSecondsPerDegree)),
                                    tilt_.position.at(std::round(to.tilt * kArcSecondsPerDegree))});
  }

  bool nudge(int pan, int tilt, int zoom) override {
    std::unique_lock guard(lock_);
    const NudgeTimes times = times_;
    guard.unlock();
    const ZarV4l2Node node(path_);
    const std::tuple<const Axis&, int, std::chrono::nanoseconds> nudges[] = {
        {pan_, pan, times.pan}, {tilt_, tilt, times.tilt}, {zoom_, zoom, times.zoom}};
    std::vector<Setting> positions;
    bool haveRun = true;
    for (const auto& [axis, direction, time] : nudges) {
      if (direction == 0) continue;
      if (axis.position)
        positions.push_back(axis.position.nudged(node, direction));
      else
        haveRun &= axis.runFor(node, direction, time);
    }
    return set(node, positions) && haveRun;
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
