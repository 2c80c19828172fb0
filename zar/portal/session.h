// The session with a conferencing portal: signing in, the link to its endpoint manager, and the way into a conference.
// What else can be asked of the portal is in requests.h and directory.h.
//
//   auto session = ZarPortalSessionConstruct({.portal = "portal.example:8443"});
//   ZarPortalSessionSetListener(*session, listener);
//   ZarPortalSessionLogIn(*session, {ZarPortalLogInKind::Password, "ann", "secret"});   // … listener->loginResult
//
// Operations may be called on any thread, also from a callback, and never call back before they return. Those that ask
// the portal are commands: they wait their turn on the session's command worker, where their completion is called too.
// A command is refused (false, no completion) while 32 are waiting and, unless it signs in or out, while the session
// isn't active. Listeners are called on the event worker, in order. No lock is held during any callback.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/zarnet/transportmanager.h"
#include "zar/portal/entity.h"
#include "zar/portal/settings.h"
#include "zar/portal/state.h"
#include "zar/portal/status.h"
#include "zar/records/credentials.h"
#include "zar/records/properties.h"
#include "zar/records/reflectorcontext.h"
#include "zar/scip/scipuri.h"

/// Dropping the last reference stops it.
struct ZarPortalSession;

using ZarPortalDone = std::function<void(ZarPortalStatus)>;

class ZarPortalSessionListener {
 public:
  virtual ~ZarPortalSessionListener() = default;

  /// Once for each login, unless the session is lost or reset first. The tenant's capabilities come with Ok.
  virtual void loginResult(ZarPortalStatus status, const ZarProperties& capabilities) = 0;
  /// A text with which the user can sign in again (ZarPortalLogInKind::AccessToken).
  virtual void tokenReceived(const std::string& userName, const ZarSecretText& token) = 0;
  /// The user is signed out without having asked for it.
  virtual void sessionLost(ZarPortalLostReason reason) = 0;
  /// The session has become active (Connected) or has ceased to be.
  virtual void connectivityChanged(ZarPortalConnectivity reason) = 0;
};

struct ZarPortalRing {
  std::string caller{};  ///< a name to show
  std::uint32_t duration = 0;
  std::uint32_t conferenceNumber = 0, inviterEntityId = 0;  ///< 0: none
  bool isRecurring = false, isDirectCall = false;
};

/// Where the signalling of a conference has to go.
struct ZarPortalJoinRequest {
  ZarScipUri router{};         ///< its transport is "PROXY-SIG" when `isProxied`
  std::string conferenceId{};  ///< the endpoint manager's: "name@portal"
  ZarScipUri participant{};    ///< this endpoint's own address
  std::string displayName{};
  bool isSecure = false, isProxied = false;
};

enum class ZarPortalMediaCommand { None, Mute, Unmute, Silence, Pause, Unpause };
enum class ZarPortalMediaType { None, Audio, Video, Application, Recording };
enum class ZarPortalAlertEnd { ConferenceLeft = 100, NoAnswer = 101, Rejected = 102, Busy = 103, Other = 106 };

/// What concerns calls and conferences.
class ZarPortalRoomListener {
 public:
  virtual ~ZarPortalRoomListener() = default;

  /// Accept it (ZarPortalSessionAcceptCall, then join), reject it, or let it ring out after 60 seconds.
  virtual void ringStarted(const ZarPortalRing&) {}
  virtual void ringStopped() {}  ///< the caller has given up
  virtual void ringExpired() {}
  /// This endpoint's own call rings at `target`. The answer goes to the endpoint manager.
  virtual bool alertStarted(const std::string& /*target*/) { return true; }
  /// ConferenceLeft: the endpoint manager asks this endpoint to leave, which the session then does.
  virtual void alertStopped(ZarPortalAlertEnd) {}

  /// The endpoint manager has named the router; this may come before the join's completion. The number is 0 for a
  /// guest. Go on with ZarPortalSessionStartSignalingConnection.
  virtual void routerDiscovered(const ZarReflectorContext&, std::uint32_t /*conferenceNumber*/) {}
  /// Open the signalling. After false the session asks once more, by its other route.
  virtual bool joinRequested(const ZarPortalJoinRequest&) { return false; }
  /// The join has failed on this side, and the session has left the conference.
  virtual void mediaEnableFailed() {}

  virtual void mediaControl(ZarPortalMediaCommand, ZarPortalMediaType) {}
  virtual void lectureModeChanged(bool /*isOn*/, const std::string& /*presenter*/, bool /*muteAudio*/) {}
  virtual void handDismissed() {}
};

/// Null when the settings' manager address has no "@".
std::shared_ptr<ZarPortalSession> ZarPortalSessionConstruct(ZarPortalSettings settings);

void ZarPortalSessionSetListener(ZarPortalSession& session, std::weak_ptr<ZarPortalSessionListener> listener);
void ZarPortalSessionSetRoomListener(ZarPortalSession& session, std::weak_ptr<ZarPortalRoomListener> listener);

/// For good. Cuts the running request short and drops those that wait, without their completions. Waits for callbacks
/// on other threads, two seconds at most; none begins afterwards.
void ZarPortalSessionStop(ZarPortalSession& session);

// ---- signing in and out ---------------------------------------------------------------------------------------------

/// False also for a kind of credentials that portals don't know. A user's name is cut at its last "@".
bool ZarPortalSessionLogIn(ZarPortalSession& session, ZarPortalLogInCredentials credentials);

struct ZarPortalLogInType {
  ZarPortalLogInKind kind = ZarPortalLogInKind::Password;
  std::string loginUrl{};
};
bool ZarPortalSessionGetLogInType(ZarPortalSession& session,
                                  std::function<void(ZarPortalStatus, const std::vector<ZarPortalLogInType>&)> done);

/// Resets the session. With `invalidateToken` the portal is told too, unless the user is a guest.
bool ZarPortalSessionPostLogOut(ZarPortalSession& session, bool invalidateToken, ZarPortalDone done);

// ---- calls and conferences ------------------------------------------------------------------------------------------

/// Ok when the join is under way; an empty PIN is left out. After an accepted ring the portal isn't asked, and `done`
/// isn't called.
ZarPortalStatus ZarPortalSessionJoinAsync(ZarPortalSession& session, const ZarPortalEntity& room, ZarSecretText pin,
                                          ZarPortalDone done);
/// The same for a direct call: the portal rings the callee, and the endpoint manager names the router once that is
/// answered.
ZarPortalStatus ZarPortalSessionMakeCall(ZarPortalSession& session, const ZarPortalEntity& callee, ZarPortalDone done);
/// After `routerDiscovered`; leads to `joinRequested`.
bool ZarPortalSessionStartSignalingConnection(ZarPortalSession& session);
/// Also while the network is away. False, with nothing done, while the session isn't active.
bool ZarPortalSessionLeave(ZarPortalSession& session);
/// The signalling has failed or ended. True when the other route is tried: `joinRequested` or `mediaEnableFailed` will
/// follow. That happens once in a join, and not while the network is away.
bool ZarPortalSessionTerminate(ZarPortalSession& session, bool mayRetry);
bool ZarPortalSessionIsRouterProxied(ZarPortalSession& session);
/// Whether the router is tried directly, and `Terminate` would try a relay that the portal has named.
bool ZarPortalSessionMayTryRelay(ZarPortalSession& session);
/// "TCP", "TLS" and, from a proxied `joinRequested` to the end of that conference, "PROXY-SIG".
std::shared_ptr<ZarTransportManager> ZarPortalSessionGetTransports(ZarPortalSession& session);

/// Without a ring it tells the endpoint manager that this endpoint is idle, and answers false.
bool ZarPortalSessionAcceptCall(ZarPortalSession& session);
void ZarPortalSessionRejectCall(ZarPortalSession& session);
bool ZarPortalSessionIsRinging(ZarPortalSession& session);

/// A call from outside the portal has no conference number. Its room is named by this and a number of our own.
inline constexpr std::string_view kZarPortalDirectCallPrefix = "LegacyDirectCall_";
/// A room that the portal doesn't know yet.
inline constexpr std::string_view kZarPortalScheduledPrefix = "Scheduled_";

/// The conference of the last ring: its number in decimal, or what was set. Nothing once the ring is over, but still
/// there during `ringStopped` and `ringExpired`.
std::optional<std::string> ZarPortalSessionGetRingConference(ZarPortalSession& session);
void ZarPortalSessionSetRingConference(ZarPortalSession& session, std::string id);

/// The room of the last join. From `routerDiscovered` on, its id is the endpoint manager's number for it.
ZarPortalEntity ZarPortalSessionGetConferenceEntity(ZarPortalSession& session);
void ZarPortalSessionSetConferenceEntity(ZarPortalSession& session, ZarPortalEntity room);

// ---- what the session knows -----------------------------------------------------------------------------------------

enum class ZarPortalAccountType { User, Operator, Admin };

/// A guest and the one room that the guest may enter.
struct ZarPortalGuest {
  std::int32_t id = 0;
  std::string roomName{}, roomDisplayName{};
  bool isLocked = false, hasPin = false;
};

struct ZarPortalAccount {
  std::optional<ZarPortalGuest> guest{};
  std::optional<ZarPortalEntity> myEntity{};  ///< a member's, from the login's result on
  ZarPortalAccountType type = ZarPortalAccountType::User;
  ZarSecretText replayLibraryUrl{};  ///< with its token
  std::string portalHost{};          ///< the portal's address without its scheme
  bool isPortalSecure = false;
  bool isNetworkSecure = false;  ///< TLS towards endpoint manager and router
  bool supportsTenantCapabilities = false;
};

ZarPortalAccount ZarPortalSessionGetAccount(ZarPortalSession& session);
/// Takes a fuller description of the signed-in user.
void ZarPortalSessionUpdateMyEntity(ZarPortalSession& session, const ZarPortalEntity& entity);

ZarPortalSessionState ZarPortalSessionGetState(ZarPortalSession& session);
bool ZarPortalSessionHasValidInterfaces(ZarPortalSession& session);
const ZarPortalSettings& ZarPortalSessionGetSettings(const ZarPortalSession& session);  ///< with its `system` filled

/// Empty when the tenant has no such capability.
std::string ZarPortalSessionGetTenantCapabilityValue(ZarPortalSession& session, const std::string& name);
/// The name may be in any case.
bool ZarPortalSessionIsFeatureEnabled(ZarPortalSession& session, const std::string& name);
/// The host of the web proxy in front of the portal; empty when there is none, or none is known yet.
std::string ZarPortalSessionGetWebProxyHost(ZarPortalSession& session);

/// The application's tag wins over the portal's; empty goes back to that. It counts from the next link to the endpoint
/// manager on.
void ZarPortalSessionSetLocationTag(ZarPortalSession& session, std::string tag);
/// In place of the portal's first recorder; empty goes back to that.
void ZarPortalSessionSetRecorderPrefix(ZarPortalSession& session, std::string prefix);
/// Appends to the two lists of the settings.
void ZarPortalSessionAddClientInfo(ZarPortalSession& session, const ZarPortalInfoList& clientInfo,
                                   const ZarPortalInfoList& endpointFeatures);

// ---- Called by tests alone ----

/// Leaves the endpoint manager and forgets the user: the session is Idle again.
bool ZarPortalSessionPostReset(ZarPortalSession& session, ZarPortalDone done = {});

/// With the endpoint behaviour, whose names begin with "EndpointBehavior\.".
ZarProperties ZarPortalSessionGetTenantCapabilities(ZarPortalSession& session);
/// The same as a command, whose turn comes after the earlier ones: with what those have learnt.
bool ZarPortalSessionReadTenantCapabilities(ZarPortalSession& session, std::function<void(const ZarProperties&)> done);
/// What a login learns from the portal, asked for anew.
enum class ZarPortalKnowledge { Version, Features, Banners };
bool ZarPortalSessionRefresh(ZarPortalSession& session, ZarPortalKnowledge what, ZarPortalDone done = {});
