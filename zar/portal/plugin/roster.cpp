#include "zar/portal/plugin/roster.h"

#include <algorithm>

#include "zar/conferenceserver/confdata/vocabulary.h"
#include "zar/portal/entity.h"

namespace {

ZarParticipantClearance clearanceOf(ZarCsClearance clearance) {
  switch (clearance) {
    case ZarCsClearance::Owner:
      return ZarParticipantClearance::Owner;
    case ZarCsClearance::Admin:
      return ZarParticipantClearance::Admin;
    case ZarCsClearance::Moderator:
    case ZarCsClearance::Operator:
      return ZarParticipantClearance::Moderator;
    case ZarCsClearance::None:
      break;
  }
  return ZarParticipantClearance::Member;
}

}  // namespace

ZarPortalParticipant ZarPortalParticipantRead(const ZarCsParticipant& item) {
  const std::string userId = item.UserId.value_or(""), address = item.ParticipantUri.value_or("");
  const auto first = userId.find(':'), last = userId.rfind(':');
  const bool isSplit = first != std::string::npos;
  const ZarCsClientType type = ZarCsConfDataClientTypeFromString(item.ClientType.value_or(""));

  ZarPortalParticipant participant{
      .portalUserId = !isSplit ? userId : userId.substr(first + 1, first == last ? 0 : last - first - 1),
      .address = address,
      .isGuest = type == ZarCsClientType::Guest,
      .isLegacy = type == ZarCsClientType::Legacy,
      .isRecorder = type == ZarCsClientType::Recorder};
  if (participant.isGuest || participant.isLegacy) {
    // Several callers may be there whom the portal doesn't know.
    participant.id = std::string(kZarPortalGuestPrefix) + (userId.empty() ? address : participant.portalUserId);
  } else {
    participant.id = ZarPortalUserId(isSplit ? userId.substr(last + 1) : address);
    participant.clearance = clearanceOf(ZarCsConfDataClearanceFromString(item.Clearance.value_or("")));
  }
  return participant;
}

ZarPortalRosterReport ZarPortalRoster::list(const std::vector<ZarPortalParticipant>& listed) {
  for (const ZarPortalParticipant& participant : listed) {
    const auto isOtherId = [&](const auto& each) {
      return each.second.address == participant.address && each.first != participant.id;
    };
    if (!participant.address.empty() && std::erase_if(participants_, isOtherId) != 0)  // see listUnlisted
      touched_.insert(participant.address);
    endpoints_[participant.address] = participant;
    departed_.erase(participant.address);
    place(participant);
  }
  return report();
}

ZarPortalRosterReport ZarPortalRoster::listUnlisted() {
  std::vector<ZarPortalParticipant> unlisted;
  for (const auto& [address, entry] : entries_)
    if (byAddress_ && !endpoints_.contains(address))
      unlisted.push_back({.id = ZarPortalUserId(address), .address = address});
  return list(unlisted);
}

bool ZarPortalRoster::introduce(const ZarPortalParticipant& participant) {
  return participants_.emplace(participant.id, participant).second;
}

ZarPortalRosterReport ZarPortalRoster::set(const std::vector<ZarRosterEntry>& entries) {
  std::set<std::string> gone;
  for (const auto& [address, entry] : entries_) gone.insert(address);
  for (const ZarRosterEntry& entry : entries) gone.erase(entry.participantId);
  for (const std::string& address : gone) forget(address);
  return modify(entries, {}, {});
}

ZarPortalRosterReport ZarPortalRoster::modify(const std::vector<ZarRosterEntry>& added,
                                              const std::vector<ZarRosterEntry>& updated,
                                              const std::vector<ZarRosterEntry>& removed) {
  for (const auto* entries : {&added, &updated}) {
    for (const ZarRosterEntry& entry : *entries) {
      if (entry.participantId.empty()) continue;
      const bool isNew = entries_.insert_or_assign(entry.participantId, entry).second;
      const bool isBack = endpoints_.insert(departed_.extract(entry.participantId)).inserted;
      touched_.insert(entry.participantId);
      const auto known = endpoints_.find(entry.participantId);
      if (!isNew || known == endpoints_.end()) continue;
      // Somebody else may have the address by now, and the account another. Only the list tells.
      const auto* const account = isBack ? find(known->second.id) : nullptr;
      if (!account || !entries_.contains(account->address)) place(known->second);
    }
  }
  for (const ZarRosterEntry& entry : removed) forget(entry.participantId);
  return report();
}

ZarPortalRosterReport ZarPortalRoster::select(std::vector<std::string> addresses) {
  selection_ = std::move(addresses);
  return report(true);
}

ZarPortalRosterReport ZarPortalRoster::setCameras(std::map<std::string, ZarCameraControlCapabilities> cameras) {
  for (const auto* table : {&cameras_, &cameras}) {
    for (const auto& [address, camera] : *table) touched_.insert(address);
  }
  cameras_ = std::move(cameras);
  return report();
}

ZarPortalRosterReport ZarPortalRoster::clear() {
  for (const auto& [address, entry] : entries_) touched_.insert(address);
  participants_.clear();
  endpoints_.clear();
  departed_.clear();
  entries_.clear();
  cameras_.clear();
  return report(!std::exchange(selection_, {}).empty());
}

const ZarPortalParticipant* ZarPortalRoster::find(const std::string& idOrAddress) const {
  if (idOrAddress.empty()) return nullptr;
  auto found = participants_.find(idOrAddress);
  if (found == participants_.end())
    found = std::ranges::find_if(participants_, [&](const auto& each) { return each.second.address == idOrAddress; });
  return found == participants_.end() ? nullptr : &found->second;
}

const ZarCameraControlCapabilities* ZarPortalRoster::findCamera(const std::string& address) const {
  const auto found = cameras_.find(address);
  return found == cameras_.end() ? nullptr : &found->second;
}

ZarContact ZarPortalRoster::contactOf(const ZarPortalParticipant& participant) const {
  return {.id = roomIdOf(participant), .name = participant.displayName};
}

const std::string& ZarPortalRoster::roomIdOf(const ZarPortalParticipant& participant) const {
  return byAddress_ ? participant.address : participant.id;
}

ZarPortalRoster::Reported ZarPortalRoster::describe(const ZarPortalParticipant& participant,
                                                    ZarRosterEntry entry) const {
  entry.participantId = roomIdOf(participant);
  entry.participantUri = participant.address;
  if (const auto* camera = findCamera(participant.address)) {
    for (ZarSourceDescription& source : entry.sources) {
      if (source.type == ZAR_SOURCETYPE_InteractiveVideo) source.cameraControl = *camera;
    }
  }
  return {{.id = roomIdOf(participant),
           .displayName = participant.displayName,
           .userId = participant.id,
           .contact = ZarContact{.id = participant.id, .name = participant.displayName},
           .local = participant.address == ownAddress_,
           .trust = participant.isGuest ? ZarParticipantTrust::Anonymous : ZarParticipantTrust::Local,
           .clientKind = participant.isLegacy ? 2u : 0u,
           .clearance = participant.clearance,
           .flags = entry.flags},
          std::move(entry)};
}

void ZarPortalRoster::place(const ZarPortalParticipant& endpoint) {
  if (endpoint.isRecorder) return;
  ZarPortalParticipant& known = participants_[endpoint.id];
  // An endpoint without media doesn't take the place of one that is seen.
  const bool isSeen = entries_.contains(known.address) && !entries_.contains(endpoint.address);
  const bool isOwn = known.address == ownAddress_ && !known.address.empty();
  if (endpoint.address != known.address && (isOwn || isSeen)) return;
  touched_.insert({known.address, endpoint.address});
  const std::string name = known.displayName;
  known = endpoint;
  known.displayName = name;
}

void ZarPortalRoster::forget(const std::string& address) {
  if (address.empty()) return;
  entries_.erase(address);
  touched_.insert(address);
  const auto gone = departed_.insert(endpoints_.extract(address)).position;
  if (std::erase_if(participants_, [&](const auto& each) { return each.second.address == address; }) == 0) return;
  for (const auto& [other, endpoint] : endpoints_) {
    if (endpoint.id == gone->second.id) place(endpoint);
  }
}

ZarPortalRosterReport ZarPortalRoster::report(bool withSelection) {
  ZarPortalRosterReport report;
  for (auto& [id, participant] : participants_) {
    const auto entry = touched_.contains(participant.address) ? entries_.find(participant.address) : entries_.end();
    if (entry == entries_.end()) continue;
    touched_.erase(participant.address);
    if (!entry->second.displayText.empty()) participant.displayName = entry->second.displayText;
    if (participant.displayName.empty()) participant.displayName = participant.address;

    const Reported now = describe(participant, entry->second);
    const auto [before, isNew] = reported_.try_emplace(participant.address, now);
    const bool isSameUser = before->second.participant.userId == now.participant.userId;
    if (!isNew && isSameUser && before->second.entry == now.entry) continue;
    before->second = now;
    (isNew ? report.added : report.updated).push_back(now.participant);
    (isNew ? report.addedEntries : report.updatedEntries).push_back(now.entry);
  }
  // The addresses that are left lack a participant or a roster entry.
  for (const std::string& address : std::exchange(touched_, {})) {
    auto gone = reported_.extract(address);
    if (!gone) continue;
    // An account that has only moved to another endpoint was just added under the same id, and isn't removed.
    const auto& id = gone.mapped().participant.id;
    if (std::ranges::count(report.added, id, &ZarMembershipParticipant::id) != 0) continue;
    report.removed.push_back(std::move(gone.mapped().participant));
    report.removedEntries.push_back(std::move(gone.mapped().entry));
  }

  if (!withSelection && (report.added.empty() || selection_.empty())) return report;
  report.selected.emplace();
  for (const std::string& address : selection_) {
    if (const auto known = reported_.find(address); known != reported_.end())
      report.selected->push_back(known->second.participant.id);
  }
  return report;
}
