// What this computer shows to the meeting: a desktop, a window, or pictures of the application's own.
#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <set>
#include <string>

#include <boost/shared_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "base/rxcpp/rx.hpp"
#include "ktlite/types.h"
#include "src/darod/awaited.h"
#include "src/ktclientimpl/update.h"

namespace ovra5 {

struct ClientCore;
struct LocalDesktopInfo;
class DesktopSharer;
namespace core::conference {
class IRxDeridUzuviz;
class LocalMonitor;
}  // namespace core::conference

/// The window share that pictures of the application go into.
inline constexpr char kLegacyWhiteboard[] = "virtual_window_share::tavix::wb_for_legacy_devide";

/// The application is told of a share when it chooses it, and of its end when the conferencing stack reports that, or
/// at once if the stack hasn't taken it yet. Each choice replaces the one before.
class SharingControls {
 public:
  explicit SharingControls(ClientCore& core) : core_(core) {}

  // A desktop or window that is refused changes nothing; an earlier share then goes on.
  void shareDesktop(const std::string& id, bool isPointable);
  void shareWindow(const std::string& id);
  void shareImages(int width, int height);
  void stop();
  /// Announces a desktop that was shared before the meeting.
  void onJoined() { steps_.on_next(&SharingControls::announceEarlyDesktop); }
  /// Announces once more whether a desktop is shared, since the latest news of it may be lost.
  void onReconnected() { steps_.on_next(&SharingControls::announceDesktopAgain); }
  void onMeetingOver();
  /// The stack reports no end any more.
  void onLogicStopped();

  /// Keeps up with what the stack really shares, for one run of the logic.
  void follow(const ManagerLifecycle::Run& run, core::conference::IRxDeridUzuviz& adapter);

  // ---- other participants who point at the shared desktop
  void onRequestRemotePointing(const std::string& participantId, const std::string& displayName);
  void onReleaseRemotePointing(const std::string& participantId);
  void onRemotePointing(const std::string& participantId, const KtSize_tag& size, const KtPoint_tag& position);

 private:
  enum class Kind { Nothing, Desktop, Window, Images };

  /// Asks the conferencing stack for a share. True when that was accepted; may be called again.
  using Select = std::function<bool()>;

  /// Selects it and tells the application what came of it. `isKnown` is false for a share that is sure to be refused.
  void choose(Kind kind, const Select& select, bool isKnown = true);
  bool replace(Kind kind, const Select& select);
  bool selectAwaited(Kind kind, const Select& select);
  void unselectAll();
  void endUnsentPictures();
  boost::shared_ptr<const LocalDesktopInfo> exchangeDesktop(boost::shared_ptr<const LocalDesktopInfo> next);
  void onShared(Kind changed, bool isShared);
  void report();
  void onDesktopShared(bool isShared);
  void onPointingChanged();
  void announceEarlyDesktop();
  void onDesktopStarted(const core::conference::LocalMonitor& monitor);
  void announceDesktopAgain();
  /// Calls `use`, which is tracked, with the object that announces the shared desktop, if there is one.
  template <class Use>
  void withSharer(Use use) const;

  ClientCore& core_;
  Update report_{[this] { report(); }};  // one event at a time, so that the last one is true
  const rxcpp::subjects::subject<void (SharingControls::*)()> steps_;  // handled in order with the adapter's events
  std::atomic<bool> hasAnnounced_ = false;                             // a desktop's start or its end, in this meeting
  mutable std::mutex mutex_;
  Kind toldApplication_ = Kind::Nothing;               // the share that the application knows of
  unsigned news_ = 0, toldNews_ = 0;                   // of that share
  std::set<Kind> selected_;                            // what the stack has reported as shared
  Kind reportedByStack_ = Kind::Nothing;               // the first of them
  bool isStopped_ = false;                             // since the last choice
  core::conference::Awaited<Kind> awaited_;            // beginnings of shares
  int choosing_ = 0;                                   // calls under way
  unsigned endedRuns_ = 0;                             // of the logic
  Select chosen_;                                      // the last choice that was accepted
  boost::shared_ptr<const LocalDesktopInfo> desktop_;  // the one that was chosen
  boost::shared_ptr<DesktopSharer> sharer_;            // announces it while it is shared
};

}  // namespace ovra5
