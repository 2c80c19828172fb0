// The web APIs as functions on the service's state, and what they have in common.
#pragma once

#include <string>

#include "loopback/json.h"
#include "loopback/meetings.h"
#include "loopback/service.h"

namespace loopback {

/// They throw std::exception for a request whose fields make no sense.
Answer answerPortal(State& state, const Request& request);
Answer answerMeetingService(State& state, const Request& request);
/// Translates a text by putting the target before it: "[de] good morning".
Answer answerTextService(State& state, const Request& request);

/// What a client sends as "volatileToken" to show that it holds this invitation.
std::string proofOf(const std::string& invitation);

/// A number of its own for everything that needs one: "session-7".
std::string newName(const std::string& kind);

/// With a new invitation. Of a thousand, the oldest who is in no meeting and no lobby makes room.
Visitor& addVisitor(State& state, const std::string& roomID);

/// A field of a form; empty when it is absent.
std::string at(const Parameters& parameters, const std::string& name);

/// The field of a form that begins with "action_"; empty when there is none.
std::string actionOf(const Parameters& parameters);

/// The members of a JSON object that stands in the source.
picojson::object membersOf(const char* json);

}  // namespace loopback
