// The server's end of a subscription. A conference's own packages go to the peer's member; any other to a listener.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "zar/cmcp/cmcp.xsd.h"
#include "zar/cmcp/cmcpresult.h"

/// It doesn't expire, whatever duration the peer asks for.
struct ZarCmcpServerSubscriber;

/// Provides further packages. Called without a lock.
struct ZarCmcpSubscriptionListener {
  /// Takes the subscription, or refuses it. `name` is who the peer says it is.
  std::function<ZarCmcpResult(const std::shared_ptr<ZarCmcpServerSubscriber>&, const std::string& name,
                              const ZarCmcpSubscribe&)>
      subscribe{};
  /// Once for each that it has taken.
  std::function<void(const std::shared_ptr<ZarCmcpServerSubscriber>&, const std::string& name, const ZarCmcpSubscribe&)>
      ended{};
};

/// `event` is markup (see xml::isContent), and not empty. True when it was sent; a repetition of the last one isn't.
bool ZarCmcpServerSubscriberNotify(ZarCmcpServerSubscriber& subscriber, const std::string& resource, std::string event);

/// The peer isn't told.
void ZarCmcpServerSubscriberEnd(ZarCmcpServerSubscriber& subscriber);
