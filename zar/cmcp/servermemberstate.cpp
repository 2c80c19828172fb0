#include "zar/cmcp/servermemberstate.h"

using State = ZarCmcpServerMemberState;
using Event = ZarCmcpServerMemberEvent;
using Step = ZarCmcpServerMemberStep;

namespace {

struct Row {
  Event event;
  State state;
  Step step;
};

constexpr Row kRows[] = {
    {Event::JoinReceived, State::Idle, {State::Authorizing}},
    {Event::Admitted, State::Authorizing, {State::WaitAccept}},
    {Event::Admitted, State::AcceptedEarly, {State::Joined, Step::SendAccept}},
    // It was rejected while the listener was being asked. Only the reply can tell the peer.
    {Event::Admitted, State::Terminated, {State::Terminated, 0, ZarCmcpResult::PermissionDenied}},
    {Event::NotAdmitted, State::Authorizing, {State::Terminated, Step::Release}},
    {Event::NotAdmitted, State::AcceptedEarly, {State::Terminated, Step::Release}},

    {Event::Accept, State::Authorizing, {State::AcceptedEarly}},
    {Event::Accept, State::WaitAccept, {State::Joined, Step::SendAccept}},
    {Event::Reject, State::Authorizing, {State::Terminated, Step::Release}},
    {Event::Reject, State::WaitAccept, {State::Terminated, Step::SendReject | Step::Release}},

    {Event::Leave, State::Joined, {State::Leaving, Step::SendLeave}},
    {Event::LeaveEnded, State::Leaving, {State::Terminated, Step::Release | Step::ReportLeft}},

    {Event::Terminate, State::Idle, {State::Terminated, Step::Release}},
    {Event::Terminate, State::Authorizing, {State::Terminated, Step::Release}},
    {Event::Terminate, State::AcceptedEarly, {State::Terminated, Step::Release}},
    {Event::Terminate, State::WaitAccept, {State::Terminated, Step::Release | Step::ReportTerminated}},
    {Event::Terminate, State::Joined, {State::Terminated, Step::Release | Step::ReportTerminated}},
    {Event::Terminate, State::Leaving, {State::Terminated, Step::Release | Step::ReportLeft}},
};

}  // namespace

Step ZarCmcpServerMemberAdvance(State state, Event event) {
  for (const Row& row : kRows)
    if (row.event == event && row.state == state) return row.step;
  return {state, 0, ZarCmcpResult::InvalidState};
}
