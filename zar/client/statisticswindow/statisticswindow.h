// "Client Statistics": a window on the desktop with the bandwidths of one room and a row for each encoder and decoder.
// Until it is first shown it has no thread, and needs no display. Any thread may call.
#pragma once

#include <functional>
#include <memory>

#include "base/timer/clock.h"
#include "zar/client/statisticswindow/cells.h"

/// Dropping the last reference stops it.
struct ZarStatisticsWindow;

/// It is hidden. While it is shown, `read` is called once a second on the window's thread.
std::shared_ptr<ZarStatisticsWindow> ZarStatisticsWindowStart(std::function<ZarStatisticsFigures()> read,
                                                              std::shared_ptr<ovra5::Clock> clock);
/// For good. It waits for a `read` that is running, and then lets go of that function.
void ZarStatisticsWindowStop(ZarStatisticsWindow& window);

// ---- Called by tests alone ----

/// False without a display, and after the stop.
bool ZarStatisticsWindowShow(ZarStatisticsWindow& window);
/// As when the user closes it.
void ZarStatisticsWindowHide(ZarStatisticsWindow& window);

/// What it has shown last.
ZarStatisticsCells ZarStatisticsWindowGetCells(const ZarStatisticsWindow& window);
