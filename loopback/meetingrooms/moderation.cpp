// What moderators ask of the others' devices, and raised hands. The requests are the same that a portal gets.
#include <algorithm>
#include <utility>

#include "loopback/json.h"
#include "loopback/meetingrooms/chatroom.h"
#include "zar/portal/plugin/messages.h"
#include "zar/xmpp/refusal.h"

namespace loopback {
namespace {

using enum ZarPortalModeration;

// Carries out what one occupant asks of the others' devices and raised hands. moderate reads a
// request and answers its sender with a status, which carryOut finds by checking the sender's
// rights and then changing hands or sending notices. Answers and notices alike are wrapped by
// messageOf as JSON text under a category. Raised hands are flags kept with the occupants, and the
// moderators get the whole list again after a request about them; mutes are only passed on and not
// kept.
std::string messageOf(const char* category, picojson::object body) {
  return picojson::value(object({{"category", category}, {"body", std::move(body)}})).serialize();
}

struct Mute {
  ZarPortalModeration what;
  const char *entity, *action, *properties;
};
// A soft mute differs from a hard one only in its properties, "canUnmute". A kind without a row
// here ends as "notSupported".
constexpr Mute kMutes[] = {
    {MuteAudio, "microphone", "mute", ""},          {SoftMuteAudio, "microphone", "mute", "canUnmute"},
    {UnmuteAudio, "microphone", "unmute", ""},      {MuteVideo, "camera", "mute", ""},
    {SoftMuteVideo, "camera", "mute", "canUnmute"}, {UnmuteVideo, "camera", "unmute", ""}};

}  // namespace

// Only a sender who isn't in the room gets a stanza error. Other failures, even an unreadable
// request, come back as an ordinary reply with the reason in "status".
ChatAnswer ChatRoom::moderate(const std::string& client, const ZarXmppComponentMessageRequest& request) {
  const auto sender = find(client);
  if (sender == occupants_.end()) return ZarXmppRefusal<ZarXmppStanzaError::kForbidden>();
  const auto moderation = ZarPortalModerationRead(request.message);
  const char* const status = moderation ? carryOut(*moderation, sender) : "invalidInput";
  auto body = object({{"action", moderation ? moderation->action : ""}, {"status", status}});
  if (moderation && moderation->participant) body["participant"] = picojson::value(*moderation->participant);
  return ZarXmppComponentMessageReply{.topic = request.topic,
                                      .message = messageOf("moderationResult", std::move(body))};
}

/// The status of the result.
const char* ChatRoom::carryOut(const ZarPortalModerationRequest& request, Occupants::iterator sender) {
  const auto isNamed = [&](const std::string& nickname) { return request.participant == addressOf(nickname); };
  // Comes before the check of rights, so a visitor who names somebody absent gets "invalidInput"
  // and not "unauthorized".
  if (request.participant && std::ranges::none_of(occupants_, [&](const auto& one) { return isNamed(one.first); }))
    return "invalidInput";
  if (request.what == RaiseHand || request.what == UnraiseHand) {
    // Holds for moderators too: they lower another's hand by dismissing it. A request without a
    // participant names nobody and fails here as well.
    if (!isNamed(sender->first)) return "unauthorized";
    sender->second.isHandRaised = request.what == RaiseHand;
    sendRaisedHands();
    return "ok";
  }
  if (sender->second.role != Role::moderator) return "unauthorized";
  if (request.what == DismissRaisedHand || request.what == DismissAllRaisedHands) {
    for (auto& [nickname, occupant] : occupants_) {
      if (request.what == DismissRaisedHand && !isNamed(nickname)) continue;
      // Lowers the hand and tells its owner only if it was up.
      if (std::exchange(occupant.isHandRaised, false))
        notify(occupant.client, object({{"entity", "LectureMode"}, {"action", "dismissRaisedHand"}}));
    }
    sendRaisedHands();
    return "ok";
  }
  const auto mute = std::ranges::find(kMutes, request.what, &Mute::what);
  if (mute == std::end(kMutes)) return "notSupported";  // these rooms have no lectures
  for (const auto& [nickname, occupant] : occupants_) {
    // A named participant alone is told, even if that is the sender. Without one, a request by A
    // in a room of A, B and C goes to B and C.
    if (request.participant ? isNamed(nickname) : nickname != sender->first)
      notify(occupant.client,
             object({{"entity", mute->entity}, {"action", mute->action}, {"properties", mute->properties}}));
  }
  return "ok";
}

/// To every moderator.
void ChatRoom::sendRaisedHands() const {
  for (const auto& [nickname, occupant] : occupants_)
    if (occupant.role == Role::moderator) notify(occupant.client, raisedHands());
}

// For one occupant, who must be in the room, as at() throws otherwise. Unlike the version for all
// moderators, it sends nothing while no hand is up.
void ChatRoom::sendRaisedHands(const std::string& nickname) const {
  const Occupant& occupant = occupants_.at(nickname);
  const bool isAnyRaised = std::ranges::any_of(occupants_, [](const auto& one) { return one.second.isHandRaised; });
  if (isAnyRaised && occupant.role == Role::moderator) notify(occupant.client, raisedHands());
}

picojson::object ChatRoom::raisedHands() const {
  picojson::array raised;
  for (const auto& [nickname, occupant] : occupants_)
    if (occupant.isHandRaised) raised.emplace_back(addressOf(nickname));
  return object({{"entity", "LectureMode"}, {"action", "raisedHands"}, {"participants", raised}});
}

void ChatRoom::notify(const std::string& client, picojson::object body) const {
  ZarXmppIq notice{.from = address_, .to = client, .type = ZarXmppIqAttrsType::set};
  notice.payload =
      ZarXmppComponentMessageNotify{.topic = "moderation", .message = messageOf("moderation", std::move(body))};
  // The task holds copies of the stream pointer and the notice, so it needs nothing of the room
  // when it runs. The client's answer is ignored.
  outbox_.post([stream = stream_, notice] { stream->request(notice, [](const auto&) {}); });
}

}  // namespace loopback
