// A session's capabilities as the description that travels (SCEL), and back.
#pragma once

#include <optional>

#include "zar/records/media/capabilities.h"
#include "zar/scel/scel.xsd.h"

/// Nothing when any connection, address, key or source can't be used. The sources to receive are not part of it.
std::optional<ZarSessionCapabilities> ZarSessionCapabilitiesConstructFromScel(const ZarScelCapabilities& scel);

ZarScelCapabilities ZarScelCapabilitiesConstructFromGeneric(const ZarSessionCapabilities& capabilities);
