#include "zar/portal/directory.h"

#include "zar/portal/ownrequests.h"
#include "zar/portal/session_impl.h"

namespace portalsession {
namespace {

/// A command of that request's kind. `run` fills the result, which `done` gets also after a failure.
template <class Request, class Result>
bool postFor(Session& session, std::type_identity_t<std::function<Status(Session&, Result&)>> run,
             std::function<void(Status, const Result&)> done, Result initial = {}) {
  const auto result = std::make_shared<Result>(std::move(initial));
  return post(session, commandFor(
                           ZarPortalRequest<Request>::row, [=](Session& alive) { return run(alive, *result); },
                           [=](Status status) { done(status, *result); }));
}

template <class Request, class Entries>
Status askForList(Session& session, const Request& request, Entries entries, ZarPortalEntities& list) {
  const auto answer = ask(session, request);
  if (!answer) return answer.status;
  list.total = answer->total;
  if constexpr (requires { answer->recorderID; }) list.recorderId = answer->recorderID;
  for (const auto& entry : (*answer).*entries) {
    if constexpr (std::is_same_v<Request, ZarPortalUserProtocolSearchMembersRequest>) {
      if (!entry.enabled) continue;
    }
    list.entities.push_back(ZarPortalEntityConstructFrom(entry));
  }
  return Status::Ok;
}

/// `entries` is the member of the response that holds them.
template <class Request, class Entries>
bool postForList(Session& session, Request request, Entries entries, ZarPortalEntitiesDone done) {
  return postFor<Request>(
      session, [=](Session& alive, auto& list) { return askForList(alive, request, entries, list); }, std::move(done));
}

ZarPortalUserProtocolFilter filterOf(std::string query, std::optional<ZarPortalEntityType> type, ZarPortalPage page) {
  ZarPortalUserProtocolFilter filter{.start = page.start, .limit = page.limit, .query = std::move(query)};
  if (type) filter.EntityType = static_cast<ZarPortalUserProtocolEntityType>(*type);
  return filter;
}

bool isGateway(const Session& session) { return session.settings.gatewayMode != ZarPortalGatewayMode::None; }

Status lookUpDetails(Session& session, ZarPortalEntity& entity) {
  const auto answer =
      ask(session, ZarPortalUserProtocolGetEntityDetailsByEntityIDRequest{.entityID = {entity.entityId}});
  if (!answer) return answer.status;
  if (answer->EntityDetails.empty()) return Status::AnswerNotParsed;
  entity = ZarPortalEntityConstructFrom(answer->EntityDetails.front());
  return Status::Ok;
}

Status findGuestRoom(Locked&& s, const std::string& roomKey, ZarPortalEntities& list) {
  if (roomKey != s->user.roomKey) {
    ZAR_PORTAL_LOG(
        Error, "Invalid key.User is trying to search a room key that does not match roomkey used to login as guest.");
    return Status::InvalidAuthentication;
  }
  const auto& guest = *s->user.guest;
  // The portal needn't name the room, but no membership can do without an id.
  const std::string id = guest.roomName.empty() ? std::to_string(guest.id) : guest.roomName;
  list = {.entities = {{.entityId = id,
                        .entityType = ZarPortalEntityType::Room,
                        .displayName = guest.roomDisplayName,
                        .isLocked = guest.isLocked,
                        .hasPin = guest.hasPin}},
          .total = 1};
  return Status::Ok;
}

Status findRoomWithoutLogin(Session& session, const std::string& roomKey, ZarPortalEntity& room) {
  if (const auto version = ask(session, ZarPortalGuestProtocolGetPortalVersionRequest()); !version)
    return version.status;
  const auto answer = ask(session, ZarPortalGuestProtocolGetRoomDetailsByRoomKeyRequest{.roomKey = roomKey});
  if (!answer) return answer.status;
  room = {.entityId = answer->entityID,
          .entityType = ZarPortalEntityType::Room,
          .ownerId = answer->entityID,
          .displayName = answer->displayName,
          .extension = answer->extension,
          .description = answer->description,
          .isLocked = answer->locked,
          .hasPin = answer->pinned,
          .roomType = answer->type};
  return Status::Ok;
}

template <class UserRequest, class GuestRequest>
bool postHand(Session& session, ZarPortalDone done) {
  const auto run = [](Session& alive) {
    const auto guest = Locked(alive)->user.guest;
    const auto name = Locked(alive)->user.name;
    return guest ? ask(alive, GuestRequest{.guestID = guest->id, .username = name}).status
                 : ask(alive, UserRequest()).status;
  };
  return post(session, commandFor(ZarPortalRequest<UserRequest>::row, run, std::move(done)));
}

template <class Request>
Status createTestCallRoom(Session& session, ZarPortalTestCallRoom& room) {
  const auto answer = ask(session, Request());
  if (answer) room = {answer->extension, answer->roomKey, answer->roomURL};
  return answer.status;
}

}  // namespace

Status lookUp(Session& session, ZarPortalEntity& entity) {
  const auto answer = ask(session, ZarPortalUserProtocolGetEntityByEntityIDRequest{.entityID = {entity.entityId}});
  if (!answer) return answer.status;
  if (answer->total != 1 || answer->Entity.empty()) return Status::EntityNotFound;
  entity = ZarPortalEntityConstructFrom(answer->Entity.front());
  return Status::Ok;
}

}  // namespace portalsession

using namespace portalsession;

bool ZarPortalSessionSearchMembers(Session& session, std::string query, ZarPortalMemberFilter filter,
                                   ZarPortalPage page, ZarPortalEntitiesDone done) {
  ZarPortalUserProtocolSearchMembersRequest request{
      .query = std::move(query), .memberType = "Member", .start = page.start, .limit = page.limit};
  if (filter == ZarPortalMemberFilter::ByEmail) request.queryField = "email";
  return postForList(session, request, &ZarPortalUserProtocolSearchMembersResponse::Member, std::move(done));
}

bool ZarPortalSessionSearchRooms(Session& session, std::string query, ZarPortalRoomFilter filter, ZarPortalPage page,
                                 ZarPortalEntitiesDone done) {
  ZarPortalUserProtocolSearchRoomsRequest request{
      .query = std::move(query), .roomType = "Public|Legacy", .start = page.start, .limit = page.limit};
  if (filter == ZarPortalRoomFilter::All) request.roomType = "Personal|Public|Legacy";
  if (filter == ZarPortalRoomFilter::ByOwnerName) {
    request.roomType = "Personal|Legacy";
    request.queryField = "ownerName";
  }
  return postForList(session, request, &ZarPortalUserProtocolSearchRoomsResponse::Room, std::move(done));
}

bool ZarPortalSessionSearch(Session& session, std::string query, std::optional<ZarPortalEntityType> type,
                            ZarPortalPage page, ZarPortalEntitiesDone done) {
  return postForList(session, ZarPortalUserProtocolSearchRequest{.Filter = filterOf(std::move(query), type, page)},
                     &ZarPortalUserProtocolSearchResponse::Entity, std::move(done));
}

bool ZarPortalSessionSearchMyContacts(Session& session, std::string query, std::optional<ZarPortalEntityType> type,
                                      ZarPortalPage page, ZarPortalEntitiesDone done) {
  if (isGateway(session)) return false;
  const bool hasPersonalRooms = type == ZarPortalEntityType::Room &&
                                ZarPortalSessionGetTenantCapabilityValue(session, "PersonalRoom") == "enabled";
  const auto wanted = hasPersonalRooms ? std::nullopt : type;
  return postForList(session,
                     ZarPortalUserProtocolSearchMyContactsRequest{.Filter = filterOf(std::move(query), wanted, page)},
                     &ZarPortalUserProtocolSearchMyContactsResponse::Entity, std::move(done));
}

bool ZarPortalSessionGetEntityDetails(Session& session, ZarPortalEntity entity, bool withDetails,
                                      ZarPortalEntityDone done) {
  if (isGateway(session)) return false;
  const auto run = [withDetails](Session& alive, ZarPortalEntity& asked) {
    if (asked.entityId.starts_with(kZarPortalScheduledPrefix)) return Status::Ok;
    return withDetails ? lookUpDetails(alive, asked) : lookUp(alive, asked);
  };
  return postFor<ZarPortalUserProtocolGetEntityByEntityIDRequest>(session, run, std::move(done), std::move(entity));
}

bool ZarPortalSessionGetEntityByRoomKey(Session& session, std::string roomKey, ZarPortalEntitiesDone done) {
  using Request = ZarPortalUserProtocolGetEntityByRoomKeyRequest;
  const auto run = [roomKey](Session& alive, ZarPortalEntities& list) {
    if (Locked(alive)->user.guest) return findGuestRoom(Locked(alive), roomKey, list);
    const auto answer = ask(alive, Request{.roomKey = roomKey});
    if (!answer) return answer.status;
    if (answer->Entity.entityID.empty()) return Status::AnswerNotParsed;
    list = {.entities = {ZarPortalEntityConstructFrom(answer->Entity)}, .total = 1};
    return Status::Ok;
  };
  return postFor<Request>(session, run, std::move(done));
}

bool ZarPortalSessionGetEntityDetailsByRoomKey(Session& session, std::string roomKey, ZarPortalEntityDone done) {
  const Task query = [roomKey, done](Session& ready) {
    ZarPortalEntity room;
    const Status status = findRoomWithoutLogin(ready, roomKey, room);
    if (!isClosing(ready)) done(status, room);
  };
  return postUnchecked(session, ZarPortalRequest<ZarPortalGuestProtocolGetRoomDetailsByRoomKeyRequest>::row.kind,
                       [query](Session& alive) { withPortalProxy(alive, query); });
}

bool ZarPortalSessionGetOwnRooms(Session& session, ZarPortalEntitiesDone done) {
  constexpr std::int32_t kAll = 1'000'000;
  ZarPortalUserProtocolGetOwnRoomRequest request;
  request.Filter = {.start = 0, .limit = kAll, .EntityType = ZarPortalUserProtocolEntityType::Room};
  return postForList(session, request, &ZarPortalUserProtocolSearchResponse::Entity, std::move(done));
}

bool ZarPortalSessionGetRooms(Session& session, std::string ownerId, ZarPortalEntitiesDone done) {
  using Request = ZarPortalUserProtocolSearchByEntityIDRequest;
  const auto run = [ownerId](Session& alive, ZarPortalEntities& list) {
    if (Locked(alive)->user.manager.identity) {
      return askForList(alive, Request{.entityID = ownerId}, &ZarPortalUserProtocolSearchByEntityIDResponse::Entity,
                        list);
    }
    // A portal whose manager has no identity is of the old kind, where a member is its own room.
    ZarPortalEntity room{.entityId = ownerId};
    const Status status = lookUp(alive, room);
    room.entityType = ZarPortalEntityType::Room;
    if (status == Status::Ok) list = {.entities = {room}, .total = 1};
    return status;
  };
  return postFor<Request>(session, run, std::move(done));
}

bool ZarPortalSessionGetRoomParticipants(Session& session, std::string conferenceId, ZarPortalEntitiesDone done) {
  return postForList(session, ZarPortalUserProtocolGetParticipantsRequest{.conferenceID = std::move(conferenceId)},
                     &ZarPortalUserProtocolGetParticipantsResponse::Entity, std::move(done));
}

bool ZarPortalSessionGetLectureModeParticipants(Session& session, std::string conferenceId, std::string query,
                                                ZarPortalPage page, std::string moderatorPin,
                                                ZarPortalEntitiesDone done) {
  constexpr std::int32_t kUsualLimit = 20;
  if (page.limit == 0) page.limit = kUsualLimit;
  const ZarPortalUserProtocolGetLectureModeParticipantsRequest request{
      .conferenceID = std::move(conferenceId),
      .Filter = filterOf(std::move(query), std::nullopt, page),
      .moderatorPIN = std::move(moderatorPin)};
  return postForList(session, request, &ZarPortalUserProtocolGetLectureModeParticipantsResponse::LectureModeParticipant,
                     std::move(done));
}

bool ZarPortalSessionSetHandRaised(Session& session, bool isRaised, ZarPortalDone done) {
  if (isRaised)
    return postHand<ZarPortalUserProtocolRaiseHandRequest, ZarPortalGuestProtocolRaiseHandRequest>(session,
                                                                                                   std::move(done));
  return postHand<ZarPortalUserProtocolUnraiseHandRequest, ZarPortalGuestProtocolUnraiseHandRequest>(session,
                                                                                                     std::move(done));
}

bool ZarPortalSessionInviteToConference(Session& session, std::string conferenceId, std::string invitee,
                                        std::string moderatorPin, ZarPortalDone done) {
  using Request = ZarPortalUserProtocolInviteToConferenceRequest;
  Request request{.conferenceID = std::move(conferenceId), .moderatorPIN = std::move(moderatorPin)};
  const auto follows = [&](std::string_view prefix) {
    return invitee.size() > prefix.size() && invitee.starts_with(prefix);
  };
  if (follows(kZarPortalDialPrefix))
    request.invitee.emplace<Request::kInvite>(invitee.substr(kZarPortalDialPrefix.size()));
  if (follows(kZarPortalUserPrefix)) request.invitee.emplace<Request::kEntityID>(ZarPortalEntityId(invitee));
  const auto run = [request, invitee](Session& alive) {
    if (request.invitee.index() != 0) return ask(alive, request).status;
    ZAR_PORTAL_LOG(Error, "Invalid entityID/inviteArg %s", invitee.c_str());
    return Status::InternalFailure;
  };
  return post(session, commandFor(ZarPortalRequest<Request>::row, run, std::move(done)));
}

bool ZarPortalSessionCreatePublicRoom(Session& session, std::string name, ZarPortalEntityDone done) {
  using Request = ZarPortalUserProtocolCreatePublicRoomRequest;
  const auto run = [name](Session& alive, ZarPortalEntity& room) {
    const auto answer = ask(alive, Request{.displayName = name});
    if (!answer) return answer.status;
    room = {.entityId = answer->roomID,
            .entityType = ZarPortalEntityType::Room,
            .displayName = name,
            .extension = answer->extension,
            .roomUrl = answer->roomURL,
            .isLocked = answer->locked.value_or(false),
            .hasPin = answer->hasPIN.value_or(false),
            .isInMyContacts = answer->inMyContacts.value_or(false)};
    return Status::Ok;
  };
  return postFor<Request>(session, run, std::move(done));
}

bool ZarPortalSessionCreateTestCallRoom(Session& session,
                                        std::function<void(Status, const ZarPortalTestCallRoom&)> done) {
  using Request = ZarPortalUserProtocolCreateTestcallRoomRequest;
  const auto run = [](Session& alive, ZarPortalTestCallRoom& room) {
    if (Locked(alive)->user.guest)
      return createTestCallRoom<ZarPortalGuestProtocolCreateTestcallRoomRequest>(alive, room);
    return createTestCallRoom<Request>(alive, room);
  };
  return postFor<Request>(session, run, std::move(done));
}

bool ZarPortalSessionGetChangePasswordHtmlUrl(Session& session, std::function<void(const std::string&)> done) {
  using Request = ZarPortalUserProtocolGetChangePasswordHtmlUrlWithTokenRequest;
  const auto run = [](Session& alive, std::string& url) {
    if (ZarPortalSessionGetTenantCapabilityValue(alive, "HTMLChangePswd") != "enabled")
      return Status::FeatureNotAvailable;
    const auto answer = ask(alive, Request());
    if (answer) url = answer->changePasswordHtmlUrlWithToken;
    return answer.status;
  };
  return postFor<Request, std::string>(session, run, [done](Status, const std::string& url) {
    if (!url.empty()) done(url);
  });
}
