#include "zar/cmcp/servermemberstate.h"

using State = ZarCmcpServerMemberState;
using Event = ZarCmcpServerMemberEvent;
using Result = ZarCmcpResult;

namespace {

using enum ZarCmcpServerMemberState;
using enum ZarCmcpServerMemberAction;

const ovra5::rules::Transition<State, Event, ZarCmcpServerMemberAction> kTransitions[] = {
    {Event::JoinReceived, Idle, Authorizing},
    {Event::Admitted, Authorizing, WaitAccept},
    {Event::Admitted, AcceptedEarly, Joined, {SendAccept}},
    {Event::NotAdmitted, {Authorizing, AcceptedEarly}, Terminated, {Release}},

    {Event::Accept, Authorizing, AcceptedEarly},
    {Event::Accept, WaitAccept, Joined, {SendAccept}},
    {Event::Reject, Authorizing, Terminated, {Release}},
    {Event::Reject, WaitAccept, Terminated, {SendReject, Release}},

    {Event::Leave, Joined, Leaving, {SendLeave}},
    {Event::LeaveEnded, Leaving, Terminated, {ReportLeft, Release}},

    {Event::Terminate, {Idle, AcceptedEarly}, Terminated, {Release}},
    {Event::Terminate, {WaitAccept, Joined}, Terminated, {ReportTerminated, Release}},
    {Event::Terminate, Leaving, Terminated, {ReportLeft, Release}},
};

}  // namespace

ZarCmcpServerMemberStep ZarCmcpServerMemberStepOn(State state, Event event) {
  if (const auto* const row = ovra5::rules::find(kTransitions, state, event)) return {row->to, row->actions};
  // The join listener has itself rejected the member, so the reply to the join carries the refusal.
  const bool isRejected = event == Event::Admitted && state == Terminated;
  return {state, {}, isRejected ? Result::PermissionDenied : Result::InvalidState};
}
