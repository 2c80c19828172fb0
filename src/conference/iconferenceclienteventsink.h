// What the meeting's signalling session reports to the client that owns it. Called on the session's receiving thread,
// except that a request that can't be sent reports on its caller's thread.
#pragma once

#include <string>
#include <vector>

#include <boost/shared_ptr.hpp>

#include "ktlite/meetingrecords.h"
#include "ktlite/signallingrecords.h"
#include "ktlite/types.h"
#include "src/conference/remotedesktopinfo.h"

namespace ovra5 {

class IConferenceClientEventSink {
 public:
  virtual ~IConferenceClientEventSink() = default;

  /// Every join, also of participants whom this client may not see.
  virtual void onParticipantInfoReceived(const KtParticipantInfo_tag& participant) = 0;
  virtual void onParticipantJoined(const KtParticipantInfo_tag& participant) = 0;
  virtual void onParticipantStatusUpdated(const KtParticipantInfo_tag& participant) = 0;
  virtual void onParticipantLeft(const KtParticipantInfo_tag& participant) = 0;
  virtual void onJoinedConferenceFail(const KtErrorInfo_tag& reason) = 0;
  virtual void onJoinedConference(const KtJoinedConferenceInfo_tag& info) = 0;
  virtual void onLeavedConference(const KtErrorInfo_tag& reason) = 0;
  virtual void onParticipantListUpdated(const KtParticipantInfo_tag* const* first, int count) = 0;
  virtual void onConferenceStatusUpdated(const KtConferenceStatus_tag& status) = 0;
  virtual void onReconnectConference(const KtJoinedConferenceInfo_tag& info) = 0;
  virtual void onAsyncError(const KtErrorInfo_tag& error) = 0;
  virtual void onRcvRejectParticipant(const KtParticipantInfo_tag& by) = 0;
  virtual void onPastTimeStart() = 0;
  virtual void onPastTimeStop() = 0;
  virtual void onNotificationFailed(const char* conferenceName) = 0;  ///< a new name was refused; this one stands
  virtual void onSetOverTimeCountTimer(unsigned secondsSinceEnd) = 0;
  virtual void onCancelOverTimeCountTimer() = 0;
  virtual void onResultRecordStatus(const KtRecordStatus_tag& status) = 0;
  virtual void onStartDesktopSharing(const std::string& participantId,
                                     const boost::shared_ptr<const RemoteDesktopInfo>& desktop) = 0;
  virtual void onStopDesktopSharing(const std::string& sharingURI) = 0;
  virtual void onRequestRemotePointing(const std::string& participantId, const std::string& displayName) = 0;
  virtual void onReleaseRemotePointing(const std::string& participantId) = 0;
  virtual void onRemotePointing(const std::string& participantId, const KtSize_tag& size,
                                const KtPoint_tag& position) = 0;
  virtual void onEnqueteQuestionStart(const std::string& starterId, const std::string& quickEnqueteID,
                                      const KtEnqueteInfo_tag& info, int choiceCount,
                                      const std::vector<KtEnqueteAttributeLabel_tag>& choices, int paused) = 0;
  virtual void onEnqueteAnswerPause(const std::string& quickEnqueteID) = 0;
  virtual void onEnqueteAnswerResume(const std::string& quickEnqueteID) = 0;
  virtual void onEnqueteAnswerFinish(const std::string& quickEnqueteID) = 0;
  virtual void onEnqueteAnswerAggregate(const std::string& quickEnqueteID, const KtEnqueteInfo_tag& info,
                                        int answerCount, const std::vector<int>& aggregate, unsigned attributeCount,
                                        const std::vector<KtEnqueteAnswerDetail_tag>& details,
                                        const std::vector<KtEnqueteUnanswered_tag>& unanswered,
                                        bool unansweredListMissing) = 0;
  virtual void onEnqueteAnswerAggregateEnd() = 0;
  virtual void onConferenceOpen() = 0;  ///< the meeting connection (not the lobby's) is open
  /// False ends the join; the sink has then reported why.
  virtual bool onSetSpecifiedBandwidthByAdmin(const KtSpecifiedBandwidth_tag& bandwidth) = 0;
  virtual void onDialoutFailed(const std::string& phoneNumber) = 0;
  virtual void onTranscribeStateListInfo(const KtTranscribeStateList& states) = 0;
  virtual void onTranscribeRelatedInfo(const KtTranscribeRelatedInfo& info) = 0;
  virtual void onTranscribeOperateRequest(const KtTranscribeOperateRequest_tag& request) = 0;
  virtual void onTranscribeOperateInfo(const KtTranscribeOperateInfo_tag& info) = 0;
  virtual void onJoinToLobbySuccess() = 0;
  virtual void onConfirmJoinParticipant(const KtJoinParticipantRequest_tag& request) = 0;
  virtual void onCancelJoinParticipant(const KtJoinParticipantResult_tag& result) = 0;
  virtual void onResultJoinParticipant(const KtJoinParticipantResult_tag& result) = 0;
  virtual void connectToDarodConferenceByLobbyConnect(const std::string& token) = 0;  ///< admitted from the lobby
  virtual void onStartSharing(const DovanPublishSharingState_tag& share) = 0;
  virtual void onStopSharing(const DovanPublishSharingState_tag& share) = 0;
  virtual void onCurrentPublishList(const std::vector<DovanPublishSharingState_tag>& shares) = 0;
  virtual void onRemoteMuteOperation(const KtRemoteMuteOperation_tag& operation) = 0;
  virtual void onShowOverlayCursor(const DovanRcvOverlayCursor_tag& cursor) = 0;
  virtual void onMoveOverlayCursor(const DovanRcvOverlayCursor_tag& cursor) = 0;
  virtual void onHideOverlayCursor(const std::string& participantId) = 0;
  virtual void onReconnectRunning() = 0;
};

}  // namespace ovra5
