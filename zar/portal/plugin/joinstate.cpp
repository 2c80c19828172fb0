#include "zar/portal/plugin/joinstate.h"

#include <algorithm>

namespace {

using enum ZarPortalMembershipState;
using enum ZarPortalJoinAction;
using State = ZarPortalMembershipState;
using Event = ZarPortalJoinEvent;

const ovra5::rules::Transition<State, Event, ZarPortalJoinAction> kTransitions[] = {
    {Event::Join, {Idle, InRoomNoMedia}, InRoomNoMedia, {ReportJoined}},
    {Event::GetReflector, {Idle, InRoomNoMedia}, Joining, {DropSignalling, ArmTimer}},
    {Event::PortalAccepted, Joining, Joined, {ArmTimer}},
    {Event::PortalRefused, {Joining, Joined}, InRoomNoMedia, {LeavePortal, EndMedia, ReportFailed}},
    {Event::WrongPin, {Joining, Joined}, Idle, {LeavePortal, EndMedia, ReportFailed}},
    {Event::Alerting, {Joining, Joined}, Joined, {ArmLongTimer}},
    {Event::RouterDiscovered, {Joining, Joined}, Joined, {ArmLongTimer}},
    {Event::StartMedia, Joining, Joining, {ArmTimer}},
    {Event::StartMedia, Joined, Joined, {ArmTimer}},
    {Event::JoinRequested, {Joining, EnablingMedia}, EnablingMedia, {DropSignalling, ArmTimer}},
    {Event::MemberJoined, EnablingMedia, InRoomWithMedia, {StopTimer, ReportEnabled}},
    {Event::Retry, {Joining, InRoomWithMedia}, Joined, {DropSignalling, ArmTimer}},

    {Event::StopMedia, Idle, Idle, {}},
    {Event::StopMedia, {InRoomNoMedia, EnablingMedia}, InRoomNoMedia, {LeavePortal, EndMedia, ReportDisabled}},
    {Event::StopMedia, InRoomWithMedia, DisablingMedia, {LeavePortal, LeaveRouter}},
    {Event::StopMedia, DisablingMedia, InRoomNoMedia, {EndMedia, ReportDisabled}},
    {Event::Ended, {Joining, InRoomWithMedia}, InRoomNoMedia, {LeavePortal, EndMedia, ReportFailed}},
    {Event::Ended, DisablingMedia, InRoomNoMedia, {EndMedia, ReportDisabled}},

    {Event::Leave, Idle, Idle, {ReportLeft}},
    {Event::Leave, InRoomNoMedia, Idle, {LeavePortal, ReportLeft}},
    {Event::Leave, {Joining, EnablingMedia}, Idle, {LeavePortal, EndMedia, ReportFailed, ReportLeft}},
    {Event::Leave, InRoomWithMedia, Idle, {LeavePortal, LeaveRouter, EndMedia, ReportDisabled, ReportLeft}},
    {Event::Leave, DisablingMedia, Idle, {LeavePortal, EndMedia, ReportDisabled, ReportLeft}},
    {Event::Die, {Idle, DisablingMedia}, Dead, {EndMedia}},
};

}  // namespace

std::optional<ZarPortalJoinStep> ZarPortalJoinStepOn(ZarPortalJoinState now, ZarPortalJoinEvent event) {
  const auto* const row = ovra5::rules::find(kTransitions, now.state, event);
  if (!row) return std::nullopt;

  ZarPortalJoinStep step{{row->to, now.hasMedia}, row->actions};
  if (now.hasMedia) {
    // The room already has media. So a new connection isn't reported to it, and the failure of one ends that media.
    std::ranges::replace(step.actions, ReportFailed, ReportDisabled);
    std::erase(step.actions, ReportEnabled);
  }
  if (step.next.state == InRoomWithMedia) step.next.hasMedia = true;
  if (step.actions.has(EndMedia)) step.next.hasMedia = false;
  return step;
}
