#include "zar/portal/plugin/contacts.h"

#include <algorithm>
#include <deque>
#include <map>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "base/zartask/notifier.h"
#include "base/zartask/whilealive.h"
#include "base/zartimer/timer.h"
#include "zar/portal/directory.h"
#include "zar/portal/requests.h"

struct ZarPortalContactManagement : std::enable_shared_from_this<ZarPortalContactManagement> {
  std::shared_ptr<ZarPortalSession> session;
  std::function<std::shared_ptr<ZarSignalingListener>()> listener;
  std::shared_ptr<ZarTimer> timer;

  std::mutex lock;
  ZarNotifier outbox;
  bool isActive = false, isPaused = false;
  std::map<std::string, ZarContact> contacts;
  std::unordered_map<std::string, ZarPortalEntity> entities;  ///< what each contact was made from, by entity id
  std::optional<ZarPortalEntity> own;  ///< as the session last had it: its status is that of the login
  std::map<std::string, std::vector<ZarSignalingService::ContactCallback>> lookUps;
  /// Requested one at a time: the first poll may need 200, and with so many commands waiting a join would be refused.
  std::deque<std::string> wantedThumbnails;
  bool awaitsThumbnail = false;
};

namespace {

using Contacts = ZarPortalContactManagement;
using Status = ZarPortalStatus;

constexpr std::chrono::seconds kPollInterval(30);
constexpr ZarPortalPage kPolledPage{0, 200};

ZarContact withPresence(const ZarPortalEntity& entity, ZarPresence presence) {
  auto contact = ZarContactFromPortalEntity(entity);
  ZarContactAddPresence(contact, contact.id, std::move(presence));
  return contact;
}

/// Under the lock.
void publish(Contacts& self, ZarContact contact, ZarSubscriptionState subscription = ZarSubscriptionState::Subscribed) {
  contact.incomingSubscription = contact.outgoingSubscription = subscription;
  contact.incomingSubscriptionKnown = contact.outgoingSubscriptionKnown = true;
  self.contacts[contact.id] = contact;
  self.outbox.post([&self, contact] { self.listener()->contactUpdated(contact); });
}

void askForThumbnail(Contacts& self);

void onThumbnail(Contacts& self, Status status, const ZarPortalEntity& details) {
  const auto own = ZarPortalSessionGetAccount(*self.session).myEntity;
  const bool isOwn = status == Status::Ok && own && own->entityId == details.entityId;
  if (isOwn) ZarPortalSessionUpdateMyEntity(*self.session, details);
  {
    const ZarNotifier::Lock guard(self.outbox, self.lock);
    self.awaitsThumbnail = false;
    if (isOwn && self.isActive) {
      self.own = self.entities[details.entityId] = details;
      publish(self, withPresence(details, {ZarPortalEntityGetPresence(details)}));
    }
  }
  askForThumbnail(self);
}

void askForThumbnail(Contacts& self) {
  std::string id;
  {
    const std::lock_guard guard(self.lock);
    if (!self.isActive || self.wantedThumbnails.empty() || std::exchange(self.awaitsThumbnail, true)) return;
    id = self.wantedThumbnails.front();
    self.wantedThumbnails.pop_front();
  }
  if (ZarPortalSessionGetEntityDetails(*self.session, {.entityId = id}, true,
                                       ZarWhileAlive(self.weak_from_this(), onThumbnail)))
    return;
  const std::lock_guard guard(self.lock);
  self.awaitsThumbnail = false;
  self.wantedThumbnails.push_front(id);  // tried again after the next poll
}

ZarPortalMemberStatus statusClassOf(const ZarPortalEntity& entity) {
  return entity.entityType == ZarPortalEntityType::Member ? entity.memberStatus : ZarPortalMemberStatus::Online;
}

/// Under the lock. False when the entity says nothing new.
bool remember(Contacts& self, const ZarPortalEntity& entity, bool wantsThumbnails) {
  const auto [known, isNew] = self.entities.try_emplace(entity.entityId, entity);
  ZarPortalEntity& old = known->second;
  const bool hasNewThumbnail = isNew || entity.thumbnailUpdateTime > old.thumbnailUpdateTime;
  if (!hasNewThumbnail && statusClassOf(old) == statusClassOf(entity) && old.memberMode == entity.memberMode)
    return false;
  old = entity;
  if (hasNewThumbnail && wantsThumbnails && !std::ranges::count(self.wantedThumbnails, entity.entityId)) {
    self.wantedThumbnails.push_back(entity.entityId);
  }
  return true;
}

void onPoll(Contacts& self, Status, const ZarPortalEntities& list) {
  const auto own = ZarPortalSessionGetAccount(*self.session).myEntity;
  const bool wantsThumbnails = ZarPortalSessionIsFeatureEnabled(*self.session, "ThumbnailPhoto");
  {
    const ZarNotifier::Lock guard(self.outbox, self.lock);
    if (!self.isActive) return;
    const auto take = [&](const ZarPortalEntity& entity) {
      if (remember(self, entity, wantsThumbnails))
        publish(self, withPresence(entity, {ZarPortalEntityGetPresence(entity)}));
    };
    if (own && std::exchange(self.own, own) != own) take(*own);
    std::ranges::for_each(list.entities, take);
  }
  askForThumbnail(self);
}

void poll(Contacts& self) {
  bool isPaused = false;
  {
    const std::lock_guard guard(self.lock);
    if (!self.isActive) return;
    isPaused = self.isPaused;
  }
  ZarTimerStart(*self.timer, kPollInterval);
  if (!isPaused)
    ZarPortalSessionSearchMyContacts(*self.session, "", ZarPortalEntityType::Member, kPolledPage,
                                     ZarWhileAlive(self.weak_from_this(), onPoll));
}

void onRemoved(Contacts& self, const std::string& id) {
  const ZarNotifier::Lock guard(self.outbox, self.lock);
  if (!self.contacts.contains(id)) return;
  publish(self, self.contacts.at(id), ZarSubscriptionState::None);
  self.contacts.erase(id);
  self.entities.erase(ZarPortalEntityId(id));
  self.outbox.post([&self, id] { self.listener()->contactRemoved(id); });
}

void answerLookUps(Contacts& self, const std::string& id, const std::optional<ZarContact>& contact) {
  std::vector<ZarSignalingService::ContactCallback> waiting;
  {
    const std::lock_guard guard(self.lock);
    waiting.swap(self.lookUps[id]);
    self.lookUps.erase(id);
  }
  for (const auto& done : waiting) done(contact, contact ? ZarContactResult::Ok : ZarContactResult::MiscRemoteError);
}

}  // namespace

ZarContact ZarContactFromPortalEntity(const ZarPortalEntity& entity) {
  ZarContact contact{.id = ZarPortalUserId(entity.entityId),
                     .name = entity.displayName,
                     .rosterName = entity.displayName,
                     .nickname = entity.displayName,
                     .photo = entity.thumbnail,
                     .title = entity.title,
                     .department = entity.department};
  if (!entity.emailAddress.empty()) contact.emailAddresses.push_back({entity.emailAddress});
  for (const auto& number : {entity.phone1, entity.phone2, entity.phone3}) {
    if (!number.empty()) contact.telephoneNumbers.push_back({number});
  }
  return contact;
}

ZarPresenceState ZarPortalEntityGetPresence(const ZarPortalEntity& entity) {
  using enum ZarPortalMemberStatus;
  const auto status = statusClassOf(entity);
  if (status == Offline) return ZarPresenceState::Unavailable;
  if (status == Busy || status == BusyInOwnRoom || entity.memberMode == ZarPortalMemberMode::DoNotDisturb)
    return ZarPresenceState::DoNotDisturb;
  return entity.memberMode == ZarPortalMemberMode::Away ? ZarPresenceState::Away : ZarPresenceState::Available;
}

std::shared_ptr<Contacts> ZarPortalContactManagementConstruct(
    std::shared_ptr<ZarPortalSession> session, std::function<std::shared_ptr<ZarSignalingListener>()> listener) {
  auto self = std::make_shared<Contacts>();
  self->timer = ZarTimerConstruct(ZarPortalSessionGetSettings(*session).system.clock, ZarWhileAlive(self, poll));
  self->session = std::move(session);
  self->listener = std::move(listener);
  return self;
}

void ZarPortalContactManagementStart(Contacts& self) {
  {
    const std::lock_guard guard(self.lock);
    self.isActive = true;
  }
  poll(self);
}

void ZarPortalContactManagementStop(Contacts& self) {
  {
    const std::lock_guard guard(self.lock);
    self.isActive = false;
  }
  ZarTimerStop(*self.timer);
}

void ZarPortalContactManagementSetPaused(Contacts& self, bool skipsPolls) {
  const std::lock_guard guard(self.lock);
  self.isPaused = skipsPolls;
}

bool ZarPortalContactManagementAddContact(Contacts& self, const std::string& id) {
  if (ZarPortalContactManagementGetContact(self, id)) return false;
  return ZarPortalSessionPost(*self.session,
                              ZarPortalUserProtocolAddToMyContactsRequest{.entityID = ZarPortalEntityId(id)},
                              ZarWhileAlive(self.weak_from_this(), [](Contacts& alive, Status status, const auto*) {
                                if (status == Status::Ok) poll(alive);
                              }));
}

bool ZarPortalContactManagementRemoveContact(Contacts& self, const std::string& id) {
  if (!ZarPortalContactManagementGetContact(self, id)) return false;
  return ZarPortalSessionPost(*self.session,
                              ZarPortalUserProtocolRemoveFromMyContactsRequest{.entityID = ZarPortalEntityId(id)},
                              ZarWhileAlive(self.weak_from_this(), [id](Contacts& alive, Status status, const auto*) {
                                if (status == Status::Ok) onRemoved(alive, id);
                              }));
}

std::optional<ZarContact> ZarPortalContactManagementGetContact(Contacts& self, const std::string& id) {
  const std::lock_guard guard(self.lock);
  const auto known = self.contacts.find(id);
  return known == self.contacts.end() ? std::nullopt : std::optional(known->second);
}

bool ZarPortalContactManagementGetContactFromServer(Contacts& self, const std::string& id,
                                                    const std::function<std::string()>& guestName,
                                                    ZarSignalingService::ContactCallback done) {
  std::optional<ZarContact> contact;
  const bool isUser = id.starts_with(kZarPortalUserPrefix);
  {
    const std::lock_guard guard(self.lock);
    if (!done || !self.isActive) return false;
    if (self.contacts.contains(id)) {
      contact = self.contacts.at(id);
    } else if (isUser) {
      self.lookUps[id].push_back(done);
      if (self.lookUps[id].size() > 1) return true;
    }
  }
  if (!contact && id.starts_with(kZarPortalGuestPrefix)) contact = ZarContact{.id = id, .name = guestName()};
  if (contact || !isUser) {
    done(contact, contact ? ZarContactResult::Ok : ZarContactResult::MiscLocalError);
    return true;
  }
  const auto found = [id](Contacts& alive, Status status, const ZarPortalEntity& entity) {
    answerLookUps(alive, id,
                  status == Status::Ok ? std::optional(withPresence(entity, {ZarPortalEntityGetPresence(entity)}))
                                       : std::nullopt);
  };
  if (!ZarPortalSessionGetEntityDetails(*self.session, {.entityId = ZarPortalEntityId(id)}, true,
                                        ZarWhileAlive(self.weak_from_this(), found))) {
    answerLookUps(self, id, std::nullopt);
  }
  return true;
}

void ZarPortalContactManagementUpdatePresence(Contacts& self, const std::string& id, const ZarPresence& presence) {
  const ZarNotifier::Lock guard(self.outbox, self.lock);
  const auto known = self.entities.find(ZarPortalEntityId(id));
  if (known == self.entities.end()) return;
  auto entity = known->second;
  if (presence.state == ZarPresenceState::DoNotDisturb) entity.memberStatus = ZarPortalMemberStatus::Busy;
  if (presence.state == ZarPresenceState::Available) entity.memberStatus = ZarPortalMemberStatus::Online;
  if (presence.state == ZarPresenceState::Unavailable) entity.memberStatus = ZarPortalMemberStatus::Offline;
  if (remember(self, entity, false)) publish(self, withPresence(entity, presence));
}
