#include "src/conference/receivedevent.h"

#include <exception>
#include <map>

#include "base/json/parse.h"
#include "base/log/log.h"
#include "src/conference/signallingsession.h"

namespace ovra5 {
namespace {

std::map<std::string_view, const EventHandler*> index() {
  std::map<std::string_view, const EventHandler*> handlers;
  for (const auto events : {meetingEvents, surveyEvents, shareEvents}) {
    for (const auto& handler : events) handlers[handler.event] = &handler;
  }
  return handlers;
}

}  // namespace

void receive(SignallingSession& session, std::uint32_t attempt, Meeting& meeting, const std::string& text) {
  static const auto handlers = index();
  picojson::value message;
  std::string error;
  if (!json::parse(text, message, error)) {
    KT_LOG(logLevel::Error, "A message of %zu bytes that is no JSON", text.size());  // what it says may be secret
    return;
  }
  std::string name = "?";
  try {
    name = message.get("event").get<std::string>();
    if (core::conference::ConferenceLogger::passes(0, core::conference::logLevel::Info)) {
      KT_LOG(logLevel::Info, "Recieve Message : %s", maskSecrets(text).c_str());
    }
    const auto found = handlers.find(name);
    if (found == handlers.end()) {
      KT_LOG(logLevel::Info, "An unknown event : %s", name.c_str());
      return;
    }
    found->second->handle({session, attempt, meeting, message, session.eventSink()});
  } catch (const std::exception& e) {
    KT_LOG(logLevel::Error, "%s dropped : %s", name.c_str(), e.what());
  }
}

}  // namespace ovra5
