// The screens and windows of the X server that $DISPLAY names.
#pragma once

#include <memory>

#include "platform/screen/screen.h"

// Watchers for the two managers. The lists are empty while there is no server.

std::unique_ptr<ZarActivity> ZarDesktopWatchScreens(std::shared_ptr<ZarScreenManager::List> list);

/// The windows that the window manager lists, without its panels, menus and the desktop; where there is no window
/// manager, those that are mapped.
std::unique_ptr<ZarActivity> ZarDesktopWatchWindows(std::shared_ptr<ZarWindowCapturerManager::List> list);
