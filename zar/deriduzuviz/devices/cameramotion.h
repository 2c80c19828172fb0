// What camera commands mean: for a camera with motors, and for one that crops its pictures instead.
#pragma once

#include <array>
#include <chrono>
#include <optional>
#include <string_view>

#include "platform/frames/videoframe.h"
#include "zar/deriduzuviz/devices/cameracontrol.h"

// Commands come from the far end. One for an unknown axis, or with a value that is not finite, is skipped.

struct DarodCameraMotorPlan {
  enum class Action { Stop, Nudge, Move };

  Action action = Action::Stop;
  double pan = 0, tilt = 0, zoom = 0;   ///< motors look only at their signs
  std::chrono::milliseconds timeout{};  ///< of a move

  bool operator==(const DarodCameraMotorPlan&) const = default;
};

/// The last value of each axis counts. Any nudge goes before all moves; without either, the motors stop.
DarodCameraMotorPlan DarodCameraPlanMotors(const ZarXmppFeccCommands& commands);

struct DarodLocalCameraDigitalPtz {
  struct Axis {
    double minimum = 0, maximum = 1, position = 0;
    double rate = 0, targetRate = 0;  ///< the rate, in positions per second, heads for a third of the target
    bool wanders = false;             ///< now and then it picks a target rate by itself
  };

  Axis pan{.position = 0.5}, tilt{.position = 0.5}, zoom{};  ///< a zoom begins in the middle
  std::optional<std::chrono::steady_clock::time_point> lastStep{};
};

/// "pan", "tilt" or "zoom"; else null.
DarodLocalCameraDigitalPtz::Axis* DarodLocalCameraDigitalPtzFindAxis(DarodLocalCameraDigitalPtz& ptz,
                                                                     std::string_view name);
void DarodLocalCameraDigitalPtzApply(DarodLocalCameraDigitalPtz& ptz, const ZarXmppFeccCommands& commands);
/// Moves the axes by the time since the last step. Call it before `Apply`, or new rates would count for it too.
void DarodLocalCameraDigitalPtzStep(DarodLocalCameraDigitalPtz& ptz, std::chrono::steady_clock::time_point now);
/// All four values are even; a quarter of each side at full zoom. Nothing for the whole frame.
std::optional<ZarVideoRect> DarodLocalCameraDigitalPtzCropRect(const DarodLocalCameraDigitalPtz& ptz,
                                                               ZarVideoSize frame);
