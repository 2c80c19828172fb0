// What calls and rooms take from their endpoint.
#pragma once

#include "zar/client/sessioncontrol.h"
#include "zar/client/usermediaendpoint.h"

/// With a new participant id; the owner's part is left empty.
ZarMediaSessionSetUp ZarUserMediaEndpointGetSessionSetUp(const ZarUserMediaEndpoint& endpoint);
std::shared_ptr<ovra5::Clock> ZarUserMediaEndpointGetClock(const ZarUserMediaEndpoint& endpoint);
std::vector<ZarLocalConnection> ZarUserMediaEndpointGetLocalDescriptions(const ZarUserMediaEndpoint& endpoint);
