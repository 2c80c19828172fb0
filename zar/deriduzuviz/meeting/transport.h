// The sockets of a connector, and the ways that its media may take: directly, through the relay, through TURN servers.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/http/proxy.h"
#include "base/timer/clock.h"
#include "base/zarnet/transport.h"
#include "platform/network/networkinterface.h"
#include "zar/deriduzuviz/endpoint/codecs.h"
#include "zar/deriduzuviz/meeting/tenant.h"
#include "zar/mediapayload/connection/localconnection.h"
#include "zar/records/reflectorcontext.h"

struct DarodTransport {
  std::shared_ptr<ovra5::Clock> clock{};
  /// Media. Its callbacks never wait.
  std::shared_ptr<ZarTransport> udp{}, tcp{};
  /// Signalling has a thread of its own, so that it never holds up a packet.
  std::shared_ptr<ZarTransport> signallingTcp{};
};

DarodTransport DarodTransportConstruct(std::shared_ptr<ovra5::Clock> clock);

/// What the application allows.
struct DarodTransportOptions {
  bool udp = true, tcp = true;
  ovra5::http::Proxy webProxy{};  ///< without a host, none
  bool discoverWebProxy = false;  ///< the system names the proxy for each server; the credentials still hold
};

/// The proxy on the way to this address; it has no host when there is none.
ovra5::http::Proxy DarodTransportGetWebProxy(const DarodTransportOptions& options, const std::string& url);

/// "turn:host[:port]" or "turns:…", then parameters behind "?", "&" or ";".
struct DarodTurnUri {
  bool secure = false, overTcp = false;
  std::string host{};
  std::uint16_t port = 0;
  std::string ip{};  ///< where to connect; the certificate must still bear `host`
  std::string user{};
  ZarSecretText password{};
};
std::optional<DarodTurnUri> DarodTurnUriParse(std::string_view text);

/// Null when the proxy's settings are refused. What goes over a stream takes the web proxy.
std::shared_ptr<ZarTransport> DarodTransportCreateTurnTransport(const DarodTransport& transport,
                                                                const DarodTurnUri& uri,
                                                                const DarodTransportOptions& options);

/// Where the media of this route may open its sockets: wired interfaces first, then wireless ones, then the relays.
std::vector<ZarLocalAddress> DarodTransportGetMediaAddresses(const DarodTransport& transport,
                                                             const DarodTransportOptions& options,
                                                             const ZarReflectorContext& route,
                                                             std::vector<ZarNetworkInterface> interfaces);

/// Video, audio and application, with those of the codecs that have a plug-in.
std::vector<ZarLocalConnection> VorizUzavCreateRoomMediaConnections(const std::vector<ZarLocalAddress>& addresses,
                                                                    const DarodCodecPreference& codecs,
                                                                    const DarodTenantCapabilities& tenant, bool secure);
