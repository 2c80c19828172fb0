// The log categories of media connections.
#pragma once

#include "base/zarlog/log.h"

inline constinit ZarLogCategory ZarMediaConnectionLog{"ZarMediaConnection", "Media connections"};
inline constinit ZarLogCategory ZarMediaPacketLog{"ZarMediaPayload", "Header extensions of received packets"};
