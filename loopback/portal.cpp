// The portal's web API: a client signs in, looks at its rooms and starts a meeting in one of them.
#include <sstream>

#include "loopback/journal.h"
#include "loopback/json.h"
#include "loopback/webapis.h"

namespace loopback {
namespace {

// It ends in a slash, and an action's path is appended as it stands: "meeting/" gives
// "/api/ktlite/user/meeting/". Actions with an empty path live at this address itself.
constexpr char kRoot[] = "/api/ktlite/user/";

/// Thrown by an action; becomes the error envelope.
struct Refused {
  // The code ends up as error_cd and the message as error_msg. answerPortal adds the method, so an
  // action needn't know the name it was called by.
  std::string code, message;
};

// Returns a reference into the state, so whatever a caller changes is changed in the stored room.
// An unknown ID ends the whole action with a refusal.
Room& room(State& state, const std::string& id) {
  const auto found = state.rooms.find(id);
  if (found == state.rooms.end()) throw Refused{"ROOM", "no such room"};
  return found->second;
}

// Starting twice is harmless: a room that has a meeting keeps its ID, so later callers come to the
// same meeting. The ID stays in the room, where roomStatus finds it.
std::string startMeeting(Room& room) {
  if (room.meetingID.empty()) room.meetingID = newName("meeting");
  return room.meetingID;
}

// The owner is an account's ID after a login by password and a room's ID after one by PIN code.
// makeRoomAmong runs before the insertion, so it can't touch the session that is returned here.
std::string beginSession(State& state, const std::string& owner) {
  makeRoomAmong(state.portalSessions, [](const auto& session) { return session.first; });
  return state.portalSessions.emplace(newName("session"), owner).first->first;
}

Json logIn(State& state, const Parameters& parameters) {
  const auto account = state.accounts.find(at(parameters, "id"));
  // The order of the two tests matters: the password is read only when the account was found. Both
  // failures give the same refusal, so the answer doesn't tell which of the two was wrong.
  if (account == state.accounts.end() || account->second.password != at(parameters, "pw")) {
    throw Refused{"LOGIN", "wrong account or password"};
  }
  const auto session = beginSession(state, account->first);
  // Flags differ in type from field to field: save_sharing_file_flg is a number,
  // enable_super_visor a string.
  return object({{"type", "account"},
                 {"session", session},
                 {"save_sharing_file_flg", 0},
                 {"service_type", "meeting"},
                 {"enable_super_visor", "1"},
                 {"user_info", object({{"user_id", account->first}, {"user_name", account->second.userName}})},
                 {"member_info", object({{"lang", "en"}})},
                 {"meeting_version", "5"}});
}

// Signs in to a room instead of an account. The first room with this PIN code wins, and its
// meeting starts at once if it has none.
Json logInWithPinCode(State& state, const Parameters& parameters) {
  for (auto& [id, room] : state.rooms) {
    // Rooms without a PIN code are passed over before the comparison; otherwise an empty pin_cd
    // would open them.
    if (room.pinCode.empty() || room.pinCode != at(parameters, "pin_cd")) continue;
    const auto session = beginSession(state, id);
    return object(
        {{"session", session}, {"room_id", id}, {"meeting_id", startMeeting(room)}, {"meeting_version", "5"}});
  }
  throw Refused{"PIN", "wrong PIN code"};
}

Json roomList(State& state, const Parameters&) {
  const auto rooms = array(state.rooms, [](const auto& entry) {
    const auto& room = entry.second;
    return object(
        {{"room_info",
          object({{"room_id", room.id}, {"room_name", room.name}, {"max_seat", std::to_string(room.maxSeat)}})}});
  });
  return object({{"rooms", object({{"room", rooms}})}});
}

// Takes several IDs between commas: "room-1,room-2" gives two entries in that order, and an empty
// text gives none. One unknown ID refuses the whole request, because room() throws.
Json roomStatus(State& state, const Parameters& parameters) {
  picojson::array rooms;
  std::istringstream ids(at(parameters, "room_id"));
  for (std::string id; std::getline(ids, id, ',');) {
    const auto& found = room(state, id);
    picojson::array participants;
    for (const auto& visitor : state.visitors) {
      // Visitors at another stage than Joined appear neither in the list nor in pcount, which is
      // the size of that list.
      if (visitor.roomID != id || visitor.stage != Stage::Joined) continue;
      participants.push_back(
          Json(object({{"participant_token", visitor.token}, {"participant_name", visitor.displayName}})));
    }
    auto status = object({{"room_id", id},
                          {"status", found.meetingID.empty() ? 0 : 1},
                          {"pcount", static_cast<int>(participants.size())},
                          {"participants", participants},
                          {"tele_conference_url", ""},
                          {"onetime_did", object({{"h323", ""}, {"sip", ""}})},
                          {"reservations", picojson::array()}});
    // The ID and the PIN code are left out when there are none, rather than sent as empty strings.
    if (!found.meetingID.empty()) status["meeting_id"] = Json(found.meetingID);
    if (!found.pinCode.empty()) status["pin_cd"] = Json(found.pinCode);
    rooms.push_back(Json(status));
  }
  return object({{"room_status", rooms}});
}

Json start(State& state, const Parameters& parameters) {
  // The room is looked up first, so a refusal leaves neither a meeting nor a visitor behind.
  auto& chosen = room(state, at(parameters, "room_id"));
  startMeeting(chosen);
  Visitor& visitor = addVisitor(state, chosen.id);
  visitor.role = "Staff";
  return object({{"token", visitor.invitation}});
}

// Serves the actions that only report something: it keeps the name and the parameters and answers
// with an empty object.
Json remember(State& state, const Parameters& parameters) {
  record(state.clientActions, {actionOf(parameters), parameters});
  return picojson::object();
}

// Makes one function for each text, with the signature that the table wants. The text must be a
// named array with static storage, since a string literal can't be a template argument.
template <const char* text>
Json constant(State&, const Parameters&) {
  return membersOf(text);
}

constexpr char kCountries[] =
    R"({"country_list":{"country":[
    {"country_key":"jp","country_name":"Japan"},{"country_key":"us","country_name":"USA"}]}})";
constexpr char kRegions[] = R"({"regions":[{"id":"1","name":"Tokyo"},{"id":"2","name":"Oregon"}]})";
constexpr char kDialinNumbers[] = R"({"dialin_numbers":{"dialin_number":[{"number":"+81 3 0000 0000",
    "type_name":"toll","region_name":"Tokyo","country_name":"Japan","location_name":"Tokyo"}]}})";
constexpr char kAddresses[] = R"({"count":2,"addresses":{"address":[
    {"address_id":"1","protocol":"sip","name":"Meeting room","sip_user_name":"room","ip_address":"127.0.0.1"},
    {"address_id":"2","protocol":"h323","name":"Hall","sip_user_name":null,"ip_address":"127.0.0.2"}]}})";
constexpr char kBoxPlan[] = R"({"plan_type":1})";
constexpr char kBoxConfiguration[] = R"({"update_datetime":1600000000,"is_publish":"1","configurations":{
    "is_disable_edit_box_account":"0","is_disable_edit_box_network":"0","is_disable_edit_box_proxy":"1",
    "is_disable_edit_box_update":"0","is_disable_box_update_notification":"0","is_disable_box_auto_update":"0",
    "is_disable_windows_auto_update":"1"}})";

struct Action {
  const char* path;  ///< below kRoot
  const char* name;
  bool needsSession;
  Json (*run)(State&, const Parameters&);
};
// Name and path must both match, so the same name under another path is a different action. Only
// the two logins and the list of countries do without a session.
constexpr Action kActions[] = {
    {"", "action_login_with_account", false, logIn},
    {"", "action_login_with_pincode", false, logInWithPinCode},
    {"", "action_update", true, remember},
    {"", "action_get_room_list", true, roomList},
    {"", "action_get_room_status", true, roomStatus},
    {"", "action_get_country_list", false, constant<kCountries>},
    {"", "action_upload_client_log", true, remember},
    {"", "action_get_box_plan", true, constant<kBoxPlan>},
    {"meeting/", "action_start", true, start},
    {"meeting/", "action_get_region_list", true, constant<kRegions>},
    {"meeting/", "action_get_dialin_number_list", true, constant<kDialinNumbers>},
    {"addressbook/", "action_get_videoconf_list", true, constant<kAddresses>},
    {"box/", "action_get_box_configuration", true, constant<kBoxConfiguration>},
    {"box/", "action_set_box_client_info", true, remember},
};

}  // namespace

// Finds the action, checks the session if it needs one, and wraps the result as status 1 with
// data. Whatever is refused on the way, also inside the action, becomes status 0: a wrong PIN code
// gives error_cd "PIN" with the method "action_login_with_pincode". Only an action that isn't in
// the table sets the HTTP status, to 404.
Answer answerPortal(State& state, const Request& request) {
  try {
    for (const auto& [path, name, needsSession, run] : kActions) {
      if (request.action != name || request.resource() != std::string(kRoot) + path) continue;
      if (needsSession && !state.portalSessions.contains(at(request.parameters, "tulm_session"))) {
        throw Refused{"SESSION", "not signed in"};
      }
      return {.body = Json(object({{"status", 1}, {"data", run(state, request.parameters)}})).serialize()};
    }
    return {.status = 404, .body = "<html>no such action</html>"};
  } catch (const Refused& refused) {
    return {.body = Json(object({{"status", 0},
                                 {"error_msg", refused.message},
                                 {"error_info", object({{"error_cd", refused.code}, {"method", request.action}})}}))
                        .serialize()};
  }
}

}  // namespace loopback
