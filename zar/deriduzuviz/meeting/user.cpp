#include "zar/deriduzuviz/meeting/user.h"

#include <algorithm>
#include <mutex>

#include "base/zartask/whilealive.h"
#include "platform/claim/claim.h"
#include "platform/network/url.h"
#include "zar/client/usermediaendpoint.h"
#include "zar/deriduzuviz/endpoint/package.h"
#include "zar/deriduzuviz/endpoint/tradeoff.h"
#include "zar/deriduzuviz/meeting/account.h"
#include "zar/deriduzuviz/meeting/latencytest.h"
#include "zar/deriduzuviz/meeting/log.h"
#include "zar/deriduzuviz/meeting/reasons.h"
#include "zar/deriduzuviz/meeting/tokens.h"
#include "zar/deriduzuviz/meeting/worker.h"
#include "zar/deriduzuviz/meeting/workertimer.h"
#include "zar/portal/plugin/service.h"
#include "zar/xmpp/plugin/xmppservice.h"
#include "zar/xmpp/props.xsd.h"

enum class VorizUzavState { LoggingIn, LoggedIn, Reconnecting, LoggingOut, LoggedOut };

using ovra5::platform::Claim;

struct VorizUzav final : VorizUzavAccount, std::enable_shared_from_this<VorizUzav> {
  VorizUzav(VorizUzavSetup setup, const VorizUzavLogin& login, std::unique_ptr<Claim> claimed,
            std::shared_ptr<ZarSignalingService> made);
  ~VorizUzav() override { ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointOnUserRemoved"); }

  void logInCompleted(ZarLogInResult result, const ZarProperties& capabilities) override;
  void logOutCompleted(ZarLogOutReason reason) override;
  void connectionStatusChanged(ZarConnectionStatus status) override;
  void tokenReceived(const ZarPortalLogInCredentials&) override;
  void cameraCommandsReceived(const ZarXmppFeccCommands& commands, const std::string& sender) override {
    DarodEndpointProcessRemoteFecc_(*endpoint, commands, sender);
  }
  bool called(const std::shared_ptr<ZarIncomingCall>& call) override;
  void authTypesReceived(ZarAuthTypesResult result, const std::vector<ZarAuthType>& types) override;
  /// From the portal itself: its contacts may be known before the worker hears of the sign-in.
  std::string ownId() override { return portal ? portal->userId() : VorizUzavGetStats(*this).id; }

  /// The portal takes a second sign-in with the same endpoint id as the end of the first, so each client that runs on
  /// this machine claims an id of its own.
  const std::unique_ptr<Claim> endpointId;
  const std::shared_ptr<ZarWorker> worker;
  const DarodTransport transport;
  const DarodTransportOptions options;
  const std::shared_ptr<ZarAnalytics> analytics;
  const std::shared_ptr<DarodCalls> calls;
  const bool isTenantTokenLogin;
  const std::shared_ptr<ZarUserMediaEndpoint> mediaEndpoint;
  const std::shared_ptr<ZarSignalingService> service;
  // The same service; at most one of them isn't null.
  const std::shared_ptr<ZarPortalService> portal;
  const std::shared_ptr<VorizUzavXmppService> xmpp;

  VorizUzavState state = VorizUzavState::LoggingIn;
  std::optional<VorizUzavEvents> events;  ///< until it is abandoned
  DarodWorkerTimer timer;                 ///< limits the sign-in, and the sign-out that nobody waits for
  std::shared_ptr<DarodLatencyTest> latencyTest;
  DarodTenantCapabilities tenant;
  std::optional<std::string> roomService;
  std::vector<std::string> provisionalRooms;  ///< requested before `roomService` is known
  std::optional<ZarGeoCoords> nearestReflector;

  std::mutex lock;
  VorizUzavStats stats;
};

namespace {

using State = VorizUzavState;
using Usage = ZarAnalyticsEventAction;

constexpr std::chrono::seconds kLoginLimit{45}, kAbandonedLogoutLimit{10};

template <class Callback, class... Arguments>
void tell(VorizUzav& user, Callback VorizUzavEvents::*event, Arguments... arguments) {
  if (user.events) ((*user.events).*event)(arguments...);
}

bool isSignedIn(const VorizUzav& user) { return user.state == State::LoggedIn || user.state == State::Reconnecting; }

ZarUrl urlOf(const std::string& host) { return ZarUrlParse(host).value_or(ZarUrl{}); }

/// Only a server that speaks HTTPS has one.
std::optional<std::string> reflectorListOf(const std::string& server) {
  const ZarUrl url = urlOf(server);
  if (!url.scheme.empty() && url.scheme != kVorizUzavXmppScheme) return std::nullopt;
  return ZarUrlFormat({"https", url.host, url.port, "/static/poolreflectors.json"});
}

void askForWebProxyCredentials(VorizUzav& user) {
  user.report(&DarodAccountEvents::onWebProxyCredentialsRequest,
              user.portal ? user.portal->webProxyHost() : user.options.webProxy.host);
}

ZarPortalInfoList infoListOf(const ZarNameValuePairs& pairs) {
  ZarPortalInfoList list;
  for (const auto& [name, value] : pairs) list.push_back({name, value});
  return list;
}

void onLoginCompleted(VorizUzav& user, ZarLogInResult result, const ZarProperties& capabilities) {
  if (user.state != State::LoggingIn) return;
  user.timer.clear();
  const DarodFailure reason = DarodReasonOf(result);
  ZAR_LOG(DeridUzuvizLog, Info, "VorizUzavLoginCompletedCallback %s %p", reason.name, static_cast<void*>(&user));
  ZarAnalyticsSendAction(*user.analytics, reason.usage);
  if (result == ZarLogInResult::Ok) {
    ZAR_LOG(DeridUzuvizLog, Info, "VorizUzavLoginCompletedCallback %p Connection is %s", static_cast<void*>(&user),
            user.service->isNetworkSecure() ? "SECURE" : "NOT SECURE");
    user.state = State::LoggedIn;
    user.tenant = DarodTenantCapabilitiesRead(capabilities);
    DarodEndpointSetAudioVideoCodecPreference(
        *user.endpoint, DarodCodecPreferenceBuild(user.xmpp || user.tenant.isVp9Enabled,
                                                  user.tenant.isOpusAudioEnabled && user.tenant.isSdk220Enabled));
    if (user.portal) {
      ZAR_LOG(DeridUzuvizLog, Info, "webProxy address is %s", user.portal->webProxyHost().c_str());
      const std::string id = user.portal->userId();
      const std::lock_guard guard(user.lock);
      user.stats.id = id;
    }
  } else {
    if (result == ZarLogInResult::WebProxyAuthRequired) askForWebProxyCredentials(user);
    VorizUzavStop(user);
  }
  tell(user, &VorizUzavEvents::onLoginComplete, result);
}

void onLogoutCompleted(VorizUzav& user, ZarLogOutReason reason) {
  if (user.state == State::LoggedOut) return;
  ZAR_LOG(DeridUzuvizLog, Info, "VorizUzavLogoutCompletedCallback %s %p", DarodReasonOf(reason).name,
          static_cast<void*>(&user));
  VorizUzavStop(user);
  tell(user, &VorizUzavEvents::onLoggedOut, reason);
}

/// Ends the sign-in: the application chooses one of these types, and signs in anew.
void onAuthTypes(VorizUzav& user, ZarAuthTypesResult code, const std::vector<ZarAuthType>& found) {
  const auto reason = DarodReasonOf(code);
  ZAR_LOG(DeridUzuvizLog, Info, "VorizUzavGetAuthTypesResultCallback %s %p", reason.name, static_cast<void*>(&user));
  std::vector<DarodAuthType> types;
  for (const auto& [kind, properties] : found) types.push_back({DarodUserAuthTypeOf(kind), properties});
  user.report(&DarodAccountEvents::onAuthTypes, reason.result, types);
  if (code == ZarAuthTypesResult::WebProxyAuthFailed) askForWebProxyCredentials(user);
  onLogoutCompleted(user, ZarLogOutReason::LoggedOut);
}

void onConnectionStatusChanged(VorizUzav& user, ZarConnectionStatus status) {
  constexpr const char* kNames[] = {"OK",
                                    "LostContactWithServer",
                                    "NoCommunicationWithServer",
                                    "NoValidNetworkInterfaces",
                                    "NetworkInterfaceChanged",
                                    "MiscNetworkError",
                                    "ConnectionError"};
  ZAR_LOG(DeridUzuvizLog, Info,
          "VorizUzavConnectionStatusChangedCallback DAROD_USERCONNECTIONSTATUSCHANGEDREASON_%s %p",
          kNames[static_cast<int>(status)], static_cast<void*>(&user));
  if (!isSignedIn(user)) return;
  const State now = status == ZarConnectionStatus::Connected ? State::LoggedIn : State::Reconnecting;
  if (std::exchange(user.state, now) != now && now == State::LoggedIn)
    tell(user, &VorizUzavEvents::onConnectionRestored);
}

bool link(VorizUzav& user) {
  return ZarUserMediaEndpointLink(*user.mediaEndpoint, user.service, user.weak_from_this()) == ZarLogInStart::Started;
}

std::int32_t arcMinutes(double degrees) { return static_cast<std::int32_t>(degrees * 60); }

void logFastest(const DarodLatencyTestData& probe) {
  ZAR_LOG(DeridUzuvizLog, Debug, "LatencyTestFirstCallback_ Fastest response from: %s (%s) result: %s time: %lldms",
          probe.name.c_str(), ZarTransportAddressFormat({nullptr, probe.host, probe.port, nullptr}).c_str(),
          probe.result.c_str(), static_cast<long long>(*probe.latency / std::chrono::milliseconds(1)));
}

void onLatencyTested(VorizUzav& user, const std::vector<DarodLatencyTestData>& probes) {
  if (user.state != State::LoggingIn) return;
  user.latencyTest = nullptr;
  std::vector<DarodLatencyTestStats> records;
  for (const auto& probe : probes) {
    records.push_back({probe.name, ZarTransportAddressFormat({nullptr, probe.host, probe.port, nullptr}),
                       probe.latitude, probe.longitude, kDarodUnknownMs, probe.latency.has_value()});
    if (!probe.latency) {
      ZAR_LOG(DeridUzuvizLog, Error, "LatencyTestCallback_ failed from: %s (%s) ", probe.name.c_str(),
              records.back().address.c_str());
      continue;
    }
    records.back().latencyMs = static_cast<std::uint32_t>(*probe.latency / std::chrono::milliseconds(1));
    ZAR_LOG(DeridUzuvizLog, Info, "LatencyTestCallback_ success from: %s (%s) result: %s time: %ums",
            probe.name.c_str(), records.back().address.c_str(), probe.result.c_str(), records.back().latencyMs);
  }
  {
    const std::lock_guard guard(user.lock);
    user.stats.latencyTestDataStats = std::move(records);
  }
  if (const auto* nearest = DarodLatencyTestFastest(probes)) {
    ZAR_LOG(DeridUzuvizLog, Info, "LatencyTestCallback_ nearest:%s, lat:%f, lon:%f", nearest->name.c_str(),
            nearest->latitude, nearest->longitude);
    user.nearestReflector = ZarGeoCoords{arcMinutes(nearest->latitude), arcMinutes(nearest->longitude)};
    VorizUzavSettingsChanged(user);
  }
  if (!link(user)) onLoginCompleted(user, ZarLogInResult::MiscError, {});
}

void onRoomSearched(VorizUzav& user, const ZarSearchResult& result) {
  std::string id;
  for (const auto& record : result.records) id = ZarSearchRecordGet(record, "id").value_or(id);
  const auto status = result.status == ZarSearchStatus::Ok && id.empty() ? ZarSearchStatus::NoRecords : result.status;
  ZAR_LOG(DeridUzuvizLog, Debug, "VorizUzavRoomConstructFromRoomKeyCallback %p Status %s Total %u",
          static_cast<void*>(&user), DarodReasonOf(status).name, result.count);
  if (!isSignedIn(user)) return;
  tell(user, &VorizUzavEvents::onRoomFound, status,
       status == ZarSearchStatus::Ok ? user.service->findOrCreateMembership(id) : nullptr, DarodRoomOrigin::Known);
}

/// Nothing for a room that names no tenant.
std::optional<std::string> buildRoomUri(const std::string& id, const std::string& service) {
  if (id.empty()) {
    ZAR_LOG(DeridUzuvizLog, Error, "Room URI is empty.");
    return std::nullopt;
  }
  if (id.find('_') == id.npos) {
    ZAR_LOG(DeridUzuvizLog, Error, "There is no tenant ID, room URI: %s", id.c_str());
    return std::nullopt;
  }
  if (id.find('@') != id.npos) return id;
  ZAR_LOG(DeridUzuvizLog, Warning, "MUC is not set, choose the MUC we got notified with.");
  return id + '@' + service;
}

/// An empty address: there is none.
void onRoomServiceFound(VorizUzav& user, const std::string& address) {
  user.roomService = address;
  const auto ids = std::exchange(user.provisionalRooms, {});
  if (ids.empty()) return;
  if (address.empty()) {
    ZAR_LOG(DeridUzuvizLog, Error, "The server has no rooms.");
    for (std::size_t i = 0; i < ids.size(); ++i)
      tell(user, &VorizUzavEvents::onRoomFound, ZarSearchStatus::NoResponse, nullptr, DarodRoomOrigin::Address);
    return;
  }
  ZAR_LOG(DeridUzuvizLog, Warning, "VorizUzavServicesChangedCallback There are rooms pending service availability.");
  for (const std::string& id : ids) {
    const auto uri = buildRoomUri(id, address);
    if (uri && VorizUzavCreateRoomWithId(user, *uri)) continue;
    ZAR_LOG(DeridUzuvizLog, Error,
            "VorizUzavServicesChangedCallback build room URI failed, report room create failed createToken: %s",
            id.c_str());
    tell(user, &VorizUzavEvents::onRoomFound, ZarSearchStatus::MiscLocalError, nullptr, DarodRoomOrigin::Address);
  }
}

/// A media server on this machine is reached from its loopback addresses, and any other from the rest.
std::vector<ZarNetworkInterface> interfacesTowards(const std::string& server) {
  const bool isHere = ZarHostIsLoopback(server);
  auto interfaces = DarodEndpointGetMediaNetworkInterfaces_(isHere);
  if (isHere) std::erase_if(interfaces, [](const auto& one) { return one.type != ZarNetworkInterfaceType::Loopback; });
  return interfaces;
}

std::vector<ZarLocalConnection> createMediaConnections(DarodEndpoint& endpoint, const DarodTransport& transport,
                                                       const DarodTransportOptions& options,
                                                       const DarodTenantCapabilities& tenant,
                                                       std::vector<ZarNetworkInterface> interfaces,
                                                       const ZarReflectorContext& route, bool secure) {
  const auto addresses = DarodTransportGetMediaAddresses(transport, options, route, std::move(interfaces));
  return VorizUzavCreateRoomMediaConnections(addresses, DarodEndpointGetAudioVideoCodecPreference(endpoint), tenant,
                                             secure);
}

bool isComplete(const VorizUzavLogin& login) {
  const ZarPortalLogInCredentials& credentials = login.credentials;
  if (credentials.kind == ZarPortalLogInKind::Guest) return true;
  return !credentials.secret.empty() && !login.host.empty() &&
         (credentials.kind != ZarPortalLogInKind::Password || !credentials.name.empty());
}

Usage userTypeOf(const VorizUzavLogin& login) {
  if (login.credentials.kind == ZarPortalLogInKind::Guest) return Usage::UserTypeGuest;
  const bool hasPassword = login.credentials.kind == ZarPortalLogInKind::Password && !login.isTenantToken;
  return hasPassword ? Usage::UserTypeRegularPassword : Usage::UserTypeRegularToken;
}

std::shared_ptr<ZarSignalingService> createService(const VorizUzavSetup& setup, const VorizUzavLogin& login,
                                                   const std::string& endpointId) {
  const auto factory = setup.services.byScheme.find(login.scheme);
  if (factory == setup.services.byScheme.end()) {
    ZAR_LOG(DeridUzuvizLog, Error, "There is no client for services of the scheme \"%s\"", login.scheme.c_str());
    return nullptr;
  }
  const DarodProductInfo info = DarodEndpointGetProductInfo(*setup.endpoint);
  return factory->second({.portal = login.host,
                          .endpoint = endpointId,
                          .managerListener = DeridUzuvizGetOptions().managerListener,
                          .webProxy = login.transport.webProxy,
                          .discoverWebProxy = login.transport.discoverWebProxy,
                          .clientInfo = infoListOf(info.product),
                          .endpointFeatures = infoListOf(info.features),
                          .system = {.clock = setup.transport.clock, .tcp = setup.transport.signallingTcp}},
                         login);
}

/// "LowAlt" is for what cameras capture; a meeting has its usual profile then.
ZarResourceManagerConfig mediaParametersOf(const VorizUzav& user) {
  using enum DarodTradeOffProfile;
  const auto profile = DarodEndpointGetCpuTradeOffProfile(*user.endpoint);
  const char* const name = profile == High ? "High" : profile == Low ? "Low" : "default";
  ZAR_LOG(DeridUzuvizLog, Info, "VorizUzavConstruct use %s CPU Profile: %p", name, static_cast<const void*>(&user));
  return DarodTradeOffProfileGetConfig(profile == LowAlt ? Medium : profile);
}

}  // namespace

VorizUzav::VorizUzav(VorizUzavSetup setup, const VorizUzavLogin& login, std::unique_ptr<Claim> claimed,
                     std::shared_ptr<ZarSignalingService> made)
    : VorizUzavAccount(std::move(setup.endpoint), std::move(setup.accountEvents)),
      endpointId(std::move(claimed)),
      worker(std::move(setup.worker)),
      transport(std::move(setup.transport)),
      options(login.transport),
      analytics(std::move(setup.analytics)),
      calls(std::move(setup.calls)),
      isTenantTokenLogin(login.isTenantToken),
      mediaEndpoint(ZarUserMediaEndpointConstruct({.environment = {.clock = transport.clock},
                                                   .resources = {.config = mediaParametersOf(*this)},
                                                   .udp = transport.udp,
                                                   .tcp = transport.tcp,
                                                   .version = kDeridUzuvizVersion})),
      service(std::move(made)),
      portal(std::dynamic_pointer_cast<ZarPortalService>(service)),
      xmpp(std::dynamic_pointer_cast<VorizUzavXmppService>(service)),
      events(std::move(setup.events)),
      timer(transport.clock, worker),
      stats{.id = xmpp ? login.credentials.name : "",
            .serviceType = xmpp ? "xmpp" : "soap",
            .host = urlOf(login.host).host,
            .port = urlOf(login.host).port} {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointOnUserAdded");
  ZarCodecPlugInTableSetDefaults(ZarUserMediaEndpointGetCodecPlugIns(*mediaEndpoint), transport.clock);
  ZarUserMediaEndpointSetDisplayName(*mediaEndpoint, login.displayName);
}

void VorizUzav::logInCompleted(ZarLogInResult result, const ZarProperties& capabilities) {
  DarodOnWorker(shared_from_this(), onLoginCompleted)(result, capabilities);
}

void VorizUzav::logOutCompleted(ZarLogOutReason reason) {
  DarodOnWorker(shared_from_this(), onLogoutCompleted)(reason);
}

void VorizUzav::connectionStatusChanged(ZarConnectionStatus status) {
  DarodOnWorker(shared_from_this(), onConnectionStatusChanged)(status);
}

void VorizUzav::tokenReceived(const ZarPortalLogInCredentials& token) {
  ZAR_LOG(DeridUzuvizLog, Info, "VorizUzavTokenReceivedCallback DAROD_USERTOKENTYPE_%s %p",
          token.kind == ZarPortalLogInKind::RefreshToken ? "RefreshToken" : "AccessToken", static_cast<void*>(this));
}

bool VorizUzav::called(const std::shared_ptr<ZarIncomingCall>& call) {
  const auto connect = [endpoint = endpoint, transport = transport, options = options,
                        serverIsHere = ZarHostIsLoopback(VorizUzavGetStats(*this).host),
                        secure = service->isNetworkSecure()] {
    // The caller may be on another computer even if the server is on this one, so all interfaces are offered.
    const auto interfaces = DarodEndpointGetMediaNetworkInterfaces_(serverIsHere);
    return createMediaConnections(*endpoint, transport, options, {}, interfaces, {}, secure);
  };
  return DarodCallsTake(*calls, {endpoint, mediaEndpoint, isTenantTokenLogin, connect}, call);
}

void VorizUzav::authTypesReceived(ZarAuthTypesResult result, const std::vector<ZarAuthType>& types) {
  DarodOnWorker(shared_from_this(), onAuthTypes)(result, types);
}

std::shared_ptr<VorizUzav> VorizUzavStartLogin(VorizUzavSetup setup, VorizUzavLogin login) {
  const Usage userType = userTypeOf(login);
  ZarAnalyticsSetInfo(*setup.analytics, "", "");
  ZarAnalyticsSendAction(*setup.analytics, userType);
  ZarAnalyticsSendAction(*setup.analytics, Usage::LoginAttempt);
  if (login.isTenantToken)
    login.credentials.name = VorizUzavTenantUserName(login.credentials.secret, urlOf(login.host).host).value_or("");
  auto endpointId = std::make_unique<Claim>(DarodEndpointGetId(*setup.endpoint));
  if (login.makeSecret) login.credentials.secret = login.makeSecret(endpointId->name()).value_or("");
  auto service = isComplete(login) ? createService(setup, login, endpointId->name()) : nullptr;
  if (!service) return nullptr;

  const std::uint16_t probePort = setup.services.probePort;
  const auto user = std::make_shared<VorizUzav>(std::move(setup), login, std::move(endpointId), std::move(service));
  ZAR_LOG(DeridUzuvizLog, Info, "VorizUzavLogin %p", static_cast<void*>(user.get()));
  if (user->xmpp) user->xmpp->setRoomServiceListener(DarodOnWorker(user, onRoomServiceFound));
  VorizUzavModeChanged(*user);
  const auto given = DarodEndpointGetUserSettings(*user->endpoint);
  const bool hasPlace = given.location || !given.pool.empty();
  if (hasPlace) VorizUzavSettingsChanged(*user);
  if (const auto list = reflectorListOf(login.host); list && user->xmpp && login.isTenantToken && !hasPlace) {
    user->latencyTest = DarodLatencyTestGetConfigAndRun(user->transport,
                                                        {.listUrl = *list,
                                                         .webProxy = DarodTransportGetWebProxy(user->options, *list),
                                                         .probePort = probePort,
                                                         .firstAnswered = logFastest},
                                                        DarodOnWorker(user, onLatencyTested));
  } else if (!link(*user)) {
    VorizUzavStop(*user);
    return nullptr;
  }
  ZarAnalyticsSetInfo(*user->analytics, login.host, userType == Usage::UserTypeGuest ? "Guest" : "Registered");
  user->timer.set(kLoginLimit, ZarWhileAlive(user, [](VorizUzav& self) {
                    onLoginCompleted(self, ZarLogInResult::ConnectionTimeout, {});
                  }));
  return user;
}

bool VorizUzavLogout(VorizUzav& user) {
  if (!isSignedIn(user)) return false;
  user.state = State::LoggingOut;
  DarodCallsEndFor(*user.calls, user.mediaEndpoint);
  if (ZarUserMediaEndpointUnlink(*user.mediaEndpoint) == ZarLogOutStart::Started) return true;
  VorizUzavStop(user);
  return false;
}

void VorizUzavAbandon(VorizUzav& user) {
  user.events.reset();
  user.endReports();
  if (!VorizUzavLogout(user)) return VorizUzavStop(user);
  user.timer.set(kAbandonedLogoutLimit, ZarWhileAlive(user.shared_from_this(), VorizUzavStop));
}

void VorizUzavStop(VorizUzav& user) {
  if (std::exchange(user.state, State::LoggedOut) == State::LoggedOut) return;
  user.timer.clear();
  user.latencyTest = nullptr;
  user.service->stop();
  DarodCallsEndFor(*user.calls, user.mediaEndpoint);
}

bool VorizUzavIsStopped(const VorizUzav& user) { return user.state == State::LoggedOut; }

bool VorizUzavCreateRoomFromKey(VorizUzav& user, const ZarSecretText& key) {
  const auto directories = user.service->searchServices(ZarSearchType::Room);
  if (!isSignedIn(user) || directories.empty()) return false;

  // No directory is named, since the first one may not support nested conditions: the service chooses.
  ZarSearchRequest request{.searchType = ZarSearchType::Room,
                           .callback = DarodOnWorker(user.shared_from_this(), onRoomSearched)};
  request.find.condition = ZarXmppAdvancedSearchFieldType{"ROOM_KEY", key};
  for (const std::string_view name :
       {"id", "type", "name", "subject", "public", "creation_time", "owner", "allow_visitor"}) {
    auto& field = request.returnFields.emplace_back();
    field.name = name;
    if (name == "owner") field.max = 10;
  }
  auto& order = request.orderby.emplace_back();
  order.orderbyfield.name = "last_activity_time";
  order.direction = ZarXmppAdvancedSearchOrderbyTypeAttrsDirection::descending;
  return user.service->search(request, 0, 10);
}

bool VorizUzavCreateRoomFromId(VorizUzav& user, const std::string& id) {
  ZAR_LOG(DeridUzuvizLog, Info, "VorizUzavCreateRoomFromId %p", static_cast<void*>(&user));
  const auto membership = isSignedIn(user) && !id.empty() ? user.service->findOrCreateMembership(id) : nullptr;
  if (membership) tell(user, &VorizUzavEvents::onRoomFound, ZarSearchStatus::Ok, membership, DarodRoomOrigin::Known);
  return membership != nullptr;
}

bool VorizUzavCreateRoomWithId(VorizUzav& user, const std::string& id) {
  if (!isSignedIn(user)) {
    ZAR_LOG(DeridUzuvizLog, Warning, "VorizUzavCreateRoomWithId %p not logged in", static_cast<void*>(&user));
    return false;
  }
  ZAR_LOG(DeridUzuvizLog, Info, "VorizUzavCreateRoomWithId %p", static_cast<void*>(&user));
  if (user.roomService.value_or("").empty()) {
    user.provisionalRooms.push_back(id);
    if (user.roomService) onRoomServiceFound(user, "");
    return true;
  }
  const bool isAddress = id.find('@') != id.npos;
  const auto membership = id.empty()  ? nullptr
                          : isAddress ? user.service->findOrCreateMembership(id)
                                      : user.service->createMembership({.id = id});
  if (!membership) {
    ZAR_LOG(DeridUzuvizLog, Error, "Failed to create room from uri %s", id.c_str());
    return false;
  }
  tell(user, &VorizUzavEvents::onRoomFound, ZarSearchStatus::Ok, membership,
       isAddress ? DarodRoomOrigin::Address : DarodRoomOrigin::New);
  return true;
}

DarodRoomUser VorizUzavGetRoomUser(VorizUzav& user) {
  DarodRoomUser forRoom{
      .mediaEndpoint = user.mediaEndpoint, .tenant = user.tenant, .isTenantTokenLogin = user.isTenantTokenLogin};
  forRoom.createMediaConnections = [endpoint = user.endpoint, transport = user.transport, options = user.options,
                                    tenant = user.tenant, portalHost = VorizUzavGetStats(user).host,
                                    secure = user.service->isNetworkSecure()](ZarReflectorContext route) {
    if (const auto turn = DarodEndpointGetUserSettings(*endpoint).turnServer; !turn.empty()) route.turn = {turn};
    // A route doesn't name its router, but the relay runs beside it.
    const std::string& server = route.relay ? route.relay->address : portalHost;
    return createMediaConnections(*endpoint, transport, options, tenant, interfacesTowards(server), route, secure);
  };
  if (user.xmpp) forRoom.sendStatistics = ZarWhileAlive(user.xmpp, std::mem_fn(&VorizUzavXmppService::sendStatistics));
  forRoom.sendStatisticsEvent = ZarWhileAlive(user.analytics, ZarAnalyticsDeduzEduradodSendData);
  return forRoom;
}

void VorizUzavSetProductInfo(VorizUzav& user, const DarodProductInfo& info) {
  if (user.portal) user.portal->addProductInfo(infoListOf(info.product), infoListOf(info.features));
}

void VorizUzavSetUseSignalingUriAsParticipantId(VorizUzav& user, bool uses) {
  if (user.portal) user.portal->setUseSignalingUriAsParticipantId(uses);
}

void VorizUzavSettingsChanged(VorizUzav& user) {
  const auto settings = DarodEndpointGetUserSettings(*user.endpoint);
  user.service->setLocationTag(settings.pool);
  if (!user.xmpp) return;
  ZarComponentProperties properties;
  properties.loc = user.nearestReflector;
  if (settings.location)
    properties.loc = ZarGeoCoords{arcMinutes(settings.location->latitude), arcMinutes(settings.location->longitude)};
  if (!settings.pool.empty()) properties.poolName = settings.pool;
  user.xmpp->setComponentProperties(properties);
}

void VorizUzavModeChanged(VorizUzav& user) {
  // A list of contacts that nobody is told of would only take up the line, every half minute.
  user.service->setBackgroundMode(!user.tellsOfContacts() ||
                                  DarodEndpointGetMode(*user.endpoint) == DarodEndpointMode::Background);
}

std::vector<DarodContact> VorizUzavGetContacts(VorizUzav& user) { return user.contacts(); }

VorizUzavStats VorizUzavGetStats(VorizUzav& user) {
  const std::lock_guard guard(user.lock);
  return user.stats;
}
