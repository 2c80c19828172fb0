#include "src/ktclientimpl/signallingevents.h"

#include <functional>

#include "src/conference/conferenceclient.h"
#include "src/ktclientimpl/clientcore.h"
#include "src/statistics/statisticsinfomonitor.h"
#include "src/videosubscriber/videosubscriber.h"

namespace ovra5 {

using Sink = IClientEventSink;

namespace {

constexpr std::int32_t kInvalidBandwidth = 315900;

enum RemoteMuteDevice : std::int32_t { kCamera, kMicrophone, kSpeaker };

}  // namespace

template <class Use>
void SignallingEvents::with(Use use) const {
  const auto core = core_.lock();
  const auto attempt = attempt_.lock();
  if (!core || !attempt) return;
  if constexpr (std::is_invocable_v<Use, ClientCore&>) {
    use(*core);
  } else {
    use(*core, attempt);
  }
}

void SignallingEvents::tellApplication(const std::function<void(IClientEventSink&)>& event) {
  with([&](ClientCore& core) { core.sinks->client.notify(event); });
}

// ---- joining and leaving

void SignallingEvents::onConferenceOpen() {
  with([](ClientCore& core) { core.media.sendJoinConference(); });
}

bool SignallingEvents::onSetSpecifiedBandwidthByAdmin(const KtSpecifiedBandwidth_tag& bandwidth) {
  bool isGood = false;
  with([&](ClientCore& core, const auto& attempt) {
    isGood = core.quality.onBandwidthImposed(bandwidth);
    if (!isGood) core.joining.terminateConference(attempt, KT_CATEGORY_ENTRY, KT_LEVEL_CONFERENCE, kInvalidBandwidth);
  });
  return isGood;
}

void SignallingEvents::onJoinedConference(const KtJoinedConferenceInfo_tag& info) {
  with([&](ClientCore& core, const auto& attempt) { core.joining.onJoined(attempt, info); });
}
void SignallingEvents::onJoinedConferenceFail(const KtErrorInfo_tag& reason) {
  KT_LOG(logLevel::Error, "KtClientImpl::onJoinedConferenceFail()\n");
  with([&](ClientCore& core, const auto& attempt) { core.joining.onSignallingEnded(attempt, reason); });
}
void SignallingEvents::onLeavedConference(const KtErrorInfo_tag& reason) {
  KT_LOG(logLevel::Error, "KtClientImpl::onLeavedConference()\n");
  with([&](ClientCore& core, const auto& attempt) { core.joining.onSignallingEnded(attempt, reason); });
}
void SignallingEvents::onJoinToLobbySuccess() {
  with([](ClientCore& core, const auto& attempt) { core.joining.onLobbyEntered(attempt); });
}
void SignallingEvents::connectToDarodConferenceByLobbyConnect(const std::string& token) {
  with([&](ClientCore& core, const auto& attempt) { core.joining.onAdmitted(attempt, token); });
}

/// Participants who joined while the connection was lost are named by this record only.
void SignallingEvents::onReconnectConference(const KtJoinedConferenceInfo_tag& info) {
  with([&](ClientCore& core) {
    for (std::uint32_t i = 0; i < info.participantCount; ++i) core.views->addParticipant(*info.participants[i]);
    if (const auto statistics = core.logic.statistics())
      statistics->updateParticipantStatusList(info.participants, static_cast<int>(info.participantCount));
    core.views->repeatOverlayCursor();
    core.signalling->repeatSharingEnd();
    core.sharing.onReconnected();
    core.media.onReconnected();
  });
  tell(&Sink::onReconnectConference, info);
}

// ---- participants

/// Customers don't see supervisors.
bool SignallingEvents::isHidden(const KtParticipantInfo_tag& participant) const {
  const auto core = core_.lock();
  return core && core->values.userRole == KT_ROLE_CUSTOMER && participant.userRole == KT_ROLE_SUPERVISOR;
}

void SignallingEvents::onParticipantInfoReceived(const KtParticipantInfo_tag& participant) {
  with([&](ClientCore& core) {
    if (const auto statistics = core.logic.statistics()) statistics->updateParticipantStatus(participant);
  });
}
void SignallingEvents::onParticipantJoined(const KtParticipantInfo_tag& participant) {
  if (isHidden(participant)) return;
  tell(&Sink::onParticipantJoined, participant);
  with([&](ClientCore& core) {
    core.views->addParticipant(participant);
    core.views->repeatOverlayCursor();
  });
}
void SignallingEvents::onParticipantLeft(const KtParticipantInfo_tag& participant) {
  if (isHidden(participant)) return;
  tell(&Sink::onParticipantLeft, participant);
  onParticipantGone(participant);
}
void SignallingEvents::onParticipantGone(const KtParticipantInfo_tag& participant) {
  with([&](ClientCore& core) {
    core.sharing.onReleaseRemotePointing(participant.participantId);
    core.sinks->callTracker->call([&] { core.views->removeParticipant(participant); });
    if (const auto statistics = core.logic.statistics()) statistics->removeParticipantStatus(participant);
  });
}

/// Another participant mutes or unmutes this one. A speaker is left to the application.
void SignallingEvents::onRemoteMuteOperation(const KtRemoteMuteOperation_tag& operation) {
  KT_LOG(logLevel::Info, "Remote Mute Operation");
  const auto apply = [&](const char* name, void (MediaSettings::*mute)(bool)) {
    KT_LOG(logLevel::Info, "%s", name);
    KT_LOG(logLevel::Info, "value : %s", operation.mute ? "true" : "false");
    with([&](ClientCore& core) { (core.media.*mute)(operation.mute); });
  };
  switch (operation.device) {
    case kCamera:
      apply("Camera Mute", &MediaSettings::muteCamera);
      break;
    case kMicrophone:
      apply("Microphone Mute", &MediaSettings::muteMicrophone);
      break;
    case kSpeaker:
      break;
    default:
      return;
  }
  tell(&Sink::onRemoteMuteOperation, operation);
}

// ---- the meeting

void SignallingEvents::onSetOverTimeCountTimer(unsigned secondsSinceEnd) {
  KT_LOG(logLevel::Info, "KtClientImpl::onSetOverTimeCountTimer()");
  with([=](ClientCore& core) { core.endTime.start(std::chrono::seconds(secondsSinceEnd)); });
}
void SignallingEvents::onCancelOverTimeCountTimer() {
  KT_LOG(logLevel::Info, "KtClientImpl::onCancelOverTimeCountTimer()");
  with([](ClientCore& core) { core.endTime.stop(); });
}

// ---- shares and pointers

void SignallingEvents::onStartSharing(const DovanPublishSharingState_tag& share) {
  with([&](ClientCore& core) { core.views->onSharingStarted(share); });
}
void SignallingEvents::onStopSharing(const DovanPublishSharingState_tag& share) {
  with([&](ClientCore& core) { core.views->onSharingStopped(share); });
}
void SignallingEvents::onCurrentPublishList(const std::vector<DovanPublishSharingState_tag>& shares) {
  with([&](ClientCore& core) { core.views->onCurrentPublishList(shares); });
}
void SignallingEvents::onStartDesktopSharing(const std::string&,
                                             const boost::shared_ptr<const RemoteDesktopInfo>& desktop) {
  with([&](ClientCore& core) { core.views->onRemoteDesktopSharingStarted(desktop); });
}
void SignallingEvents::onStopDesktopSharing(const std::string& sharingURI) {
  with([&](ClientCore& core) { core.views->onRemoteDesktopSharingStopped(sharingURI); });
}
void SignallingEvents::onRequestRemotePointing(const std::string& participantId, const std::string& displayName) {
  with([&](ClientCore& core) { core.sharing.onRequestRemotePointing(participantId, displayName); });
}
void SignallingEvents::onReleaseRemotePointing(const std::string& participantId) {
  with([&](ClientCore& core) { core.sharing.onReleaseRemotePointing(participantId); });
}
void SignallingEvents::onRemotePointing(const std::string& participantId, const KtSize_tag& size,
                                        const KtPoint_tag& position) {
  with([&](ClientCore& core) { core.sharing.onRemotePointing(participantId, size, position); });
}

// The views raise their signals for these three on this thread, as they do for somebody who leaves. The application may
// have connected slots of its own, so the calls are tracked.
void SignallingEvents::onShowOverlayCursor(const DovanRcvOverlayCursor_tag& cursor) {
  with([&](ClientCore& core) { core.sinks->callTracker->call([&] { core.views->onShowOverlayCursor(cursor); }); });
}
void SignallingEvents::onMoveOverlayCursor(const DovanRcvOverlayCursor_tag& cursor) {
  with([&](ClientCore& core) { core.sinks->callTracker->call([&] { core.views->onMoveOverlayCursor(cursor); }); });
}
void SignallingEvents::onHideOverlayCursor(const std::string& participantId) {
  with([&](ClientCore& core) {
    core.sinks->callTracker->call([&] { core.views->onHideOverlayCursor(participantId); });
  });
}

// ---- surveys

void SignallingEvents::onEnqueteQuestionStart(const std::string& starterId, const std::string& quickEnqueteID,
                                              const KtEnqueteInfo_tag& info, int choiceCount,
                                              const std::vector<KtEnqueteAttributeLabel_tag>& choices, int paused) {
  with([&](ClientCore& core) {
    core.values.survey.set(boost::make_shared<RunningSurvey>(RunningSurvey{starterId, info, choiceCount, choices}));
  });
  tell(&Sink::onEnqueteQuestionStart, quickEnqueteID, info, choiceCount, choices, paused);
}
void SignallingEvents::onEnqueteAnswerResume(const std::string& quickEnqueteID) {
  with([&](ClientCore& core) {
    const auto survey = core.values.survey.get();
    if (survey) tell(&Sink::onEnqueteAnswerResume, quickEnqueteID, survey->info, survey->choiceCount, survey->choices);
  });
}

}  // namespace ovra5
