// Into a conference and out of it: the portal is asked, the endpoint manager names the router, the session finds the
// way there and hands it to whoever opens the signalling.
#include "zar/conferenceserver/tls/tlstransport.h"
#include "zar/networkservice/jsontext.h"
#include "zar/portal/ownrequests.h"
#include "zar/portal/session_impl.h"

namespace portalsession {
namespace {

using Route = ZarPortalRouteType;

constexpr char kProxiedTransport[] = "PROXY-SIG";

// ---- asking the portal

template <class Request>
Status sendJoin(Session& session, Request request) {
  {
    Locked s(session);
    for (const auto& [name, value] : s->clientInfo) {
      if (value.empty()) continue;
      if (name == "conferenceReferenceNumber") request.referenceNumber = value;
      if (name == "extData" && s->user.abilities.extData) request.extData = value;
      if (name == "extDataType" && s->user.abilities.extData) request.extDataType = ZarPortalNumberRead(value);
    }
  }
  return ask(session, std::move(request)).status;
}

Status joinAsGateway(Session& session, const std::string& dialString, const ZarSecretText& pin) {
  const auto endpoint = Locked(session)->endpoint;
  const auto body = ZarJsonObject()
                        .text("dialString", dialString)
                        .text("pin", pin)
                        .text("prefix", "")
                        .json("directCallFlag", "false")
                        .text("endpointGuid", endpoint.id)
                        .text("fromDisplayName", endpoint.displayName)
                        .text("deviceModel", endpoint.model)
                        .text("endpointPublicIpAddress", endpoint.sourceIp)
                        .finish();
  ovra5::http::Reply reply;
  if (const Status status = askGateway(session, "/gatewayService/joinFromLegacy.json", body, reply);
      status != Status::Ok)
    return status;
  const auto code = ZarJsonFindText(ZarJsonDocument(reply.body).root, "code");
  const Status status = code ? ZarPortalGatewayCodeRead(*code) : Status::NotPrepared;
  if (status != Status::Ok) ZAR_PORTAL_LOG(Error, "gateway join returned error: %d", static_cast<int>(status));
  return status;
}

Status askToJoin(Session& session, const std::string& roomId, const ZarSecretText& pin) {
  ZAR_PORTAL_LOG(Info, "Received request to join for conference at %s", roomId.c_str());
  const auto givenPin = [&] { return pin.empty() ? std::nullopt : std::optional<std::string>(pin); };
  if (const auto guest = Locked(session)->user.guest) {
    return sendJoin(session, ZarPortalGuestProtocolGuestJoinConferenceRequest{.guestID = guest->id, .pin = givenPin()});
  }
  if (session.settings.gatewayMode == ZarPortalGatewayMode::ManagerOnly) return Status::Ok;
  if (session.settings.gatewayMode == ZarPortalGatewayMode::Json) return joinAsGateway(session, roomId, pin);
  ZarPortalUserProtocolJoinConferenceRequest request{.PIN = givenPin()};
  request.choice.emplace<request.kConferenceID>(roomId);
  return sendJoin(session, std::move(request));
}

/// A request to the portal after which the endpoint manager names a router: a join or a direct call.
struct Entry {
  const ZarPortalRequestRow& row;
  std::function<Status(Session&)> ask;
};

bool postEntry(Session& session, std::uint64_t number, const Entry& entry, ZarPortalDone done) {
  const auto run = [number, ask = entry.ask](Session& alive) {
    // The user may have left since, and must not be joined then.
    const bool isWanted = Locked(alive)->call.number == number;
    return isWanted ? ask(alive) : Status::InternalFailure;
  };
  // Only the last answer counts: after a proxy's refusal the portal is asked once more.
  const auto complete = [=, &session](Status status) {
    if (Locked s(session); s->call.number == number)
      changeState(s, status == Status::Ok ? Event::JoinAccepted : Event::JoinRefused);
    if (done) done(status);
  };
  return post(session, commandFor(entry.row, run, complete));
}

Status enter(Session& session, const ZarPortalEntity& room, const Entry& entry, ZarPortalDone done) {
  std::shared_ptr<ZarCsEpClient> client;
  std::uint64_t number = 0;
  bool followsRing = false;
  {
    Locked s(session);
    followsRing = changeState(s, Event::CallJoined);
    if (followsRing) s->call.isRinging = false;
    if (!followsRing) changeState(s, Event::JoinAsked);
    forgetRouter(s);
    s->call.room = room;
    number = s->call.number;
    client = s->link.client;
  }
  EndpointStatus doing;
  if (followsRing) doing.LastRing = ZarCsEmcpParserLastRingReasonType::Accepted;
  Status status = Status::Ok;
  if (!client || !ZarCsEpClientSendEndpointChanged(*client, doing)) {
    ZAR_PORTAL_LOG(Error, "ZarCsEpClientSendEndpointChanged %s failed!!",
                   followsRing ? "to accept a Ring/Invite has" : "before join");
    status = Status::EndpointChangeFailed;
  } else if (!followsRing && !postEntry(session, number, entry, std::move(done))) {
    status = Status::InternalFailure;
  }
  if (Locked s(session); status != Status::Ok && s->call.number == number) changeState(s, Event::Left);
  return status;
}

// ---- the way to the router

/// The port of a router's relay isn't signalled: it is the configured one, as a rule 443. Services on this machine
/// can't listen there, so a router on this machine is served by the relay that the portal has named, unless the route
/// leads through a web proxy.
std::uint16_t relayPortOfRouter(Locked& s, Route route, const std::string& host) {
  const bool isHere = route == Route::ReravEdaza && ZarHostIsLoopback(host) && s->user.relay.host == host;
  return isHere ? s->user.relay.port : s.session.settings.routerRelayPort;
}

ZarCsProxyInfo proxyInfoForRouter(Locked& s, Route route) {
  const auto& host = s->call.router->request.router.host;
  const ZarCsProxyServer relay{.host = host,
                               .port = relayPortOfRouter(s, route, host),
                               .useTls = s->user.manager.relayUsesTls.value_or(true),
                               .authorityFile = s.session.settings.authorityFile,
                               .authorityText = s.session.settings.authorityText};
  return proxyInfoFor(route, relay, knownWebProxy(s, kRouter, host));
}

ZarReflectorContext reflectorOf(Locked& s) {
  const Router& router = *s->call.router;
  ZAR_PORTAL_LOG(Info, "Path to be tried to connect to VR for media is %d", static_cast<int>(router.route));
  const auto describe = [](const ZarCsProxyServer& server) {
    return ZarReflectorProxy{server.host,     server.port,          server.useTls,       server.useTls12Only,
                             server.authInfo, server.authorityFile, server.authorityText};
  };
  // Media always knows the relay: it finds out by itself whether it needs it.
  const auto proxies = proxyInfoForRouter(s, router.route == Route::Direct ? Route::ReravEdaza : router.route);
  return {.address = proxies.reravEdaza->host,
          .conferenceId = router.request.conferenceId,
          .webProxy = proxies.webProxy ? std::optional(describe(*proxies.webProxy)) : std::nullopt,
          .relay = describe(*proxies.reravEdaza),
          .mediaPorts = ZarReflectorPorts{router.info.minMediaPort, router.info.maxMediaPort}};
}

/// Has the event worker run `task`, if by then this join is still under way.
void duringCall(Locked& s, Task task) {
  onEventWorker(s.session.weak_from_this(), [number = s->call.number, task = std::move(task)](Session& session) {
    if (Locked(session)->call.number == number) task(session);
  });
}

void findRouteToRouter(Locked& s) {
  discoverWebProxy(s, kRouter, s->call.router->request.router.host, [number = s->call.number](Locked& later) {
    if (later->call.number != number) return;
    Router& router = *later->call.router;
    const auto proxy = knownWebProxy(later, kRouter, router.request.router.host);
    // Where only the relay has led to the manager, a direct connection to the router would fail late, too.
    router.route = ZarPortalRouteToRouter(proxy && !proxy->host.empty(),
                                          router.info.alwaysUsesRelay || later->link.route == Route::ReravEdaza);
    ZAR_PORTAL_LOG(Info, "Path to Darod Router is finalized and will wait for start media request");
    duringCall(later, [context = reflectorOf(later), conference = later->user.guest ? 0 : router.info.conferenceId](
                          Session& session) { roomListener(session)->routerDiscovered(context, conference); });
  });
}

/// Registers the transport for the route, where that needs one. Nothing when there is no router or no such transport.
std::optional<ZarPortalJoinRequest> prepareSignalling(Locked& s) {
  if (!s->call.router || !ZarPortalSessionStateIsInCall(s->state)) return std::nullopt;
  const Route route = s->call.router->route;
  ZAR_PORTAL_LOG(Info, "Path to be tried to connect to VR for signaling is %d", static_cast<int>(route));
  auto request = s->call.router->request;
  s.session.transports->unregisterTransport(kProxiedTransport);
  if (route == Route::Direct) return request;

  const auto& system = s.session.settings.system;
  auto transport =
      ZarCsProxyTransportConstruct(system.tcp, proxyInfoForRouter(s, route), kProxiedTransport, system.clock);
  if (transport && request.isSecure) transport = ZarCsTlsTransportConstruct(transport, kProxiedTransport, system.clock);
  if (!transport) {
    ZAR_PORTAL_LOG(Error, "ZarPortalServerTransportCreateTransport failed");
    return std::nullopt;
  }
  s.session.transports->registerTransport(transport);
  request.router.transport = kProxiedTransport;
  request.isProxied = true;
  return request;
}

/// Whether `switchRoute` would help. Without a network the other route is no better.
bool maySwitchRoute(Locked& s) {
  const auto& router = s->call.router;
  return ZarPortalSessionStateIsInCall(s->state) && router && !router->wasRetried && !s->network.addresses.empty();
}

/// Changes to the other route to the router. That is done once in each join.
bool switchRoute(Locked& s) {
  auto& router = s->call.router;
  if (!router || std::exchange(router->wasRetried, true)) return false;
  router->route = ZarPortalRouteOther(router->route);
  ZAR_PORTAL_LOG(Info, "joinRequest is retried using path %d", static_cast<int>(router->route));
  return true;
}

void failJoin(Session& session, std::uint64_t number) {
  {
    Locked s(session);
    if (s->call.number != number) return;
    ZAR_PORTAL_LOG(Error, "Join Conference request is failed - cleaning up");
    leave(s);
  }
  roomListener(session)->mediaEnableFailed();
}

void connectToRouter(Session& session) {
  std::uint64_t number = 0;
  std::optional<ZarPortalJoinRequest> request;
  {
    Locked s(session);
    if (!ZarPortalSessionStateIsInCall(s->state)) {
      ZAR_PORTAL_LOG(Error, "Recieved start signaling connection request to DuzevArazov for media at state = %d",
                     static_cast<int>(s->state));
      return;
    }
    number = s->call.number;
    request = prepareSignalling(s);
  }
  if (request && roomListener(session)->joinRequested(*request)) return;
  ZAR_PORTAL_LOG(Error, "joinRequestCb failed");
  if (Locked s(session); s->call.number == number && switchRoute(s)) return duringCall(s, connectToRouter);
  failJoin(session, number);
}

/// The room that was asked for goes by the manager's number from now on, unless it is a scheduled one that the manager
/// has confirmed by its extension, or a call that has no number.
void renameRoom(Locked& s, const std::string& conferenceId, std::uint32_t conferenceNumber) {
  ZarPortalEntity& room = s->call.room;
  auto& ring = s->call.ringConference;
  const bool isScheduled =
      room.entityId.starts_with(kZarPortalScheduledPrefix) && conferenceId.starts_with(room.extension);
  if (!s->user.guest && !isScheduled && conferenceNumber != 0) {
    room.entityId = std::to_string(conferenceNumber);
  } else if (ring && ring->starts_with(kZarPortalDirectCallPrefix)) {
    room.entityId = *std::exchange(ring, std::nullopt);
  }
}

}  // namespace

void onJoinCommand(Session& session, ZarCsEpClient& client, const ZarCsEpClientCommand& command,
                   const ZarCsEmcpParserJoinConfCom& join) {
  const auto address = join.RouterAddress.value_or("");
  ZAR_PORTAL_LOG(Info,
                 "JoinConf_ callback start. Join Conference request from VM with conf=%s routerId=%s routerUri=%s",
                 join.ConferenceId->c_str(), join.RouterId->c_str(), address.c_str());
  const bool isAnswered = ZarCsEpClientJoinConfResponse(client, command, true);
  const auto info = ZarPortalRouterInfoRead(join.RouterInfo.value_or(""));
  const auto router = ZarScipUriParse(address);
  const auto participantId = ZarCsEpClientGetParticipantId(client).value_or("");
  const auto participant = ZarScipUriParse("scip:" + participantId + ";transport=" + (router ? router->transport : ""));

  std::uint64_t number = 0;
  {
    Locked s(session);
    if (!ZarPortalSessionStateIsInCall(s->state)) {
      ZAR_PORTAL_LOG(Error, "Join request received from VuvezOrozuva, but state is %d", static_cast<int>(s->state));
      return leave(s);
    }
    renameRoom(s, *join.ConferenceId, info.conferenceId);
    auto& capabilities = s->user.capabilities;
    capabilities["MinMediaPort"] = std::to_string(info.minMediaPort);
    capabilities["MaxMediaPort"] = std::to_string(info.maxMediaPort);
    capabilities["DuzevArazovProxyConfig"] = info.alwaysUsesRelay ? "ALWAYS" : "AUTO";
    if (isAnswered && router && participant && !participantId.empty()) {
      const bool isSecure = s->user.manager.isSecure.value_or(false);
      s->call.router =
          Router{.request = {*router, *join.ConferenceId, *participant, *join.DisplayName, isSecure}, .info = info};
      return findRouteToRouter(s);
    }
    number = s->call.number;
  }
  ZAR_PORTAL_LOG(Error, "%s",
                 !isAnswered ? "Failed to send JoinConf_ response"
                 : !router   ? "Could not construct Router Uri"
                             : "Could not get participant id");
  failJoin(session, number);
}

void onLeaveCommand(Session& session) {
  const auto number = Locked(session)->call.number;
  roomListener(session)->alertStopped(ZarPortalAlertEnd::ConferenceLeft);
  if (Locked s(session); s->call.number == number) leave(s);
}

void forgetRouter(Locked& s) {
  ++s->call.number;
  s->call.router.reset();
  s.session.transports->unregisterTransport(kProxiedTransport);
}

void leave(Locked& s) {
  ZAR_PORTAL_LOG(Info, "Leave conference call requested in state = %d", static_cast<int>(s->state));
  if (s->state == State::CallAccepted) s->call.isRinging = false;
  changeState(s, Event::Left);
  // Needed even when there is no conference to leave: the manager may have just been told that we join.
  forgetRouter(s);
  announce(s);
  // Without a network the restart would fail. It then follows when there is a network again.
  if (!s->network.addresses.empty() && std::exchange(s->link.restartsAfterCall, false))
    restartLink(s, RestartReason::NoCommunication);
}

}  // namespace portalsession

using namespace portalsession;

Status ZarPortalSessionJoinAsync(Session& session, const ZarPortalEntity& room, ZarSecretText pin, ZarPortalDone done) {
  const auto ask = [id = room.entityId, pin = std::move(pin)](Session& alive) { return askToJoin(alive, id, pin); };
  return enter(session, room, {ZarPortalRequest<ZarPortalUserProtocolJoinConferenceRequest>::row, ask},
               std::move(done));
}

Status ZarPortalSessionMakeCall(Session& session, const ZarPortalEntity& callee, ZarPortalDone done) {
  using Request = ZarPortalUserProtocolDirectCallRequest;
  // Else this call would count as the answer to a ring that was accepted before it.
  const bool leavesRing = Locked(session)->state == State::CallAccepted;
  if (leavesRing) ZarPortalSessionRejectCall(session);
  Request request;
  request.choice.emplace<Request::kEntityID>(callee.entityId);
  return enter(session, callee,
               {ZarPortalRequest<Request>::row, [request](Session& alive) { return ask(alive, request).status; }},
               std::move(done));
}

bool ZarPortalSessionStartSignalingConnection(Session& session) {
  ZAR_PORTAL_LOG(Info, "Starting signaling connection to DuzevArazov");
  Locked s(session);
  duringCall(s, connectToRouter);
  return s->state != State::Closing;
}

// These two work without a network: a user who leaves meanwhile must not be in the conference when the network is back.

bool ZarPortalSessionLeave(Session& session) {
  Locked s(session);
  if (!ZarPortalSessionStateIsActive(s->state)) {
    ZAR_PORTAL_LOG(Error, "PortalSession rejected leave command as we have lost connectivity to the backend");
    return false;
  }
  leave(s);
  return true;
}

bool ZarPortalSessionTerminate(Session& session, bool mayRetry) {
  Locked s(session);
  if (!ZarPortalSessionStateIsActive(s->state)) {
    ZAR_PORTAL_LOG(Error, "PortalSession rejected terminate command as we have lost connectivity to the backend");
    return false;
  }
  const bool retries = mayRetry && maySwitchRoute(s) && switchRoute(s);
  ZAR_PORTAL_LOG(Warning, "DuzevArazov connection failure received. %s retry using ReravEdaza",
                 retries ? "May" : "Will not");
  retries ? duringCall(s, connectToRouter) : leave(s);
  return retries;
}

bool ZarPortalSessionIsRouterProxied(Session& session) {
  Locked s(session);
  return s->call.router && s->call.router->route != Route::Direct;
}

bool ZarPortalSessionMayTryRelay(Session& session) {
  Locked s(session);
  return maySwitchRoute(s) && s->call.router->route == Route::Direct && !s->user.relay.host.empty();
}

ZarPortalEntity ZarPortalSessionGetConferenceEntity(Session& session) { return Locked(session)->call.room; }
void ZarPortalSessionSetConferenceEntity(Session& session, ZarPortalEntity room) {
  Locked(session)->call.room = std::move(room);
}
