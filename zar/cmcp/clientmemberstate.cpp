#include "zar/cmcp/clientmemberstate.h"

#include <utility>

using State = ZarCmcpClientMemberState;
using Event = ZarCmcpClientMemberEvent;
using Action = ZarCmcpClientMemberAction;
using Actions = ovra5::rules::Actions<Action>;
using Step = ZarCmcpClientMemberStep;
using Result = ZarCmcpResult;

namespace {

using enum ZarCmcpClientMemberState::Phase;
using enum ZarCmcpClientMemberAction;

struct Transition {
  Event event;
  ovra5::rules::Range<State::Phase> from;
  State::Phase to;
  std::initializer_list<Action> actions{};
  Result result = Result::Ok;
};

const Transition kTransitions[] = {
    {Event::Join, Created, Joining, {SendJoin}},

    {Event::JoinAnswered, Joining, AwaitingAdmission},
    {Event::JoinAnswered, LeavingEarly, Leaving, {SendLeave}},
    {Event::JoinFailed, Joining, Ended, {ReportJoin}},
    {Event::JoinFailed, LeavingEarly, Ended, {ReportLeft}},

    // The server's decision may overtake its answer to the join.
    {Event::AcceptReceived, {Joining, AwaitingAdmission}, Active, {Subscribe, ReportJoin}},
    {Event::AcceptReceived, LeavingEarly, Ended, {ReportLeft}, Result::DialogTerminating},
    {Event::RejectReceived, {Joining, AwaitingAdmission}, Ended, {ReportJoin}},
    {Event::RejectReceived, LeavingEarly, Ended, {ReportLeft}, Result::DialogTerminating},
    {Event::LeaveReceived, Active, Ended, {ReportRemoved}},
    {Event::LeaveReceived, LeavingEarly, Ended, {ReportLeft}, Result::DialogTerminating},

    {Event::Leave, Joining, LeavingEarly},
    {Event::Leave, AwaitingAdmission, Leaving, {SendLeave}},
    {Event::Leave, Active, Leaving, {Unsubscribe, SendLeave}},

    {Event::TunnelClosed, Created, Ended},
    {Event::TunnelClosed, {Joining, AwaitingAdmission}, Ended, {ReportJoin}},
    {Event::TunnelClosed, Active, Ended, {ReportRemoved}},
    {Event::TunnelClosed, LeavingEarly, Ended, {ReportLeft}},
    {Event::TunnelClosed, Leaving, Ended, {ReportLeft}},
};

Step enter(State state, State::Phase next, Actions actions, Result result = Result::Ok) {
  if (next == Ended && state.phase != Ended) actions.push_back(Release);
  if (actions.has(SendLeave)) state.outstanding = 1 + (actions.has(Unsubscribe) ? state.subscriptions : 0);
  state.phase = next;
  return {state, std::move(actions), result};
}

}  // namespace

Step ZarCmcpClientMemberStepOn(State state, Event event) {
  if (event == Event::Abort) return enter(state, Ended, {});
  if (event == Event::TunnelClosed) state.cleanly = false;
  if (state.phase == Leaving && (event == Event::PartEnded || event == Event::PartFailed)) {
    if (event == Event::PartFailed) state.cleanly = false;
    return --state.outstanding > 0 ? Step{state} : enter(state, Ended, {ReportLeft});
  }
  if (const auto* const row = ovra5::rules::find(kTransitions, state.phase, event))
    return enter(state, row->to, row->actions, row->result);
  return {state, {}, state.phase == Leaving || state.phase == Ended ? Result::DialogTerminating : Result::InvalidState};
}
