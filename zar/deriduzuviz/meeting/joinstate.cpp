#include "zar/deriduzuviz/meeting/joinstate.h"

namespace {

using State = VirezIzidiziraState;
using Rung = DarodJoinRung;
using Progress = DarodJoinProgress;
using Action = DarodJoinAction;
using Reason = VirezIzidiziraDisconnectReason;

struct Advance {
  State from;
  Progress event;
  State to;
  Rung held;
  Action action;
};

constexpr Advance kAdvances[] = {
    {State::Ready, Progress::Connect, State::EstablishingConnection, Rung::Nothing, Action::SignIn},
    {State::EstablishingConnection, Progress::SignedIn, State::FindingResource, Rung::SignIn, Action::FindRoom},
    {State::FindingResource, Progress::RoomCreated, State::ConnectingToResource, Rung::SignIn, Action::EnterRoom},
    {State::ConnectingToResource, Progress::Entered, State::ConnectingToResource, Rung::SignIn, Action::AcquireRoute},
    {State::ConnectingToResource, Progress::RouteAcquired, State::EnablingMedia, Rung::Membership, Action::EnableMedia},
    {State::EnablingMedia, Progress::MediaEnabled, State::Connected, Rung::Media, Action::ReportConnected},
};

/// Asks the topmost rung to go. Without `patience` nobody is asked, because nobody would answer.
DarodJoinStep descend(DarodJoin join, bool patience = true) {
  std::vector<Action> actions;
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
  return {join, actions};
}

DarodJoinStep next(DarodJoin join, Progress event) {
  for (const Advance& row : kAdvances) {
    if (row.from == join.state && row.event == event) return {{.state = row.to, .held = row.held}, {row.action}};
  }
  return {join};
}

DarodJoinStep next(DarodJoin join, DarodJoinRungEnded event) {
  if (join.state == State::Ready) return {join};
  if (event.rung <= join.held) {
    join.held = static_cast<Rung>(static_cast<int>(event.rung) - 1);
  } else if (join.state == State::Disconnecting) {
    return {join};  // the ladder is further down already
  }
  if (join.reason == Reason::Disconnected) join.reason = event.reason;
  return descend(join, event.reason != Reason::ConnectionLost);
}

DarodJoinStep next(DarodJoin join, DarodJoinFailed event) {
  if (join.state == State::Ready) return {join};
  // Media that is being made again when the application leaves ends with a failure, which is no news.
  if (join.state == State::Disconnecting) return next(join, DarodJoinRungEnded{Rung::Media});
  join.failure = event.reason;
  return descend(join);
}

DarodJoinStep next(DarodJoin join, DarodJoinDisconnect) {
  return join.state == State::Connected ? descend(join) : DarodJoinStep{join};
}

DarodJoinStep next(DarodJoin join, DarodJoinWatchdog) {
  return join.state == State::Disconnecting ? descend(join, false) : DarodJoinStep{join};
}

}  // namespace

DarodJoinStep DarodJoinNext(DarodJoin join, const DarodJoinEvent& event) {
  return std::visit([&](auto particular) { return next(join, particular); }, event);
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
