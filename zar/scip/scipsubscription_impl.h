#pragma once

#include <atomic>

#include "zar/scip/scipdialog.h"
#include "zar/scip/scipsubscription.h"

struct ZarScipSubscription final : ZarCommandDialog<ZarScipTraits> {
  ZarScipSubscription(Origin origin, ZarScipSubscriptionListener listener)
      : ZarCommandDialog(std::move(origin)), listener(std::move(listener)) {}

  void processRequest(const std::string& sender, const ZarScipCommand& command, ZarScipReply& reply) override;
  void end();

  const ZarScipSubscriptionListener listener;
  ZarScipSubscriber subscriber;  // what its first command says
  std::atomic<bool> isTaken{false};
};
