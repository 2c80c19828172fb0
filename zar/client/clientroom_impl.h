// A room's three subjects: its membership (clientroom.cpp), its media (roommedia.cpp) and its people (roomroster.cpp).
#pragma once

#include <list>
#include <map>

#include "zar/client/clientroom.h"
#include "zar/client/mediaowner.h"
#include "zar/client/roommediastate.h"

struct ZarRoom final : ZarMediaOwner, ZarRoomMembershipListener {
  using Event = ZarRoomMediaEvent;
  using Action = ZarRoomMediaAction;

  /// An event of the media's states, with what comes along with it.
  struct Cause {
    Event event;
    ZarRoomMediaFailReason failed = ZarRoomMediaFailReason::MiscLocalError;
    ZarRoomMediaDisableReason disabled = ZarRoomMediaDisableReason::Disabled;
    const ZarReflectorContext* reflector = nullptr;
  };

  ZarRoom(std::shared_ptr<ZarUserMediaEndpoint> endpoint, std::shared_ptr<ZarRoomMembership> membership)
      : ZarMediaOwner(std::move(endpoint)), membership(std::move(membership)) {}
  ~ZarRoom() override;

  bool open(ZarRoomCallbacks callbacks);
  bool enter(const std::optional<ZarSecretText>& pin);
  void terminate();
  bool setMaxAudioSources(std::uint32_t count);

  /// For the owner's requests. After a refusal the states are as they were.
  bool request(Event event, const std::vector<ZarLocalConnection>& connections = {});

  std::vector<std::shared_ptr<ZarRemoteParticipant>> participants() const;
  void setSelectionLimit(std::size_t count);

  const std::shared_ptr<ZarRoomMembership> membership;

 private:
  // from the membership
  void joined() override;
  void left(ZarRoomExitReason reason) override;
  void reflectorAcquired(const ZarReflectorContext& context) override;
  void mediaEnabled() override;
  void mediaEnableFailed(ZarRoomMediaFailReason reason) override;
  void mediaDisabled(ZarRoomMediaDisableReason reason) override;
  void remoteCapabilities(const ZarSessionCapabilities& capabilities) override;
  void capabilitiesWanted() override;
  void showSource(const std::string& id, const std::optional<ZarShowRequest>& request) override {
    showLocalSource(id, request);
  }
  void hideSource(const std::string& id) override { hideLocalSource(id); }
  /// A router that has nothing to say is asked only half an expiry later. Its silence begins then, and a little more
  /// time is for the answer to what is asked right after a gap.
  void peerAlive() override { ZarWatchdogReset(*membershipWatchdog_, sessionExpiry() * 2 / 3); }
  std::chrono::nanoseconds sessionExpiry() override { return ZarWatchdogGetInterval(*sessionWatchdog_); }
  void participantsChanged(const std::vector<ZarMembershipParticipant>& added,
                           const std::vector<ZarMembershipParticipant>& updated,
                           const std::vector<ZarMembershipParticipant>& removed) override;
  void rosterChanged(const std::vector<ZarRosterEntry>& added, const std::vector<ZarRosterEntry>& updated,
                     const std::vector<ZarRosterEntry>& removed) override;
  void selectedParticipantsChanged(const std::vector<std::string>& ids) override;

  // from the membership, and of no concern to the room
  void created(ZarRoomCreateResult result) override { pass("RoomStatus", callbacks_->created, result); }
  void joinFailed(ZarRoomEnterFailure failure) override { pass("EnterFailed", callbacks_->enterFailed, failure); }
  void chatMessage(const ZarChatMessage& message) override { pass("ChatMessage", callbacks_->chatMessage, message); }
  void messageRead(const std::string& participantId, std::int64_t messageId) override {
    pass("MessageRead", callbacks_->messageRead, participantId, messageId);
  }
  void chatActivity(const std::string& participantId, ZarChatActivity activity) override {
    pass("ChatActivity", callbacks_->chatActivity, participantId, activity);
  }
  void subjectChanged(const std::string& subject) override {
    pass("SubjectChanged", callbacks_->subjectChanged, subject);
  }
  void appMessage(const std::string& sender, const std::string& text) override {
    pass("Message", callbacks_->appMessage, sender, text);
  }
  void propertiesChanged(const ZarRoomProperties& properties) override {
    pass("PropertiesChanged", callbacks_->propertiesChanged, properties);
  }
  void ownerKnown(const std::string& id) override { pass("OwnerId", callbacks_->ownerKnown, id); }
  void presenterChanged() override { pass("PresenterChanged", callbacks_->presenterChanged); }
  void handsRaised(const std::vector<std::string>& ids) override { pass("RaisedHands", callbacks_->handsRaised, ids); }
  void favoriteResult(bool added, ZarRoomChangeResult result) override {
    pass("FavoriteResult", callbacks_->favoriteResult, added, result);
  }
  void deleteResult(ZarRoomDeleteResult result) override { pass("DeleteResult", callbacks_->deleteResult, result); }
  void inviteResult(const std::string& invitee, ZarRoomInviteResult result) override {
    pass("InviteResult", callbacks_->inviteResult, invitee, result);
  }

  // from the media session
  void gathered() override;
  void pathNotFound() override;
  void loudestSpeakerChanged(const std::shared_ptr<ZarRemoteSource>& source) override;

  // from remote sources
  bool showSource(const ZarRemoteSource& source, const std::optional<ZarShowRequest>& request) override;
  bool stopSource(const ZarRemoteSource& source) override;
  bool hideSource(const ZarRemoteSource& source) override;
  bool controlCamera(const ZarRemoteSource& source, const ZarXmppFeccCommands& commands) override;

  bool isPublishing() const override;
  bool returnToGathering() override { return step({Event::AddressesChanged}).has_value(); }
  void sendCapabilities(const ZarSessionCapabilities& capabilities) override;
  void repeatRemoteCapabilities() override { membership->repeatRemoteCapabilities(); }

  template <class Callback, class... Arguments>
  void pass(const char* name, const Callback& callback, Arguments... arguments) {
    inOrder([=, &callback] { ZarClientReport(name, callback, arguments...); });
  }

  std::optional<std::uint32_t> maxAudioSources() const;

  /// Under the lock: takes the step and queues its reports. Gives the requests that are to be made after unlocking;
  /// nothing when the event doesn't fit.
  std::optional<std::vector<Action>> step(const Cause& cause);
  void react(const Cause& cause);
  bool perform(Action request, const std::vector<ZarLocalConnection>& connections);

  // Ordered work.
  void resetMedia();
  Peer* findPeer(const std::string& id);
  void addParticipant(const ZarMembershipParticipant& identity);
  void announceParticipant(Peer& peer);
  void removeParticipant(const std::string& id);
  void removeEverybody();
  void tryRefusedSources();
  void applyRosterEntry(const ZarRosterEntry& entry, bool full);
  void publishSelection();

  std::shared_ptr<const ZarRoomCallbacks> callbacks_;
  std::shared_ptr<ZarWatchdog> membershipWatchdog_;

  // Under the lock.
  bool joined_ = false, terminated_ = false;
  ZarRoomMedia media_;
  std::uint64_t attempt_ = 0;  // counts the resets
  std::optional<std::uint32_t> maxAudioSources_;

  // Only ordered work touches these; it changes the list of peers under the lock.
  ZarNotice entered_;
  ZarRoomExitReason exitReason_ = ZarRoomExitReason::Left;
  bool mediaAnnounced_ = false;
  std::list<Peer> peers_;                               // in the order of their coming
  std::map<std::string, ZarRosterEntry> earlyEntries_;  // of participants who aren't known yet
  std::vector<std::string> selection_;
  std::size_t selectionLimit_ = 0;
  std::vector<std::shared_ptr<ZarRemoteParticipant>> publishedSelection_;
};
