#include "src/conference/outgoingrequest.h"

#include <stdexcept>
#include <utility>

#include "src/conference/signallinglog.h"
#include "src/conference/signallingsession.h"

namespace ovra5 {

using signalling::Result;

namespace {

Result refuseWithoutConnection() {
  KT_LOG(logLevel::Error, "No Connect To Conference Server.");
  return Result::NoConnection;
}

/// Sends over the connection that the caller has checked. The session may have another one by now, or have ended.
Result transmit(SignallingSession& session, const SignallingSession::Snapshot& snapshot, const RequestSpec& spec,
                const std::string& name, Envelope envelope) {
  const auto inLog = spec.way == RequestSpec::Way::Unlogged ? InLog::Omitted : InLog::Shown;
  const auto error = send(*snapshot.connection, std::move(envelope), inLog);
  if (!error) return Result::Done;
  logError(name + ' ' + spec.refusal.sendError, error);
  // A leave may have overtaken it. Whoever leaves needn't hear of it.
  const auto now = session.snapshot();
  const bool isOver = now.isEnding || now.meeting != snapshot.meeting;
  if (const auto sink = session.eventSink(); sink && !isOver)
    sink->tell(&IClientEventSink::onAsyncError, spec.failure.record({}, describeError(error)));
  return Result::SendFailed;
}

}  // namespace

void Outgoing::refuse(Result outcome, const char* why) {
  KT_LOG(logLevel::Error, "%s", why);
  result = outcome;
}

Result sendRequest(SignallingSession& session, const RequestSpec& spec, const boost::shared_ptr<IAsyncRequest>& request,
                   const std::function<void(Outgoing&)>& fill) {
  SignallingTrace trace(spec.label);
  const auto snapshot = session.snapshot();
  if (snapshot.status != signalling::Status::Established) {  // an established session has a connection
    if (spec.refusedLabel) trace.endAs(spec.refusedLabel);
    if (!snapshot.connection && !spec.refusal.isStatusFirst) return refuseWithoutConnection();
    if (spec.refusal.wrongStatus) {
      KT_LOG(logLevel::Error, "%s", spec.refusal.wrongStatus);
    } else {
      trace.omitEnd();
    }
    return Result::WrongStatus;
  }

  const auto& who = snapshot.meeting->identity;
  Outgoing out{{spec.event, who.participantId, {}, who.conferenceId, picojson::value(picojson::object())},
               *snapshot.meeting};
  if (spec.dest) out.dest = spec.dest;
  try {
    if (fill) fill(out);
  } catch (const std::overflow_error&) {
    out.refuse(Result::BadArgument, "A number that isn't finite can't be sent.");
  }
  if (out.result != Result::Done) return out.result;

  if (spec.way == RequestSpec::Way::Numbered) {
    const auto number = session.requests.registerRequest(request);
    out.set("squence", number);  // the service reads one of the two spellings
    out.set("sequence", number);
  }
  return transmit(session, snapshot, spec, spec.failedName ? spec.failedName : spec.label, std::move(out));
}

Result sendComposed(SignallingSession& session, const RequestSpec& spec, Envelope envelope) {
  const SignallingTrace trace(spec.label);
  const auto snapshot = session.snapshot();
  // What is composed tells of a state, which the service hears once the session is back. So it is no failure.
  if (!snapshot.connection || snapshot.status == signalling::Status::Reconnecting) return refuseWithoutConnection();
  const auto name = envelope.event;
  return transmit(session, snapshot, spec, name, std::move(envelope));
}

Result refuseEmptyArgument(const RequestSpec& spec) {
  SignallingTrace trace(spec.label);
  trace.omitEnd();
  return Result::BadArgument;
}

}  // namespace ovra5
