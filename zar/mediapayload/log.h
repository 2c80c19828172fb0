#pragma once

#include "base/zarlog/log.h"

inline constinit ZarLogCategory ZarMediaPayloadLog{"ZarMediaPayload", "RTP Payload Formatting"};
inline constinit ZarLogCategory ZarDelayDiffTrackerLog{"ZarDelayDiffTracker", "Delay Difference Calculation"};
inline constinit ZarLogCategory ZarAbaLog{"ZarAba", "Automatic Bandwidth Adjustment Framework"};
inline constinit ZarLogCategory ZarAbaAlgorithmLog{"ZarAbaAlgorithm", "Automatic Bandwidth Adjustment Algorithm"};
inline constinit ZarLogCategory ZarTfrcLossLog{"ZarTfrcLoss", "TCP-Friendly Rate Control Loss Event Rate Calculation"};
inline constinit ZarLogCategory ZarEnergyRankerLog{"ZarEnergyRanker", "Energy Ranker logging"};
