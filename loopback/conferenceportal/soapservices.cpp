// The portal's SOAP services: one row for each action.
#include <algorithm>

#include "base/xml/xml.h"
#include "loopback/conferenceportal/portalstate.h"
#include "zar/portal/soap.h"
#include "zar/portal/soap.xsd.h"

#define USER(name) ZarPortalUserProtocol##name
#define GUEST(name) ZarPortalGuestProtocol##name

namespace loopback::conferenceportal {
namespace {

using Message = ZarPortalSoapBodyType::Message;
using Entity = USER(Entity);
using Media = VCAP20MediaType;
using Control = VCAP20MediaControlCommandType;

constexpr std::int32_t kRecorderId = 7;

/// One request being answered.
struct Asker {
  Login& login(bool begins = false) const { return state.authenticate(authorization, begins); }
  Account& account() const {
    const auto& id = login().accountId;
    if (id.empty()) throw Unauthorized();
    return state.accounts.at(id);
  }

  PortalState& state;
  const std::string authorization;
};

struct Row {
  std::string service, action;
  const xml::Type* request;
  std::function<Message(Asker&, const xml::AnyRecord&)> answer;
};
using Rows = std::vector<Row>;

template <class Request>
Row row(const char* service, const char* action, auto answer) {
  return {service, action, &Request::xmlType, [answer](Asker& asker, const xml::AnyRecord& request) -> Message {
            return answer(asker, *request.get<Request>());
          }};
}
constexpr char kUserService[] = "v1_1/VodezIdivarOzuzAzizevu", kGuestService[] = "VavadUvuravGuestService";

// In a row `a` is who asks, `s` the state and `r` the request. ASK answers with what the body returns; DO with a plain
// OK.
#define BODY(...)                                \
  [](Asker& a, [[maybe_unused]] const auto& r) { \
    [[maybe_unused]] PortalState& s = a.state;   \
    __VA_ARGS__                                  \
  }
#define ASK(name, action, ...)                   \
  row<USER(name##Request)>(kUserService, action, \
                           BODY(a.account(); using Response [[maybe_unused]] = USER(name##Response); __VA_ARGS__))
#define DO(name, action, ...) ASK(name, action, __VA_ARGS__; return Response();)
#define ASK_GUEST(name, action, ...) \
  row<GUEST(name##Request)>(kGuestService, action, BODY(using Response = GUEST(name##Response); __VA_ARGS__))

// ---- signing in

template <class Response>
Response describeLogin(const PortalState& state, const Login& login) {
  Response response;
  response.pak = "unused";
  response.pak2 = login.accessKey;
  if (const auto manager = state.managerAddress(); !manager.empty()) response.vmaddress = manager;
  if (!state.conduct.relayAddress.empty()) response.proxyaddress = state.conduct.relayAddress;
  response.loctag = "Default";
  if constexpr (requires { response.minimumPINLength; }) response.minimumPINLength = 4, response.maximumPINLength = 12;
  response.minMediaPort = state.conduct.minMediaPort;
  response.maxMediaPort = state.conduct.maxMediaPort;
  response.vrProxyConfig = state.conduct.alwaysUsesRelay ? "ALWAYS" : "AUTO";
  return response;
}

Message logIn(Asker& asker, const USER(LogInRequest) & request) {
  const Login& login = asker.login(true);
  auto response = describeLogin<USER(LogInResponse)>(asker.state, login);
  if (request.returnAuthToken.value_or(false)) response.authToken = login.token;
  return response;
}

Message logInGuest(Asker& asker, const GUEST(LogInAsGuestRequest) & request) {
  PortalState& state = asker.state;
  const auto roomId = state.roomIdByKey(request.roomKey);
  const Room& room = state.rooms.at(roomId);
  if (room.isDisabled) throw Fault{"GeneralFault", "Room is disabled"};
  Login& login = state.addLogin("");
  login.guestId = state.nextId();
  login.name = "guest" + login.guestId;
  login.guestName = request.guestName;
  login.guestRoomId = roomId;
  auto response = describeLogin<GUEST(LogInAsGuestResponse)>(state, login);
  response.guestID = std::stoi(login.guestId);
  response.un = login.name;
  response.isLocked = room.isLocked;
  response.hasPin = !room.pin.empty();
  response.roomName = response.roomDisplayName = room.name;
  return response;
}

Message logInCard(Asker& asker, const ZarPortalCACProtocolCacLogInRequestType& request) {
  for (const auto& [id, account] : asker.state.accounts) {
    if (account.name != asker.state.conduct.cardHolder) continue;
    Login& login = asker.state.addLogin(id);
    login.endpoint = request.endpointId;
    ZarPortalCACProtocolCacLoginResponseType response;
    response.LogInResponse = describeLogin<ZarPortalCACProtocolLogInResponse>(asker.state, login);
    response.realUsername = login.name;
    response.authToken = login.token;
    return response;
  }
  throw Unauthorized();
}

void link(Asker& asker, const std::string& endpoint) {
  Login& own = asker.login();
  for (auto& login : asker.state.logins) {
    if (login.endpoint == endpoint) login.endpoint = "(replaced)";
  }
  own.endpoint = endpoint;
}

template <class Response>
Response features(const PortalState& state) {
  Response response;
  for (const auto& [name, isOn] : state.conduct.features)
    response.PortalFeature.push_back({.feature = name, .enable = isOn});
  return response;
}

void checkBound(Asker& asker) {
  if (!asker.login().isBound) throw Fault{"EndpointNotBoundFault", "The endpoint is not bound"};
}

// ---- the directory

std::string urlOf(const PortalState& state, const std::string& roomId) {
  return "https://" + state.host + "/join/" + state.rooms.at(roomId).key;
}
std::string extensionOf(const std::string& id) { return '9' + id; }

USER(MemberStatus) statusOf(const PortalState& state, const std::string& accountId) {
  auto status = USER(MemberStatus)::Offline;
  for (const auto& login : state.logins) {
    if (login.accountId != accountId || !login.isBound) continue;
    if (state.places.contains(login.endpoint)) return USER(MemberStatus)::Busy;
    status = USER(MemberStatus)::Online;
  }
  return status;
}

template <class Record = Entity>
Record entityOf(Asker& asker, const std::string& id) {
  const PortalState& state = asker.state;
  Record entity{.entityID = id,
                .extension = extensionOf(id),
                .canJoinMeeting = true,
                .isInMyContacts = asker.account().contacts.contains(id)};
  if (const auto found = state.accounts.find(id); found != state.accounts.end()) {
    const Account& account = found->second;
    entity.displayName = account.displayName;
    entity.emailAddress = account.email;
    entity.MemberStatus = statusOf(state, id);
    entity.thumbnailUpdateTime = account.thumbnailTime;
    if constexpr (requires { entity.thumbnailPhoto; }) {
      if (!account.thumbnail.empty()) entity.thumbnailPhoto = account.thumbnail;
    }
    return entity;
  }
  const auto roomId = state.roomIdOf(id);
  const Room& room = state.rooms.at(roomId);
  entity.EntityType = USER(EntityType)::Room;
  entity.displayName = room.name;
  entity.ownerID = room.ownerId.empty() ? "1" : room.ownerId;
  entity.canRecordMeeting = !state.conduct.recorders.empty();
  entity.RoomStatus = room.isFull ? USER(RoomStatus)::Full : USER(RoomStatus)::Empty;
  entity.RoomMode = {.roomURL = urlOf(state, roomId),
                     .isLocked = room.isLocked,
                     .hasPIN = !room.pin.empty(),
                     .hasModeratorPIN = !room.moderatorPin.empty()};
  return entity;
}

/// Sets the total, and keeps of the list what the page asks for.
template <class Response, class List>
Response paged(List Response::*member, List all, std::optional<std::int64_t> start = {},
               std::optional<std::int64_t> limit = {}) {
  Response response;
  response.total = static_cast<std::int32_t>(all.size());
  const auto first = std::clamp<std::int64_t>(start.value_or(0), 0, response.total);
  const auto count = std::clamp<std::int64_t>(limit.value_or(response.total), 0, response.total - first);
  response.*member = List(all.begin() + first, all.begin() + first + count);
  return response;
}

template <class Record>
std::vector<Record> entitiesByIds(Asker& asker, const auto& ids) {
  std::vector<Record> found;
  for (const auto& id : ids) {
    try {
      found.push_back(entityOf<Record>(asker, id));
    } catch (const Fault&) {  // an unknown one is left out
    }
  }
  return found;
}

std::vector<Entity> entitiesWhere(Asker& asker, const std::function<bool(const Entity&)>& fits) {
  std::vector<std::string> ids;
  for (const auto& [id, account] : asker.state.accounts) ids.push_back(id);
  for (const auto& [id, room] : asker.state.rooms) ids.push_back(id);
  auto all = entitiesByIds<Entity>(asker, ids);
  std::erase_if(all, std::not_fn(fits));
  return all;
}

bool has(const std::string& text, const std::string& part) { return text.find(part) != text.npos; }

template <class Response>
Response search(Asker& asker, const USER(Filter) & filter, bool onlyContacts) {
  return paged(&Response::Entity,
               entitiesWhere(asker,
                             [&](const Entity& entity) {
                               return has(entity.displayName, filter.query.value_or("")) &&
                                      filter.EntityType.value_or(entity.EntityType) == entity.EntityType &&
                                      (!onlyContacts || *entity.isInMyContacts);
                             }),
               filter.start, filter.limit);
}

Message searchMembers(Asker& asker, const USER(SearchMembersRequest) & request) {
  std::vector<USER(Member)> members;
  for (const auto& [id, account] : asker.state.accounts) {
    if (!has(request.queryField == "email" ? account.email : account.displayName, request.query)) continue;
    members.push_back({.entityID = id,
                       .name = account.displayName,
                       .email = account.email,
                       .enabled = true,
                       .isInMyContacts = asker.account().contacts.contains(id),
                       .MemberStatus = statusOf(asker.state, id)});
  }
  return paged(&USER(SearchMembersResponse)::Member, members, request.start, request.limit);
}

Message searchRooms(Asker& asker, const USER(SearchRoomsRequest) & request) {
  std::vector<USER(Room)> rooms;
  for (const auto& [id, room] : asker.state.rooms) {
    const auto owner =
        asker.state.accounts.contains(room.ownerId) ? asker.state.accounts.at(room.ownerId).displayName : "";
    if (!has(request.queryField == "ownerName" ? owner : room.name, request.query)) continue;
    rooms.push_back({.entityID = id,
                     .name = room.name,
                     .displayName = room.name,
                     .extension = extensionOf(id),
                     .ownerEntityID = room.ownerId,
                     .ownerName = owner,
                     .type = "public",
                     .pinned = !room.pin.empty(),
                     .locked = room.isLocked,
                     .enabled = !room.isDisabled,
                     .isInMyContacts = asker.account().contacts.contains(id)});
  }
  return paged(&USER(SearchRoomsResponse)::Room, rooms, request.start, request.limit);
}

// ---- rooms and moderation

/// The id of the request's room, for its owner, an administrator, or one who knows the moderator PIN.
std::string moderatedId(Asker& asker, const auto& request) {
  std::string id;
  if constexpr (requires { request.roomID; }) {
    id = asker.state.roomIdOf(request.roomID);
  } else {
    id = asker.state.roomIdOf(request.conferenceID);
  }
  const Room& room = asker.state.rooms.at(id);
  if (room.ownerId == asker.login().accountId || asker.account().type != "Normal") return id;
  if constexpr (requires { request.moderatorPIN; }) {
    if (!room.moderatorPin.empty() && request.moderatorPIN == room.moderatorPin) return id;
    throw Fault{"ControlMeetingFault", "You may not control this meeting"};
  }
  throw Fault{"GeneralFault", "You are not an owner of room " + id};
}

Room& moderated(Asker& asker, const auto& request) { return asker.state.rooms.at(moderatedId(asker, request)); }

/// The participant that the request names, or else everybody.
std::vector<Seat*> meant(Asker& asker, const auto& request) {
  auto seats = asker.state.seatsIn(moderatedId(asker, request));
  if constexpr (requires { request.participantID; }) {
    std::erase_if(seats, [&](const Seat* seat) { return seat->participantId != request.participantID; });
    if (seats.empty()) throw Fault{"InvalidArgumentFault", "No such participant"};
  }
  return seats;
}

void control(Asker& asker, const auto& request, Media media, Control command) {
  for (Seat* seat : meant(asker, request)) {
    if (command != Control::Silence) (media == Media::Audio ? seat->audio : seat->video) = command == Control::Unmute;
    asker.state.send(
        seat->endpoint,
        VCAP20MediaControlRequest{.Command = command,
                                  .MediaChannel = {{.MediaType = media, .MediaSource = VCAP20MediaSourceType::Local}}});
  }
}

void disconnect(Asker& asker, const auto& request) {
  for (const Seat* seat : meant(asker, request)) asker.state.remove(std::string(seat->endpoint));
}

void lecture(Asker& asker, const auto& request, bool isOn, const std::string& presenter = {}) {
  const auto id = moderatedId(asker, request);
  asker.state.rooms.at(id).isLecture = isOn;
  asker.state.rooms.at(id).presenter = presenter;
  for (const Seat* seat : asker.state.seatsIn(id)) asker.state.sendLecture(*seat);
}

void raiseHand(Asker& asker, bool isRaised) {
  const auto place = asker.state.places.find(asker.login().endpoint);
  if (place == asker.state.places.end()) throw Fault{"GeneralFault", "Not in a conference"};
  place->second.seat.isHandRaised = isRaised;
}

void dismissHands(Asker& asker, const auto& request) {
  for (Seat* seat : meant(asker, request)) {
    if (!std::exchange(seat->isHandRaised, false)) continue;
    asker.state.send(seat->endpoint,
                     VCAP20LectureModeRequest{.update = VCAP20UserStatusUpdateType{
                                                  .HandDismissedNotification = VCAP20HandDismissedNotification()}});
  }
}

template <class Response, class Record>
Response participants(Asker& asker, const auto& request, std::vector<Record> Response::*list) {
  std::vector<Record> all;
  const auto id = moderatedId(asker, request);
  for (const Seat* seat : asker.state.seatsIn(id)) {
    Record& one = all.emplace_back(Record{.entityID = seat->entityId,
                                          .participantID = seat->participantId,
                                          .displayName = seat->displayName,
                                          .audio = seat->audio,
                                          .video = seat->video});
    if constexpr (requires { one.handRaised; }) one.handRaised = seat->isHandRaised;
  }
  const auto filter = request.Filter.value_or(USER(Filter)());
  auto response = paged(list, all, filter.start, filter.limit);
  if (asker.state.rooms.at(id).isRecorded) response.recorderID = kRecorderId;
  return response;
}

Room& recorded(Asker& asker, const auto& request) {
  asker.state.changedRecordings.push_back(moderatedId(asker, request));
  return moderated(asker, request);
}

Login& invite(Asker& asker, const std::string& prefix, const std::string& roomId, const std::string& inviteeId) {
  for (auto& login : asker.state.logins) {
    if (login.accountId != inviteeId || !login.isBound) continue;
    asker.state.ring(login, prefix + asker.account().displayName, roomId, asker.login().accountId);
    return login;
  }
  throw Fault{"GeneralFault", "The invited member is not Online"};
}

void cancelInvitation(PortalState& state, const std::string& inviteeId) {
  for (auto& login : state.logins) {
    if (login.accountId != inviteeId || std::exchange(login.ringingRoomId, "").empty()) continue;
    state.outbox.push_back({login.endpoint, ZarCsEmcpParserStopRingCom()});
  }
}

std::string createRoom(Asker& asker, Room room) {
  for (const auto& [id, other] : asker.state.rooms) {
    if (other.name == room.name) throw Fault{"PublicRoomCreationFault", "Display name already exists."};
  }
  room.ownerId = asker.login().accountId;
  return asker.state.addRoom(std::move(room));
}

void deleteRoom(Asker& asker, const USER(DeleteRoomRequest) & request) {
  disconnect(asker, request);
  asker.state.rooms.erase(moderatedId(asker, request));
}

template <class Response>
Response testCallRoom(PortalState& state, const std::string& id) {
  return {.extension = extensionOf(id), .roomKey = state.rooms.at(id).key, .roomURL = urlOf(state, id)};
}

// clang-format off
const Rows& rows() {
  static const Rows& all = *new Rows{
    row<ZarPortalGeneralProtocolLogInTypeRequest>("VavadUvuravGeneralService", "getLogInType", BODY(
        const auto type = xml::fromText<ZarPortalGeneralProtocolLogInType>(s.conduct.loginType).value();
        return ZarPortalGeneralProtocolLogInTypeResponse{.LogInType = type, .url = "https://" + s.host + "/login"};)),
    row<ZarPortalCACProtocolCacLogInRequestType>("VavadUvuravCACService", "cacLogIn", logInCard),

    ASK_GUEST(GetPortalVersion, "getPortalVersion", return Response{.portalVersion = s.conduct.version};),
    row<GUEST(LogInAsGuestRequest)>(kGuestService, "logInAsGuest", logInGuest),
    ASK_GUEST(GetPortalFeatures, "getPortalFeatures", a.login(); return features<Response>(s);),
    ASK_GUEST(LinkEndpointToGuest, "LinkEndpointToGuestRequest", link(a, r.EID); return Response();),
    ASK_GUEST(SetEndpointDetails, "setEndpointDetails", checkBound(a); return Response();),
    ASK_GUEST(GuestJoinConference, "guestJoinConference",
        s.join(a.login(), s.roomIdOf(a.login().guestRoomId), r.pin.value_or("")); return Response();),
    ASK_GUEST(RaiseHand, "raiseHand", raiseHand(a, true); return Response();),
    ASK_GUEST(UnraiseHand, "unraiseHand", raiseHand(a, false); return Response();),
    ASK_GUEST(CreateTestcallRoom, "createTestCallRoom", return testCallRoom<Response>(s, s.addRoom({}));),
    ASK_GUEST(GetRoomDetailsByRoomKey, "getEntityDetailsByRoomKey",
        const auto id = s.roomIdByKey(r.roomKey);
        const Room& room = s.rooms.at(id);
        return Response{id, room.name, room.name, extensionOf(id), "", "public", !room.pin.empty(), room.isLocked, true};),

    row<USER(LogInRequest)>(kUserService, "logIn", logIn),
    DO(LogOut, "logOut", s.logins.remove_if([own = &a.login()](const Login& one) { return &one == own; })),
    DO(LogoutAllOtherSessions, "logoutAllOtherSessions",
        for (const auto& other : s.logins) {
          if (&other == &a.login() || other.accountId != a.login().accountId || !other.isBound) continue;
          s.send(other.endpoint, VCAP20UnbindUserRequest());
        }),
    ASK(GetPortalVersion, "getPortalVersion", return Response{.portalVersion = s.conduct.version};),
    ASK(GetPortalFeatures, "getPortalFeatures", return features<Response>(s);),
    ASK(GetLoginAndWelcomeBanner, "getLoginAndWelcomeBanner", return Response{.loginBannerText = "Welcome"};),
    ASK(LinkEndpoint, "linkEndpoint", link(a, r.EID); return Response{.Entity = entityOf(a, a.login().accountId)};),
    ASK(MyAccount, "myAccount", return Response{.Entity = entityOf(a, a.login().accountId)};),
    ASK(GetUserName, "getUserNameRequest", return Response{.realUserName = a.account().name};),
    ASK(GenerateAuthToken, "generateAuthToken", return Response{.authToken = a.login().token};),
    DO(SetEndpointDetails, "setEndpointDetails", checkBound(a)),
    ASK(GetUserAccountType, "getUserAccountType", return Response{.userAccountType = a.account().type};),
    DO(UpdatePassword, "updatePassword", a.account().password = r.password),
    ASK(GetChangePasswordHtmlUrlWithToken, "getChangePasswordHtmlUrlWithToken",
        return Response{.changePasswordHtmlUrlWithToken = "https://" + s.host + "/password"};),

    ASK(GetEntityByRoomKey, "getEntityByRoomKey", return Response{.Entity = entityOf(a, s.roomIdByKey(r.roomKey))};),
    ASK(GetEntityByEntityID, "getEntityByEntityId",
        return paged(&Response::Entity, entitiesByIds<Entity>(a, r.entityID));),
    ASK(GetEntityDetailsByEntityID, "getEntityDetailsByEntityID",
        return paged(&Response::EntityDetails, entitiesByIds<USER(EntityDetails)>(a, r.entityID));),
    ASK(SearchByEntityID, "searchByEntityID",
        return paged(&Response::Entity, entitiesWhere(a, [&](const Entity& e) { return e.ownerID == r.entityID; }));),
    ASK(Search, "search", return search<Response>(a, r.Filter, false);),
    ASK(Search, "getOwnRoom",
        const auto isOwn = [&](const Entity& one) {
          return one.EntityType == r.Filter.EntityType && one.ownerID == a.login().accountId;
        };
        return paged(&Response::Entity, entitiesWhere(a, isOwn), r.Filter.start, r.Filter.limit);),
    ASK(SearchMyContacts, "searchMyContacts", return search<Response>(a, r.Filter.value_or(USER(Filter)()), true);),
    ASK(SearchMembers, "searchMembers", return searchMembers(a, r);),
    ASK(SearchRooms, "searchRooms", return searchRooms(a, r);),
    DO(AddToMyContacts, "addToMyContacts", a.account().contacts.insert(entityOf(a, r.entityID).entityID)),
    DO(RemoveFromMyContacts, "removeFromMyContacts", a.account().contacts.erase(r.entityID)),

    ASK(CreatePublicRoom, "createPublicRoom",
        const auto id = createRoom(a, {.name = r.displayName});
        return Response{.roomID = id, .extension = extensionOf(id), .roomURL = urlOf(s, id)};),
    ASK(CreateScheduledRoom, "createScheduledRoom",
        const auto id = createRoom(a, {.pin = r.setPIN.value_or(false) ? "2468" : ""});
        return Response{extensionOf(id), s.rooms.at(id).pin, "Join " + urlOf(s, id), urlOf(s, id), "A meeting"};),
    ASK(CreateTestcallRoom, "createTestCallRoom", return testCallRoom<Response>(s, createRoom(a, {}));),
    DO(DeleteRoom, "deleteRoom", deleteRoom(a, r)),
    DO(LockRoom, "lockRoom", moderated(a, r).isLocked = true),
    DO(UnlockRoom, "unlockRoom", moderated(a, r).isLocked = false),
    DO(CreateRoomPIN, "createRoomPIN", moderated(a, r).pin = r.PIN),
    DO(RemoveRoomPIN, "removeRoomPIN", moderated(a, r).pin.clear()),
    DO(CreateModeratorPIN, "createModeratorPIN",
        if (r.PIN.find_first_not_of("0123456789") != r.PIN.npos) throw Fault{"InvalidModeratorPINFormatFault", "Digits"};
        moderated(a, r).moderatorPin = r.PIN),
    DO(RemoveModeratorPIN, "removeModeratorPIN", moderated(a, r).moderatorPin.clear()),
    // Nothing here serves these addresses, so only the right to ask is checked.
    DO(CreateRoomURL, "createRoomURL", moderated(a, r)),
    DO(RemoveRoomURL, "removeRoomURL", moderated(a, r)),
    DO(CreateModeratorURL, "createModeratorURL", moderated(a, r)),
    DO(RemoveModeratorURL, "removeModeratorURL", moderated(a, r)),
    DO(CreateWebcastURL, "createWebcastURL", moderated(a, r)),
    DO(RemoveWebcastURL, "removeWebcastURL", moderated(a, r)),
    DO(CreateWebcastPIN, "createWebcastPIN", moderated(a, r)),
    DO(RemoveWebcastPIN, "removeWebcastPIN", moderated(a, r)),
    ASK(GetModeratorURLWithToken, "getModeratorUrlWithToken",
        return Response{.moderatorURL = "https://" + s.host + "/moderate/" + moderatedId(a, r)};),
    ASK(GetInviteContent, "getInviteContent",
        Response response{.content = "Join " + urlOf(s, s.roomIdOf(r.roomID.value_or(""))), .subject = "A meeting"};
        if (r.returnHtmlContent.value_or(false)) response.htmlContent = "<p>" + response.content + "</p>";
        return response;),

    DO(JoinConference, "joinConference",
        const auto* id = std::get_if<USER(JoinConferenceRequest)::kConferenceID>(&r.choice);
        s.join(a.login(), s.roomIdOf(id ? *id : ""), r.PIN.value_or(""))),
    ASK(GetConferenceID, "getConferenceID",
        const auto& endpoint = a.login().endpoint;
        return Response{.conferenceID = s.places.contains(endpoint) ? s.places.at(endpoint).seat.roomId : ""};),
    DO(DirectCall, "directCall",
        if (const auto* id = std::get_if<USER(DirectCallRequest)::kEntityID>(&r.choice)) {
          invite(a, "Call: ", createRoom(a, {}), *id).caller = a.login().endpoint;
          s.outbox.push_back(
              {a.login().endpoint, ZarCsEmcpParserStartAlertCom{.Target = s.accounts.at(*id).displayName}});
        }),
    DO(InviteToConference, "inviteToConference",
        const auto* id = std::get_if<USER(InviteToConferenceRequest)::kEntityID>(&r.invitee);
        if (!id) throw Fault{"GeneralFault", "Failed to Invite: there is no gateway"};
        invite(a, "Conf: ", moderatedId(a, r), *id)),
    DO(CancelOutboundCall, "cancelOutboundCall", moderated(a, r); cancelInvitation(s, r.entityID)),
    DO(LeaveConference, "leaveConference", disconnect(a, r)),
    DO(DisconnectConferenceAll, "disconnectConferenceAll", disconnect(a, r)),
    ASK(GetParticipants, "getParticipants", return participants(a, r, &Response::Entity);),
    ASK(GetLectureModeParticipants, "getLectureModeParticipants",
        return participants(a, r, &Response::LectureModeParticipant);),

    DO(MuteAudio, "muteAudio", control(a, r, Media::Audio, Control::Mute)),
    DO(UnmuteAudio, "unmuteAudio", control(a, r, Media::Audio, Control::Unmute)),
    DO(MuteAudioClientAll, "muteAudioClientAll", control(a, r, Media::Audio, Control::Silence)),
    DO(MuteAudioServerAll, "muteAudioServerAll",
        control(a, r, Media::Audio, r.muteState ? Control::Mute : Control::Unmute)),
    row<USER(MuteAudioLocalRequest)>(kUserService, "muteAudioLocal",
        BODY(control(a, r, Media::Audio, Control::Silence); return USER(ParticipantStatusResponse)();)),
    DO(StopVideo, "stopVideo", control(a, r, Media::Video, Control::Mute)),
    DO(StartVideo, "startVideo", control(a, r, Media::Video, Control::Unmute)),
    DO(MuteVideoClientAll, "muteVideoClientAll", control(a, r, Media::Video, Control::Silence)),
    DO(MuteVideoServerAll, "muteVideoServerAll",
        control(a, r, Media::Video, r.muteState ? Control::Mute : Control::Unmute)),
    row<USER(MuteVideoLocalRequest)>(kUserService, "muteVideoLocal",
        BODY(control(a, r, Media::Video, Control::Silence); return USER(ParticipantStatusResponse)();)),

    DO(StartLectureMode, "startLectureMode", lecture(a, r, true)),
    DO(StopLectureMode, "stopLectureMode", lecture(a, r, false)),
    DO(SetPresenter, "setPresenter", lecture(a, r, true, meant(a, r).front()->participantId)),
    DO(RemovePresenter, "removePresenter", lecture(a, r, moderated(a, r).isLecture)),
    DO(RaiseHand, "raiseHand", raiseHand(a, true)),
    DO(UnraiseHand, "unraiseHand", raiseHand(a, false)),
    DO(DismissRaisedHand, "dismissRaisedHand", dismissHands(a, r)),
    DO(DismissAllRaisedHand, "dismissAllRaisedHands", dismissHands(a, r)),

    ASK(GetRecordingProfiles, "getRecordingProfiles",
        std::vector<USER(Recorder)> recorders;
        for (const auto& prefix : s.conduct.recorders) recorders.push_back({prefix, "Recorder " + prefix});
        return paged(&Response::recorder, recorders);),
    ASK(GetRavidOridozLibrary, "getRavidOridozLibrary",
        return Response{.authToken = "replay+/token", .ravidOridozLibraryUrl = "https://" + s.host + "/replay?site=1"};),
    DO(StartRecording, "startRecording",
        if (!std::ranges::count(s.conduct.recorders, r.recorderPrefix)) throw Fault{"ResourceNotAvailableFault", "None"};
        Room& room = recorded(a, r); room.isRecorded = true; room.isWebcast = r.webcast),
    DO(StopRecording, "stopRecording",
        Room& room = recorded(a, r); room.isRecorded = room.isRecordingPaused = room.isWebcast = false),
    DO(PauseRecording, "pauseRecording", recorded(a, r).isRecordingPaused = true),
    DO(ResumeRecording, "resumeRecording", recorded(a, r).isRecordingPaused = false),
  };
  return all;
}
// clang-format on

/// What a portal behind a gateway for web services puts before its answers.
constexpr char kExtensions[] =
    R"(<Header><w:Security xmlns:w="urn:security" mustUnderstand="0"><w:Token>t</w:Token></w:Security><x/></Header>)";

}  // namespace

Answer answerSoap(PortalState& state, const Request& request) {
  const auto message = ZarPortalSoapRead(request.body);
  for (const Row& row : rows()) {
    if (row.request != message.type() || row.action != request.action ||
        !request.path.ends_with("/services/" + row.service))
      continue;
    Asker asker{state, request.header("authorization")};
    auto body = ZarPortalSoapWrite(row.answer(asker, message));
    return {.body = body.insert(body.find("<Body"), kExtensions),
            .headers = {{"Content-Type", "text/xml; charset=utf-8"}}};
  }
  throw Fault{"GeneralFault", "Operation not found"};
}

}  // namespace loopback::conferenceportal

loopback::Answer loopback::ConferencePortal::fault(const std::string& kind, const std::string& text,
                                                   bool ofGuestService) {
  const auto& service = ofGuestService ? GUEST(FaultResponse)::xmlType : USER(FaultResponse)::xmlType;
  const std::string entry = '<' + kind + " xmlns=\"" + std::string(service.xmlns) + "\"/>";
  const ZarPortalSoapFaultType fault{.faultcode = "Server", .faultstring = text, .detail = {{.unparsed = {{entry}}}}};
  return {.status = 500, .body = ZarPortalSoapWrite(ZarPortalSoapBodyType::Message(fault))};
}
