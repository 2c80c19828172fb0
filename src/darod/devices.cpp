#include "src/darod/devices.h"

#include "zar/deriduzuviz/localdevices.h"

namespace ovra5::core::conference {

LocalMonitor::LocalMonitor(std::string id, std::string name, std::shared_ptr<DarodLocalMonitor> monitor)
    : LocalDevice(std::move(id), std::move(name)), monitor_(std::move(monitor)) {}

LocalMonitor::Rect LocalMonitor::getScreenRect() const {
  const auto rect = DarodLocalMonitorGetScreenRect(*monitor_);
  return {rect.left, rect.top, rect.right, rect.bottom};
}

LocalWindowShare::LocalWindowShare(std::shared_ptr<DarodLocalWindowShare> window)
    : LocalDevice(DarodLocalWindowShareGetId(*window), DarodLocalWindowShareGetName(*window)),
      window_(std::move(window)) {}

std::string LocalWindowShare::getUpdatedName() const { return DarodLocalWindowShareGetUpdatedName(*window_); }

std::string LocalWindowShare::getApplicationName() const { return DarodLocalWindowShareGetApplicationName(*window_); }

}  // namespace ovra5::core::conference
