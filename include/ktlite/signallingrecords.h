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

/// Mute states: 0 not muted, 1 muted, 2 not known.
struct KtParticipantStatus_tag {
  std::int32_t cameraMuted = 2;
  std::int32_t microphoneMuted = 2;
};

enum KtUserRole : std::int32_t { KT_ROLE_SUPERVISOR, KT_ROLE_STAFF, KT_ROLE_USER, KT_ROLE_CUSTOMER };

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
  std::int32_t cameraMuted = 2;
  std::int32_t microphoneMuted = 2;
  KtPermissions_tag permissions;
  std::int32_t userRole = KT_ROLE_USER;
};

// ---- conference status

/// The meeting as a whole. Each "previous" member holds the value before the last update, each "Changed" member tells
/// whether that update changed it.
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
  std::int64_t remainTime = 0;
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
  bool isLocked = false;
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
  const KtParticipantInfo_tag* selfParticipant = nullptr;
};

struct KtJoinParticipantRequest_tag {
  std::string displayName;
  std::string token;
};

struct KtJoinParticipantResult_tag {
  std::string displayName;
  std::string token;
  std::int32_t result = 0;  ///< 0 allow, 1 deny, 2 another answer
};

struct KtRecordStatus_tag {
  std::int32_t status = 0;  ///< 1 OK, 2 failed, 3 cancelled, 0 another answer
  std::uint32_t reason = 0;
  bool autoRecording = false;
};

// ---- remote mute: device 0 camera, 1 microphone, 2 speaker

struct KtRemoteMuteRequest_tag {
  std::int32_t device = 0;
  bool mute = true;
  std::vector<std::string> targetList;  ///< participant ids
};

struct KtRemoteMuteOperation_tag {
  std::string displayName;
  std::int32_t device = 0;
  bool mute = true;
};

// ---- chat

struct KtChatLog_tag {
  const char* message = "";
  const char* from = "";
  const char* displayName = "";
  std::int64_t timestamp = 0;
  bool isOwnMessage = false;
};

// ---- quick surveys

struct KtEnqueteInfo_tag {
  std::string title;
  std::string question;
  std::int32_t questionType = 1;  ///< 1, 2 or 3
};

struct KtEnqueteAttributeLabel_tag {
  std::string label;
  std::int32_t sortNumber = 0;
};

struct KtEnqueteAttribute_tag {
  std::string attributeID;
  std::string label;
  std::string sort;
};

struct KtEnqueteAnswer_tag {
  std::string answer;
  std::string inputData;
};

struct KtEnqueteAnswerDetail_tag {
  std::string participantId;
  std::string displayName;
  std::string answer;
  std::string inputData;
};

struct KtEnqueteUnanswered_tag {
  std::string participantId;
  std::string displayName;
};

// ---- shares

enum class SharingType : std::int32_t { Application, Desktop, ExApplication };

struct DovanPublishSharingState_tag {
  std::string displayName;
  std::string participantId;
  SharingType type = SharingType::Application;
  bool isSelf = false;
  bool isFromStartSharing = false;  ///< told by a start or stop event, not by a publish list
};

struct DovanRcvOverlayCursor_tag {
  std::string participantId;
  double x = 0, y = 0;
};

// ---- transcription

struct KtTranscribeSide_tag {
  const char* displayName = "";
  const char* participantId = "";
  const char* vCode = "";
  const char* mCode = "";
  bool isWritingDirectionRightToLeft = false;
};

/// One running transcription.
struct KtTranscribeState_tag {
  KtTranscribeSide_tag from, to;
};
using KtTranscribeStateList = std::map<std::string, const KtTranscribeState_tag*>;  ///< by the to-side's participant

struct KtTranscribeOperateRequest_tag {
  std::int32_t operation = 3;  ///< 0, 1 or 2; 3 anything else
  KtTranscribeSide_tag from, to;
};

struct KtTranscribeOperateInfo_tag {
  std::int64_t timestamp = 0;
  std::int32_t operation = 3;
  KtTranscribeSide_tag from, to;  ///< in the log of earlier operations without participant ids
};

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
    std::string participantID, vCode, mCode;
    bool isWritingDirectionRightToLeft = false;
  };
  std::int32_t operation = 0;
  Side from, to;
};
using KtTranscribeOperate_tag = DovanTransOperateRequestInfo_tag;
