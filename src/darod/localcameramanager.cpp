#include "src/darod/localcameramanager.h"

namespace ovra5::core::conference {

void DarodLocalCameraManager::changeVideoQuality(const CaptureQuality& quality) const {
  KT_LOG(logLevel::Debug, "changeVideoQuality() called. maxWidth = %u, maxHeight = %u, maxFrameRate = %u",
         quality.size.width, quality.size.height, quality.frameRate);
  requestedVideoQuality_.on_next(quality);
}

void DarodLocalCameraManager::start(DarodRun& run) {
  DarodLocalFrameDeviceManager::start(run);
  selected.get_observable()
      .combine_latest(coordination_, requestedVideoQuality_.get_observable().distinct_until_changed())
      .subscribe(run.lifetime, run.callback([this](DarodRun&, const Device& camera, const CaptureQuality& quality) {
        if (camera.handle) applyVideoQuality(camera, quality);
      }));
}

void DarodLocalCameraManager::applyVideoQuality(const Device& camera, const CaptureQuality& quality) const {
  // This virtual camera stops working when it is constrained.
  if (camera.model->getName().find("ManyCam") != std::string::npos) return;
  if (quality.frameRate == 0) return;
  const auto interval = std::chrono::nanoseconds(std::chrono::seconds(1)) / quality.frameRate;
  DarodLocalCameraSetMaxConstraint(*camera.handle, quality.size.width, quality.size.height, interval);
  watch->quality.on_next(quality);
}

}  // namespace ovra5::core::conference
