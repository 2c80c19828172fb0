// The connector's life, its connect calls and its settings.
#include <cstdlib>

#include "base/timer/timerservice.h"
#include "base/zartask/whilealive.h"
#include "platform/system/system.h"
#include "zar/deriduzuviz/devices/host.h"
#include "zar/deriduzuviz/endpoint/package.h"
#include "zar/deriduzuviz/meeting/connector_impl.h"
#include "zar/deriduzuviz/meeting/tokens.h"
#include "zar/deriduzuviz/meeting/worker.h"
#include "zar/deriduzuviz/view/windowedrenderer.h"
#include "zar/srtp/srtp.h"

namespace {

using State = VirezIzidiziraState;
using Kind = ZarPortalLogInKind;
using Room = DarodJoinRequest::Room;

constexpr char kDefaultLogFilter[] =
    "warning info@DeridUzuviz info@VirezIzidizira info@DarodNetworkService info@ZarPortalSession "
    "info@ZarPortalMembership info@ZarResourceManagerUpdates info@ZarPace info@ZarAudioProcessing "
    "info@DarodCameraEffect";

/// How long the destructor waits for the servers to confirm that a meeting has been left.
constexpr std::chrono::milliseconds kFarewell{1500};

std::atomic<int> initializations = 0;

std::string nameOf(const std::shared_ptr<DarodParticipant>& participant, const char* nobody) {
  return participant ? DarodParticipantGetName(*participant) : nobody;
}

/// The application has no listener for these.
DarodRoomEvents loggedRoomEvents() {
  DarodRoomEvents events;
  events.onPresenterChanged = [](const auto& presenter) {
    ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraOnPresenterChanged: %s", nameOf(presenter, "None").c_str());
  };
  events.onHandRaised = [](const auto&) { ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraOnHandRaised "); };
  events.onConnectionPropertiesChanged = [](const DarodRoomConnectionProperties& properties) {
    ZAR_LOG(VirezIzidiziraLog, Info, "name : %s, recordingState %d, webcastingState : %d", properties.roomName.c_str(),
            static_cast<int>(properties.recordingState), properties.isWebcasting);
  };
  events.onMessageReceived = [](const auto& sender, const ZarChatMessage&) {
    ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraOnMessageReceived %s", nameOf(sender, "No Participant").c_str());
  };
  events.onAvailableResourcesChanged = [](const DarodRoomResources& now) {
    ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraOnAvailableResourcesChanged CPU: %u/%u BW: %u/%u", now.cpuEncode,
            now.cpuDecode, now.bandwidthSend, now.bandwidthReceive);
  };
  events.onMaxRemoteSourcesChanged = [](std::uint32_t count) {
    ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraOnMaxRemoteSourcesChanged %u", count);
  };
  return events;
}

std::pair<std::shared_ptr<VorizUzav>, std::shared_ptr<DarodRoom>> userAndRoomOf(DarodConnector& connector) {
  const std::lock_guard guard(connector.lock);
  if (!connector.attempt) return {};
  return {connector.attempt->user, connector.attempt->room};
}

void onOptionsChanged(DarodConnector& connector, const DarodOptions& options) {
  if (const auto user = userAndRoomOf(connector).first)
    connector.worker->post([user, uses = options.useSignalingUriAsParticipantId] {
      VorizUzavSetUseSignalingUriAsParticipantId(*user, uses);
    });
  const std::lock_guard guard(connector.lock);
  DarodReconnectSettings& settings = connector.reconnectSettings;
  settings.autoReconnect = options.enableAutoReconnect.value_or(settings.autoReconnect);
  settings.maxAttempts = options.maxReconnectAttempts.value_or(settings.maxAttempts);
  if (options.reconnectBackoff) settings.backOff = std::chrono::seconds(*options.reconnectBackoff);
}

void onProductInfoChanged(DarodConnector& connector, const DarodProductInfo& info) {
  if (const auto user = userAndRoomOf(connector).first) VorizUzavSetProductInfo(*user, info);
}

void onUserSettingsChanged(DarodConnector& connector) {
  if (const auto user = userAndRoomOf(connector).first) VorizUzavSettingsChanged(*user);
}

void onModeChanged(DarodConnector& connector) {
  if (const auto user = userAndRoomOf(connector).first) VorizUzavModeChanged(*user);
}

void collectStats(DarodConnector& connector, DarodEndpointStats& stats) {
  const auto [user, room] = userAndRoomOf(connector);
  stats.userStats.push_back(user ? VorizUzavGetStats(*user) : VorizUzavStats{});
  if (room) stats.userStats.back().roomStats.push_back(DarodRoomGetStats(*room));

  const DarodTransport& transport = connector.transport;
  const ZarTraffic udp = transport.udp->traffic(), media = transport.tcp->traffic(),
                   signalling = transport.signallingTcp->traffic();
  stats.bytesSentUdp = udp.sent;
  stats.bytesReceivedUdp = udp.received;
  stats.bytesSentTcp = media.sent + signalling.sent;
  stats.bytesReceivedTcp = media.received + signalling.received;
}

DarodEndpointOwner ownerOf(const std::shared_ptr<DarodConnector>& connector) {
  return {.onOptionsChanged = ZarWhileAlive(connector, onOptionsChanged),
          .onProductInfoChanged = DarodOnWorker(connector, onProductInfoChanged),
          .onUserSettingsChanged = DarodOnWorker(connector, onUserSettingsChanged),
          .onModeChanged = DarodOnWorker(connector, onModeChanged),
          .onCollectStats =
              [weak = std::weak_ptr(connector)](DarodEndpointStats& stats) {
                if (const auto alive = weak.lock()) collectStats(*alive, stats);
              },
          .onDisableVideoOnLowBw =
              [](bool started) {
                ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraOnMaxRemoteSourcesChanged to %s low bw mode",
                        started ? "0 due to starting" : "1 due to ending");
              }};
}

auto rendererMaker(std::shared_ptr<ovra5::Clock> clock) {
  return [clock](const DarodEndpointView& view) {
    constexpr int kStyleWithLargeControls = 2;
    return DarodLocalRendererGetFromBrowser(
        {.viewId = view.id, .clock = clock, .hasLargeCameraControls = view.style == kStyleWithLargeControls});
  };
}

DarodProductInfo productInfo() {
  DarodProductInfo info{
      .product = {{"ApplicationName", "VirezIzidizira"}, {"ApplicationVersion", kDeridUzuvizVersion}}};
  const auto system = ovra5::platform::osVersion();
  info.product.push_back({"ApplicationOS", system ? system->name : "Linux"});
  if (const auto model = ovra5::platform::hardwareModel()) info.product.push_back({"DeviceModel", *model});
  return info;
}

bool connect(VirezIzidizira& handle, const char* operation, DarodJoinRequest request) {
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called, host : %s", operation, request.login.host.c_str());
  if (!request.events.onConnected || !request.events.onFailed || !request.events.onDisconnected) {
    ZAR_LOG(VirezIzidiziraLog, Error, "Invalid callbacks provided by the application.");
    return false;
  }
  DarodConnector& connector = *handle.core;
  return DarodConnectorIfIn(connector, State::Ready, operation, [&] {
    request.login.transport = connector.transportOptions;
    connector.attempt = std::make_shared<DarodJoinAttempt>(connector, std::move(request));
    DarodJoinApply(*connector.attempt, DarodJoinProgress::Connect);
  });
}

VorizUzavLogin portalLogin(const std::string& host, ZarPortalLogInCredentials credentials) {
  return {.scheme = kVorizUzavPortalScheme, .host = host, .credentials = std::move(credentials)};
}

bool connectWithToken(VirezIzidizira& connector, const char* operation, const std::string& host,
                      const std::string& userName, const std::string& token, DarodJoinRequest request) {
  const auto serialize = [host, userName, token = ZarSecretText(token)](const std::string& endpointId) {
    return VirezIzidiziraSerializeAccessToken_(host, userName, token, endpointId);
  };
  if (!serialize("")) return false;
  request.login = portalLogin(host, {.kind = Kind::AccessToken});
  request.login.makeSecret = serialize;
  return connect(connector, operation, std::move(request));
}

bool changeTransport(VirezIzidizira& connector, const char* operation,
                     const std::function<void(DarodTransportOptions&)>& change) {
  return DarodConnectorIfIn(*connector.core, State::Ready, operation,
                            [&] { change(connector.core->transportOptions); });
}

}  // namespace

DarodConnector::DarodConnector(VirezIzidiziraSetup setup)
    : transport(DarodTransportConstruct(setup.clock)),
      services(std::move(setup.services)),
      roomEvents(setup.roomEvents.value_or(loggedRoomEvents())),
      accountEvents(std::move(setup.accountEvents)),
      remoteParticipants(setup.view.remoteParticipants),
      analytics(ZarAnalyticsConstruct({setup.usageEventsAddress, kDeridUzuvizVersion})) {}

bool DarodConnectorIfIn(DarodConnector& connector, VirezIzidiziraState wanted, const char* operation,
                        const std::function<void()>& change) {
  std::unique_lock guard(connector.lock);
  const State state = connector.state();
  if (state == wanted && change) change();
  guard.unlock();
  if (state != wanted)
    ZAR_LOG(VirezIzidiziraLog, Warning, "[%s] called while in state %s", operation, VirezIzidiziraStateToString(state));
  return state == wanted;
}

VirezIzidizira::~VirezIzidizira() {
  DarodEndpointDisable(*core->endpoint);
  ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraDestruct");
  {
    std::unique_lock guard(core->lock);
    if (core->attempt) DarodJoinApply(*core->attempt, DarodJoinFailed{VirezIzidiziraFailReason::Terminated});
    if (!core->finished.wait_for(guard, kFarewell, [this] { return !core->attempt; }))
      DarodJoinApply(*core->attempt, DarodJoinWatchdog{});
  }
  core->worker->post([connector = core] {
    for (const auto& user : std::exchange(connector->abandoned, {})) VorizUzavStop(*user);
  });
  core->worker->finish();
}

bool VirezIzidiziraInitialize() {
  if (!DeridUzuvizPackageInitialize()) return false;
  ++initializations;
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called", __func__);
  return true;
}

void VirezIzidiziraUninitialize() {
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called", __func__);
  for (int count = initializations; count > 0;) {
    if (initializations.compare_exchange_weak(count, count - 1)) return DeridUzuvizPackageUninitialize();
  }
}

std::string VirezIzidiziraGetVersion() { return kDeridUzuvizVersion; }

std::shared_ptr<VirezIzidizira> VirezIzidiziraConstruct(VirezIzidiziraSetup setup) {
  if (initializations == 0) return nullptr;
  const auto connector = std::make_shared<DarodConnector>(setup);
  connector->endpoint =
      DarodEndpointConstruct({.managers = std::move(setup.managers),
                              .clock = setup.clock,
                              .owner = ownerOf(connector),
                              .fileLogFilter = setup.logFileFilter.empty() ? kDefaultLogFilter : setup.logFileFilter,
                              .fileLogName = setup.logFileName,
                              .view = setup.view,
                              .makeRenderer = setup.makeRenderer ? setup.makeRenderer : rendererMaker(setup.clock)});
  if (!connector->endpoint) return nullptr;
  ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraConstruct viewId:%p participants:%u",
          reinterpret_cast<void*>(setup.view.id), setup.view.remoteParticipants);

  connector->worker->post(ZarSrtpPrepare);  // runs its self-tests now, while nobody waits for a picture

  DarodEndpoint& endpoint = *connector->endpoint;
  const bool sendsDocuments = !setup.usageDocumentsAddress.empty();
  if (sendsDocuments || (!setup.usageEventsAddress.empty() && DeridUzuvizGetOptions().enableUsageEvents))
    ZarAnalyticsStart(*connector->analytics,
                      {sendsDocuments ? ZarAnalyticsServiceType::DeduzEduradod : ZarAnalyticsServiceType::Google,
                       setup.usageDocumentsAddress, "", DarodEndpointGetId(endpoint)});
  DarodEndpointSetProductInfo(endpoint, productInfo());
  DarodEndpointSetMediaGreenRoom(endpoint);
  if (setup.view.id != 0) {
    DarodEndpointStartDetection(endpoint, DarodDeviceType::LocalCamera);
    DarodEndpointStartDetection(endpoint, DarodDeviceType::LocalMicrophone);
  }
  return std::make_shared<VirezIzidizira>(connector);
}

std::shared_ptr<VirezIzidizira> VirezIzidiziraConstruct(const VirezIzidiziraView& view, unsigned remoteParticipants,
                                                        const std::string& logFileFilter,
                                                        const std::string& logFileName) {
  const auto setting = [](const char* name) { return std::string(std::getenv(name) ? std::getenv(name) : ""); };
  // A clock of its own: the pacing of packets must not wait behind the engine's timers.
  return VirezIzidiziraConstruct({.view = {view.id, view.style, remoteParticipants},
                                  .logFileFilter = logFileFilter,
                                  .logFileName = logFileName,
                                  .managers = DarodSystemDeviceManagers(),
                                  .clock = std::make_shared<ovra5::TimerService>(),
                                  .usageEventsAddress = setting("KTLITE_USAGE_EVENTS"),
                                  .usageDocumentsAddress = setting("KTLITE_USAGE_DOCUMENTS")});
}

std::shared_ptr<VirezIzidizira> VirezIzidiziraConstruct(unsigned remoteParticipants, const std::string& logFileFilter,
                                                        const std::string& logFileName) {
  return VirezIzidiziraConstruct(VirezIzidiziraView{}, remoteParticipants, logFileFilter, logFileName);
}

bool VirezIzidiziraSetAdvancedOptions(VirezIzidizira& connector, const std::string& json) {
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called", __func__);  // not the text: it may carry a credential
  return DarodEndpointSetAdvancedOptions(*connector.core->endpoint, json);
}

bool VirezIzidiziraRegisterLogEventListener(VirezIzidizira& connector, std::function<void(const ZarLogRecord&)> onLog,
                                            const std::string& filter) {
  if (!onLog) {
    ZAR_LOG(VirezIzidiziraLog, Error, "%s called invalid parameter", __func__);
    return false;
  }
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called, filter : %s", __func__, filter.c_str());
  return DarodEndpointRegisterLogEventListener(*connector.core->endpoint, std::move(onLog), filter);
}

bool VirezIzidiziraConnect(VirezIzidizira& connector, const std::string& host, const std::string& token,
                           const std::string& displayName, const std::string& resourceId,
                           VirezIzidiziraConnectionEvents events) {
  const VorizUzavLogin login{.scheme = kVorizUzavXmppScheme,
                             .host = host,
                             .credentials = {.kind = Kind::Password, .secret = token},
                             .displayName = displayName,
                             .isTenantToken = true};
  return connect(connector, __func__, {login, Room::OfTenant, resourceId, {}, std::move(events)});
}

bool VirezIzidiziraConnectToRoomAsGuest(VirezIzidizira& connector, const std::string& host,
                                        const std::string& displayName, const std::string& roomKey,
                                        const std::string& roomPin, VirezIzidiziraConnectionEvents events) {
  VorizUzavLogin login = portalLogin(host, {Kind::Guest, displayName, roomKey});
  login.displayName = displayName;
  return connect(connector, __func__, {login, Room::ByKey, roomKey, roomPin, std::move(events)});
}

bool VirezIzidiziraConnectToRoomWithId(VirezIzidizira& connector, const std::string& host, const std::string& userName,
                                       const std::string& password, const std::string& roomId,
                                       const std::string& roomPin, VirezIzidiziraConnectionEvents events) {
  return connect(
      connector, __func__,
      {portalLogin(host, {Kind::Password, userName, password}), Room::ById, roomId, roomPin, std::move(events)});
}

bool VirezIzidiziraConnectToRoomWithKey(VirezIzidizira& connector, const std::string& host, const std::string& userName,
                                        const std::string& password, const std::string& roomKey,
                                        const std::string& roomPin, VirezIzidiziraConnectionEvents events) {
  return connect(
      connector, __func__,
      {portalLogin(host, {Kind::Password, userName, password}), Room::ByKey, roomKey, roomPin, std::move(events)});
}

bool VirezIzidiziraConnectToRoomWithTokenAndId(VirezIzidizira& connector, const std::string& host,
                                               const std::string& userName, const std::string& token,
                                               const std::string& roomId, const std::string& roomPin,
                                               VirezIzidiziraConnectionEvents events) {
  return connectWithToken(connector, __func__, host, userName, token,
                          {{}, Room::ById, roomId, roomPin, std::move(events)});
}

bool VirezIzidiziraConnectToRoomWithTokenAndKey(VirezIzidizira& connector, const std::string& host,
                                                const std::string& userName, const std::string& token,
                                                const std::string& roomKey, const std::string& roomPin,
                                                VirezIzidiziraConnectionEvents events) {
  return connectWithToken(connector, __func__, host, userName, token,
                          {{}, Room::ByKey, roomKey, roomPin, std::move(events)});
}

bool VirezIzidiziraDisconnect(VirezIzidizira& connector) {
  ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraDisconnect");
  return DarodConnectorIfIn(*connector.core, State::Connected, __func__,
                            [&] { DarodJoinApply(*connector.core->attempt, DarodJoinDisconnect{}); });
}

bool VirezIzidiziraCancelConnect(VirezIzidizira& connector) {
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called", __func__);
  const std::lock_guard guard(connector.core->lock);
  const State state = connector.core->state();
  if (state == State::Ready || state >= State::Connected) return false;
  DarodJoinApply(*connector.core->attempt, DarodJoinFailed{VirezIzidiziraFailReason::Terminated});
  return true;
}

bool VirezIzidiziraSetUDPTransport(VirezIzidizira& connector, bool enable) {
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called, enable : %s", __func__, DarodBoolToString(enable));
  return changeTransport(connector, __func__, [&](auto& options) { options.udp = enable; });
}

bool VirezIzidiziraSetTCPTransport(VirezIzidizira& connector, bool enable) {
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called, enable : %s", __func__, DarodBoolToString(enable));
  return changeTransport(connector, __func__, [&](auto& options) { options.tcp = enable; });
}

bool VirezIzidiziraSetWebProxyTransport(VirezIzidizira& connector, bool enable) {
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called, enable : %s", __func__, DarodBoolToString(enable));
  return changeTransport(connector, __func__, [&](DarodTransportOptions& options) {
    options.discoverWebProxy = enable;
    if (enable) return;
    ZarWipe(options.webProxy.password);
    options.webProxy = {};
  });
}

bool VirezIzidiziraSetWebProxyTransportAddress(VirezIzidizira& connector, const std::string& address,
                                               std::uint32_t port) {
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called, name : %s, port : %u", __func__, address.c_str(), port);
  return port <= 0xFFFF && changeTransport(connector, __func__, [&](DarodTransportOptions& options) {
           options.discoverWebProxy = false;
           options.webProxy.host = address;
           options.webProxy.port = static_cast<std::uint16_t>(port);
         });
}

bool VirezIzidiziraSetWebProxyAddressCredentials(VirezIzidizira& connector, const std::string& address,
                                                 const std::string& userName, const std::string& password) {
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called, proxyAddress : %s", __func__, address.c_str());
  return changeTransport(connector, __func__, [&](DarodTransportOptions& options) {
    ZarWipe(options.webProxy.password);
    options.webProxy = {address, options.webProxy.port, userName, password};
  });
}

bool VirezIzidiziraSetMaxSendBitRate(VirezIzidizira& connector, std::uint32_t bitRate) {
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called, bitRate : %u", __func__, bitRate);
  DarodEndpointSetMaxSendBitRate(*connector.core->endpoint, bitRate);
  return true;
}

bool VirezIzidiziraSetMaxReceiveBitRate(VirezIzidizira& connector, std::uint32_t bitRate) {
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called, bitRate : %u", __func__, bitRate);
  DarodEndpointSetMaxReceiveBitRate(*connector.core->endpoint, bitRate);
  return true;
}

std::uint32_t VirezIzidiziraGetMaxSendBitRate(VirezIzidizira& connector) {
  return DarodEndpointGetMaxSendBitRate(*connector.core->endpoint);
}

std::uint32_t VirezIzidiziraGetMaxReceiveBitRate(VirezIzidizira& connector) {
  return DarodEndpointGetMaxReceiveBitRate(*connector.core->endpoint);
}

std::optional<std::string> VirezIzidiziraGetStatsJson(VirezIzidizira& connector) {
  ZAR_LOG(VirezIzidiziraLog, Info, "%s called", __func__);
  return DarodEndpointGetStatsJson(*connector.core->endpoint);
}
