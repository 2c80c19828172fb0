// The requests of a ConferenceClient, a row for each.
#pragma once

#include "src/conference/outgoingrequest.h"

namespace ovra5::requests {

inline constexpr auto Numbered = RequestSpec::Way::Numbered;
inline constexpr auto Plain = RequestSpec::Way::Plain;
inline constexpr auto Unlogged = RequestSpec::Way::Unlogged;

// How a request is refused when it can't be sent. Status checks the session's status first, Socket the connection.
// Quiet is Socket without a line in the log about the status.
inline constexpr RequestSpec::Refusal Status{true, "Message Send Status NG.", "Message Send Error."};
inline constexpr RequestSpec::Refusal Socket{false, "Conference Connect State is Non [SENDMSG_OK].", "Send Error."};
inline constexpr RequestSpec::Refusal Quiet{false, nullptr, "Send Error."};

// clang-format off
inline constexpr RequestSpec
  acceptJoin     {"acceptJoinConference",         "AcceptJoinParticipant", nullptr,  Numbered, Socket, {40011, 314500}},
  reject         {"RejectParticipant",            "RejectParticipant",     nullptr,  Unlogged, Status, {40009, 312100}},
  lock           {"LockConference",               "LockConference",        "",       Unlogged, Status, {40010, 312200}},
  rename         {"UpdateConferenceName",         "UpdateConferenceName",  "",       Unlogged, Status, {40011, 312300},
                  "updateConferenceName", "updateConferenceName"},
  remoteMute     {"participantRemoteMuteRequest", "ParticipantRemoteMute", "system", Numbered, Socket, {41021, 315400}},
  chat           {"SendMessage",                  "SendMessage",           nullptr,  Unlogged, Quiet,  {40007, 311900}},
  composed       {"sendMessageToConference",      nullptr,                 nullptr,  Plain,    Status, {40011, 314000}},
  dialout        {"dialoutRequest",               "Dialout",               "system", Numbered, Quiet,  {40011, 314100}},
  dialoutCancel  {"dialoutCancelRequest",         "DialoutCancel",         "system", Numbered, Quiet,  {40011, 314200}},
  startRecord    {"requestStartRecord",           "RequestStartRecord",    "system", Numbered, Status, {40011, 312500}},
  stopRecord     {"stopRecord",                   "StopRecord",            "system", Numbered, Status, {40011, 312600}},
  cancelRecord   {"cancelRecord",                 "CancelRecord",          "system", Numbered, Status, {40011, 312700}},
  startEnquete   {"RequestStartEnquete",          "RequestStartEnquete",   "system", Numbered, Quiet,  {40011, 313300}},
  answerEnquete  {"AnswerEnquete",                "AnswerEnquete",         nullptr,  Numbered, Quiet,  {40011, 313700}},
  pauseEnquete   {"pauseEnquete",                 "PauseEnquete",          "system", Numbered, Quiet,  {40011, 313400}},
  resumeEnquete  {"resumeEnquete",                "ResumeEnquete",         "system", Numbered, Quiet,  {40011, 313500}},
  finishEnquete  {"finishEnquete",                "FinishEnquete",         "system", Numbered, Quiet,  {40011, 313600}},
  noticeAnswer   {"NoticeAnswerEnquete",          "NoticeAnswerEnquete",   "system", Numbered, Quiet,  {40011, 313800}},
  noticeClose    {"noticeAnswerClose",            "NoticeAnswerClose",     "system", Numbered, Quiet,  {40011, 313900}},
  transcribeText {"transcribeMessageRequest",     "TranscribeMessage",     nullptr,  Plain,    Socket, {40011, 314400}},
  transcribe     {"transcribeOperateRequest",     "TranscribeOperate",     nullptr,  Numbered, Socket, {40011, 314300}},
  willStart      {"willStartSharingRequest",      "WillStartSharing",      nullptr,  Numbered, Socket, {40011, 315400},
                  "willStartSharing"},
  willStop       {"willStopSharingRequest",       "WillStopSharing",       nullptr,  Numbered, Socket, {40011, 315500},
                  "willStopSharing"},
  publishList    {"getPublishListRequest",        "GetPublishList",        nullptr,  Numbered, Socket, {40011, 316100},
                  "getPublishList"},
  startDesktop   {"startDesktopSharing",          "StartDesktopSharing",   "system", Plain,    Status, {40011, 312800}},
  stopDesktop    {"stopDesktopSharing",           "StopDesktopSharing",    "system", Plain,    Status, {40011, 312900}},
  requestPointing{"requestRemotePointing",        "RequestRemotePointing", nullptr,  Numbered, Status, {40011, 313000}},
  pointing       {"remotePointing",               "RemotePointing",        nullptr,  Numbered, Status, {40011, 313100}},
  releasePointing{"releaseRemotePointing",        "ReleaseRemotePointing", nullptr,  Numbered, Status, {40011, 313200}},
  showCursor     {"showOverlayCursorRequest",     "ShowOverlayCursor",     "system", Numbered, Socket, {41021, 315600}},
  moveCursor     {"moveOverlayCursorRequest",     "MoveOverlayCursor",     "system", Numbered, Socket, {41021, 315700}},
  hideCursor     {"hideOverlayCursorRequest",     "HideOverlayCursor",     "system", Numbered, Socket, {41021, 315800}};
// clang-format on

}  // namespace ovra5::requests
