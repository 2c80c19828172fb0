#include "zar/deriduzuviz/meeting/account.h"

#include "base/bytes/anycase.h"
#include "zar/deriduzuviz/meeting/log.h"
#include "zar/service/membership.h"

void VorizUzavAccount::contactUpdated(const ZarContact& contact) {
  ZAR_LOG(DeridUzuvizLog, Info, "VorizUzavUpdateRosterContactCallback %p %s", static_cast<void*>(this),
          contact.id.c_str());
  const auto ours = DarodContactConstructFromZarContact(contact);
  if (!ours) return;
  const bool isSelf = ZarEqualInAnyCase(ours->id, ownId());
  const std::lock_guard guard(lock_);
  contacts_[ours->id] = *ours;
  post(isSelf ? &DarodAccountEvents::onSelfUpdated : &DarodAccountEvents::onContactUpdated, *ours);
}

void VorizUzavAccount::contactRemoved(const std::string& id) {
  ZAR_LOG(DeridUzuvizLog, Info, "VorizUzavRemoveRosterContactCallback %p %s", static_cast<void*>(this), id.c_str());
  const std::lock_guard guard(lock_);
  contacts_.erase(id);
  post(&DarodAccountEvents::onContactRemoved, id);
}

/// Without a listener the invitation is rejected at once: this user has signed in for one meeting only.
void VorizUzavAccount::invited(const std::shared_ptr<ZarRoomMembership>& room, const ZarContact& inviter,
                               const std::string& message) {
  const DarodRoomInvitation invitation{room->roomKey(),
                                       DarodContactConstructFromZarContact(inviter).value_or(DarodContact{}), message,
                                       [room] { return room->rejectInvitation(); }};
  if (!report(&DarodAccountEvents::onInvited, invitation)) room->rejectInvitation();
}

void VorizUzavAccount::invitationCancelled(const std::shared_ptr<ZarRoomMembership>& room, const ZarRoomProperties&,
                                           const std::string& message) {
  report(&DarodAccountEvents::onInvitationCancelled, room->roomKey(), message);
}

void VorizUzavAccount::responseReceived(const ZarProperties& response) {
  const auto kind = response.find("Response"), url = response.find("Result.URL");
  if (kind != response.end() && kind->second == "GetPasswordResetURL" && url != response.end())
    report(&DarodAccountEvents::onPasswordResetUrl, url->second);
}

std::vector<DarodContact> VorizUzavAccount::contacts() const {
  std::vector<DarodContact> all;
  const std::lock_guard guard(lock_);
  for (const auto& [id, contact] : contacts_) all.push_back(contact);
  return all;
}

bool VorizUzavAccount::tellsOfContacts() const {
  const std::lock_guard guard(lock_);
  return events_.onSelfUpdated || events_.onContactUpdated || events_.onContactRemoved;
}

void VorizUzavAccount::endReports() {
  DarodAccountEvents dropped;  // after the lock: they may hold anything
  const std::lock_guard guard(lock_);
  std::swap(events_, dropped);
}
