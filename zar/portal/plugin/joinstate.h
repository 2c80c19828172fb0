// A membership's way into a room, to its router and back, as a rule without effects.
#pragma once

#include <optional>

#include "base/rules/step.h"

/// The numbers are those of the log.
enum class ZarPortalMembershipState {
  Idle = 0,
  InRoomNoMedia = 2,
  Joining,        ///< the portal has been asked
  Joined,         ///< it has agreed, or the router is known
  EnablingMedia,  ///< the session with the router has been opened
  InRoomWithMedia,
  DisablingMedia,
  Dead = 9,
};

struct ZarPortalJoinState {
  ZarPortalMembershipState state = ZarPortalMembershipState::Idle;
  bool hasMedia = false;  ///< as the room sees it: also while its session is being opened again by the other route

  bool operator==(const ZarPortalJoinState&) const = default;
};

enum class ZarPortalJoinEvent {
  // The room's requests.
  Join,
  GetReflector,
  StartMedia,
  StopMedia,
  Leave,
  // What happens on the way.
  PortalAccepted,
  PortalRefused,
  WrongPin,
  Alerting,  ///< this endpoint's own call rings, and its answer may take long
  RouterDiscovered,
  JoinRequested,
  MemberJoined,
  Retry,  ///< the portal session takes its other route to the router
  Ended,  ///< whatever has been reached is gone, or has been left
  Die,
};

enum class ZarPortalJoinAction {
  ArmTimer,
  ArmLongTimer,
  StopTimer,
  LeavePortal,
  LeaveRouter,     ///< `Ended` follows
  DropSignalling,  ///< a new attempt begins: the answers of the old one are dropped
  EndMedia,        ///< that, and nothing of the conference is kept
  ReportJoined,
  ReportEnabled,
  ReportFailed,
  ReportDisabled,
  ReportLeft,
};

using ZarPortalJoinStep = ovra5::rules::Step<ZarPortalJoinState, ZarPortalJoinAction>;

/// Nothing: a request is refused, a report comes too late.
std::optional<ZarPortalJoinStep> ZarPortalJoinStepOn(ZarPortalJoinState now, ZarPortalJoinEvent event);
