#include "src/conference/outgoingrequest.h"

#include <exception>
#include <utility>

#include <boost/system/system_error.hpp>

#include "src/conference/secrettext.h"
#include "src/conference/signallinglog.h"
#include "src/conference/signallingsession.h"

namespace ovra5 {
namespace {

/// Without a reason nothing else is written either.
int refuse(SignallingTrace& trace, int result, const char* why) {
  if (why)
    KT_LOG(logLevel::Error, "%s", why);
  else
    trace.omitEnd();
  return result;
}

constexpr char kNoConnection[] = "No Connect To Conference Server.";

}  // namespace

int sendRequest(SignallingSession& session, const RequestSpec& spec, const boost::shared_ptr<IAsyncRequest>& request,
                bool areArgumentsGood, const std::function<int(Outgoing&)>& fill) {
  SignallingTrace trace(spec.label);
  if (!areArgumentsGood) return refuse(trace, 1, nullptr);
  const auto link = session.link();
  if (!link.connection && !spec.refusal.isStatusFirst) return refuse(trace, 2, kNoConnection);
  if (link.status != signalling::Status::Established) return refuse(trace, 3, spec.refusal.wrongStatus);

  const auto& who = link.meeting->identity;
  Outgoing out{*link.meeting, spec.dest ? std::optional<std::string>(spec.dest) : std::nullopt};
  try {
    if (const int result = fill(out)) return result;
  } catch (const std::exception& e) {  // a number that JSON doesn't have
    return refuse(trace, 1, e.what());
  }
  if (spec.way == RequestSpec::Asks) {
    const auto number = session.requests.registerRequest(request);
    out.set("squence", number);  // the service reads one or the other
    out.set("sequence", number);
  }
  picojson::object message{{"event", picojson::value(spec.event)},
                           {"from", picojson::value(who.participantId)},
                           {"conference", picojson::value(who.conferenceId)}};
  if (out.dest) message["dest"] = picojson::value(*out.dest);
  if (!out.data.is<picojson::null>()) message["data"] = std::move(out.data);
  return sendUnchecked(session, spec, spec.failedName ? spec.failedName : spec.label, message);
}

int sendUnchecked(SignallingSession& session, const RequestSpec& spec, const std::string& name,
                  const picojson::object& message) {
  boost::system::error_code error;
  const int result = sendUnchecked(session, message, error);
  if (result != 4) return result;
  logError(name + ' ' + spec.refusal.sendError, error);
  if (const auto sink = session.eventSink()) {
    sink->onAsyncError({spec.category, 1, spec.errorNumber, "", describeError(error)});
  }
  return result;
}

int sendUnchecked(SignallingSession& session, const picojson::object& message, boost::system::error_code& error) {
  const auto connection = session.link().connection;
  if (!connection) {
    KT_LOG(logLevel::Error, "%s", kNoConnection);
    return 2;
  }
  const SecretText whole(picojson::value(message).serialize());
  const auto& text = whole.text;
  KT_LOG(logLevel::Info, "Message Data : %s", maskSecrets(text).c_str());
  try {
    connection->send(text.data(), text.size(), 1);
    return 0;
  } catch (const boost::system::system_error& e) {
    error = e.code();
    return 4;
  }
}

}  // namespace ovra5
