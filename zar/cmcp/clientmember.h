// This endpoint's membership of one conference: it joins, follows the roster, says what it wants to receive, and
// leaves.
//
//   auto member = ZarServiceCreateMember(*service, *session, "conference");
//   ZarCmcpClientMemberSetDisplayText(*member, "Ann");
//   ZarCmcpClientMemberJoin(*member, {.joinCompleted = …, .rosterSet = …});
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "zar/cmcp/values.h"

/// It joins once. It ends with its leave, its removal, an abort, or the end of its session.
struct ZarCmcpClientMember;

enum class ZarCmcpJoinResult {
  Admitted,
  NoResponse,  ///< also when the session ended first
  ProtocolViolation,
  Refused,
  UnknownConference,
  ConferenceFull,
  AlreadyInConference,
  MiscLocalError,
  MiscRemoteError
};

enum class ZarCmcpRemovalCause {
  ConnectionLost = 0,  ///< the session that carried the membership has ended
  Booted = 2,          ///< also when the server gives no reason that is known here
  SessionTerminated = 3,
  ShuttingDown = 4,
  ConferenceDestroyed = 5
};

/// Its functions are called one at a time and in order, without a lock, and may call the member. Any may be empty. The
/// end is told once: by a join that failed, by `leaveCompleted` or by `removed`.
struct ZarCmcpMemberListener {
  std::function<void(ZarCmcpJoinResult)> joinCompleted{};
  /// `cleanly`: the server has answered the leave and the ends of the subscriptions.
  std::function<void(bool cleanly)> leaveCompleted{};
  std::function<void(ZarCmcpRemovalCause)> removed{};
  std::function<void(std::vector<ZarRosterEntry>)> rosterSet{};
  std::function<void(ZarCmcpRosterChange)> rosterModified{};
  std::function<void(std::vector<std::string> participantIds)> selectedParticipantsChanged{};
  std::function<void(std::vector<ZarCmcpMeshDescription>)> meshesSet{};
  std::function<void(ZarCmcpMeshChange)> meshesModified{};
  /// Without a source it comes from the server itself.
  std::function<void(ZarCmcpGenericCommand)> genericCommandReceived{};
};

// These go into the join, and are refused after it.
bool ZarCmcpClientMemberSetDisplayText(ZarCmcpClientMember& member, std::string text);
bool ZarCmcpClientMemberSetGhostMode(ZarCmcpClientMember& member, ZarCmcpGhostMode mode);

/// After false nothing is reported. With true the outcome may have been reported already.
bool ZarCmcpClientMemberJoin(ZarCmcpClientMember& member, ZarCmcpMemberListener listener);

/// True: `leaveCompleted` follows. False: there was nothing to leave, or the member has ended without a report.
bool ZarCmcpClientMemberLeave(ZarCmcpClientMember& member);

/// Ends it without a word to the server or the listener. Waits for a call of the listener that runs on another thread,
/// so the caller holds no lock that the listener takes.
void ZarCmcpClientMemberAbort(ZarCmcpClientMember& member);

/// `content` is markup (see xml::isContent). The source defaults to the member's own name; no destination is everybody.
bool ZarCmcpClientMemberSendGenericCommand(ZarCmcpClientMember& member, ZarCmcpGenericCommand command);

// What the member wants to receive. Each is false when it couldn't be sent; the server's answer is not reported.

bool ZarCmcpClientMemberShowSource(ZarCmcpClientMember& member, const std::string& sourceId,
                                   const std::optional<ZarShowRequest>& show);
/// The source arrives while its participant is selected.
bool ZarCmcpClientMemberShowSourceAutomatically(ZarCmcpClientMember& member, const std::string& sourceId);
bool ZarCmcpClientMemberHideSource(ZarCmcpClientMember& member, const std::string& sourceId);

/// So many of the loudest speakers.
bool ZarCmcpClientMemberSelectAudio(ZarCmcpClientMember& member, std::uint32_t count);

inline constexpr std::uint32_t kZarCmcpGenerations = 96;
/// Of several requests for one generation the last holds; those beyond the last generation are ignored.
bool ZarCmcpClientMemberSelectVideo(ZarCmcpClientMember& member, const std::vector<ZarCmcpGenerationRequest>& requests,
                                    bool switchOthersOff);

bool ZarCmcpClientMemberSetSelfViewPolicy(ZarCmcpClientMember& member, ZarCmcpSelfViewPolicy policy);
bool ZarCmcpClientMemberSetDynamicViewPolicy(ZarCmcpClientMember& member, bool showEvenIfStaticallyViewed);

// For when the server is heard over another connection, since much may have been lost with the one before.

/// Sends again which of these it hasn't answered.
void ZarCmcpClientMemberRepeatUnanswered(ZarCmcpClientMember& member);
/// Asks for the full roster and selection.
void ZarCmcpClientMemberCatchUp(ZarCmcpClientMember& member);

// ---- Called by tests alone ----

/// Goes into the join, and is refused after it.
bool ZarCmcpClientMemberSetLocalConferenceId(ZarCmcpClientMember& member, std::string id);

/// Before the join they go into it. False once the member leaves.
bool ZarCmcpClientMemberUpdateFlags(ZarCmcpClientMember& member, const ZarOptionalFlagTriple& flags);

/// Says whether it was sent; the server's answer is not reported.
bool ZarCmcpClientMemberBlockParticipants(ZarCmcpClientMember& member, const std::vector<std::string>& block,
                                          const std::vector<std::string>& unblock);
