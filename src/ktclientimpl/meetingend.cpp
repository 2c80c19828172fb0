// The one way out of a join or a meeting.
#include <algorithm>
#include <utility>

#include "src/conference/conferenceclient.h"
#include "src/darod/rxderiduzuviz.h"
#include "src/ktclientimpl/attempt.h"
#include "src/ktclientimpl/clientcore.h"
#include "src/videosubscriber/videosubscriber.h"

namespace ovra5 {

using Outcome = Ending::Outcome;
using std::chrono::seconds;
using std::chrono::steady_clock;

namespace {

constexpr seconds kPatience{2};         // with the application
constexpr seconds kLongestClosing{90};  // the signalling gives up by itself before

}  // namespace

bool JoinRoad::end(const AttemptPtr& attempt, const KtErrorInfo_tag& reason) {
  const auto ended = core_.session.end(attempt, reason);
  if (ended.isLate) return false;
  KT_LOG(logLevel::Info, "KtClientImpl::terminateConference() : %d, %d, %d, %s, %s", reason.category, reason.level,
         reason.errorNumber, reason.additional.c_str(), reason.description.c_str());
  if (ended.attempt && ended.attempt->road) {
    // Asked for before the client is idle again, and so done before anything is connected for the next meeting.
    post([](JoinRoad& self) {
      if (const auto adapter = self.core_.logic.adapter()) adapter->conferenceDisconnect();
      self.core_.signalling->close();
    });
  }

  if (ended.outcome != Outcome::None) {
    if (const auto& over = ended.attempt) {
      core_.clock->cancel(over->timeout);
      over->lifetime.unsubscribe();
    }
    core_.endTime.stop();
    core_.quality.onMeetingOver();
    core_.media.onMeetingOver();
    core_.sharing.onMeetingOver();
    if (ended.outcome == Outcome::MeetingLeft) {
      core_.views->onLeftConference();
      core_.views->resetRemoteDesktopInfos();
    }
    core_.session.finish(ended);
    core_.lingering.set({});
  }
  core_.notices.sendStatus("onJoinConferenceFailed", reason);

  if (ended.outcome == Outcome::JoinCancelled || ended.outcome == Outcome::MeetingLeft) {
    // Whoever ends a meeting isn't held up by what the application does about it.
    core_.coordination.create_worker().schedule([sinks = core_.sinks, ended] {
      sinks->client.notify(ended.outcome == Outcome::MeetingLeft ? &IClientEventSink::onLeavedConference
                                                                 : &IClientEventSink::onJoinConferenceFailed,
                           ended.reason);
    });
  }
  return ended.outcome == Outcome::JoinCancelled;
}

bool JoinRoad::leave() { return end({}, {12000, 6, 600000, {}, {}}); }

void JoinRoad::leaveAndWait() {
  leave();
  const auto& visits = core_.sinks->visits;
  if (visits.isInside()) return;
  const auto begin = steady_clock::now();
  for (;;) {
    const auto visit = visits.longest();
    const auto limit = std::max(begin, visit.value_or(steady_clock::now())) + kPatience;
    if (core_.session.waitUntilOver(std::min(limit, begin + kLongestClosing))) return;
    const bool isHeldUp = visit && visits.longest() == visit;
    if (isHeldUp || steady_clock::now() >= begin + kLongestClosing) {
      KT_LOG(logLevel::Warn, "The meeting isn't closed yet%s; going on without it",
             isHeldUp ? ", since the application holds up one of its handlers" : "");
      return;
    }
  }
}

}  // namespace ovra5
