#include "src/conference/receivedevent.h"

#include <exception>
#include <map>

#include "base/json/parse.h"
#include "src/conference/envelope.h"
#include "src/conference/signallinglog.h"

namespace ovra5 {
namespace {

std::map<std::string_view, const EventHandler*> index() {
  std::map<std::string_view, const EventHandler*> handlers;
  for (const auto events : {meetingEvents, surveyEvents, shareEvents}) {
    for (const auto& handler : events) handlers[handler.event] = &handler;
  }
  return handlers;
}

void handle(const EventHandler& handler, const ReceivedEvent& event) {
  const SignallingTrace trace(handler.label);
  try {
    handler.handle(event);
  } catch (const Unexpected& e) {
    KT_LOG(logLevel::Error, "%s", e.what());
  } catch (const std::exception& e) {
    if (handler.malformed.text) KT_LOG(handler.malformed.level, "%s", handler.malformed.text);
    KT_LOG(logLevel::Error, "%s dropped : %s", handler.event, e.what());
  }
}

}  // namespace

void receive(SignallingSession& session, std::uint32_t attempt, Meeting& meeting,
             const boost::shared_ptr<IConferenceClientEventSink>& sink, const std::string& text) {
  static const auto& handlers = *new auto(index());  // never destroyed: messages may come while the process ends
  const SignallingTrace trace("onMessage");
  picojson::value message;
  std::string error;
  if (!json::parse(text, message, error)) {
    KT_LOG(logLevel::Debug, "A message of %zu bytes that is no JSON", text.size());  // what it says may be secret
    return;
  }
  if (!message.is<picojson::object>() || !message.get("event").is<std::string>()) {
    KT_LOG(logLevel::Error, "A message without an event");
    return;
  }
  const auto& name = message.get("event").get<std::string>();
  KT_LOG(logLevel::Info, "Recieve Message : %s", jsonForLog(text).c_str());
  KT_LOG(logLevel::Info, "[Websocket JsonParseEvent]");
  KT_LOG(logLevel::Info, "Event : %.100s", name.c_str());
  const auto found = handlers.find(name);
  if (found != handlers.end()) handle(*found->second, {session, attempt, meeting, message, sink});
}

}  // namespace ovra5
