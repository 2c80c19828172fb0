#include "zar/deriduzuviz/meeting/transport.h"

#include <algorithm>
#include <future>

#include "base/zarnet/sockets.h"
#include "platform/webproxy/webproxy.h"
#include "zar/codecs/plugins.h"
#include "zar/conferenceserver/reravedaza/udptransport.h"
#include "zar/conferenceserver/tls/tlstransport.h"
#include "zar/conferenceserver/webproxy/webproxytransport.h"
#include "zar/deriduzuviz/meeting/log.h"
#include "zar/ice/turn.h"
#include "zar/networkservice/networkservice.h"

namespace {

using Codecs = std::vector<std::shared_ptr<const ZarCodec>>;

constexpr std::uint16_t kSecureTurnPort = 5349;
constexpr std::chrono::seconds kDiscoveryLimit{5};

ZarCsProxyServer serverOf(const ZarReflectorProxy& proxy) {
  return {.host = proxy.address,
          .port = proxy.port,
          .useTls = proxy.onTls,
          .useTls12Only = proxy.onTls12,
          .authorityFile = proxy.authorityFile,
          .authorityText = proxy.authorityText,
          .authInfo = proxy.auth};
}

/// Null without a relay.
std::shared_ptr<ZarTransport> createRelayTransport(const DarodTransport& transport, const ZarReflectorContext& route) {
  if (!route.relay) return nullptr;
  const auto base = route.webProxy
                        ? ZarCsWebProxyTransportConstruct(transport.tcp, serverOf(*route.webProxy), {}, transport.clock)
                        : transport.tcp;
  return base ? ZarCsReravEdazaUdpTransportConstruct(base, serverOf(*route.relay), {}, transport.clock) : nullptr;
}

int rankOf(const ZarNetworkInterface& interface) {
  constexpr ZarNetworkInterfaceType kBest[] = {ZarNetworkInterfaceType::Wired, ZarNetworkInterfaceType::WiFi,
                                               ZarNetworkInterfaceType::Wwan};
  return static_cast<int>(std::ranges::find(kBest, interface.type) - kBest);
}

/// In the order of the preference; the library's own list has the plug-ins.
Codecs offeredVideo(const DarodCodecPreference& preference) {
  const Codecs known = ZarCodecsGetDefault(ZarMediaKind::Video);
  Codecs codecs;
  for (const DarodVideoCodecEntry& entry : preference.video) {
    ZarCodec codec{.kind = ZarMediaKind::Video, .name = entry.name, .clockRate = entry.clockRate};
    for (const auto& [name, value] : entry.formatParameters) codec.parameters.emplace_back(name, value);
    if (std::ranges::any_of(known, [&](const auto& ours) { return *ours == codec; }))
      codecs.push_back(std::make_shared<ZarCodec>(std::move(codec)));
  }
  return codecs;
}

Codecs offeredAudio(const DarodCodecPreference& preference) {
  const Codecs known = ZarCodecsGetDefault(ZarMediaKind::Audio);
  Codecs codecs;
  for (const DarodAudioCodecEntry& entry : preference.audio) {
    const auto plain = std::make_shared<const ZarCodec>(ZarCodec{
        .kind = ZarMediaKind::Audio, .name = entry.name, .clockRate = entry.sampleRate, .channels = entry.channels});
    const auto wanted = entry.hasRedundancy ? ZarCodecConstructRed(plain) : plain;
    const auto ours = std::ranges::find_if(known, [&](const auto& codec) { return *codec == *wanted; });
    if (ours != known.end()) codecs.push_back(*ours);
  }
  return codecs;
}

}  // namespace

DarodTransport DarodTransportConstruct(std::shared_ptr<ovra5::Clock> clock) {
  const auto media = ZarSocketEngineConstruct();
  return {.clock = std::move(clock),
          .udp = ZarUdpTransportConstruct(media),
          .tcp = ZarTcpTransportConstruct(media),
          .signallingTcp = ZarTcpTransportConstruct(ZarSocketEngineConstruct())};
}

ovra5::http::Proxy DarodTransportGetWebProxy(const DarodTransportOptions& options, const std::string& url) {
  ovra5::http::Proxy proxy = options.webProxy;
  if (options.discoverWebProxy) {
    const auto answer = std::make_shared<std::promise<std::vector<ZarWebProxyEntry>>>();
    auto pending = answer->get_future();
    ZAR_LOG(DeridUzuvizLog, Info, "Web Proxy Discover in Progress");
    ZarWebProxyResolve(url, [answer](std::vector<ZarWebProxyEntry> found) { answer->set_value(std::move(found)); });
    if (pending.wait_for(kDiscoveryLimit) != std::future_status::ready) return {};
    const auto found = pending.get();
    ZAR_LOG(DeridUzuvizLog, Info, "Web Proxy Discover Completed");
    if (found.empty()) return {};
    proxy = ZarWebProxyTakeFound(proxy, found.front());
    ZAR_LOG(DeridUzuvizLog, Info, "Web Proxy Discover Found Proxy Server at %s:%u", proxy.host.c_str(), proxy.port);
    if (!proxy.user.empty() && proxy.password.empty())
      ZAR_LOG(DeridUzuvizLog, Error, "Web Proxy Credentials Missing for: %s, %s", proxy.host.c_str(),
              proxy.user.c_str());
  }
  return proxy.host.empty() ? ovra5::http::Proxy() : ZarWebProxyComplete(proxy);
}

std::optional<DarodTurnUri> DarodTurnUriParse(std::string_view text) {
  DarodTurnUri uri{.secure = text.starts_with("turns:")};
  if (!uri.secure && !text.starts_with("turn:")) return std::nullopt;
  text.remove_prefix(text.find(':') + 1);
  const auto takePiece = [&text] {
    const std::string_view piece = text.substr(0, text.find_first_of("?&;"));
    text.remove_prefix(std::min(piece.size() + 1, text.size()));
    return piece;
  };

  const auto server = ZarTransportAddressParse(nullptr, takePiece());
  if (!server || server->host.empty()) return std::nullopt;
  uri.host = server->host;
  uri.port = server->port;
  while (!text.empty()) {
    const std::string_view piece = takePiece();
    if (piece == "transport=tcp") uri.overTcp = true;
    if (piece.starts_with("ip=")) uri.ip = piece.substr(3);
    if (piece.starts_with("usr=")) uri.user = piece.substr(4);
    if (piece.starts_with("pwd=")) uri.password = ZarSecretText(piece.substr(4));
  }
  return uri;
}

std::shared_ptr<ZarTransport> DarodTransportCreateTurnTransport(const DarodTransport& transport,
                                                                const DarodTurnUri& uri,
                                                                const DarodTransportOptions& options) {
  if (uri.secure && !uri.overTcp)
    ZAR_LOG(DeridUzuvizLog, Warning, "TURN with secure UDP is not supported; will use TLS");
  const bool overStream = uri.secure || uri.overTcp;
  ZarTransportAddress server{overStream ? transport.tcp : transport.udp, uri.ip.empty() ? uri.host : uri.ip, uri.port,
                             nullptr};
  const auto webProxy = overStream ? DarodTransportGetWebProxy(options, "https://" + uri.host) : ovra5::http::Proxy();
  if (!webProxy.host.empty()) {
    ZAR_LOG(DeridUzuvizLog, Info, "Web Proxy Server: %s", webProxy.host.c_str());
    server.transport =
        ZarCsWebProxyTransportConstruct(transport.tcp, ZarCsProxyServerFrom(webProxy), "UDP", transport.clock);
    if (!server.transport) return nullptr;
  }
  if (uri.secure) {
    server.transport = ZarCsTlsTransportConstruct(server.transport, {}, transport.clock);
    if (server.port == 0) server.port = kSecureTurnPort;
  }
  return ZarTurnTransportConstruct({server, uri.user, uri.password}, transport.clock);
}

std::vector<ZarLocalAddress> DarodTransportGetMediaAddresses(const DarodTransport& transport,
                                                             const DarodTransportOptions& options,
                                                             const ZarReflectorContext& route,
                                                             std::vector<ZarNetworkInterface> interfaces) {
  ZarLocalAddress ranged;
  if (const auto ports = route.mediaPorts; ports && ports->low <= ports->high && ports->high <= 0xFFFF) {
    ranged.firstPort = static_cast<std::uint16_t>(ports->low);
    ranged.lastPort = static_cast<std::uint16_t>(ports->high);
    ZAR_LOG(DeridUzuvizLog, Info, "Will use configured media port range - low = %d and high = %d", ranged.firstPort,
            ranged.lastPort);
  } else {
    ZAR_LOG(DeridUzuvizLog, Warning, "DarodRoomGetMediaPortRange failed. Will use media port low = %d and high = %d",
            ranged.firstPort, ranged.lastPort);
  }
  std::vector<ZarLocalAddress> addresses;
  const auto add = [&](std::shared_ptr<ZarTransport> way, const std::string& host,
                       std::shared_ptr<const ZarTransportSettings> settings = nullptr) {
    ranged.address = {std::move(way), host, 0, std::move(settings)};
    if (ranged.address.transport) addresses.push_back(ranged);
  };

  std::ranges::stable_sort(interfaces, {}, rankOf);
  for (const ZarNetworkInterface& interface : interfaces) ranged.interfaces.push_back(interface.address);
  for (const ZarNetworkInterface& interface : interfaces) {
    ZAR_LOG(DeridUzuvizLog, Info, "Interface %s addr: [%s]:0", interface.name.c_str(), interface.address.c_str());
    if (options.udp) add(transport.udp, interface.address);
  }
  add(createRelayTransport(transport, route), "");
  if (!options.tcp) return addresses;
  for (const ZarSecretText& text : route.turn) {
    if (const auto uri = DarodTurnUriParse(text)) {
      add(DarodTransportCreateTurnTransport(transport, *uri, options), "",
          uri->secure ? ZarCsTlsSettingsShare({.serverName = uri->host}) : nullptr);
    } else {
      ZAR_LOG(DeridUzuvizLog, Error, "A TURN server's address can't be read");
    }
  }
  return addresses;
}

std::vector<ZarLocalConnection> VorizUzavCreateRoomMediaConnections(const std::vector<ZarLocalAddress>& addresses,
                                                                    const DarodCodecPreference& codecs,
                                                                    const DarodTenantCapabilities& tenant,
                                                                    bool secure) {
  const Codecs video = offeredVideo(codecs);
  std::vector connections{ZarLocalConnectionConstruct(1, ZarMediaType::Video, video, addresses, secure),
                          ZarLocalConnectionConstruct(2, ZarMediaType::Audio, offeredAudio(codecs), addresses, secure),
                          ZarLocalConnectionConstruct(3, ZarMediaType::Application, video, addresses, secure)};
  // A router may carry all media on one connection, unless their packets are to be marked differently.
  connections[0].description.videoConnection = true;
  connections[1].description.optional = tenant.isSdk220Enabled && tenant.mediaAudio == tenant.mediaVideo;
  connections[2].description.optional = tenant.isSdk220Enabled && tenant.mediaAudio == tenant.mediaData;
  return connections;
}
