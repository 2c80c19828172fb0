// The life of a server's conference member, as a rule without locks or commands.
#pragma once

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

struct ZarCmcpServerMemberStep {
  enum Action : unsigned {
    SendAccept = 1,
    SendReject = 2,
    SendLeave = 4,
    Release = 8,  ///< its dialog and its subscriptions go
    ReportTerminated = 16,
    ReportLeft = 32
  };

  ZarCmcpServerMemberState state;
  unsigned actions = 0;
  /// The reply to a command. An operation has been taken when it is Ok.
  ZarCmcpResult result = ZarCmcpResult::Ok;
};

ZarCmcpServerMemberStep ZarCmcpServerMemberAdvance(ZarCmcpServerMemberState state, ZarCmcpServerMemberEvent event);
