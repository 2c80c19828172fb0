#pragma once

#include <map>

#include "zar/cmcp/membershipbase.h"
#include "zar/xmpp/answers.h"
#include "zar/xmpp/plugin/joinstate.h"
#include "zar/xmpp/plugin/log.h"
#include "zar/xmpp/plugin/roomhistory.h"
#include "zar/xmpp/plugin/rooms.h"
#include "zar/xmpp/session/controltunnel.h"
#include "zar/xmpp/session/jinglesession.h"

/// How the user was asked into the room.
struct ZarXmppInvitation {
  std::string inviter{};
  bool throughRoom = false;  ///< mediated by the room, which then gets the refusal
  ZarSecretText password{};
};

/// Under the lock the stream may be called: it never calls back at once.
class ZarXmppMembership final : public ZarMembershipBase<ZarXmppMembership>, public ZarXmppRoomHistory {
 public:
  using Self = ZarXmppMembership;
  using State = ZarXmppMembershipState;
  using Event = ZarXmppJoinEvent;
  using Action = ZarXmppJoinAction;

  /// `address`: as the server writes it.
  ZarXmppMembership(ZarXmppRoomsContext context, std::string address, ZarRoomProperties properties);
  ~ZarXmppMembership() override;

  // ---- joining.cpp
  bool createRoom() override;
  bool join(const std::optional<ZarSecretText>& pin) override;
  bool leave() override;
  void terminate(const Listener* listener) override;
  bool getReflector() override;
  bool startMedia(const ZarSessionCapabilities& capabilities) override;
  bool stopMedia() override;
  bool setLocalCapabilities(const ZarSessionCapabilities& capabilities) override;
  ZarNameValuePairs remoteIdentity() const override { return {}; }
  void repeatRemoteCapabilities() override;
  /// A request from the room itself.
  bool mediaChanged(const ZarXmppIq& request);
  /// One from its conference.
  bool controlReceived(const ZarXmppIq& request);
  void setDead();

  // ---- occupants.cpp
  void presenceReceived(const ZarXmppPresence& presence);
  void connectionRestored();
  bool isInside() const;
  /// Whether the user is in the room or entering it: invitations are then ignored.
  bool isInsideOrEntering() const;

  // ---- chat.cpp
  bool sendMessage(const std::string& text) override;
  bool sendPrivateMessage(const std::string& participantId, const std::string& text) override;
  bool getHistory(const ZarXmppHistoryRequest& request, MessagesCallback done) override;
  bool getCursors(const std::optional<std::string>& participant, CursorsCallback done) override;
  void messageReceived(const ZarXmppMessage& message);

  // ---- moderation.cpp
  std::string roomKey() const override { return address_; }
  bool deleteRoom() override;
  bool getProperties(PropertiesCallback done) override;
  bool setProperties(const ZarRoomProperties& properties, ChangeCallback done) override;
  bool setClearances(const std::vector<ZarRoomClearanceEntry>& clearances, const ZarRoomCredential& credential,
                     ChangeCallback done) override;
  bool disconnectParticipants(const std::optional<std::vector<std::string>>& participantIds,
                              const std::string& requestId) override;
  bool sendAppMessage(const std::string& requestId, const std::string& text) override;
  void moderationReceived(const std::string& topic, const std::string& text);
  bool controlCamera(const std::string& participantId, const std::string& cameraId,
                     const ZarXmppFeccCommands& commands) override;
  // Only a portal has these.
  std::string presenter() const override { return ""; }
  bool setFavorite(bool) override { return false; }
  bool setRecorderPrefix(const std::optional<std::string>&) override { return false; }

  // ---- invitations.cpp
  bool invite(const std::vector<std::string>& userIds) override;
  bool cancelInvite(const std::string&) override { return false; }  // XMPP has no way to do so
  bool rejectInvitation() override;
  /// Whether it says that an invitation of this room has failed. It comes from the invited user's server.
  bool invitationRefused(const ZarXmppMessage& message);
  /// False when this is the one that is known.
  bool setInvitation(const ZarXmppInvitation& invitation);

 private:
  /// The reasons for each of the reports that may follow from one event.
  struct Cause {
    ZarRoomEnterFailure notEntered = ZarRoomEnterFailure::Cancelled;
    ZarRoomExitReason left = ZarRoomExitReason::Left;
    ZarRoomMediaFailReason failed = ZarRoomMediaFailReason::Cancelled;
    ZarRoomMediaDisableReason disabled = ZarRoomMediaDisableReason::Disabled;
  };

  /// What belongs to one attempt to have media.
  class SessionListener;
  struct Signalling {
    std::shared_ptr<ZarJingleSession> session{};
    std::shared_ptr<SessionListener> sessionListener{};
    std::shared_ptr<ZarXmppControlTunnel> tunnel{};
    std::shared_ptr<ZarCmcpClientMember> member{};
  };

  // These take the lock themselves.
  ConferenceAccess conferenceAccess() const override;
  std::vector<ZarChatMessage> readHistory(const ZarXmppMucHistoryHistoryType& history) const;

  // All the rest is called under the lock.
  bool isDead() const override { return state_ == State::Dead; }
  bool isIn() const { return state_ >= State::InRoom && state_ <= State::LeavingConference; }
  std::string ownAddress() const { return address_ + '/' + nickname_; }
  bool ask(ZarXmppIqAttrsType type, ZarXmppIq::Payload payload, ZarXmppStream::Answer done) {
    return context_.stream->request({.to = address_, .type = type, .payload = std::move(payload)}, std::move(done));
  }

  bool step(Event event) { return step(event, Cause{}); }
  bool step(Event event, const Cause& cause);
  void perform(Action action, const Cause& cause);
  void onTimer();
  void enterAs(const std::string& name);
  void sendEnter();
  void askForReflector();
  void onReflector(const ZarXmppMucMediaConference& conference);
  void openSession();
  void onRemoteUpdated(bool isOffer);
  void joinConference();
  void endMedia();
  /// Posts `call` to the outbox, in such a way that it also runs when the membership is dropped with its outbox.
  void postEvenIfDropped(std::function<void()> call);

  void onEntered(const std::vector<ZarXmppMucUserStatus>& codes);
  void onNotEntered(const ZarXmppStanzaError* error);
  void repeatRoster(const std::string& participantId);
  void onGone(const std::string& from, const ZarXmppMucUserElement& user, bool isOwn);
  ZarMembershipParticipant describe(const ZarXmppPresence& presence, const ZarXmppMucUserElement& user,
                                    bool isOwn) const;
  void pingSoon();
  void ping();

  const ZarXmppDelayElement* delayOf(const ZarXmppMessage& message) const;
  /// `account`: whose nickname this was, where that is known.
  ZarContact senderOf(const std::string& from, const std::optional<std::string>& account) const;
  void onMessageRefused(const ZarXmppMessage& message);

  bool askForProperties(PropertiesCallback done);
  void configureNewRoom();
  /// With the first of these forms that the service takes.
  void openNewRoom(std::vector<ZarXmppDataForm> forms);
  void refreshProperties();
  bool askForEach(const std::vector<ZarXmppMucAdminItem>& items, ChangeCallback done);
  /// `participantId`: whom it was about; empty for everybody.
  void reportModeration(const std::string& requestId, const std::string& action, const std::string& participantId,
                        ZarRoomChangeResult result);

  const ZarXmppRoomsContext context_;
  const std::string address_;

  State state_ = State::Idle;
  ZarSecretText pin_;
  std::string name_, nickname_;  ///< the nickname is the name, perhaps with a number behind it
  int nicknameTries_ = 0;
  std::optional<ovra5::Clock::Time> historyKnownUntil_;  ///< when the last message came, or else the user entered
  std::map<std::string, ZarMembershipParticipant> participants_;  ///< by id, which is their address
  Alarm joinTimer_, pingTimer_;
  bool hasAskedForMedia_ = false;
  ZarReflectorContext reflector_;
  Signalling signalling_;
  ZarSessionCapabilities localCapabilities_;
  // What the conference has said of its members, who are known by their address in the room.
  std::vector<ZarRosterEntry> roster_;
  std::vector<std::string> selection_;

  ZarRoomProperties properties_;
  std::optional<ZarXmppInvitation> invitation_;
  std::map<std::string, std::string> invitees_;  ///< by the invitation's message id, until its outcome is known
};
