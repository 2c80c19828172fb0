#include <algorithm>

#include "zar/client/clientroom_impl.h"
#include "zar/client/selection.h"

namespace {

using Participants = std::vector<std::shared_ptr<ZarRemoteParticipant>>;

const std::string& idOf(const std::shared_ptr<ZarRemoteParticipant>& participant) {
  return ZarRemoteParticipantGetIdentity(*participant).id;
}

const std::string& idOfPeer(const ZarMediaOwner::Peer& peer) { return idOf(peer.participant); }

std::vector<std::string> idsOf(const Participants& participants) {
  std::vector<std::string> ids;
  for (const auto& participant : participants) ids.push_back(idOf(participant));
  return ids;
}

int printed(std::optional<std::size_t> position) { return position ? static_cast<int>(*position) : -1; }

}  // namespace

ZarMediaOwner::Peer* ZarRoom::findPeer(const std::string& id) {
  const auto found = std::ranges::find(peers_, id, idOfPeer);
  return found == peers_.end() ? nullptr : &*found;
}

Participants ZarRoom::participants() const {
  Participants all;
  {
    const std::lock_guard guard(lock_);
    for (const auto& peer : peers_) all.push_back(peer.participant);
  }
  std::ranges::sort(all, {}, idOf);
  return all;
}

void ZarRoom::participantsChanged(const std::vector<ZarMembershipParticipant>& added,
                                  const std::vector<ZarMembershipParticipant>& updated,
                                  const std::vector<ZarMembershipParticipant>& removed) {
  inOrder([=, this] {
    for (const auto& identity : added) addParticipant(identity);
    for (const auto& identity : updated)
      if (const Peer* peer = findPeer(identity.id); peer && peer->added)
        ZarClientReport("ParticipantUpdated", callbacks_->participantUpdated, peer->participant);
    for (const auto& identity : removed) removeParticipant(identity.id);
    tryRefusedSources();
  });
}

/// Until now, somebody else's source may have had the id or the SSRCs of a new one, which was refused then.
void ZarRoom::tryRefusedSources() {
  if (!std::exchange(haveSourcesGone_, false)) return;
  for (Peer& peer : peers_)
    if (peer.added && peer.sources.size() < peer.offered.size()) updateSources(peer, peer.offered);
}

void ZarRoom::addParticipant(const ZarMembershipParticipant& identity) {
  auto participant = findPeer(identity.id) ? nullptr : constructParticipant(identity);
  if (!participant) return;
  {
    const std::lock_guard guard(lock_);
    peers_.push_back({std::move(participant)});
  }
  if (entered_) announceParticipant(peers_.back());
}

void ZarRoom::announceParticipant(Peer& peer) {
  announce(peer, entered_);
  if (const auto early = earlyEntries_.extract(idOfPeer(peer))) {
    ZAR_LOG(ZarClientLog, Info, "Found conference information for new room participant %s", early.key().c_str());
    applyRosterEntry(early.mapped(), true);
  }
}

void ZarRoom::removeParticipant(const std::string& id) {
  std::list<Peer> gone;
  {
    const std::lock_guard guard(lock_);
    const auto found = std::ranges::find(peers_, id, idOfPeer);
    if (found == peers_.end()) return;
    gone.splice(gone.end(), peers_, found);
  }
  if (std::erase(selection_, id)) publishSelection();
  clearSources(gone.front());
}

void ZarRoom::removeEverybody() {
  selection_.clear();
  publishSelection();
  earlyEntries_.clear();
  while (!peers_.empty()) removeParticipant(std::string(idOfPeer(peers_.back())));
}

void ZarRoom::rosterChanged(const std::vector<ZarRosterEntry>& added, const std::vector<ZarRosterEntry>& updated,
                            const std::vector<ZarRosterEntry>& removed) {
  inOrder([=, this] {
    for (const auto& entry : added) applyRosterEntry(entry, true);
    for (const auto& entry : updated) applyRosterEntry(entry, false);
    for (const auto& entry : removed) {
      if (Peer* peer = findPeer(entry.participantId)) clearSources(*peer);
      if (earlyEntries_.erase(entry.participantId))
        ZAR_LOG(ZarClientLog, Info, "Removing conference information for unknown room participant %s",
                entry.participantId.c_str());
    }
    tryRefusedSources();
  });
}

void ZarRoom::applyRosterEntry(const ZarRosterEntry& entry, bool full) {
  if (entry.participantId.empty()) return;
  Peer* peer = findPeer(entry.participantId);
  if (!peer || !peer->added) {
    ZAR_LOG(ZarClientLog, Info, "Received conference notification for unknown room participant %s",
            entry.participantId.c_str());
    earlyEntries_[entry.participantId] = entry;
    return;
  }

  const bool flagsChanged = ZarRemoteParticipantSetFlags(*peer->participant, entry.flags);
  if (full && mediaAnnounced_ && !peer->media) {
    peer->media =
        noticeOf({peer->added}, "ParticipantMediaDisabled", callbacks_->participantMediaDisabled, peer->participant);
    ZarClientReport("ParticipantMediaEnabled", callbacks_->participantMediaEnabled, peer->participant);
  } else if (flagsChanged) {
    ZarClientReport("ParticipantFlagsChanged", callbacks_->participantFlagsChanged, peer->participant);
  }
  updateSources(*peer, entry.sources);
}

void ZarRoom::selectedParticipantsChanged(const std::vector<std::string>& ids) {
  ZAR_LOG(ZarClientLog, Debug, "Selected participants changed. List size = %zu", ids.size());
  inOrder([=, this] {
    if (!entered_) return;
    selection_.clear();
    for (std::size_t i = 0; i < ids.size(); ++i) {
      const bool known = findPeer(ids[i]) != nullptr;
      ZAR_LOG(ZarClientLog, Debug, "Selected participant %zu: %s%s", i, ids[i].c_str(), known ? "" : " (Not found)");
      if (known && std::ranges::find(selection_, ids[i]) == selection_.end()) selection_.push_back(ids[i]);
    }
    publishSelection();
  });
}

void ZarRoom::setSelectionLimit(std::size_t count) {
  inOrder([this, count] {
    selectionLimit_ = count;
    publishSelection();
  });
}

void ZarRoom::publishSelection() {
  Participants selected;
  for (const auto& id : selection_) {
    if (selected.size() >= selectionLimit_) break;
    const auto& participant = findPeer(id)->participant;
    if (!ZarRemoteParticipantGetIdentity(*participant).local) selected.push_back(participant);
  }
  const Participants before = std::exchange(publishedSelection_, selected);

  std::vector<ZarSelectionChange> changes;
  for (const auto& [id, previous, position] : ZarSelectionCompare(idsOf(before), idsOf(selected))) {
    ZAR_LOG(ZarClientLog, Debug, "Diff: %s (%d -> %d)", id.c_str(), printed(previous), printed(position));
    changes.push_back({position ? selected[*position] : before[*previous], previous, position});
  }
  if (!changes.empty()) ZarClientReport("SelectionChanged", callbacks_->selectionChanged, changes, selected.size());
}

void ZarRoom::loudestSpeakerChanged(const std::shared_ptr<ZarRemoteSource>& source) {
  inOrder([this, participant = ZarRemoteSourceGetParticipant(*source)] {
    if (const Peer* peer = findPeer(idOf(participant)); peer && peer->participant == participant)
      ZarClientReport("SourceParticipantEvent", callbacks_->loudestParticipantChanged, participant);
  });
}

std::vector<std::shared_ptr<ZarRemoteParticipant>> ZarRoomGetParticipants(const ZarRoom& room) {
  return room.participants();
}

void ZarRoomSetSelectionLimit(ZarRoom& room, std::size_t count) { room.setSelectionLimit(count); }
