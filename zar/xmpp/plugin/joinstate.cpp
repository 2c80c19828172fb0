#include "zar/xmpp/plugin/joinstate.h"

#include <algorithm>

namespace {

using enum ZarXmppMembershipState;
using enum ZarXmppJoinAction;
using State = ZarXmppMembershipState;
using Event = ZarXmppJoinEvent;

/// It holds from `first` to `last`.
struct Transition {
  Event event;
  State first, last;
  State to;
  std::initializer_list<ZarXmppJoinAction> actions;
};

const Transition kTransitions[] = {
    {Event::Enter, Idle, Idle, Entering, {SendEnter, ArmTimer}},
    {Event::Entered, Entering, Entering, InRoom, {StopTimer, ReportJoined}},
    {Event::NotEntered, Entering, Entering, Idle, {StopTimer, ForgetRoom, ReportNotJoined}},

    {Event::GetReflector, InRoom, InRoom, AskingRoute, {AskRoute, ArmTimer}},
    {Event::RouteFound, AskingRoute, AskingRoute, HasRoute, {ArmLongTimer}},
    {Event::StartMedia, HasRoute, HasRoute, OpeningSession, {OpenSession, ArmTimer}},
    {Event::SessionAccepted, OpeningSession, OpeningSession, JoiningConference, {JoinConference}},
    {Event::MemberJoined, JoiningConference, JoiningConference, InRoomWithMedia, {StopTimer, ReportEnabled}},
    {Event::MediaEnded, AskingRoute, JoiningConference, InRoom, {EndMedia, ReportFailed}},
    {Event::MediaEnded, InRoomWithMedia, InRoomWithMedia, InRoom, {EndMedia, ReportDisabled}},

    {Event::StopMedia, Idle, Idle, Idle, {}},
    {Event::StopMedia, Entering, Entering, Entering, {}},
    {Event::StopMedia, InRoom, JoiningConference, InRoom, {EndMedia, ReportDisabled}},
    {Event::StopMedia, InRoomWithMedia, InRoomWithMedia, LeavingConference, {LeaveConference, ArmShortTimer}},
    {Event::StopMedia, LeavingConference, LeavingConference, InRoom, {EndMedia, ReportDisabled}},
    {Event::MemberLeft, LeavingConference, LeavingConference, InRoom, {EndMedia, ReportDisabled}},

    {Event::Leave, Idle, Idle, Idle, {ReportLeft}},
    {Event::Leave, Entering, Entering, Idle, {StopTimer, SendExit, ForgetRoom, ReportNotJoined, ReportLeft}},
    {Event::Leave, InRoom, InRoom, Idle, {SendExit, ForgetRoom, ReportLeft}},
    {Event::Leave, AskingRoute, JoiningConference, Idle, {EndMedia, SendExit, ReportFailed, ForgetRoom, ReportLeft}},
    {Event::Leave,
     InRoomWithMedia,
     LeavingConference,
     Idle,
     {EndMedia, SendExit, ReportDisabled, ForgetRoom, ReportLeft}},

    {Event::Expelled, InRoom, InRoom, Idle, {ForgetRoom, ReportLeft}},
    {Event::Expelled, AskingRoute, JoiningConference, Idle, {EndMedia, ReportFailed, ForgetRoom, ReportLeft}},
    {Event::Expelled, InRoomWithMedia, LeavingConference, Idle, {EndMedia, ReportDisabled, ForgetRoom, ReportLeft}},

    {Event::Die, Idle, LeavingConference, Dead, {EndMedia, ForgetRoom}},
};

}  // namespace

std::optional<ZarXmppJoinStep> ZarXmppJoinStepOn(State now, Event event) {
  const auto row = std::ranges::find_if(
      kTransitions, [&](const Transition& one) { return one.event == event && one.first <= now && now <= one.last; });
  if (row == std::end(kTransitions)) return std::nullopt;
  return ZarXmppJoinStep{row->to, row->actions};
}
