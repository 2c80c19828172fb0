// What calls and rooms take from their endpoint.
#pragma once

#include "zar/client/sessioncontrol.h"
#include "zar/client/usermediaendpoint.h"

/// With a new participant id; the owner's part is left empty.
ZarMediaSessionSetUp ZarUserMediaEndpointGetSessionSetUp(const ZarUserMediaEndpoint& endpoint);
std::shared_ptr<ovra5::Clock> ZarUserMediaEndpointGetClock(const ZarUserMediaEndpoint& endpoint);
std::vector<ZarLocalConnection> ZarUserMediaEndpointGetLocalDescriptions(const ZarUserMediaEndpoint& endpoint);

/// Hears when the machine's interfaces have changed: a moment later, and once for changes that come together.
class ZarNetworkListener {
 public:
  virtual ~ZarNetworkListener() = default;
  /// On the clock's thread.
  virtual void networkChanged() = 0;
};
void ZarUserMediaEndpointAddNetworkListener(ZarUserMediaEndpoint& endpoint, std::weak_ptr<ZarNetworkListener> listener);
