// The life of a client's conference member, as a rule without locks or commands.
#pragma once

#include "zar/cmcp/cmcpresult.h"

struct ZarCmcpClientMemberState {
  enum class Phase {
    Created,
    Joining,
    AwaitingAdmission,
    LeavingEarly,  ///< the leave waits for the answer to the join
    Active,
    Leaving,
    Ended
  };

  Phase phase = Phase::Created;
  int subscriptions = 2;
  int outstanding = 0;  ///< the answers that a leave waits for
  bool cleanly = true;
};

enum class ZarCmcpClientMemberEvent {
  Join,
  Leave,
  Abort,  ///< also a join or a leave that returns false
  JoinAnswered,
  JoinFailed,
  AcceptReceived,
  RejectReceived,
  LeaveReceived,
  PartEnded,   ///< the leave, or the end of a subscription, was answered
  PartFailed,  ///< it wasn't
  TunnelClosed
};

struct ZarCmcpClientMemberStep {
  enum Action : unsigned {
    SendJoin = 1,
    Subscribe = 2,
    Unsubscribe = 4,
    SendLeave = 8,
    Release = 16,  ///< its dialog and its subscriptions go
    ReportJoin = 32,
    ReportLeft = 64,
    ReportRemoved = 128
  };

  ZarCmcpClientMemberState state;
  unsigned actions = 0;
  /// The reply to a command. An operation has been taken when it is Ok.
  ZarCmcpResult result = ZarCmcpResult::Ok;
};

ZarCmcpClientMemberStep ZarCmcpClientMemberAdvance(ZarCmcpClientMemberState state, ZarCmcpClientMemberEvent event);
