// What is said in the room, and what its service has kept of it.

#include "base/bytes/random.h"
#include "zar/xmpp/address.h"
#include "zar/xmpp/datetime.h"
#include "zar/xmpp/fecc.xsd.h"
#include "zar/xmpp/plugin/membership_impl.h"
#include "zar/xmpp/words.h"

namespace {

using Error = ZarXmppStanzaError;
using Type = ZarXmppMessageAttrsType;
using History = ZarXmppHistoryResult;

constexpr std::uint16_t kConfigurationChanged = 104;

/// Positive, so that every reader of the number gets the same.
std::string newMessageId() { return std::to_string(ZarRandomNumber<std::uint64_t>() >> 1); }

ZarXmppMessage messageOf(std::string to, Type type, const std::string& text) {
  return {.id = newMessageId(), .to = std::move(to), .type = type, .extensions = {ZarXmppBody{.text = text}}};
}

std::optional<ZarChatActivity> activityOf(const ZarXmppMessage& message) {
  for (const auto& extension : message.extensions) {
    switch (extension.index()) {
      case ZarXmppMessage::kActive:
        return ZarChatActivity::Active;
      case ZarXmppMessage::kComposing:
        return ZarChatActivity::Composing;
      case ZarXmppMessage::kGone:
        return ZarChatActivity::Gone;
      case ZarXmppMessage::kInactive:
        return ZarChatActivity::Inactive;
      case ZarXmppMessage::kPaused:
        return ZarChatActivity::Paused;
    }
  }
  return std::nullopt;
}

ZarChatMessage::Type typeOf(const ZarXmppMessage& message) {
  if (message.type != Type::groupchat) return ZarChatMessage::Type::PrivateChat;
  if (message.subtype == ZarXmppMessageAttrsSubtype::mediastart) return ZarChatMessage::Type::MediaStart;
  if (message.subtype == ZarXmppMessageAttrsSubtype::mediastop) return ZarChatMessage::Type::MediaStop;
  return ZarChatMessage::Type::Chat;
}

/// Converts a wall-clock time to that of the monotonic clock.
std::int64_t monotonic(std::int64_t time, const ovra5::Clock& clock) {
  return std::chrono::nanoseconds(clock.now().time_since_epoch()).count() - (ZarWallClockNow() - time);
}

template <class Result>
Result historyResultOf(const std::optional<ZarXmppIq>& answer) {
  constexpr std::pair<std::size_t, Result> kRows[] = {{Error::kForbidden, Result::Unauthorized},
                                                      {Error::kNotAuthorized, Result::Unauthorized}};
  return ZarXmppAnswerGetResult(answer, kRows, Result::MiscRemoteError);
}

const char* reasonOf(History result) {
  return result == History::NoResponse     ? "No Response from server"
         : result == History::Unauthorized ? "Unauthorized"
                                           : "Miscellaneous Remote Error";
}

}  // namespace

// ---- to the others

bool ZarXmppMembership::sendMessage(const std::string& text) {
  const std::lock_guard guard(lock_);
  return isIn() && context_.stream->send(messageOf(address_, Type::groupchat, text));
}

bool ZarXmppMembership::sendPrivateMessage(const std::string& participantId, const std::string& text) {
  const std::lock_guard guard(lock_);
  if (!isIn() || !participants_.contains(participantId)) return false;
  ZarXmppMessage message = messageOf(participantId, Type::chat, text);
  message.extensions.push_back(ZarXmppMessageReceiptsRequest{});
  // Marks it as a private message in a room, for the user's other clients.
  message.extras.push_back(ZarXmppMucUserElement{});
  return context_.stream->send(message);
}

// ---- from them

void ZarXmppMembership::messageReceived(const ZarXmppMessage& message) {
  const std::string from = message.from.value_or("");
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (message.type == Type::error) return onMessageRefused(message);
  if (!isIn()) return;

  if (const auto* user = ZarXmppFind<ZarXmppMucUserElement>(message.extras); user && from == address_) {
    if (std::ranges::count(user->status, kConfigurationChanged, &ZarXmppMucUserStatus::code) != 0) refreshProperties();
  }
  const bool isFromOther = participants_.contains(from) && from != ownAddress();
  const auto* delay = delayOf(message);
  const bool isOld = delay && delay->from == address_;  // from the room's history, not held back by an interruption
  // Camera commands count only in a private message that wasn't delayed.
  if (const auto* cameras = ZarXmppFind<ZarXmppFeccMessage>(message.extensions);
      cameras && cameras->cmds && isFromOther && message.type == Type::normal && !delay)
    outbox_.post([listener = context_.listener, all = *cameras->cmds, sender = participants_[from].displayName] {
      listener()->cameraCommandsReceived(all, sender);
    });
  if (const auto activity = activityOf(message); activity && isFromOther)
    tell(&Listener::chatActivity, from, *activity);
  if (const auto* receipt = ZarXmppFind<ZarXmppMessageReceiptsReceived>(message.extensions); receipt && isFromOther)
    tell(&Listener::messageRead, from, xmpp::decimal<std::int64_t>(receipt->id.value_or("")).value_or(0));

  const auto* body = ZarXmppFind<ZarXmppBody>(message.extensions);
  if (const auto* subject = ZarXmppFind<ZarXmppSubject>(message.extensions);
      subject && !body && message.type == Type::groupchat)
    tell(&Listener::subjectChanged, subject->text);
  if (!body) return;
  if (message.type == Type::groupchat) historyKnownUntil_ = clock_->now();
  ZarChatMessage chat{.sender = senderOf(from, std::nullopt),
                      // The nickname in a message of the room's history may have been somebody else's.
                      .own = from == ownAddress() && !isOld,
                      .senderName = ZarXmppResource(from),
                      .text = body->text,
                      .type = typeOf(message),
                      .time = monotonic(ZarXmppDelayGetTime(delay), *clock_),
                      .id = xmpp::decimal<std::int64_t>(message.id.value_or("")).value_or(0)};
  tell(&Listener::chatMessage, std::move(chat));
  if (!isFromOther || isOld || message.type == Type::groupchat || !message.id ||
      !ZarXmppFind<ZarXmppMessageReceiptsRequest>(message.extensions))
    return;
  context_.stream->send(ZarXmppMessage{.id = newMessageId(),
                                       .to = from,
                                       .type = message.type,
                                       .extensions = {ZarXmppMessageReceiptsReceived{.id = message.id}}});
}

/// The message's `delay` element. Any sender can add one, so it counts only from those that store messages: the room,
/// and the user's own account while the connection is interrupted.
const ZarXmppDelayElement* ZarXmppMembership::delayOf(const ZarXmppMessage& message) const {
  const std::string own = ZarXmppBareAddress(context_.stream->address());
  for (const auto& extra : message.extras) {
    const auto* delay = std::get_if<ZarXmppDelayElement>(&extra);
    if (delay && (delay->from == address_ || delay->from == own)) return delay;
  }
  return nullptr;
}

ZarContact ZarXmppMembership::senderOf(const std::string& from, const std::optional<std::string>& account) const {
  ZarContact sender;
  if (const auto present = participants_.find(from); present != participants_.end()) sender = *present->second.contact;
  if (account) sender = context_.contacts->get(ZarXmppBareAddress(*account)).value_or(ZarContact{});
  if (sender.nickname.empty()) sender.nickname = ZarXmppResource(from);
  sender.id = from;
  return sender;
}

// ---- what the service has kept

bool ZarXmppMembership::getHistory(const ZarXmppHistoryRequest& request, MessagesCallback done) {
  if (!context_.discovery->offers(ZarXmppDomain(address_), zar_xmpp_muchistory_xsd.xmlns)) return false;
  ZarXmppMucHistoryGetHistoryType question;
  if (request.isByTime)
    question.apex.emplace<ZarXmppMucHistoryGetHistoryType::kApextimestamp>(ZarXmppDateTimeFormat(request.apex));
  else
    question.apex.emplace<ZarXmppMucHistoryGetHistoryType::kApexmessageid>(request.apex);
  if (request.before != 0) question.before = request.before;
  if (request.after != 0) question.after = request.after;
  return ask(ZarXmppIqAttrsType::set, ZarXmppMucHistoryQuery{.request = question},
             [weak = weak_from_this(), address = address_, done](const std::optional<ZarXmppIq>& answer) {
               auto result = historyResultOf<History>(answer);
               const auto* query = ZarXmppAnswerGet<ZarXmppMucHistoryQuery>(answer);
               const auto* history = query ? std::get_if<ZarXmppMucHistoryHistoryType>(&query->request) : nullptr;
               const auto self = weak.lock();
               if (result == History::Ok && (!history || !self)) result = History::MiscRemoteError;
               if (result == History::Ok) return done(self->readHistory(*history), history->count, result);
               ZAR_XMPP_ROOM_LOG(Error, "Get room history failed for room: %s, reason: %s", address.c_str(),
                                 reasonOf(result));
               done({}, 0, result);
             });
}

std::vector<ZarChatMessage> ZarXmppMembership::readHistory(const ZarXmppMucHistoryHistoryType& history) const {
  constexpr ZarChatMessage::Type kTypes[] = {ZarChatMessage::Type::Chat, ZarChatMessage::Type::MediaStart,
                                             ZarChatMessage::Type::MediaStop};
  const std::string account = ZarXmppBareAddress(context_.stream->address());
  const std::lock_guard guard(lock_);
  std::vector<ZarChatMessage> messages;
  for (const ZarXmppMucHistoryItemType& item : history.item) {
    const std::string nickname = ZarXmppResource(item.from);
    // The sender is known by its account (`ofrom`), or by its nickname while it is in the room.
    const bool isKnown = !nickname.empty() && (item.ofrom || participants_.contains(item.from));
    messages.push_back(
        {.sender = isKnown ? senderOf(item.from, item.ofrom) : ZarContact{.id = item.from == address_ ? address_ : ""},
         .own = isKnown && (item.ofrom ? ZarXmppBareAddress(*item.ofrom) == account : item.from == ownAddress()),
         .senderName = nickname,
         .text = item.body,
         .type = kTypes[static_cast<std::size_t>(item.type.value_or(ZarXmppMucHistoryMessageType{}))],
         .time = monotonic(ZarXmppDateTimeRead(item.timestamp).value_or(ZarWallClockNow()), *clock_),
         .id = item.messageid});
  }
  return messages;
}

bool ZarXmppMembership::getCursors(const std::optional<std::string>& participant, CursorsCallback done) {
  if (!context_.discovery->offers(ZarXmppDomain(address_), zar_xmpp_messagecursor_xsd.xmlns)) return false;
  ZarXmppMessageCursorGetCursorType question;
  if (participant) question.participant.push_back(*participant);
  return ask(ZarXmppIqAttrsType::set, ZarXmppMessageCursorQuery{.request = question},
             [address = address_, done](const std::optional<ZarXmppIq>& answer) {
               auto result = historyResultOf<History>(answer);
               const auto* query = ZarXmppAnswerGet<ZarXmppMessageCursorQuery>(answer);
               const auto* found = query ? std::get_if<ZarXmppMessageCursorCursorPosType>(&query->request) : nullptr;
               Cursors cursors;
               if (found) {
                 for (const auto& one : found->participantpos) cursors.emplace_back(one.participant, one.pos);
               } else if (result == History::Ok) {
                 result = History::MiscRemoteError;
               }
               if (result != History::Ok)
                 ZAR_XMPP_ROOM_LOG(Error, "Get message cursor failed for room: %s, reason: %s", address.c_str(),
                                   reasonOf(result));
               done(cursors, result);
             });
}
