#include <algorithm>
#include <utility>

#include "base/bytes/base64.h"
#include "base/bytes/random.h"
#include "zar/deriduzuviz/devices/camera_impl.h"
#include "zar/deriduzuviz/log.h"
#include "zar/xmpp/fecc.xsd.h"

namespace {

constexpr DarodCameraControlCapabilities kDigitalCapabilities{.panTiltHasNudge = true, .zoomHasNudge = true};

// Where a camera only takes absolute positions, a move sends it to the end of its range, a stop to where it is by then.
constexpr double kFarthestAngle = 180;

int signOf(double value) { return (value > 0) - (value < 0); }

}  // namespace

DarodCameraControlCapabilities DarodLocalCamera::capabilitiesOf(const ZarCameraMotors* motors) {
  if (!motors) return {};
  const auto can = motors->abilities();
  return {.panTiltHasContinuousMove = can.panTiltContinuous || can.panTiltAbsolute,
          .panTiltHasNudge = can.panTiltNudge,
          .zooomHasContinuousMove = can.zoomContinuous,
          .zoomHasNudge = can.zoomNudge};
}

/// Twelve characters of the alphabet that is safe in addresses.
std::string DarodLocalCamera::makeControlId() {
  std::string text = ZarBase64Encode(ZarRandomBytes(9));
  std::ranges::replace(text, '+', '-');
  std::ranges::replace(text, '/', '_');
  return text;
}

DarodCameraControlCapabilities DarodLocalCamera::advertisedControl() const {
  if (!control.isRemoteAllowed) return {};
  return !motors && control.isDigital ? kDigitalCapabilities : motorCapabilities;
}

void DarodLocalCamera::advertiseControl() {
  tellRemoteStreams([id = controlId, can = advertisedControl()](DarodRemoteVideoStream& stream) {
    stream.setCameraControlCapabilities(id, can);
  });
}

void DarodLocalCamera::showControl() {
  const auto handler = whileAlive(this, [](DarodLocalCamera& camera, const ZarXmppFeccCommands& commands) {
    if (!commands.commands.empty()) camera.steer(commands);
  });
  notifier.post([links = streams_.local, show = control.isShown, handler] {
    for (const auto& link : links) link.stream->setCameraControl(show, handler);
  });
}

void DarodLocalCamera::onLocalStreamAdded(const std::shared_ptr<DarodLocalVideoStream>& stream) {
  const ZarNotifier::Lock guard(notifier, lock);
  labelPreview(stream, isContent ? previewStreamLabel_ : previewLabel_, true);
  if (control.isShown) showControl();
}

bool DarodLocalCamera::steer(const ZarXmppFeccCommands& commands) {
  if (!enabled) return false;
  if (!motors) return steerDigitally(commands);
  // On the motors' thread: a nudge may block for as long as a motor runs, and the caller has other messages to deliver.
  // Commands that come faster than the camera can move are dropped; a move ends by itself.
  return motorThread_->post(std::bind(whileAlive(this, &DarodLocalCamera::runMotors), DarodCameraPlanMotors(commands)));
}

void DarodLocalCamera::runMotors(const DarodCameraMotorPlan& plan) {
  if (!enabled) return;
  if (plan.action == DarodCameraMotorPlan::Action::Stop) {
    stopMotors();
  } else if (plan.action == DarodCameraMotorPlan::Action::Nudge) {
    motors->nudge(signOf(plan.pan), signOf(plan.tilt), signOf(plan.zoom));
  } else {
    moveEnds_ = clock_->now() + plan.timeout;
    isMoving_ = true;
    ZarTimerStartAt(*moveTimer_, moveEnds_);
    startMotors(plan);
    if (!enabled) stopMotors();
  }
}

bool DarodLocalCamera::startMotors(const DarodCameraMotorPlan& plan) {
  ZAR_LOG(DeridUzuvizLog, Info, "PTZ start %f, %f, %f", plan.pan, plan.tilt, plan.zoom);
  const auto can = motors->abilities();
  const int pan = signOf(plan.pan), tilt = signOf(plan.tilt), zoom = signOf(plan.zoom);
  if (pan == 0 && tilt == 0) {
    if (can.zoomContinuous) return motors->moveZoom(zoom);
    if (!can.zoomNudge) return false;
    ZAR_LOG(DeridUzuvizLog, Info, "Perform nudge for zoom instead");
    return motors->nudge(0, 0, zoom);
  }
  if (can.panTiltContinuous) return motors->movePanTilt(pan, tilt);
  const auto from = can.panTiltAbsolute ? motors->position() : std::nullopt;
  if (!from) return false;
  const ZarCameraMotors::Position to{pan ? pan * kFarthestAngle : from->pan, tilt ? tilt * kFarthestAngle : from->tilt};
  ZAR_LOG(DeridUzuvizLog, Info, "continuous pan/tilt from %f %f to %f %f", from->pan, from->tilt, to.pan, to.tilt);
  return motors->moveTo(to);
}

bool DarodLocalCamera::stopMotors() {
  ZAR_LOG(DeridUzuvizLog, Info, "PTZ stop");
  isMoving_ = false;
  const auto can = motors->abilities();
  bool isStopped = true;
  if (can.panTiltContinuous) {
    isStopped = motors->movePanTilt(0, 0);
  } else if (can.panTiltAbsolute) {
    const auto at = motors->position();
    if (at) ZAR_LOG(DeridUzuvizLog, Info, "stop pan/tilt at %f %f", at->pan, at->tilt);
    isStopped = at && motors->moveTo(*at);
  }
  return (!can.zoomContinuous || motors->moveZoom(0)) && isStopped;
}

void DarodLocalCamera::endMove() {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalCameraControlPTZTimerCallback %s", name().c_str());
  motorThread_->post(whileAlive(this, [](DarodLocalCamera& camera) {
    // A newer move may have begun since the timer fired.
    if (camera.isMoving_ && camera.clock_->now() >= camera.moveEnds_) camera.stopMotors();
  }));
}

bool DarodLocalCamera::steerDigitally(const ZarXmppFeccCommands& commands) {
  const auto now = clock_->now();
  const ZarNotifier::Lock guard(notifier, lock);
  if (!isSteeredDigitally()) return false;
  auto next = digital_;
  DarodLocalCameraDigitalPtzStep(next, now);
  DarodLocalCameraDigitalPtzApply(next, commands);
  setDigital(next);
  return true;
}

bool DarodLocalCamera::isSteeredDigitally() const {
  return control.isDigital && (control.isShown || control.isRemoteAllowed);
}

void DarodLocalCamera::onControlChanged() {
  if (!isSteeredDigitally()) setDigital({});  // nobody could undo a zoom any more
}

void DarodLocalCamera::setDigital(const DarodLocalCameraDigitalPtz& next) {
  const auto cropWidth = [this] {
    return DarodLocalCameraDigitalPtzCropRect(digital_, actual_.size).value_or(ZarVideoRect{}).width;
  };
  const std::uint32_t widthBefore = cropWidth();
  digital_ = next;
  if (cropWidth() == widthBefore) return;

  notifier.post([name = name_] {
    ZAR_LOG(DeridUzuvizLog, Info,
            "DarodLocalCameraControlProcessPTZ_ %s reconfiguring resource manager for new resolution", name.c_str());
  });
  const auto crop = DarodLocalCameraDigitalPtzCropRect(digital_, actual_.size);
  auto ladder = crop ? DarodLocalCameraLadder(constraints_, {crop->width, crop->height}, actual_.frameInterval)
                     : DarodLocalCameraLadder(constraints_, chosen_.sourceSize, chosen_.sourceInterval);
  if (!ladder.capabilities->empty()) setConstraints(std::move(ladder));  // with no size on offer nothing would be sent
}

DarodCameraControlCapabilities DarodLocalCameraGetControlCapabilities(const DarodLocalCamera& camera) {
  return camera.motorCapabilities;
}

bool DarodLocalCameraSetNudgeTimes(DarodLocalCamera& camera, std::chrono::nanoseconds pan,
                                   std::chrono::nanoseconds tilt, std::chrono::nanoseconds zoom) {
  if (!camera.enabled) return false;
  if (camera.motors) camera.motors->setNudgeTimes({pan, tilt, zoom});
  return true;
}

bool DarodLocalCameraShowCameraControl(DarodLocalCamera& camera, bool show) {
  const ZarNotifier::Lock guard(camera.notifier, camera.lock);
  camera.control.isShown = show;
  camera.showControl();
  camera.onControlChanged();
  return true;
}

void DarodLocalCameraSetControlDigital(DarodLocalCamera& camera, bool enable) {
  const ZarNotifier::Lock guard(camera.notifier, camera.lock);
  if (std::exchange(camera.control.isDigital, enable) == enable) return;
  camera.advertiseControl();
  camera.showControl();
  camera.onControlChanged();
}

bool DarodLocalCameraAllowRemoteCameraControl(DarodLocalCamera& camera, bool allow) {
  const ZarNotifier::Lock guard(camera.notifier, camera.lock);
  if (std::exchange(camera.control.isRemoteAllowed, allow) != allow) camera.advertiseControl();
  camera.onControlChanged();
  return true;
}

bool DarodLocalCameraControlProcessRemoteFecc_(DarodLocalCamera& camera, const ZarXmppFeccCommands& commands,
                                               const std::string& sender) {
  {
    const std::lock_guard guard(camera.lock);
    if (commands.source != camera.controlId || !camera.control.isRemoteAllowed) return false;
  }
  ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalCameraControlProcessRemoteFecc_ %s being controlled by %s",
          camera.name().c_str(), sender.empty() ? "?" : sender.c_str());
  camera.steer(commands);
  return true;
}
