#include "zar/scip/scipdialog.h"

#include <utility>

const char* ZarScipResultGetName(std::uint32_t result) {
  using Code = ZarScipResultCode;
  switch (static_cast<Code>(result)) {
    case Code::Ok:
      return "OK";
    case Code::MiscClientError:
      return "Misc. Client Error";
    case Code::VersionNotSupported:
      return "Version not supported";
    case Code::ProtocolViolation:
      return "Protocol violation";
    case Code::PermissionDenied:
      return "Permission denied";
    case Code::UnknownDialog:
      return "Unknown dialog";
    case Code::DialogTerminating:
      return "Dialog terminating";
    case Code::InvalidState:
      return "Invalid state";
    case Code::IntervalTooBrief:
      return "Interval too brief";
    case Code::CapabilitiesNotSupported:
      return "Capabilities not supported";
    case Code::UpdateInProgress:
      return "Update already in progress";
    case Code::UnknownPackage:
      return "Unknown package";
    case Code::PackageSyntaxError:
      return "Package syntax error";
    case Code::UnknownResource:
      return "Unknown resource";
    case Code::MiscServerError:
      return "Misc. server error";
    case Code::NotImplemented:
      return "Not implemented";
    case Code::ShuttingDown:
      return "Shutting down";
    case Code::OutOfResources:
      return "Out of resources";
    case Code::NoCryptographicSupport:
      return "No cryptographic support";
    case Code::Busy:
      return "Busy";
    case Code::Glare:
      return "Glare";
  }
  return "Unknown error";
}

ZarScipDialog::ZarScipDialog(Origin origin, std::shared_ptr<ovra5::Clock> clock)
    : ZarCommandDialog(std::move(origin)), clock_(std::move(clock)) {}

void ZarScipDialog::startRefresher(ZarScipCommand::Payload refresh, std::chrono::nanoseconds interval) {
  const std::lock_guard guard(lock_);
  if (refresher_ != Refresher::Off) return;
  refresher_ = Refresher::Armed;
  refresh_ = std::move(refresh);
  interval_ = interval;
  if (!timer_)
    timer_ = ZarTimerConstruct(clock_, [weak = weak_from_this()] {
      if (const auto dialog = weak.lock()) static_cast<ZarScipDialog&>(*dialog).refresh();
    });
  ZarTimerStart(*timer_, interval_);
}

void ZarScipDialog::stopRefresher() {
  std::shared_ptr<ZarTimer> timer;
  {
    const std::lock_guard guard(lock_);
    refresher_ = Refresher::Off;
    timer = timer_;
  }
  if (timer) ZarTimerStop(*timer);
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
  const char* const peer = ZarRemoteEntityGetAddress(*remote).c_str();
  const auto sent = sendCommand(std::move(payload), [this, peer](const ZarScipReply* reply, const std::string&, bool) {
    // Without an answer the next interval tries again.
    if (!reply || reply->result == zarResult::Ok) return;
    ZAR_LOG(ZarSignalingLog, Error, "%s: Terminating session. Refresh request failed. (%s)", peer,
            ZarScipResultGetName(reply->result));
    stopRefresher();
    onRefreshRefused(reply->result);
  });
  if (!sent) ZAR_LOG(ZarSignalingLog, Error, "%s: Send of refresh request failed.", peer);
}
