#include "zar/deriduzuviz/devices/cameramotion.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/bytes/random.h"
#include "zar/xmpp/fecc.xsd.h"

namespace {

using Axis = DarodLocalCameraDigitalPtz::Axis;

constexpr double kNudge = 0.1;
constexpr double kAcceleration = 4. / 3, kShareOfTargetRate = 1. / 3;
constexpr double kCutAtFullZoom = 0.75;

template <class Axes>
auto* axisOf(Axes& axes, std::string_view name) {
  return name == "pan" ? &axes.pan : name == "tilt" ? &axes.tilt : name == "zoom" ? &axes.zoom : nullptr;
}

bool moves(const DarodCameraMotorPlan& plan) { return plan.pan != 0 || plan.tilt != 0 || plan.zoom != 0; }

void rest(Axis& axis, double position) {
  axis.position = std::clamp(position, axis.minimum, axis.maximum);
  axis.rate = axis.targetRate = 0;
}

void step(Axis& axis, double seconds) {
  constexpr unsigned kStepsPerWhim = 300;
  if (axis.wanders && ZarRandomNumber<std::uint32_t>() % kStepsPerWhim == 0)
    axis.targetRate = 0.6 * ZarRandomNumber<std::uint32_t>() / UINT32_MAX - 0.3;
  const double most = seconds * kAcceleration;
  axis.rate += std::clamp(axis.targetRate * kShareOfTargetRate - axis.rate, -most, most);
  axis.position += axis.rate * seconds;
  if (axis.position < axis.minimum || axis.position > axis.maximum) rest(axis, axis.position);
}

}  // namespace

DarodCameraMotorPlan DarodCameraPlanMotors(const ZarXmppFeccCommands& commands) {
  DarodCameraMotorPlan nudges{DarodCameraMotorPlan::Action::Nudge}, move{DarodCameraMotorPlan::Action::Move};
  for (const auto& command : commands.commands) {
    if (const auto* const nudge = std::get_if<ZarXmppFeccNudge>(&command)) {
      if (double* const axis = axisOf(nudges, nudge->param)) *axis = nudge->nudges;
    } else if (const auto* const go = std::get_if<ZarXmppFeccGo>(&command)) {
      double* const axis = axisOf(move, go->param);
      if (!axis || !std::isfinite(go->vel)) continue;
      *axis = go->vel;
      move.timeout = std::chrono::milliseconds(go->timeout);
    }
  }
  return moves(nudges) ? nudges : moves(move) ? move : DarodCameraMotorPlan{};
}

Axis* DarodLocalCameraDigitalPtzFindAxis(DarodLocalCameraDigitalPtz& ptz, std::string_view name) {
  return axisOf(ptz, name);
}

void DarodLocalCameraDigitalPtzApply(DarodLocalCameraDigitalPtz& ptz, const ZarXmppFeccCommands& commands) {
  const auto axisFor = [&](const auto* command) {
    return command ? DarodLocalCameraDigitalPtzFindAxis(ptz, command->param) : nullptr;
  };
  for (const auto& command : commands.commands) {
    const auto* const go = std::get_if<ZarXmppFeccGo>(&command);
    const auto* const nudge = std::get_if<ZarXmppFeccNudge>(&command);
    const auto* const set = std::get_if<ZarXmppFeccSet>(&command);
    if (Axis* const axis = axisFor(go); axis && std::isfinite(go->vel)) axis->targetRate = go->vel;
    if (const auto* const stop = std::get_if<ZarXmppFeccStop>(&command))
      for (Axis* const axis : {&ptz.pan, &ptz.tilt, &ptz.zoom})
        if (stop->param.empty() || axis == axisFor(stop)) axis->targetRate = 0;
    if (Axis* const axis = axisFor(nudge)) rest(*axis, axis->position + kNudge * nudge->nudges);
    if (Axis* const axis = axisFor(set); axis && std::isfinite(set->val)) rest(*axis, set->val);
  }
}

void DarodLocalCameraDigitalPtzStep(DarodLocalCameraDigitalPtz& ptz, std::chrono::steady_clock::time_point now) {
  const std::chrono::duration<double> elapsed = now - std::exchange(ptz.lastStep, now).value_or(now);
  for (Axis* const axis : {&ptz.pan, &ptz.tilt, &ptz.zoom}) step(*axis, std::max(elapsed.count(), 0.));
}

std::optional<ZarVideoRect> DarodLocalCameraDigitalPtzCropRect(const DarodLocalCameraDigitalPtz& ptz,
                                                               ZarVideoSize frame) {
  const auto part = [](std::uint32_t whole, double share) { return static_cast<std::uint32_t>(whole * share); };
  const double kept = 1 - kCutAtFullZoom * ptz.zoom.position;
  const std::uint32_t halfWidth = part(frame.width / 2, kept), halfHeight = part(frame.height / 2, kept);
  if (2 * halfWidth == frame.width && 2 * halfHeight == frame.height) return std::nullopt;
  return ZarVideoRect{2 * part(frame.width / 2 - halfWidth, ptz.pan.position),
                      2 * part(frame.height / 2 - halfHeight, 1 - ptz.tilt.position), 2 * halfWidth, 2 * halfHeight};
}
