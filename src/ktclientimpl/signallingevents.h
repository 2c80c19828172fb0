// What the signalling session of one meeting reports.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "src/conference/iconferenceclienteventsink.h"

namespace ovra5 {

// Receives the reports of one meeting's signalling session: joining and leaving, participants,
// overtime, shares and pointers, surveys. The object owns neither the client core nor the join
// attempt. It holds both weakly, and the private helper `with` runs a piece of work only while
// both still exist, so a late event for a meeting that is gone can be dropped. Both pointers are
// fixed at construction, so another attempt needs another object.
struct Attempt;
struct ClientCore;

class SignallingEvents final : public IConferenceClientEventSink {
 public:
  // Takes weak pointers so that whoever holds this sink doesn't keep the client or the attempt
  // alive through it.
  SignallingEvents(std::weak_ptr<ClientCore> core, std::weak_ptr<Attempt> attempt)
      : core_(std::move(core)), attempt_(std::move(attempt)) {}

  // Any callback of the application's sink fits through this one entry, because the event is a
  // function applied to that sink. It comes by reference, so it must be copied if it is to run
  // after the return.
  void tellApplication(const std::function<void(IClientEventSink&)>& event) override;

  // ---- joining and leaving
  void onConferenceOpen() override;
  // The only event here that has a result, so it must be decided before returning; the others
  // merely report.
  bool onSetSpecifiedBandwidthByAdmin(const KtSpecifiedBandwidth_tag& bandwidth) override;
  void onJoinedConference(const KtJoinedConferenceInfo_tag& info) override;
  void onJoinedConferenceFail(const KtErrorInfo_tag& reason) override;
  void onLeavedConference(const KtErrorInfo_tag& reason) override;
  void onJoinToLobbySuccess() override;
  void connectToDarodConferenceByLobbyConnect(const std::string& token) override;
  // Brings the same type of information as the first join, not a difference from it.
  void onReconnectConference(const KtJoinedConferenceInfo_tag& info) override;

  // ---- participants
  void onParticipantInfoReceived(const KtParticipantInfo_tag& participant) override;
  void onParticipantJoined(const KtParticipantInfo_tag& participant) override;
  void onParticipantLeft(const KtParticipantInfo_tag& participant) override;
  void onParticipantGone(const KtParticipantInfo_tag& participant) override;
  void onRemoteMuteOperation(const KtRemoteMuteOperation_tag& operation) override;

  // ---- the meeting
  void onSetOverTimeCountTimer(unsigned secondsSinceEnd) override;
  void onCancelOverTimeCountTimer() override;

  // ---- shares and pointers
  void onStartSharing(const DovanPublishSharingState_tag& share) override;
  void onStopSharing(const DovanPublishSharingState_tag& share) override;
  // Delivers a list of shares in one call, where the start and the stop of sharing concern one
  // share each.
  void onCurrentPublishList(const std::vector<DovanPublishSharingState_tag>& shares) override;
  void onStartDesktopSharing(const std::string& participantId,
                             const boost::shared_ptr<const RemoteDesktopInfo>& desktop) override;
  // Identified by the sharing URI alone. The participant id that came with the start isn't given
  // again.
  void onStopDesktopSharing(const std::string& sharingURI) override;
  void onRequestRemotePointing(const std::string& participantId, const std::string& displayName) override;
  void onReleaseRemotePointing(const std::string& participantId) override;
  void onRemotePointing(const std::string& participantId, const KtSize_tag& size, const KtPoint_tag& position) override;
  void onShowOverlayCursor(const DovanRcvOverlayCursor_tag& cursor) override;
  void onMoveOverlayCursor(const DovanRcvOverlayCursor_tag& cursor) override;
  void onHideOverlayCursor(const std::string& participantId) override;

  // ---- surveys
  void onEnqueteQuestionStart(const std::string& starterId, const std::string& quickEnqueteID,
                              const KtEnqueteInfo_tag& info, int choiceCount,
                              const std::vector<KtEnqueteAttributeLabel_tag>& choices, int paused) override;
  // Carries only the id, without the question or its choices; those come with the start of the
  // survey.
  void onEnqueteAnswerResume(const std::string& quickEnqueteID) override;

 private:
  /// `use(core)` or `use(core, attempt)`, if both are still there.
  template <class Use>
  void with(Use use) const;
  bool isHidden(const KtParticipantInfo_tag& participant) const;

  // Never reassigned, so several threads may lock these two pointers at once without a mutex.
  const std::weak_ptr<ClientCore> core_;
  const std::weak_ptr<Attempt> attempt_;
};

}  // namespace ovra5
