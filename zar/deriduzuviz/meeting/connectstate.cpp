/*
 * Decides how a connect call moves between its states, and leaves the doing to its caller. An
 * event yields the new join and the actions that follow, or nothing where it doesn't apply. On the
 * way up a table gives one action for each step. On the way down one layer is taken off at a time,
 * and the report that it has ended leads to the next.
 */
#include "zar/deriduzuviz/meeting/connectstate.h"

namespace {

using State = VirezIzidiziraState;
using Layer = DarodJoinLayer;
using Progress = DarodJoinProgress;
using Action = DarodJoinAction;
using Reason = VirezIzidiziraDisconnectReason;
using Step = std::optional<DarodJoinStep>;

struct Transition {
  Progress event;
  ovra5::rules::Range<State> from;
  State to;
  Layer held;
  Action action;
};

// `held` is what a teardown has to undo from then on. Entered still counts only the sign-in; the
// membership counts once the route is there.
constexpr Transition kTransitions[] = {
    {Progress::Connect, State::Ready, State::EstablishingConnection, Layer::Nothing, Action::SignIn},
    {Progress::SignedIn, State::EstablishingConnection, State::FindingResource, Layer::SignIn, Action::FindRoom},
    {Progress::RoomCreated, State::FindingResource, State::ConnectingToResource, Layer::SignIn, Action::EnterRoom},
    {Progress::Entered, State::ConnectingToResource, State::ConnectingToResource, Layer::SignIn, Action::AcquireRoute},
    {Progress::RouteAcquired, State::ConnectingToResource, State::EnablingMedia, Layer::Membership,
     Action::EnableMedia},
    {Progress::MediaEnabled, State::EnablingMedia, State::Connected, Layer::Media, Action::ReportConnected},
};

/// Takes down the topmost layer, or all of them at once where the servers wouldn't answer.
Step tearDown(DarodJoin join, bool serversAnswer = true) {
  ovra5::rules::Actions<Action> actions;
  // Tested before the state is set, so a teardown in several steps begins only once. From
  // Connected it gives BeginTeardown with DisableMedia, then LeaveRoom, SignOut and Finish as the
  // layers end.
  if (join.state != State::Disconnecting) actions.push_back(Action::BeginTeardown);
  join.state = State::Disconnecting;
  switch (serversAnswer ? join.held : Layer::Nothing) {
    case Layer::Media:
      actions.push_back(Action::DisableMedia);
      break;
    case Layer::Membership:
      actions.push_back(Action::LeaveRoom);
      break;
    case Layer::SignIn:
      actions.push_back(Action::SignOut);
      break;
    case Layer::Nothing:
      actions.push_back(Action::Finish);
      join.held = Layer::Nothing;
      join.state = State::Ready;
      break;
  }
  return DarodJoinStep{join, actions};
}

Step stepOn(const DarodJoin& join, Progress event) {
  const auto* const row = ovra5::rules::find(kTransitions, join.state, event);
  if (!row) return std::nullopt;
  return DarodJoinStep{{.state = row->to, .held = row->held}, {row->action}};
}

Step stepOn(DarodJoin join, DarodJoinLayerEnded event) {
  if (join.state == State::Ready) return std::nullopt;
  if (event.layer <= join.held) {
    // Whatever lay above goes too: if SignIn ends while Media is held, Nothing is left. This needs
    // the layers numbered from the bottom up without gaps.
    join.held = static_cast<Layer>(static_cast<int>(event.layer) - 1);
  } else if (join.state == State::Disconnecting) {
    return std::nullopt;  // that layer is gone already
  }
  // The first reason other than Disconnected stays.
  if (join.reason == Reason::Disconnected) join.reason = event.reason;
  return tearDown(join, event.reason != Reason::ConnectionLost);
}

Step stepOn(DarodJoin join, DarodJoinFailed event) {
  if (join.state == State::Ready) return std::nullopt;
  // The application left during a reconnection. That this fails now only means that the media has ended.
  if (join.state == State::Disconnecting) return stepOn(join, DarodJoinLayerEnded{Layer::Media});
  join.failure = event.reason;
  return tearDown(join);
}

Step stepOn(DarodJoin join, DarodJoinDisconnect) {
  return join.state == State::Connected ? tearDown(join) : std::nullopt;
}

Step stepOn(DarodJoin join, DarodJoinWatchdog) {
  // Stops waiting for the servers: Finish follows at once, whatever is still held.
  return join.state == State::Disconnecting ? tearDown(join, false) : std::nullopt;
}

}  // namespace

std::optional<DarodJoinStep> DarodJoinStepOn(DarodJoin join, const DarodJoinEvent& event) {
  return std::visit([&](auto particular) { return stepOn(join, particular); }, event);
}

const char* VirezIzidiziraStateToString(VirezIzidiziraState state) {
  constexpr const char* kNames[] = {
      "DAROD_CONNECTORSTATE_Ready",           "DAROD_CONNECTORSTATE_EstablishingConnection",
      "DAROD_CONNECTORSTATE_FindingResource", "DAROD_CONNECTORSTATE_ConnectingToResource",
      "DAROD_CONNECTORSTATE_EnablingMedia",   "DAROD_CONNECTORSTATE_Connected",
      "DAROD_CONNECTORSTATE_Disconnecting",
  };
  // The state's number is the index, so the names must stand in the order of the enumerators.
  return kNames[static_cast<int>(state)];
}
