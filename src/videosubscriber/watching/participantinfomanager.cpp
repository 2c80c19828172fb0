#include "src/videosubscriber/watching/participantinfomanager.h"

namespace ovra5::core::conference {

bool ParticipantInfoManager::start(const boost::shared_ptr<IRxDeridUzuviz>& adapter) {
  return m_lifecycle.start(adapter != nullptr, "rxDeridUzuviz is nullptr", [&](const ManagerLifecycle::Run& run) {
    {
      const std::lock_guard lock(m_mutex);
      m_adapter = adapter;
    }
    pipeline({nullptr, run}, adapter->rxLocalParticipantJoined().observe_on(m_context.coordination), weak_from_this(),
             [](ParticipantInfoManager& self, const boost::shared_ptr<Participant>& participant) {
               if (!participant) return;
               const std::lock_guard lock(self.m_mutex);
               self.m_selfMediaParticipantId = participant->id;
             });
    return true;
  });
}

void ParticipantInfoManager::stop() {
  m_lifecycle.stop([this] {
    onConferenceOver();
    const std::lock_guard lock(m_mutex);
    m_adapter.reset();
  });
}

void ParticipantInfoManager::updateParticipantInfo(const KtParticipantInfo_tag& participant) {
  {
    const std::lock_guard lock(m_mutex);
    m_names[participant.participantId] = participant.displayName;
  }
  m_rxParticipantInfoAdded.on_next({participant.participantId, participant.displayName});
}

void ParticipantInfoManager::removeParticipantInfo(const KtParticipantInfo_tag& participant) {
  const std::lock_guard lock(m_mutex);
  m_names.erase(participant.participantId);
}

void ParticipantInfoManager::changeSelfParticipantId(const std::string& participantId) {
  const std::lock_guard lock(m_mutex);
  if (!m_selfParticipantId) m_selfParticipantId = participantId;
}

void ParticipantInfoManager::onConferenceOver() {
  const std::lock_guard lock(m_mutex);
  m_selfParticipantId.reset();
  m_names.clear();
}

std::optional<ParticipantInfoManager::SelfIds> ParticipantInfoManager::getSelfIds() const {
  const std::lock_guard lock(m_mutex);
  if (!m_selfParticipantId || !m_selfMediaParticipantId) return std::nullopt;
  return SelfIds{*m_selfParticipantId, *m_selfMediaParticipantId};
}

std::string ParticipantInfoManager::getDisplayName(const std::string& participantId,
                                                   const std::string& defaultName) const {
  boost::shared_ptr<IRxDeridUzuviz> adapter;
  {
    const std::lock_guard lock(m_mutex);
    if (const auto found = m_names.find(participantId); found != m_names.end()) return found->second;
    adapter = m_adapter;
  }
  const auto participant = adapter ? adapter->getRemoteParticipant(participantId) : nullptr;
  return participant ? participant->name : defaultName;
}

}  // namespace ovra5::core::conference
