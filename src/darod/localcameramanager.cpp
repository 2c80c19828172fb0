#include "src/darod/localcameramanager.h"

namespace ovra5::core::conference {

void DarodLocalCameraManager::start(DarodRun& run) {
  DarodLocalFrameDeviceManager::start(run);
  selected.get_observable()
      .combine_latest(m_coordination, maxQuality.get_observable().distinct_until_changed())
      .subscribe(run.lifetime, run.callback([this](DarodRun&, const Device& camera, const CaptureQuality& quality) {
        if (camera.handle) applyQuality(camera, quality);
      }));
}

void DarodLocalCameraManager::applyQuality(const Device& camera, const CaptureQuality& quality) const {
  // This virtual camera stops working when it is constrained.
  if (camera.model->getName().find("ManyCam") != std::string::npos) return;
  if (quality.frameRate == 0) return;
  const bool isSet = DarodLocalCameraSetMaxConstraint(*camera.handle, quality.size.width, quality.size.height,
                                                      std::chrono::nanoseconds(1000000000 / quality.frameRate));
  KT_LOG(logLevel::Info, "Local Camera Video Quality Changed: %u, %u, %u, %s", quality.size.width, quality.size.height,
         quality.frameRate, isSet ? "succeeded" : "failed");
  watch->quality.on_next(quality);
}

}  // namespace ovra5::core::conference
