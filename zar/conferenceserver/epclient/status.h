// How far the endpoint's link to its manager has come, and what is wrong with it.
#pragma once

enum class ZarCsEpClientState {
  NotStarted,
  WaitConnect,  ///< no address of the manager is known
  Joining,
  WaitStartUpdating,  ///< joined, and perhaps not yet authorized
  Running,            ///< commands are accepted
  WaitExitAck,
  Idle,          ///< given up until the address changes; the status says why
  Disconnected,  ///< between two attempts
  Stopped,
};

enum class ZarCsEpClientStatus {
  OK,
  ContactLost,   ///< not joined after 30 s, and the manager says so
  VmSysErr,      ///< not joined after 30 s because of the manager's own error
  NoComms,       ///< not joined after 30 s, or the heartbeat has timed out
  LongAuthWait,  ///< not authorized 30 s after joining
  BadConnect,    ///< the manager takes us for another endpoint
  BadVersion,
  BadSessionId,
  ExitAcked,
  ExitFailed,
  BadComms,  ///< the manager has said something that makes no sense
  RebootRequested,
  ShutdownRequested,
  RestartRequested,
  ClearRequested,
  InternalError,
};

const char* ZarCsEpClientStateToString(ZarCsEpClientState state);
const char* ZarCsEpClientStatusToString(ZarCsEpClientStatus status);
