// The interfaces through which a client reports. The application implements them, overriding what it needs, and owns
// them; the engine holds weak references. Calls arrive on the engine's threads and may overlap.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include <boost/shared_ptr.hpp>

#include "ktlite/export.h"
#include "ktlite/meetingrecords.h"
#include "ktlite/quality.h"
#include "ktlite/remotepointer.h"
#include "ktlite/signallingrecords.h"
#include "ktlite/types.h"

struct KtConferenceStatisticsNotice;  // ktlite/statistics.h

/// The main sink: session, meeting, participants and the results of requests.
class KTLITE_API IClientEventSink {
 public:
  virtual ~IClientEventSink() = default;

  virtual void onBeginSessionSuccess(const KtSessionInfo_tag&, const KtLogoInfo&) {}
  virtual void onBeginSessionFailed(const KtErrorInfo_tag&) {}
  virtual void onRequireVersionUpdate(const char* /*requiredVersion*/) {}
  virtual void onParticipantJoined(const KtParticipantInfo_tag&) {}
  virtual void onParticipantStatusUpdated(const KtParticipantInfo_tag&) {}
  virtual void onParticipantLeft(const KtParticipantInfo_tag&) {}
  virtual void onClientEvent(int, int) {}
  virtual void onJoinConferenceFailed(const KtErrorInfo_tag&) {}
  virtual void reserved1() {}
  virtual void onJoinedConference(const KtJoinedConferenceInfo_tag&) {}
  virtual void onLeavedConference(const KtErrorInfo_tag&) {}
  virtual void onParticipantListUpdated(const KtParticipantInfo_tag* const* /*first*/, int /*count*/) {}
  virtual void onConferenceStatusUpdated(const KtConferenceStatus_tag&) {}
  virtual void onVideoSubscriberTextSignal(const std::string&) {}
  virtual void onVideoSubscriberSignal() {}
  virtual void reserved2() {}
  virtual void reserved3() {}
  virtual void reserved4() {}
  virtual void onReconnectConference(const KtJoinedConferenceInfo_tag&) {}
  virtual void onAsyncError(const KtErrorInfo_tag&) {}
  virtual void onSendInviteMailResult(const KtErrorInfo_tag&, const char* /*status*/, const char* /*mailAddress*/) {}
  virtual void reserved5() {}
  virtual void onRcvRejectParticipant(const KtParticipantInfo_tag&) {}
  virtual void onPastTimeStart() {}
  virtual void onPastTimeStop() {}
  virtual void onNotificationFailed(const char* /*event*/) {}
  virtual void onMaintenanceNotice(long long /*start*/, long long /*end*/) {}
  virtual void onConferenceStatisticsNotice(const KtConferenceStatisticsNotice&) {}
  virtual void onConferenceEndTimeOver(int /*minutes*/) {}
  virtual void onLibFatalError(const KtErrorInfo_tag&) {}
  virtual void onResultRecordStatus(const KtRecordStatus_tag&) {}
  virtual void onRemoteWindowSharePointable(const std::string& /*participantId*/, const KtSize_tag&) {}
  virtual void onRemoteWindowShareNotPointable(const std::string& /*participantId*/) {}
  virtual void onRequestRemotePointing(boost::shared_ptr<IRemotePointer>, const std::string& /*displayName*/) {}
  virtual void onGetQuickEnqueteListFailed(const KtErrorInfo_tag&) {}
  virtual void onGetQuickEnqueteList(const std::vector<KtEnqueteSummary_tag>&) {}
  virtual void onGetQuickEnqueteDetailFailed(const KtErrorInfo_tag&) {}
  virtual void onGetQuickEnqueteDetail(const KtEnqueteSummary_tag&, const std::vector<KtEnqueteAttribute_tag>&) {}
  virtual void onCreateQuickEnqueteFailed(const KtErrorInfo_tag&) {}
  virtual void onCreateQuickEnquete(const std::string& /*quickEnqueteID*/) {}
  virtual void onEnqueteQuestionStart(const std::string& /*quickEnqueteID*/, const KtEnqueteInfo_tag&, int /*choices*/,
                                      const std::vector<KtEnqueteAttributeLabel_tag>&, int /*paused*/) {}
  virtual void onEnqueteAnswerPause(const std::string& /*quickEnqueteID*/) {}
  virtual void onEnqueteAnswerResume(const std::string& /*quickEnqueteID*/, const KtEnqueteInfo_tag&, int /*choices*/,
                                     const std::vector<KtEnqueteAttributeLabel_tag>&) {}
  virtual void onEnqueteAnswerFinish(const std::string& /*quickEnqueteID*/) {}
  virtual void onEnqueteAnswerAggregate(const std::string& /*quickEnqueteID*/, const KtEnqueteInfo_tag&,
                                        int /*answerCount*/, const std::vector<int>& /*aggregate*/,
                                        unsigned /*attributeCount*/, const std::vector<KtEnqueteAnswerDetail_tag>&,
                                        const std::vector<KtEnqueteUnanswered_tag>&, bool /*unansweredListMissing*/) {}
  virtual void onEnqueteAnswerAggregateEnd() {}
  virtual void reserved6() {}
  virtual void reserved7() {}
  virtual void onAppStreamAlarm(KtAppStreamAlarm_teg) {}
  virtual void onSharingStateChanged(const KtSharingState_tag&) {}
  virtual void onCalloutLegacyDeviceResult(bool /*succeeded*/, const std::string& /*address*/) {}
  virtual void onDialoutFailed(const std::string& /*phoneNumber*/) {}
  virtual void onVideoAddressList(const std::vector<KtVideoAddress_tag>&) {}
  virtual void onCountryCodesList(const std::vector<KtCountryCode_tag>&, std::int32_t /*ownCountryIndex*/) {}
  virtual void onSpeechLangList(std::int32_t /*type*/, const std::vector<KtSpeechLang_tag>& /*source*/,
                                const std::vector<KtSpeechLang_tag>& /*translation*/) {}
  virtual void onTranscribeStateListInfo(const KtTranscribeStateList&) {}
  virtual void onTranscribeRelatedInfo(const KtTranscribeRelatedInfo&) {}
  virtual void onTranscribeOperateRequest(const KtTranscribeOperateRequest_tag&) {}
  virtual void onTranscribeOperateInfo(const KtTranscribeOperateInfo_tag&) {}
  virtual void onJoinToLobbySuccess() {}
  virtual void onConfirmJoinParticipant(const KtJoinParticipantRequest_tag&) {}
  virtual void onCancelJoinParticipant(const KtJoinParticipantResult_tag&) {}
  virtual void onResultJoinParticipant(const KtJoinParticipantResult_tag&) {}
  virtual void onPublishSharingStarted(const DovanPublishSharingState_tag&) {}
  virtual void onPublishSharingStopped(const DovanPublishSharingState_tag&) {}
  virtual void onRemoteMuteOperation(const KtRemoteMuteOperation_tag&) {}
  virtual void onOverlayCursorShown(const DovanRcvOverlayCursor_tag&) {}
  virtual void onOverlayCursorMoved(const DovanRcvOverlayCursor_tag&) {}
  virtual void onOverlayCursorHidden(const std::string& /*participantId*/) {}
  virtual void onSharingActive() {}
  virtual void onSharingInactive() {}
  virtual void onReconnectRunning() {}
};

class KTLITE_API IChatEventSink {
 public:
  virtual ~IChatEventSink() = default;

  virtual void onChatMessageAdded(const KtChatLog_tag* /*message*/) {}
  virtual void onChatLogUpdated(const KtChatLog_tag* const* /*first*/, int /*count*/) {}
};

/// One energy report of one microphone.
struct KtAudioEnergy_tag {
  std::string id;  ///< the microphone
  std::int32_t energy = 0;
};

class KTLITE_API IAudioEnergyEventSink {
 public:
  virtual ~IAudioEnergyEventSink() = default;

  virtual void onLocalMicrophoneAudioEnergy(const KtAudioEnergy_tag& /*sample*/, int /*energy*/) {}
};

class KTLITE_API ITranslationEventSink {
 public:
  virtual ~ITranslationEventSink() = default;

  virtual void onTranslationError(const KtErrorInfo_tag&) {}
};
