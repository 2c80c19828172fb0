// In the shaper's lines "p-delay" is the drain delay and "a-delay" the age of the oldest packet; rates are kbit/s.
#pragma once

#include "base/zarlog/log.h"

// These are constant-initialised, so they are ready before dynamic initialisation runs, and
// `inline` makes each of them one object in the whole program.
inline constinit ZarLogCategory ZarRateShaperLog{"ZarRateShaper", "Tx bit rate shaper"};
inline constinit ZarLogCategory ZarRateShaperSendLog{"ZarRateShaperSend", "Packets sent by bit rate shaper"};
// Has refusals on feeding, drops on release and the moves of the drop level. Packets erased inside
// a queue are logged under the next category.
inline constinit ZarLogCategory ZarRateShaperDropLog{"ZarRateShaperDrop", "Packets dropped by bit rate shaper"};
inline constinit ZarLogCategory ZarRateShaperCleanLog{"ZarRateShaperClean", "Packets cleaned from rate shaper queue"};
inline constinit ZarLogCategory ZarRateShaperFeedLog{"ZarRateShaperFeed", "Packets fed to the rate shaper"};
inline constinit ZarLogCategory ZarRateShaperTimerLog{"ZarRateShaperTimer", "Rate Shaper timer"};
inline constinit ZarLogCategory ZarRateShaperWatchLog{"ZarRateShaperWatch", "Rate Shaper watch for bandwidth change"};
inline constinit ZarLogCategory ZarRateShaperSeqNumLog{"ZarRateShaperSeqNum", "Sequence number tracking"};
inline constinit ZarLogCategory ZarRateShaperThreshLog{"ZarRateShaperThresh", "Thresholds registered by user"};
// Written at most twice a second, and not while the queues are empty, as the check runs on the
// timer's wakings.
inline constinit ZarLogCategory ZarRateShaperDelayStatsLog{"ZarRateShaperDelayStats", "Delay statistics"};
inline constinit ZarLogCategory ZarRateTrackerLog{"ZarRateTracker", "Rate tracker and calculator"};
inline constinit ZarLogCategory ZarFrameRateTrackerLog{"ZarFrameRateTracker", "Frame rate tracker and calculator"};
// A frame is called relayed or dropped by the fate of its last packet alone.
inline constinit ZarLogCategory ZarFrameTrackerLog{"ZarFrameTracker", "Tracker of relayed/dropped frames"};
inline constinit ZarLogCategory ZarBandwidthManagerLog{"ZarBandwidthManager", "Bandwidth Manager"};
