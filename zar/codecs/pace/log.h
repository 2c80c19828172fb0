#pragma once

#include "base/zarlog/log.h"

inline constinit ZarLogCategory ZarPaceLog{"ZarPace", "PACE related log"};
