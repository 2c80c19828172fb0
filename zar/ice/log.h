#pragma once

#include "base/zarlog/log.h"

inline constinit ZarLogCategory ZarIceLog{"ZarIce", "ICE, STUN and TURN"};
