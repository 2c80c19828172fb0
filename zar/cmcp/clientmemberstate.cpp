#include "zar/cmcp/clientmemberstate.h"

using State = ZarCmcpClientMemberState;
using Phase = State::Phase;
using Event = ZarCmcpClientMemberEvent;
using Step = ZarCmcpClientMemberStep;
using Result = ZarCmcpResult;

namespace {

struct Row {
  Event event;
  Phase phase, next;
  unsigned actions = 0;
  Result result = Result::Ok;
};

constexpr Row kRows[] = {
    {Event::Join, Phase::Created, Phase::Joining, Step::SendJoin},

    {Event::JoinAnswered, Phase::Joining, Phase::AwaitingAdmission},
    {Event::JoinAnswered, Phase::LeavingEarly, Phase::Leaving, Step::SendLeave},
    {Event::JoinFailed, Phase::Joining, Phase::Ended, Step::ReportJoin},
    {Event::JoinFailed, Phase::LeavingEarly, Phase::Ended, Step::ReportLeft},

    // The server's decision may overtake its answer to the join.
    {Event::AcceptReceived, Phase::Joining, Phase::Active, Step::Subscribe | Step::ReportJoin},
    {Event::AcceptReceived, Phase::AwaitingAdmission, Phase::Active, Step::Subscribe | Step::ReportJoin},
    {Event::AcceptReceived, Phase::LeavingEarly, Phase::Ended, Step::ReportLeft, Result::DialogTerminating},
    {Event::RejectReceived, Phase::Joining, Phase::Ended, Step::ReportJoin},
    {Event::RejectReceived, Phase::AwaitingAdmission, Phase::Ended, Step::ReportJoin},
    {Event::RejectReceived, Phase::LeavingEarly, Phase::Ended, Step::ReportLeft, Result::DialogTerminating},
    {Event::LeaveReceived, Phase::Active, Phase::Ended, Step::ReportRemoved},
    {Event::LeaveReceived, Phase::LeavingEarly, Phase::Ended, Step::ReportLeft, Result::DialogTerminating},

    {Event::Leave, Phase::Joining, Phase::LeavingEarly},
    {Event::Leave, Phase::AwaitingAdmission, Phase::Leaving, Step::SendLeave},
    {Event::Leave, Phase::Active, Phase::Leaving, Step::Unsubscribe | Step::SendLeave},

    {Event::TunnelClosed, Phase::Created, Phase::Ended},
    {Event::TunnelClosed, Phase::Joining, Phase::Ended, Step::ReportJoin},
    {Event::TunnelClosed, Phase::AwaitingAdmission, Phase::Ended, Step::ReportJoin},
    {Event::TunnelClosed, Phase::Active, Phase::Ended, Step::ReportRemoved},
    {Event::TunnelClosed, Phase::LeavingEarly, Phase::Ended, Step::ReportLeft},
    {Event::TunnelClosed, Phase::Leaving, Phase::Ended, Step::ReportLeft},
};

Step enter(State state, Phase next, unsigned actions, Result result = Result::Ok) {
  if (next == Phase::Ended && state.phase != Phase::Ended) actions |= Step::Release;
  if (actions & Step::SendLeave) state.outstanding = 1 + (actions & Step::Unsubscribe ? state.subscriptions : 0);
  state.phase = next;
  return {state, actions, result};
}

}  // namespace

Step ZarCmcpClientMemberAdvance(State state, Event event) {
  if (event == Event::Abort) return enter(state, Phase::Ended, 0);
  if (event == Event::TunnelClosed) state.cleanly = false;
  if (state.phase == Phase::Leaving && (event == Event::PartEnded || event == Event::PartFailed)) {
    if (event == Event::PartFailed) state.cleanly = false;
    return --state.outstanding > 0 ? Step{state} : enter(state, Phase::Ended, Step::ReportLeft);
  }
  for (const Row& row : kRows)
    if (row.event == event && row.phase == state.phase) return enter(state, row.next, row.actions, row.result);
  const bool ending = state.phase == Phase::Leaving || state.phase == Phase::Ended;
  return {state, 0, ending ? Result::DialogTerminating : Result::InvalidState};
}
