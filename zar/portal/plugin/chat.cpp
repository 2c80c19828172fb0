#include <algorithm>

#include "zar/conferenceserver/confclient/confclient.h"
#include "zar/portal/plugin/membership_impl.h"
#include "zar/portal/plugin/messages.h"

namespace {

constexpr std::size_t kMaxCodePoints = 1024;

std::size_t countCodePoints(const std::string& text) {
  return static_cast<std::size_t>(
      std::ranges::count_if(text, [](unsigned char byte) { return (byte & 0xC0) != 0x80; }));
}

}  // namespace

bool ZarPortalMembership::sendMessage(const std::string& text) {
  return sendText("ZarPortalMembershipRoomMembershipSendMessage", ZarPortalChatTextRead(text));
}

bool ZarPortalMembership::sendPrivateMessage(const std::string& participantId, const std::string& text) {
  return sendText("ZarPortalMembershipRoomMembershipSendPrivateMessage",
                  {participantId, text, ZarPortalChatTextRead(text).isLimited});
}

bool ZarPortalMembership::sendText(const char* operation, const ZarPortalChatText& text) {
  const auto client = signallingWithMedia().client;
  if (!client) {
    ZAR_MEMBERSHIP_LOG(Error, "%s Session is invalid", operation);
    return false;
  }
  if (const auto state = ZarPortalSessionGetState(portal()); state != ZarPortalSessionState::InConference) {
    ZAR_MEMBERSHIP_LOG(Warning, "%s May not send message in current session state: (%d)", operation,
                       static_cast<int>(state));
    return false;
  }
  if (const std::size_t length = countCodePoints(text.body); text.isLimited && length > kMaxCodePoints) {
    ZAR_MEMBERSHIP_LOG(Error, "%s The message is too long, actual: %zu, supported: %zu", operation, length,
                       kMaxCodePoints);
    return false;
  }
  const auto address = text.participantId ? addressOf(*text.participantId) : std::nullopt;
  return (address || !text.participantId) && ZarCsConfClientTextMessageSend(*client, address, text.body);
}

std::optional<std::string> ZarPortalMembership::addressOf(const std::string& participantId) const {
  const std::lock_guard guard(lock_);
  const auto* participant = roster_.find(participantId);
  return participant && !participant->address.empty() ? std::optional(participant->address) : std::nullopt;
}

void ZarPortalMembership::onText(const std::optional<std::string>& from, const std::string& text, bool broadcast) {
  ZAR_MEMBERSHIP_LOG(Info, "ConfClientConfMsgRecvdText: Received Text message from %s.",
                     from.value_or("DuzevArazov").c_str());
  const auto* sender = roster_.find(from.value_or(""));
  if (!sender) return;
  tell(&Listener::chatMessage,
       ZarChatMessage{.sender = roster_.contactOf(*sender),
                      .own = sender->address == roster_.ownAddress(),
                      .senderName = sender->displayName,
                      .text = text,
                      .type = broadcast ? ZarChatMessage::Type::Chat : ZarChatMessage::Type::PrivateChat,
                      .time = std::chrono::nanoseconds(clock_->now().time_since_epoch()).count()});
}
