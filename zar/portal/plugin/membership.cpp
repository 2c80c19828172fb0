// What the other files of the membership share, and its participants.
#include "zar/portal/plugin/membership_impl.h"
#include "zar/portal/texts.h"
#include "zar/scip/scipsession.h"

namespace {

constexpr std::chrono::seconds kRoomInformationPeriod{30};

std::optional<ZarRoomClearance> roomClearanceOf(ZarParticipantClearance clearance) {
  if (clearance == ZarParticipantClearance::Admin) return ZarRoomClearance::Admin;
  if (clearance == ZarParticipantClearance::Moderator) return ZarRoomClearance::Moderator;
  return std::nullopt;
}

}  // namespace

ZarPortalMembership::ZarPortalMembership(ZarPortalRoomsContext context, std::weak_ptr<ZarPortalMembershipHost> host,
                                         ZarPortalEntity room, ZarRoomProperties properties, bool byAddress)
    : ZarMembershipBase(ZarPortalSessionGetSettings(*context.session).system.clock),
      context_(std::move(context)),
      host_(std::move(host)),
      entity_(std::move(room)),
      properties_(std::move(properties)),
      roster_(byAddress) {
  updateRoomClearance();
  ZAR_MEMBERSHIP_LOG(Debug, "ZarPortalMembershipConstruct %p", static_cast<void*>(this));
}

ZarPortalMembership::~ZarPortalMembership() {
  ZAR_MEMBERSHIP_LOG(Debug, "ZarPortalMembershipDestruct %p", static_cast<void*>(this));
  for (Alarm* alarm : {&joinTimer_, &handRaiseTimer_, &roomInformationTimer_}) disarm(*alarm);
  if (join_.state >= State::Joining && join_.state <= State::InRoomWithMedia) ZarPortalSessionLeave(portal());
  dropSignalling();
}

std::string ZarPortalMembership::roomKey() const {
  const std::lock_guard guard(lock_);
  return entity_.entityId;
}

ZarPortalEntity ZarPortalMembership::entity() const {
  const std::lock_guard guard(lock_);
  return entity_;
}

std::string ZarPortalMembership::presenter() const {
  const std::lock_guard guard(lock_);
  return properties_.presenter.value_or("");
}

std::string ZarPortalMembership::participantName(const std::string& id) const {
  const std::lock_guard guard(lock_);
  const auto* participant = roster_.find(id);
  return participant ? participant->displayName : "";
}

bool ZarPortalMembership::setRecorderPrefix(const std::optional<std::string>& prefix) {
  ZarPortalSessionSetRecorderPrefix(portal(), prefix.value_or(""));
  return true;
}

// ---- the router

ZarPortalMembership::Signalling ZarPortalMembership::signallingWithMedia() const {
  const std::lock_guard guard(lock_);
  return join_.state == State::InRoomWithMedia ? signalling_ : Signalling{};
}

ZarCmcpMembership::ConferenceAccess ZarPortalMembership::conferenceAccess() const {
  const std::lock_guard guard(lock_);
  return {signalling_.member, join_.state == State::InRoomWithMedia, isDead()};
}

ZarNameValuePairs ZarPortalMembership::remoteIdentity() const {
  std::unique_lock guard(lock_);
  const auto session = signalling_.session;
  guard.unlock();
  return session ? ZarScipSessionGetRemoteIdentity(*session).value_or(ZarNameValuePairs{}) : ZarNameValuePairs{};
}

// ---- the user and the room

std::string ZarPortalMembership::localParticipantId() const {
  const ZarPortalAccount account = ZarPortalSessionGetAccount(portal());
  if (account.guest) return std::string(kZarPortalGuestPrefix) + std::to_string(account.guest->id);
  return ZarPortalUserId(account.myEntity ? account.myEntity->entityId : "");
}

bool ZarPortalMembership::isOwner() const {
  return !entity_.ownerId.empty() && ZarPortalUserId(entity_.ownerId) == localParticipantId();
}

bool ZarPortalMembership::isLocalAddressOnPortal() const {
  const auto at = conferenceAddress_.find('@');
  return at != std::string::npos &&
         conferenceAddress_.substr(at + 1) == ZarPortalSessionGetAccount(portal()).portalHost;
}

void ZarPortalMembership::setEntity(ZarPortalEntity entity) {
  const auto host = entity.entityId == entity_.entityId ? nullptr : host_.lock();
  entity_ = std::move(entity);
  if (host) host->rekey(shared_from_this(), entity_.entityId);
  updateRoomClearance();
}

void ZarPortalMembership::updateRoomClearance() {
  ZarRoomClearance clearance = ZarRoomClearance::Owner;
  if (!isOwner()) {
    if (!entity_.hasRoomUrl && !isLocalAddressOnPortal()) return;
    const ZarPortalAccountType type = ZarPortalSessionGetAccount(portal()).type;
    clearance = type == ZarPortalAccountType::Admin                           ? ZarRoomClearance::Admin
                : type == ZarPortalAccountType::Operator || isModeratorByPin_ ? ZarRoomClearance::Moderator
                                                                              : ZarRoomClearance::Member;
  }
  const std::string id = localParticipantId();
  ZAR_MEMBERSHIP_LOG(Info, "Set room clearance for userId (%s) to %s", id.c_str(), ZarRoomClearanceToString(clearance));
  ZarRoomPropertiesSetClearance(properties_, id, clearance);
}

void ZarPortalMembership::reportProperties() { tell(&Listener::propertiesChanged, properties_); }

void ZarPortalMembership::refreshPropertiesSoon() {
  arm(&Self::roomInformationTimer_, kRoomInformationPeriod, &Self::refreshProperties);
}

// ---- participants

void ZarPortalMembership::report(ZarPortalRosterReport report) {
  for (auto* participants : {&report.added, &report.updated, &report.removed}) {
    const ZarPresence presence{participants == &report.removed ? ZarPresenceState::Available
                                                               : ZarPresenceState::DoNotDisturb};
    for (ZarMembershipParticipant& participant : *participants) {
      ZarContactAddPresence(*participant.contact, "", presence);
      if (participants == &report.updated) continue;
      outbox_.post([contacts = context_.contacts, id = *participant.userId, presence] {
        ZarPortalContactManagementUpdatePresence(*contacts, id, presence);
      });
    }
  }
  if (!report.added.empty() || !report.updated.empty() || !report.removed.empty()) {
    tell(&Listener::participantsChanged, std::move(report.added), std::move(report.updated), std::move(report.removed));
    tell(&Listener::rosterChanged, std::move(report.addedEntries), std::move(report.updatedEntries),
         std::move(report.removedEntries));
  }
  if (report.selected) tell(&Listener::selectedParticipantsChanged, std::move(*report.selected));
}

void ZarPortalMembership::onParticipantList(bool, const std::vector<ZarCsParticipant>& items) {
  const std::string localId = localParticipantId();
  std::vector<ZarPortalParticipant> listed;
  for (const ZarCsParticipant& item : items) {
    if (item.InfoType != ZarCsConfDataParserItemType::Add) continue;
    const ZarPortalParticipant& participant = listed.emplace_back(ZarPortalParticipantRead(item));
    ZAR_MEMBERSHIP_LOG(Debug, "room=[%s]: id=[%s], uri=[%s], participantId=[%s]", entity_.entityId.c_str(),
                       participant.id.c_str(), participant.address.c_str(), participant.portalUserId.c_str());
    if (participant.isRecorder) {
      recorderId_ = ZarPortalNumberRead(participant.portalUserId);
      continue;
    }
    // By its address: two programs on one machine have one endpoint id.
    if (participant.address == roster_.ownAddress()) {
      routerClearance_ = participant.clearance;
      if (!participant.isGuest) refreshPropertiesSoon();
    }
    if (participant.clearance == ZarParticipantClearance::Owner) tell(&Listener::ownerKnown, participant.id);
    const auto clearance = roomClearanceOf(participant.clearance);
    if (!clearance || (participant.id == localId && !isLocalAddressOnPortal())) continue;
    ZAR_MEMBERSHIP_LOG(Info, "Set room clearance for %s to %s", participant.id.c_str(),
                       ZarRoomClearanceToString(*clearance));
    ZarRoomPropertiesSetClearance(properties_, participant.id, *clearance);
    reportProperties();
  }
  report(roster_.list(listed));
}
