// The life of a server's conference member, as a rule without locks or commands.
#pragma once

#include "base/rules/step.h"
#include "zar/cmcp/cmcpresult.h"

enum class ZarCmcpServerMemberState {
  Idle,
  Authorizing,    ///< the join listener is being asked
  AcceptedEarly,  ///< and has accepted already
  WaitAccept,
  Joined,
  Leaving,
  Terminated
};

enum class ZarCmcpServerMemberEvent {
  JoinReceived,
  Admitted,
  NotAdmitted,
  Accept,
  Reject,
  Leave,
  LeaveEnded,  ///< however it was answered
  Terminate
};

enum class ZarCmcpServerMemberAction {
  SendAccept,
  SendReject,
  SendLeave,
  Release,  ///< its dialog and its subscriptions go
  ReportTerminated,
  ReportLeft
};

struct ZarCmcpServerMemberStep {
  ZarCmcpServerMemberState next;
  ovra5::rules::Actions<ZarCmcpServerMemberAction> actions{};
  /// The reply to a command. An operation has been taken when it is Ok.
  ZarCmcpResult result = ZarCmcpResult::Ok;
};

ZarCmcpServerMemberStep ZarCmcpServerMemberStepOn(ZarCmcpServerMemberState state, ZarCmcpServerMemberEvent event);
