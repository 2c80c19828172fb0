#include "zar/cmcp/clientsubscriber.h"

#include <chrono>
#include <utility>

#include "base/tables/lookup.h"
#include "base/zartask/whilealive.h"

using Action = ZarCmcpClientSubscriberAction;

namespace {

/// Without people and pictures a meeting is worth little, so a subscription that nobody answers is asked for again, as
/// long as the membership lasts.
constexpr std::chrono::seconds kPause{3};

/// Why a server hasn't taken a subscription, as the log numbers it.
int failureOf(const ZarCmcpReply* reply) {
  constexpr int kNoDialog = 2, kClientError = 7, kOther = 8;
  constexpr std::pair<ZarCmcpResult, int> kNumbers[] = {{ZarCmcpResult::Ok, kNoDialog},
                                                        {ZarCmcpResult::PermissionDenied, 3},
                                                        {ZarCmcpResult::UnknownPackage, 4},
                                                        {ZarCmcpResult::UnknownResource, 5}};
  if (!reply) return ZarCmcpClientSubscriber::kNoResponse;
  const int other = ZarCmcpIsClientError(reply->result) ? kClientError : kOther;
  return ZarLookUp(static_cast<ZarCmcpResult>(reply->result), other, kNumbers);
}

}  // namespace

ZarCmcpClientSubscriber::ZarCmcpClientSubscriber(Origin origin, std::string package, std::string resource,
                                                 Listener listener)
    : ZarCmcpDialog(std::move(origin)),
      package_(std::move(package)),
      resource_(std::move(resource)),
      listener_(std::move(listener)) {}

// No queue is needed: each of its two commands is decided only when the one before has been answered.
bool ZarCmcpClientSubscriber::handle(Event event) {
  const auto alive = self();
  std::unique_lock guard(lock_);
  const auto step = ZarCmcpClientSubscriberStepOn(state_, event);
  if (!step) return false;
  const auto& actions = step->actions;
  state_ = step->next;
  guard.unlock();
  if ((actions.has(Action::SendSubscribe) && !sendSubscribe()) ||
      (actions.has(Action::SendUnsubscribe) && !sendUnsubscribe())) {
    handle(event == Event::SubscribeAnswered    ? Event::UnsubscribeFailed
           : actions.has(Action::SendSubscribe) ? Event::SubscribeUnanswered
                                                : Event::Abort);
    return false;
  }
  if (actions.has(Action::Release)) endpoint->remove(id);
  if (actions.has(Action::ReportFailure))
    ZAR_LOG(ZarSignalingLog, Warning, "%s: No subscription to %s of %s, subscribe failed with %d", peer(),
            package_.c_str(), resource_.c_str(), failure_);
  if (actions.has(Action::StartTimer)) {
    auto& clock = endpoint->clock();
    clock.callAt(clock.now() + kPause, ZarWhileAlive(alive, [](auto& self) { self.handle(Event::Retry); }));
  }
  if (actions.has(Action::ReportEnded)) listener_.ended(true);
  if (actions.has(Action::ReportEndedBadly)) listener_.ended(false);
  return true;
}

bool ZarCmcpClientSubscriber::sendSubscribe() {
  constexpr std::uint32_t kSeconds = 3600;
  return sendCommand(ZarCmcpSubscribe{.resource = {resource_}, .package = package_, .duration = kSeconds},
                     [this](const ZarCmcpReply* reply, const std::string&, bool noResponse) {
                       // An answer that is lost with its connection isn't needed once a notification has come.
                       const bool isTaken = establish(reply) || (!reply && remoteId != 0);
                       if (!isTaken) failure_ = failureOf(reply);
                       handle(isTaken      ? Event::SubscribeAnswered
                              : noResponse ? Event::SubscribeUnanswered
                                           : Event::SubscribeFailed);
                     }) != nullptr;
}

bool ZarCmcpClientSubscriber::sendUnsubscribe() {
  return sendCommand(ZarCmcpUnsubscribe{.resource = {resource_}, .package = package_},
                     [this](const ZarCmcpReply* reply, const std::string&, bool) {
                       handle(reply ? Event::UnsubscribeAnswered : Event::UnsubscribeFailed);
                     }) != nullptr;
}

ZarCmcpResult ZarCmcpClientSubscriber::process(const ZarCmcpCommand& command, ZarCmcpReply&) {
  const auto* notify = std::get_if<ZarCmcpNotify>(&command.payload);
  if (!notify) return ZarCmcpResult::ProtocolViolation;
  return handle(Event::NotifyReceived) ? listener_.notified(notify->event) : ZarCmcpResult::Ok;
}
