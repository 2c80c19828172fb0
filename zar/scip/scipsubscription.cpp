#include "zar/scip/scipsubscription_impl.h"

void ZarScipSubscription::processRequest(const std::string& sender, const ZarScipCommand& command,
                                         ZarScipReply& reply) {
  const auto self = std::static_pointer_cast<ZarScipSubscription>(shared_from_this());
  auto result = ZarScipResultCode::Ok;
  if (const auto* subscribe = std::get_if<ZarScipCommand::kSubscribe>(&command.payload); subscribe && !isTaken) {
    subscriber = {sender, subscribe->package, subscribe->resource};
    isTaken = true;
    result = listener.subscribed ? listener.subscribed(self) : ZarScipResultCode::NotImplemented;
    if (result != ZarScipResultCode::Ok && isTaken.exchange(false)) endpoint->remove(id);
  } else if (command.payload.index() == ZarScipCommand::kUnsubscribe) {
    end();
  } else {
    result = ZarScipResultCode::ProtocolViolation;
  }
  reply.result = static_cast<std::uint32_t>(result);
}

void ZarScipSubscription::end() {
  if (!isTaken.exchange(false)) return;
  endpoint->remove(id);
  if (listener.ended) listener.ended(std::static_pointer_cast<ZarScipSubscription>(shared_from_this()));
}

const ZarScipSubscriber& ZarScipSubscriptionGetSubscriber(const ZarScipSubscription& subscription) {
  return subscription.subscriber;
}

bool ZarScipSubscriptionSendNotify(ZarScipSubscription& subscription, std::string resource, std::string event) {
  if (!subscription.isTaken || !xml::isContent(event)) return false;
  return subscription.sendCommand(ZarScipNotify{.resource = std::move(resource),
                                                .package = subscription.subscriber.package,
                                                .event = std::move(event),
                                                .eTag = "dummyEtag"},
                                  nullptr) != nullptr;
}

void ZarScipSubscriptionEnd(ZarScipSubscription& subscription) { subscription.end(); }
