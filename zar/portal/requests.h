// The requests that a signed-in user makes of the portal. The generated record is the command:
//
//   ZarPortalSessionPost(session, ZarPortalUserProtocolLockRoomRequest{.roomID = id, .moderatorPIN = pin},
//                        [](ZarPortalStatus status, const auto* response) { … });
//
// The response is there exactly when the status is Ok, and lives as long as the call.
#pragma once

#include <functional>
#include <utility>

#include "zar/portal/guest.xsd.h"
#include "zar/portal/session.h"
#include "zar/portal/user.xsd.h"

// The macro below pastes these names into the record names too, so User must match the "User" in
// ZarPortalUserProtocol.
enum class ZarPortalWebService { User, Guest, General, CAC };

struct ZarPortalRequestRow {
  ZarPortalWebService service{};
  const xml::Type* response = nullptr;
  // Not unique: muteAudio and muteAudioLocal are both 30, so it can't serve as a key for a
  // request.
  int kind = 0;  ///< its number in the log
  const char* action = "";
  bool isForGuests = false;    ///< otherwise a guest gets NotForGuests
  bool mayLogOut = true;       ///< when the portal or the web proxy refuses the credentials
  // Applied when a ZarPortalMessage is built, not when it is sent.
  bool sendsEmptyPin = false;  ///< otherwise an empty moderator PIN is left out
  ZarPortalStatus unreadable = ZarPortalStatus::AnswerNotParsed;  ///< for an answer that is none to this request
  bool readsFaults = true;    ///< otherwise every refusal but 401 is an UnexpectedAnswer
  bool opensSession = false;  ///< follows a redirect, and tells 503 from other refusals
  bool triesTls = false;      ///< once, when the portal is unavailable in plain
  bool isAnonymous = false;
  // Turned off for requests where a second arrival would act again, such as creating another room
  // or inviting someone twice.
  bool isRepeatable = true;  ///< otherwise it must not arrive twice (see http::Request)
};

/// Has `Response` and `row` for every request that can be sent.
template <class Request>
struct ZarPortalRequest;

// Specialises ZarPortalRequest for one record. User with LockRoomRequest gives
// ZarPortalUserProtocolLockRoomRequest, with the response type built the same way. Further fields
// of the row go at the end; without them a trailing comma remains, which the braces allow. The
// primary template has no definition, so a request without a row doesn't compile.
#define ZAR_PORTAL_REQUEST(Service, RequestName, ResponseName, number, soapAction, ...) \
  template <>                                                                           \
  struct ZarPortalRequest<ZarPortal##Service##Protocol##RequestName> {                  \
    using Response = ZarPortal##Service##Protocol##ResponseName;                        \
    static constexpr ZarPortalRequestRow row{.service = ZarPortalWebService::Service,   \
                                             .response = &Response::xmlType,            \
                                             .kind = number,                            \
                                             .action = soapAction,                      \
                                             __VA_ARGS__};                              \
  }

// Lecture mode
ZAR_PORTAL_REQUEST(User, StartLectureModeRequest, StartLectureModeResponse, 12, "startLectureMode",
                   .sendsEmptyPin = true);
// With .sendsEmptyPin a missing PIN is sent as an empty one as well, not just a PIN that was given
// empty.
ZAR_PORTAL_REQUEST(User, StopLectureModeRequest, StopLectureModeResponse, 13, "stopLectureMode", .sendsEmptyPin = true);
ZAR_PORTAL_REQUEST(User, SetPresenterRequest, SetPresenterResponse, 14, "setPresenter", .sendsEmptyPin = true);
ZAR_PORTAL_REQUEST(User, RemovePresenterRequest, RemovePresenterResponse, 15, "removePresenter", .sendsEmptyPin = true);
ZAR_PORTAL_REQUEST(User, DismissRaisedHandRequest, DismissRaisedHandResponse, 18, "dismissRaisedHand",
                   .sendsEmptyPin = true);
// The action is a literal of its own and may differ from the record's name, as "Hands" does here.
// Renaming a record doesn't change what it says.
ZAR_PORTAL_REQUEST(User, DismissAllRaisedHandRequest, DismissAllRaisedHandResponse, 19, "dismissAllRaisedHands",
                   .sendsEmptyPin = true);

// Moderation
ZAR_PORTAL_REQUEST(User, MuteAudioRequest, MuteAudioResponse, 30, "muteAudio");
// The local variant shares its number with muteAudio but is answered by a
// ParticipantStatusResponse, so the completion gets another type.
ZAR_PORTAL_REQUEST(User, MuteAudioLocalRequest, ParticipantStatusResponse, 30, "muteAudioLocal");
ZAR_PORTAL_REQUEST(User, UnmuteAudioRequest, UnmuteAudioResponse, 31, "unmuteAudio");
ZAR_PORTAL_REQUEST(User, MuteAudioServerAllRequest, MuteAudioServerAllResponse, 32, "muteAudioServerAll");
ZAR_PORTAL_REQUEST(User, MuteAudioClientAllRequest, MuteAudioClientAllResponse, 33, "muteAudioClientAll");
ZAR_PORTAL_REQUEST(User, StopVideoRequest, StopVideoResponse, 34, "stopVideo");
ZAR_PORTAL_REQUEST(User, MuteVideoLocalRequest, ParticipantStatusResponse, 34, "muteVideoLocal");
ZAR_PORTAL_REQUEST(User, StartVideoRequest, StartVideoResponse, 35, "startVideo");
ZAR_PORTAL_REQUEST(User, MuteVideoServerAllRequest, MuteVideoServerAllResponse, 36, "muteVideoServerAll");
ZAR_PORTAL_REQUEST(User, MuteVideoClientAllRequest, MuteVideoClientAllResponse, 37, "muteVideoClientAll");
// An answer with a missing or empty conference id reaches the completion as AnswerNotParsed,
// without a response.
ZAR_PORTAL_REQUEST(User, GetConferenceIDRequest, GetConferenceIDResponse, 38, "getConferenceID");
ZAR_PORTAL_REQUEST(User, LeaveConferenceRequest, LeaveConferenceResponse, 39, "leaveConference");
ZAR_PORTAL_REQUEST(User, DisconnectConferenceAllRequest, DisconnectConferenceAllResponse, 40,
                   "disconnectConferenceAll");
// A refusal of this call leaves the user signed in, unlike a refusal of the moderation requests
// above it.
ZAR_PORTAL_REQUEST(User, CancelOutboundCallRequest, CancelOutboundCallResponse, 56, "cancelOutboundCall",
                   .mayLogOut = false, .sendsEmptyPin = true);

// Rooms. The session says by itself whether it wants an invitation in HTML, where the portal is too old for that.
ZAR_PORTAL_REQUEST(User, DeleteRoomRequest, DeleteRoomResponse, 24, "deleteRoom");
// Not repeatable, since a second arrival could schedule a second room. The session overwrites
// returnHtmlContent, whatever the caller has set.
ZAR_PORTAL_REQUEST(User, CreateScheduledRoomRequest, CreateScheduledRoomResponse, 25, "createScheduledRoom",
                   .isRepeatable = false);
ZAR_PORTAL_REQUEST(User, CreateRoomPINRequest, CreateRoomPINResponse, 41, "createRoomPIN");
// Unlike createRoomPIN just above, a refusal here doesn't log the user out.
ZAR_PORTAL_REQUEST(User, CreateRoomURLRequest, CreateRoomURLResponse, 42, "createRoomURL", .mayLogOut = false);
ZAR_PORTAL_REQUEST(User, CreateWebcastPINRequest, CreateWebcastPINResponse, 43, "createWebcastPIN");
ZAR_PORTAL_REQUEST(User, CreateWebcastURLRequest, CreateWebcastURLResponse, 44, "createWebcastURL");
ZAR_PORTAL_REQUEST(User, CreateModeratorPINRequest, CreateModeratorPINResponse, 45, "createModeratorPIN");
ZAR_PORTAL_REQUEST(User, CreateModeratorURLRequest, CreateModeratorURLResponse, 46, "createModeratorURL");
ZAR_PORTAL_REQUEST(User, RemoveRoomPINRequest, RemoveRoomPINResponse, 47, "removeRoomPIN");
ZAR_PORTAL_REQUEST(User, RemoveRoomURLRequest, RemoveRoomURLResponse, 48, "removeRoomURL");
ZAR_PORTAL_REQUEST(User, RemoveWebcastPINRequest, RemoveWebcastPINResponse, 49, "removeWebcastPIN");
ZAR_PORTAL_REQUEST(User, RemoveWebcastURLRequest, RemoveWebcastURLResponse, 50, "removeWebcastURL");
ZAR_PORTAL_REQUEST(User, RemoveModeratorPINRequest, RemoveModeratorPINResponse, 51, "removeModeratorPIN");
ZAR_PORTAL_REQUEST(User, RemoveModeratorURLRequest, RemoveModeratorURLResponse, 52, "removeModeratorURL");
ZAR_PORTAL_REQUEST(User, LockRoomRequest, LockRoomResponse, 53, "lockRoom", .mayLogOut = false);
ZAR_PORTAL_REQUEST(User, UnlockRoomRequest, UnlockRoomResponse, 54, "unlockRoom", .mayLogOut = false);
ZAR_PORTAL_REQUEST(User, GetModeratorURLWithTokenRequest, GetModeratorURLWithTokenResponse, 66,
                   "getModeratorUrlWithToken", .mayLogOut = false);
// Both the content and the subject must be filled, otherwise the completion gets AnswerNotParsed.
ZAR_PORTAL_REQUEST(User, GetInviteContentRequest, GetInviteContentResponse, 67, "getInviteContent", .mayLogOut = false);

// Recording. The session chooses the recorder.
ZAR_PORTAL_REQUEST(User, StartRecordingRequest, StartRecordingResponse, 77, "startRecording", .isRepeatable = false);
ZAR_PORTAL_REQUEST(User, StopRecordingRequest, StopRecordingResponse, 78, "stopRecording");
ZAR_PORTAL_REQUEST(User, PauseRecordingRequest, PauseRecordingResponse, 79, "pauseRecording");
ZAR_PORTAL_REQUEST(User, ResumeRecordingRequest, ResumeRecordingResponse, 80, "resumeRecording");
// A good answer also updates the session: the prefix it yields goes into later startRecording
// requests unless the application has chosen one.
ZAR_PORTAL_REQUEST(User, GetRecordingProfilesRequest, GetRecordingProfilesResponse, 81, "getRecordingProfiles");

// The account
ZAR_PORTAL_REQUEST(User, UpdatePasswordRequest, UpdatePasswordResponse, 27, "updatePassword");
ZAR_PORTAL_REQUEST(User, AddToMyContactsRequest, AddToMyContactsResponse, 29, "addToMyContacts");
// Shares number 29 with addToMyContacts; only the action tells the two apart in a row.
ZAR_PORTAL_REQUEST(User, RemoveFromMyContactsRequest, RemoveFromMyContactsResponse, 29, "removeFromMyContacts");
ZAR_PORTAL_REQUEST(User, LogoutAllOtherSessionsRequest, LogoutAllOtherSessionsResponse, 60, "logoutAllOtherSessions",
                   .mayLogOut = false);
// The session keeps the type from the answer, compared without regard to case. A name other than
// "Admin" or "Operator" counts as an ordinary user, and an empty one is a failure.
ZAR_PORTAL_REQUEST(User, GetUserAccountTypeRequest, GetUserAccountTypeResponse, 82, "getUserAccountType");

// Behind the operations of directory.h
ZAR_PORTAL_REQUEST(User, SearchRequest, SearchResponse, 8, "search", .unreadable = ZarPortalStatus::UnexpectedAnswer);
/// The search, under the name that gives the user's own rooms.
struct ZarPortalUserProtocolGetOwnRoomRequest : ZarPortalUserProtocolSearchRequest {};
// Needs a record type of its own because rows are found by type. It inherits the fields of the
// search and shares its number and response, but has another action.
ZAR_PORTAL_REQUEST(User, GetOwnRoomRequest, SearchResponse, 8, "getOwnRoom",
                   .unreadable = ZarPortalStatus::UnexpectedAnswer);
ZAR_PORTAL_REQUEST(User, SearchMyContactsRequest, SearchMyContactsResponse, 9, "searchMyContacts",
                   .unreadable = ZarPortalStatus::UnexpectedAnswer);
ZAR_PORTAL_REQUEST(User, GetParticipantsRequest, GetParticipantsResponse, 10, "getParticipants",
                   .unreadable = ZarPortalStatus::UnexpectedAnswer);
ZAR_PORTAL_REQUEST(User, GetLectureModeParticipantsRequest, GetLectureModeParticipantsResponse, 11,
                   "getLectureModeParticipants", .unreadable = ZarPortalStatus::UnexpectedAnswer);
ZAR_PORTAL_REQUEST(User, RaiseHandRequest, RaiseHandResponse, 16, "raiseHand", .isForGuests = true);
// Raising a hand exists as a User and as a Guest record. These are different types, so each needs
// its row, though number and action agree.
ZAR_PORTAL_REQUEST(Guest, RaiseHandRequest, RaiseHandResponse, 16, "raiseHand", .isForGuests = true);
ZAR_PORTAL_REQUEST(User, UnraiseHandRequest, UnraiseHandResponse, 17, "unraiseHand", .isForGuests = true);
ZAR_PORTAL_REQUEST(Guest, UnraiseHandRequest, UnraiseHandResponse, 17, "unraiseHand", .isForGuests = true);
// Combines two exceptions: a refusal doesn't end the session, and an answer that doesn't fit is
// reported as UnexpectedAnswer instead of AnswerNotParsed.
ZAR_PORTAL_REQUEST(User, SearchByEntityIDRequest, SearchByEntityIDResponse, 20, "searchByEntityID", .mayLogOut = false,
                   .unreadable = ZarPortalStatus::UnexpectedAnswer);
ZAR_PORTAL_REQUEST(User, GetEntityByEntityIDRequest, GetEntityByEntityIDResponse, 21, "getEntityByEntityId",
                   .unreadable = ZarPortalStatus::UnexpectedAnswer);
ZAR_PORTAL_REQUEST(User, GetEntityDetailsByEntityIDRequest, GetEntityDetailsByEntityIDResponse, 22,
                   "getEntityDetailsByEntityID");
ZAR_PORTAL_REQUEST(User, CreatePublicRoomRequest, CreatePublicRoomResponse, 23, "createPublicRoom",
                   .isRepeatable = false);
ZAR_PORTAL_REQUEST(User, CreateTestcallRoomRequest, CreateTestcallRoomResponse, 26, "createTestCallRoom",
                   .isForGuests = true, .isRepeatable = false);
ZAR_PORTAL_REQUEST(Guest, CreateTestcallRoomRequest, CreateTestcallRoomResponse, 26, "createTestCallRoom",
                   .isForGuests = true, .isRepeatable = false);
// A second arrival could invite the same person again, so it isn't repeatable. An empty PIN is
// sent along, and a refusal leaves the user signed in.
ZAR_PORTAL_REQUEST(User, InviteToConferenceRequest, InviteToConferenceResponse, 55, "inviteToConference",
                   .mayLogOut = false, .sendsEmptyPin = true, .isRepeatable = false);
// Open to guests although it is a User request, so a guest doesn't get NotForGuests for it.
ZAR_PORTAL_REQUEST(User, GetEntityByRoomKeyRequest, GetEntityByRoomKeyResponse, 58, "getEntityByRoomKey",
                   .isForGuests = true, .mayLogOut = false);
ZAR_PORTAL_REQUEST(User, SearchMembersRequest, SearchMembersResponse, 64, "searchMembers", .mayLogOut = false);
ZAR_PORTAL_REQUEST(User, SearchRoomsRequest, SearchRoomsResponse, 65, "searchRooms", .mayLogOut = false);
ZAR_PORTAL_REQUEST(User, GetChangePasswordHtmlUrlWithTokenRequest, GetChangePasswordHtmlUrlWithTokenResponse, 72,
                   "getChangePasswordHtmlUrlWithToken", .mayLogOut = false);

/// A request of any type, with its row.
struct ZarPortalMessage : xml::AnyRecord {
  // The row follows from the static type of the argument. A GetOwnRoomRequest that was passed on
  // as its base SearchRequest would be sent as "search".
  template <class Request>
  explicit ZarPortalMessage(Request request)
      : AnyRecord(std::in_place, withPinRule(std::move(request))), row(&ZarPortalRequest<Request>::row) {}

  // Points to a static constexpr member, so it is never null after construction and stays valid in
  // copies that outlive the caller's request.
  const ZarPortalRequestRow* row;

 private:
  // Static because it runs while the base class is still being initialised, when no member
  // function of the object may be called yet.
  template <class Request>
  static Request withPinRule(Request request) {
    // Decided at compile time: records without a moderatorPIN pass through untouched.
    if constexpr (requires { request.moderatorPIN; }) {
      // A missing PIN is first made empty, so that missing and empty are treated alike from here
      // on.
      if (!request.moderatorPIN) request.moderatorPIN.emplace();
      // For lockRoom an empty PIN is removed again, for setPresenter it stays and is sent empty. A
      // PIN such as "1234" is kept in both. Applying the rule twice changes nothing, which matters
      // because the session may wrap a request again.
      if (request.moderatorPIN->empty() && !ZarPortalRequest<Request>::row.sendsEmptyPin) request.moderatorPIN.reset();
    }
    return request;
  }
};

// The pointer is null unless the status is Ok. Copy what is needed later, as the response isn't
// kept after the call.
template <class Request>
using ZarPortalCompletion = std::function<void(ZarPortalStatus, const typename ZarPortalRequest<Request>::Response*)>;

// The untyped way in, for a request whose type is known only through its row. Here `done` must not
// be empty, because it is called without a test.
bool ZarPortalSessionPostMessage(ZarPortalSession& session, ZarPortalMessage request,
                                 std::function<void(ZarPortalStatus, const xml::AnyRecord& response)> done);

// The request type is deduced from the argument and fixes the response type of `done`. Leave
// `done` out when the outcome doesn't matter.
template <class Request>
bool ZarPortalSessionPost(ZarPortalSession& session, Request request, ZarPortalCompletion<Request> done = {}) {
  return ZarPortalSessionPostMessage(session, ZarPortalMessage(std::move(request)),
                                     [done = std::move(done)](ZarPortalStatus status, const xml::AnyRecord& response) {
                                       // This test is what allows an empty `done`: calling an
                                       // empty std::function would throw.
                                       if (done)
                                         done(status, response.get<typename ZarPortalRequest<Request>::Response>());
                                     });
}
