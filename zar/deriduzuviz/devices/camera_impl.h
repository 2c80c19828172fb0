// The camera, for the two files that make it up: camera.cpp captures, camerasteering.cpp steers.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/zartask/threadpool.h"
#include "base/zartimer/timer.h"
#include "zar/deriduzuviz/devices/camera.h"
#include "zar/deriduzuviz/devices/cameraeffect.h"
#include "zar/deriduzuviz/devices/cameramotion.h"
#include "zar/deriduzuviz/devices/videorules.h"
#include "zar/deriduzuviz/devices/videosource_impl.h"

struct DarodLocalCamera final : DarodVideoSource {
  DarodLocalCamera(const std::shared_ptr<DarodDeviceHost>& host, std::shared_ptr<ZarVideoCapturer> capturer);
  ~DarodLocalCamera() override;
  /// The part of the construction that needs `weak_from_this`.
  void initialize(DarodDeviceHost& host);

  std::string previewLabel() const override;
  void setPreviewStreamLabel(const std::string& label);

  bool setMaxConstraint(ZarVideoSize size, std::chrono::nanoseconds interval);
  /// Under the lock.
  void setConstraints(ZarVideoSourceConstraints constraints);
  void disable() override;

  bool steer(const ZarXmppFeccCommands& commands);
  /// All under the lock, when `control` has changed.
  void advertiseControl();
  void showControl();
  void onControlChanged();

  const std::shared_ptr<ZarVideoCapturer> capturer;
  const std::vector<ZarVideoCapturerCapability> capabilities;
  const std::shared_ptr<ZarCameraMotors> motors;  ///< null unless it can move
  const DarodCameraControlCapabilities motorCapabilities;
  const std::string controlId;

  std::atomic<bool> suspended = false, isContent = false;
  std::optional<std::uint32_t> targetBitRate;
  struct {
    bool isShown = false, isDigital = false, isRemoteAllowed = false;
  } control;

 private:
  void reconfigure() override;
  std::optional<DarodLocalDevice> handle() override { return shared(this); }
  Offer offer() override;
  void onLocalStreamAdded(const std::shared_ptr<DarodLocalVideoStream>& stream) override;
  bool describe(DarodLocalVideoSourceStats& stats) const override;

  bool choose(ZarVideoSize size, std::chrono::nanoseconds interval, bool restarts);
  bool changeSize(ZarVideoSize size, std::chrono::nanoseconds interval);
  bool start(const ZarVideoCaptureFormat& format, bool isForced);
  std::unique_ptr<ZarActivity> registerForEffect();
  bool hasEffect() const { return effect_ && DarodCameraEffectIsFor(*effect_, this); }
  std::optional<ZarVideoFrame> normalize(const ZarVideoFrame& captured);
  void deliver(const ZarVideoFrame& frame);
  void show(const ZarVideoFrame& frame);
  void watchFrameRate();

  static DarodCameraControlCapabilities capabilitiesOf(const ZarCameraMotors* motors);
  static std::string makeControlId();
  DarodCameraControlCapabilities advertisedControl() const;
  bool steerDigitally(const ZarXmppFeccCommands& commands);
  bool isSteeredDigitally() const;
  /// Under the lock. The sizes on offer follow the part of the picture that is left.
  void setDigital(const DarodLocalCameraDigitalPtz& next);
  void runMotors(const DarodCameraMotorPlan& plan);
  bool startMotors(const DarodCameraMotorPlan& plan);
  bool stopMotors();
  void endMove();

  const std::shared_ptr<ovra5::Clock> clock_;
  const std::shared_ptr<DarodCameraEffect> effect_;
  std::shared_ptr<ZarTimer> watchdog_, moveTimer_;
  ZarBufferPool pool_;

  DarodCameraChoice chosen_;
  ZarVideoSize wanted_;  ///< for which that was chosen
  bool mustRestart_ = false;
  ZarVideoCaptureFormat actual_;
  ovra5::Clock::Time started_;
  ZarVideoSourceConstraints constraints_;

  std::string previewStreamLabel_ = kDarodPreviewLabel;

  std::optional<std::chrono::nanoseconds> lastFrame_;
  std::chrono::nanoseconds measuredInterval_{};
  std::uint32_t totalFrames_ = 0, framesInPeriod_ = 0;
  struct Step {
    ZarVideoSize wanted;
    std::chrono::nanoseconds interval;
    std::uint32_t rate = 0;  ///< frames a second
  };
  std::optional<Step> beforeStep_;  ///< what held before the watchdog chose a smaller size
  bool isSlowAtAnySize_ = false;

  DarodLocalCameraDigitalPtz digital_;
  std::atomic<bool> isMoving_ = false;
  ovra5::Clock::Time moveEnds_;                   // only the thread of the motors uses it
  const std::unique_ptr<ZarWorker> motorThread_;  // null unless it can move
};
