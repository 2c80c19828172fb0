#pragma once

#include <map>
#include <mutex>
#include <string>

#include <boost/shared_ptr.hpp>

#include "ktlite/devices.h"
#include "ktlite/remotepointer.h"
#include "ktlite/types.h"

namespace ovra5 {

class ConferenceClient;
class RemotePointer;

/// The local desktop being shared.
struct LocalDesktopInfo : KtDesktopInfo {
  bool pointable = false;
};

/// Announces a share of the local desktop to the meeting and keeps the pointers of the participants who point at it.
/// Callable from any thread.
class DesktopSharer {
 public:
  DesktopSharer(std::string sharingURI, boost::shared_ptr<const LocalDesktopInfo> desktop);
  virtual ~DesktopSharer();

  void startDesktopShare(ConferenceClient& client);
  void stopDesktopShare(ConferenceClient& client);  ///< also releases all pointers

  /// The new pointer; empty when the participant has one already, or the desktop is shared with pointing off.
  boost::shared_ptr<IRemotePointer> addRemotePointer(const std::string& participantId);
  void removeRemotePointer(const std::string& participantId);
  /// `position` is on a desktop of `size`, as the pointing participant sees it.
  void moveRemotePointer(const std::string& participantId, const KtSize_tag& size, const KtPoint_tag& position);

 private:
  const std::string sharingURI_;
  const boost::shared_ptr<const LocalDesktopInfo> desktop_;
  std::mutex mutex_;
  std::map<std::string, boost::shared_ptr<RemotePointer>> pointers_;  // by participant
};

}  // namespace ovra5
