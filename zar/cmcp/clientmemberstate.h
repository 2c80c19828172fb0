// The life of a client's conference member, as a rule without locks or commands.
#pragma once

#include "base/rules/step.h"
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

enum class ZarCmcpClientMemberAction {
  SendJoin,
  Subscribe,
  Unsubscribe,
  SendLeave,
  Release,  ///< its dialog and its subscriptions go
  ReportJoin,
  ReportLeft,
  ReportRemoved
};

struct ZarCmcpClientMemberStep {
  ZarCmcpClientMemberState next;
  ovra5::rules::Actions<ZarCmcpClientMemberAction> actions{};
  /// The reply to a command. An operation has been taken when it is Ok.
  ZarCmcpResult result = ZarCmcpResult::Ok;
};

ZarCmcpClientMemberStep ZarCmcpClientMemberStepOn(ZarCmcpClientMemberState state, ZarCmcpClientMemberEvent event);
