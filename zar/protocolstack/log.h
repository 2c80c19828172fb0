// The log categories of signalling.
#pragma once

#include "base/zarlog/log.h"

inline constinit ZarLogCategory ZarSignalingLog{"ZarSignaling", "Signaling"};
inline constinit ZarLogCategory ZarProtocolStackStatsLog{"ZarProtocolStackStats",
                                                         "Protocol stack transaction statistics"};
inline constinit ZarLogCategory ZarProtocolStackRttLog{"ZarProtocolStackRtt",
                                                       "Protocol stack round-trip time statistics"};
inline constinit ZarLogCategory ZarProtocolStackObjectsLog{"ZarProtocolStackObjects", "Protocol stack object tracking"};
