// Monitors and windows of this computer. zar/deriduzuviz/localdevices.h and videosource.h have their other operations.
//
// They report Started, ConfigureSuccess, Stopped and ConfigureError, and Error when a capture breaks off; a window also
// Suspended and Unsuspended.
#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "platform/screen/screen.h"
#include "zar/deriduzuviz/devices/videosource.h"

std::shared_ptr<DarodLocalMonitor> DarodLocalMonitorConstruct(const std::shared_ptr<DarodDeviceHost>& host,
                                                              std::shared_ptr<ZarScreen> screen);
/// By its id. False once the monitor is disabled.
bool DarodLocalMonitorIsScreen(const DarodLocalMonitor& monitor, const ZarScreen& screen);
/// When it is that screen: takes its new name and rectangle, and begins a running capture anew.
bool DarodLocalMonitorUpdateIfScreen(DarodLocalMonitor& monitor, std::shared_ptr<ZarScreen> screen);

std::shared_ptr<DarodLocalWindowShare> DarodLocalWindowShareConstruct(const std::shared_ptr<DarodDeviceHost>& host,
                                                                      std::shared_ptr<ZarWindowCapturer> capturer);
/// False once the share is disabled.
bool DarodLocalWindowShareIsWindowCapturer(const DarodLocalWindowShare& window, const ZarWindowCapturer& capturer);
/// "Preview" until it is set.
std::string DarodLocalWindowShareGetPreviewLabel(const DarodLocalWindowShare& window);

// What a share offers its encoders: its picture fitted into bounds, also when its size changes. An interval of 0 is
// refused.
bool DarodLocalMonitorSetBoundsConstraints(DarodLocalMonitor& monitor, const DarodFrameBounds& bounds);
bool DarodLocalWindowShareSetBoundsConstraints(DarodLocalWindowShare& window, const DarodFrameBounds& bounds);

// ---- Called by tests alone ----

void DarodLocalWindowShareSetPreviewLabel(DarodLocalWindowShare& window, const std::string& label);

struct DarodDiscreteFrames {
  std::chrono::nanoseconds maxFrameInterval{}, frameInterval{};
  std::uint32_t width = 0, height = 0;
  float scaleFactor = 1;  ///< the size is divided by it
};
// In place of the bounds: one size, which follows the picture's when that changes. An interval of 0 is refused.
bool DarodLocalMonitorSetDiscreteConstraints_(DarodLocalMonitor& monitor, const DarodDiscreteFrames& frames);
bool DarodLocalWindowShareSetDiscreteConstraints_(DarodLocalWindowShare& window, const DarodDiscreteFrames& frames);
