// One meeting as the signalling service keeps it. Not thread-safe: the service's thread owns all of them.
#pragma once

#include <functional>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "loopback/json.h"
#include "loopback/meetings.h"

namespace loopback {

/// The far end of a client's connection.
class Peer {
 public:
  virtual ~Peer() = default;
  virtual void send(const std::string& text) = 0;
  virtual void close() = 0;     ///< after what was sent, with code 1000
  virtual void cut() = 0;       ///< at once and without a word
  virtual void holdNext() = 0;  ///< the next text follows the one after it
};

/// Somebody in a meeting or in its lobby.
struct Member {
  std::string id, name, role, token;
  std::weak_ptr<Peer> peer{};  ///< empty while the connection is lost
  bool isInLobby = false;
  bool isJoined = false;             ///< asked for the meeting's state and got it
  picojson::object status{};         ///< the mute states
  std::optional<int> missedPings{};  ///< counted while the connection is lost
};

/// Keeps what a meeting's members have told, and tells it to the others.
class Conference {
 public:
  /// Whoever stays away for this many pings has left.
  static constexpr int kMostMissedPings = 12;

  /// `moved` hears of everybody who is let in from the lobby or turned away, who joins, and who leaves.
  using Moved = std::function<void(const std::string& token, Stage stage)>;
  Conference(std::string id, Moved moved) : id_(std::move(id)), moved_(std::move(moved)) {}

  /// Somebody connected, for the first time or again.
  Member& enter(Member visitor);
  /// A connection ended: with the client's farewell, or lost, in which case the member may come back.
  void leave(Member& member);
  void lose(Member& member);
  void ping();

  void handle(Member& from, const picojson::value& message);
  void send(const Member& to, const char* event, Json data, const std::string& from = "");
  /// To everybody who has joined; but not to `except`.
  void sendAll(const char* event, const Json& data, const std::string& from = "", const Member* except = nullptr);
  void dismiss(Member& member, const std::string& code);
  /// Lets somebody in from the lobby, or turns them away.
  void decide(Member& visitor, const Json& result);
  /// The next numbered request of this name is answered with NACK.
  void refuseNext(const std::string& event) { refused_.insert(event); }

  Member* find(const std::string& id);
  Member* findByToken(const std::string& token);
  Member* findByPeer(const Peer* peer);
  std::list<Member>& members() { return members_; }

 private:
  friend struct Handlers;

  enum class SurveyStage { None, Open, Paused };

  void establish(Member& member);
  /// Tells who has joined or come back what is going on, as far as the meeting's first state has no place for it.
  void catchUp(const Member& member, bool isNew);
  void sendPublishList(const Member& to);
  /// Out of the list; nothing when this member doesn't share.
  std::optional<Json> takeShare(const Member& of);
  void updateStatus(picojson::object change);
  picojson::object describe(const Member& member) const;
  picojson::object transcriptionStates() const;
  picojson::object surveyQuestion() const;
  picojson::object surveyResult() const;

  const std::string id_;
  const Moved moved_;
  std::string name_ = "Loopback meeting";
  bool isLocked_ = false, isRecording_ = false;
  int recordings_ = 0;
  std::list<Member> members_;
  picojson::array chat_;
  std::map<std::string, picojson::value> desktops_, transcriptions_;  ///< by URI and by participant
  picojson::array shares_;  ///< newest first, since a client that has just come shows the first one
  picojson::object survey_;
  SurveyStage surveyStage_ = SurveyStage::None;
  std::string surveyor_;
  picojson::array answers_;
  std::set<std::string> refused_;
};

}  // namespace loopback
