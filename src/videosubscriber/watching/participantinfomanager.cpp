#include "src/videosubscriber/watching/participantinfomanager.h"

namespace ovra5::core::conference {

bool ParticipantInfoManager::start(const boost::shared_ptr<IRxDeridUzuviz>& adapter) {
  return lifecycle_.start(adapter != nullptr, "rxDeridUzuviz is nullptr", [&](const ManagerLifecycle::Run& run) {
    {
      const std::lock_guard lock(mutex_);
      adapter_ = adapter;
    }
    pipeline({nullptr, run}, adapter->rxLocalParticipantJoined().observe_on(context_.coordination), weak_from_this(),
             [](ParticipantInfoManager& self, const boost::shared_ptr<Participant>& participant) {
               if (!participant) return;
               const std::lock_guard lock(self.mutex_);
               self.selfMediaParticipantId_ = participant->id;
             });
    return true;
  });
}

void ParticipantInfoManager::stop() {
  lifecycle_.stop([this] {
    onConferenceOver();
    const std::lock_guard lock(mutex_);
    adapter_.reset();
  });
}

void ParticipantInfoManager::updateParticipantInfo(const KtParticipantInfo_tag& participant) {
  {
    const std::lock_guard lock(mutex_);
    names_[participant.participantId] = participant.displayName;
  }
  rxParticipantInfoAdded_.on_next({participant.participantId, participant.displayName});
}

void ParticipantInfoManager::removeParticipantInfo(const KtParticipantInfo_tag& participant) {
  const std::lock_guard lock(mutex_);
  names_.erase(participant.participantId);
}

void ParticipantInfoManager::changeSelfParticipantId(const std::string& participantId) {
  const std::lock_guard lock(mutex_);
  if (!selfParticipantId_) selfParticipantId_ = participantId;
}

void ParticipantInfoManager::onConferenceOver() {
  const std::lock_guard lock(mutex_);
  selfParticipantId_.reset();
  names_.clear();
}

std::optional<ParticipantInfoManager::SelfIds> ParticipantInfoManager::getSelfIds() const {
  const std::lock_guard lock(mutex_);
  if (!selfParticipantId_ || !selfMediaParticipantId_) return std::nullopt;
  return SelfIds{*selfParticipantId_, *selfMediaParticipantId_};
}

std::string ParticipantInfoManager::getDisplayName(const std::string& participantId,
                                                   const std::string& defaultName) const {
  boost::shared_ptr<IRxDeridUzuviz> adapter;
  {
    const std::lock_guard lock(mutex_);
    if (const auto found = names_.find(participantId); found != names_.end()) return found->second;
    adapter = adapter_;
  }
  const auto participant = adapter ? adapter->getRemoteParticipant(participantId) : nullptr;
  return participant ? participant->name : defaultName;
}

}  // namespace ovra5::core::conference
