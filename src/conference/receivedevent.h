// From a received text to the handler of its event.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include <boost/shared_ptr.hpp>

#include "base/json/binding.h"
#include "src/conference/iconferenceclienteventsink.h"

namespace ovra5 {

class SignallingSession;
struct Meeting;

/// Handles one message of the meeting service, which came over the connection of this attempt. Whatever is wrong with
/// it is logged and ends with it.
void receive(SignallingSession& session, std::uint32_t attempt, Meeting& meeting, const std::string& text);

/// One event under way. Handlers read all of it before they change anything; what reading throws drops the event.
struct ReceivedEvent {
  using Sink = IConferenceClientEventSink;

  SignallingSession& session;
  std::uint32_t attempt;
  Meeting& meeting;
  const picojson::value& message;
  const boost::shared_ptr<Sink> sink;  ///< may be empty

  const picojson::value& data() const { return message.get("data"); }
  const std::string& from() const { return message.get("from").get<std::string>(); }

  /// event.tell(&Sink::onDialoutFailed, number)
  template <class Operation, class... Args>
  void tell(Operation operation, const Args&... args) const {
    if (sink) ((*sink).*operation)(args...);
  }
};

/// A flag that comes as the text "true" or "false".
inline void readFlagText(bool& to, const std::string& from) { to = from == "true"; }
inline constexpr json::Using<std::string, readFlagText> flagText;

boost::shared_ptr<const RemoteDesktopInfo> readRemoteDesktop(const picojson::value& share);

struct EventHandler {
  std::string_view event;
  void (*handle)(const ReceivedEvent&);
};

// The events by theme.
extern const std::span<const EventHandler> meetingEvents, surveyEvents, shareEvents;

}  // namespace ovra5
