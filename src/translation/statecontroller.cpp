#include "src/translation/statecontroller.h"

#include <tuple>
#include <utility>

namespace ovra5::translation {
namespace {

using Action = ControlAction;
using Command = TranslatorCommand;
using State = ControlState;

auto contentOf(const TranslationLanguage& language) {
  return std::tie(language.vCode, language.mCode, language.isWritingDirectionRightToLeft);
}

bool isSameRequest(const TranslatorParameter& one, const TranslatorParameter& other) {
  return contentOf(one.from) == contentOf(other.from) && contentOf(one.to) == contentOf(other.to) &&
         one.mic == other.mic && one.micMute == other.micMute;
}

ControlStep stopping(State state, Action how, bool isForced) {
  state.phase = State::Stopping;
  state.isForced = isForced;
  return {std::move(state), {how}};
}

ControlStep start(State state, const Command& command) {
  if (state.phase == State::None) return {{State::Starting, command.parameter}, {Action::Prepare}};
  const bool isUnderWay = state.phase == State::Starting || state.phase == State::Connected;
  if (isUnderWay && isSameRequest(state.current, command.parameter)) {
    state.pending.reset();
    return {state};
  }
  state.pending = command;
  if (state.phase == State::Starting || state.phase == State::Stopping) return {state};
  return stopping(state, Action::Stop, false);
}

}  // namespace

std::optional<Command> popLatest(std::deque<Command>& commands) {
  std::optional<Command> latest;
  while (!commands.empty()) {
    latest = std::move(commands.front());
    commands.pop_front();
    if (latest->type == Command::StopForce || latest->type == Command::Abandon) break;
  }
  return latest;
}

ControlStep stepOn(State state, const Command& command) {
  if (command.type == Command::Start) return start(std::move(state), command);
  state.pending.reset();
  if (state.phase == State::None) return {state};
  if (command.type == Command::Abandon) return stopping(state, Action::Abort, false);

  const bool isForced = command.type == Command::StopForce;
  if (state.phase == State::Stopping) {
    state.isForced |= isForced;
    return {state};
  }
  // Nothing has been heard while it starts, and a service that stalls must not hold up the stop.
  return stopping(state, state.phase == State::Starting ? Action::Abort : Action::Stop, isForced);
}

ControlStep stepOn(State state, TranslatorEvent event) {
  if (state.phase == State::None) return {state};
  switch (event) {
    case TranslatorEvent::Connected:
      if (state.phase != State::Starting) break;
      if (state.pending) return stopping(state, Action::Stop, false);
      state.phase = State::Connected;
      return {state, {Action::Run}};
    case TranslatorEvent::Running:
      if (state.phase == State::Connected) state.phase = State::Run;
      break;
    case TranslatorEvent::Failed:
      state.pending.reset();
      return stopping(state, Action::Abort, true);
    case TranslatorEvent::Stopped: {
      if (state.phase != State::Stopping) break;
      auto next = state.pending ? start({}, *state.pending) : ControlStep{};
      if (state.isForced) next.actions.insert(next.actions.begin(), Action::Announce);
      next.actions.insert(next.actions.begin(), Action::Release);
      return next;
    }
  }
  return {state};
}

}  // namespace ovra5::translation
