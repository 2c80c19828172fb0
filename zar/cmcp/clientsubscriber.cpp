#include "zar/cmcp/clientsubscriber.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/tables/lookup.h"
#include "base/zartask/handle.h"
#include "base/zartask/whilealive.h"

using Action = ZarCmcpClientSubscriberAction;
using Failure = ZarCmcpSubscribeFailure;

namespace {

/// The pause before a subscribe is repeated that wasn't answered, or met with a server's error. That goes on until the
/// subscription isn't wanted any more: a meeting is of little use without its roster and selection.
constexpr std::chrono::seconds kPause{3};
/// What is asked for. The server may grant less.
constexpr std::uint32_t kSeconds = 3600;

Failure failureOf(const ZarCmcpReply* reply) {
  constexpr std::pair<ZarCmcpResult, Failure> kRows[] = {{ZarCmcpResult::Ok, Failure::NoDialog},
                                                         {ZarCmcpResult::PermissionDenied, Failure::PermissionDenied},
                                                         {ZarCmcpResult::UnknownPackage, Failure::UnknownPackage},
                                                         {ZarCmcpResult::NotImplemented, Failure::UnknownPackage},
                                                         {ZarCmcpResult::UnknownResource, Failure::UnknownResource}};
  if (!reply) return Failure::NoResponse;
  const Failure other = ZarCmcpIsClientError(reply->result) ? Failure::ClientError : Failure::ServerError;
  return ZarLookUp(static_cast<ZarCmcpResult>(reply->result), other, kRows);
}

}  // namespace

ZarCmcpClientSubscriber::ZarCmcpClientSubscriber(Origin origin, std::string package, std::vector<std::string> resources,
                                                 Listener listener)
    : ZarCmcpDialog(std::move(origin)),
      package_(std::move(package)),
      resources_(std::move(resources)),
      listener_(std::move(listener)),
      seconds_(kSeconds) {}

std::shared_ptr<ZarCmcpClientSubscriber> ZarCmcpManagerCreateClientSubscription(ZarCmcpManager& manager,
                                                                                std::shared_ptr<ZarRemoteEntity> remote,
                                                                                std::string package,
                                                                                std::vector<std::string> resources,
                                                                                ZarCmcpNotificationListener listener) {
  auto subscriber =
      manager.create<ZarCmcpClientSubscriber>(std::move(remote), "", "", std::move(package), std::move(resources),
                                              ZarCmcpClientSubscriber::Listener{std::move(listener), [](bool) {}});
  subscriber->subscribe();  // repeated when it can't be sent, as when it isn't answered
  return ZarHandleConstruct(std::move(subscriber), [](ZarCmcpClientSubscriber& self) {
    if (!self.unsubscribe()) self.abort();
  });
}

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
    handle(actions.has(Action::SendSubscribe) ? Event::SubscribeUnanswered
           : event == Event::Unsubscribe      ? Event::Abort
                                              : Event::UnsubscribeFailed);
    return false;
  }
  if (actions.has(Action::Release)) endpoint->remove(id);
  if (actions.has(Action::ReportFailure)) {
    ZAR_LOG(ZarSignalingLog, Warning, "%s: No subscription to %s of %s, subscribe failed with %d", peer(),
            package_.c_str(), resources_.empty() ? "" : resources_.front().c_str(), static_cast<int>(failure_));
    if (listener_.failed) listener_.failed(failure_);
  }
  if (actions.has(Action::StartTimer)) {
    auto& clock = endpoint->clock();
    clock.callAt(clock.now() + kPause, ZarWhileAlive(alive, [](auto& self) { self.handle(Event::Retry); }));
  }
  if (actions.has(Action::SendRenewal)) sendRenewal();
  if (actions.has(Action::AwaitRenewal)) {
    // A third of the time, so that a renewal may be lost.
    auto& clock = endpoint->clock();
    const std::lock_guard again(lock_);
    clock.cancel(renewal_);
    renewal_ = clock.callAt(clock.now() + std::max(kPause, std::chrono::seconds(seconds_ / 3)),
                            ZarWhileAlive(alive, [](auto& self) { self.handle(Event::RenewalDue); }));
  }
  if (actions.has(Action::ReportEnded)) listener_.ended(true);
  if (actions.has(Action::ReportEndedBadly)) listener_.ended(false);
  return true;
}

bool ZarCmcpClientSubscriber::sendSubscribe() {
  remoteId = 0;  // of a former subscription
  return sendCommand(ZarCmcpSubscribe{.resource = resources_, .package = package_, .duration = kSeconds},
                     [this](const ZarCmcpReply* reply, const std::string&, bool noResponse) {
                       // An answer that is lost with its connection isn't needed once a notification has come.
                       const bool isTaken = establish(reply) || (!reply && remoteId != 0);
                       if (!isTaken) failure_ = failureOf(reply);
                       learnDuration(reply);
                       handle(isTaken                                          ? Event::SubscribeAnswered
                              : noResponse || failure_ == Failure::ServerError ? Event::SubscribeUnanswered
                                                                               : Event::SubscribeFailed);
                     }) != nullptr;
}

void ZarCmcpClientSubscriber::sendRenewal() {
  sendCommand(ZarCmcpSubscribe{.resource = resources_, .package = package_, .duration = kSeconds},
              [this](const ZarCmcpReply* reply, const std::string&, bool) { learnDuration(reply); });
}

void ZarCmcpClientSubscriber::learnDuration(const ZarCmcpReply* reply) {
  const auto* const ack = reply ? std::get_if<ZarCmcpSubscribeAck>(&reply->payload) : nullptr;
  if (ack && ack->duration != 0) seconds_ = std::min(ack->duration, kSeconds);
}

bool ZarCmcpClientSubscriber::sendUnsubscribe() {
  return sendCommand(ZarCmcpUnsubscribe{.resource = resources_, .package = package_},
                     [this](const ZarCmcpReply* reply, const std::string&, bool) {
                       handle(reply ? Event::UnsubscribeAnswered : Event::UnsubscribeFailed);
                     }) != nullptr;
}

ZarCmcpResult ZarCmcpClientSubscriber::process(const ZarCmcpCommand& command, ZarCmcpReply&) {
  const auto* notify = std::get_if<ZarCmcpNotify>(&command.payload);
  if (!notify) return ZarCmcpResult::ProtocolViolation;
  return handle(Event::NotifyReceived) ? listener_.notified(notify->resource, notify->event) : ZarCmcpResult::Ok;
}
