#pragma once

#include <deque>

#include "zar/cmcp/membershipbase.h"
#include "zar/portal/directory.h"
#include "zar/portal/log.h"
#include "zar/portal/plugin/joinstate.h"
#include "zar/portal/plugin/propertychanges.h"
#include "zar/portal/plugin/rooms.h"
#include "zar/portal/plugin/roster.h"

#define ZAR_MEMBERSHIP_LOG(...) ZAR_LOG(ZarPortalMembershipLog, __VA_ARGS__)

class ZarPortalMembership;
struct ZarCsConfClient;
struct ZarCsConfClientCallbacks;
struct ZarPortalChatText;
struct ZarScipService;
struct ZarScipSession;
struct ZarScipSessionListener;

/// The service, as its memberships see it. The first three may be called under a membership's lock.
class ZarPortalMembershipHost {
 public:
  virtual ~ZarPortalMembershipHost() = default;

  /// It is found under the new key from now on; under none when that is empty.
  virtual void rekey(const std::shared_ptr<ZarPortalMembership>& membership, const std::string& key) = 0;
  /// It gets the endpoint manager's events from now on. Gives the one that got them until now.
  virtual std::weak_ptr<ZarPortalMembership> setJoining(const std::shared_ptr<ZarPortalMembership>& membership) = 0;
  /// The ring has been answered. Gives up the membership that was kept for it, to be dropped without a lock.
  virtual std::shared_ptr<ZarPortalMembership> endRing() = 0;
  /// In place of the one before. Null when it can't be started.
  virtual std::shared_ptr<ZarScipService> createAndStartScipService(const ZarPortalJoinRequest& request) = 0;
};

/// Under the lock only what never calls back is called: the portal session, and the signalling's getters and setters.
class ZarPortalMembership final : public ZarMembershipBase<ZarPortalMembership> {
 public:
  using Self = ZarPortalMembership;
  using State = ZarPortalMembershipState;
  using Status = ZarPortalStatus;

  ZarPortalMembership(ZarPortalRoomsContext context, std::weak_ptr<ZarPortalMembershipHost> host, ZarPortalEntity room,
                      ZarRoomProperties properties, bool byAddress);
  ~ZarPortalMembership() override;

  // ---- membership.cpp
  std::string roomKey() const override;
  ZarPortalEntity entity() const;
  ZarNameValuePairs remoteIdentity() const override;
  std::string presenter() const override;
  bool setRecorderPrefix(const std::optional<std::string>& prefix) override;
  std::string participantName(const std::string& id) const;

  // ---- joining.cpp
  bool join(const std::optional<ZarSecretText>& pin) override;
  bool leave() override;
  void terminate(const Listener* listener) override;
  bool getReflector() override;
  bool startMedia(const ZarSessionCapabilities& capabilities) override;
  bool setLocalCapabilities(const ZarSessionCapabilities& capabilities) override;
  bool stopMedia() override;
  void routerDiscovered(const ZarReflectorContext& context, std::uint32_t conferenceNumber);
  bool joinRequested(const ZarPortalJoinRequest& request);
  /// `failed` is reported while the room has no media yet, `disabled` when it had them.
  struct Cause {
    ZarRoomMediaFailReason failed;
    ZarRoomMediaDisableReason disabled;
  };
  void endMedia(Cause cause);
  /// From now on `getReflector` rings this contact, until the endpoint manager has named their conference.
  void setCallee(const ZarPortalEntity& callee);
  void alertStarted();
  /// The call wasn't answered. Ignored in a room that has media.
  void alertStopped();
  void setDead();

  // ---- roomproperties.cpp
  bool getProperties(PropertiesCallback done) override;
  bool setProperties(const ZarRoomProperties& properties, ChangeCallback done) override;

  // ---- moderation.cpp
  bool setClearances(const std::vector<ZarRoomClearanceEntry>& clearances, const ZarRoomCredential& credential,
                     ChangeCallback done) override;
  bool sendAppMessage(const std::string& requestId, const std::string& text) override;
  bool disconnectParticipants(const std::optional<std::vector<std::string>>& participantIds,
                              const std::string& requestId) override;
  void mediaControl(ZarPortalMediaCommand command, ZarPortalMediaType type);
  void lectureModeChanged(bool isOn, const std::string& presenter, bool muteAudio);
  void handDismissed();

  // ---- chat.cpp
  bool sendMessage(const std::string& text) override;
  bool sendPrivateMessage(const std::string& participantId, const std::string& text) override;

  // ---- invitations.cpp
  bool createRoom() override;
  bool deleteRoom() override;
  bool setFavorite(bool favorite) override;
  bool invite(const std::vector<std::string>& userIds) override;
  bool cancelInvite(const std::string& userId) override;
  bool rejectInvitation() override;
  ZarRoomProperties knownProperties() const;

  // ---- cameras.cpp
  bool controlCamera(const std::string& participantId, const std::string& cameraId,
                     const ZarXmppFeccCommands& commands) override;

 private:
  /// What belongs to one attempt to have media.
  struct Signalling {
    std::shared_ptr<ZarScipSession> session{};
    std::shared_ptr<ZarCmcpClientMember> member{};
    std::shared_ptr<ZarCsConfClient> client{};
    std::uint32_t connections = 0;  ///< that there had been to the router when it was last heard
  };

  // These take the lock themselves.
  Signalling signallingWithMedia() const;
  ConferenceAccess conferenceAccess() const override;
  bool sendText(const char* operation, const ZarPortalChatText& text);
  std::optional<std::string> addressOf(const std::string& participantId) const;

  // All the rest is called under the lock.
  bool isDead() const override { return join_.state == State::Dead; }
  ZarPortalSession& portal() const { return *context_.session; }
  std::string localParticipantId() const;
  bool isOwner() const;
  bool isDirectCall() const { return entity_.entityId.find(kZarPortalDirectCallPrefix) != std::string::npos; }
  void setEntity(ZarPortalEntity entity);
  void updateRoomClearance();
  bool isLocalAddressOnPortal() const;
  void report(ZarPortalRosterReport report);
  void reportProperties();
  void onParticipantList(bool full, const std::vector<ZarCsParticipant>& items);

  bool step(ZarPortalJoinEvent event, Cause cause = {});
  void perform(ZarPortalJoinAction action, Cause cause);
  void dropSignalling();
  void forgetConference();
  Status askPortal();
  void yieldPortal();
  bool isRinging() const;
  void endRing();
  void retryOrEnd(Cause cause);
  void onJoinAnswer(Status status);
  void onDirectLimit();
  void onJoinTimerExpired();
  ZarScipSessionListener sessionListener(const std::shared_ptr<ZarScipService>& service,
                                         const ZarPortalJoinRequest& request);
  void joinConference(const std::weak_ptr<ZarScipService>& service, const ZarPortalJoinRequest& request);
  void onRemoteUpdated(bool isOffer);
  void onMemberJoined();
  void listUnlistedLater();

  bool readProperties(PropertiesCallback done);
  void onEntity(Status status, const ZarPortalEntity& entity);
  void askForModeratorUrl();
  void askForInviteContent();
  void askForLectureList(std::int32_t start);
  void onLectureList(std::int32_t start, const ZarPortalEntities& page);
  ZarRoomProperties describeRoom() const;
  void assembleProperties(ZarRoomGetPropertiesResult result);
  void refreshPropertiesSoon();
  void refreshProperties();
  void onRecorderList(bool full, const std::vector<ZarCsRecorder>& items);
  void applyNextChange();
  bool postChange(const ZarPortalChange& change, const ZarPortalDone& done);
  void onChangeAnswer(ZarPortalChangeKind kind, Status status);
  void completeChange(Status status);

  void setSelfAsModerator(bool on);
  void pollRaisedHands();
  ZarPortalDone moderationResult(std::string requestId, std::string action, std::string participantId);
  void reportMute(ZarPortalMediaType type, bool mute, bool canUnmute);

  void onText(const std::optional<std::string>& from, const std::string& text, bool broadcast);

  void onRoomCreated(Status status, const ZarPortalEntity& entity);
  void findCreatedRoom(Status status, const std::string& url);

  void wireCameras(ZarCsConfClientCallbacks& callbacks);
  /// All of them, unless they are the same as those that are known.
  void publishCameras(const std::optional<ZarSessionCapabilities>& known);
  void deliverCameraCommands(const std::optional<std::string>& from, ZarXmppFeccCommands commands);

  const ZarPortalRoomsContext context_;
  const std::weak_ptr<ZarPortalMembershipHost> host_;

  ZarPortalJoinState join_;
  bool hasYieldedPortal_ = false;  ///< the portal session's one conference is another membership's now
  Signalling signalling_;
  std::optional<ZarPortalEntity> callee_;
  ZarSecretText roomPin_;
  std::string conferenceAddress_;
  std::optional<ZarSessionCapabilities> localCapabilities_;
  Alarm joinTimer_, handRaiseTimer_, roomInformationTimer_;

  ZarPortalEntity entity_;  ///< its id is the room's key
  ZarRoomProperties properties_;
  PropertiesCallback reading_;
  bool hasModeratorUrl_ = false, wasInviteContentAsked_ = false;
  ChangeCallback changing_;
  std::deque<ZarPortalChange> changes_;
  std::int32_t recorderId_ = 0;

  ZarPortalRoster roster_;
  ZarParticipantClearance routerClearance_ = ZarParticipantClearance::None;  ///< this endpoint's own
  ChangeCallback askingForRole_;
  ZarSecretText moderatorPin_;
  bool isModeratorByPin_ = false, wantsRaisedHands_ = false;
  bool isMutedByLecture_ = false;
};

/// "User_…", or for a guest "Guest_…".
std::string ZarPortalLectureParticipantId(const ZarPortalEntity& participant);

/// For requests whose answer carries nothing.
inline auto ZarPortalStatusOnly(ZarPortalDone done) {
  return [done = std::move(done)](ZarPortalStatus status, const auto*) { done(status); };
}
