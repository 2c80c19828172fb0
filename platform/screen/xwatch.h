// What the X server has to share. Only this module includes it.
#pragma once

#include "platform/screen/screen.h"

// Each keeps its part of the list up to date until the waiter is stopped.
void ZarXWatchScreens(ZarWaiter& waiter, ZarScreenManager::List& list);
void ZarXWatchWindows(ZarWaiter& waiter, ZarWindowCapturerManager::List& list);
