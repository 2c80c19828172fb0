// What the meeting service has told about the present session and meeting, as the application may ask for it.
#pragma once

#include <atomic>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include <boost/make_shared.hpp>
#include <boost/shared_ptr.hpp>

#include "ktlite/permissions.h"
#include "ktlite/signallingrecords.h"
#include "ktlite/types.h"

namespace ovra5 {

/// A text that the application holds by reference while other threads replace it. What was replaced is kept.
class KeptText {
 public:
  const std::string& get() const {
    const std::lock_guard lock(mutex_);
    return *current_;
  }
  void set(const std::string& text) {
    const std::lock_guard lock(mutex_);
    current_ = &*all_.insert(text).first;
  }

 private:
  mutable std::mutex mutex_;
  std::set<std::string> all_{""};
  const std::string* current_ = &*all_.begin();
};

template <class T>
class Guarded {
 public:
  explicit Guarded(T value = {}) : value_(std::move(value)) {}
  T get() const {
    const std::lock_guard lock(mutex_);
    return value_;
  }
  void set(T value) {
    const std::lock_guard lock(mutex_);
    std::swap(value_, value);
  }

 private:
  mutable std::mutex mutex_;
  T value_;
};

/// The survey that was started last; answers go to its starter.
struct RunningSurvey {
  std::string starterId;
  KtEnqueteInfo_tag info;
  int choiceCount = 0;
  std::vector<KtEnqueteAttributeLabel_tag> choices;
};

struct SessionValues {
  KeptText serviceUrl, sessionToken, conferenceId, selfParticipantId;
  KeptText liveServerAddress, contentAddress, massimageServerAddress;
  Guarded<std::string> selfFullId;  ///< the conferencing stack's own name for this participant
  Guarded<boost::shared_ptr<KtPassword_tag>> password;
  Guarded<std::string> displayName;  ///< as the application gave it to the join, or else as the service did
  Guarded<boost::shared_ptr<const RunningSurvey>> survey;
  const boost::shared_ptr<PermissionProperties> permissions = boost::make_shared<PermissionProperties>();
  std::atomic<int> userRole = KT_ROLE_USER;
  std::atomic<bool> hasLobby = false;
  std::atomic<bool> isAnonymous = false;  ///< joins under the service's own label
  std::atomic<bool> isGuest = false;
  std::atomic<bool> updatesClientData = false;
  /// A supervisor sends nothing until the meeting is over: neither picture nor sound.
  std::atomic<bool> isSourceControlled = false;
};

}  // namespace ovra5
