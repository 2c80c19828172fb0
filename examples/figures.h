// The engine's statistics, as lines for people.
#pragma once

#include <string>
#include <vector>

#include "ktlite/statistics.h"

/// One line for each stream that is sent or received.
std::vector<std::string> describe(const KtDarodStatisticsInfo& statistics);
