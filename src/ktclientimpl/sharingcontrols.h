// What this computer shows to the meeting: a desktop, a window, or pictures of the application's own.
#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include <boost/shared_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "ktlite/types.h"

namespace ovra5 {

struct ClientCore;
struct LocalDesktopInfo;
class DesktopSharer;
namespace core::conference {
class IRxDeridUzuviz;
}

/// The window share that pictures of the application go into.
inline constexpr char kLegacyWhiteboard[] = "virtual_window_share::tavix::wb_for_legacy_devide";

class SharingControls {
 public:
  explicit SharingControls(ClientCore& core) : core_(core) {}

  void shareDesktop(const std::string& id, bool isPointable);
  void shareWindow(const std::string& id);
  void shareImages();
  void stop();
  void onMeetingOver();

  /// Keeps up with what the stack really shares, for one run of the logic.
  void follow(const ManagerLifecycle::Run& run, core::conference::IRxDeridUzuviz& adapter);

  // ---- other participants who point at the shared desktop
  void onRequestRemotePointing(const std::string& participantId, const std::string& displayName);
  void onReleaseRemotePointing(const std::string& participantId);
  void onRemotePointing(const std::string& participantId, const KtSize_tag& size, const KtPoint_tag& position);

 private:
  void chosen(bool isSelected, const char* what, const KtSharingState_tag& state);
  void onDesktopShared(bool isShared);
  /// Calls `use` with what announces the shared desktop, if there is one. The pointers' handlers are the application's.
  template <class Use>
  void withSharer(Use use) const;

  ClientCore& core_;
  std::atomic<bool> isSharing_ = false;
  mutable std::mutex mutex_;
  boost::shared_ptr<const LocalDesktopInfo> desktop_;  // the one that was chosen
  boost::shared_ptr<DesktopSharer> sharer_;            // announces it while it is shared
};

}  // namespace ovra5
