#include "src/darod/participantmanager.h"

#include <algorithm>

namespace ovra5::core::conference {

void DarodParticipantManager::onParticipantJoined(DarodRun& run, const std::shared_ptr<DarodParticipant>& participant) {
  const bool isLocal = DarodParticipantIsLocal(*participant);
  const auto person =
      boost::make_shared<Participant>(DarodParticipantGetId(*participant), DarodParticipantGetUserId(*participant),
                                      DarodParticipantGetName(*participant));
  {
    const std::lock_guard lock(mutex_);
    if (!(isLocal ? local_ : remote_).emplace(person->id, person).second) return;
  }
  if (!isLocal) {
    cameras.onParticipantJoined(run, person);
    windowShares.onParticipantJoined(run, person);
  }
  run.publish([joined = isLocal ? localJoined : remoteJoined, person] { joined.on_next(person); });
}

void DarodParticipantManager::onParticipantLeft(DarodRun& run, const std::shared_ptr<DarodParticipant>& participant) {
  Table::node_type gone;
  const bool isLocal = DarodParticipantIsLocal(*participant);
  {
    const std::lock_guard lock(mutex_);
    gone = (isLocal ? local_ : remote_).extract(DarodParticipantGetId(*participant));
  }
  if (gone && !isLocal) leave(run, gone.mapped());
}

void DarodParticipantManager::leave(DarodRun& run, const Person& person) {
  cameras.onParticipantLeft(run, person);
  windowShares.onParticipantLeft(run, person);
  run.publish([left = remoteLeft, person] { left.on_next(person); });
}

void DarodParticipantManager::onDynamicParticipantChanged(
    DarodRun& run, const std::vector<std::shared_ptr<DarodParticipant>>& participants) {
  std::list<Person> known;
  for (const auto& participant : participants) {
    if (auto person = findRemoteParticipant(participant)) known.push_back(std::move(person));
  }
  run.publish([changed = dynamicParticipants, known] { changed.on_next(known); });
}

void DarodParticipantManager::onMeetingOver(DarodRun& run) {
  Table left;
  {
    const std::lock_guard lock(mutex_);
    local_.clear();
    left.swap(remote_);
  }
  for (const auto& [id, person] : left) leave(run, person);
  run.publish([changed = dynamicParticipants] {
    if (!changed.get_value().empty()) changed.on_next({});
  });
}

DarodParticipantManager::Person DarodParticipantManager::findRemoteParticipant(
    const std::shared_ptr<DarodParticipant>& participant) const {
  const std::lock_guard lock(mutex_);
  const auto found = remote_.find(DarodParticipantGetId(*participant));
  return found == remote_.end() ? Person() : found->second;
}

DarodParticipantManager::Person DarodParticipantManager::findRemoteParticipantWithKey(const std::string& key) const {
  const std::lock_guard lock(mutex_);
  const auto found =
      std::find_if(remote_.begin(), remote_.end(), [&](const auto& entry) { return entry.second->key == key; });
  return found == remote_.end() ? Person() : found->second;
}

void DarodParticipantManager::stop(VirezIzidizira& connector) {
  {
    const std::lock_guard lock(mutex_);
    local_.clear();
    remote_.clear();
  }
  cameras.stop(connector);
  windowShares.stop(connector);
}

}  // namespace ovra5::core::conference
