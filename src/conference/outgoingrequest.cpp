#include "src/conference/outgoingrequest.h"

#include <exception>
#include <utility>

#include <boost/system/system_error.hpp>

#include "base/log/log.h"
#include "src/conference/signallingsession.h"

namespace ovra5 {
namespace {

int refuse(const char* label, int result, const char* why) {
  KT_LOG(logLevel::Error, "[Websocket %s] %s", label, why);
  return result;
}

}  // namespace

int sendRequest(SignallingSession& session, const RequestSpec& spec, const boost::shared_ptr<IAsyncRequest>& request,
                bool areArgumentsGood, const std::function<int(Outgoing&)>& fill) {
  if (!areArgumentsGood) return refuse(spec.label, 1, "In Parameter NG.");
  const auto link = session.link();
  if (!link.connection && spec.order == RequestSpec::ConnectionFirst) {
    return refuse(spec.label, 2, "No Connect To Conference Server.");
  }
  if (link.status != signalling::Status::Established) {
    return refuse(spec.label, 3, "Conference Connect State is Non [SENDMSG_OK].");
  }

  const auto& who = link.meeting->identity;
  Outgoing out{*link.meeting, spec.dest ? std::optional<std::string>(spec.dest) : std::nullopt};
  try {
    if (const int result = fill(out)) return result;
  } catch (const std::exception& e) {  // a number that JSON doesn't have
    return refuse(spec.label, 1, e.what());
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
  return sendUnchecked(session, spec, message);
}

int sendUnchecked(SignallingSession& session, const RequestSpec& spec, const picojson::object& message) {
  boost::system::error_code error;
  const int result = sendUnchecked(session, message, error);
  if (result == 2) return refuse(spec.label, 2, "No Connect To Conference Server.");
  if (!error) return 0;
  logError((std::string(spec.label) + " Send Error.").c_str(), error);
  if (const auto sink = session.eventSink()) {
    sink->onAsyncError({spec.category, 1, spec.errorNumber, "", describeError(error)});
  }
  return 4;
}

int sendUnchecked(SignallingSession& session, const picojson::object& message, boost::system::error_code& error) {
  const auto connection = session.link().connection;
  if (!connection) return 2;
  const auto text = picojson::value(message).serialize();
  if (core::conference::ConferenceLogger::passes(0, core::conference::logLevel::Info)) {
    KT_LOG(logLevel::Info, "Message Data : %s", maskSecrets(text).c_str());
  }
  try {
    connection->send(text.data(), text.size(), 1);
    return 0;
  } catch (const boost::system::system_error& e) {
    error = e.code();
    return 4;
  }
}

}  // namespace ovra5
