/*
 * Holds accounts, rooms, logins and seats, and decides what the endpoints are told. It neither
 * locks nor sends: commands go into the outbox, and the caller holds the lock and posts them. A
 * login starts in addLogin, is tied to a running endpoint, and is bound in onRunning or, after a
 * challenge, in onAppEvent. Only a bound login may join; seat then records the place and sendJoin
 * names the router. Later status reports in onChanged end places and rings.
 */
#include "loopback/conferenceportal/portalstate.h"

#include <algorithm>

#include "base/bytes/base64.h"
#include "base/bytes/random.h"
#include "base/xml/xml.h"
#include "loopback/journal.h"
#include "zar/portal/bindanswer.h"

namespace loopback::conferenceportal {
namespace {

constexpr std::size_t kSecretLength = 24;

ZarBytes bytesOf(const std::string& text) { return {text.begin(), text.end()}; }
// The value goes in unescaped, so it must hold no markup characters.
std::string tag(const std::string& name, const std::string& value) {
  return '<' + name + '>' + value + "</" + name + '>';
}

VCAP20UserProfileType profile() {
  const auto limit = [](VCAP20MediaSourceType source, std::uint32_t rate) {
    return VCAP20BitrateLimitType{.MediaChannel = {.MediaSource = source}, .Bitrate = rate};
  };
  return {.BitrateLimits = {{.BitrateLimit = {limit(VCAP20MediaSourceType::Local, 100'000'000),
                                              limit(VCAP20MediaSourceType::Remote, 200'000'000)}}},
          .DSCPValues = {{.Signaling = 24, .MediaVideo = 34, .MediaAudio = 46, .MediaData = 18}}};
}

}  // namespace

std::string PortalState::addAccount(Account account) {
  const auto id = nextId();
  if (account.isForOneVisit) {
    // Makes room before adding, so the list stays at kMostKept unless every visitor has a seat;
    // then it grows.
    if (visitors.size() >= kMostKept) forgetOldestVisitor();
    visitors.push_back(id);
  }
  accounts[id] = std::move(account);
  return id;
}

// Visitors stand in order of arrival, so the first without a seat is the oldest such.
void PortalState::forgetOldestVisitor() {
  const auto oldest = std::ranges::find_if(visitors, [this](const std::string& id) {
    return std::ranges::none_of(places, [&](const auto& place) { return place.second.seat.entityId == id; });
  });
  if (oldest == visitors.end()) return;
  // Logins go before their account: one left behind would make accounts.at throw when it is
  // seated. The list entry goes last, as both steps above read the id through it.
  logins.remove_if([&](const Login& login) { return login.accountId == *oldest; });
  accounts.erase(*oldest);
  visitors.erase(oldest);
}

std::string PortalState::addRoom(Room room) {
  const auto id = nextId();
  if (room.key.empty()) room.key = ZarRandomText(10);
  if (room.name.empty()) room.name = "room" + id;
  rooms[id] = std::move(room);
  return id;
}

// New logins go to the front, so a search from the back meets the oldest first. Bound ones are
// spared, and if all are bound the list grows. An empty accountId makes a nameless login, as for a
// guest; an unknown one throws.
Login& PortalState::addLogin(const std::string& accountId) {
  if (logins.size() >= kMostKept) {  // not everybody signs out
    const auto oldest = std::ranges::find(logins.rbegin(), logins.rend(), false, &Login::isBound);
    // base() points one past the element that the reverse iterator means, hence the step back.
    if (oldest != logins.rend()) logins.erase(std::prev(oldest.base()));
  }
  return logins.emplace_front(Login{.name = accountId.empty() ? "" : accounts.at(accountId).name,
                                    .accountId = accountId,
                                    .accessKey = ZarRandomText(kSecretLength),
                                    .token = ZarRandomText(kSecretLength)});
}

// The newest match wins. An empty endpoint finds the newest login that no endpoint has taken yet.
Login* PortalState::loginAt(const std::string& endpoint) {
  for (auto& login : logins) {
    if (login.endpoint == endpoint) return &login;
  }
  return nullptr;
}

// Takes Basic credentials in four forms: the token alone, "endpoint:token", "name:accessKey" and
// "name:password". The first three find an existing login. A password opens a new one if
// beginsLogin is set, and otherwise finds the account's newest, or fails when there is none.
Login& PortalState::authenticate(const std::string& authorization, bool beginsLogin) {
  constexpr std::string_view kBasic = "Basic ";
  const auto decoded =
      authorization.starts_with(kBasic) ? ZarBase64Decode(authorization.substr(kBasic.size())) : std::nullopt;
  if (!decoded || decoded->empty()) throw Unauthorized();
  const auto shown = ZarAsText(*decoded);
  for (auto& login : logins) {
    // Logins of the gateway have neither token nor key; without this line "ann:" would match one
    // of them.
    if (login.token.empty()) continue;
    if (shown == login.token || shown == login.endpoint + ':' + login.token ||
        shown == login.name + ':' + login.accessKey)
      return login;
  }
  for (const auto& [id, account] : accounts) {
    if (shown != account.name + ':' + account.password) continue;
    if (beginsLogin) return addLogin(id);
    for (auto& login : logins) {
      if (login.accountId == id) return login;
    }
  }
  throw Unauthorized();
}

std::string PortalState::roomIdOf(const std::string& id) const {
  if (rooms.contains(id)) return id;
  for (const auto& [own, room] : rooms) {
    // A number of 0 means that none was set, so "0" must not find such a room.
    if (room.conferenceNumber != 0 && std::to_string(room.conferenceNumber) == id) return own;
  }
  throw Fault{"InvalidArgumentFault", "Conference ID is invalid"};
}

std::string PortalState::roomIdByKey(const std::string& key) const {
  for (const auto& [id, room] : rooms) {
    if (room.key == key) return id;
  }
  throw Fault{"GeneralFault", "Room not found for roomKey = " + key};
}

std::string PortalState::conferenceIdOf(const std::string& roomId) const { return rooms.at(roomId).name + '@' + host; }

std::string PortalState::managerAddress() const {
  return conduct.managerAddress.value_or("manager@" + ownManager + ";transport=" + (isManagerPlain ? "TCP" : "TLS") +
                                         "&relayTLS=" + (conduct.relayUsesTls ? "true" : "false"));
}

std::vector<Seat*> PortalState::seatsIn(const std::string& roomId) {
  std::vector<Seat*> seats;
  for (auto& [endpoint, place] : places) {
    if (place.seat.roomId == roomId) seats.push_back(&place.seat);
  }
  return seats;
}

// The order of the checks decides which fault is reported: a wrong PIN for a locked room gives
// ConferenceLockedFault. The owner gets past the lock, but still needs the PIN and a free room. A
// room without a PIN accepts whatever is sent.
void PortalState::join(const Login& login, const std::string& roomId, const std::string& pin) {
  const Room& room = rooms.at(roomId);
  const bool isGuest = login.accountId.empty(), isOwner = !isGuest && room.ownerId == login.accountId;
  if (!login.isBound) throw Fault{"EndpointNotBoundFault", "Endpoint not bound to the user requesting the operation"};
  if (room.isDisabled) throw Fault{"GeneralFault", "Room is disabled"};
  if (room.isLocked && !isOwner) throw Fault{"ConferenceLockedFault", "Conference is Locked"};
  if (room.pin != pin && !room.pin.empty()) throw Fault{isGuest ? "WrongPinFault" : "WrongPINFault", "Wrong PIN"};
  if (room.isFull) throw Fault{"GeneralFault", "Room is full"};
  seat(login, roomId);
}

// Replaces the place the endpoint had before. An account gets a new participantId at each seating,
// while a guest keeps the guest number.
void PortalState::seat(const Login& login, const std::string& roomId) {
  const Account* const account = login.accountId.empty() ? nullptr : &accounts.at(login.accountId);
  places[login.endpoint] = {{.endpoint = login.endpoint,
                             .address = addresses[login.endpoint],
                             .roomId = roomId,
                             .conferenceId = conferenceIdOf(roomId),
                             .participantId = account ? nextId() : login.guestId,
                             .entityId = account ? login.accountId : "0",
                             .displayName = account ? account->displayName : login.guestName,
                             .isOwner = account && rooms.at(roomId).ownerId == login.accountId,
                             .isAdmin = account && account->type == "Admin"}};
  if (!conduct.holdsJoins) sendJoin(login.endpoint);
}

void PortalState::sendJoin(const std::string& endpoint) {
  if (!places.contains(endpoint)) return;
  const Seat& seat = places.at(endpoint).seat;
  const auto number = rooms.at(seat.roomId).conferenceNumber;
  const auto info = tag("minMediaPort", std::to_string(conduct.minMediaPort)) +
                    tag("maxMediaPort", std::to_string(conduct.maxMediaPort)) +
                    tag("vrProxyConfig", conduct.alwaysUsesRelay ? "ALWAYS" : "AUTO") +
                    tag("conferenceId", number != 0 ? std::to_string(number) : seat.roomId);
  // Runs when the endpoint answers, perhaps after it has left or been seated anew. It therefore
  // captures the participantId by value and looks the place up again.
  const auto entered = [endpoint, id = seat.participantId](PortalState& state) {
    const auto place = state.places.find(endpoint);
    if (place == state.places.end() || place->second.seat.participantId != id) return;
    // From now on a status without a conference means that the endpoint has left; see onChanged.
    place->second.isEntered = true;
    if (state.rooms.at(place->second.seat.roomId).isLecture) state.sendLecture(place->second.seat);
  };
  outbox.push_back({endpoint,
                    ZarCsEmcpParserJoinConfCom{.ConferenceId = seat.conferenceId,
                                               .DisplayName = seat.displayName,
                                               .Resume = false,
                                               .RouterId = "router",
                                               .RouterAddress = conduct.routerAddress,
                                               .RouterInfo = info},
                    entered});
}

// The place is gone at once, without waiting for the endpoint to confirm.
void PortalState::remove(const std::string& endpoint) {
  outbox.push_back({endpoint, ZarCsEmcpParserLeaveConfCom()});
  places.erase(endpoint);
}

void PortalState::ring(Login& login, const std::string& source, const std::string& roomId,
                       const std::string& inviterId) {
  // Kept for endRing, which seats the login here if the ring is accepted.
  login.ringingRoomId = roomId;
  const auto info = inviterId.empty() ? "" : tag("conferenceId", roomId) + tag("inviterEntityID", inviterId);
  outbox.push_back(
      {login.endpoint, ZarCsEmcpParserStartRingCom{.Source = source, .Duration = 60, .RingInfo = bytesOf(info)}});
}

void PortalState::send(const std::string& endpoint, VCAP20RequestMessage::Payload request) {
  // The same RequestID serves for all, because onAppEvent goes by the kind of response and not by
  // its number.
  const VCAP20Message message{.message = VCAP20RequestMessage{.RequestID = 1, .payload = std::move(request)}};
  outbox.push_back({endpoint, ZarCsEmcpParserAppMsgCom{.AppMsg = bytesOf(xml::write(message))}});
}

// In a lecture all but the presenter are muted; outside one nobody is.
void PortalState::sendLecture(const Seat& seat) {
  const Room& room = rooms.at(seat.roomId);
  VCAP20LectureStatusUpdateType update{.muteAudio = room.isLecture && room.presenter != seat.participantId,
                                       .Lecture = room.isLecture};
  for (const Seat* other : seatsIn(seat.roomId)) {
    // The room knows its presenter by participantId, but the endpoint is told the address at the
    // router. If the presenter has no seat, the field stays unset.
    if (other->participantId == room.presenter) update.PresenterParticipantId = other->address;
  }
  send(seat.endpoint, VCAP20LectureModeRequest{.update = update});
}

void PortalState::onRunning(const std::string& endpoint, const std::string& address) {
  addresses[endpoint] = address;
  Login* login = loginAt(endpoint);
  if (!login) {  // a gateway names its endpoint to nobody but the manager
    // Takes the newest login without an endpoint, and only if its access key was emptied by the
    // gateway's request.
    login = loginAt("");
    if (!login || !login->accessKey.empty()) return;
    login->endpoint = endpoint;
  }
  // An endpoint that starts again has to bind again.
  login->isBound = false;
  if (conduct.bind == Conduct::Bind::Never) return;
  login->challenge = login->accessKey.empty() ? "" : ZarRandomText(40);
  VCAP20BindUserRequest request{.Username = login->name, .UserProfile = profile()};
  if (!login->challenge.empty()) request.Challenge = login->challenge;
  send(endpoint, request);
  // With a challenge, the login stays unbound until onAppEvent has seen the response. Without one
  // there is nothing to check, so it is bound and acknowledged right away.
  if (!login->challenge.empty()) return;
  login->isBound = true;
  send(endpoint, VCAP20BindUserAckRequest{.bindSuccess = true});
}

void PortalState::onAppEvent(const std::string& endpoint, const std::string& event) {
  const auto message = xml::parse<VCAP20Message>(event);
  const auto* response = message ? std::get_if<VCAP20ResponseMessage>(&message->message) : nullptr;
  const auto* answer = response ? std::get_if<VCAP20BindUserResponse>(&response->payload) : nullptr;
  Login* const login = loginAt(endpoint);
  // Events other than a bind response are ignored, as is text that doesn't parse. Under
  // Unacknowledged even a correct response goes unheard, and the login stays unbound.
  if (!answer || !login || conduct.bind == Conduct::Bind::Unacknowledged) return;
  // Computes the expected response from the same challenge and key. Under Refused the right one
  // fails as well, and the endpoint is told so.
  login->isBound =
      conduct.bind != Conduct::Bind::Refused &&
      answer->ChallengeResponse == ZarPortalSessionMakeChallengeResponse(login->challenge, login->accessKey);
  send(endpoint, VCAP20BindUserAckRequest{.bindSuccess = login->isBound});
}

void PortalState::onChanged(const std::string& endpoint, const ZarCsEmcpParserEndpointStatusType& status) {
  constexpr auto kNoEnd = ZarCsEmcpParserLastRingReasonType::None;
  record(announcements, {endpoint, status});
  // A status sent before the endpoint has entered has no conference either, and must not cost it
  // the place it was just given.
  if (!status.ConferenceId && places.contains(endpoint) && places.at(endpoint).isEntered) places.erase(endpoint);
  if (Login* const login = loginAt(endpoint); login && status.LastRing.value_or(kNoEnd) != kNoEnd)
    endRing(*login, *status.LastRing);
}

void PortalState::endRing(Login& login, ZarCsEmcpParserLastRingReasonType end) {
  using enum ZarCsEmcpParserLastRingReasonType;
  using Reason = ZarCsEmcpParserStopAlertReasonType;
  // Both are emptied as they are read, so a later status that repeats the same LastRing finds
  // neither room nor caller and does nothing.
  const auto roomId = std::exchange(login.ringingRoomId, ""), caller = std::exchange(login.caller, "");
  if (end == Accepted && rooms.contains(roomId)) {
    seat(login, roomId);
    // The caller is seated after the one who accepted, provided that its endpoint still has a
    // login.
    if (const Login* other = caller.empty() ? nullptr : loginAt(caller)) seat(*other, roomId);
  } else if (!caller.empty()) {
    // Ends other than Busy reach the caller as Rejected, including an accepted ring whose room is
    // unknown.
    outbox.push_back({caller, ZarCsEmcpParserStopAlertCom{end == Busy ? Reason::Busy : Reason::Rejected}});
  }
}

// The login stays, unbound, so the same endpoint can run and bind again without a new sign-in.
void PortalState::onExit(const std::string& endpoint) {
  places.erase(endpoint);
  addresses.erase(endpoint);
  if (Login* const login = loginAt(endpoint)) login->isBound = false;
}

}  // namespace loopback::conferenceportal
