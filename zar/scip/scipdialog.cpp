#include "zar/scip/scipdialog.h"

#include <algorithm>
#include <utility>

/// After these it is probably the peer that is down, and with it the connections of everybody.
constexpr unsigned kQuickTries = 10;

ZarScipDialog::ZarScipDialog(Origin origin, std::shared_ptr<ovra5::Clock> clock)
    : ZarCommandDialog(std::move(origin)), clock_(std::move(clock)) {}

void ZarScipDialogStartRefresher(ZarScipDialog& dialog, ZarScipCommand::Payload refresh,
                                 std::chrono::nanoseconds interval) {
  const std::lock_guard guard(dialog.lock_);
  if (dialog.timer_) return;
  dialog.silence_ = 1;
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
  timer.swap(dialog.timer_);
  return timer != nullptr;
}

void ZarScipDialog::onPeerAlive() {
  const std::lock_guard guard(lock_);
  silence_ = 0;
}

void ZarScipDialog::refreshSoonIfCutOff(bool isFirst) {
  if (ZarRemoteEntityCountConnections(*remote) != ZarRemoteEntityCountClosed(*remote)) return;
  const std::lock_guard guard(lock_);
  silence_ = isFirst ? 1 : std::max(silence_, 1u);
  if (timer_ && silence_ <= kQuickTries) ZarTimerStart(*timer_, std::chrono::seconds(1));
}

void ZarScipDialog::refresh() {
  ZarScipCommand::Payload payload;
  unsigned silence;
  {
    const std::lock_guard guard(lock_);
    if (!timer_) return;
    ZarTimerStart(*timer_, interval_);
    silence = silence_++;
    if (silence == 0) return;
    payload = refresh_;
  }
  // Only once in a silence: it may also be the peer that is slow, and its answer would be lost with the connection.
  if (silence == 2) ZarRemoteEntityDropOutboundConnection(*remote);
  const auto onReply = [this](const ZarScipReply* reply, const std::string&, bool) { onRefreshReply(reply); };
  if (!sendCommand(std::move(payload), onReply))
    ZAR_LOG(ZarSignalingLog, Error, "%s: Send of refresh request failed.", ZarRemoteEntityGetAddress(*remote).c_str());
}

void ZarScipDialog::onRefreshReply(const ZarScipReply* reply) {
  if (!reply) return refreshSoonIfCutOff(false);  // or else the next interval tries again
  if (reply->result == zarResult::Ok) return;
  if (!ZarScipDialogStopRefresher(*this)) return;  // several refreshes may be refused, but a dialog ends once
  ZAR_LOG(ZarSignalingLog, Error, "%s: Terminating session. Refresh request failed. (%s)",
          ZarRemoteEntityGetAddress(*remote).c_str(), ZarScipResultGetName(reply->result));
  onRefreshRefused(reply->result);
}
