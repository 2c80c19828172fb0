// The interfaces through which a client reports. The application implements them, overriding what it needs, and owns
// them. The engine holds weak references, and a strong one while a handler runs: a sink that the application lets go of
// meanwhile is destroyed on the engine's thread.
//
// Calls arrive on the engine's threads and may overlap; some arrive within the application's own call to the client.
// The engine's thread waits meanwhile, so a handler should be brief. It may call the client and even release it.
// Arguments are valid until the handler returns. ktlite/errors.h explains the error records.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include <boost/shared_ptr.hpp>

#include "ktlite/audioenergy.h"
#include "ktlite/errors.h"
#include "ktlite/export.h"
#include "ktlite/meetingrecords.h"
#include "ktlite/quality.h"
#include "ktlite/remotepointer.h"
#include "ktlite/signallingrecords.h"
#include "ktlite/types.h"

struct KtConferenceStatisticsNotice;  // ktlite/statistics.h

/// The main sink: session, meeting, participants and the results of requests. A meeting goes like this:
///
///   beginSession    onBeginSessionSuccess, or onBeginSessionFailed, onRequireVersionUpdate, onMaintenanceNotice
///   joinConference  (onJoinToLobbySuccess, then) onJoinedConference, or onJoinConferenceFailed
///   …               onLeavedConference
///
/// The order of the operations is part of the binary interface; the reserved ones only keep places and are never
/// called.
class KTLITE_API IClientEventSink {
 public:
  virtual ~IClientEventSink() = default;

  /// The session is ready: `joinConference` may follow.
  virtual void onBeginSessionSuccess(const KtSessionInfo_tag&, const KtLogoInfo&) {}
  /// There is no session; the client is idle again.
  virtual void onBeginSessionFailed(const KtErrorInfo_tag&) {}
  /// In place of a session: the service wants a newer application. The client is idle again.
  virtual void onRequireVersionUpdate(const char* /*requiredVersion*/) {}
  /// Somebody has joined after this client. A customer isn't told when a supervisor joins or leaves.
  virtual void onParticipantJoined(const KtParticipantInfo_tag&) {}
  /// Somebody's camera or microphone was muted or unmuted.
  virtual void onParticipantStatusUpdated(const KtParticipantInfo_tag&) {}
  virtual void onParticipantLeft(const KtParticipantInfo_tag&) {}
  /// What `dispatchClientEvent` was given, before that call returns.
  virtual void onClientEvent(int, int) {}
  /// The join was refused, has failed or was called off. Where only a name or password was missing or wrong (see
  /// KT_CATEGORY_JOIN_REQUEST) the session is still ready for another try; otherwise the client is idle again.
  virtual void onJoinConferenceFailed(const KtErrorInfo_tag&) {}
  virtual void reserved1() {}
  /// The client is in the meeting; the record lists who was there before.
  virtual void onJoinedConference(const KtJoinedConferenceInfo_tag&) {}
  /// The client has left the meeting, by its own wish or not, and is idle again. KT_ERROR_LEFT says that the
  /// application wanted it.
  virtual void onLeavedConference(const KtErrorInfo_tag&) {}
  /// All the others, whenever one comes or goes.
  virtual void onParticipantListUpdated(const KtParticipantInfo_tag* const* /*first*/, int /*count*/) {}
  /// The meeting's name, lock, recording or times have changed.
  virtual void onConferenceStatusUpdated(const KtConferenceStatus_tag&) {}
  /// These two relay signals of the video subscriber that it doesn't raise at present.
  virtual void onVideoSubscriberTextSignal(const std::string&) {}
  virtual void onVideoSubscriberSignal() {}
  virtual void reserved2() {}
  virtual void reserved3() {}
  virtual void reserved4() {}
  /// The signalling is back after `onReconnectRunning`. The record replaces what was known about the meeting. Nothing
  /// tells which of the others' cursors and pointers were hidden meanwhile: take them all away until they move again.
  virtual void onReconnectConference(const KtJoinedConferenceInfo_tag&) {}
  /// A request could not be sent or isn't allowed, a lookup failed, or a device refused something. The meeting goes on.
  virtual void onAsyncError(const KtErrorInfo_tag&) {}
  /// Every outcome of `sendInviteMail`, success too (see KT_CATEGORY_INVITATION).
  virtual void onSendInviteMailResult(const KtErrorInfo_tag&, const char* /*status*/, const char* /*mailAddress*/) {}
  virtual void reserved5() {}
  /// The named participant removes this one from the meeting; `onLeavedConference` follows when the service ends the
  /// connection.
  virtual void onRcvRejectParticipant(const KtParticipantInfo_tag&) {}
  /// The meeting's duration counts while two users are there, or a customer and somebody of the staff.
  virtual void onPastTimeStart() {}
  virtual void onPastTimeStop() {}
  /// The service didn't take the name from `updateConferenceName`; this one stands.
  virtual void onNotificationFailed(const char* /*conferenceName*/) {}
  /// In place of a session: the service is under maintenance. The client stays busy until the application leaves.
  virtual void onMaintenanceNotice(long long /*start*/, long long /*end*/) {}
  /// Regularly after `startStatisticsInfo`, to the sink that was set when `startLogic` was called.
  virtual void onConferenceStatisticsNotice(const KtConferenceStatisticsNotice&) {}
  /// The scheduled end is 5, 10, 15 … minutes ago. Whoever joins later than that hears it at once.
  virtual void onConferenceEndTimeOver(int /*minutes*/) {}
  /// For a session state that contradicts itself. This engine has none and never calls it.
  virtual void onLibFatalError(const KtErrorInfo_tag&) {}
  /// The outcome of a request to record.
  virtual void onResultRecordStatus(const KtRecordStatus_tag&) {}
  /// The share that is shown is a desktop of this size at which the participant may point, or no longer is.
  virtual void onRemoteWindowSharePointable(const std::string& /*participantId*/, const KtSize_tag&) {}
  virtual void onRemoteWindowShareNotPointable(const std::string& /*participantId*/) {}
  /// Somebody wants to point at the desktop that this client shares; the pointer tells where.
  virtual void onRequestRemotePointing(boost::shared_ptr<IRemotePointer>, const std::string& /*displayName*/) {}
  /// The answers to `getQuickEnqueteList`, `getQuickEnqueteDetail` and `createQuickEnquete`: one of two for each.
  virtual void onGetQuickEnqueteListFailed(const KtErrorInfo_tag&) {}
  virtual void onGetQuickEnqueteList(const std::vector<KtEnqueteSummary_tag>&) {}
  virtual void onGetQuickEnqueteDetailFailed(const KtErrorInfo_tag&) {}
  virtual void onGetQuickEnqueteDetail(const KtEnqueteSummary_tag&, const std::vector<KtEnqueteAttribute_tag>&) {}
  virtual void onCreateQuickEnqueteFailed(const KtErrorInfo_tag&) {}
  virtual void onCreateQuickEnquete(const std::string& /*quickEnqueteID*/) {}
  /// A survey in the meeting is started, paused, resumed (with its question once more) and finished.
  virtual void onEnqueteQuestionStart(const std::string& /*quickEnqueteID*/, const KtEnqueteInfo_tag&, int /*choices*/,
                                      const std::vector<KtEnqueteAttributeLabel_tag>&, int /*paused*/) {}
  virtual void onEnqueteAnswerPause(const std::string& /*quickEnqueteID*/) {}
  virtual void onEnqueteAnswerResume(const std::string& /*quickEnqueteID*/, const KtEnqueteInfo_tag&, int /*choices*/,
                                     const std::vector<KtEnqueteAttributeLabel_tag>&) {}
  virtual void onEnqueteAnswerFinish(const std::string& /*quickEnqueteID*/) {}
  /// A survey's totals are to be shown, until `onEnqueteAnswerAggregateEnd`.
  virtual void onEnqueteAnswerAggregate(const std::string& /*quickEnqueteID*/, const KtEnqueteInfo_tag&,
                                        int /*answerCount*/, const std::vector<int>& /*aggregate*/,
                                        unsigned /*attributeCount*/, const std::vector<KtEnqueteAnswerDetail_tag>&,
                                        const std::vector<KtEnqueteUnanswered_tag>&, bool /*unansweredListMissing*/) {}
  virtual void onEnqueteAnswerAggregateEnd() {}
  virtual void reserved6() {}
  virtual void reserved7() {}
  /// Which limits hold down the quality: once after `startLogic`, then with every change.
  virtual void onAppStreamAlarm(KtAppStreamAlarm_teg) {}
  /// This client's own share has begun or ended.
  virtual void onSharingStateChanged(const KtSharingState_tag&) {}
  /// The answer to `calloutLegacyDevice`.
  virtual void onCalloutLegacyDeviceResult(bool /*succeeded*/, const std::string& /*address*/) {}
  /// A call that `dialoutRequest` asked for didn't come about.
  virtual void onDialoutFailed(const std::string& /*phoneNumber*/) {}
  /// The answers to `getVideoAddressListRequest`, `getCountryCodesListRequest` and `speechLangGetRequest`. Their
  /// failures come through `onAsyncError`.
  virtual void onVideoAddressList(const std::vector<KtVideoAddress_tag>&) {}
  virtual void onCountryCodesList(const std::vector<KtCountryCode_tag>&, std::int32_t /*ownCountryIndex*/) {}
  virtual void onSpeechLangList(std::int32_t /*type*/, const std::vector<KtSpeechLang_tag>& /*source*/,
                                const std::vector<KtSpeechLang_tag>& /*translation*/) {}
  /// The transcriptions that run in the meeting.
  virtual void onTranscribeStateListInfo(const KtTranscribeStateList&) {}
  /// Transcribed texts and operations, oldest first.
  virtual void onTranscribeRelatedInfo(const KtTranscribeRelatedInfo&) {}
  /// Another participant asks for an operation on this one's transcription.
  virtual void onTranscribeOperateRequest(const KtTranscribeOperateRequest_tag&) {}
  /// An operation on a transcription has been carried out.
  virtual void onTranscribeOperateInfo(const KtTranscribeOperateInfo_tag&) {}
  /// The client waits in the lobby, without a time limit. `onJoinedConference` or `onJoinConferenceFailed` follows.
  virtual void onJoinToLobbySuccess() {}
  /// Somebody waits in the lobby (answer with `acceptJoinConference`), has given up, or has been decided on.
  virtual void onConfirmJoinParticipant(const KtJoinParticipantRequest_tag&) {}
  virtual void onCancelJoinParticipant(const KtJoinParticipantResult_tag&) {}
  virtual void onResultJoinParticipant(const KtJoinParticipantResult_tag&) {}
  /// The meeting says that a participant has begun or ceased to share.
  virtual void onPublishSharingStarted(const DovanPublishSharingState_tag&) {}
  virtual void onPublishSharingStopped(const DovanPublishSharingState_tag&) {}
  /// Another participant mutes or unmutes this one. The engine has seen to a camera or microphone already, also by
  /// switching it on: show that to the person. A speaker is left to the application.
  virtual void onRemoteMuteOperation(const KtRemoteMuteOperation_tag&) {}
  /// Another participant's cursor over a share.
  virtual void onOverlayCursorShown(const DovanRcvOverlayCursor_tag&) {}
  virtual void onOverlayCursorMoved(const DovanRcvOverlayCursor_tag&) {}
  virtual void onOverlayCursorHidden(const std::string& /*participantId*/) {}
  /// Whether this client is the one whose share the meeting sees.
  virtual void onSharingActive() {}
  virtual void onSharingInactive() {}
  /// The signalling connection is lost and being brought back. `onReconnectConference` or `onLeavedConference` follows,
  /// and during a join its outcome.
  virtual void onReconnectRunning() {}
};

/// A chat entry outlives the call that brings it: until the signalling connection is lost (`onReconnectRunning`) or the
/// meeting ends. Only when a chat grows beyond 64 MB do its oldest entries go earlier, each time a new one arrives.
class KTLITE_API IChatEventSink {
 public:
  virtual ~IChatEventSink() = default;

  /// A message has arrived.
  virtual void onChatMessageAdded(const KtChatLog_tag* /*message*/) {}
  /// The whole chat so far, after joining and after each reconnection.
  virtual void onChatLogUpdated(const KtChatLog_tag* const* /*first*/, int /*count*/) {}
};

class KTLITE_API IAudioEnergyEventSink {
 public:
  virtual ~IAudioEnergyEventSink() = default;

  /// Many times a second after `changeIsSelfMicrophoneAudioEnergyEnabled(true)`, while a meeting has the microphone
  /// open. `energy` is the sample's.
  virtual void onLocalMicrophoneAudioEnergy(const ovra5::core::conference::LocalMicrophoneAudioEnergy& /*sample*/,
                                            int /*energy*/) {}
};

class KTLITE_API ITranslationEventSink {
 public:
  virtual ~ITranslationEventSink() = default;

  /// Live translation has failed and ended. Wait some seconds before starting it again, since the whole meeting is told
  /// of each failure.
  virtual void onTranslationError(const KtErrorInfo_tag&) {}
};
