// The memberships of one sign-in: it makes and finds them, leads the session's events to the right one, and keeps the
// SCIP service through which they reach their router.
#include "zar/portal/plugin/rooms.h"

#include <fmt/format.h>

#include "zar/conferenceserver/tls/tlstransport.h"
#include "zar/portal/plugin/membership_impl.h"
#include "zar/portal/texts.h"
#include "zar/scip/scipservice.h"

namespace {

using Membership = std::shared_ptr<ZarPortalMembership>;
using Failed = ZarRoomMediaFailReason;
using Disabled = ZarRoomMediaDisableReason;

/// For a room that the portal has given no number yet.
std::string provisionalKey(std::string_view prefix) {
  return fmt::format("{}{:X}", prefix, static_cast<std::uint32_t>(ZarWallClockNow()));
}

class Rooms final : public ZarPortalRooms, public ZarPortalMembershipHost, public std::enable_shared_from_this<Rooms> {
 public:
  explicit Rooms(ZarPortalRoomsContext context) : context_(std::move(context)) {}

  // ---- the service

  std::shared_ptr<ZarRoomMembership> createMembership(const ZarRoomProperties& room) override {
    const bool isForOneCall = room.type == ZarRoomType::Scheduled || room.type == ZarRoomType::TestCallPersonal;
    const std::string name = room.name.value_or(room.id.value_or(""));
    return add({.entityId = isForOneCall ? provisionalKey(std::string(kZarPortalScheduledPrefix) + '_')
                                         : room.id.value_or(name),
                .entityType = ZarPortalEntityType::Room,
                .displayName = name,
                .hasPin = room.passwordProtected.value_or(false)},
               room);
  }

  std::shared_ptr<ZarRoomMembership> findOrCreateMembership(const std::string& roomId) override {
    if (auto known = find(roomId)) return known;
    const ZarPortalGuest guest = ZarPortalSessionGetAccount(*context_.session).guest.value_or(ZarPortalGuest{});
    return add({.entityId = roomId,
                .entityType = ZarPortalEntityType::Room,
                .isLocked = guest.isLocked,
                .hasPin = guest.hasPin},
               {.name = roomId});
  }

  std::shared_ptr<ZarRoomMembership> createCall(const ZarContact& callee) override {
    const std::string& name = ZarContactGetDisplayName(callee);
    auto membership = add({.entityId = provisionalKey(kZarPortalDirectCallPrefix),
                           .entityType = ZarPortalEntityType::Room,
                           .displayName = name},
                          {.name = name, .directCall = true});
    if (membership) membership->setCallee({.entityId = ZarPortalEntityId(callee.id), .displayName = name});
    return membership;
  }

  std::optional<ZarPortalEntity> entity(const std::string& roomKey) override {
    const auto membership = find(roomKey);
    return membership ? std::optional(membership->entity()) : std::nullopt;
  }

  void setUseSignalingUriAsParticipantId(bool uses) override {
    const std::lock_guard guard(lock_);
    byAddress_ = uses;
  }

  std::string participantName(const std::string& id) override {
    const auto membership = joining();
    return membership ? membership->participantName(id) : "";
  }

  void connectionLost() override { endMedia({Failed::MiscRemoteError, Disabled::SignalingConnectionLost}); }

  void signedOut() override {
    endMedia({Failed::SignalingConnectionLost, Disabled::SignalingConnectionLost});
    endAll();
  }

  void stop() override {
    {
      const std::lock_guard guard(lock_);
      isStopped_ = true;
    }
    endAll();
  }

  // ---- the session

  void routerDiscovered(const ZarReflectorContext& context, std::uint32_t conferenceNumber) override {
    if (const auto membership = joining()) membership->routerDiscovered(context, conferenceNumber);
  }

  bool joinRequested(const ZarPortalJoinRequest& request) override {
    const auto membership = joining();
    return membership && membership->joinRequested(request);
  }

  void mediaEnableFailed() override { endMedia({Failed::MiscLocalError, Disabled::SignalingConnectionLost}); }

  bool alertStarted(const std::string&) override {
    if (const auto membership = joining()) membership->alertStarted();
    return true;
  }

  void alertStopped(ZarPortalAlertEnd end) override {
    if (end != ZarPortalAlertEnd::ConferenceLeft) {
      if (const auto membership = joining()) membership->alertStopped();
      return;
    }
    ZAR_MEMBERSHIP_LOG(Info, "VuvezOrozuva LeaveRequest recieved");
    endMedia({Failed::Rejected, Disabled::Booted});
  }

  void mediaControl(ZarPortalMediaCommand command, ZarPortalMediaType type) override {
    if (const auto membership = joining()) membership->mediaControl(command, type);
  }

  void lectureModeChanged(bool isOn, const std::string& presenter, bool muteAudio) override {
    if (const auto membership = joining()) membership->lectureModeChanged(isOn, presenter, muteAudio);
  }

  void handDismissed() override {
    if (const auto membership = joining()) membership->handDismissed();
  }

  void ringStarted(const ZarPortalRing& ring) override {
    const bool isDirect = ring.conferenceNumber == 0;
    const std::string key =
        isDirect ? provisionalKey(kZarPortalDirectCallPrefix) : std::to_string(ring.conferenceNumber);
    const std::string inviter = std::to_string(ring.inviterEntityId);
    if (isDirect) ZarPortalSessionSetRingConference(*context_.session, key);
    Membership membership = find(key);
    if (!membership) {
      membership = add({.entityId = key, .entityType = ZarPortalEntityType::Room, .ownerId = isDirect ? inviter : ""},
                       {.id = key, .name = key, .directCall = isDirect ? std::optional(true) : std::nullopt});
    }
    if (!membership) return;
    setRinging(membership);

    if (ring.inviterEntityId == 0) {
      ZAR_MEMBERSHIP_LOG(Info, "GW invite for a call");
      return context_.listener()->invited(membership, {.id = ring.caller, .name = ring.caller},
                                          "Invited to conference by " + ring.caller);
    }
    ZAR_MEMBERSHIP_LOG(Info, "Get inviter entity detail");
    ZarPortalSessionGetEntityDetails(*context_.session, {.entityId = inviter, .displayName = ring.caller}, false,
                                     [weak = weak_from_this(), room = std::weak_ptr(membership)](
                                         ZarPortalStatus status, const ZarPortalEntity& entity) {
                                       if (const auto self = weak.lock())
                                         self->onInviterKnown(room.lock(), status, entity);
                                     });
  }

  void ringStopped() override {
    const auto membership = setRinging(nullptr);
    if (!membership) return;
    ZAR_MEMBERSHIP_LOG(Info, "Recieved cancellation of a room invite");
    context_.listener()->invitationCancelled(membership, membership->knownProperties(),
                                             "Invitation to the conference has been cancelled");
  }

  void ringExpired() override { setRinging(nullptr); }

  // ---- the memberships

  void rekey(const Membership& membership, const std::string& key) override {
    const std::lock_guard guard(lock_);
    // Compares without locking the weak references: a reference made here could be the last one, and the membership
    // would be destroyed under the lock.
    const auto isIt = [&](const auto& entry) {
      return !entry.held.owner_before(membership) && !membership.owner_before(entry.held);
    };
    if (const auto entry = std::ranges::find_if(memberships_, isIt); entry != memberships_.end()) entry->key = key;
  }

  std::weak_ptr<ZarPortalMembership> setJoining(const Membership& membership) override {
    const std::lock_guard guard(lock_);
    return std::exchange(joining_, membership);
  }

  Membership endRing() override { return setRinging(nullptr); }

  std::shared_ptr<ZarScipService> createAndStartScipService(const ZarPortalJoinRequest& request) override {
    replaceScipService(nullptr);
    ZarPortalSession& session = *context_.session;
    const ZarPortalSettings& settings = ZarPortalSessionGetSettings(session);
    const auto transports = ZarPortalSessionGetTransports(session);
    const auto transport = transports->getTransport(request.isProxied ? "PROXY-SIG" : request.isSecure ? "TLS" : "TCP");
    if (!transport) return nullptr;

    auto service = ZarScipServiceConstruct(ZarScipUriFormat(request.participant), settings.system.clock, transports);
    if (const auto dscp = ZarPortalSessionGetTenantCapabilityValue(session, "DSCPSignaling"); !dscp.empty())
      ZarScipServiceSetDscp(*service, ZarPortalNumberRead(dscp));
    const auto tls =
        request.isSecure ? ZarCsTlsSettingsShare({settings.authorityFile, settings.authorityText}) : nullptr;
    ZarScipServiceAddListener(*service, request.participant, {transport, "", 0, tls}, ZarStackAccess::OnlyCalls);
    if (!ZarServiceStart(*service)) return nullptr;
    ZarScipSignalingConnectionLogin(ZarServiceGetSignalingConnection(*service));
    ZAR_MEMBERSHIP_LOG(Info, "SCIP service started");
    return replaceScipService(service) ? service : nullptr;
  }

 private:
  struct Entry {
    std::string key;
    std::weak_ptr<ZarPortalMembership> held;
  };

  Membership add(ZarPortalEntity room, ZarRoomProperties properties) {
    std::unique_lock guard(lock_);
    if (isStopped_ || room.entityId.empty()) return nullptr;
    const bool byAddress = byAddress_;
    guard.unlock();
    const std::string key = room.entityId;
    auto membership = std::make_shared<ZarPortalMembership>(context_, weak_from_this(), std::move(room),
                                                            std::move(properties), byAddress);
    guard.lock();
    std::erase_if(memberships_, [](const Entry& entry) { return entry.held.expired(); });
    memberships_.push_back({key, membership});
    return membership;
  }

  Membership find(const std::string& key) {
    const std::lock_guard guard(lock_);
    for (const Entry& entry : memberships_) {
      if (auto membership = entry.key == key && !key.empty() ? entry.held.lock() : nullptr) return membership;
    }
    return nullptr;
  }

  Membership joining() {
    const std::lock_guard guard(lock_);
    return joining_.lock();
  }

  /// Gives the one before.
  Membership setRinging(Membership membership) {
    const std::lock_guard guard(lock_);
    return std::exchange(ringing_, std::move(membership));
  }

  void onInviterKnown(const Membership& membership, ZarPortalStatus status, const ZarPortalEntity& entity) {
    if (!membership || !ZarPortalSessionIsRinging(*context_.session)) return;
    // Then only the ring has named the inviter.
    if (status != ZarPortalStatus::Ok && status != ZarPortalStatus::EntityNotFound)
      ZAR_MEMBERSHIP_LOG(Error, "Inviters entitity details returned status %d", static_cast<int>(status));
    ZarContact inviter = ZarContactFromPortalEntity(entity);
    const ZarPresence online{ZarPresenceState::Available};
    ZarContactAddPresence(inviter, "", online);
    ZAR_MEMBERSHIP_LOG(Info, "Invited to a join a room");
    context_.listener()->invited(membership, inviter, "invited to conference by");
    ZarPortalContactManagementUpdatePresence(*context_.contacts, inviter.id, online);
  }

  void endMedia(ZarPortalMembership::Cause cause) {
    if (const auto membership = joining()) membership->endMedia(cause);
  }

  void endAll() {
    setRinging(nullptr);
    std::unique_lock guard(lock_);
    const auto all = std::exchange(memberships_, {});
    guard.unlock();
    for (const Entry& entry : all) {
      if (const auto membership = entry.held.lock()) membership->setDead();
    }
    replaceScipService(nullptr);
  }

  /// Stops the one before. After the stop it keeps none, and gives false.
  bool replaceScipService(std::shared_ptr<ZarScipService> service) {
    std::unique_lock guard(lock_);
    const bool keeps = !isStopped_ || !service;
    if (keeps) service.swap(scipService_);
    guard.unlock();
    if (service) ZarServiceStop(*service);
    return keeps;
  }

  const ZarPortalRoomsContext context_;
  std::mutex lock_;
  std::vector<Entry> memberships_;
  std::weak_ptr<ZarPortalMembership> joining_;  ///< the one that last asked to join
  Membership ringing_;                          ///< keeps it alive until the application holds it
  std::shared_ptr<ZarScipService> scipService_;
  bool byAddress_ = false, isStopped_ = false;
};

}  // namespace

std::shared_ptr<ZarPortalRooms> ZarPortalRoomsConstruct(ZarPortalRoomsContext context) {
  return std::make_shared<Rooms>(std::move(context));
}
