// The renderer that shows a whole meeting by itself, as tiles in a window of the application.
#pragma once

#include <cstdint>
#include <memory>

#include "base/timer/clock.h"

struct DarodLocalRenderer;

struct DarodWindowedRendererSetup {
  std::uintptr_t viewId = 0;  ///< the X window that it fills
  std::shared_ptr<ovra5::Clock> clock{};
  std::uint32_t horizontalCropPercent = 40, verticalCropPercent = 25;
  bool isZoomable = true;
  bool hasLargeCameraControls = false;
};

/// It is paused. Null when there is no such window, or no display. If the window goes later, the renderer stays and
/// draws no more.
std::shared_ptr<DarodLocalRenderer> DarodLocalRendererGetFromBrowser(const DarodWindowedRendererSetup& setup);
