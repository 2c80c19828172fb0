// The media side of one user: what all of the user's calls and rooms share, and the link to the service through which
// the user is signed in.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/network/networkinterface.h"
#include "zar/client/codecplugintable.h"
#include "zar/client/resourcemanager/resourcemanager.h"
#include "zar/mediapayload/connection/environment.h"
#include "zar/mediapayload/connection/localconnection.h"
#include "zar/records/media/roster.h"
#include "zar/service/signalingservice.h"

/// Any thread may call any operation, also from a callback. Calls and rooms read it when they are made, but for the
/// codecs and the local descriptions.
struct ZarUserMediaEndpoint;

struct ZarUserMediaEndpointSetUp {
  using InterfacesChanged = std::function<void(const std::vector<ZarNetworkInterface>&)>;

  ZarMediaEnvironment environment{};  ///< its clock is required
  ZarResourceManagerOptions resources{};
  std::shared_ptr<ZarTransport> udp{}, tcp{};  ///< only to find the local addresses
  std::string version{};                       ///< of the stack, for the list of technologies
  /// Dropping what it gives ends the calls. A test gives its own.
  std::function<std::shared_ptr<void>(InterfacesChanged)> watchInterfaces = ZarNetworkInterfaceMonitorConstruct;
};

/// It knows no codec yet. Null without a clock.
std::shared_ptr<ZarUserMediaEndpoint> ZarUserMediaEndpointConstruct(ZarUserMediaEndpointSetUp setUp);

/// Media sessions take its first 255 bytes.
void ZarUserMediaEndpointSetDisplayName(ZarUserMediaEndpoint& endpoint, std::string name);
ZarCodecPlugInTable& ZarUserMediaEndpointGetCodecPlugIns(ZarUserMediaEndpoint& endpoint);

/// The interfaces that are up. Loopback counts only where the server is on this computer too.
std::vector<ZarNetworkInterface> ZarUserMediaEndpointFilterInterfaces(std::vector<ZarNetworkInterface> interfaces,
                                                                      const std::string& serverHost = {});
/// Of those interfaces, first on UDP and then on TCP. Empty without the two transports.
std::vector<ZarLocalAddress> ZarUserMediaEndpointGetLocalAddresses(const ZarUserMediaEndpoint& endpoint,
                                                                   const std::string& serverHost = {});

/// Begins to sign in. The listener gets every event of the service after the endpoint has handled it, so a failed login
/// or a logout has ended the link by then. Also `Failed` without a service.
ZarLogInStart ZarUserMediaEndpointLink(ZarUserMediaEndpoint& endpoint, std::shared_ptr<ZarSignalingService> service,
                                       std::weak_ptr<ZarSignalingListener> listener);
/// NotPossible unless it is signed in. Anything else but Started has ended the link at once.
ZarLogOutStart ZarUserMediaEndpointUnlink(ZarUserMediaEndpoint& endpoint);

// ---- Called by tests alone ----

void ZarUserMediaEndpointSetUsesIce(ZarUserMediaEndpoint& endpoint, bool usesIce);
const ZarResourceManagerConfig& ZarUserMediaEndpointGetMediaParameters(const ZarUserMediaEndpoint& endpoint);
/// What it announces of itself.
ZarNameValuePairs ZarUserMediaEndpointGetTechnologies(const ZarUserMediaEndpoint& endpoint);

/// For calls and rooms that are given no connections of their own. One without addresses gets the local ones. False
/// unless it is AVPF, and when there are no addresses.
bool ZarUserMediaEndpointAddLocalDescription(ZarUserMediaEndpoint& endpoint, ZarLocalConnection connection);
void ZarUserMediaEndpointClearLocalDescriptions(ZarUserMediaEndpoint& endpoint);

/// For searches and memberships. Null unless the user is signed in.
std::shared_ptr<ZarSignalingService> ZarUserMediaEndpointGetService(const ZarUserMediaEndpoint& endpoint);
