/*
 * Keeps the pause state of a far end and offers local sources to it. Pauses and resumes go through
 * setPause, which judges and changes the state under the far end's lock, then logs and calls the
 * listener without it. Shares, withdrawals and frames first enter the far end's gate, and do
 * nothing once DarodFarEndDisable has closed it. An offer is made under no lock, so wanted_ and
 * shared_ settle what happens when share() and unshare() overlap.
 */
#include <utility>

#include "zar/codecs/encoder.h"
#include "zar/deriduzuviz/log.h"
#include "zar/deriduzuviz/participants/farend_impl.h"

namespace {

/// Changes the pause, unless `refusal` names a reason against it. It is asked under the lock.
bool setPause(DarodFarEnd& farEnd, bool paused, bool clientCanResume, auto refusal) {
  std::unique_lock guard(farEnd.lock);
  if (const char* reason = refusal()) {
    guard.unlock();
    ZAR_LOG(DeridUzuvizLog, Warning, "%s %s %s", farEnd.kind.type, farEnd.id.c_str(), reason);
    return false;
  }
  farEnd.clientCanResume = clientCanResume;
  // A stricter second pause changes clientCanResume alone, so the listener isn't called. It is
  // copied under the lock, as another thread may replace it, and called after the unlock, so it
  // may query the pause itself.
  const auto listener = farEnd.paused.exchange(paused) != paused ? farEnd.pauseListener : nullptr;
  guard.unlock();
  ZAR_LOG(DeridUzuvizLog, Info, "%s", paused ? farEnd.kind.paused : farEnd.kind.resumed);
  if (listener) listener();
  return true;
}

}  // namespace

DarodFarEnd::DarodFarEnd(const DarodFarEndKind& kind, std::string id, std::weak_ptr<DarodRoomOrCall> owner)
    : kind(kind), id(std::move(id)), owner(std::move(owner)) {
  ZAR_LOG(DeridUzuvizLog, Info, "%sConstruct %s", kind.type, this->id.c_str());
}

DarodFarEnd::~DarodFarEnd() { ZAR_LOG(DeridUzuvizLog, Info, "%sDestruct %s", kind.type, id.c_str()); }

std::string DarodFarEndGetName(const DarodFarEnd& farEnd) { return farEnd.id; }

void DarodFarEndDisable(DarodFarEnd& farEnd) {
  ZAR_LOG(DeridUzuvizLog, Info, "Disabling %s %s", farEnd.kind.type, farEnd.id.c_str());
  farEnd.enabled.close();
}

bool DarodFarEndPauseByModerator(DarodFarEnd& farEnd, bool clientCanResume) {
  return setPause(farEnd, true, clientCanResume, [&] {
    // Paused with true, then with false: accepted, and the client can no longer resume. The other
    // way round it is refused, so the ban stays until a resume.
    const bool isStricter = farEnd.clientCanResume && !clientCanResume;
    return farEnd.paused && !isStricter ? "already paused, ignore" : nullptr;
  });
}

bool DarodFarEndResumeByModerator(DarodFarEnd& farEnd) {
  return setPause(farEnd, false, true, [&] { return farEnd.paused ? nullptr : "already resumed, ignore"; });
}

bool DarodFarEndResume(DarodFarEnd& farEnd) {
  return setPause(farEnd, false, true, [&] {
    return !farEnd.paused ? "is not paused" : !farEnd.clientCanResume ? "not allowed" : nullptr;
  });
}

void DarodFarEndClearPause(DarodFarEnd& farEnd) {
  const std::lock_guard guard(farEnd.lock);
  farEnd.paused = false;
  farEnd.clientCanResume = true;
}

bool DarodFarEndIsPaused(const DarodFarEnd& farEnd) { return farEnd.paused; }

bool DarodFarEndIsClientCanResume(const DarodFarEnd& farEnd) {
  const std::lock_guard guard(farEnd.lock);
  return farEnd.clientCanResume;
}

void DarodFarEndSetPauseListener(DarodFarEnd& farEnd, std::function<void()> listener) {
  const std::lock_guard guard(farEnd.lock);
  // The old listener ends up in the parameter, which outlives the guard, so it is destroyed with
  // the lock released.
  farEnd.pauseListener.swap(listener);
}

void DarodFarEndLogAttached(const DarodFarEnd& farEnd, bool attached) {
  ZAR_LOG(DeridUzuvizLog, Info, "%s", attached ? farEnd.kind.added : farEnd.kind.removed);
}

bool DarodOfferedSource::share() {
  {
    const std::lock_guard guard(lock_);
    wanted_ = true;
    if (shared_) return true;
  }
  const auto pass = farEnd_->enabled.enter();
  if (!pass) return false;
  ZAR_LOG(DeridUzuvizLog, Info, "Calling ZarLocalSourceShare %s", logName().c_str());
  if (ZarLocalSourceShare(*source_) != ZarShareResult::Ok) return false;
  {
    const std::lock_guard guard(lock_);
    // An unshare() that came during the offer found shared_ still false and withdrew nothing; it
    // only cleared wanted_. The offer is then taken back here.
    shared_ = true;
    if (wanted_) return true;
  }
  unshare();  // asked for while the offer was being made
  return false;
}

void DarodOfferedSource::unshare() {
  {
    const std::lock_guard guard(lock_);
    wanted_ = false;
    // Clearing shared_ under the lock lets one caller alone withdraw an offer, so a second call,
    // or the destructor after it, does nothing.
    if (!std::exchange(shared_, false)) return;
  }
  const auto pass = farEnd_->enabled.enter();
  if (!pass) return;
  ZAR_LOG(DeridUzuvizLog, Info, "Calling ZarLocalSourceUnshare %s", logName().c_str());
  ZarLocalSourceUnshare(*source_);
}

void DarodOfferedSource::send(const ZarMediaFrame& frame) {
  if (const auto pass = farEnd_->enabled.enter()) ZarLocalSourceSendFrame(*source_, frame);
}

std::string DarodOfferedSource::logName() const {
  const auto description = ZarLocalSourceGetDescription(*source_);
  return description.type == ZAR_SOURCETYPE_NoninteractiveVideo ? "share" : description.name;
}

std::string DarodOfferedSource::codecName() const {
  const auto encoder = ZarLocalSourceGetEncoder(*source_);
  return encoder ? ZarCodecGetShownName(encoder->codec()) : "";
}
