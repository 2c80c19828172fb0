// Who is in the room, and whether this user still is.
#include <algorithm>

#include "zar/xmpp/address.h"
#include "zar/xmpp/plugin/membership_impl.h"

namespace {

using Error = ZarXmppStanzaError;
using Affiliation = ZarXmppMucUserAffiliation;
using Role = ZarXmppMucUserRole;

/// An answered ping counts as a sign of life. After a while without one, the listener gives the session up.
constexpr std::chrono::seconds kPingPeriod{5}, kPingPatience{10};

// What a room says of a presence (XEP-0045).
constexpr std::uint16_t kOwnPresence = 110, kRoomCreated = 201, kBanned = 301, kNewNickname = 303, kKicked = 307,
                        kAffiliationLost = 321, kMembersOnly = 322, kShuttingDown = 332, kConnectionBroken = 333;

bool has(const std::vector<ZarXmppMucUserStatus>& codes, std::uint16_t code) {
  return std::ranges::count(codes, code, &ZarXmppMucUserStatus::code) != 0;
}

ZarParticipantClearance clearanceOf(const ZarXmppMucUserItem& item) {
  if (item.affiliation == Affiliation::owner) return ZarParticipantClearance::Owner;
  if (item.affiliation == Affiliation::admin) return ZarParticipantClearance::Admin;
  if (item.role == Role::moderator) return ZarParticipantClearance::Moderator;
  return item.affiliation == Affiliation::member ? ZarParticipantClearance::Member : ZarParticipantClearance::None;
}

}  // namespace

bool ZarXmppMembership::isInside() const {
  const std::lock_guard guard(lock_);
  return isIn();
}

bool ZarXmppMembership::isInsideOrEntering() const {
  const std::lock_guard guard(lock_);
  return state_ == State::Entering || isIn();
}

void ZarXmppMembership::presenceReceived(const ZarXmppPresence& presence) {
  const std::string from = presence.from.value_or("");
  const auto* user = ZarXmppFind<ZarXmppMucUserElement>(presence.items);
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (state_ != State::Entering && !isIn()) return;
  if (presence.type == ZarXmppPresenceAttrsType::error) return onNotEntered(ZarXmppFind<Error>(presence.items));
  if (!user) return;
  // While entering, the nickname alone isn't enough: another occupant may still have it.
  const bool isOwn = has(user->status, kOwnPresence) || (isIn() && from == ownAddress());
  if (presence.type == ZarXmppPresenceAttrsType::unavailable) return onGone(from, *user, isOwn);
  if (presence.type) return;

  if (isOwn) nickname_ = ZarXmppResource(from);
  const ZarMembershipParticipant participant = describe(presence, *user, isOwn);
  const bool isNew = participants_.insert_or_assign(from, participant).second;
  const bool isOwner = participant.clearance == ZarParticipantClearance::Owner;
  if (isIn()) {
    if (isOwner) tell(&Listener::ownerKnown, from);  // before the participant is reported
    std::vector<ZarMembershipParticipant> list{participant}, none;
    isNew ? tell(&Listener::participantsChanged, list, none, none)
          : tell(&Listener::participantsChanged, none, list, none);
    if (isNew) repeatRoster(from);
  } else if (isOwn) {
    onEntered(user->status);
  }
}

/// Called for our own presence, which the room sends last: all other occupants are known by now.
void ZarXmppMembership::onEntered(const std::vector<ZarXmppMucUserStatus>& codes) {
  step(Event::Entered);
  if (!historyKnownUntil_) historyKnownUntil_ = clock_->now();
  std::vector<ZarMembershipParticipant> all, none;
  for (const auto& [id, participant] : participants_) {
    if (participant.clearance == ZarParticipantClearance::Owner) tell(&Listener::ownerKnown, id);
    all.push_back(participant);
  }
  tell(&Listener::participantsChanged, all, none, none);
  has(codes, kRoomCreated) ? configureNewRoom() : refreshProperties();
  pingSoon();
}

/// The conference may have kept somebody who left the room for a moment, and then says nothing new of them.
void ZarXmppMembership::repeatRoster(const std::string& participantId) {
  const auto listed = std::ranges::find(roster_, participantId, &ZarRosterEntry::participantId);
  if (listed == roster_.end()) return;
  const std::vector<ZarRosterEntry> entries{*listed}, none;
  tell(&Listener::rosterChanged, entries, none, none);
  if (std::ranges::count(selection_, participantId) != 0) tell(&Listener::selectedParticipantsChanged, selection_);
}

void ZarXmppMembership::onGone(const std::string& from, const ZarXmppMucUserElement& user, bool isOwn) {
  if (state_ == State::Entering) {
    // Our own `unavailable` still belongs to the last visit. The list of occupants for this one comes after it.
    isOwn ? participants_.clear() : void(participants_.erase(from));
    return;
  }
  if (const auto gone = participants_.extract(from)) {
    std::vector<ZarMembershipParticipant> list{gone.mapped()}, none;
    tell(&Listener::participantsChanged, none, none, list);
  }
  if (!isOwn) return;
  if (has(user.status, kNewNickname)) {
    if (user.item && user.item->nick) nickname_ = *user.item->nick;
    return;
  }
  Cause cause{.left = ZarRoomExitReason::MiscRemoteError,
              .failed = ZarRoomMediaFailReason::Rejected,
              .disabled = ZarRoomMediaDisableReason::MiscRemoteError};
  if (user.destroy) {
    cause.left = ZarRoomExitReason::ShuttingDown;
    cause.disabled = ZarRoomMediaDisableReason::ConferenceDestroyed;
  } else if (has(user.status, kShuttingDown)) {
    cause.left = ZarRoomExitReason::ShuttingDown;
    cause.disabled = ZarRoomMediaDisableReason::ServerShuttingDown;
  } else if (has(user.status, kConnectionBroken)) {
    cause.left = ZarRoomExitReason::NoResponse;
    cause.disabled = ZarRoomMediaDisableReason::SignalingConnectionLost;
  } else if (std::ranges::any_of(std::initializer_list<std::uint16_t>{kKicked, kBanned, kAffiliationLost, kMembersOnly},
                                 [&](std::uint16_t code) { return has(user.status, code); })) {
    cause.left = ZarRoomExitReason::Booted;
    cause.disabled = ZarRoomMediaDisableReason::Booted;
  }
  step(Event::Expelled, cause);
}

ZarMembershipParticipant ZarXmppMembership::describe(const ZarXmppPresence& presence, const ZarXmppMucUserElement& user,
                                                     bool isOwn) const {
  const ZarXmppMucUserItem item = user.item.value_or(ZarXmppMucUserItem{});
  ZarMembershipParticipant participant{.id = *presence.from,
                                       .displayName = ZarXmppResource(*presence.from),
                                       .local = isOwn,
                                       .trust = ZarParticipantTrust::Anonymous,
                                       .clearance = clearanceOf(item)};
  ZarContact contact{.id = participant.id, .nickname = participant.displayName};
  if (item.jid) {
    participant.userId = ZarXmppBareAddress(*item.jid);
    participant.trust = ZarXmppDomain(*item.jid) == ZarXmppDomain(context_.stream->address())
                            ? ZarParticipantTrust::Local
                            : ZarParticipantTrust::Federated;
    contact.id = *participant.userId;
    if (const auto known = context_.contacts->get(contact.id)) contact = *known;
  }
  ZarContactAddPresence(contact, participant.id, ZarPresenceFromStanza(presence));
  participant.contact = std::move(contact);
  return participant;
}

// ---- signs of life

void ZarXmppMembership::connectionRestored() {
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (isIn()) tell(&Listener::peerAlive);
}

void ZarXmppMembership::pingSoon() { arm(&Self::pingTimer_, kPingPeriod, &Self::ping); }

/// Pings our own nickname through the room, which passes the ping on only while we are inside (XEP-0410).
void ZarXmppMembership::ping() {
  if (!isIn()) return;
  const auto answered = locked([setting = pingTimer_.setting](Self& self, const std::optional<ZarXmppIq>& answer) {
    if (!self.isIn() || self.pingTimer_.setting != setting) return;
    const Error* const error = ZarXmppAnswerGetError(answer);
    switch (error ? error->condition.index() : 0) {
      case 0:
      case Error::kItemNotFound:  // our nickname has just changed
      case Error::kFeatureNotImplemented:
        if (answer) self.tell(&Listener::peerAlive);
        break;
      case Error::kServiceUnavailable:
      case Error::kRemoteServerNotFound:
      case Error::kRemoteServerTimeout:
        break;  // the room can't be reached now, which says nothing about this user
      default:
        self.step(Event::Expelled, {.left = ZarRoomExitReason::NoResponse,
                                    .failed = ZarRoomMediaFailReason::SignalingConnectionLost,
                                    .disabled = ZarRoomMediaDisableReason::SignalingConnectionLost});
        return;
    }
    self.pingSoon();
  });
  context_.stream->request({.to = ownAddress(), .type = ZarXmppIqAttrsType::get, .payload = ZarXmppPingEmpty{}},
                           answered, kPingPatience);
}
