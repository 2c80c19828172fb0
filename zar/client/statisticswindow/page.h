// Where the statistics window puts its texts.
#pragma once

#include "platform/scene/scene.h"
#include "zar/client/statisticswindow/cells.h"

/// The first row in sight of each list: the three that send, then the three that receive.
using ZarStatisticsScrolling = std::array<std::size_t, 6>;

/// Each list is tagged with its index in `scrolling`, which is limited so that no list ends before its box does.
/// `scale` is in pixels for each point.
ZarScene ZarStatisticsWindowLayout(const ZarStatisticsCells& cells, ZarVideoSize size, double scale,
                                   ZarStatisticsScrolling& scrolling);
