// The meeting service's web API: a client begins a session with its invitation, prepares the join, and asks for the
// small services of a running meeting.
#include <openssl/sha.h>

#include "base/bytes/hex.h"
#include "loopback/journal.h"
#include "loopback/json.h"
#include "loopback/webapis.h"

namespace loopback {
namespace {

// Answers the web requests by which a client gets into a meeting and uses its small services. A
// session starts with the proof of an invitation, for which beginSession hands out a token; the
// other actions need that token, by which answerMeetingService finds the visitor before it looks
// up the handler in kActions. Handlers work directly on the shared State and move the visitor's
// stage on, from InSession to Prepared or InLobby and then Joined. They build their answers with
// reply, so that success or failure stands in the body as a status.
constexpr int kInvitationRounds = 1000;  // as many as every client of the service

/// SHA-1 in hexadecimal digits, of each round's result again.
std::string digest(std::string text, int rounds) {
  // Each further round hashes the 40 hexadecimal digits of the last one as text, not its 20 raw
  // bytes. Two rounds of "abc" are thus the SHA-1 of the digits of SHA-1("abc"). A client has to
  // do the same to get an equal result.
  for (; rounds > 0; --rounds) {
    unsigned char hash[SHA_DIGEST_LENGTH];
    SHA1(reinterpret_cast<const unsigned char*>(text.data()), text.size(), hash);
    text = ZarHexEncode(hash);
  }
  return text;
}

// Every status but "200" makes the result "NG", also the "100" by which prepareJoin asks for more.
// "result" and "detail" are set last and replace members of the same name.
picojson::object reply(const char* status, picojson::object members = {}, const char* description = "") {
  const bool isGood = std::string_view(status) == "200";
  members["result"] = Json(isGood ? "OK" : "NG");
  members["detail"] = Json(object({{"status", status}, {"description", description}}));
  return members;
}

picojson::object beginSession(State& state, const Parameters& parameters) {
  for (auto& visitor : state.visitors) {
    // A visitor without an invitation can't be reached by any proof.
    if (visitor.invitation.empty()) continue;
    // Worked out at the first need and kept, since it takes 1000 rounds of hashing for each
    // visitor that the search passes. Whoever changes an invitation later must empty its proof
    // too.
    if (visitor.proof.empty()) visitor.proof = proofOf(visitor.invitation);
    if (visitor.proof != at(parameters, "volatileToken")) continue;
    const auto& room = state.rooms[visitor.roomID];
    // Starting again with the same invitation overwrites the token, and findVisitor then no longer
    // knows the earlier one.
    visitor.token = newName("token");
    visitor.stage = Stage::InSession;
    return reply("200",
                 object({{"token", visitor.token},
                         {"displayName", visitor.displayName},
                         {"applicationName", "loopback"},
                         {"userRole", visitor.role},
                         {"connectionType", room.hasLobby ? "Lobby" : "Conference"},
                         {"requireNameInput", room.asksForName ? "true" : "false"},
                         {"anonymousLabel", object({{"key", "guest"}, {"label", "Guest"}})},
                         {"permission", object({{"conferenceOperation", "0xFFFFFFFF"}, {"sharing", "ffffffff"}})},
                         {"deviceMuteConfiguration", object({{"camera", "on"}, {"microphone", "user"}})},
                         {"logoUrl", object({{"top", "https://127.0.0.1/logo.png"}})},
                         {"enableWhiteboardExtension", picojson::array{picojson::value("png")}},
                         {"layoutMode", "pc"},
                         {"enable_update_client_data", true}}));
  }
  return reply("401", {}, "unknown invitation");
}

// The password comes either plain or, with hashType "SHA1", as a salted digest that is worked out
// here again from the room's own password.
bool isRight(const Room& room, const Parameters& parameters) {
  const auto given = at(parameters, "password");
  if (at(parameters, "hashType") != "SHA1") return given == room.password;
  const auto count = at(parameters, "hashCount");
  // The salt stands before the password and goes into the first round only. With salt "ab",
  // password "cave" and count 2, "abcave" is hashed, then the digits of that hash. No count means
  // one round.
  return given == digest(at(parameters, "hashSalt") + room.password, count.empty() ? 1 : std::stoi(count));
}

// Serves both the direct way into the meeting and the one through the lobby. While something is
// missing, the visitor's name and stage stay as they are and no meeting begins, so the client can
// ask the user and call again.
picojson::object prepareJoin(State& state, Visitor& visitor, const Parameters& parameters) {
  auto& room = state.rooms[visitor.roomID];
  picojson::object missing;
  if (!isRight(room, parameters)) {
    // Tells a wrong password from one that wasn't sent, so the client knows whether to complain or
    // just to ask. The check of the name still follows, and one answer can name both.
    missing["conferencePassword"] = Json(parameters.contains("password") ? "INVALID" : "REQUIRED");
  }
  if (room.asksForName && at(parameters, "displayName").empty()) missing["requireDisplayName"] = Json("REQUIRED");
  if (!missing.empty()) return reply("100", missing);

  // The first visitor who gets this far starts the meeting; later ones find its ID set and share
  // it. It has to be there before the media access is granted, as the room key below is made from
  // it.
  if (room.meetingID.empty()) room.meetingID = newName("meeting");
  visitor.displayName = at(parameters, "displayName");
  visitor.isGuest = at(parameters, "anonymous") == "1";
  // Reached with an empty name only in a room that doesn't ask for one, since the others were
  // answered above.
  if (visitor.displayName.empty()) visitor.displayName = "Guest";
  // The mere presence of the parameter decides, whatever its value.
  visitor.stage = parameters.contains("action_JoinToLobby") ? Stage::InLobby : Stage::Prepared;
  // Comes after the name, guest flag and stage are set, so grantMedia sees the visitor as it will
  // join.
  const auto media = state.grantMedia
                         ? state.grantMedia(visitor, room)
                         : MediaAccess{"https://127.0.0.1:1/", "loopback", "loopback", room.meetingID + "-key"};
  return reply("200", object({{"conferenceAddress", state.conferenceAddress},
                              {"displayName", visitor.displayName},
                              {"un", media.user},
                              {"pw", media.password},
                              {"darodRoomKey", media.roomKey},
                              {"portalAddress", media.portalAddress},
                              {"conferenceID", room.meetingID},
                              {"locationTag", "local"},
                              {"isGuest", visitor.isGuest},
                              {"liveServerAddress", ""},
                              {"contentAddress", ""}}));
}

// Changes the stage only; the addresses and keys for connecting were already in the answer of
// prepareJoin.
picojson::object join(State&, Visitor& visitor, const Parameters&) {
  visitor.stage = Stage::Joined;
  return reply("200");
}

// Keeps the action with all its parameters and does nothing else about it. Several actions in the
// table come straight here.
picojson::object remember(State& state, Visitor&, const Parameters& parameters) {
  record(state.clientActions, {actionOf(parameters), parameters});
  return reply("200");
}

picojson::object inviteByMail(State& state, Visitor& visitor, const Parameters& parameters) {
  // Without an address nothing is recorded.
  if (at(parameters, "mailAddress").empty()) return reply("701", {}, "no address");
  return remember(state, visitor, parameters);
}

picojson::object createSurvey(State& state, Visitor&, const Parameters& parameters) {
  Survey survey{newName("survey"),
                at(parameters, "title"),
                at(parameters, "quickEnqueteQuestion"),
                std::stoi(at(parameters, "quickEnqueteQuestionType")),
                {},
                at(parameters, "save_flg") == "1"};
  // The choices arrive as text that holds a JSON array of strings, such as ["Yes","No"], and keep
  // their order.
  picojson::value choices;
  picojson::parse(choices, at(parameters, "quickEnqueteAttributeList"));
  for (const auto& choice : choices.get<picojson::array>()) survey.choices.push_back(choice.get<std::string>());
  record(state.surveys, survey);
  return reply("200", object({{"quickEnqueteID", survey.id}}));
}

// Shared by the list and the detail, so both show a survey alike. The choices are left out;
// surveyDetail adds them.
picojson::object describe(const Survey& survey) {
  return object({{"quickEnqueteID", survey.id},
                 {"title", survey.title},
                 {"quickEnqueteQuestion", survey.question},
                 {"quickEnqueteQuestionType", survey.questionType},
                 {"ownership", 1}});
}

picojson::object listSurveys(State& state, Visitor&, const Parameters&) {
  return reply("200", object({{"quickEnqueteListCount", static_cast<int>(state.surveys.size())},
                              {"quickEnqueteList", array(state.surveys, describe)}}));
}

picojson::object surveyDetail(State& state, Visitor&, const Parameters& parameters) {
  for (const auto& survey : state.surveys) {
    if (survey.id != at(parameters, "quickEnqueteID")) continue;
    auto detail = describe(survey);
    int number = 0;
    detail["quickEnqueteAttributeCount"] = Json(static_cast<int>(survey.choices.size()));
    // Choices have no stored ids: each gets its position, counted from 1, as both ID and sort key.
    // "Yes" and "No" become 1 and 2, which stays true only while their order doesn't change.
    detail["quickEnqueteAttributeList"] = Json(array(survey.choices, [&](const std::string& label) {
      ++number;
      return object({{"quickEnqueteAttributeID", std::to_string(number)},
                     {"quickEnqueteAttributeLabel", label},
                     {"quickEnqueteAttributeSort", number}});
    }));
    return reply("200", detail);
  }
  return reply("404", {}, "no such survey");
}

// Room is made before the insertion, so the new secret isn't yet among those that makeRoomAmong
// sees. The secret is good for as long as it stays in the set.
std::string handOut(std::set<std::string>& secrets, const std::string& kind) {
  makeRoomAmong(secrets);
  return *secrets.insert(newName(kind)).first;
}

// Needs the ID of a running meeting, as prepareJoin gave it in "conferenceID"; an empty one finds
// none. Each call hands out a new password.
picojson::object speechSettings(State& state, Visitor&, const Parameters& parameters) {
  if (!state.findMeeting(at(parameters, "conferenceID"))) return reply("404", {}, "no such meeting");
  return reply("200", object({{"AmiClientId", "loopback"},
                              {"AmiClientPassword", handOut(state.speech.amiVoicePasswords, "amivoice-secret")},
                              {"AmiSpeechServerAddress", state.speech.recognitionAddress},
                              {"AmiDsrServerUri", state.speech.recognitionAddress},
                              {"AmiGramFileName", "-a-general"},
                              {"AmiUserWord", "loopback るーぷばっく"}}));
}

// The two secrets go into separate sets, so either can expire while the other is still good.
picojson::object translatorToken(State& state, Visitor&, const Parameters& parameters) {
  if (!state.findMeeting(at(parameters, "conferenceID"))) return reply("404", {}, "no such meeting");
  return reply("200", object({{"MSSpeechServicesRegion", state.speech.recognitionAddress},
                              {"MSSpeechServicesToken", handOut(state.speech.speechTokens, "speech-secret")},
                              {"MSTextURL", state.speech.textUrl},
                              {"MSTextToken", handOut(state.speech.textTokens, "text-secret")}}));
}

// The text is a template argument, so each instance is a plain function that fits into the table.
// It must be a JSON object, because its members become those of the reply.
template <const char* text>
picojson::object constant(State&, Visitor&, const Parameters&) {
  return reply("200", membersOf(text));
}

// The codes of one language may differ between the lists: English has the m-code "en-US" as a
// source and "en" as a target. Arabic is only a target.
constexpr char kLanguages[] = R"({"type":"source",
    "speechSourceLangList":[
      {"label":"English","v-code":"en","m-code":"en-US","isWritingDirectionRightToLeft":false},
      {"label":"Japanese","v-code":"ja","m-code":"ja","isWritingDirectionRightToLeft":false},
      {"label":"French","v-code":"fr","m-code":"fr-FR","isWritingDirectionRightToLeft":false}],
    "speechTransLangList":[
      {"label":"Arabic","v-code":"ar","m-code":"ar","isWritingDirectionRightToLeft":true},
      {"label":"English","v-code":"en","m-code":"en","isWritingDirectionRightToLeft":false},
      {"label":"Japanese","v-code":"ja","m-code":"ja","isWritingDirectionRightToLeft":false},
      {"label":"French","v-code":"fr","m-code":"fr","isWritingDirectionRightToLeft":false}]})";
constexpr char kCountries[] = R"({"your_country":{"index":1},"countries":{"country":[
    {"id":"1","region":"Asia","name":"Japan","code":"81"},{"id":"2","region":"America","name":"USA","code":"1"}]}})";
constexpr char kAddresses[] = R"({"count":1,"addresses":{"address":[
    {"address_id":"1","protocol":"sip","name":"Meeting room","sip_user_name":"room","ip_address":"127.0.0.1"}]}})";

struct Action {
  const char* name;
  picojson::object (*run)(State&, Visitor&, const Parameters&);
};
// The session start isn't here, because a handler needs a visitor who was already found by token.
// A new action needs only a handler of this signature and a row.
constexpr Action kActions[] = {
    {"action_PrepareJoinConference", prepareJoin},
    {"action_JoinToLobby", prepareJoin},
    {"action_JoinConference", join},
    {"action_NoticeStatus", remember},
    {"action_update_client_data", remember},
    {"action_CalloutLegacyDevice", remember},
    {"action_SendInvitationMail", inviteByMail},
    {"action_createQuickEnquete", createSurvey},
    {"action_GetQuickEnqueteList", listSurveys},
    {"action_GetQuickEnqueteDetail", surveyDetail},
    {"action_GetSpeechLang", constant<kLanguages>},
    {"action_GetSpeechApiSetting", speechSettings},
    {"action_GetTranslatorToken", translatorToken},
    {"action_get_country_codes", constant<kCountries>},
    {"action_get_videoconf_list", constant<kAddresses>},
};

}  // namespace

std::string proofOf(const std::string& invitation) { return digest(invitation, kInvitationRounds); }

Answer answerMeetingService(State& state, const Request& request) {
  const auto serialize = [](picojson::object members) { return Answer{.body = Json(std::move(members)).serialize()}; };
  // Must come before the search by token, which the client gets only from this answer.
  if (request.action == "action_StartConferenceSession") return serialize(beginSession(state, request.parameters));
  Visitor* const visitor = state.findVisitor(at(request.parameters, "token"));
  // An unknown token is refused before the action is looked at, so "400" is seen only by clients
  // with a valid one.
  if (!visitor) return serialize(reply("401", {}, "unknown token"));
  for (const auto& [name, run] : kActions) {
    if (request.action == name) return serialize(run(state, *visitor, request.parameters));
  }
  return serialize(reply("400", {}, "unknown action"));
}

}  // namespace loopback
