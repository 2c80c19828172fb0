// Cameras, and the quality they are captured with.
#pragma once

#include "src/darod/localdevicemanager.h"

namespace ovra5::core::conference {

class DarodLocalCameraManager : public DarodLocalFrameDeviceManager<CameraKind> {
 public:
  explicit DarodLocalCameraManager(const rxcpp::observe_on_one_worker& coordination)
      : DarodLocalFrameDeviceManager(coordination), coordination_(coordination) {}

  /// The most that any camera is captured with: the selected one soon, others once they are selected. Outlives a stop.
  void changeVideoQuality(const CaptureQuality& quality) const;
  CaptureQuality videoQuality() const { return requestedVideoQuality_.get_value(); }

  void start(DarodRun& run);

 private:
  void applyVideoQuality(const Device& camera, const CaptureQuality& quality) const;

  const rxcpp::observe_on_one_worker coordination_;
  const rxcpp::subjects::behavior<CaptureQuality> requestedVideoQuality_{CaptureQuality{{1920, 1080}, 30}};
};

}  // namespace ovra5::core::conference
