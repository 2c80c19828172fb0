// A camera.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/devicemanager/devicemanager.h"
#include "platform/frames/videoframe.h"

/// One size that a camera can capture.
struct ZarVideoCapturerCapability {
  /// Most cameras offer single intervals: both ends are then the same.
  struct Range {
    std::chrono::nanoseconds shortest{}, longest{}, step{};
    std::vector<ZarFourCC> formats{};  ///< in the camera's order
    bool operator==(const Range&) const = default;
  };

  ZarVideoSize size{};
  std::vector<Range> ranges{};

  /// The offered interval that is nearest to `wanted`, the shorter of two; `wanted` itself when none is offered.
  std::chrono::nanoseconds nearestInterval(std::chrono::nanoseconds wanted) const;
  /// The formats in which the camera reaches that interval.
  std::vector<ZarFourCC> formatsAt(std::chrono::nanoseconds wanted) const;

  bool operator==(const ZarVideoCapturerCapability&) const = default;
};

struct ZarVideoCaptureFormat {
  ZarVideoSize size{};
  std::chrono::nanoseconds frameInterval{};
  ZarFourCC format = kZarNoFormat;

  bool operator==(const ZarVideoCaptureFormat&) const = default;
};

/// What a camera with these capabilities is to be asked for: the nearest interval and, where `wanted` names no format
/// or one that isn't offered, one that reaches the interval, uncompressed if possible. Nothing for another size.
std::optional<ZarVideoCaptureFormat> ZarVideoCaptureFormatChoose(
    const std::vector<ZarVideoCapturerCapability>& capabilities, const ZarVideoCaptureFormat& wanted);

struct ZarVideoCapture : ZarStarted<> {
  ZarVideoCaptureFormat format{};  ///< what the camera really does
};

/// The motors of a camera. Directions are -1, 0 and 1; right, up and closer are positive. False when the camera can't
/// do that, or has failed to.
class ZarCameraMotors {
 public:
  struct Abilities {
    bool panTiltContinuous = false, panTiltAbsolute = false, panTiltNudge = false;
    bool zoomContinuous = false, zoomNudge = false;
    bool operator==(const Abilities&) const = default;
  };
  struct Position {
    double pan = 0, tilt = 0;  ///< in degrees
    bool operator==(const Position&) const = default;
  };
  /// How long a motor that can only run is run for one nudge.
  struct NudgeTimes {
    std::chrono::nanoseconds pan = std::chrono::milliseconds(100), tilt = pan, zoom = pan;
  };

  virtual ~ZarCameraMotors() = default;

  virtual Abilities abilities() const = 0;
  virtual bool movePanTilt(int pan, int tilt) = 0;
  virtual bool moveZoom(int direction) = 0;
  virtual std::optional<Position> position() = 0;
  /// As far as the camera can turn.
  virtual bool moveTo(Position position) = 0;
  virtual bool nudge(int pan, int tilt, int zoom) = 0;
  virtual void setNudgeTimes(NudgeTimes times) = 0;
};

enum class ZarCameraPosition {
  External,  ///< or unknown
  Front,     ///< it looks at whoever looks at the screen
  Back,
};

class ZarVideoCapturer {
 public:
  using FrameCallback = std::function<void(const ZarVideoFrame&)>;

  virtual ~ZarVideoCapturer() = default;

  /// The same when the camera is plugged into the same socket again.
  virtual std::string id() const = 0;
  virtual std::string name() const = 0;
  virtual std::vector<ZarVideoCapturerCapability> capabilities() const = 0;
  /// Null for a camera that can't move.
  virtual std::shared_ptr<ZarCameraMotors> motors() const = 0;
  virtual ZarCameraPosition position() const { return ZarCameraPosition::External; }
  /// By how many degrees its pictures have to be turned clockwise to stand upright: a multiple of 90.
  virtual unsigned rotation() const { return 0; }

  /// The callbacks come on a thread of the capture. A camera captures for one user at a time.
  virtual ZarVideoCapture start(const ZarVideoCaptureFormat& wanted, FrameCallback onFrame,
                                ZarFailureCallback onFailure) = 0;
};

using ZarVideoCapturerManager = ZarDeviceManager<ZarVideoCapturer>;
