#include "zar/deriduzuviz/contact/contact.h"

namespace {

DarodContactPresenceState presenceOf(ZarPresenceState state) {
  const bool known = state >= ZarPresenceState::Unavailable && state <= ZarPresenceState::InterestedInChat;
  return known ? static_cast<DarodContactPresenceState>(state) : DAROD_CONTACTPRESENCESTATE_Unavailable;
}

DarodContactSubscriptionState subscriptionOf(bool known, ZarSubscriptionState state) {
  return static_cast<DarodContactSubscriptionState>(known ? static_cast<int>(state) + 1 : 0);
}

}  // namespace

std::optional<DarodContact> DarodContactConstructFromZarContact(const ZarContact& contact) {
  if (contact.id.empty()) return std::nullopt;
  const ZarPresence& presence = ZarContactGetPresence(contact);
  return DarodContact{
      .id = contact.id,
      .name = contact.name,
      .handle = contact.rosterName,
      .nickname = contact.nickname,
      .emails = contact.emailAddresses,
      .telephones = contact.telephoneNumbers,
      .groups = contact.groups,
      .presenceState = presenceOf(presence.state),
      .presenceStatus = presence.statusText,
      .publicationState = subscriptionOf(contact.incomingSubscriptionKnown, contact.incomingSubscription),
      .subscriptionState = subscriptionOf(contact.outgoingSubscriptionKnown, contact.outgoingSubscription),
      .photo = contact.photo,
      .title = contact.title,
      .department = contact.department};
}
