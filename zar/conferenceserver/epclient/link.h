// The rules of the endpoint's link to its manager: from a state and an event to the next state and what is to be done.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "base/timer/clock.h"
#include "zar/conferenceserver/epclient/status.h"

struct ZarCsEpLink {
  std::chrono::seconds heartbeatTimeout{40};
  ZarCsEpClientState state = ZarCsEpClientState::NotStarted;
  ZarCsEpClientStatus status = ZarCsEpClientStatus::OK;
  bool haveVmAddress = false;

  ovra5::Clock::Time joinStart{};
  bool joinOutstanding = false;  ///< a ConnCheck or a Join awaits its acknowledgement
  ZarCsEpClientStatus joinTimeoutStatus =
      ZarCsEpClientStatus::NoComms;  ///< the status to report when a join takes too long

  bool authorized = false;
  ovra5::Clock::Time authWaitStart{};
  bool heartbeatOutstanding = false;
  ovra5::Clock::Time lastHeartbeatAck{};
  std::uint32_t backoffCount = 0;

  bool isJoined() const {
    return state == ZarCsEpClientState::WaitStartUpdating || state == ZarCsEpClientState::Running;
  }
};

enum class ZarCsEpLinkSend { Nothing, ConnCheck, Join, Heartbeat, Exit };

struct ZarCsEpLinkEvent {
  enum Kind {
    Start,
    AddressGiven,
    AddressWithdrawn,
    Tick,            ///< every 10 s
    Acknowledged,    ///< `request`; `code` is a Join's RejectCode or a Heartbeat's status
    Unanswered,      ///< `request`, which timed out or could not be sent
    UpdatesStarted,  ///< StartUpdates has been accepted
    Reset,           ///< `code` is its option
    ManagerConnect,  ///< the manager has called, and asks for us
    ForeignConnect,  ///< the manager has asked for another endpoint
    Exit,
    Stop,
  };

  Kind kind;
  ZarCsEpLinkSend request = ZarCsEpLinkSend::Nothing;
  int code = 0;
  std::uint32_t random = 0;  ///< for a tick
};

/// What is worth a log line.
enum class ZarCsEpLinkRemark {
  None,
  Unexpected,
  WaitingForManager,
  Joining,
  JoiningAfterDisconnect,
  ResendingConnCheck,
  Joined,
  JoinedUnauthorized,
  BadVersion,
  BadSessionId,
  ContactLost,
  ManagerError,
  UnknownRejection,
  StillUnauthorized,
  AuthorizationLost,
  RejoinRequested,
  UnknownHeartbeatStatus,
  UnknownReset,
};

struct ZarCsEpLinkStep {
  struct Report {
    ZarCsEpClientStatus status;
    ZarCsEpClientState state;  ///< at the moment of the change, which a restart may follow at once
  };

  ZarCsEpLink next;
  std::optional<Report> report{};
  bool disconnects = false;  ///< before sending
  ZarCsEpLinkSend send = ZarCsEpLinkSend::Nothing;
  ZarCsEpLinkRemark remark = ZarCsEpLinkRemark::None;
};

ZarCsEpLinkStep ZarCsEpLinkStepOn(const ZarCsEpLink& link, const ZarCsEpLinkEvent& event, ovra5::Clock::Time now);

/// Whether a tick may try to reach a manager that is lost; it counts the tick. The first six may. Then come bands of
/// 12, 24, 48 … ticks with six attempts each, shifted at random so that endpoints don't come back all at once.
bool ZarCsEpLinkTickBackoff(std::uint32_t& count, std::uint32_t random);
