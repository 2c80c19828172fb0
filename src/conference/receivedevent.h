// From a received text to the handler of its event.
#pragma once

#include <cstdint>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

#include <boost/shared_ptr.hpp>

#include "base/json/binding.h"
#include "base/log/log.h"
#include "src/conference/iconferenceclienteventsink.h"

namespace ovra5 {

class SignallingSession;
struct Meeting;

/// Handles one message of the meeting service, which came over the connection of this attempt. An invalid one is logged
/// and dropped. The sink may be empty.
void receive(SignallingSession& session, std::uint32_t attempt, Meeting& meeting,
             const boost::shared_ptr<IConferenceClientEventSink>& sink, const std::string& text);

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
    if (sink) sink->tell(operation, args...);
  }
  /// The same with a line in the log: event.tell("onDialoutFailed", &Sink::onDialoutFailed, number)
  template <class Operation, class... Args>
  void tell(const char* name, Operation operation, const Args&... args) const {
    if (!sink) return;
    tell(operation, args...);
    KT_LOG(logLevel::Info, "%s Called.", name);
  }
};

/// Thrown for an event that is well formed but doesn't fit the state of the session.
struct Unexpected : std::runtime_error {
  using std::runtime_error::runtime_error;
};

/// A flag that comes as the text "true" or "false".
inline void readFlagText(bool& to, const std::string& from) { to = from == "true"; }
inline constexpr json::Using<std::string, readFlagText> flagText;

/// An announced desktop, from an event or from the meeting's first state.
boost::shared_ptr<const RemoteDesktopInfo> readRemoteDesktop(const picojson::value& share);
/// Stores the desktop, unless its address is another participant's or its sharer has too many, and tells the sink
/// whether it can be pointed at.
void announceDesktop(const ReceivedEvent& event, const boost::shared_ptr<const RemoteDesktopInfo>& desktop);
/// Removes the desktops of a participant who has left, since the service may not withdraw them.
void withdrawDesktopsOf(const ReceivedEvent& event, const std::string& sharer);

/// The line by which the log says that an event is malformed; the reason follows it.
struct Complaint {
  const char* text = nullptr;
  int level = core::conference::logLevel::Error;
};
inline constexpr Complaint kParameterNg{"Recieved Message Parameter NG.", core::conference::logLevel::Info};
inline constexpr Complaint kParameterNothing{"Event Paramater Nothing"};

/// A row of the tables of events.
struct EventHandler {
  const char* event;
  void (*handle)(const ReceivedEvent&);
  const char* label = nullptr;  ///< of its begin and end in the log; null: it has none, or lines of its own
  Complaint malformed{};
};

// The events by theme.
extern const std::span<const EventHandler> meetingEvents, surveyEvents, shareEvents;

}  // namespace ovra5
