// The requests of a ConferenceClient, a row for each.
#pragma once

#include "src/conference/outgoingrequest.h"

namespace ovra5::requests {

inline constexpr auto Asks = RequestSpec::Asks, Tells = RequestSpec::Tells;
inline constexpr RequestSpec::Refusal Status{true, "Message Send Status NG.", "Message Send Error."};
inline constexpr RequestSpec::Refusal Connection{false, "Conference Connect State is Non [SENDMSG_OK].", "Send Error."};
inline constexpr RequestSpec::Refusal Quiet{false, nullptr, "Send Error."};

// clang-format off
inline constexpr RequestSpec
  acceptJoin      {"acceptJoinConference",         "AcceptJoinParticipant", nullptr,  Asks,  Connection, 40011, 314500},
  reject          {"RejectParticipant",            "RejectParticipant",     nullptr,  Tells, Status,     40009, 312100},
  lock            {"LockConference",               "LockConference",        "",       Tells, Status,     40010, 312200},
  rename          {"UpdateConferenceName",         "UpdateConferenceName",  "",       Tells, Status,     40011, 312300,
                   "updateConferenceName"},
  remoteMute      {"participantRemoteMuteRequest", "ParticipantRemoteMute", "system", Asks,  Connection, 41021, 315400},
  chat            {"SendMessage",                  "SendMessage",           nullptr,  Tells, Quiet,      40007, 311900},
  free            {"sendMessageToConference",      nullptr,                 nullptr,  Tells, Status,     40011, 314000},
  dialout         {"dialoutRequest",               "Dialout",               "system", Asks,  Quiet,      40011, 314100},
  dialoutCancel   {"dialoutCancelRequest",         "DialoutCancel",         "system", Asks,  Quiet,      40011, 314200},
  startRecord     {"requestStartRecord",           "RequestStartRecord",    "system", Asks,  Status,     40011, 312500},
  stopRecord      {"stopRecord",                   "StopRecord",            "system", Asks,  Status,     40011, 312600},
  cancelRecord    {"cancelRecord",                 "CancelRecord",          "system", Asks,  Status,     40011, 312700},
  startEnquete    {"RequestStartEnquete",          "RequestStartEnquete",   "system", Asks,  Quiet,      40011, 313300},
  answerEnquete   {"AnswerEnquete",                "AnswerEnquete",         nullptr,  Asks,  Quiet,      40011, 313700},
  pauseEnquete    {"pauseEnquete",                 "PauseEnquete",          "system", Asks,  Quiet,      40011, 313400},
  resumeEnquete   {"resumeEnquete",                "ResumeEnquete",         "system", Asks,  Quiet,      40011, 313500},
  finishEnquete   {"finishEnquete",                "FinishEnquete",         "system", Asks,  Quiet,      40011, 313600},
  noticeAnswer    {"NoticeAnswerEnquete",          "NoticeAnswerEnquete",   "system", Asks,  Quiet,      40011, 313800},
  noticeClose     {"noticeAnswerClose",            "NoticeAnswerClose",     "system", Asks,  Quiet,      40011, 313900},
  transcribeText  {"transcribeMessageRequest",     "TranscribeMessage",     nullptr,  Tells, Connection, 40011, 314400},
  transcribe      {"transcribeOperateRequest",     "TranscribeOperate",     nullptr,  Asks,  Connection, 40011, 314300},
  willStartSharing{"willStartSharingRequest",      "WillStartSharing",      nullptr,  Asks,  Connection, 40011, 315400,
                   "willStartSharing"},
  willStopSharing {"willStopSharingRequest",       "WillStopSharing",       nullptr,  Asks,  Connection, 40011, 315500,
                   "willStopSharing"},
  publishList     {"getPublishListRequest",        "GetPublishList",        nullptr,  Asks,  Connection, 40011, 316100,
                   "getPublishList"},
  startDesktop    {"startDesktopSharing",          "StartDesktopSharing",   "system", Tells, Status,     40011, 312800},
  stopDesktop     {"stopDesktopSharing",           "StopDesktopSharing",    "system", Tells, Status,     40011, 312900},
  requestPointing {"requestRemotePointing",        "RequestRemotePointing", nullptr,  Asks,  Status,     40011, 313000},
  pointing        {"remotePointing",               "RemotePointing",        nullptr,  Asks,  Status,     40011, 313100},
  releasePointing {"releaseRemotePointing",        "ReleaseRemotePointing", nullptr,  Asks,  Status,     40011, 313200},
  showCursor      {"showOverlayCursorRequest",     "ShowOverlayCursor",     "system", Asks,  Connection, 41021, 315600},
  moveCursor      {"moveOverlayCursorRequest",     "MoveOverlayCursor",     "system", Asks,  Connection, 41021, 315700},
  hideCursor      {"hideOverlayCursorRequest",     "HideOverlayCursor",     "system", Asks,  Connection, 41021, 315800};
// clang-format on

}  // namespace ovra5::requests
