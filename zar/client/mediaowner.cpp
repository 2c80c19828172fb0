#include "zar/client/mediaowner.h"

#include <algorithm>
#include <tuple>

namespace {

constexpr std::chrono::seconds kWatchdogInterval{30};

struct Wording {
  const char *owner, *participantAdded, *participantRemoved, *sourceAdded, *sourceUpdated, *sourceRemoved, *expired;
};

const Wording& wordingOf(ZarMediaOwner::Kind kind) {
  static constexpr Wording kCall{
      "call",          "PeerCreated", "PeerDestroyed", "PeerSourceAdded", "PeerSourceUpdated", "PeerSourceRemoved",
      "SessionExpired"};
  static constexpr Wording kRoom{"room",
                                 "ParticipantAdded",
                                 "ParticipantRemoved",
                                 "RemoteSourceAdded",
                                 "RemoteSourceUpdated",
                                 "RemoteSourceRemoved",
                                 "WatchdogExpired"};
  return kind == ZarMediaOwner::Kind::Call ? kCall : kRoom;
}

/// Without a network only relays are left, and can't be reached.
bool isNetwork(const std::vector<ZarLocalAddress>& addresses) {
  return std::ranges::any_of(
      addresses, [](const auto& local) { return !local.address.host.empty() || !local.interfaces.empty(); });
}

}  // namespace

void ZarMediaOwner::close() {
  if (session_) ZarClientMediaSessionStop(*session_);
}

bool ZarMediaOwner::open(Kind kind, std::shared_ptr<const ZarMediaCallbacks> callbacks) {
  kind_ = kind;
  callbacks_ = std::move(callbacks);
  sessionWatchdog_ = constructWatchdog(ZarWatchdogKind::Session);

  ZarMediaSessionSetUp setUp = ZarUserMediaEndpointGetSessionSetUp(*endpoint_);
  if (!setUp.environment.usesIce) {
    ZarWatchdogDisable(*sessionWatchdog_);
    ZAR_LOG(ZarClientLog, Warning, "Watchdog disabled on %s since ICE is not enabled", wordingOf(kind).owner);
  }
  setUp.isCall = kind == Kind::Call;
  setUp.callbacks = callbacks_;
  setUp.listener = weak_from_this();
  setUp.watchdog = sessionWatchdog_;
  session_ = ZarClientMediaSessionConstruct(std::move(setUp));
  ZarUserMediaEndpointAddNetworkListener(*endpoint_, weak_from_this());
  return session_ != nullptr;
}

std::shared_ptr<ZarWatchdog> ZarMediaOwner::constructWatchdog(ZarWatchdogKind kind) {
  return ZarWatchdogConstruct(
      ZarUserMediaEndpointGetClock(*endpoint_), kWatchdogInterval, [kind, weak = weak_from_this()] {
        const auto self = weak.lock();
        if (!self) return;
        if (self->kind_ == Kind::Call)
          ZAR_LOG(ZarClientLog, Error, "Session expired");
        else
          ZAR_LOG(ZarClientLog, Warning, "%s expired", kind == ZarWatchdogKind::Session ? "Session" : "Membership");
        self->inOrder([&owner = *self, kind] {
          ZarClientReport(wordingOf(owner.kind_).expired, owner.callbacks_->watchdogExpired, kind);
        });
      });
}

void ZarMediaOwner::queue(std::function<void()> work) {
  work_.post([self = shared_from_this(), work = std::move(work)] { work(); });
}

void ZarMediaOwner::inOrder(std::function<void()> work) {
  queue(std::move(work));
  work_.flush();
}

bool ZarMediaOwner::prepareMedia(const std::vector<ZarLocalConnection>& connections) {
  const auto chosen = connections.empty() ? ZarUserMediaEndpointGetLocalDescriptions(*endpoint_) : connections;
  if (chosen.empty()) return false;
  {
    const std::lock_guard guard(lock_);
    localAddresses_ = chosen.front().addresses;
    waitingAddresses_.reset();
    remoteConnections_.reset();
    restartsIce_ = false;
    usesEndpointAddresses_ = connections.empty();
  }
  return ZarClientMediaSessionSetMediaConnections(*session_, chosen) && ZarClientMediaSessionStart(*session_);
}

void ZarMediaOwner::networkChanged() {
  if (callbacks_->networkChanged)
    return inOrder([this] { ZarClientReport("NetworkChanged", callbacks_->networkChanged); });
  if (const std::lock_guard guard(lock_); !usesEndpointAddresses_) return;
  auto addresses = ZarUserMediaEndpointGetLocalAddresses(*endpoint_);
  if (!addresses.empty()) setLocalAddresses(std::move(addresses));  // without transports it never has any
}

void ZarMediaOwner::watchPaths() {
  const auto loss = std::make_shared<PathLoss>();
  for (const auto& known : ZarClientMediaSessionGetConnectionPaths(*session_))
    if (known.path) loss->paths.emplace_back(known.path->localBase.host, known.path->remote.host);
  std::unique_lock guard(lock_);
  // Each answer of the far end reports them again, perhaps when they are lost and nobody has asked for that yet.
  if (loss->paths == pathLoss_->paths) return;
  pathLoss_ = loss;
  guard.unlock();
  for (const auto& [local, remote] : loss->paths) pathWatch_->add(local, remote, loss);
}

/// True once for each loss of a path that sends into the void, and as long as another is missing.
bool ZarMediaOwner::hasLostPath() {
  std::unique_lock guard(lock_);
  const bool isLost = pathLoss_->isLost;
  if (isLost) pathLoss_ = std::make_shared<PathLoss>();  // those that are found next may be the same
  guard.unlock();
  // A path that needs a connection, such as one through a relay, is lost already when its address is gone for a moment.
  return isLost ||
         std::ranges::any_of(ZarClientMediaSessionGetConnectionPaths(*session_),
                             [](const ZarMediaConnectionPath& known) { return !known.pending && !known.path; });
}

void ZarMediaOwner::setLocalAddresses(std::vector<ZarLocalAddress> addresses) {
  const auto placeOf = [](const ZarLocalAddress& local) { return std::tie(local.address.host, local.interfaces); };
  const bool hasLost = hasLostPath();
  std::unique_lock guard(lock_);
  const bool isSame = std::ranges::equal(addresses, localAddresses_, {}, placeOf, placeOf);
  if (isSame && !(remoteConnections_ && hasLost)) return;
  localAddresses_ = addresses;
  const bool hasNetwork = isNetwork(addresses);  // the next one will be another change
  const bool isKnownToFarEnd = isPublishing();
  if (isKnownToFarEnd)
    waitingAddresses_ = addresses;
  else if (!hasNetwork || !returnToGathering())
    return;
  guard.unlock();
  if (!hasNetwork) return;
  if (!isKnownToFarEnd) return ZarClientMediaSessionSetLocalTransportAddresses(*session_, std::move(addresses));
  publishCapabilities();
  repeatRemoteCapabilities();
}

ZarSessionCapabilities ZarMediaOwner::capabilities() {
  std::vector<ZarSourceDescription> sources;
  for (const auto& source : localSources()) sources.push_back(ZarLocalSourceGetDescription(*source));
  auto capabilities = ZarSessionCapabilitiesConstructFrom(
      std::move(sources), ZarClientMediaSessionGetMediaConnectionDescriptions(*session_),
      ZarClientMediaSessionGetMaxReceiveBandwidth(*session_));
  capabilities.reservedValue = -1;
  capabilities.fromDescription = true;
  return capabilities;
}

void ZarMediaOwner::publishCapabilities() {
  std::unique_lock guard(lock_);
  ++changes_;
  if (std::exchange(publishing_, true)) return;
  for (std::uint64_t published = 0; published != changes_ && isPublishing();) {
    published = changes_;
    guard.unlock();
    sendCapabilities(capabilities());
    guard.lock();
  }
  publishing_ = false;
}

bool ZarMediaOwner::offerCapabilities(const std::function<bool(const ZarSessionCapabilities&)>& send) {
  const auto changes = [this] {
    const std::lock_guard guard(lock_);
    return changes_;
  };
  const std::uint64_t before = changes();
  const bool taken = send(capabilities());
  // A change meanwhile may have been published before this offer, which then has undone it: publish again.
  if (taken && before != changes()) publishCapabilities();
  return taken;
}

void ZarMediaOwner::applyRemoteCapabilities(const ZarSessionCapabilities& capabilities) {
  std::unique_lock guard(lock_);
  // Capabilities may arrive when the network has just gone. The ICE restart then waits for the next network.
  const bool hasNetwork = !waitingAddresses_ || isNetwork(*waitingAddresses_);
  auto addresses = hasNetwork ? std::exchange(waitingAddresses_, std::nullopt) : std::nullopt;
  const bool isFirst = !remoteConnections_;
  // An answer may leave out what hasn't changed.
  if (capabilities.connections) remoteConnections_ = capabilities.connections;
  const auto known = remoteConnections_;
  restartsIce_ |= capabilities.iceRestartSupported;
  if (!restartsIce_) addresses.reset();
  guard.unlock();
  // Later ones don't connect before an ICE restart, which brings new ones anyway: a path that was lost with its network
  // would be checked for 10 s first.
  if (known && hasNetwork && (isFirst || !addresses))
    ZarClientMediaSessionConnect(*session_, *known, std::exchange(addresses, std::nullopt));
  if (known)
    for (const auto& source : localSources()) ZarLocalSourceSetRemoteCodecs(*source, *known);
  if (addresses) ZarClientMediaSessionSetLocalTransportAddresses(*session_, std::move(*addresses));
}

void ZarMediaOwner::connectivity(bool ok) {
  if (ok) return watchPaths();
  {
    const std::lock_guard guard(lock_);
    if (waitingAddresses_) return;
  }
  pathNotFound();
}

std::shared_ptr<ZarLocalSource> ZarMediaOwner::createLocalSource(ZarLocalSourceSetUp setUp) {
  return ZarLocalSourceConstruct(std::move(setUp), session_, weak_from_this());
}

std::vector<std::shared_ptr<ZarLocalSource>> ZarMediaOwner::localSources() const {
  const std::lock_guard guard(lock_);
  return localSources_;
}

std::shared_ptr<ZarLocalSource> ZarMediaOwner::findLocalSource(const std::string& sourceId) const {
  for (const auto& source : localSources())
    if (ZarLocalSourceGetDescription(*source).id == sourceId) return source;
  return nullptr;
}

bool ZarMediaOwner::isShared(const std::shared_ptr<ZarLocalSource>& source) const {
  const std::lock_guard guard(lock_);
  return std::ranges::find(localSources_, source) != localSources_.end();
}

std::uint32_t ZarMediaOwner::allocateId() {
  const std::lock_guard guard(lock_);
  return lastId_ = std::max(lastId_ + 1, 1u);
}

void ZarMediaOwner::sourceShared(const std::shared_ptr<ZarLocalSource>& source) {
  {
    const std::lock_guard guard(lock_);
    localSources_.push_back(source);
  }
  if (const auto constraints = ZarLocalSourceGetConstraints(*source))
    ZarResourceManagerAddVideoSourceConstraints(ZarClientMediaSessionGetResourceManager(*session_), *constraints);
  publishCapabilities();
}

void ZarMediaOwner::sourceUnshared(const std::shared_ptr<ZarLocalSource>& source) {
  {
    const std::lock_guard guard(lock_);
    std::erase(localSources_, source);
  }
  if (ZarLocalSourceGetConstraints(*source))
    ZarResourceManagerRemoveVideoSourceConstraints(ZarClientMediaSessionGetResourceManager(*session_),
                                                   ZarLocalSourceGetDescription(*source).id);
  publishCapabilities();
}

void ZarMediaOwner::sourceUpdated(const std::shared_ptr<ZarLocalSource>& source) {
  if (isShared(source)) publishCapabilities();
}

void ZarMediaOwner::constraintsUpdated(const std::shared_ptr<ZarLocalSource>& source) {
  const auto constraints = ZarLocalSourceGetConstraints(*source);
  if (constraints && isShared(source))
    ZarResourceManagerUpdateVideoSourceConstraints(ZarClientMediaSessionGetResourceManager(*session_), *constraints);
}

std::size_t ZarMediaOwner::selectCodec(const std::shared_ptr<ZarLocalSource>& source,
                                       const std::vector<std::shared_ptr<const ZarCodec>>& codecs) {
  return callbacks_->selectCodec ? callbacks_->selectCodec(source, codecs) : codecs.size();
}

void ZarMediaOwner::showReceived(const std::string& sourceId, const ZarShowRequest& request) {
  ZAR_LOG(ZarClientLog, Debug, "Show received for local source %s.", sourceId.c_str());
  showLocalSource(sourceId, request);
}

void ZarMediaOwner::hideReceived(const std::string& sourceId) {
  ZAR_LOG(ZarClientLog, Debug, "Hide received for local source %s.", sourceId.c_str());
  hideLocalSource(sourceId);
}

void ZarMediaOwner::showLocalSource(const std::string& sourceId, const std::optional<ZarShowRequest>& request) {
  const auto source = findLocalSource(sourceId);
  if (!source) return;
  ZAR_LOG(ZarClientLog, Info, "Showing local source \"%s\".", ZarLocalSourceGetDescription(*source).name.c_str());
  ZarClientMediaSessionEnableEncoder(*session_, sourceId, request);
  ZarClientReport("SourceShow", callbacks_->sourceShow, source, request);
}

void ZarMediaOwner::hideLocalSource(const std::string& sourceId) {
  const auto source = findLocalSource(sourceId);
  if (!source) return;
  ZarClientReport("SourceHide", callbacks_->sourceHide, source);
  ZAR_LOG(ZarClientLog, Info, "Hiding local source \"%s\".", ZarLocalSourceGetDescription(*source).name.c_str());
  ZarClientMediaSessionDisableEncoder(*session_, sourceId);
}

std::shared_ptr<ZarRemoteParticipant> ZarMediaOwner::constructParticipant(ZarMembershipParticipant identity) {
  return ZarRemoteParticipantConstruct(std::move(identity), session_, weak_from_this());
}

void ZarMediaOwner::announce(Peer& peer, ZarNotice parent) {
  const Wording& wording = wordingOf(kind_);
  peer.added =
      noticeOf({std::move(parent)}, wording.participantRemoved, callbacks_->participantRemoved, peer.participant);
  ZarClientReport(wording.participantAdded, callbacks_->participantAdded, peer.participant);
}

void ZarMediaOwner::updateSources(Peer& peer, const std::vector<ZarSourceDescription>& sources) {
  const Wording& wording = wordingOf(kind_);
  const auto changes = ZarRemoteParticipantUpdateRemoteSources(*peer.participant, sources);
  peer.offered = sources;
  haveSourcesGone_ |= !changes.removed.empty();
  for (std::size_t i = peer.sources.size(); i-- > 0;) {
    if (std::ranges::find(changes.removed, peer.sources[i].first) == changes.removed.end()) continue;
    const ZarNotice withdrawn = std::move(peer.sources[i].second);
    peer.sources.erase(peer.sources.begin() + i);
  }
  if (!peer.added) return;
  for (const auto& source : changes.added) {
    peer.sources.emplace_back(
        source, noticeOf({peer.added, peer.media}, wording.sourceRemoved, callbacks_->remoteSourceRemoved, source));
    ZarClientReport(wording.sourceAdded, callbacks_->remoteSourceAdded, source);
  }
  for (const auto& source : changes.updated)
    ZarClientReport(wording.sourceUpdated, callbacks_->remoteSourceUpdated, source);
}

void ZarMediaOwner::clearSources(Peer& peer) {
  updateSources(peer, {});
  peer.media.reset();
}
