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

  explicit ParticipantInfoManager(const WatchingContext& context) : context_(context) {}

  bool start(const boost::shared_ptr<IRxDeridUzuviz>& adapter);
  void unsubscribe() { lifecycle_.unsubscribe(); }
  void stop();

  void updateParticipantInfo(const KtParticipantInfo_tag& participant);
  void removeParticipantInfo(const KtParticipantInfo_tag& participant);
  /// The first one counts until the meeting is over.
  void changeSelfParticipantId(const std::string& participantId);
  void onConferenceOver();

  std::optional<SelfIds> getSelfIds() const;  ///< once both are known
  std::string getDisplayName(const std::string& participantId, const std::string& defaultName) const;
  rxcpp::observable<ParticipantInfo> rxParticipantInfoAdded() const { return rxParticipantInfoAdded_.get_observable(); }

 private:
  const WatchingContext context_;
  const rxcpp::subjects::subject<ParticipantInfo> rxParticipantInfoAdded_;
  ManagerLifecycle lifecycle_{"ParticipantInfoManager"};

  mutable std::mutex mutex_;  // guards the rest
  boost::shared_ptr<IRxDeridUzuviz> adapter_;
  std::optional<std::string> selfParticipantId_, selfMediaParticipantId_;
  std::map<std::string, std::string> names_;
};

}  // namespace ovra5::core::conference
