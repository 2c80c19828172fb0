#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "ktlite/signallingrecords.h"
#include "src/videosubscriber/watching/watchingcontext.h"

namespace ovra5::core::conference {

/// Who is called what, as far as the views need to know. Callable from any thread.
class ParticipantInfoManager : public boost::enable_shared_from_this<ParticipantInfoManager> {
 public:
  struct ParticipantInfo {
    std::string participantId;  ///< as the signalling names the participant; the key of the conferencing stack's record
    std::string displayName;
  };
  struct SelfIds {
    std::string participantId;
    std::string mediaParticipantId;  ///< the conferencing stack's full identifier
  };

  explicit ParticipantInfoManager(const WatchingContext& context) : m_context(context) {}

  bool start(const boost::shared_ptr<IRxDeridUzuviz>& adapter);
  void unsubscribe() { m_lifecycle.unsubscribe(); }
  void stop();

  void updateParticipantInfo(const KtParticipantInfo_tag& participant);
  void removeParticipantInfo(const KtParticipantInfo_tag& participant);
  /// The first one counts until the meeting is over.
  void changeSelfParticipantId(const std::string& participantId);
  void onConferenceOver();

  std::optional<SelfIds> getSelfIds() const;  ///< once both are known
  std::string getDisplayName(const std::string& participantId, const std::string& defaultName) const;
  rxcpp::observable<ParticipantInfo> rxParticipantInfoAdded() const {
    return m_rxParticipantInfoAdded.get_observable();
  }

 private:
  const WatchingContext m_context;
  const rxcpp::subjects::subject<ParticipantInfo> m_rxParticipantInfoAdded;
  ManagerLifecycle m_lifecycle{"ParticipantInfoManager"};

  mutable std::mutex m_mutex;  // guards the rest
  boost::shared_ptr<IRxDeridUzuviz> m_adapter;
  std::optional<std::string> m_selfParticipantId, m_selfMediaParticipantId;
  std::map<std::string, std::string> m_names;
};

}  // namespace ovra5::core::conference
