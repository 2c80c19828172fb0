#include "zar/client/roommediastate.h"

#include <array>

#include "base/tables/lookup.h"

namespace {

using State = ZarRoomMediaState;
using Event = ZarRoomMediaEvent;
using Action = ZarRoomMediaAction;
using Actions = ovra5::rules::Actions<Action>;
using Preparation = ZarRoomPreparation;
using Step = std::optional<ZarRoomMediaStep>;

Step go(ZarRoomMedia media, State state, Actions actions) {
  media.state = state;
  return ZarRoomMediaStep{media, std::move(actions)};
}

Step begin(ZarRoomMedia media, Preparation ZarRoomMedia::*preparation, Action action) {
  if (media.state != State::Disabled || media.*preparation != Preparation::Idle) return std::nullopt;
  media.*preparation = Preparation::Running;
  return go(media, media.state, {action});
}

Step finish(ZarRoomMedia media, Preparation ZarRoomMedia::*preparation, Actions whileDisabled) {
  if (media.*preparation != Preparation::Running) return std::nullopt;
  media.*preparation = Preparation::Done;
  const bool ready = media.reflector == Preparation::Done && media.gathering == Preparation::Done;
  if (media.state == State::Disabled) return go(media, ready ? State::WaitStart : media.state, whileDisabled);
  if (media.state == State::WaitPrelims && ready) return go(media, State::Enabling, {Action::StartMedia});
  return go(media, media.state, {});
}

Step enable(ZarRoomMedia media) {
  if (media.state == State::WaitStart && media.gathering == Preparation::Done)
    return go(media, State::Enabling, {Action::StartMedia});
  if (media.state != State::Disabled && media.state != State::WaitStart) return std::nullopt;
  Actions actions;
  for (const auto& [preparation, action] :
       {std::pair{&media.reflector, Action::AskForReflector}, {&media.gathering, Action::Gather}}) {
    if (*preparation != Preparation::Idle) continue;
    *preparation = Preparation::Running;
    actions.push_back(action);
  }
  return go(media, State::WaitPrelims, actions);
}

// An end is reported to the owner to fit the state that it knows, whether the membership calls it a failure or not.
Step end(const ZarRoomMedia& media, bool failed) {
  const auto reset = [](Action action) { return go({}, State::Resetting, {action}); };
  switch (media.state) {
    case State::Disabled:
      if (media == ZarRoomMedia{}) return std::nullopt;
      return reset(failed ? Action::EndAsFailed : Action::EndSilently);
    case State::WaitPrelims:
    case State::WaitStart:
    case State::Enabling:
      return reset(failed ? Action::EndAsFailed : Action::EndAsDisabled);
    case State::Enabled:
      return failed ? std::nullopt : reset(Action::EndAsDisabled);
    case State::Disabling:
      return reset(Action::EndAsDisabled);
    case State::IceFailed:
      return reset(media.announced ? Action::EndAsDisabledByIce : Action::EndAsFailedByIce);
    case State::Resetting:
      break;
  }
  return std::nullopt;
}

}  // namespace

Step ZarRoomMediaStepOn(ZarRoomMedia media, Event event) {
  const bool running = media.state == State::Enabling || media.state == State::Enabled;
  const bool waiting = media.state == State::WaitPrelims || media.state == State::WaitStart;
  switch (event) {
    case Event::GetReflector:
      return begin(media, &ZarRoomMedia::reflector, Action::AskForReflector);
    case Event::StartGathering:
      return begin(media, &ZarRoomMedia::gathering, Action::Gather);
    case Event::ReflectorAcquired:
      return finish(media, &ZarRoomMedia::reflector, {Action::ReportReflector});
    case Event::Gathered:
      return finish(media, &ZarRoomMedia::gathering, {});
    case Event::Enable:
      return enable(media);
    case Event::Enabled:
      media.announced = true;
      return media.state == State::Enabling ? go(media, State::Enabled, {Action::ReportEnabled}) : std::nullopt;
    case Event::Disable:
      return running || waiting ? go(media, State::Disabling, {Action::StopMedia}) : std::nullopt;
    case Event::IceFailed:
      return running ? go(media, State::IceFailed, {Action::StopMedia}) : std::nullopt;
    case Event::AddressesChanged:
      if (media.gathering == Preparation::Idle || (media.state != State::Disabled && !waiting)) return std::nullopt;
      media.gathering = Preparation::Running;
      return go(media, media.state, {});
    case Event::EnableFailed:
    case Event::Disabled:
      return end(media, event == Event::EnableFailed);
    case Event::ResetDone:
      return media.state == State::Resetting ? go(media, State::Disabled, {}) : std::nullopt;
  }
  return std::nullopt;
}

const char* ZarRoomMediaStateGetName(State state) {
  static constexpr std::array kNames{"Disabled", "WaitPrelims", "WaitStart", "Enabling",
                                     "Enabled",  "Disabling",   "IceFailed", "Resetting"};
  return ZarNameAt(kNames, state, "Unknown");
}

const char* ZarRoomMediaGetReflectorStateName(const ZarRoomMedia& media) {
  return std::array{"Idle", "Acquiring", "Acquired"}[static_cast<std::size_t>(media.reflector)];
}

const char* ZarRoomMediaGetGatheringStateName(const ZarRoomMedia& media) {
  return std::array{"Idle", "Gathering", "Gathered"}[static_cast<std::size_t>(media.gathering)];
}
