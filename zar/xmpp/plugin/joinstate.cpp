#include "zar/xmpp/plugin/joinstate.h"

namespace {

using enum ZarXmppMembershipState;
using enum ZarXmppJoinAction;
using State = ZarXmppMembershipState;
using Event = ZarXmppJoinEvent;

const ovra5::rules::Transition<State, Event, ZarXmppJoinAction> kTransitions[] = {
    {Event::Enter, Idle, Entering, {SendEnter, ArmTimer}},
    {Event::Entered, Entering, InRoom, {StopTimer, ReportJoined}},
    {Event::NotEntered, Entering, Idle, {StopTimer, ForgetRoom, ReportNotJoined}},

    {Event::GetReflector, InRoom, GettingReflector, {AskForReflector, ArmTimer}},
    {Event::ReflectorAcquired, GettingReflector, HasReflector, {ArmLongTimer}},
    {Event::StartMedia, HasReflector, OpeningSession, {OpenSession, ArmTimer}},
    {Event::SessionAccepted, OpeningSession, JoiningConference, {JoinConference}},
    {Event::MemberJoined, JoiningConference, InRoomWithMedia, {StopTimer, ReportEnabled}},
    {Event::MediaEnded, {GettingReflector, JoiningConference}, InRoom, {EndMedia, ReportFailed}},
    {Event::MediaEnded, InRoomWithMedia, InRoom, {EndMedia, ReportDisabled}},

    {Event::StopMedia, Idle, Idle, {}},
    {Event::StopMedia, Entering, Entering, {}},
    {Event::StopMedia, {InRoom, JoiningConference}, InRoom, {EndMedia, ReportDisabled}},
    {Event::StopMedia, InRoomWithMedia, LeavingConference, {LeaveConference, ArmShortTimer}},
    {Event::StopMedia, LeavingConference, InRoom, {EndMedia, ReportDisabled}},
    {Event::MemberLeft, LeavingConference, InRoom, {EndMedia, ReportDisabled}},

    {Event::Leave, Idle, Idle, {ReportLeft}},
    {Event::Leave, Entering, Idle, {StopTimer, SendExit, ForgetRoom, ReportNotJoined, ReportLeft}},
    {Event::Leave, InRoom, Idle, {SendExit, ForgetRoom, ReportLeft}},
    {Event::Leave,
     {GettingReflector, JoiningConference},
     Idle,
     {EndMedia, SendExit, ReportFailed, ForgetRoom, ReportLeft}},
    {Event::Leave,
     {InRoomWithMedia, LeavingConference},
     Idle,
     {EndMedia, SendExit, ReportDisabled, ForgetRoom, ReportLeft}},

    {Event::Expelled, InRoom, Idle, {ForgetRoom, ReportLeft}},
    {Event::Expelled, {GettingReflector, JoiningConference}, Idle, {EndMedia, ReportFailed, ForgetRoom, ReportLeft}},
    {Event::Expelled, {InRoomWithMedia, LeavingConference}, Idle, {EndMedia, ReportDisabled, ForgetRoom, ReportLeft}},

    {Event::Die, {Idle, LeavingConference}, Dead, {EndMedia, ForgetRoom}},
};

}  // namespace

std::optional<ZarXmppJoinStep> ZarXmppJoinStepOn(State now, Event event) {
  return ovra5::rules::stepOn(kTransitions, now, event);
}
