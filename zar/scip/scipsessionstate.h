// The life of a session, as a rule without locks or commands.
#pragma once

#include "base/rules/step.h"
#include "zar/records/media/capabilities.h"
#include "zar/scip/scipresult.h"

struct ZarScipSessionState {
  enum class Phase {
    Idle,
    Initiating,
    WaitRemoteAccept,
    Authorizing,
    WaitLocalAnswer,
    WaitLocalAccept,
    DelayAccept,  ///< accepted before it was answered
    Active,
    Terminating,
    Terminated
  };
  enum class Update {
    Idle,
    Initiating,
    WaitLocalAnswer,
    WaitLocalAccept,
    WaitRemoteAccept,
    Updating  ///< a sessionUpdate, the change of a session that isn't active yet, is under way
  };

  Phase phase = Phase::Idle;
  Update incoming = Update::Idle, outgoing = Update::Idle;
  bool postponed = false;          ///< the peer has yet to hear of the local capabilities
  bool lost = false;               ///< they were sent, and weren't taken
  bool repeated = false;           ///< answers and conclusions that come may be an earlier offer's
  bool terminateDeferred = false;  ///< until the initiate is answered

  bool operator==(const ZarScipSessionState&) const = default;
};

struct ZarScipSessionEvent {
  enum Kind {
    // The owner's operations.
    Initiate,
    SetCapabilities,
    Accept,
    AcceptUpdate,
    RejectUpdate,
    Terminate,
    Stop,  ///< also a session that isn't admitted, and an initiate or a terminate that returns false
    Admitted,

    // The peer's commands. The first three are all a sessionInitiate.
    OfferReceived,
    ShowReceived,
    RefreshReceived,
    AnswerReceived,
    AcceptReceived,
    RejectReceived,
    UpdateReceived,
    TerminateReceived,
    PeerHeard,  ///< any command or reply, after capabilities were lost

    // How our commands end.
    InitiateAcked,
    InitiateFailed,
    ReinitiateAcked,
    ReinitiateFailed,
    ReinitiateLost,
    ReinitiateRefused,  ///< for now: the peer may take it in a moment
    UpdateAcked,
    UpdateRefused,
    UpdateLost,
    Failed  ///< the session can't go on; also the end of a terminate, however it was answered
  };

  Kind kind;
  ZarSessionEndReason reason = ZarSessionEndReason::ConnectionFailure;  ///< of a failure
  bool usable = true;  ///< the capabilities that came with a command could be read
};

enum class ZarScipSessionAction {
  StoreRemote,
  AskAdmission,

  // Commands to the peer.
  SendInitiate,
  SendAnswer,
  SendUpdateAnswer,
  SendUpdate,
  SendAccept,
  SendUpdateAccept,
  SendUpdateReject,
  SendReinitiate,
  SendTerminate,

  StartRefresh,
  ReportAccepted,
  ReportOffer,
  ReportRemoteUpdated,
  ReportUpdateAccepted,
  ReportUpdateRejected,
  ReportShow,
  ReportTerminated,
  ReportTerminateCompleted,
  AwaitAnswer,  ///< limits how long a deferred terminate waits
  Release       ///< its dialog, its refresher and its tunnel go
};

struct ZarScipSessionStep {
  ZarScipSessionState next;
  ovra5::rules::Actions<ZarScipSessionAction> actions{};
  /// The reply to a command. An operation has been taken when it is Ok.
  ZarScipResultCode result = ZarScipResultCode::Ok;
  ZarSessionEndReason reason = ZarSessionEndReason::ConnectionFailure;  ///< with Release
};

ZarScipSessionStep ZarScipSessionStepOn(const ZarScipSessionState& state, const ZarScipSessionEvent& event);

/// Why a session ends whose command was refused with that result.
ZarSessionEndReason ZarScipSessionResultToReason(std::uint32_t result);
