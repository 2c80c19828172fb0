// An endpoint's session signalling as a whole: who it is, its sessions, and the conference control inside them.
//
//   auto service = ZarScipServiceConstruct("scip:me;transport=TLS", clock, transports);
//   ZarScipServiceAddListener(*service, ownUri, {tls, "", 0, settings});
//   ZarServiceStart(*service);
//   ZarScipSignalingConnectionLogin(ZarServiceGetSignalingConnection(*service));
//   auto session = ZarServiceCreateSession(*service, "scip:router:17990;transport=TLS");
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/timer/clock.h"
#include "base/zarnet/transportmanager.h"
#include "zar/cmcp/cmcpsignalingstack.h"
#include "zar/protocolstack/protocolstack.h"
#include "zar/scip/scipresult.h"
#include "zar/scip/scipsession.h"
#include "zar/scip/scipsubscription.h"

/// Dropping it stops it. Its sessions and members may be held for longer; their commands then fail.
struct ZarScipService;

/// `userName` is the local URI of its sessions; for an empty one a random name is drawn. Give each service `transports`
/// of its own: a peer's URI picks one by name, and only a listener on that very transport reaches the peer.
std::shared_ptr<ZarScipService> ZarScipServiceConstruct(std::string userName, std::shared_ptr<ovra5::Clock> clock,
                                                        std::shared_ptr<ZarTransportManager> transports);

/// Marks the packets of the listeners that are added from now on.
void ZarScipServiceSetDscp(ZarScipService& service, int value);
/// Null while the service runs. Whether the address can be had shows when it starts.
std::shared_ptr<ZarSocket> ZarScipServiceAddListener(ZarScipService& service, const ZarScipUri& uri,
                                                     const ZarTransportAddress& address,
                                                     ZarStackAccess access = ZarStackAccess::Listens);

bool ZarServiceStart(ZarScipService& service);
/// Ends the commands that are under way, and waits for the listeners' calls that run on other threads.
void ZarServiceStop(ZarScipService& service);

/// A session that is yet to be initiated, with the peer at `where`, or else at its URI's own host, port and transport.
/// Null while logged out, or when there is no such way.
std::shared_ptr<ZarScipSession> ZarServiceCreateSession(ZarScipService& service, const std::string& target,
                                                        std::optional<ZarTransportAddress> where = {});

/// It runs over a session that the peer has answered. Null when that has ended, or the service doesn't run.
std::shared_ptr<ZarCmcpClientMember> ZarServiceCreateMember(ZarScipService& service, ZarScipSession& session,
                                                            std::string conference,
                                                            std::optional<ZarCmcpMeshId> mesh = {});

/// Decides on a session that comes in: Ok admits it, anything else is the refusal. `focus`: it comes from a conference.
using ZarScipServiceListener =
    std::function<ZarScipResultCode(const std::shared_ptr<ZarScipSession>& session, bool focus)>;

/// Without one every session that comes in is answered 500. Registrations are always answered 501.
void ZarServiceSetListener(ZarScipService& service, ZarScipServiceListener listener);
void ZarServiceSetConferenceListeners(ZarScipService& service, ZarCmcpServerListeners listeners);

/// Of sessions and conference control together: 0 when everything has ended.
std::size_t ZarServiceCountDialogs(ZarScipService& service);

/// The service's identity. Logging in and out is local: nothing is sent.
struct ZarScipSignalingConnection;
ZarScipSignalingConnection& ZarServiceGetSignalingConnection(ZarScipService& service);

enum class ZarScipLoginResult { Ok, AlreadyLoggedIn, NotLoggedIn };
ZarScipLoginResult ZarScipSignalingConnectionLogin(ZarScipSignalingConnection& connection);

/// Nothing while logged out.
std::optional<std::string> ZarScipSignalingConnectionGetUserName(const ZarScipSignalingConnection& connection);

// ---- Called by tests alone ----

/// It runs over a session that the peer has answered. Null when that has ended, or the service doesn't run.
std::shared_ptr<ZarCmcpConferenceController> ZarServiceCreateConferenceCreator(ZarScipService& service,
                                                                               ZarScipSession& session,
                                                                               ZarCmcpControllerListener listener);

/// Without one every subscription that comes in is answered 501.
void ZarServiceSetSubscriptionListener(ZarScipService& service, ZarScipSubscriptionListener listener);

struct ZarScipSignalingConnectionListener {
  std::function<void()> loggedIn{}, loggedOut{};
};
void ZarScipSignalingConnectionSetListener(ZarScipSignalingConnection& connection,
                                           ZarScipSignalingConnectionListener listener);
ZarScipLoginResult ZarScipSignalingConnectionLogout(ZarScipSignalingConnection& connection);
