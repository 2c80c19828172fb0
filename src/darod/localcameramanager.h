// Cameras, and the quality they are captured with.
#pragma once

#include "src/darod/localdevicemanager.h"

namespace ovra5::core::conference {

class DarodLocalCameraManager : public DarodLocalFrameDeviceManager<CameraKind> {
 public:
  explicit DarodLocalCameraManager(const rxcpp::observe_on_one_worker& coordination)
      : DarodLocalFrameDeviceManager(coordination), m_coordination(coordination) {}

  /// The most that any camera is captured with: the selected one now, others once they are selected.
  const rxcpp::subjects::behavior<CaptureQuality> maxQuality{CaptureQuality{{1920, 1080}, 30}};

  void start(DarodRun& run);

 private:
  void applyQuality(const Device& camera, const CaptureQuality& quality) const;

  const rxcpp::observe_on_one_worker m_coordination;
};

}  // namespace ovra5::core::conference
