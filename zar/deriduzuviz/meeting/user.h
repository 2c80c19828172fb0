// One sign-in: its service, and what the rooms that are found through it need. All of it happens on the connector's
// worker.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "zar/deriduzuviz/meeting/accountevents.h"
#include "zar/deriduzuviz/meeting/analytics.h"
#include "zar/deriduzuviz/meeting/calls.h"
#include "zar/deriduzuviz/meeting/room.h"
#include "zar/deriduzuviz/meeting/transport.h"
#include "zar/portal/settings.h"
#include "zar/service/signalingservice.h"

inline constexpr char kVorizUzavPortalScheme[] = "v";
inline constexpr char kVorizUzavXmppScheme[] = "wss";

struct VorizUzavLogin {
  std::string scheme{}, host{};
  ZarPortalLogInCredentials credentials{};
  std::string displayName{};
  bool isTenantToken = false;  ///< the secret of the credentials is one, and their name is taken from it
  /// Makes the secret where it has to name the endpoint, whose id is only known at the sign-in.
  std::function<std::optional<ZarSecretText>(const std::string& endpointId)> makeSecret{};
  DarodTransportOptions transport{};
};

/// The servers' side of a sign-in.
struct VorizUzavServices {
  /// Null when it refuses the settings.
  using Factory = std::function<std::shared_ptr<ZarSignalingService>(ZarPortalSettings, const VorizUzavLogin&)>;

  std::map<std::string, Factory> byScheme{};
  std::uint16_t probePort = 443;  ///< where reflectors answer the latency test
};

/// The portal's and, for "wss", that of an XMPP server. Its address may name "ws" or "xmpp" instead.
VorizUzavServices VorizUzavDefaultServices();

/// All are required, and come on the worker.
struct VorizUzavEvents {
  /// Once, after 45 seconds at the latest.
  std::function<void(ZarLogInResult)> onLoginComplete{};
  std::function<void(ZarLogOutReason)> onLoggedOut{};
  std::function<void()> onConnectionRestored{};
  /// Answers each of the three requests for a room. With `Ok` the room is yet to be constructed and created.
  std::function<void(ZarSearchStatus, const std::shared_ptr<ZarRoomMembership>&, DarodRoomOrigin)> onRoomFound{};
};

struct VorizUzavSetup {
  std::shared_ptr<DarodEndpoint> endpoint{};
  std::shared_ptr<ZarWorker> worker{};
  DarodTransport transport{};
  std::shared_ptr<ZarAnalytics> analytics{};
  VorizUzavServices services{};
  std::shared_ptr<DarodCalls> calls{};
  VorizUzavEvents events{};
  DarodAccountEvents accountEvents{};
};

struct VorizUzav;

/// Null, and no event, when it is refused at once.
std::shared_ptr<VorizUzav> VorizUzavStartLogin(VorizUzavSetup setup, VorizUzavLogin login);

/// False when it isn't signed in, or the service refuses.
bool VorizUzavLogout(VorizUzav& user);

/// No event comes afterwards. A signed-in user signs out, and stops when that is done or has taken ten seconds.
void VorizUzavAbandon(VorizUzav& user);
void VorizUzavStop(VorizUzav& user);
bool VorizUzavIsStopped(const VorizUzav& user);

bool VorizUzavCreateRoomFromKey(VorizUzav& user, const ZarSecretText& key);
bool VorizUzavCreateRoomFromId(VorizUzav& user, const std::string& id);
/// On the XMPP road: "room_tenant" or "room_tenant@service". It waits until the service of rooms has appeared.
bool VorizUzavCreateRoomWithId(VorizUzav& user, const std::string& id);

DarodRoomUser VorizUzavGetRoomUser(VorizUzav& user);

// A portal's service hears of these; another doesn't.
void VorizUzavSetProductInfo(VorizUzav& user, const DarodProductInfo& info);
void VorizUzavSetUseSignalingUriAsParticipantId(VorizUzav& user, bool uses);
// Those of the endpoint.
void VorizUzavSettingsChanged(VorizUzav& user);
void VorizUzavModeChanged(VorizUzav& user);

// On any thread.

/// Without rooms.
VorizUzavStats VorizUzavGetStats(VorizUzav& user);

// ---- Called by tests alone ----

/// On any thread. Ordered by their ids.
std::vector<DarodContact> VorizUzavGetContacts(VorizUzav& user);
