// The server's end of one participant's membership of one conference.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/cmcp/cmcpresult.h"
#include "zar/cmcp/values.h"

struct ZarCmcpServerMember;

/// What a member asks of its conference. Called without a lock; an empty function is skipped, or answers 501.
struct ZarCmcpConference {
  /// The member waits for Accept or Reject, which from now on follow the answer to its join.
  std::function<void()> admitted{};
  /// One of these two tells of the end of a member that was admitted and not rejected: `left` after the server's own
  /// leave.
  std::function<void(ZarCmcpDialogEndReason)> terminated{};
  std::function<void()> left{};

  std::function<void(ZarParticipantFlags)> updated{};
  /// The member needs the full state of that package now. The conference sends it, so that it is in order with the
  /// changes.
  std::function<void(ZarCmcpPackage)> subscribed{};
  std::function<ZarCmcpResult(const std::string& sourceId, ZarCmcpStreamState, const std::optional<ZarShowRequest>&)>
      showSource{};
  std::function<void(std::uint32_t count)> selectAudio{};
  /// False, or no such function, answers 500.
  std::function<bool(const std::vector<ZarCmcpGenerationRequest>&)> selectVideo{};
  std::function<void(ZarCmcpSelfViewPolicy)> setSelfViewPolicy{};
  std::function<void(bool showEvenIfStaticallyViewed)> setDynamicViewPolicy{};
  std::function<void(const std::vector<std::string>& block, const std::vector<std::string>& unblock)>
      blockParticipants{};
  /// Its source is whatever the peer claims.
  std::function<void(const ZarCmcpGenericCommand&)> genericData{};
};

/// Admits the member and fills in its conference, or refuses it. An admitted member waits for Accept or Reject, which
/// may also be called from here.
using ZarCmcpJoinListener =
    std::function<ZarCmcpResult(const std::shared_ptr<ZarCmcpServerMember>& member, ZarCmcpConference& conference)>;

struct ZarCmcpMemberInfo {
  std::string name{};  ///< the peer of its session; where the tunnel doesn't know one, who the peer says it is
  std::string conference{};
  std::optional<std::string> session{}, displayText{}, localConferenceId{};
  std::optional<ZarCmcpMeshId> mesh{};
  ZarCmcpGhostMode ghostMode = ZarCmcpGhostMode::noSel;
  ZarParticipantFlags flags{};
};
ZarCmcpMemberInfo ZarCmcpServerMemberGetInfo(const ZarCmcpServerMember& member);

// False when the state doesn't allow it, or the command could not be sent.
bool ZarCmcpServerMemberAccept(ZarCmcpServerMember& member);
bool ZarCmcpServerMemberReject(ZarCmcpServerMember& member);
bool ZarCmcpServerMemberLeave(ZarCmcpServerMember& member, ZarCmcpLeaveReason reason);

/// Ends it without a word to the peer.
void ZarCmcpServerMemberTerminate(ZarCmcpServerMember& member);

/// `content` is markup (see xml::isContent). Without a source it comes from the server itself.
bool ZarCmcpServerMemberSendGenericData(ZarCmcpServerMember& member, ZarCmcpGenericCommand command);

// These reach a member that is accepted and has subscribed. A roster, or a change of it, without entries isn't sent.
void ZarCmcpServerMemberNotifyRoster(ZarCmcpServerMember& member, std::vector<ZarRosterEntry> roster);
void ZarCmcpServerMemberNotifyRosterChange(ZarCmcpServerMember& member, const ZarCmcpRosterChange& change);
void ZarCmcpServerMemberNotifySelectedParticipants(ZarCmcpServerMember& member,
                                                   const std::vector<ZarRosterEntry>& selected);

// ---- Called by tests alone ----

/// Reaches a member that is accepted and has subscribed.
void ZarCmcpServerMemberNotifyConferenceFoci(ZarCmcpServerMember& member, const ZarCmcpMeshChange& change, bool full);

/// Selected participants are named by their id alone.
void ZarCmcpServerMemberSetPlainSelection(ZarCmcpServerMember& member, bool plain);
