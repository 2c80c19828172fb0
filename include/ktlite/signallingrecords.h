// What the meeting's signalling session tells: participants, conference status, chat, surveys, shares, transcription.
// Text members of type const char* are UTF-8, never null, and live as long as the record that carries them.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <variant>
#include <vector>

// ---- participants

/// What one participant may do: a 32-bit set per area.
struct KtPermissions_tag {
  std::uint32_t conferenceOperation = 0, quickEnquete = 0, sharing = 0;
  std::uint32_t cameraDevice = 0, microphoneDevice = 0, speakerDevice = 0;
  std::uint32_t roomSetting = 0, whiteboard = 0, feature = 0;
};

enum KtMutedState : std::int32_t { KT_MUTED_FALSE, KT_MUTED_TRUE, KT_MUTED_UNKNOWN };

/// What a participant has told the others of its devices.
struct KtParticipantStatus_tag {
  std::int32_t cameraMuted = KT_MUTED_UNKNOWN;
  std::int32_t microphoneMuted = KT_MUTED_UNKNOWN;
};

enum KtUserRole : std::int32_t { KT_ROLE_SUPERVISOR, KT_ROLE_STAFF, KT_ROLE_USER, KT_ROLE_CUSTOMER };

/// One participant. In a record from the client, `status` and `permissions` are never null.
struct KtParticipantInfo_tag {
  const char* participantId = "";
  const char* displayName = "";
  const char* phoneNumber = "";
  const KtParticipantStatus_tag* status = nullptr;
  const KtPermissions_tag* permissions = nullptr;
  std::int32_t userRole = KT_ROLE_USER;
};

/// A participant as the lookups of a client return it: a value that the caller owns.
struct KtParticipantWrapper_tag {
  std::string participantID;
  std::string displayName;
  std::string phoneNumber;
  std::int32_t cameraMuted = KT_MUTED_UNKNOWN;
  std::int32_t microphoneMuted = KT_MUTED_UNKNOWN;
  KtPermissions_tag permissions;
  std::int32_t userRole = KT_ROLE_USER;
};

// ---- conference status

/// The meeting as a whole. Each "previous" member holds the value before the last update, each "Changed" member tells
/// whether that update changed it; in the status of a join everything counts as changed. Times are the service's own
/// numbers, 0 when it gave none.
struct KtConferenceStatus_tag {
  const char* conferenceName = "";
  const char* roomName = "";
  const char* conferenceURL = "";
  const char* conferencePinCode = "";
  const char* documentSender = "";
  const char* sipAddress = "";
  const char* h323Address = "";
  const char* teleConferenceURL = "";
  const char* teleConferencePasscode = "";
  std::int32_t recordStartOperate = 0;  ///< 0 not told, 1 manual, 2 automatic
  const char* recordStartDisplayName = "";
  const char* recordStartParticipantId = "";
  std::int32_t recordStopOperate = 0;
  const char* recordStopDisplayName = "";
  const char* recordStopParticipantId = "";
  std::int64_t conferenceStartTime = 0;
  std::int64_t conferenceEndTime = 0;
  std::int64_t remainTime = 0;  ///< zero or less when the meeting runs over
  std::int64_t pastTime = 0;
  std::int64_t nextConferenceStartTime = 0;
  std::int64_t nextConferenceEndTime = 0;
  std::int64_t maintenanceStartTime = 0;
  std::int64_t maintenanceRemainTime = 0;
  std::int64_t maintenanceEndTime = 0;
  bool bandwidthLimited = false;
  std::int32_t upStreamBandwidth = 0;
  std::int32_t downStreamBandwidth = 0;
  std::int32_t videoQuality = 0;
  bool isReserved = false;
  bool isRecording = false;
  bool isLocked = false;  ///< told by updates alone
  bool allowRecord = false;
  std::int32_t autoRecord = 0;       ///< 0 off, 1 automatic, 2 forced
  std::int32_t enqueteSaveMode = 3;  ///< 0, 1 or 2; 3 not told
  const char* previousConferenceName = "";
  const char* previousDocumentSender = "";
  std::int64_t previousRemainTime = 0;
  std::int64_t previousConferenceEndTime = 0;
  std::int64_t previousNextConferenceStartTime = 0;
  std::int64_t previousNextConferenceEndTime = 0;
  std::int64_t previousMaintenanceStartTime = 0;
  std::int64_t previousMaintenanceRemainTime = 0;
  std::int64_t previousMaintenanceEndTime = 0;
  bool previousIsRecording = false;
  bool previousIsLocked = false;
  bool conferenceNameChanged = true;
  bool documentSenderChanged = true;
  bool remainTimeChanged = true;
  bool conferenceEndTimeChanged = true;
  bool nextConferenceStartTimeChanged = true;
  bool nextConferenceEndTimeChanged = true;
  bool maintenanceStartTimeChanged = true;
  bool maintenanceRemainTimeChanged = true;
  bool maintenanceEndTimeChanged = true;
  bool isRecordingChanged = true;
  bool isLockedChanged = true;
};

/// The bandwidth that the meeting's administrator imposes.
struct KtSpecifiedBandwidth_tag {
  bool specifiedByAdmin = false;
  std::int32_t upStreamBandwidth = 0;    ///< kbps
  std::int32_t downStreamBandwidth = 0;  ///< kbps
  std::int32_t videoQuality = 0;
};

/// A meeting just joined or joined again; valid during the call that hands it over.
struct KtJoinedConferenceInfo_tag {
  const KtConferenceStatus_tag* conferenceStatus = nullptr;
  const KtParticipantInfo_tag* const* participants = nullptr;  ///< the others, without this client
  std::uint32_t participantCount = 0;
  const KtParticipantInfo_tag* selfParticipant = nullptr;  ///< null when the service's list lacks this client
};

// ---- lobby

/// Somebody waits in the lobby; the answer names them by the token.
struct KtJoinParticipantRequest_tag {
  std::string displayName;
  std::string token;
};

enum KtJoinAnswer : std::int32_t { KT_JOIN_ALLOWED, KT_JOIN_DENIED, KT_JOIN_OTHER_ANSWER };

/// The answer to somebody in the lobby. When it is sent, whatever isn't KT_JOIN_ALLOWED denies.
struct KtJoinParticipantResult_tag {
  std::string displayName;
  std::string token;
  std::int32_t result = KT_JOIN_ALLOWED;
};

// ---- recording

enum KtRecordResult : std::int32_t { KT_RECORD_OTHER_RESULT, KT_RECORD_OK, KT_RECORD_FAILED, KT_RECORD_CANCELED };

/// What has become of a recording.
struct KtRecordStatus_tag {
  std::int32_t status = KT_RECORD_OTHER_RESULT;
  std::uint32_t reason = 0;  ///< the service's code
  bool autoRecording = false;
};

// ---- remote mute

enum KtRemoteMuteTarget : std::int32_t { KT_REMOTE_MUTE_CAMERA, KT_REMOTE_MUTE_MICROPHONE, KT_REMOTE_MUTE_SPEAKER };

/// Mutes or unmutes one device of other participants.
struct KtRemoteMuteRequest_tag {
  std::int32_t device = KT_REMOTE_MUTE_CAMERA;
  bool mute = true;
  std::vector<std::string> targetList;  ///< participant ids
};

/// The same as it reaches a participant.
struct KtRemoteMuteOperation_tag {
  std::string displayName;  ///< of who asks for it
  std::int32_t device = KT_REMOTE_MUTE_CAMERA;
  bool mute = true;
};

// ---- chat

/// One chat message.
struct KtChatLog_tag {
  const char* message = "";
  const char* from = "";  ///< participant id
  const char* displayName = "";
  std::int64_t timestamp = 0;
  bool isOwnMessage = false;
};

// ---- quick surveys

/// The question of a survey.
struct KtEnqueteInfo_tag {
  std::string title;
  std::string question;
  std::int32_t questionType = 1;  ///< 1, 2 or 3; only the choices of type 3 have labels
};

/// A choice of a question that was received.
struct KtEnqueteAttributeLabel_tag {
  std::string label;
  std::int32_t sortNumber = 0;
};

/// A choice of a survey that is to be started.
struct KtEnqueteAttribute_tag {
  std::string attributeID;
  std::string label;
  std::string sort;
};

/// The own answer.
struct KtEnqueteAnswer_tag {
  std::string answer;
  std::string inputData;  ///< free text that goes with it
};

/// Somebody's answer, in the results.
struct KtEnqueteAnswerDetail_tag {
  std::string participantId;
  std::string displayName;
  std::string answer;
  std::string inputData;
};

/// Somebody who hasn't answered.
struct KtEnqueteUnanswered_tag {
  std::string participantId;
  std::string displayName;
};

// ---- shares

enum class SharingType : std::int32_t { Application, Desktop, ExApplication };

/// One share as the meeting knows it.
struct DovanPublishSharingState_tag {
  std::string displayName;
  std::string participantId;
  SharingType type = SharingType::Application;
  bool isSelf = false;
  bool isFromStartSharing = false;  ///< told by a start or stop event, not by a publish list
};

/// The cursor that a participant shows over its share; the position is passed on as that participant gave it.
struct DovanRcvOverlayCursor_tag {
  std::string participantId;
  double x = 0, y = 0;
};

// ---- transcription

/// One transcription: who speaks in which language, and for whom it is translated into which. The codes are the
/// service's.
struct KtTranscribeState_tag {
  const char* fromDisplayName = "";
  const char* fromParticipantId = "";
  const char* fromVCode = "";
  const char* fromMCode = "";
  bool fromRightToLeft = false;
  const char* toDisplayName = "";
  const char* toParticipantId = "";
  const char* toVCode = "";
  const char* toMCode = "";
  bool toRightToLeft = false;
};
using KtTranscribeStateList = std::map<std::string, const KtTranscribeState_tag*>;  ///< by `toParticipantId`

/// Operations are 0, 1 and 2. The meaning of 0 and 2 is between the service and the application.
enum KtTranscribeOperation : std::int32_t { KT_TRANSCRIBE_STOP = 1, KT_TRANSCRIBE_UNKNOWN = 3 };

/// An operation on a transcription that somebody asks for.
struct KtTranscribeOperateRequest_tag : KtTranscribeState_tag {
  std::int32_t operation = KT_TRANSCRIBE_UNKNOWN;
};

/// One that has taken place. In the list of earlier operations its participant ids are empty.
struct KtTranscribeOperateInfo_tag : KtTranscribeOperateRequest_tag {
  std::int64_t timestamp = 0;
};

/// What somebody said, and its translation.
struct KtTranscribeSpeech_tag {
  std::int64_t timestamp = 0;
  const char* displayName = "";
  const char* fromMessage = "";
  bool fromRightToLeft = false;
  const char* toMessage = "";
  bool toRightToLeft = false;
};

/// Earlier operations and texts, oldest first.
using KtTranscribeRelatedInfo =
    std::vector<std::variant<const KtTranscribeOperateInfo_tag*, const KtTranscribeSpeech_tag*>>;

/// A transcribed text to distribute, with its translation.
struct DovanTransMessageRequestInfo_tag {
  struct Side {
    std::string message, vCode, mCode;
    bool isWritingDirectionRightToLeft = false;
  };
  Side from, to;
};
using KtTranscribeMessage_tag = DovanTransMessageRequestInfo_tag;

/// An operation on a participant's transcription; it is addressed to the to-side's participant.
struct DovanTransOperateRequestInfo_tag {
  struct Side {
    std::string participantId, vCode, mCode;
    bool isWritingDirectionRightToLeft = false;
  };
  std::int32_t operation = 0;  ///< see KtTranscribeOperation
  Side from, to;
};
using KtTranscribeOperate_tag = DovanTransOperateRequestInfo_tag;
