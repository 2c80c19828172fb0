// Subscriptions of peers to events of this side. Its functions are called by tests alone.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "zar/scip/scipresult.h"

/// One that has come in. The service keeps it until it ends.
struct ZarScipSubscription;

struct ZarScipSubscriber {
  std::string uri{}, package{};
  std::vector<std::string> resources{};
};

struct ZarScipSubscriptionListener {
  using Subscription = const std::shared_ptr<ZarScipSubscription>&;

  /// Ok takes it, anything else is the refusal.
  std::function<ZarScipResultCode(Subscription)> subscribed{};
  /// Once for one that was taken, whoever has ended it.
  std::function<void(Subscription)> ended{};
};

const ZarScipSubscriber& ZarScipSubscriptionGetSubscriber(const ZarScipSubscription& subscription);

/// `event` is markup (see xml::isContent). False when it is none, after the end, and when it can't be sent.
bool ZarScipSubscriptionSendNotify(ZarScipSubscription& subscription, std::string resource, std::string event);
void ZarScipSubscriptionEnd(ZarScipSubscription& subscription);
