#include "src/darod/connectmanager.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/log/log.h"
#include "zar/deriduzuviz/connector.h"

namespace ovra5::core::conference {
namespace {

using Params = DarodConferenceConnectParams;
using Events = VirezIzidiziraConnectionEvents;

struct ConnectKind {
  DarodConferenceConnectType type;
  std::vector<std::string Params::*> required;  // besides the host
  bool (*connect)(VirezIzidizira& connector, const Params& params, Events events);
};

const ConnectKind kKinds[] = {
    {DarodConferenceConnectType::Connect,
     {&Params::token, &Params::displayName, &Params::resourceId},
     [](VirezIzidizira& connector, const Params& p, Events events) {
       return VirezIzidiziraConnect(connector, p.host, p.token, p.displayName, p.resourceId, std::move(events));
     }},
    {DarodConferenceConnectType::AsGuest,
     {&Params::displayName, &Params::roomKey},
     [](VirezIzidizira& connector, const Params& p, Events events) {
       return VirezIzidiziraConnectToRoomAsGuest(connector, p.host, p.displayName, p.roomKey, p.roomPin,
                                                 std::move(events));
     }},
    {DarodConferenceConnectType::WithId,
     {&Params::userName, &Params::password, &Params::roomId},
     [](VirezIzidizira& connector, const Params& p, Events events) {
       return VirezIzidiziraConnectToRoomWithId(connector, p.host, p.userName, p.password, p.roomId, p.roomPin,
                                                std::move(events));
     }},
    {DarodConferenceConnectType::WithKey,
     {&Params::userName, &Params::password, &Params::roomKey},
     [](VirezIzidizira& connector, const Params& p, Events events) {
       return VirezIzidiziraConnectToRoomWithKey(connector, p.host, p.userName, p.password, p.roomKey, p.roomPin,
                                                 std::move(events));
     }},
    {DarodConferenceConnectType::WithTokenAndId,
     {&Params::userName, &Params::token, &Params::roomId},
     [](VirezIzidizira& connector, const Params& p, Events events) {
       return VirezIzidiziraConnectToRoomWithTokenAndId(connector, p.host, p.userName, p.token, p.roomId, p.roomPin,
                                                        std::move(events));
     }},
    {DarodConferenceConnectType::WithTokenAndKey,
     {&Params::userName, &Params::token, &Params::roomKey},
     [](VirezIzidizira& connector, const Params& p, Events events) {
       return VirezIzidiziraConnectToRoomWithTokenAndKey(connector, p.host, p.userName, p.token, p.roomKey, p.roomPin,
                                                         std::move(events));
     }},
};

const ConnectKind* findKind(const Params& params) {
  const auto kind = std::find_if(std::begin(kKinds), std::end(kKinds),
                                 [&](const ConnectKind& each) { return each.type == params.connectType; });
  if (kind == std::end(kKinds)) {
    KT_LOG(logLevel::Error, "Darod Conference Connect Type NG !");
    return nullptr;
  }
  const bool isComplete = std::none_of(kind->required.begin(), kind->required.end(),
                                       [&](const auto member) { return (params.*member).empty(); });
  return isComplete ? kind : nullptr;
}

/// The application knows the stack's reasons up to this number; all others are one to it.
constexpr int kLastKnownReason = 6, kOtherReason = 999;

template <class Reason>
int codeOf(Reason reason) {
  const int code = static_cast<int>(reason);
  return code >= 0 && code <= kLastKnownReason ? code : kOtherReason;
}

template <class Result>
std::function<void()> makeReport(const rxcpp::subjects::subject<std::shared_ptr<Result>>& stream, int code = 0) {
  return [stream, code] { stream.on_next(std::make_shared<Result>(code)); };
}

using Action = ConferenceAttempt::Action;
using Event = ConferenceAttempt::Event;
using State = ConferenceAttempt::State;

const rules::Transition<State, Event, Action> kTransitions[] = {
    {Event::Connected, State::Connecting, State::Connected, {Action::Report}},
    {Event::Connected, State::Cancelled, State::Unwanted, {Action::Leave}},
    {Event::Failed, {State::Connecting, State::Leaving}, State::Over, {Action::Report}},
    {Event::Failed, {State::Cancelled, State::Unwanted}, State::Over},
    {Event::Disconnected, {State::Connecting, State::Leaving}, State::Over, {Action::Report}},
    {Event::Disconnected, {State::Cancelled, State::Unwanted}, State::Over},
    {Event::Leave, State::Connecting, State::Cancelled, {Action::Cancel}},
    {Event::Leave, State::Connected, State::Leaving, {Action::Leave}},
    {Event::Leave, State::Unwanted, State::Unwanted, {Action::Leave}},
    {Event::LeaveRefused, State::Leaving, State::Connected},
};

}  // namespace

ConferenceAttempt::Step ConferenceAttempt::stepOn(State state, Event event) {
  return rules::stepOn(kTransitions, state, event).value_or(Step{state});
}

void DarodConnectManager::start() {
  {
    const std::lock_guard lock(mutex_);
    attempts_.clear();
  }
  updateIsFreeToConnect();
}

bool DarodConnectManager::connect(DarodRun& run, const DarodConferenceConnectParams& params) {
  const bool isAccepted = startAttempt(run, params);
  KT_LOG(isAccepted ? logLevel::Debug : logLevel::Error, "Darod Conference Connect Run %s !",
         isAccepted ? "Success" : "Failed");
  return isAccepted;
}

bool DarodConnectManager::startAttempt(DarodRun& run, const DarodConferenceConnectParams& params) {
  const ConnectKind* const kind = findKind(params);
  if (!kind) return false;
  // The stack may answer before its call returns, so the attempt is in place by then.
  const auto attempt = std::make_shared<Attempt>();
  {
    const std::lock_guard lock(mutex_);
    attempts_.push_back(attempt);
  }
  updateIsFreeToConnect();
  Events events;
  events.onConnected = run.callback(
      params.isLobbyConnect ? "RxDeridUzuviz::onConnectedByLobbyConnect() :" : "RxDeridUzuviz::onConnected() :",
      [this, attempt, report = makeReport(params.isLobbyConnect ? connectedByLobbyConnect : connected)](DarodRun& now) {
        const auto step = advance(now, *attempt, Event::Connected);
        if (step.actions.has(Action::Report)) now.publish(report);
        // Posted, because this is still within the stack's own report of success.
        if (step.actions.has(Action::Leave)) now.publish([this, &now, attempt] { leave(now, *attempt); });
      });
  events.onFailed = run.callback(
      "RxDeridUzuviz::onConnectFailed() :", [this, attempt](DarodRun& now, VirezIzidiziraFailReason reason) {
        KT_LOG(logLevel::Error, "RxDeridUzuviz::onConnectFailed() : reason = %d", static_cast<int>(reason));
        finish(now, attempt, Event::Failed, makeReport(connectFailed, codeOf(reason)));
      });
  events.onDisconnected = run.callback(
      "RxDeridUzuviz::onDisconnected() :", [this, attempt](DarodRun& now, VirezIzidiziraDisconnectReason reason) {
        KT_LOG(logLevel::Error, "RxDeridUzuviz::onDisconnected() : reason = %d", static_cast<int>(reason));
        finish(now, attempt, Event::Disconnected, makeReport(disconnected, codeOf(reason)));
      });
  if (kind->connect(run.connector(), params, std::move(events))) return true;
  forget(attempt);
  return false;
}

void DarodConnectManager::disconnect(DarodRun& run) {
  std::vector<AttemptPtr> attempts;
  {
    const std::lock_guard lock(mutex_);
    attempts = attempts_;
  }
  for (const auto& attempt : attempts) leave(run, *attempt);
}

void DarodConnectManager::leave(DarodRun& run, Attempt& attempt) {
  const auto step = advance(run, attempt, Event::Leave);
  if (step.actions.has(Action::Cancel)) {
    VirezIzidiziraCancelConnect(run.connector());
  } else if (step.actions.has(Action::Leave)) {
    if (!VirezIzidiziraDisconnect(run.connector())) advance(run, attempt, Event::LeaveRefused);
  } else if (step.next == State::Leaving) {
    KT_LOG(logLevel::Error, "VirezIzidiziraDisconnect is already called.");
  }
}

ConferenceAttempt::Step DarodConnectManager::advance(DarodRun& run, Attempt& attempt, Event event) {
  const std::lock_guard lock(mutex_);
  const auto step = ConferenceAttempt::stepOn(attempt.state, event);
  attempt.state = step.next;
  // Published under the lock, or two threads could publish in the wrong order and leave the older value.
  run.isInMeeting.on_next(std::any_of(attempts_.begin(), attempts_.end(),
                                      [](const AttemptPtr& each) { return each->state == State::Connected; }));
  return step;
}

void DarodConnectManager::finish(DarodRun& run, const AttemptPtr& attempt, Event event, std::function<void()> report) {
  const auto step = advance(run, *attempt, event);
  onMeetingOver_(run);
  if (step.actions.has(Action::Report)) run.publish(std::move(report));
  run.publish([this, attempt] { forget(attempt); });
}

void DarodConnectManager::forget(const AttemptPtr& attempt) {
  {
    const std::lock_guard lock(mutex_);
    std::erase(attempts_, attempt);
  }
  updateIsFreeToConnect();
}

/// Connections begin and end on different threads, so the value may change while it is being published. It is then
/// published again.
void DarodConnectManager::updateIsFreeToConnect() {
  const auto now = [this] {
    const std::lock_guard lock(mutex_);
    return attempts_.empty();
  };
  bool told = false;
  do {
    told = now();
    isFreeToConnect.on_next(told);
  } while (told != now());
}

}  // namespace ovra5::core::conference
