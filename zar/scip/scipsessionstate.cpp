#include "zar/scip/scipsessionstate.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

using State = ZarScipSessionState;
using Phase = State::Phase;
using Update = State::Update;
using Event = ZarScipSessionEvent;
using Actions = ovra5::rules::Actions<ZarScipSessionAction>;
using Step = ZarScipSessionStep;
using Result = ZarScipResultCode;
using Reason = ZarSessionEndReason;

namespace {

using enum ZarScipSessionAction;

bool isIn(const State& state, std::initializer_list<Phase> phases) {
  return std::find(phases.begin(), phases.end(), state.phase) != phases.end();
}

Step refuse(const State& state, Result result = Result::InvalidState) { return {state, {}, result}; }

Step enter(State state, Phase phase, Actions actions = {}) {
  state.phase = phase;
  return {state, std::move(actions)};
}

Step endSilently(const State& state, Result result = Result::Ok) {
  return {{.phase = Phase::Terminated}, state.phase == Phase::Terminated ? Actions() : Actions{Release}, result};
}

Step end(const State& state, Reason reason, Result result = Result::Ok) {
  Step step = endSilently(state, result);
  if (step.actions.has(Release))
    step.actions = {state.phase == Phase::Terminating ? ReportTerminateCompleted : ReportTerminated, Release};
  step.reason = reason;
  return step;
}

// ---- The owner's operations ----

Step setCapabilities(State state) {
  switch (state.phase) {
    case Phase::Authorizing:
    case Phase::WaitLocalAnswer:
      return enter(state, Phase::WaitLocalAccept, {SendAnswer});
    case Phase::DelayAccept:
      return enter(state, Phase::Active, {SendAnswer, SendAccept});
    case Phase::Initiating:
    case Phase::WaitRemoteAccept:
    case Phase::WaitLocalAccept:
    case Phase::Active:
      break;
    default:
      return refuse(state);
  }
  if (state.incoming == Update::WaitLocalAnswer) {
    state.incoming = Update::WaitLocalAccept;
    return {state, {SendUpdateAnswer}};
  }
  state.postponed = state.phase == Phase::Initiating || state.outgoing != Update::Idle;
  if (state.postponed) return {state};
  const bool active = state.phase == Phase::Active;
  state.outgoing = active ? Update::Initiating : Update::Updating;
  return {state, {active ? SendReinitiate : SendUpdate}};
}

Step accept(const State& state) {
  if (state.phase == Phase::WaitLocalAccept) return enter(state, Phase::Active, {SendAccept, StartRefresh});
  if (state.phase == Phase::Authorizing) return enter(state, Phase::DelayAccept, {StartRefresh});
  return refuse(state);
}

Step concludeUpdate(State state, ZarScipSessionAction send) {
  if (state.incoming != Update::WaitLocalAccept) return refuse(state);
  state.incoming = Update::Idle;
  return {state, {send}};
}

Step terminate(State state) {
  if (isIn(state, {Phase::Idle, Phase::Terminating, Phase::Terminated})) return refuse(state);
  state.terminateDeferred = state.phase == Phase::Initiating;
  return enter(state, Phase::Terminating, {state.terminateDeferred ? AwaitAnswer : SendTerminate});
}

Step admitted(const State& state) {
  if (state.phase == Phase::Authorizing) return enter(state, Phase::WaitLocalAnswer);
  if (state.phase == Phase::DelayAccept) return enter(state, Phase::Active, {SendAccept});
  return {state};
}

// ---- The peer's commands ----

Step offerReceived(State state, bool usable) {
  if (state.phase == Phase::Idle)
    return usable ? enter(state, Phase::Authorizing, {StoreRemote, AskAdmission})
                  : endSilently(state, Result::CapabilitiesNotSupported);
  if (state.phase != Phase::Active)
    return refuse(state, state.phase == Phase::Terminating ? Result::ShuttingDown : Result::InvalidState);
  if (!usable) return refuse(state, Result::CapabilitiesNotSupported);
  if (state.incoming != Update::Idle) return {state, {StoreRemote}, Result::UpdateInProgress};
  state.incoming = Update::WaitLocalAnswer;
  return {state, {StoreRemote, ReportOffer}};
}

Step refreshReceived(const State& state) {
  if (state.phase == Phase::Idle) return endSilently(state, Result::InvalidState);  // nobody would ever end it
  if (state.phase == Phase::Terminating) return refuse(state, Result::ShuttingDown);
  return isIn(state, {Phase::Authorizing, Phase::Terminated}) ? refuse(state) : Step{state};
}

Step answerReceived(State state, bool usable) {
  if (state.outgoing == Update::Initiating) {
    state.outgoing = Update::WaitRemoteAccept;  // the peer concludes also an answer that we can't use
    return usable ? Step{state, {StoreRemote, ReportRemoteUpdated}} : refuse(state, Result::CapabilitiesNotSupported);
  }
  if (state.outgoing != Update::Idle) return refuse(state);
  // To the same offer again. A peer whose answer is refused may end the session.
  if (state.phase == Phase::Active && state.repeated && usable) return {state, {StoreRemote, ReportRemoteUpdated}};
  if (state.terminateDeferred) return end(state, Reason::ConnectionFailure, Result::ShuttingDown);
  if (state.phase != Phase::Initiating) return refuse(state, Result::Busy);
  return usable ? enter(state, Phase::WaitRemoteAccept, {StoreRemote, ReportRemoteUpdated})
                : end(state, Reason::ProtocolViolation, Result::CapabilitiesNotSupported);
}

/// A peer needn't answer an offer that it rejects, or that changes nothing for it.
Step conclusionReceived(State state, bool accepted) {
  const bool isAnswered = state.outgoing == Update::WaitRemoteAccept;
  if (isAnswered || (state.outgoing == Update::Initiating && !state.repeated)) {
    state.outgoing = Update::Idle;
    if (accepted && !isAnswered) return {state, {ReportRemoteUpdated, ReportUpdateAccepted}};  // the last answer holds
    return {state, {accepted ? ReportUpdateAccepted : ReportUpdateRejected}};
  }
  if (state.phase == Phase::Initiating && !accepted) return end(state, Reason::RemoteReject);
  if (state.phase != Phase::WaitRemoteAccept) return refuse(state);
  return accepted ? enter(state, Phase::Active, {ReportAccepted}) : end(state, Reason::RemoteReject);
}

Step updateReceived(const State& state, bool usable) {
  if (!isIn(state, {Phase::WaitRemoteAccept, Phase::Authorizing, Phase::WaitLocalAccept})) return refuse(state);
  return usable ? Step{state, {StoreRemote, ReportRemoteUpdated}} : refuse(state, Result::CapabilitiesNotSupported);
}

Step terminateReceived(const State& state) {
  if (state.phase == Phase::Terminated) return refuse(state, Result::UnknownDialog);
  return state.phase == Phase::Terminating ? Step{state} : end(state, Reason::RemoteTerminated);
}

// ---- How our commands end ----

Step initiateAcked(const State& state) {
  if (state.terminateDeferred) return end(state, Reason::ConnectionFailure);
  return isIn(state, {Phase::Terminating, Phase::Terminated}) ? Step{state} : Step{state, {StartRefresh}};
}

Step reinitiateAcked(State state) {
  // A peer takes no offer before it has concluded the last one, so what is still to come is for this one.
  if (state.outgoing == Update::Initiating) state.repeated = false;
  return {state};
}

Step reinitiateFailed(State state, Event::Kind how) {
  state.lost = how != Event::ReinitiateFailed && state.outgoing == Update::Initiating;
  state.repeated = true;
  if (state.outgoing != Update::Updating) state.outgoing = Update::Idle;
  return {state};
}

/// Capabilities that were lost go out again only now: while the peer can't be reached, each attempt would fail.
Step peerHeard(State state) {
  state.postponed |= std::exchange(state.lost, false);
  return {state};
}

Step updateEnded(State state, Event::Kind how) {
  if (state.outgoing != Update::Updating) return {state};
  state.outgoing = Update::Idle;
  if (how == Event::UpdateRefused) state.postponed = true;  // the peer is probably active already: needs a reinitiate
  return how == Event::UpdateAcked ? Step{state, {ReportRemoteUpdated}} : Step{state};
}

Step dispatch(const State& state, const Event& event) {
  switch (event.kind) {
    case Event::Initiate:
      return state.phase == Phase::Idle ? enter(state, Phase::Initiating, {SendInitiate}) : refuse(state);
    case Event::SetCapabilities:
      return setCapabilities(state);
    case Event::Accept:
      return accept(state);
    case Event::AcceptUpdate:
      return concludeUpdate(state, SendUpdateAccept);
    case Event::RejectUpdate:
      return concludeUpdate(state, SendUpdateReject);
    case Event::Terminate:
      return terminate(state);
    case Event::Stop:
      return endSilently(state);
    case Event::Admitted:
      return admitted(state);
    case Event::ShowReceived:
      if (state.phase == Phase::Active) return {state, {ReportShow}};
      [[fallthrough]];
    case Event::OfferReceived:
      return offerReceived(state, event.usable);
    case Event::RefreshReceived:
      return refreshReceived(state);
    case Event::AnswerReceived:
      return answerReceived(state, event.usable);
    case Event::AcceptReceived:
    case Event::RejectReceived:
      return conclusionReceived(state, event.kind == Event::AcceptReceived);
    case Event::UpdateReceived:
      return updateReceived(state, event.usable);
    case Event::TerminateReceived:
      return terminateReceived(state);
    case Event::InitiateAcked:
      return initiateAcked(state);
    case Event::ReinitiateAcked:
      return reinitiateAcked(state);
    case Event::ReinitiateFailed:
    case Event::ReinitiateLost:
    case Event::ReinitiateRefused:
      return reinitiateFailed(state, event.kind);
    case Event::PeerHeard:
      return peerHeard(state);
    case Event::UpdateAcked:
    case Event::UpdateRefused:
    case Event::UpdateLost:
      return updateEnded(state, event.kind);
    case Event::InitiateFailed:
    case Event::Failed:
      break;
  }
  return end(state, event.reason);
}

}  // namespace

Step ZarScipSessionStepOn(const State& before, const Event& event) {
  Step step = dispatch(before, event);
  State& state = step.next;
  // Sends postponed capabilities as soon as no other update is under way.
  if (state.phase == Phase::Active && state.incoming == Update::Idle && state.outgoing == Update::Idle &&
      std::exchange(state.postponed, false)) {
    state.outgoing = Update::Initiating;
    step.actions.push_back(SendReinitiate);
  }
  if (step.actions.has(SendReinitiate)) state.lost = false;
  return step;
}

ZarSessionEndReason ZarScipSessionResultToReason(std::uint32_t result) {
  switch (static_cast<Result>(result)) {
    case Result::PermissionDenied:
      return Reason::RemoteReject;
    case Result::ShuttingDown:
      return Reason::RemoteTerminated;
    case Result::Busy:
      return Reason::RemoteIsBusy;
    case Result::Glare:
      return Reason::RejectedDueToGlare;
    default:
      return result >= 400 && result <= 499 ? Reason::MiscLocalError : Reason::MiscRemoteError;
  }
}
