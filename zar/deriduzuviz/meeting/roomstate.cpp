#include "zar/deriduzuviz/meeting/roomstate.h"

namespace {

using State = DarodRoomState;
using Event = DarodRoomStateEvent;

constexpr ovra5::rules::Transition<State, Event> kTransitions[] = {
    {Event::Created, State::Creating, State::Created},
    {Event::Enter, {State::Creating, State::Created}, State::Entering},
    {Event::Entered, State::Entering, State::Entered},
    {Event::AcquireRoute, State::Entered, State::MediaRouteAcquiring},
    {Event::AcquireRoute, State::MediaDisabled, State::MediaRouteAcquiring},
    {Event::RouteAcquired, State::MediaRouteAcquiring, State::MediaRouteAcquired},
    {Event::EnableMedia, State::MediaRouteAcquired, State::MediaEnabling},
    {Event::MediaEnabled, State::MediaEnabling, State::MediaEnabled},
    {Event::MediaFailed, {State::MediaRouteAcquiring, State::MediaEnabling}, State::MediaDisabled},
    {Event::MediaFailed, State::MediaEnabled, State::MediaEnabled},
    {Event::MediaFailed, State::MediaDisabling, State::MediaDisabled},
    {Event::DisableMedia, {State::MediaRouteAcquiring, State::MediaEnabled}, State::MediaDisabling},
    {Event::MediaDisabled, {State::MediaEnabling, State::MediaDisabling}, State::MediaDisabled},
    {Event::WatchdogExpired, State::MediaEnabled, State::MediaDisabled},
    {Event::Leave, {State::Creating, State::MediaDisabled}, State::Exiting},
    {Event::Exited, {State::Creating, State::Exiting}, State::Exited},
};

}  // namespace

std::optional<DarodRoomStep> DarodRoomStepOn(DarodRoomState state, DarodRoomStateEvent event) {
  return ovra5::rules::stepOn(kTransitions, state, event);
}

const char* DarodRoomStateToString(DarodRoomState state) {
  constexpr const char* kNames[] = {
      "DAROD_ROOMSTATE_Creating",
      "DAROD_ROOMSTATE_Created",
      "DAROD_ROOMSTATE_Entering",
      "DAROD_ROOMSTATE_Entered",
      "DAROD_ROOMSTATE_MediaRouteAcquiring",
      "DAROD_ROOMSTATE_MediaRouteAcquired",
      "DAROD_ROOMSTATE_MediaEnabling",
      "DAROD_ROOMSTATE_MediaEnabled",
      "DAROD_ROOMSTATE_MediaDisabling",
      "DAROD_ROOMSTATE_MediaDisabled",
      "DAROD_ROOMSTATE_Exiting",
      "DAROD_ROOMSTATE_Exited",
  };
  return kNames[static_cast<int>(state)];
}
