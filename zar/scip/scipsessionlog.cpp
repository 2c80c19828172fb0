// What the log tells of a session's steps.
#include <optional>
#include <string>
#include <string_view>

#include "zar/scip/scipsession_impl.h"

using Phase = ZarScipSessionState::Phase;
using Update = ZarScipSessionState::Update;
using Event = ZarScipSessionEvent;
using Action = ZarScipSessionAction;
using Step = ZarScipSessionStep;
using Result = ZarScipResultCode;

namespace {

constexpr const char* kPhaseNames[] = {
    "idle",         "initiating", "wait remote accept", "authorizing", "wait local answer", "wait local accept",
    "delay accept", "active",     "terminating",        "terminated"};
constexpr const char* kUpdateNames[] = {
    "idle", "initiating", "wait local answer", "wait local accept", "wait remote accept", "idle"};

/// Every line that fits a step is logged. In a text @ is the peer, # the session, $ the state before the step, and
/// < and > are the states of its incoming and its outgoing update.
struct Line {
  std::optional<Event::Kind> event;
  std::optional<Action> action;
  std::string_view text;
  Result result = Result::Ok;
  ZarLogLevel level = ZarLogLevel::Debug;
  std::optional<bool> reinitiates{};  ///< our re-initiate awaits its answer
};

constexpr auto kAny = std::nullopt;
constexpr auto kError = ZarLogLevel::Error;

constexpr Line kLines[] = {
    {Event::Initiate, kAny, "Initiate() called in an invalid state ($);No action for session # towards @",
     Result::InvalidState},
    {Event::Initiate, kAny, "Sending a new initiate for session # to @"},
    {Event::InitiateAcked, Action::StartRefresh, "Received an initiate-ack for session # from @"},
    {Event::InitiateAcked, Action::Release,
     "Processing a deferred Terminate upon receiving initiate-ack for session # from @"},
    {Event::InitiateFailed, Action::Release, "Terminating session # towards @ on initiate nack"},

    {Event::SetCapabilities, kAny, "SetLocalCapabilities called in an invalid state ($);No action to @",
     Result::InvalidState},
    {kAny, Action::SendUpdate, "SetLocalCapabilities called while session was being setup;Sending an update to @"},
    {kAny, Action::SendUpdateAnswer, "Incoming re-initiate pending; Sending an answer to @"},
    {Event::SetCapabilities, Action::SendReinitiate,
     "SetLocalCapabilities called while no outgoing update pending;Starting a new re-initiate to @"},
    {kAny, Action::SendAnswer, "Sent an answer to @"},
    {kAny, Action::SendUpdateAnswer, "Sent an answer to @"},
    {kAny, Action::SendAccept, "Sent an accept to @"},
    {kAny, Action::SendUpdateAccept, "Accepting the re-initiate towards @"},
    {kAny, Action::SendUpdateReject, "Rejecting the re-initiate towards @"},
    {kAny, Action::SendReinitiate, "Sent an initiate to @"},
    {Event::UpdateAcked, kAny, "Received an update-ack from @"},
    {Event::UpdateRefused, kAny, "Update-ack failed. Do reinit for @"},
    {Event::UpdateLost, kAny, "No response to Update for @"},
    {Event::ReinitiateFailed, kAny, "Received a re-initiate-ack from @"},
    {Event::ReinitiateRefused, kAny, "Received a re-initiate-ack from @"},
    {Event::ReinitiateLost, kAny, "No response received for re-initiate from @"},

    {Event::Terminate, kAny, "Terminate() called for session # towards @ in invalid state ($)", Result::InvalidState},
    {Event::Terminate, kAny, "Set state to terminating (@)"},
    {Event::Terminate, Action::AwaitAnswer, "Terminate() deferred for session # towards @"},
    {kAny, Action::SendTerminate, "Sent a terminate for session # to @"},
    {Event::Stop, Action::Release, "Stopped the session # towards @"},

    {kAny, Action::AskAdmission, "Received a new initiate for session # from @"},
    {kAny, Action::ReportShow, "Received a show command from @"},
    {kAny, Action::ReportOffer, "Received a re-initiate from @"},
    {Event::OfferReceived, kAny, "Received an initiate from @ in invalid state ($)", Result::InvalidState},
    {Event::OfferReceived, kAny, "Received an initiate from @ while shutting down", Result::ShuttingDown},
    {kAny, kAny, "Received a re-initiate in an invalid in update state (<) from @", Result::UpdateInProgress, kError},
    {kAny, kAny, "Received capabilities from @ that cannot be used", Result::CapabilitiesNotSupported, kError},
    {Event::RefreshReceived, kAny, "Received a refresh initiate from @"},
    {Event::RefreshReceived, kAny, "Received an initiate from @ in invalid state ($)", Result::InvalidState},
    {Event::AnswerReceived, Action::StoreRemote, "Received answer for the initiate from @", Result::Ok,
     ZarLogLevel::Debug, false},
    {Event::AnswerReceived, Action::StoreRemote, "Received answer for the re-initiate from @", Result::Ok,
     ZarLogLevel::Debug, true},
    {Event::AnswerReceived, kAny, "Received answer for the re-initiate in an invalid out update state (>) from @",
     Result::InvalidState, kError},
    {Event::AnswerReceived, kAny, "Received answer for the initiate in an invalid state ($) from @", Result::Busy,
     kError},
    {Event::AnswerReceived, kAny, "Processing a deferred Terminate upon receiving an answer from @",
     Result::ShuttingDown},
    {kAny, Action::ReportAccepted, "Received accept for the initiate from @"},
    {kAny, Action::ReportUpdateAccepted, "Received accept for the re-initiate from @"},
    {Event::AcceptReceived, kAny, "Received accept for the initiate in an invalid state ($) from @",
     Result::InvalidState, kError, false},
    {Event::AcceptReceived, kAny, "Received accept for the re-initiate in an invalid out update state (>) from @",
     Result::InvalidState, kError, true},
    {kAny, Action::ReportUpdateRejected, "Received reject for the re-initiate from @"},
    {Event::RejectReceived, Action::Release, "Received reject for the initiate from @, Terminating the session"},
    {Event::RejectReceived, kAny, "Received reject for the initiate in an invalid state ($) from @",
     Result::InvalidState, kError, false},
    {Event::RejectReceived, kAny, "Received reject for the re-initiate in an invalid out update state (>) from @",
     Result::InvalidState, kError, true},
    {Event::UpdateReceived, kAny, "Received update in an invalid state ($) from @", Result::InvalidState, kError},
    {Event::TerminateReceived, Action::Release, "Received terminate for session # from @, Terminating the session"},
    {kAny, Action::ReportOffer, "Calling RemoteUpdated with offer set to TRUE for @"},
    {kAny, Action::ReportRemoteUpdated, "Calling RemoteUpdated with offer set to FALSE for @"},
};

struct ReplyLine {
  Action action;
  bool isGood;
  std::string_view text;
};

constexpr ReplyLine kReplyLines[] = {
    {Action::SendInitiate, false, "Received an initiate-nack for session # from @"},
    {Action::SendAnswer, false, "Received an answer-nack from @"},
    {Action::SendAccept, true, "Received an accept-ack from @"},
    {Action::SendAccept, false, "Received an accept-nack from @"},
    {Action::SendTerminate, true, "Received a terminate-ack for session # from @"},
};

std::string expand(std::string_view pattern, const ZarScipSession& session) {
  const auto& state = session.state;
  std::string text;
  for (const char c : pattern) {
    if (c == '@')
      text += session.peer.uri;
    else if (c == '#')
      text += '[' + std::to_string(session.id) + '/' + std::to_string(session.remoteId) +
              (session.arrival ? "/incoming]" : "/outgoing]");
    else if (c == '$')
      text += kPhaseNames[static_cast<int>(state.phase)];
    else if (c == '<' || c == '>')
      text += kUpdateNames[static_cast<int>(c == '<' ? state.incoming : state.outgoing)];
    else
      text += c;
  }
  return text;
}

}  // namespace

ZarScipSession::~ZarScipSession() {
  ZAR_LOG(ZarScipSessionLog, Debug, "%s", expand("Destructing session # from @", *this).c_str());
}

void ZarScipSession::logReply(Action action, bool isGood) const {
  const std::lock_guard guard(calls.lock);
  for (const auto& line : kReplyLines)
    if (line.action == action && line.isGood == isGood)
      ZAR_LOG(ZarScipSessionLog, Debug, "%s", expand(line.text, *this).c_str());
}

void ZarScipSession::log(const Event& event, const Step& step) const {
  const bool reinitiates = state.outgoing == Update::Initiating;
  for (const Line& line : kLines) {
    const bool fits = line.event.value_or(event.kind) == event.kind && line.result == step.result &&
                      (!line.action || step.actions.has(*line.action)) &&
                      line.reinitiates.value_or(reinitiates) == reinitiates;
    if (fits && ZarScipSessionLog.passes(line.level))
      ZarLogWrite(ZarScipSessionLog, line.level, __FILE__, __LINE__, __func__, "%s", expand(line.text, *this).c_str());
  }
  if (event.kind == Event::SetCapabilities && step.next.postponed && step.actions.empty())
    ZAR_LOG(ZarScipSessionLog, Debug,
            "SetLocalCapabilities called while outgoing update pending;Postponing re-initiate towards %s",
            peer.uri.c_str());
  if (event.kind != Event::SetCapabilities && step.actions.has(Action::SendReinitiate))
    ZAR_LOG(ZarScipSessionLog, Debug, "Doing the postponed re-initiate towards %s", peer.uri.c_str());
  if (const bool isReported = step.actions.has(Action::ReportTerminated);
      isReported || step.actions.has(Action::ReportTerminateCompleted))
    ZAR_LOG(ZarScipSessionLog, Debug, "%s for the reason %s, reporting to SDK [%s]",
            expand("Terminating session # towards @", *this).c_str(), ZarSessionEndReasonGetName(step.reason),
            isReported ? "terminated" : "terminate completed");
}
