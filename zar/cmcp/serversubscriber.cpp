#include "zar/cmcp/serversubscriber.h"

#include <atomic>
#include <utility>

#include "zar/cmcp/cmcpdialog.h"
#include "zar/cmcp/packages.h"
#include "zar/commands/dialogcalls.h"

using Result = ZarCmcpResult;

namespace {
constinit ZarLogCategory category{"ZarCmcpServerSubscriber", "CMCP Server Subscriber"};
}

struct ZarCmcpServerSubscriber final : ZarCmcpDialog<ZarCmcpServerSubscriber> {
  enum class State { Created, Attached, Provided, Ended };

  ZarCmcpServerSubscriber(Origin origin, std::string name, ZarCmcpSubscribe request,
                          ZarCmcpSubscriptionListener listener)
      : ZarCmcpDialog(std::move(origin)),
        name(std::move(name)),
        request(std::move(request)),
        listener(std::move(listener)) {}

  Result process(const ZarCmcpCommand& command, ZarCmcpReply&) {
    if (command.payload.index() == ZarCmcpCommand::kUnsubscribe) {
      ZarCmcpServerSubscriberEnd(*this);
      return Result::Ok;
    }
    if (command.payload.index() != ZarCmcpCommand::kSubscribe) return Result::ProtocolViolation;
    const auto package = ZarCmcpPackageFromName(request.package);
    auto expected = State::Created;
    if (!state.compare_exchange_strong(expected, package ? State::Attached : State::Provided)) return Result::Ok;
    const auto result = package ? attach(*package) : offer();
    if (result != Result::Ok) {
      state = State::Ended;
      endpoint->remove(id);
    }
    return result;
  }

  Result attach(ZarCmcpPackage package) {
    const bool found = !request.resource.empty() &&
                       ZarCmcpManagerAttachSubscriber(*endpoint, *remote, request.resource.front(), package, self());
    return found ? Result::Ok : Result::UnknownResource;
  }

  Result offer() { return listener.subscribe ? listener.subscribe(self(), name, request) : Result::UnknownPackage; }

  void onTunnelClosed() override { ZarCmcpServerSubscriberEnd(*this); }

  const std::string name;
  const ZarCmcpSubscribe request;
  const ZarCmcpSubscriptionListener listener;
  std::atomic<State> state{State::Created};
  ZarDialogCalls calls;

  struct Document {
    std::string resource, event;
    std::atomic<bool> isKnown{false};  ///< to the peer: it has answered
  };
  std::shared_ptr<Document> last;  ///< that was sent; for `calls.sends`
};

ZarCmcpManager::Opened ZarCmcpServerSubscriberCreate(const ZarCmcpManager::Opening& opening,
                                                     ZarCmcpSubscriptionListener listener) {
  return opening.endpoint.create<ZarCmcpServerSubscriber>(
      opening.remote, "", "", opening.sender, std::get<ZarCmcpSubscribe>(opening.command.payload), std::move(listener));
}

bool ZarCmcpServerSubscriberNotify(ZarCmcpServerSubscriber& subscriber, const std::string& resource,
                                   std::string event) {
  const auto& package = subscriber.request.package;
  // Events of the conference packages are written by this module, and need no check.
  if (!ZarCmcpPackageFromName(package) && !xml::isContent(event)) {
    ZAR_LOG(category, Error, "%s/%s: the event is not well-formed", subscriber.name.c_str(), package.c_str());
    return false;
  }
  const auto alive = subscriber.self();
  return subscriber.calls.run([&](const ZarSendReceipt& receipt) {
    // Compared with the last event only when its turn comes, since an earlier one that still waits may fail.
    const std::shared_ptr<ZarCmcpServerSubscriber::Document> document(
        new ZarCmcpServerSubscriber::Document{resource, std::move(event)});
    subscriber.calls.sends.post([alive, receipt, document] {
      const char *const name = alive->name.c_str(), *const package = alive->request.package.c_str();
      const char* const text = document->event.c_str();
      const auto& last = alive->last;
      const bool isRepeated =
          last && last->isKnown && last->resource == document->resource && last->event == document->event;
      if (document->event.empty() || isRepeated) {
        ZAR_LOG(category, Warning, "%s/%s: repeated notify: <%s>", name, package, text);
        receipt.fail();
        return;
      }
      ZAR_LOG(category, Debug, "%s/%s: sending notify: <%s>", name, package, text);
      const bool isSent = alive->sendCommand(ZarCmcpNotify{.resource = document->resource,
                                                           .package = alive->request.package,
                                                           .event = document->event,
                                                           .eTag = "dummyEtag"},
                                             [document](const ZarCmcpReply* reply, const std::string&, bool) {
                                               document->isKnown = reply != nullptr;
                                             }) != nullptr;
      if (isSent) alive->last = document;
      if (!isSent) receipt.fail();
    });
    return true;
  });
}

void ZarCmcpServerSubscriberEnd(ZarCmcpServerSubscriber& subscriber) {
  using State = ZarCmcpServerSubscriber::State;
  const auto alive = subscriber.self();
  const auto before = subscriber.state.exchange(State::Ended);
  subscriber.endpoint->remove(subscriber.id);
  if (before == State::Provided && subscriber.listener.ended)
    subscriber.listener.ended(alive, subscriber.name, subscriber.request);
}
