// A user's membership in one room: everything that a room says to the signalling, and everything that it hears.
// The services of both roads make the real ones; a test may script its own.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/records/contact.h"
#include "zar/records/media/capabilities.h"
#include "zar/records/media/roster.h"
#include "zar/records/media/showrequest.h"
#include "zar/records/reflectorcontext.h"
#include "zar/records/roomproperties.h"

struct ZarXmppFeccCommands;  // zar/xmpp/fecc.xsd.h

enum class ZarRoomCreateResult {
  Ok,
  NoResponse,
  Unauthorized,
  MiscLocalError,
  MiscRemoteError,
  DuplicateName,
  LimitReached,
};

enum class ZarRoomEnterFailure {
  Cancelled,
  NoResponse,
  InvalidPassword,
  UnknownRoom,
  RoomFull,
  NotMember,
  Banned,
  MiscLocalError,
  MiscRemoteError,
};

enum class ZarRoomExitReason {
  Left,
  NoResponse,
  ProtocolViolation,
  Booted,
  ShuttingDown,
  MiscLocalError,
  MiscRemoteError,
};

enum class ZarRoomMediaFailReason {
  Cancelled,
  InvalidPassword,
  RoomFull,
  InvalidRoomKey,
  RoomDisabled,
  AllLinesInUse,
  ConnectionError,
  InvalidRoom,
  ConferenceLocked,
  UnknownError = 11,
  NoConference,
  SignalingConnectionLost,
  MediaConnectionLost,  ///< only the room itself finds this
  NoResponse,
  Rejected,
  MiscLocalError,
  MiscRemoteError,
};

enum class ZarRoomMediaDisableReason {
  Disabled,
  SignalingConnectionLost,
  MediaConnectionLost,  ///< only the room itself finds this
  Booted,
  SessionTerminated,
  ServerShuttingDown,
  ConferenceDestroyed,
  MiscLocalError,
  MiscRemoteError,
};

enum class ZarRoomGetPropertiesResult { Ok, NoResponse, Unauthorized, MiscLocalError, MiscRemoteError };

/// Of a change of properties, of clearances or of the favourites.
enum class ZarRoomChangeResult {
  Ok,
  NoResponse,
  OutOfResources,
  Unauthorized,
  NotOwner,
  NotAcceptable,
  Conflict,
  MiscLocalError,
  MiscRemoteError,
};

enum class ZarRoomDeleteResult { Ok, NoResponse, Unauthorized, OutOfResources, MiscError };

enum class ZarRoomInviteResult {
  Ok,
  NoResponse,
  Unauthorized,
  OutOfResources,
  MiscError,
  UserUnavailable,
  ServerError,
  RoomFull,
};

struct ZarChatMessage {
  enum class Type { Chat, MediaStart, MediaStop, PrivateChat };

  ZarContact sender{};  ///< its id is the participant's
  bool own = false;
  std::string senderName{};
  std::string text{};
  Type type = Type::Chat;
  std::int64_t time = 0;  ///< nanoseconds of the monotonic clock
  std::int64_t id = 0;    ///< 0: the service doesn't number its messages
};

/// What a participant does in the chat.
enum class ZarChatActivity { None, Active, Composing, Gone, Inactive, Paused };

/// The picture of the participant who has this place in the selection.
struct ZarGenerationRequest {
  std::uint32_t generation{};
  bool show = false;
  std::optional<ZarShowRequest> request{};

  bool operator==(const ZarGenerationRequest&) const = default;
};

enum class ZarSelfViewPolicy { ShowSelf, HideSelf, ShowSelfIfNoOther };

/// Calls come one after another, in order, with no lock held, and may call back into the membership.
class ZarRoomMembershipListener {
 public:
  virtual ~ZarRoomMembershipListener() = default;

  virtual void created(ZarRoomCreateResult result) = 0;
  virtual void joined() = 0;
  virtual void joinFailed(ZarRoomEnterFailure failure) = 0;
  virtual void left(ZarRoomExitReason reason) = 0;

  virtual void reflectorAcquired(const ZarReflectorContext& context) = 0;
  virtual void mediaEnabled() = 0;
  virtual void mediaEnableFailed(ZarRoomMediaFailReason reason) = 0;
  virtual void mediaDisabled(ZarRoomMediaDisableReason reason) = 0;

  /// The router has answered, or offers anew.
  virtual void remoteCapabilities(const ZarSessionCapabilities& capabilities) = 0;
  /// The router waits for an answer: the listener calls `setLocalCapabilities` before it returns.
  virtual void capabilitiesWanted() = 0;
  virtual void showSource(const std::string& sourceId, const std::optional<ZarShowRequest>& request) = 0;
  virtual void hideSource(const std::string& sourceId) = 0;
  /// Something has come from the router's signalling.
  virtual void peerAlive() = 0;
  /// After how long a silence the listener gives the session up. May be asked at any time, on any thread.
  virtual std::chrono::nanoseconds sessionExpiry() = 0;

  virtual void participantsChanged(const std::vector<ZarMembershipParticipant>& added,
                                   const std::vector<ZarMembershipParticipant>& updated,
                                   const std::vector<ZarMembershipParticipant>& removed) = 0;
  /// An updated entry, too, lists all of its participant's sources.
  virtual void rosterChanged(const std::vector<ZarRosterEntry>& added, const std::vector<ZarRosterEntry>& updated,
                             const std::vector<ZarRosterEntry>& removed) = 0;
  /// The most prominent first.
  virtual void selectedParticipantsChanged(const std::vector<std::string>& participantIds) = 0;

  virtual void chatMessage(const ZarChatMessage& message) = 0;
  virtual void appMessage(const std::string& sender, const std::string& text) = 0;
  // A portal knows none of these.
  virtual void messageRead(const std::string& /*participantId*/, std::int64_t /*messageId*/) {}
  virtual void chatActivity(const std::string& /*participantId*/, ZarChatActivity) {}
  virtual void subjectChanged(const std::string& /*subject*/) {}
  virtual void propertiesChanged(const ZarRoomProperties& properties) = 0;
  virtual void ownerKnown(const std::string& participantId) = 0;
  virtual void presenterChanged() = 0;
  virtual void handsRaised(const std::vector<std::string>& participantIds) = 0;
  virtual void favoriteResult(bool added, ZarRoomChangeResult result) = 0;
  virtual void deleteResult(ZarRoomDeleteResult result) = 0;
  virtual void inviteResult(const std::string& invitee, ZarRoomInviteResult result) = 0;
};

/// Any thread may call. An operation answers whether it was taken; its outcome reaches the listener or the given
/// callback, perhaps before the operation returns. Once the user has signed out, all that change something refuse.
class ZarRoomMembership {
 public:
  using PropertiesCallback = std::function<void(const std::optional<ZarRoomProperties>&, ZarRoomGetPropertiesResult)>;
  using ChangeCallback = std::function<void(ZarRoomChangeResult)>;

  virtual ~ZarRoomMembership() = default;

  virtual void setListener(std::weak_ptr<ZarRoomMembershipListener> listener) = 0;
  virtual std::string roomKey() const = 0;

  virtual bool createRoom() = 0;
  virtual bool deleteRoom() = 0;
  virtual bool join(const std::optional<ZarSecretText>& pin) = 0;
  virtual bool leave() = 0;
  /// Ends everything at once and reports nothing. It acts only while `listener` is still the one that was set.
  virtual void terminate(const ZarRoomMembershipListener* listener) = 0;

  virtual bool getReflector() = 0;
  virtual bool startMedia(const ZarSessionCapabilities& capabilities) = 0;
  virtual bool stopMedia() = 0;
  virtual bool setLocalCapabilities(const ZarSessionCapabilities& capabilities) = 0;
  /// The technologies that the router announces; empty without a session.
  virtual ZarNameValuePairs remoteIdentity() const = 0;
  /// Reports the router's capabilities to the listener once more. Does nothing where the router answers every change of
  /// ours with its own, which are reported anyway.
  virtual void repeatRemoteCapabilities() {}

  /// Asks the router for a source, leaves it to the router's selection, or refuses it.
  virtual bool showSource(const std::string& sourceId, const std::optional<ZarShowRequest>& request) = 0;
  virtual bool showSourceAutomatically(const std::string& sourceId) = 0;
  virtual bool hideSource(const std::string& sourceId) = 0;
  /// Kept until there is media.
  virtual bool setMaxAudioSources(std::uint32_t count) = 0;
  virtual bool showSelected(const std::vector<ZarGenerationRequest>& generations, bool switchOthersOff) = 0;
  virtual bool setSelfViewPolicy(ZarSelfViewPolicy policy) = 0;
  virtual bool setDynamicViewPolicy(bool evenIfStaticallyViewed) = 0;
  /// For the next join: 1 keeps those without a picture out of the generations, 2 lets them in, 0 keeps them out of
  /// the selection.
  virtual void setGhostMode(std::uint32_t mode) = 0;
  virtual bool setDisplayText(const std::string& text) = 0;
  /// `commands.source` is not read.
  virtual bool controlCamera(const std::string& participantId, const std::string& cameraId,
                             const ZarXmppFeccCommands& commands) = 0;

  virtual bool getProperties(PropertiesCallback done) = 0;
  virtual bool setProperties(const ZarRoomProperties& properties, ChangeCallback done) = 0;
  virtual bool setClearances(const std::vector<ZarRoomClearanceEntry>& clearances, const ZarRoomCredential& credential,
                             ChangeCallback done) = 0;
  /// Empty when there is none.
  virtual std::string presenter() const = 0;
  virtual bool setFavorite(bool favorite) = 0;
  virtual bool setRecorderPrefix(const std::optional<std::string>& prefix) = 0;

  virtual bool sendMessage(const std::string& text) = 0;
  virtual bool sendPrivateMessage(const std::string& participantId, const std::string& text) = 0;
  /// A moderation request in JSON. Its result comes as an application message from `requestId`.
  virtual bool sendAppMessage(const std::string& requestId, const std::string& text) = 0;
  /// Without a list, everybody.
  virtual bool disconnectParticipants(const std::optional<std::vector<std::string>>& participantIds,
                                      const std::string& requestId) = 0;

  virtual bool invite(const std::vector<std::string>& userIds) = 0;
  virtual bool cancelInvite(const std::string& userId) = 0;
  virtual bool rejectInvitation() = 0;
};
