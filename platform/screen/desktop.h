// The screens and windows of this computer's desktop: those of the X server that $DISPLAY names, or what a Wayland
// desktop lets the person choose.
#pragma once

#include <memory>

#include "platform/screen/screen.h"

// Watchers for the two managers. The lists are empty while there is no server.
//
// On a Wayland desktop one entry stands for all screens, and one for all windows if the desktop shares windows. Which
// one it is the person says there, when it is captured; a refusal ends the capture, and the entry goes and comes back.

std::unique_ptr<ZarActivity> ZarDesktopWatchScreens(std::shared_ptr<ZarScreenManager::List> list);

/// The X server's are those that the window manager lists, without its panels, menus and the desktop; where there is no
/// window manager, those that are mapped.
std::unique_ptr<ZarActivity> ZarDesktopWatchWindows(std::shared_ptr<ZarWindowCapturerManager::List> list);
