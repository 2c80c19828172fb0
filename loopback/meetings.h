// What the loopback service knows: accounts, rooms, and everybody who holds a token. The web APIs and the signalling
// service work on the same state, each inside `with`.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace loopback {

/// The fields of a form by name.
using Parameters = std::map<std::string, std::string>;

struct Account {
  std::string id, password, userName;
};

struct Room {
  std::string id{}, name{};
  int maxSeat = 10;
  std::string pinCode{};   ///< signs in to this room without an account
  std::string password{};  ///< empty: none is asked for
  bool hasLobby = false;   ///< visitors wait until somebody in the meeting lets them in
  bool asksForName = false;
  std::string meetingID{};  ///< empty while no meeting runs; also the conference id of the signalling
};

/// How far a visitor has come. `InLobby` ends when the signalling service admits or turns away the visitor.
enum class Stage { Invited, InSession, Prepared, InLobby, Admitted, Joined, Left };

/// Somebody on the way into a meeting. The application gets `invitation` from the portal when it starts the meeting;
/// the meeting service changes it into `token`, which every later request and the signalling connection carry.
struct Visitor {
  std::string invitation, token;
  std::string proof{};  ///< of the invitation, as a client shows it
  std::string roomID;
  std::string displayName;
  std::string role = "User";  ///< "SuperVisor", "Staff", "User" or "Customer"
  bool isGuest = false;
  Stage stage = Stage::Invited;
};

struct Survey {
  std::string id, title, question;
  int questionType = 1;
  std::vector<std::string> choices;
  bool isSaved = false;
};

/// Something that a client reported or asked to be done: a status notice, an invitation mail, a callout, an uploaded
/// log.
struct ClientAction {
  std::string action;
  Parameters parameters;
};

/// What a client needs to connect its media.
struct MediaAccess {
  std::string portalAddress, user, password, roomKey;
};

/// What a client needs to have speech recognised and translated.
struct SpeechAccess {
  std::string recognitionAddress = "wss://127.0.0.1:1";  ///< set by the speech servers
  std::string textUrl;
  /// What has been handed out and is still good. A test lets them expire by taking them away.
  std::set<std::string> amiVoicePasswords, speechTokens, textTokens;
};

struct State {
  std::map<std::string, Account> accounts;            ///< by id
  std::map<std::string, Room> rooms;                  ///< by id
  std::map<std::string, std::string> portalSessions;  ///< account id (or room id after a PIN code) by session
  std::vector<Visitor> visitors;
  std::vector<Survey> surveys;
  std::vector<ClientAction> clientActions;

  // Where a joining client is sent.
  std::string conferenceAddress = "ws://127.0.0.1:1/";  ///< signalling; set by the signalling service
  /// Set by the conferencing servers. It is called inside `with`, and must not come back here. Without it a client is
  /// sent to a portal that isn't there.
  std::function<MediaAccess(const Visitor&, const Room&)> grantMedia;
  SpeechAccess speech;

  Visitor* findVisitor(const std::string& token) {
    for (auto& visitor : visitors) {
      if (!token.empty() && visitor.token == token) return &visitor;
    }
    return nullptr;
  }
  Room* findMeeting(const std::string& meetingID) {
    for (auto& [id, room] : rooms) {
      if (!meetingID.empty() && room.meetingID == meetingID) return &room;
    }
    return nullptr;
  }
};

class Meetings {
 public:
  /// `meetings.with([&](State& state) { return state.rooms.size(); })`; never call out from inside.
  template <class Function>
  auto with(Function function) {
    const std::lock_guard lock(mutex_);
    return function(state_);
  }

 private:
  std::mutex mutex_;
  State state_;
};

}  // namespace loopback
