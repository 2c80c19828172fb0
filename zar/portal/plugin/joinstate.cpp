#include "zar/portal/plugin/joinstate.h"

#include <algorithm>

namespace {

using enum ZarPortalMembershipState;
using enum ZarPortalJoinAction;
using State = ZarPortalMembershipState;
using Event = ZarPortalJoinEvent;

/// It holds from `first` to `last`.
struct Transition {
  Event event;
  State first, last;
  std::optional<State> to;  ///< nothing: it stays
  std::initializer_list<ZarPortalJoinAction> actions;
};

const Transition kTransitions[] = {
    {Event::Join, Idle, InRoomNoMedia, InRoomNoMedia, {ReportJoined}},
    {Event::GetReflector, Idle, InRoomNoMedia, Joining, {DropSignalling, ArmTimer}},
    {Event::PortalAccepted, Joining, Joining, Joined, {ArmTimer}},
    {Event::PortalRefused, Joining, Joined, InRoomNoMedia, {LeavePortal, EndMedia, ReportFailed}},
    {Event::WrongPin, Joining, Joined, Idle, {LeavePortal, EndMedia, ReportFailed}},
    {Event::Alerting, Joining, Joined, Joined, {ArmLongTimer}},
    {Event::RouterDiscovered, Joining, Joined, Joined, {ArmLongTimer}},
    {Event::StartMedia, Joining, Joined, {}, {ArmTimer}},
    {Event::JoinRequested, Joining, EnablingMedia, EnablingMedia, {DropSignalling, ArmTimer}},
    {Event::MemberJoined, EnablingMedia, EnablingMedia, InRoomWithMedia, {StopTimer, ReportEnabled}},
    {Event::Retry, Joining, InRoomWithMedia, Joined, {DropSignalling, ArmTimer}},

    {Event::StopMedia, Idle, Idle, Idle, {}},
    {Event::StopMedia, InRoomNoMedia, EnablingMedia, InRoomNoMedia, {LeavePortal, EndMedia, ReportDisabled}},
    {Event::StopMedia, InRoomWithMedia, InRoomWithMedia, DisablingMedia, {LeavePortal, LeaveRouter}},
    {Event::StopMedia, DisablingMedia, DisablingMedia, InRoomNoMedia, {EndMedia, ReportDisabled}},
    {Event::Ended, Joining, InRoomWithMedia, InRoomNoMedia, {LeavePortal, EndMedia, ReportFailed}},
    {Event::Ended, DisablingMedia, DisablingMedia, InRoomNoMedia, {EndMedia, ReportDisabled}},

    {Event::Leave, Idle, Idle, Idle, {ReportLeft}},
    {Event::Leave, InRoomNoMedia, InRoomNoMedia, Idle, {LeavePortal, ReportLeft}},
    {Event::Leave, Joining, EnablingMedia, Idle, {LeavePortal, EndMedia, ReportFailed, ReportLeft}},
    {Event::Leave,
     InRoomWithMedia,
     InRoomWithMedia,
     Idle,
     {LeavePortal, LeaveRouter, EndMedia, ReportDisabled, ReportLeft}},
    {Event::Leave, DisablingMedia, DisablingMedia, Idle, {LeavePortal, EndMedia, ReportDisabled, ReportLeft}},
    {Event::Die, Idle, DisablingMedia, Dead, {EndMedia}},
};

}  // namespace

std::optional<ZarPortalJoinStep> ZarPortalJoinStepOn(ZarPortalJoinState now, ZarPortalJoinEvent event) {
  const auto row = std::ranges::find_if(kTransitions, [&](const Transition& one) {
    return one.event == event && one.first <= now.state && now.state <= one.last;
  });
  if (row == std::end(kTransitions)) return std::nullopt;

  ZarPortalJoinStep step{{row->to.value_or(now.state), now.hasMedia}, row->actions};
  if (now.hasMedia) {
    // A room that has media hears of no beginning, only of the end.
    std::ranges::replace(step.actions, ReportFailed, ReportDisabled);
    std::erase(step.actions, ReportEnabled);
  }
  if (step.next.state == InRoomWithMedia) step.next.hasMedia = true;
  if (std::ranges::count(step.actions, EndMedia) != 0) step.next.hasMedia = false;
  return step;
}
