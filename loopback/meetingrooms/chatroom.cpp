/*
 * Runs one room: admits or refuses clients, passes on their presences and messages, and answers
 * questions about what was said. Stanzas come in through the two receive() methods and go out
 * through send(), for the whole room as one copy per occupant. occupants_ holds those inside by
 * nickname, while affiliations_ holds the standing of bare accounts and outlasts a visit. A
 * newcomer has to pass objectionTo(), and whoever leaves goes through expel(). Messages for all go
 * to say(), which fills messages_ and cursors_; replay(), history() and cursors() read these.
 */
#include "loopback/meetingrooms/chatroom.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "zar/records/contact.h"
#include "zar/xmpp/address.h"
#include "zar/xmpp/answers.h"
#include "zar/xmpp/datetime.h"
#include "zar/xmpp/refusal.h"
#include "zar/xmpp/words.h"

namespace loopback {
namespace {

using Error = ZarXmppStanzaError;
using Status = ZarXmppMucUserStatus;

// Newcomers get at most the last 20 messages; the older ones are there for history().
constexpr std::size_t kKept = 1000, kReplayed = 20;
constexpr std::int64_t kSecond = 1'000'000'000;  // in nanoseconds

// What a room says of a presence.
constexpr Status kEverybodySeesAddresses{100}, kItself{110}, kCreated{201}, kKicked{307}, kConnectionBroken{333};

template <class Stanza>
Stanza refusalOf(const Stanza& stanza) {
  // Goes back to the sender, with the id by which it can match the refusal to its request.
  return {.from = stanza.to, .id = stanza.id, .to = stanza.from, .type = decltype(stanza.type)::value_type::error};
}

ZarXmppMessage refuse(const ZarXmppMessage& message, Error error) {
  ZarXmppMessage refusal = refusalOf(message);
  refusal.error = std::move(error);
  return refusal;
}

}  // namespace

ChatRoom::ChatRoom(std::string address, std::shared_ptr<ZarXmppStream> stream, ZarNotifier& outbox, bool fresh,
                   const Form& form)
    : address_(std::move(address)), stream_(std::move(stream)), outbox_(outbox), isFresh_(fresh) {
  // Goes through set(), so lists of accounts in the form become affiliations. Nobody is inside
  // yet, so nobody is expelled or told.
  for (const auto& [field, values] : form) set(field, values);
}

// Compares full addresses, so two clients of one account are two occupants. The pointer leads into
// occupants_ and is good only until that occupant is erased.
const std::string* ChatRoom::nicknameOf(const std::string& client) const {
  const auto found = std::ranges::find_if(occupants_, [&](const auto& one) { return one.second.client == client; });
  return found == occupants_.end() ? nullptr : &found->first;
}

ChatRoom::Occupants::iterator ChatRoom::find(const std::string& client) {
  const auto* nickname = nicknameOf(client);
  return nickname ? occupants_.find(*nickname) : occupants_.end();
}

ChatRoom::Affiliation ChatRoom::affiliationOf(const std::string& client) const {
  // Affiliations belong to accounts, so all clients of an account share one.
  const auto found = affiliations_.find(ZarXmppBareAddress(client));
  return found == affiliations_.end() ? Affiliation::none : found->second;
}

// The role to start with. Only those without an affiliation become visitors, and only in a
// moderated room; a member may speak there.
ChatRoom::Role ChatRoom::roleFor(Affiliation affiliation) const {
  if (affiliation >= Affiliation::admin) return Role::moderator;
  return affiliation == Affiliation::none && has("moderatedroom") ? Role::visitor : Role::participant;
}

// A room that isn't persistent is over whenever it is empty, which includes the time before its
// first occupant.
bool ChatRoom::isOver() const { return isDestroyed_ || (occupants_.empty() && !has("persistentroom")); }

std::string ChatRoom::text(const std::string& field) const {
  const auto found = form_.find(field);
  return found == form_.end() || found->second.empty() ? "" : found->second.front();
}

/// Empty when the room has none.
std::string ChatRoom::pin() const {
  // A secret counts unless the form has the switch and it is off. A form with just a secret
  // therefore protects the room.
  return form_.contains("passwordprotectedroom") && !has("passwordprotectedroom") ? "" : text("roomsecret");
}

// ---- Coming and going ----

void ChatRoom::receive(const ZarXmppPresence& presence) {
  const std::string client = presence.from.value_or(""), nickname = ZarXmppResource(presence.to.value_or(""));
  const auto present = find(client);
  if (presence.type == ZarXmppPresenceAttrsType::unavailable || presence.type == ZarXmppPresenceAttrsType::error) {
    // An error means that the client can't be reached, so it counts as leaving. From somebody who
    // isn't here it is ignored.
    if (present != occupants_.end()) expel(present, {});
    return;
  }
  if (presence.type) return;

  const auto* wish = ZarXmppFind<ZarXmppMucElement>(presence.items);
  // A present client may send the joining element again under its nickname: it then gets the other
  // presences and the history once more, without a new check. A newcomer without that element is
  // refused, and so is a change of nickname.
  const bool isNew = present == occupants_.end();
  std::optional<Error> objection;
  if (isNew && wish)
    objection = objectionTo(nickname, client, *wish);
  else if (isNew || present->first != nickname)  // the conference knows its members by their names
    objection = ZarXmppRefusal<Error::kNotAcceptable>();
  if (objection) {
    ZarXmppPresence refusal = refusalOf(presence);
    refusal.items.push_back(*objection);
    return send(refusal);
  }
  // Only now, so that a refused client doesn't use up the creation of the room. The ownership has
  // to be stored before roleFor() is asked below, or the creator wouldn't start as moderator.
  const bool isCreated = std::exchange(isFresh_, false);
  if (isCreated) affiliations_[ZarXmppBareAddress(client)] = Affiliation::owner;
  Occupant& occupant = occupants_[nickname];
  if (isNew) occupant = {.client = client, .role = roleFor(affiliationOf(client))};
  occupant.presence = presence.items;
  // The room adds its own user element in presenceOf(). One from the client would let it claim any
  // role or affiliation.
  std::erase_if(occupant.presence, [](const auto& item) {
    return item.index() == ZarXmppPresence::kMuc || item.index() == ZarXmppPresence::kMucUser;
  });

  // Clients rely on the order: first the others, then their own presence, which marks the list as
  // complete, then the history and at last the subject.
  if (wish) {
    for (const auto& [name, other] : occupants_)
      if (name != nickname) send(presenceOf(name, occupant, nullptr));
  }
  std::vector<Status> status;
  if (wish && text("whois") != "moderators") status.push_back(kEverybodySeesAddresses);
  if (isCreated) status.push_back(kCreated);
  announce(nickname, status);
  if (wish) replay(occupant, *wish);
  if (isNew) sendRaisedHands(nickname);
}

std::optional<Error> ChatRoom::objectionTo(const std::string& nickname, const std::string& client,
                                           const ZarXmppMucElement& wish) const {
  const Affiliation affiliation = affiliationOf(client);
  // A missing or unreadable number gives 0, which means no limit. With "2" and two occupants a
  // third client is refused, even an owner.
  const std::size_t most = std::strtoul(text("maxusers").c_str(), nullptr, 10);
  if (nickname.empty()) return ZarXmppRefusal<Error::kJidMalformed>();
  if (affiliation == Affiliation::outcast) return ZarXmppRefusal<Error::kForbidden>();
  if (affiliation == Affiliation::none && has("membersonly")) return ZarXmppRefusal<Error::kRegistrationRequired>();
  // A wish without a password differs from any PIN, so it is refused too. Members and owners
  // aren't exempt.
  if (!pin().empty() && wish.password != pin()) return ZarXmppRefusal<Error::kNotAuthorized>();
  if (occupants_.contains(nickname)) return ZarXmppRefusal<Error::kConflict>();
  if (most != 0 && occupants_.size() >= most) return ZarXmppRefusal<Error::kServiceUnavailable>();
  return std::nullopt;
}

/// What was said before, and the subject, which tells that this is all.
void ChatRoom::replay(const Occupant& occupant, const ZarXmppMucElement& wish) {
  // The client can lower the count but not raise it: with 50 messages stored, a wish for 5 gives
  // the last 5, one for 100 gives 20, and a negative one gives none. The limit in seconds then
  // drops those that are too old.
  std::size_t count = std::min(messages_.size(), kReplayed);
  if (wish.history && wish.history->maxstanzas)
    count = std::min(count, static_cast<std::size_t>(std::max(*wish.history->maxstanzas, 0)));
  std::int64_t oldest = 0;
  if (wish.history && wish.history->seconds) oldest = ZarWallClockNow() - *wish.history->seconds * kSecond;
  for (auto said = messages_.end() - static_cast<std::ptrdiff_t>(count); said != messages_.end(); ++said) {
    if (said->time < oldest) continue;
    ZarXmppMessage message = said->message;
    message.to = occupant.client;
    message.extras.push_back(ZarXmppDelayElement{.from = address_, .stamp = ZarXmppDateTimeFormat(said->time)});
    send(message);
  }
  // Sent even when there is no subject or no history, because clients wait for it.
  send(ZarXmppMessage{.from = address_,
                      .to = occupant.client,
                      .type = ZarXmppMessageAttrsType::groupchat,
                      .extensions = {ZarXmppSubject{.text = subject_}}});
}

// For a client whose connection broke: it can't say goodbye itself, so the status codes tell the
// others why it is gone.
void ChatRoom::drop(const std::string& client) {
  if (const auto present = find(client); present != occupants_.end())
    expel(present, {.status = {kKicked, kConnectionBroken}});
}

void ChatRoom::expel(Occupants::iterator occupant, const Parting& parting) {
  // Has to come before the erasing: presenceOf() looks the occupant up, and the one who leaves
  // gets a copy too. The raised hand is also read while the entry exists.
  announce(occupant->first, parting.status, &parting);
  const bool hadRaisedHand = occupant->second.isHandRaised;
  occupants_.erase(occupant);
  if (hadRaisedHand) sendRaisedHands();
}

// Tells everybody inside about one occupant. `status` is only for that occupant, who also gets
// 110; the others get codes only at a parting. After a kick the one who goes sees 307 and 110 and
// the others 307, while the creator of a room sees 201 and 110 and possibly 100.
void ChatRoom::announce(const std::string& nickname, std::vector<Status> status, const Parting* parting) {
  for (const auto& [name, receiver] : occupants_) {
    ZarXmppPresence presence = presenceOf(nickname, receiver, parting);
    // presenceOf() puts the user element last, and this relies on it.
    auto& codes = std::get<ZarXmppMucUserElement>(presence.items.back()).status;
    if (name == nickname) {
      codes = status;
      codes.push_back(kItself);
    } else if (parting) {
      codes = parting->status;
    }
    send(presence);
  }
}

ZarXmppPresence ChatRoom::presenceOf(const std::string& nickname, const Occupant& receiver,
                                     const Parting* parting) const {
  const Occupant& occupant = occupants_.at(nickname);
  ZarXmppMucUserElement user{.item = ZarXmppMucUserItem{.affiliation = affiliationOf(occupant.client),
                                                        .role = parting ? Role::none : occupant.role}};
  // Real addresses are for all unless "whois" is "moderators"; then only receivers with that role
  // see them.
  if (text("whois") != "moderators" || receiver.role == Role::moderator) user.item->jid = occupant.client;
  ZarXmppPresence presence{.from = addressOf(nickname), .to = receiver.client};
  if (parting) {
    presence.type = ZarXmppPresenceAttrsType::unavailable;
    user.item->reason = parting->reason;
    user.destroy = parting->destroy;
  } else {
    presence.items = occupant.presence;
  }
  presence.items.push_back(std::move(user));
  return presence;
}

// ---- Messages ----

void ChatRoom::receive(const ZarXmppMessage& message) {
  // An error is never answered, or two sides could send errors back and forth forever.
  if (message.type == ZarXmppMessageAttrsType::error) return;
  const std::string client = message.from.value_or(""), nickname = ZarXmppResource(message.to.value_or(""));
  const bool isForAll = message.type == ZarXmppMessageAttrsType::groupchat;
  const auto* user = ZarXmppFind<ZarXmppMucUserElement>(message.extras);
  // Comes before the search for the sender, because whoever declines usually isn't in the room.
  if (nickname.empty() && user && user->decline) return passDecline(client, *user->decline);
  const auto sender = find(client);
  if (sender == occupants_.end()) return send(refuse(message, ZarXmppRefusal<Error::kNotAcceptable>()));
  if (nickname.empty() && user && !user->invite.empty()) return passInvitations(message, user->invite);
  // A groupchat message goes to the room itself and any other to a nickname. Groupchat to
  // "room/ann" is refused, and so is a private message to the bare room.
  if (nickname.empty() != isForAll) return send(refuse(message, ZarXmppRefusal<Error::kBadRequest>()));

  ZarXmppMessage passed = message;
  // Receivers see the address in the room instead of the real one, and replies can come back
  // through it.
  passed.from = addressOf(sender->first);
  if (isForAll) {
    const Role role = sender->second.role;
    // A subject together with a body is an ordinary message and leaves the subject as it is; say()
    // makes the same distinction.
    const bool isSubject =
        ZarXmppFind<ZarXmppSubject>(message.extensions) && !ZarXmppFind<ZarXmppBody>(message.extensions);
    if (role == Role::visitor || (isSubject && role != Role::moderator && !has("changesubject")))
      return send(refuse(message, ZarXmppRefusal<Error::kForbidden>()));
    return say(std::move(passed), client);
  }
  const auto target = occupants_.find(nickname);
  if (target == occupants_.end()) return send(refuse(message, ZarXmppRefusal<Error::kItemNotFound>()));
  passed.to = target->second.client;
  send(passed);
}

void ChatRoom::say(ZarXmppMessage message, const std::string& client) {
  const bool hasBody = ZarXmppFind<ZarXmppBody>(message.extensions) != nullptr;
  if (const auto* subject = ZarXmppFind<ZarXmppSubject>(message.extensions); subject && !hasBody)
    subject_ = subject->text;
  if (hasBody) {
    // An id that isn't a decimal number is replaced by the last one plus 1: after 41, a message
    // with the id "abc" is stored as 42.
    const std::int64_t next = messages_.empty() ? 1 : messages_.back().id + 1;
    messages_.push_back(
        {xmpp::decimal<std::int64_t>(message.id.value_or("")).value_or(next), ZarWallClockNow(), client, message});
    if (messages_.size() > kKept) messages_.pop_front();
  }
  for (const auto& [nickname, receiver] : occupants_) {
    // Whoever is here when a message is passed on counts as having got that far. The entry stays
    // when the occupant leaves, so cursors() still knows it.
    if (hasBody) cursors_[addressOf(nickname)] = messages_.back().id;
    message.to = receiver.client;
    send(message);
  }
}

void ChatRoom::passInvitations(const ZarXmppMessage& message, const std::vector<ZarXmppMucUserInvite>& invitations) {
  const std::string& client = *message.from;
  const bool isClosed = has("membersonly");
  if (isClosed && affiliationOf(client) < Affiliation::admin)
    return send(refuse(message, ZarXmppRefusal<Error::kForbidden>()));
  for (const auto& invitation : invitations) {
    const std::string account = ZarXmppBareAddress(invitation.to.value_or(""));
    if (account.empty()) continue;
    // In a room for members an invitation has to come with membership, or objectionTo() would turn
    // the guest away. Only those without an affiliation get it, so a banned account stays banned.
    if (isClosed && affiliationOf(account) == Affiliation::none) affiliations_[account] = Affiliation::member;
    // passDecline() needs to know whom to tell. A later invitation replaces the earlier one.
    invited_[account] = client;
    ZarXmppMucUserElement user{.invite = {{.from = client, .reason = invitation.reason}}};
    if (!pin().empty()) user.password = pin();
    send(ZarXmppMessage{.from = address_, .id = message.id, .to = invitation.to, .extras = {user}});
  }
}

/// Only to whoever has invited, so that nobody can write to strangers through the room.
void ChatRoom::passDecline(const std::string& client, const ZarXmppMucUserInvite& decline) {
  // Taking the entry out lets each invitation be declined once; without one, the message is
  // dropped silently. The key is the bare account, so the inviter doesn't see which client
  // declined.
  const auto invitation = invited_.extract(ZarXmppBareAddress(client));
  if (!invitation) return;
  const ZarXmppMucUserElement user{.decline = ZarXmppMucUserInvite{.from = invitation.key(), .reason = decline.reason}};
  send(ZarXmppMessage{.from = address_, .to = invitation.mapped(), .extras = {user}});
}

// ---- What was said ----

ChatAnswer ChatRoom::history(const std::string& client, const ZarXmppMucHistoryQuery& query) const {
  using Question = ZarXmppMucHistoryGetHistoryType;
  if (!nicknameOf(client)) return ZarXmppRefusal<Error::kForbidden>();
  if (!std::holds_alternative<Question>(query.request)) return ZarXmppRefusal<Error::kBadRequest>();
  const auto& question = std::get<Question>(query.request);
  // The answer has `before` messages ahead of `apex` and `after` from there on. If the apex is named as a message, that
  // is part of the answer too, beyond `after`.
  auto apex = messages_.end();
  std::size_t after = question.after.value_or(0);
  if (const auto* id = std::get_if<Question::kApexmessageid>(&question.apex)) {
    apex = std::ranges::find(messages_, *id, &StoredMessage::id);
    if (apex == messages_.end()) return ZarXmppRefusal<Error::kItemNotFound>();
    ++after;
  } else {
    const auto* stamp = std::get_if<Question::kApextimestamp>(&question.apex);
    const auto time = stamp ? ZarXmppDateTimeRead(*stamp) : std::nullopt;
    if (!time) return ZarXmppRefusal<Error::kBadRequest>();
    // The first message that isn't older than the stamp. If all are older this is the end, and
    // only `before` yields anything.
    apex = std::ranges::find_if(messages_, [&](const StoredMessage& said) { return said.time >= *time; });
  }
  const auto position = static_cast<std::size_t>(apex - messages_.begin());
  // Both ends are cut to what is stored. With 10 messages, the apex named at position 4, `before`
  // 2 and `after` 3, the last has become 4, so the range runs from 2 up to but without 8: six
  // messages.
  const std::size_t first = position - std::min<std::size_t>(position, question.before.value_or(0)),
                    last = position + std::min(messages_.size() - position, after);

  // The count is that of all stored messages, not of those in the answer.
  ZarXmppMucHistoryHistoryType history{.count = static_cast<std::int64_t>(messages_.size())};
  for (std::size_t i = first; i < last; ++i) {
    const StoredMessage& said = messages_[i];
    using Kind = ZarXmppMucHistoryMessageType;
    // say() stores only messages with a body, and receive() has set their `from`, so both can be
    // dereferenced here.
    history.item.push_back({.messageid = said.id,
                            .timestamp = ZarXmppDateTimeFormat(said.time),
                            .from = *said.message.from,
                            .ofrom = said.client,
                            .type = said.message.subtype == ZarXmppMessageAttrsSubtype::mediastart  ? Kind::mediastart
                                    : said.message.subtype == ZarXmppMessageAttrsSubtype::mediastop ? Kind::mediastop
                                                                                                    : Kind::chat,
                            .body = ZarXmppFind<ZarXmppBody>(said.message.extensions)->text});
  }
  return ZarXmppMucHistoryQuery{.request = std::move(history)};
}

ChatAnswer ChatRoom::cursors(const std::string& client, const ZarXmppMessageCursorQuery& query) const {
  if (!nicknameOf(client)) return ZarXmppRefusal<Error::kForbidden>();
  const auto* question = std::get_if<ZarXmppMessageCursorGetCursorType>(&query.request);
  if (!question) return ZarXmppRefusal<Error::kBadRequest>();
  ZarXmppMessageCursorCursorPosType answer;
  for (const auto& [occupant, position] : cursors_) {
    // An empty list of participants asks for all. Unknown names are left out of the answer, and it
    // becomes an error only when nothing is left.
    if (question->participant.empty() || std::ranges::count(question->participant, occupant) != 0)
      answer.participantpos.push_back({.participant = occupant, .pos = position});
  }
  if (answer.participantpos.empty()) return ZarXmppRefusal<Error::kItemNotFound>();
  return ZarXmppMessageCursorQuery{.request = std::move(answer)};
}

}  // namespace loopback
