#include "zar/deriduzuviz/meeting/connectstate.h"

namespace {

using State = VirezIzidiziraState;
using Rung = DarodJoinRung;
using Progress = DarodJoinProgress;
using Action = DarodJoinAction;
using Reason = VirezIzidiziraDisconnectReason;
using Step = std::optional<DarodJoinStep>;

struct Transition {
  Progress event;
  ovra5::rules::Range<State> from;
  State to;
  Rung held;
  Action action;
};

constexpr Transition kTransitions[] = {
    {Progress::Connect, State::Ready, State::EstablishingConnection, Rung::Nothing, Action::SignIn},
    {Progress::SignedIn, State::EstablishingConnection, State::FindingResource, Rung::SignIn, Action::FindRoom},
    {Progress::RoomCreated, State::FindingResource, State::ConnectingToResource, Rung::SignIn, Action::EnterRoom},
    {Progress::Entered, State::ConnectingToResource, State::ConnectingToResource, Rung::SignIn, Action::AcquireRoute},
    {Progress::RouteAcquired, State::ConnectingToResource, State::EnablingMedia, Rung::Membership, Action::EnableMedia},
    {Progress::MediaEnabled, State::EnablingMedia, State::Connected, Rung::Media, Action::ReportConnected},
};

/// Takes down the topmost rung. Without `patience` the servers aren't asked, because they wouldn't answer.
Step descend(DarodJoin join, bool patience = true) {
  ovra5::rules::Actions<Action> actions;
  if (join.state != State::Disconnecting) actions.push_back(Action::BeginTeardown);
  join.state = State::Disconnecting;
  switch (patience ? join.held : Rung::Nothing) {
    case Rung::Media:
      actions.push_back(Action::DisableMedia);
      break;
    case Rung::Membership:
      actions.push_back(Action::LeaveRoom);
      break;
    case Rung::SignIn:
      actions.push_back(Action::SignOut);
      break;
    case Rung::Nothing:
      actions.push_back(Action::Finish);
      join.held = Rung::Nothing;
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

Step stepOn(DarodJoin join, DarodJoinRungEnded event) {
  if (join.state == State::Ready) return std::nullopt;
  if (event.rung <= join.held) {
    join.held = static_cast<Rung>(static_cast<int>(event.rung) - 1);
  } else if (join.state == State::Disconnecting) {
    return std::nullopt;  // that rung is gone already
  }
  if (join.reason == Reason::Disconnected) join.reason = event.reason;
  return descend(join, event.reason != Reason::ConnectionLost);
}

Step stepOn(DarodJoin join, DarodJoinFailed event) {
  if (join.state == State::Ready) return std::nullopt;
  // The application left during a reconnection. That this fails now only means that the media has ended.
  if (join.state == State::Disconnecting) return stepOn(join, DarodJoinRungEnded{Rung::Media});
  join.failure = event.reason;
  return descend(join);
}

Step stepOn(DarodJoin join, DarodJoinDisconnect) {
  return join.state == State::Connected ? descend(join) : std::nullopt;
}

Step stepOn(DarodJoin join, DarodJoinWatchdog) {
  return join.state == State::Disconnecting ? descend(join, false) : std::nullopt;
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
  return kNames[static_cast<int>(state)];
}
