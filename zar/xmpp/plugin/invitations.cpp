// Asking others into the room, and being asked.
#include "base/bytes/random.h"
#include "zar/xmpp/plugin/membership_impl.h"

namespace {

using Error = ZarXmppStanzaError;
using Result = ZarRoomInviteResult;

constexpr std::size_t kMessageIdLength = 16;

ZarXmppMessage invitationOf(const std::string& to, ZarXmppMessage::Extras invitation) {
  return {.id = ZarRandomText(kMessageIdLength), .to = to, .extras = {std::move(invitation)}};
}

}  // namespace

bool ZarXmppMembership::invite(const std::vector<std::string>& userIds) {
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (isDead() || userIds.empty()) return false;
  for (const std::string& user : userIds) {
    // From inside, the invitation goes through the room, which then also admits the invited user.
    ZarXmppConferenceElement direct{.jid = address_};
    if (!pin_.empty()) direct.password = pin_;
    const ZarXmppMessage message =
        isIn() ? invitationOf(address_, ZarXmppMucUserElement{.invite = {ZarXmppMucUserInvite{.to = user}}})
               : invitationOf(user, direct);
    if (!context_.stream->send(message)) return false;
    invitees_[*message.id] = user;
    // Invitations aren't confirmed, but an error arrives before the answer to a later request to the same address. So
    // that answer means success.
    const auto answered = locked([id = *message.id](Self& self, const std::optional<ZarXmppIq>& answer) {
      if (const auto invited = self.invitees_.extract(id))
        self.tell(&Listener::inviteResult, invited.mapped(), answer ? Result::Ok : Result::NoResponse);
    });
    if (!context_.stream->request(
            {.to = message.to, .type = ZarXmppIqAttrsType::get, .payload = ZarXmppDiscoInfoQuery{}}, answered))
      return false;
  }
  return true;
}

bool ZarXmppMembership::invitationRefused(const ZarXmppMessage& message) {
  const ZarNotifier::Lock guard(outbox_, lock_);
  const bool isOne = invitees_.contains(message.id.value_or(""));
  if (isOne) onMessageRefused(message);
  return isOne;
}

void ZarXmppMembership::onMessageRefused(const ZarXmppMessage& message) {
  constexpr std::pair<std::size_t, Result> kRows[] = {{Error::kForbidden, Result::Unauthorized},
                                                      {Error::kNotAuthorized, Result::Unauthorized},
                                                      {Error::kNotAllowed, Result::Unauthorized},
                                                      {Error::kItemNotFound, Result::UserUnavailable},
                                                      {Error::kServiceUnavailable, Result::UserUnavailable},
                                                      {Error::kRecipientUnavailable, Result::UserUnavailable},
                                                      {Error::kResourceConstraint, Result::OutOfResources}};
  if (const auto invited = invitees_.extract(message.id.value_or(""))) {
    tell(&Listener::inviteResult, invited.mapped(),
         ZarXmppErrorGetResult(message.error ? &*message.error : nullptr, kRows, Result::MiscError));
  } else {
    ZAR_XMPP_ROOM_LOG(Warning, "%s: a message was refused", address_.c_str());
  }
}

bool ZarXmppMembership::setInvitation(const ZarXmppInvitation& invitation) {
  const std::lock_guard guard(lock_);
  // Some rooms send a direct invitation along with the mediated one, which it must not replace.
  if (invitation_ && invitation_->throughRoom && !invitation.throughRoom) return false;
  invitation_ = invitation;
  return true;
}

bool ZarXmppMembership::rejectInvitation() {
  const std::lock_guard guard(lock_);
  const auto invitation = std::exchange(invitation_, std::nullopt);
  if (isDead() || !invitation) return false;
  return !invitation->throughRoom ||
         context_.stream->send(
             invitationOf(address_, ZarXmppMucUserElement{.decline = ZarXmppMucUserInvite{.to = invitation->inviter}}));
}
