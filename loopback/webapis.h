// The two web APIs as functions on the service's state.
#pragma once

#include "loopback/meetings.h"
#include "loopback/service.h"

namespace loopback {

Answer answerPortal(State& state, const Request& request);
Answer answerMeetingService(State& state, const Request& request);

/// A number of its own for everything that needs one: "session-7".
std::string newName(const std::string& kind);

}  // namespace loopback
