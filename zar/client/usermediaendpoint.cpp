/*
 * Keeps what the media sessions of one client share: the set-up, the codec table, the display
 * name, the local descriptions and the link to the signaling service. There is at most one link at
 * a time; it listens to the service, updates the endpoint's state and hands the events on to the
 * owner's listener. Changes of the network interfaces go by way of a delayed task on the clock to
 * the network listeners. One mutex guards the fields that change, and it is released before the
 * service or a listener is called, so that these may call back.
 */
#include <mutex>

#include "base/bytes/base64.h"
#include "base/bytes/random.h"
#include "platform/network/url.h"
#include "zar/client/usermediaendpoint_impl.h"

namespace {
// Declared early because the endpoint holds a `Link`, whose own code needs the whole endpoint.
class Link;
}

struct ZarUserMediaEndpoint : std::enable_shared_from_this<ZarUserMediaEndpoint> {
  enum class State { Linking, Linked, Unlinking };

  // The parameter hides the member and has been moved from by then, hence `this->setUp`.
  explicit ZarUserMediaEndpoint(ZarUserMediaEndpointSetUp setUp)
      : setUp(std::move(setUp)), usesIce(this->setUp.environment.usesIce) {}

  // Constant, as is the pointer below it, so both are read without the lock.
  const ZarUserMediaEndpointSetUp setUp;
  const std::shared_ptr<ZarCodecPlugInTable> codecs = std::make_shared<ZarCodecPlugInTable>();

  mutable std::mutex lock;
  // Begins as the environment has it and may be changed later;
  // `ZarUserMediaEndpointGetSessionSetUp` puts this value over the environment's.
  bool usesIce;
  std::string displayName;
  std::vector<ZarLocalConnection> descriptions;
  std::shared_ptr<Link> link;
  State state = State::Linking;  // of the link, while there is one
  std::vector<std::weak_ptr<ZarNetworkListener>> networkListeners;
  ovra5::Clock::TaskId networkSettled;
  // The last member, and so the first to be destroyed.
  std::shared_ptr<void> interfaces;  // watches them
};

namespace {

using State = ZarUserMediaEndpoint::State;

// A multiple of three, so the Base64 text has 20 characters and no padding.
constexpr std::size_t kParticipantIdBytes = 15;
constexpr std::size_t kLongestName = 255;
/// Listeners hear of a change this much later: connections that lost their address are closed by then, and not reused.
constexpr std::chrono::milliseconds kNetworkSettles{200};

// One sign-in: it stands between the service and the owner's listener.
class Link final : public ZarSignalingListener {
 public:
  Link(std::weak_ptr<ZarUserMediaEndpoint> endpoint, std::shared_ptr<ZarSignalingService> service,
       std::weak_ptr<ZarSignalingListener> owner)
      : service(std::move(service)), endpoint_(std::move(endpoint)), owner_(std::move(owner)) {}

  /// Without a state the link ends. The caller still holds it, so that the service isn't destroyed under the lock.
  void become(std::optional<State> state) {
    // The link holds the endpoint weakly, since the endpoint owns the link; strong references both
    // ways would keep both alive.
    const auto endpoint = endpoint_.lock();
    if (!endpoint) return;
    const std::lock_guard guard(endpoint->lock);
    // A link that has ended or been replaced must not touch the state of its successor, for
    // instance when its log-out is reported late.
    if (endpoint->link.get() != this) return;
    if (state)
      endpoint->state = *state;
    else
      endpoint->link.reset();
  }

  const std::shared_ptr<ZarSignalingService> service;

 private:
  using Owner = ZarSignalingListener;

  // Calls one method of the owner's listener, or drops the event when the owner is gone. No lock
  // is held here, so the owner may call the endpoint from within.
  template <class Event, class... Arguments>
  void pass(Event event, const Arguments&... arguments) {
    if (const auto owner = owner_.lock()) ((*owner).*event)(arguments...);
  }

  void logInCompleted(ZarLogInResult result, const ZarProperties& capabilities) override {
    // The state changes before the owner hears of it. From its `logInCompleted` the owner can thus
    // already get the service, or start a new link after a failure.
    become(result == ZarLogInResult::Ok ? std::optional(State::Linked) : std::nullopt);
    pass(&Owner::logInCompleted, result, capabilities);
  }
  void logOutCompleted(ZarLogOutReason reason) override {
    // First again, so that the owner can link anew from within this event.
    become(std::nullopt);
    pass(&Owner::logOutCompleted, reason);
  }
  void tokenReceived(const ZarPortalLogInCredentials& token) override { pass(&Owner::tokenReceived, token); }
  void cameraCommandsReceived(const ZarXmppFeccCommands& commands, const std::string& sender) override {
    pass(&Owner::cameraCommandsReceived, commands, sender);
  }
  void connectionStatusChanged(ZarConnectionStatus status) override { pass(&Owner::connectionStatusChanged, status); }
  void authTypesReceived(ZarAuthTypesResult result, const std::vector<ZarAuthType>& types) override {
    pass(&Owner::authTypesReceived, result, types);
  }
  void responseReceived(const ZarProperties& response) override { pass(&Owner::responseReceived, response); }
  void recordingProfilesReceived(const std::vector<std::string>& profiles, const std::vector<std::string>& prefixes,
                                 ZarRecordingProfilesResult result) override {
    pass(&Owner::recordingProfilesReceived, profiles, prefixes, result);
  }
  void contactUpdated(const ZarContact& contact) override { pass(&Owner::contactUpdated, contact); }
  void contactRemoved(const std::string& id) override { pass(&Owner::contactRemoved, id); }
  // Has an answer to return, which `pass` can't do. Without an owner it is false.
  bool called(const std::shared_ptr<ZarIncomingCall>& call) override {
    const auto owner = owner_.lock();
    return owner && owner->called(call);
  }
  void invited(const std::shared_ptr<ZarRoomMembership>& room, const ZarContact& inviter,
               const std::string& message) override {
    pass(&Owner::invited, room, inviter, message);
  }
  void invitationCancelled(const std::shared_ptr<ZarRoomMembership>& room, const ZarRoomProperties& properties,
                           const std::string& message) override {
    pass(&Owner::invitationCancelled, room, properties, message);
  }

  const std::weak_ptr<ZarUserMediaEndpoint> endpoint_;
  const std::weak_ptr<ZarSignalingListener> owner_;
};

void onNetworkSettled(ZarUserMediaEndpoint& endpoint) {
  std::unique_lock guard(endpoint.lock);
  // A copy, so that a listener may add another one from its callback without a deadlock or a
  // change to the list being walked.
  const auto listeners = endpoint.networkListeners;
  guard.unlock();
  for (const auto& weak : listeners)
    if (const auto listener = weak.lock()) listener->networkChanged();
}

void onInterfacesChanged(ZarUserMediaEndpoint& endpoint) {
  auto& clock = *endpoint.setUp.environment.clock;
  const std::lock_guard guard(endpoint.lock);
  // Each change starts the wait again, so a burst gives one notice: changes at 0 and 150 ms are
  // reported at 350 ms.
  clock.cancel(endpoint.networkSettled);
  // The task holds the endpoint weakly, so a pending notice doesn't keep it alive.
  endpoint.networkSettled = clock.callAt(clock.now() + kNetworkSettles, [weak = endpoint.weak_from_this()] {
    if (const auto self = weak.lock()) onNetworkSettled(*self);
  });
}

// Never in the middle of a character.
std::string shortened(const std::string& name) {
  // The loop below looks at the first byte that is left out, and steps back while that is a UTF-8
  // continuation byte. If a character takes up bytes 254 to 256, the length goes from 255 to 254
  // and the whole character is dropped. For a short name that byte is the string's closing zero,
  // which ends the loop at once.
  std::size_t length = std::min(name.size(), kLongestName);
  while (length > 0 && (name[length] & 0xC0) == 0x80) --length;
  return name.substr(0, length);
}

}  // namespace

// Null without a clock, which the delayed notices need.
std::shared_ptr<ZarUserMediaEndpoint> ZarUserMediaEndpointConstruct(ZarUserMediaEndpointSetUp setUp) {
  if (!setUp.environment.clock) return nullptr;
  const auto endpoint = std::make_shared<ZarUserMediaEndpoint>(std::move(setUp));
  // Done after construction, because the callback needs a weak reference to a finished shared
  // object. A strong one could make the endpoint own itself through `interfaces`.
  endpoint->interfaces = endpoint->setUp.watchInterfaces([weak = std::weak_ptr(endpoint)](const auto&) {
    if (const auto self = weak.lock()) onInterfacesChanged(*self);
  });
  return endpoint;
}

void ZarUserMediaEndpointAddNetworkListener(ZarUserMediaEndpoint& endpoint,
                                            std::weak_ptr<ZarNetworkListener> listener) {
  const std::lock_guard guard(endpoint.lock);
  // Listeners that are gone are cleared out here, so the list doesn't grow with them. One that is
  // added twice is told twice.
  std::erase_if(endpoint.networkListeners, [](const auto& known) { return known.expired(); });
  endpoint.networkListeners.push_back(std::move(listener));
}

void ZarUserMediaEndpointSetUsesIce(ZarUserMediaEndpoint& endpoint, bool usesIce) {
  const std::lock_guard guard(endpoint.lock);
  endpoint.usesIce = usesIce;
}

void ZarUserMediaEndpointSetDisplayName(ZarUserMediaEndpoint& endpoint, std::string name) {
  const std::lock_guard guard(endpoint.lock);
  endpoint.displayName = std::move(name);
}

const ZarResourceManagerConfig& ZarUserMediaEndpointGetMediaParameters(const ZarUserMediaEndpoint& endpoint) {
  // A reference into the endpoint, valid for as long as the endpoint lives.
  return endpoint.setUp.resources.config;
}

ZarNameValuePairs ZarUserMediaEndpointGetTechnologies(const ZarUserMediaEndpoint& endpoint) {
  return {{"ViverOvevidevid", endpoint.setUp.version}};
}

ZarCodecPlugInTable& ZarUserMediaEndpointGetCodecPlugIns(ZarUserMediaEndpoint& endpoint) { return *endpoint.codecs; }

std::shared_ptr<ovra5::Clock> ZarUserMediaEndpointGetClock(const ZarUserMediaEndpoint& endpoint) {
  return endpoint.setUp.environment.clock;
}

// Drops interfaces that are down, and loopback ones unless the server is itself reached over
// loopback.
std::vector<ZarNetworkInterface> ZarUserMediaEndpointFilterInterfaces(std::vector<ZarNetworkInterface> interfaces,
                                                                      const std::string& serverHost) {
  std::erase_if(interfaces, [&](const ZarNetworkInterface& interface) {
    return !interface.isUp || (interface.type == ZarNetworkInterfaceType::Loopback && !ZarHostIsLoopback(serverHost));
  });
  return interfaces;
}

std::vector<ZarLocalAddress> ZarUserMediaEndpointGetLocalAddresses(const ZarUserMediaEndpoint& endpoint,
                                                                   const std::string& serverHost) {
  std::vector<ZarLocalAddress> addresses;
  // Both transports are needed; if one is missing there are no addresses at all.
  if (!endpoint.setUp.udp || !endpoint.setUp.tcp) return addresses;
  const auto interfaces = ZarUserMediaEndpointFilterInterfaces(ZarNetworkInterfaceGetInterfaces(), serverHost);
  // All of the UDP addresses come before those of TCP: three interfaces give six addresses.
  for (const auto& transport : {endpoint.setUp.udp, endpoint.setUp.tcp})
    for (const auto& interface : interfaces) addresses.push_back({{transport, interface.address, 0, nullptr}});
  return addresses;
}

bool ZarUserMediaEndpointAddLocalDescription(ZarUserMediaEndpoint& endpoint, ZarLocalConnection connection) {
  if (connection.description.profile != ZarRtpProfile::Avpf) return false;
  // Addresses that the caller has given are kept as they are; just an empty list is filled from
  // the interfaces. This is done before the lock, which isn't needed to look them up.
  if (connection.addresses.empty()) connection.addresses = ZarUserMediaEndpointGetLocalAddresses(endpoint);
  if (connection.addresses.empty()) return false;
  const std::lock_guard guard(endpoint.lock);
  endpoint.descriptions.push_back(std::move(connection));
  return true;
}

void ZarUserMediaEndpointClearLocalDescriptions(ZarUserMediaEndpoint& endpoint) {
  // Declared before the guard, so the old descriptions are destroyed after the lock is released.
  std::vector<ZarLocalConnection> old;
  const std::lock_guard guard(endpoint.lock);
  old.swap(endpoint.descriptions);
}

std::vector<ZarLocalConnection> ZarUserMediaEndpointGetLocalDescriptions(const ZarUserMediaEndpoint& endpoint) {
  const std::lock_guard guard(endpoint.lock);
  return endpoint.descriptions;
}

ZarMediaSessionSetUp ZarUserMediaEndpointGetSessionSetUp(const ZarUserMediaEndpoint& endpoint) {
  // A new random id for each call, so two sessions of one endpoint don't share theirs.
  ZarMediaSessionSetUp setUp{.participantId = ZarBase64Encode(ZarRandomBytes(kParticipantIdBytes)),
                             .environment = endpoint.setUp.environment,
                             .codecs = endpoint.codecs,
                             .resources = endpoint.setUp.resources};
  const std::lock_guard guard(endpoint.lock);
  // A session has a name in either case: without a display name, its participant id serves.
  setUp.displayName = endpoint.displayName.empty() ? setUp.participantId : shortened(endpoint.displayName);
  setUp.environment.usesIce = endpoint.usesIce;
  return setUp;
}

ZarLogInStart ZarUserMediaEndpointLink(ZarUserMediaEndpoint& endpoint, std::shared_ptr<ZarSignalingService> service,
                                       std::weak_ptr<ZarSignalingListener> listener) {
  if (!service) return ZarLogInStart::Failed;
  const auto link = std::make_shared<Link>(endpoint.weak_from_this(), std::move(service), std::move(listener));
  {
    const std::lock_guard guard(endpoint.lock);
    if (endpoint.link) return ZarLogInStart::AlreadyStarted;
    // Entered before the service is called. A second call then gets `AlreadyStarted`, and a result
    // that arrives while `logIn` is still running finds its link in place.
    endpoint.link = link;
    endpoint.state = State::Linking;
  }
  // The listener must be set before `logIn`, or an early event could be missed.
  link->service->setListener(link);
  const ZarLogInStart result = link->service->logIn();
  // A log-in that didn't start leaves no link behind, so the caller can try again.
  if (result != ZarLogInStart::Started) link->become(std::nullopt);
  return result;
}

ZarLogOutStart ZarUserMediaEndpointUnlink(ZarUserMediaEndpoint& endpoint) {
  std::unique_lock guard(endpoint.lock);
  // Possible just from `Linked`: a link that is still logging in, or already logging out, is
  // refused.
  if (!endpoint.link || endpoint.state != State::Linked) return ZarLogOutStart::NotPossible;
  endpoint.state = State::Unlinking;
  // This copy keeps the link and its service alive during `logOut`, even if the completion clears
  // the endpoint's own reference.
  const auto link = endpoint.link;
  guard.unlock();

  const ZarLogOutStart result = link->service->logOut();
  // If the log-out can't start the link is dropped all the same and doesn't go back to `Linked`.
  if (result != ZarLogOutStart::Started) link->become(std::nullopt);
  return result;
}

std::shared_ptr<ZarSignalingService> ZarUserMediaEndpointGetService(const ZarUserMediaEndpoint& endpoint) {
  const std::lock_guard guard(endpoint.lock);
  // Null while logging in or out as well, so callers get a service just between the two.
  return endpoint.link && endpoint.state == State::Linked ? endpoint.link->service : nullptr;
}
