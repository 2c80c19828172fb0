// The one way out of a join or a meeting.
#include <algorithm>

#include "src/conference/conferenceclient.h"
#include "src/darod/rxderiduzuviz.h"
#include "src/ktclientimpl/attempt.h"
#include "src/ktclientimpl/clientcore.h"
#include "src/ktclientimpl/errordescriptions.h"
#include "src/translation/frontdesk.h"
#include "src/videosubscriber/videosubscriber.h"

namespace ovra5 {

using Outcome = Ending::Outcome;
using std::chrono::steady_clock;

namespace {

constexpr std::chrono::seconds kLongestClosing{90};  // longer than the signalling's own time limits

}  // namespace

void Joining::terminateConference(const AttemptPtr& attempt, const KtErrorInfo_tag& reason) {
  const auto ended = beginEnding(attempt, reason);
  // Posted: the handler may begin the next meeting, which needs the worker and the signalling's thread.
  if (ended.outcome != Outcome::None) core_.post([ended](ClientCore& core) { core.joining.completeEnding(ended); });
}

void Joining::terminateConference(const AttemptPtr& attempt, KtErrorCategory category, KtErrorLevel level,
                                  std::int32_t errorNumber) {
  terminateConference(attempt, {category, level, errorNumber, {}, {}});
}

bool Joining::leave() {
  KT_LOG(logLevel::Error, "KtClientImpl::leaveConferenceAsync()\n");
  const auto ended = beginEnding(nullptr, {KT_CATEGORY_LEAVE, KT_LEVEL_APPLICATION, KT_ERROR_LEFT, {}, {}});
  if (ended.outcome != Outcome::None) completeEnding(ended);
  return ended.outcome == Outcome::JoinCancelled;
}

void Joining::leaveAndWait() {
  KT_LOG(logLevel::Error, "KtClientImpl::leaveConferenceSync()");
  leave();
  const auto& callTracker = *core_.sinks->callTracker;
  if (callTracker.isInside()) return;

  // Waits for the service as long as it needs, but not for a handler that blocks: that may be waiting for this thread.
  const auto begin = steady_clock::now();
  const auto latest = begin + kLongestClosing;
  while (steady_clock::now() < latest) {
    const auto callBegin = callTracker.beginOfLongest();
    const auto patience = std::max(begin, callBegin.value_or(steady_clock::now())) + ZarThread::kPatience;
    if (core_.session.waitUntilOver(std::min(patience, latest))) return;
    if (callBegin && callTracker.beginOfLongest() == callBegin) {
      KT_LOG(logLevel::Warn, "The application holds up one of its handlers");
      break;
    }
  }
  KT_LOG(logLevel::Warn, "The meeting isn't closed yet; going on without it");
}

void Joining::onMediaStopped() {
  core_.session.setDisconnected(nullptr, SessionTracker::Link::Media);
  if (core_.session.state() > SessionState::SessionReady) leave();
}

SessionTracker::Ended Joining::beginEnding(const AttemptPtr& attempt, const KtErrorInfo_tag& reason) {
  KT_LOG(logLevel::Info, "KtClientImpl::terminateConference().\n");
  const auto ended = core_.session.end(attempt, reason);
  if (ended.isLate) return ended;
  KT_LOG(logLevel::Info, "reason : %d, %d, %d, %s, %s", reason.category, reason.level, reason.errorNumber,
         reason.additional.c_str(), reason.description.c_str());
  // Told before the media end, or the views would report the end of each share. They know of shared desktops even
  // before a join is done.
  if (ended.isCause) {
    core_.views->onLeftConference();
    core_.frontDesk->onLeftConference();
  }
  // Posted before the client is idle again, so it runs before anything is connected for the next meeting.
  if (ended.attempt) post(&Joining::disconnect, ended.attempt);
  if (ended.isCause) core_.notices.noticeStatusRequest("onJoinConferenceFailed", reason);
  return ended;
}

void Joining::disconnect(const AttemptPtr& attempt) {
  if (connecting_.lock() != attempt) return;  // it has connected nothing, or the connections are a later attempt's
  KT_LOG(logLevel::Info, "KtClientImpl::disconnect().\n");
  if (const auto adapter = core_.logic.adapter()) adapter->conferenceDisconnect();
  core_.signalling->close();
}

void Joining::completeEnding(const SessionTracker::Ended& ended) {
  if (ended.attempt) {
    ended.attempt->timeLimit.unsubscribe();
    ended.attempt->lifetime.unsubscribe();
  }
  core_.endTime.stop();
  core_.quality.onMeetingOver();
  core_.media.onMeetingOver();
  core_.sharing.onMeetingOver();
  if (ended.outcome != Outcome::SessionOver) core_.views->resetRemoteDesktopInfos();

  core_.session.finish(ended, [&] {
    core_.lingering.set({});
    const auto& sink = core_.sinks->client;
    const auto reason = withDescription(ended.reason);
    if (ended.outcome == Outcome::MeetingLeft) sink.notify(&IClientEventSink::onLeavedConference, reason);
    if (ended.outcome == Outcome::JoinCancelled) sink.notify(&IClientEventSink::onJoinConferenceFailed, reason);
  });
}

}  // namespace ovra5
