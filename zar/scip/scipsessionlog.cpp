// What the log tells of a session's steps.
#include <optional>
#include <string>
#include <string_view>

#include "zar/scip/scipsession_impl.h"

using Phase = ZarScipSessionState::Phase;
using Update = ZarScipSessionState::Update;
using Event = ZarScipSessionEvent;
using Step = ZarScipSessionStep;
using Result = ZarScipResultCode;

namespace {

constexpr const char* kPhaseNames[] = {
    "idle",         "initiating", "wait remote accept", "authorizing", "wait local answer", "wait local accept",
    "delay accept", "active",     "terminating",        "terminated"};
constexpr const char* kUpdateNames[] = {
    "idle", "initiating", "wait local answer", "wait local accept", "wait remote accept", "idle"};

/// A step is told by every line that fits it. In a text @ is the peer, # the session, $ the state before the step, and
/// < and > are the states of its incoming and its outgoing update.
struct Line {
  std::optional<Event::Kind> event;
  unsigned action;
  std::string_view text;
  Result result = Result::Ok;
  ZarLogLevel level = ZarLogLevel::Debug;
};

constexpr auto kAny = std::nullopt;
constexpr auto kError = ZarLogLevel::Error;

constexpr Line kLines[] = {
    {Event::Initiate, 0, "Initiate() called in an invalid state ($);No action for session # towards @",
     Result::InvalidState},
    {Event::Initiate, 0, "Sending a new initiate for session # to @"},
    {Event::InitiateAcked, Step::StartRefresh, "Received an initiate-ack for session # from @"},
    {Event::InitiateAcked, Step::Release,
     "Processing a deferred Terminate upon receiving initiate-ack for session # from @"},
    {Event::InitiateFailed, Step::Release, "Terminating session # towards @ on initiate nack"},

    {Event::SetCapabilities, 0, "SetLocalCapabilities called in an invalid state ($);No action to @",
     Result::InvalidState},
    {kAny, Step::SendUpdate, "SetLocalCapabilities called while session was being setup;Sending an update to @"},
    {kAny, Step::SendUpdateAnswer, "Incoming re-initiate pending; Sending an answer to @"},
    {Event::SetCapabilities, Step::SendReinitiate,
     "SetLocalCapabilities called while no outgoing update pending;Starting a new re-initiate to @"},
    {kAny, Step::SendAnswer | Step::SendUpdateAnswer, "Sent an answer to @"},
    {kAny, Step::SendAccept, "Sent an accept to @"},
    {kAny, Step::SendUpdateAccept, "Accepting the re-initiate towards @"},
    {kAny, Step::SendUpdateReject, "Rejecting the re-initiate towards @"},
    {kAny, Step::SendReinitiate, "Sent an initiate to @"},
    {Event::UpdateAcked, 0, "Received an update-ack from @"},
    {Event::UpdateRefused, 0, "Update-ack failed. Do reinit for @"},
    {Event::UpdateLost, 0, "No response to Update for @"},
    {Event::ReinitiateFailed, 0, "Received a re-initiate-ack from @"},
    {Event::ReinitiateLost, 0, "No response received for re-initiate from @"},

    {Event::Terminate, 0, "Terminate() called for session # towards @ in invalid state ($)", Result::InvalidState},
    {Event::Terminate, 0, "Set state to terminating (@)"},
    {Event::Terminate, Step::AwaitAnswer, "Terminate() deferred for session # towards @"},
    {kAny, Step::SendTerminate, "Sent a terminate for session # to @"},
    {Event::Stop, Step::Release, "Stopped the session # towards @"},

    {kAny, Step::AskAdmission, "Received a new initiate for session # from @"},
    {kAny, Step::ReportShow, "Received a show command from @"},
    {kAny, Step::ReportOffer, "Received a re-initiate from @"},
    {Event::OfferReceived, 0, "Received an initiate from @ in invalid state ($)", Result::InvalidState},
    {Event::OfferReceived, 0, "Received an initiate from @ while shutting down", Result::ShuttingDown},
    {kAny, 0, "Received a re-initiate in an invalid in update state (<) from @", Result::UpdateInProgress, kError},
    {kAny, 0, "Received capabilities from @ that cannot be used", Result::CapabilitiesNotSupported, kError},
    {Event::RefreshReceived, 0, "Received a refresh initiate from @"},
    {Event::RefreshReceived, 0, "Received an initiate from @ in invalid state ($)", Result::InvalidState},
    {Event::AnswerReceived, 0, "Received answer for the re-initiate in an invalid out update state (>) from @",
     Result::InvalidState, kError},
    {Event::AnswerReceived, 0, "Received answer for the initiate in an invalid state ($) from @", Result::Busy, kError},
    {Event::AnswerReceived, 0, "Processing a deferred Terminate upon receiving an answer from @", Result::ShuttingDown},
    {kAny, Step::ReportAccepted, "Received accept for the initiate from @"},
    {kAny, Step::ReportUpdateAccepted, "Received accept for the re-initiate from @"},
    {Event::AcceptReceived, 0, "Received accept for the initiate in an invalid state ($) from @", Result::InvalidState,
     kError},
    {kAny, Step::ReportUpdateRejected, "Received reject for the re-initiate from @"},
    {Event::RejectReceived, Step::Release, "Received reject for the initiate from @, Terminating the session"},
    {Event::RejectReceived, 0, "Received reject for the initiate in an invalid state ($) from @", Result::InvalidState,
     kError},
    {Event::UpdateReceived, 0, "Received update in an invalid state ($) from @", Result::InvalidState, kError},
    {Event::TerminateReceived, Step::Release, "Received terminate for session # from @, Terminating the session"},
    {kAny, Step::ReportOffer, "Calling RemoteUpdated with offer set to TRUE for @"},
    {kAny, Step::ReportRemoteUpdated, "Calling RemoteUpdated with offer set to FALSE for @"},
};

struct ReplyLine {
  Step::Action action;
  bool isGood;
  std::string_view text;
};

constexpr ReplyLine kReplyLines[] = {
    {Step::SendInitiate, false, "Received an initiate-nack for session # from @"},
    {Step::SendAnswer, false, "Received an answer-nack from @"},
    {Step::SendAccept, true, "Received an accept-ack from @"},
    {Step::SendAccept, false, "Received an accept-nack from @"},
    {Step::SendTerminate, true, "Received a terminate-ack for session # from @"},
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

void ZarScipSession::logReply(Step::Action action, bool isGood) const {
  const std::lock_guard guard(calls.lock);
  for (const auto& line : kReplyLines)
    if (line.action == action && line.isGood == isGood)
      ZAR_LOG(ZarScipSessionLog, Debug, "%s", expand(line.text, *this).c_str());
}

void ZarScipSession::log(const Event& event, const Step& step) const {
  for (const Line& line : kLines) {
    const bool fits = line.event.value_or(event.kind) == event.kind && line.result == step.result &&
                      (!line.action || (step.actions & line.action));
    if (fits && ZarScipSessionLog.passes(line.level))
      ZarLogWrite(ZarScipSessionLog, line.level, __FILE__, __LINE__, __func__, "%s", expand(line.text, *this).c_str());
  }
  if (event.kind == Event::AnswerReceived && (step.actions & Step::StoreRemote))
    ZAR_LOG(ZarScipSessionLog, Debug, "Received answer for the %s from %s",
            state.outgoing == Update::Initiating ? "re-initiate" : "initiate", peer.uri.c_str());
  if (event.kind == Event::SetCapabilities && step.state.postponed && !step.actions)
    ZAR_LOG(ZarScipSessionLog, Debug,
            "SetLocalCapabilities called while outgoing update pending;Postponing re-initiate towards %s",
            peer.uri.c_str());
  if (event.kind != Event::SetCapabilities && (step.actions & Step::SendReinitiate))
    ZAR_LOG(ZarScipSessionLog, Debug, "Doing the postponed re-initiate towards %s", peer.uri.c_str());
  if (step.actions & (Step::ReportTerminated | Step::ReportTerminateCompleted))
    ZAR_LOG(ZarScipSessionLog, Debug, "%s for the reason %s, reporting to SDK [%s]",
            expand("Terminating session # towards @", *this).c_str(), ZarSessionEndReasonGetName(step.reason),
            step.actions & Step::ReportTerminated ? "terminated" : "terminate completed");
}
