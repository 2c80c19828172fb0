#include "zar/scip/scipdialog.h"

#include <utility>

const char* ZarScipResultGetName(std::uint32_t result) {
  using enum ZarScipResultCode;
  static constexpr std::pair<ZarScipResultCode, const char*> kNames[] = {
      {Ok, "OK"},
      {MiscClientError, "Misc. Client Error"},
      {VersionNotSupported, "Version not supported"},
      {ProtocolViolation, "Protocol violation"},
      {PermissionDenied, "Permission denied"},
      {UnknownDialog, "Unknown dialog"},
      {DialogTerminating, "Dialog terminating"},
      {InvalidState, "Invalid state"},
      {IntervalTooBrief, "Interval too brief"},
      {CapabilitiesNotSupported, "Capabilities not supported"},
      {UpdateInProgress, "Update already in progress"},
      {UnknownPackage, "Unknown package"},
      {PackageSyntaxError, "Package syntax error"},
      {UnknownResource, "Unknown resource"},
      {MiscServerError, "Misc. server error"},
      {NotImplemented, "Not implemented"},
      {ShuttingDown, "Shutting down"},
      {OutOfResources, "Out of resources"},
      {NoCryptographicSupport, "No cryptographic support"},
      {Busy, "Busy"},
      {Glare, "Glare"},
  };
  for (const auto& [code, name] : kNames)
    if (code == static_cast<ZarScipResultCode>(result)) return name;
  return "Unknown error";
}

ZarScipDialog::ZarScipDialog(Origin origin, std::shared_ptr<ovra5::Clock> clock)
    : ZarCommandDialog(std::move(origin)), clock_(std::move(clock)) {}

void ZarScipDialogStartRefresher(ZarScipDialog& dialog, ZarScipCommand::Payload refresh,
                                 std::chrono::nanoseconds interval) {
  const std::lock_guard guard(dialog.lock_);
  if (dialog.refresher_ != ZarScipDialog::Refresher::Off) return;
  dialog.refresher_ = ZarScipDialog::Refresher::Armed;
  dialog.refresh_ = std::move(refresh);
  dialog.interval_ = interval;
  dialog.timer_ = ZarTimerConstruct(dialog.clock_, [weak = dialog.weak_from_this()] {
    if (const auto alive = weak.lock()) static_cast<ZarScipDialog&>(*alive).refresh();
  });
  ZarTimerStart(*dialog.timer_, interval);
}

bool ZarScipDialogStopRefresher(ZarScipDialog& dialog) {
  std::shared_ptr<ZarTimer> timer;  // dropped without the lock, since that waits for a refresh that is being sent
  const std::lock_guard guard(dialog.lock_);
  dialog.refresher_ = ZarScipDialog::Refresher::Off;
  timer.swap(dialog.timer_);
  return timer != nullptr;
}

void ZarScipDialog::onPeerAlive() {
  const std::lock_guard guard(lock_);
  if (refresher_ == Refresher::Armed) refresher_ = Refresher::Heard;
}

void ZarScipDialog::refresh() {
  ZarScipCommand::Payload payload;
  {
    const std::lock_guard guard(lock_);
    if (refresher_ == Refresher::Off) return;
    ZarTimerStart(*timer_, interval_);
    if (std::exchange(refresher_, Refresher::Armed) == Refresher::Heard) return;
    payload = refresh_;
  }
  const auto onReply = [this](const ZarScipReply* reply, const std::string&, bool) { onRefreshReply(reply); };
  if (!sendCommand(std::move(payload), onReply))
    ZAR_LOG(ZarSignalingLog, Error, "%s: Send of refresh request failed.", ZarRemoteEntityGetAddress(*remote).c_str());
}

void ZarScipDialog::onRefreshReply(const ZarScipReply* reply) {
  if (!reply || reply->result == zarResult::Ok) return;  // without an answer the next interval tries again
  if (!ZarScipDialogStopRefresher(*this)) return;        // several refreshes may be refused, but a dialog ends once
  ZAR_LOG(ZarSignalingLog, Error, "%s: Terminating session. Refresh request failed. (%s)",
          ZarRemoteEntityGetAddress(*remote).c_str(), ZarScipResultGetName(reply->result));
  onRefreshRefused(reply->result);
}
