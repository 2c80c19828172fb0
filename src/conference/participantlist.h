#pragma once

#include <array>
#include <string>
#include <unordered_map>
#include <vector>

#include <boost/shared_ptr.hpp>

#include "ktlite/signallingrecords.h"

namespace picojson {
class value;
}

namespace ovra5 {

/// One participant as the service described it; never changed. A new status makes a new record.
struct ParticipantInfoCluster : KtParticipantInfo_tag {
  /// `participant` is an element of the participant list or the data of an event. Throws where it is malformed, except
  /// for what the participant tells of itself: a malformed name is empty, a malformed status unknown.
  explicit ParticipantInfoCluster(const picojson::value& participant, const picojson::value* status = nullptr);
  ParticipantInfoCluster(std::string participantId, std::string displayName);
  /// The same participant with the members of `update` that are mute states.
  ParticipantInfoCluster(const ParticipantInfoCluster& before, const picojson::value& update);
  ParticipantInfoCluster(const ParticipantInfoCluster&) = delete;
  ParticipantInfoCluster& operator=(const ParticipantInfoCluster&) = delete;

  // What the text members of the record point to.
  std::string ownParticipantId, ownDisplayName, ownPhoneNumber;
  KtParticipantStatus_tag ownStatus;
  KtPermissions_tag ownPermissions;

 private:
  void refreshPointers();
};

/// The meeting's participants. Guarded by its owner.
class ParticipantListStorage {
 public:
  using Participant = boost::shared_ptr<const ParticipantInfoCluster>;

  /// `list` and `statuses` (may be null) are those of the message that establishes the session. Throws where they are
  /// malformed.
  ParticipantListStorage(const picojson::value& list, const picojson::value* statuses, const std::string& ownId);

  const Participant& self() const { return self_; }                   ///< may be empty
  const std::vector<Participant>& others() const { return others_; }  ///< those that this client may see, in order
  const std::vector<Participant>& hidden() const { return hidden_; }  ///< whom the service's list had beyond these
  Participant find(const std::string& participantId) const;           ///< also the own one
  int countRole(int role) const { return roles_[static_cast<unsigned>(role)]; }  ///< the own participant counts too
  /// Customers don't see supervisors.
  bool hides(int role) const { return self_ && self_->userRole == KT_ROLE_CUSTOMER && role == KT_ROLE_SUPERVISOR; }

  bool add(const Participant& participant);       ///< false when the list has it
  bool remove(const std::string& participantId);  ///< false when the list lacks it; the own one always stays
  bool replace(const Participant& participant);   ///< the one with the same id

 private:
  Participant self_;
  std::vector<Participant> others_, hidden_;
  std::unordered_map<std::string, Participant> byId_;
  std::array<int, KT_ROLE_CUSTOMER + 1> roles_{};  // how many have each role
};

/// A copy of the list in the form that the sinks receive, so that they can be called without a lock.
class ParticipantArray {
 public:
  explicit ParticipantArray(const std::vector<ParticipantListStorage::Participant>& participants);
  const KtParticipantInfo_tag* const* data() const { return pointers_.data(); }
  int size() const { return static_cast<int>(pointers_.size()); }

 private:
  std::vector<ParticipantListStorage::Participant> owners_;
  std::vector<const KtParticipantInfo_tag*> pointers_;
};

}  // namespace ovra5
