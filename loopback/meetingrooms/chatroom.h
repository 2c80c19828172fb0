// A room for chat (XEP-0045): who is in it and as what, what they say, and its form. Its owner guards it with a lock;
// what is to be sent is posted to the owner's outbox.
#pragma once

#include <picojson.h>

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/zartask/notifier.h"
#include "zar/xmpp/stream/stream.h"

struct ZarPortalModerationRequest;

namespace loopback {

/// The payload of a result, or why there is none.
using ChatAnswer = std::variant<ZarXmppIq::Payload, ZarXmppStanzaError>;

class ChatRoom {
 public:
  using Affiliation = ZarXmppMucUserAffiliation;
  using Role = ZarXmppMucUserRole;
  /// The values of its configuration, by the names that follow "muc#roomconfig_".
  using Form = std::map<std::string, std::vector<std::string>>;

  struct Occupant {
    std::string client{};  ///< its own address
    Role role = Role::participant;
    std::vector<ZarXmppPresence::Items> presence{};
    bool isHandRaised = false;
  };

  /// The first who enters a `fresh` room becomes its owner.
  ChatRoom(std::string address, std::shared_ptr<ZarXmppStream> stream, ZarNotifier& outbox, bool fresh,
           const Form& form = {});

  const std::map<std::string, Occupant>& occupants() const { return occupants_; }  ///< by nickname
  /// Null when this client isn't in the room.
  const std::string* nicknameOf(const std::string& client) const;
  std::string addressOf(const std::string& nickname) const { return address_ + '/' + nickname; }
  Affiliation affiliationOf(const std::string& client) const;
  /// Nobody needs it any more.
  bool isOver() const;
  std::string text(const std::string& field) const;
  bool has(const std::string& field) const { return text(field) == "1" || text(field) == "true"; }

  // What clients send to the room and to its occupants.
  void receive(const ZarXmppPresence& presence);
  void receive(const ZarXmppMessage& message);
  /// Its connection has broken.
  void drop(const std::string& client);

  ZarXmppDiscoInfoQuery describe() const;
  ChatAnswer administer(const std::string& client, const ZarXmppMucAdminQuery& query, bool sets);
  ChatAnswer configure(const std::string& client, const ZarXmppMucOwnerQuery& query, bool sets);
  ChatAnswer moderate(const std::string& client, const ZarXmppComponentMessageRequest& request);
  ChatAnswer history(const std::string& client, const ZarXmppMucHistoryQuery& query) const;
  ChatAnswer cursors(const std::string& client, const ZarXmppMessageCursorQuery& query) const;

 private:
  using Occupants = std::map<std::string, Occupant>;
  struct Parting {
    std::vector<ZarXmppMucUserStatus> status{};
    std::optional<std::string> reason{};
    std::optional<ZarXmppMucUserDestroy> destroy{};
  };
  struct StoredMessage {
    std::int64_t id, time;
    std::string client;
    ZarXmppMessage message;  ///< from the occupant
  };

  std::string pin() const;
  Occupants::iterator find(const std::string& client);
  Role roleFor(Affiliation affiliation) const;
  std::optional<ZarXmppStanzaError> objectionTo(const std::string& nickname, const std::string& client,
                                                const ZarXmppMucElement& wish) const;
  void replay(const Occupant& occupant, const ZarXmppMucElement& wish);
  void expel(Occupants::iterator occupant, const Parting& parting);
  /// Sends this occupant's presence to everybody; with a `parting`, the one that says that it has left.
  void announce(const std::string& nickname, std::vector<ZarXmppMucUserStatus> toItself = {},
                const Parting* parting = nullptr);
  ZarXmppPresence presenceOf(const std::string& nickname, const Occupant& receiver, const Parting* parting) const;
  void say(ZarXmppMessage message, const std::string& client);
  void passInvitations(const ZarXmppMessage& message, const std::vector<ZarXmppMucUserInvite>& invitations);
  void passDecline(const std::string& client, const ZarXmppMucUserInvite& decline);

  std::optional<ZarXmppStanzaError> change(const std::string& client, const ZarXmppMucAdminItem& item);
  void setRole(Occupants::iterator occupant, Role role);
  void setAffiliation(const std::string& account, Affiliation affiliation, const std::optional<std::string>& reason);
  ZarXmppDataForm form() const;
  void set(const std::string& field, const std::vector<std::string>& values);

  void sendRaisedHands() const;
  /// Tells this occupant, who is new or has another role, if it is a moderator and any hands are raised.
  void sendRaisedHands(const std::string& nickname) const;
  const char* carryOut(const ZarPortalModerationRequest& request, Occupants::iterator sender);
  picojson::object raisedHands() const;
  void notify(const std::string& client, picojson::object body) const;
  template <class Stanza>
  void send(Stanza stanza) {
    outbox_.post([stream = stream_, stanza = std::move(stanza)] { stream->send(stanza); });
  }

  const std::string address_;
  const std::shared_ptr<ZarXmppStream> stream_;
  ZarNotifier& outbox_;
  bool isFresh_, isDestroyed_ = false;
  Form form_;
  Occupants occupants_;
  std::map<std::string, Affiliation> affiliations_;  ///< by account
  std::map<std::string, std::string> invited_;       ///< by account: the client that has asked it in
  std::string subject_;
  std::deque<StoredMessage> messages_;
  std::map<std::string, std::int64_t> cursors_;  ///< by occupant's address: the last message that has reached it
};

}  // namespace loopback
