// A membership's way into a room, to its conference and back, as a rule without effects.
#pragma once

#include <optional>

#include "base/rules/step.h"

/// The numbers are those of the log.
enum class ZarXmppMembershipState {
  Idle,
  Entering,
  InRoom,
  GettingReflector,
  HasReflector,       ///< the room gathers its candidates
  OpeningSession,     ///< the conference has been offered media
  JoiningConference,  ///< and has accepted it
  InRoomWithMedia,
  LeavingConference,
  Dead,
};

enum class ZarXmppJoinEvent {
  // The room's requests.
  Enter,
  GetReflector,
  StartMedia,
  StopMedia,
  Leave,
  // What happens on the way.
  Entered,
  NotEntered,
  Expelled,
  ReflectorAcquired,
  SessionAccepted,
  MemberJoined,
  MediaEnded,
  MemberLeft,
  Die,  ///< the sign-in has ended, which is reported to the service's listener instead
};

enum class ZarXmppJoinAction {
  ArmTimer,
  ArmLongTimer,
  ArmShortTimer,
  StopTimer,
  SendEnter,
  SendExit,
  AskForReflector,
  OpenSession,
  JoinConference,
  LeaveConference,
  EndMedia,  ///< and tells the room, if it was asked for media
  ForgetRoom,
  ReportJoined,
  ReportNotJoined,
  ReportEnabled,
  ReportFailed,
  ReportDisabled,
  ReportLeft,
};

using ZarXmppJoinStep = ovra5::rules::Step<ZarXmppMembershipState, ZarXmppJoinAction>;

/// Nothing: a request is refused, a report comes too late.
std::optional<ZarXmppJoinStep> ZarXmppJoinStepOn(ZarXmppMembershipState now, ZarXmppJoinEvent event);
