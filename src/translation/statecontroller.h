// What follows from the application's commands and the translator's events. Values only.
#pragma once

#include <deque>
#include <optional>

#include "base/rules/step.h"
#include "src/translation/records.h"

namespace ovra5::translation {

struct TranslatorCommand {
  enum Type {
    Start,
    Stop,
    StopForce,  ///< also tells the meeting, and the application of a failure
    Abandon,    ///< the meeting is over: nothing that was said there may reach the next one
  };
  Type type;
  TranslatorParameter parameter{};  ///< of a start
};

/// Takes the newest command and drops those before it, but never passes over a StopForce or an Abandon.
std::optional<TranslatorCommand> popLatest(std::deque<TranslatorCommand>& commands);

enum class TranslatorEvent { Connected, Running, Stopped, Failed };

struct ControlState {
  enum Phase { None, Starting, Connected, Run, Stopping };
  Phase phase = None;
  TranslatorParameter current{};               ///< of the translator
  std::optional<TranslatorCommand> pending{};  ///< the newest command that has to wait for an event
  bool isForced = false;                       ///< the stop that is under way
};

enum class ControlAction {
  Prepare,  ///< makes a translator for `current`; Connected or Failed follows
  Run,      ///< Running or Failed follows
  Stop,     ///< after the last sentence; Stopped follows
  Abort,    ///< at once; Stopped follows
  Release,
  Announce,  ///< the end to the meeting, and a failure to the application
};

using ControlStep = rules::Step<ControlState, ControlAction>;

ControlStep stepOn(ControlState state, const TranslatorCommand& command);
ControlStep stepOn(ControlState state, TranslatorEvent event);

}  // namespace ovra5::translation
