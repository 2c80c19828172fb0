/*
 * Carries the room's wishes to the conference's client member, and puts the conference's outcomes
 * into the room's own terms. A request first asks the derived class for the current access, and
 * reaches the member only if there is one in the state that the request needs. The audio limit and
 * the ghost mode are kept here as well, in atomics since these methods take no lock. `prepare` and
 * `begin` hand them to a member around its join.
 */
#include "zar/cmcp/cmcpmembership.h"

using Member = ZarCmcpClientMember;

// Results without a case of their own become MiscRemoteError, so a new enumerator that is missing
// here is blamed on the remote side without a compile error.
ZarRoomMediaFailReason ZarCmcpJoinResultGetFailReason(ZarCmcpJoinResult result) {
  using Failed = ZarRoomMediaFailReason;
  switch (result) {
    using enum ZarCmcpJoinResult;
    case NoResponse:
      return Failed::NoResponse;
    case ProtocolViolation:
      return Failed::Rejected;
    case Refused:
      return Failed::InvalidPassword;
    case UnknownConference:
      return Failed::NoConference;
    case ConferenceFull:
      return Failed::RoomFull;
    case MiscLocalError:
      return Failed::MiscLocalError;
    default:
      return Failed::MiscRemoteError;
  }
}

// Causes that are not listed reach the room as a lost signaling connection.
ZarRoomMediaDisableReason ZarCmcpRemovalCauseGetDisableReason(ZarCmcpRemovalCause cause) {
  using Disabled = ZarRoomMediaDisableReason;
  switch (cause) {
    using enum ZarCmcpRemovalCause;
    case Booted:
      return Disabled::Booted;
    case SessionTerminated:
      return Disabled::SessionTerminated;
    case ShuttingDown:
      return Disabled::ServerShuttingDown;
    case ConferenceDestroyed:
      return Disabled::ConferenceDestroyed;
    default:
      return Disabled::SignalingConnectionLost;
  }
}

// `access` holds a reference of its own, so the member lives through the request even if the
// membership lets go of it meanwhile. False means that there is no media, no member, or that the
// request itself returned false.
bool ZarCmcpMembership::ask(const std::function<bool(Member&)>& request) const {
  const ConferenceAccess access = conferenceAccess();
  return access.hasMedia && access.member && request(*access.member);
}

bool ZarCmcpMembership::showSource(const std::string& sourceId, const std::optional<ZarShowRequest>& request) {
  return ask([&](Member& member) { return ZarCmcpClientMemberShowSource(member, sourceId, request); });
}

bool ZarCmcpMembership::showSourceAutomatically(const std::string& sourceId) {
  return ask([&](Member& member) { return ZarCmcpClientMemberShowSourceAutomatically(member, sourceId); });
}

bool ZarCmcpMembership::hideSource(const std::string& sourceId) {
  return ask([&](Member& member) { return ZarCmcpClientMemberHideSource(member, sourceId); });
}

bool ZarCmcpMembership::setMaxAudioSources(std::uint32_t count) {
  // Stored first: if the member joins now, `begin` finds it.
  audioSources_ = count;
  const ConferenceAccess access = conferenceAccess();
  // Without media, true means that the count is kept for `begin`; only a dead membership gives
  // false.
  if (!access.hasMedia) return !access.isDead;
  return ask([&](Member& member) { return ZarCmcpClientMemberSelectAudio(member, count); });
}

bool ZarCmcpMembership::showSelected(const std::vector<ZarGenerationRequest>& generations, bool switchOthersOff) {
  std::vector<ZarCmcpGenerationRequest> requests;
  for (const auto& [generation, show, request] : generations) requests.push_back({generation, show, request});
  const ConferenceAccess access = conferenceAccess();
  if (!access.hasMedia) return !access.isDead;
  return ask([&](Member& member) { return ZarCmcpClientMemberSelectVideo(member, requests, switchOthersOff); });
}

bool ZarCmcpMembership::setSelfViewPolicy(ZarSelfViewPolicy policy) {
  // Any policy but the two tested here becomes ShowSelfIfNoOther.
  const auto wanted = policy == ZarSelfViewPolicy::HideSelf   ? ZarCmcpSelfViewPolicy::HideSelf
                      : policy == ZarSelfViewPolicy::ShowSelf ? ZarCmcpSelfViewPolicy::ShowSelf
                                                              : ZarCmcpSelfViewPolicy::ShowSelfIfNoOther;
  return ask([&](Member& member) { return ZarCmcpClientMemberSetSelfViewPolicy(member, wanted); });
}

bool ZarCmcpMembership::setDynamicViewPolicy(bool evenIfStaticallyViewed) {
  return ask([&](Member& member) { return ZarCmcpClientMemberSetDynamicViewPolicy(member, evenIfStaticallyViewed); });
}

void ZarCmcpMembership::setGhostMode(std::uint32_t mode) {
  // A number above `gen` is ignored and the former mode stays. The mode is only stored here;
  // `prepare` passes it to a member.
  if (mode <= static_cast<std::uint32_t>(ZarCmcpGhostMode::gen)) ghostMode_ = static_cast<ZarCmcpGhostMode>(mode);
}

bool ZarCmcpMembership::setDisplayText(const std::string& text) {
  const ConferenceAccess access = conferenceAccess();
  // This needs a member but no media, so it can't go through `ask`.
  return access.member && ZarCmcpClientMemberSetDisplayText(*access.member, text);
}

void ZarCmcpMembership::prepare(Member& member) const { ZarCmcpClientMemberSetGhostMode(member, ghostMode_); }

void ZarCmcpMembership::begin(Member& member) const {
  ZarCmcpClientMemberSetSelfViewPolicy(member, ZarCmcpSelfViewPolicy::HideSelf);
  ZarCmcpClientMemberSetDynamicViewPolicy(member, false);
  // The test is whether a count was set, not whether it is zero: a stored 0 is sent too, and
  // without a stored count there is no request.
  if (const auto count = audioSources_.load()) ZarCmcpClientMemberSelectAudio(member, *count);
}
