// Who is in the room. These callbacks of the media room come one after another, on its own threads: a participant must
// be there before the callback that brings its first source.
#include <locale>

#include "base/zartask/whilealive.h"
#include "zar/deriduzuviz/meeting/log.h"
#include "zar/deriduzuviz/meeting/room_impl.h"
#include "zar/deriduzuviz/meeting/worker.h"

namespace {

using Remote = const std::shared_ptr<ZarRemoteParticipant>&;
using Participant = DarodRoom::Participant;

bool isShownToApplication(const DarodRoom& room, const Participant& participant) {
  return (room.reportLocalParticipantOnJoined || !DarodParticipantIsLocal(*participant)) &&
         (room.people.contains(participant) || !DarodParticipantIsRecording(*participant)) &&
         !DarodParticipantIsHidden(*participant);
}

/// Reports what the participant's coming, going or new flags have changed. True when it is shown only now. Under the
/// lock.
bool reportPresence(DarodRoom& room, const Participant& participant, bool present) {
  const auto follow = [&](std::set<Participant>& known, bool belongs) {
    return belongs ? known.insert(participant).second : known.erase(participant) != 0;
  };
  const bool shown = present && isShownToApplication(room, participant), changed = follow(room.announced, shown);
  if (changed) {
    room.report(room.participantListener, shown ? &DarodParticipantEvents::onJoined : &DarodParticipantEvents::onLeft,
                participant);
  }
  const bool hadRecorder = !room.recorders.empty();
  follow(room.recorders, present && DarodParticipantIsRecording(*participant));
  if (hadRecorder == room.recorders.empty())
    room.report(room.listener, &DarodRoomEvents::onRecorderInCall, !hadRecorder);
  return shown && changed;
}

/// Under the lock.
bool reportIfHost(DarodRoom& room, const Participant& participant, bool joined) {
  if (!room.ownerIds.contains(DarodParticipantGetUserId(*participant)) &&
      !room.ownerIds.contains(DarodParticipantGetId(*participant)))
    return false;
  room.report(room.listener, &DarodRoomEvents::onConferenceHostStatusChanged, participant, joined);
  return true;
}

void onAdded(DarodRoom& room, Remote remote) {
  const ZarMembershipParticipant& identity = ZarRemoteParticipantGetIdentity(*remote);
  const std::string roomId = room.membership->roomKey();
  const auto participant =
      DarodParticipantConstruct(remote, room.weak_from_this(), room.clock, room.user.isTenantTokenLogin);
  bool added = false, isHost = false;
  {
    const std::lock_guard guard(room.lock);
    if (room.closed) return;
    added = room.participants.emplace(identity.id, participant).second;
    isHost = added && reportIfHost(room, participant, true);
    if (added) reportPresence(room, participant, true);
  }
  if (!added) {
    ZAR_LOG(DeridUzuvizLog, Warning, "DarodRoomAddParticipantCallback DUPLICATE %p %s > %s", static_cast<void*>(&room),
            roomId.c_str(), identity.displayName.c_str());
    return;
  }
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomAddParticipantCallback %p %s > %s", static_cast<void*>(&room), roomId.c_str(),
          identity.displayName.c_str());
  if (isHost) ZAR_LOG(DeridUzuvizLog, Info, "Host %s joined the conference.", identity.displayName.c_str());
  if (DarodRoomFindPresenter(room) != participant) return;
  room.lockAndReport(&DarodRoomEvents::onPresenterChanged, participant);
  DarodOnWorker(room.shared_from_this(), DarodRoomUpdateSharingAllowed)();
}

void onRemoved(DarodRoom& room, Remote remote) {
  const auto participant = DarodParticipantOf(*remote);
  if (!participant) return;
  const std::string name = DarodParticipantGetName(*participant), userId = DarodParticipantGetUserId(*participant);
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomRemoveParticipantCallback %p %s < %s(%s)", static_cast<void*>(&room),
          room.membership->roomKey().c_str(), name.c_str(), userId.c_str());
  std::unique_lock guard(room.lock);
  const bool isHost = reportIfHost(room, participant, false);
  reportPresence(room, participant, false);
  room.people.erase(participant);
  room.participants.erase(DarodParticipantGetId(*participant));
  room.slots.remove(participant);
  // The next user may get the same participant id, so it no longer stands for an owner. The user id still does.
  if (const auto& identity = ZarRemoteParticipantGetIdentity(*remote); identity.userId != identity.id)
    room.ownerIds.erase(identity.id);
  std::erase(room.shownParticipants, participant);
  guard.unlock();
  if (isHost) ZAR_LOG(DeridUzuvizLog, Info, "Host %s (%s) left the conference.", name.c_str(), userId.c_str());
}

void onFlagsChanged(DarodRoom& room, Remote remote) {
  const auto participant = DarodParticipantOf(*remote);
  std::unique_lock guard(room.lock);
  if (!participant || !room.participants.contains(DarodParticipantGetId(*participant))) return;
  if (!DarodParticipantIsRecording(*participant)) room.people.insert(participant);
  const bool isNew = reportPresence(room, participant, true);
  guard.unlock();
  if (isNew) DarodEndpointRepeatRemoteDevices(*room.endpoint, *participant);
}

void onUpdated(DarodRoom& room, Remote remote) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomUpdateParticipantCallback %p %s - %s", static_cast<void*>(&room),
          room.membership->roomKey().c_str(), ZarRemoteParticipantGetIdentity(*remote).displayName.c_str());
}

template <bool kEnabled>
void onMedia(DarodRoom& room, Remote remote) {
  const ZarMembershipParticipant& identity = ZarRemoteParticipantGetIdentity(*remote);
  ZAR_LOG(DeridUzuvizLog, Info,
          kEnabled ? "DarodRoomParticipantMediaEnabledCallback %s - %s"
                   : "DarodRoomParticipantMediaDisabledCallback %s > %s",
          identity.id.c_str(), identity.displayName.c_str());
  if (kEnabled) onFlagsChanged(room, remote);
  if (const auto participant = DarodParticipantOf(*remote))
    DarodAttachmentsSetParticipantPresent(*room.attachments, participant, kEnabled);
}

/// The name may lack the id's scheme and transport, but is whole: "member-1" isn't "scip:member-12;transport=TLS".
bool isNamed(const std::string& id, const std::string& name) {
  const auto isInWord = [&](std::size_t at) { return at < id.size() && std::isalnum(id[at], std::locale::classic()); };
  auto at = id.find(name);
  while (at != id.npos && (isInWord(at - 1) || isInWord(at + name.size()))) at = id.find(name, at + 1);
  return at != id.npos;
}

void onOwnerKnown(DarodRoom& room, const std::string& id) {
  ZAR_LOG(DeridUzuvizLog, Info, "Room owner id %s", id.c_str());
  const std::lock_guard guard(room.lock);
  if (!id.empty()) room.ownerIds.insert(id);
}

}  // namespace

void DarodRoom::remoteDeviceEvent(const DarodDevice& device, const Participant& participant, DarodDeviceState change) {
  DarodAttachmentsOnRemoteDeviceEvent(*attachments, device, change);
  if (DarodDeviceGetType(device) == DarodDeviceType::RemoteCamera &&
      (change == DarodDeviceState::Added || change == DarodDeviceState::Removed))
    updateDynamicSources();
  DarodEndpointOnRemoteDeviceEvent_(*endpoint, device, this, participant, change);
}

void DarodRoom::remoteAudioLevel(const Participant& participant,
                                 const std::shared_ptr<DarodRemoteMicrophone>& microphone, std::int32_t energy) {
  DarodEndpointPostRemoteAudioLevel_(*endpoint, participant, microphone, energy);
}

void DarodRoomWireParticipants(const std::shared_ptr<DarodRoom>& room, ZarRoomCallbacks& callbacks) {
  callbacks.participantAdded = ZarWhileAlive(room, onAdded);
  callbacks.participantRemoved = ZarWhileAlive(room, onRemoved);
  callbacks.participantUpdated = ZarWhileAlive(room, onUpdated);
  callbacks.participantFlagsChanged = ZarWhileAlive(room, onFlagsChanged);
  callbacks.participantMediaEnabled = ZarWhileAlive(room, onMedia<true>);
  callbacks.participantMediaDisabled = ZarWhileAlive(room, onMedia<false>);
  callbacks.ownerKnown = ZarWhileAlive(room, onOwnerKnown);
}

DarodParticipants DarodRoomGetParticipants_(DarodRoom& room) {
  DarodParticipants all;
  const std::lock_guard guard(room.lock);
  for (const auto& [id, participant] : room.participants) all.push_back(participant);
  return all;
}

Participant DarodRoomFindPresenter(DarodRoom& room) {
  const std::string presenter = room.membership->presenter();
  if (presenter.empty()) return nullptr;
  const std::lock_guard guard(room.lock);
  for (const auto& [id, participant] : room.participants) {
    if (isNamed(id, presenter)) return participant;
  }
  return nullptr;
}

std::shared_ptr<const void> DarodRoomRegisterParticipantEventListener(DarodRoom& room, DarodParticipantEvents events) {
  const std::lock_guard guard(room.lock);
  auto before = room.participantListener.replace(std::move(events));
  for (const auto& [id, participant] : room.participants) {
    if (room.announced.contains(participant) && !DarodParticipantIsLocal(*participant))
      room.report(room.participantListener, &DarodParticipantEvents::onJoined, participant);
  }
  return before;
}
