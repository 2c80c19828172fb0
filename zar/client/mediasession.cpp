#include <algorithm>

#include "zar/client/mediasession_impl.h"
#include "zar/mediapayload/connection/offer.h"
#include "zar/mediapayload/connection/payloadtypes.h"

namespace {

using Session = ZarClientMediaSession;
using Connection = Session::Connection;
using Entry = Session::Entry;
using Descriptions = std::vector<ZarMediaConnectionDescription>;

constexpr std::size_t kLongestName = 255;
// Where there is neither sound nor picture, only reports arrive. A silence begins when the next one is due.
constexpr std::chrono::seconds kBetweenReports{8};
constexpr std::chrono::seconds kFirstGatheringPause{1};  // the next ones double: a relay may have no more sockets

Entry* findEntry(Session& session, const Connection& connection) {
  const auto found = std::ranges::find(session.connections, connection, &Entry::connection);
  return found == session.connections.end() ? nullptr : &*found;
}

const ZarMediaConnectionDescription* findDescription(const Descriptions& descriptions, const Connection& connection) {
  const auto found =
      std::ranges::find(descriptions, ZarMediaConnectionGetId(*connection), &ZarMediaConnectionDescription::id);
  return found == descriptions.end() ? nullptr : &*found;
}

void gatherAnew(Session& session, std::unique_lock<std::mutex> guard,
                const std::optional<std::vector<ZarLocalAddress>>& addresses);

std::size_t countDone(const Session& session, bool Entry::*pending) {
  return std::ranges::count(session.connections, false, pending);
}

// Under the lock.
bool isIcePending(const Session& session) {
  return std::ranges::any_of(session.connections, [](const Entry& entry) { return entry.gathering || entry.checking; });
}

// Checks and begins under one lock, or newer addresses that are set between the two would be replaced by these.
void applyBufferedAddresses(Session& session) {
  std::unique_lock guard(session.lock);
  if (session.bufferedAddresses && !isIcePending(session))
    gatherAnew(session, std::move(guard), *std::exchange(session.bufferedAddresses, std::nullopt));
}

void onGathered(Session& session, const Connection& connection, bool ok) {
  session.services->report("ConnectionEvent", &ZarMediaHooks::connectionEvent, ZarMediaConnectionGetId(*connection),
                           ZarConnectionEvent::Gathered);
  std::unique_lock guard(session.lock);
  Entry* entry = findEntry(session, connection);
  if (!entry || !std::exchange(entry->gathering, false)) return;
  if (!ok && ZarMediaConnectionIsConnected(*connection))
    session.gathersAgain = session.services->clock->now() + session.gatheringPause;
  const std::size_t done = countDone(session, &Entry::gathering);
  ZAR_LOG(ZarClientLog, Info, "Media startup progress for connection %u: %zu of %zu connections complete.",
          ZarMediaConnectionGetId(*connection), done, session.connections.size());
  const bool complete = done == session.connections.size() && std::exchange(session.gathering, false);
  // With new addresses waiting, these candidates belong to a network that has been left, and aren't reported.
  const bool startsAnew = session.gathersAgain || (session.bufferedAddresses && !isIcePending(session));
  guard.unlock();

  if (complete && !startsAnew) session.services->tell(&ZarMediaSessionListener::gathered);
  applyBufferedAddresses(session);
}

void onConnected(Session& session, const Connection& connection, bool ok) {
  session.services->report("ConnectionEvent", &ZarMediaHooks::connectionEvent, ZarMediaConnectionGetId(*connection),
                           ok ? ZarConnectionEvent::Connected : ZarConnectionEvent::NotConnected);
  std::unique_lock guard(session.lock);
  Entry* entry = findEntry(session, connection);
  if (!entry || !std::exchange(entry->checking, false)) return;
  const std::size_t done = countDone(session, &Entry::checking);
  ZAR_LOG(ZarClientLog, Info,
          "Media connectivity complete for connection %u: success=%s. %zu of %zu connections complete.",
          ZarMediaConnectionGetId(*connection), ok ? "TRUE" : "FALSE", done, session.connections.size());
  // With new addresses waiting, a failed check is no failure: the network has been left, and the next round will tell.
  const bool isFailure = !ok && !session.bufferedAddresses && !session.gathersAgain;
  const bool complete = (isFailure || done == session.connections.size()) && std::exchange(session.checking, false);
  guard.unlock();

  if (complete && (ok || isFailure)) session.services->tell(&ZarMediaSessionListener::connectivity, ok);
  applyBufferedAddresses(session);
}

Connection constructConnection(Session& session, ZarLocalConnection local) {
  const auto& services = session.services;
  ZarMediaConnectionDescriptionAddExtensionHeaders(local.description);
  ZarMediaConnectionDescriptionAddRtcpFeedback(local.description);
  ZarMediaConnectionDescriptionAddRtx(local.description, [&](const ZarCodec& codec) {
    return codec.kind == ZarMediaKind::Video && services->codecs->find(codec.name).encoder;
  });
  return ZarMediaConnectionConstruct(
      {.local = std::move(local),
       .cname = session.participantId,
       .displayName = session.displayName,
       .environment = session.environment,
       .aba = services->aba,
       .sessionReceiveRate = session.receiveRate,
       .events = {.gathered = session.bound(onGathered),
                  .connected = session.bound(onConnected),
                  .rtp = session.bound(&Session::receiveRtp),
                  .rtcp = session.bound(&Session::receiveRtcp),
                  .activity = [watchdog = session.watchdog] { ZarWatchdogReset(*watchdog, kBetweenReports); },
                  .error =
                      [services](const ZarTransportError& error) {
                        services->report("TransportError", &ZarMediaCallbacks::transportError, error);
                        if (!error.sending) services->tell(&ZarMediaSessionListener::pathLost);
                      }}});
}

// False when the session has stopped, and takes none.
bool replaceConnections(Session& session, const std::vector<Connection>& connections) {
  std::unique_lock guard(session.lock);
  const auto old = std::exchange(session.connections, {});
  const bool taken = !session.stopped;
  if (taken)
    for (const auto& connection : connections) session.connections.push_back({connection});
  session.gathering = session.checking = false;
  session.bufferedAddresses.reset();
  session.gathersAgain.reset();
  const auto qos = session.qos;
  guard.unlock();

  for (const auto& entry : old) ZarMediaConnectionStop(*entry.connection);
  for (const auto& connection : connections)
    ZarMediaConnectionSetQos(*connection, qos[static_cast<std::size_t>(ZarMediaConnectionGetMediaType(*connection))]);
  return taken;
}

// Under the lock.
std::vector<Connection> beginGathering(Session& session) {
  std::vector<Connection> connections;
  for (auto& entry : session.connections) {
    entry.gathering = true;
    connections.push_back(entry.connection);
  }
  session.gathering = !connections.empty();
  session.gathersAgain.reset();
  ZAR_LOG(ZarClientLog, Info, "Media startup begun for %zu connections", connections.size());
  return connections;
}

// With the lock, which it gives back. Without addresses it is the last ones' turn again.
void gatherAnew(Session& session, std::unique_lock<std::mutex> guard,
                const std::optional<std::vector<ZarLocalAddress>>& addresses) {
  session.gatheringPause = addresses ? kFirstGatheringPause : 2 * session.gatheringPause;
  const auto connections = beginGathering(session);
  guard.unlock();

  for (const auto& connection : connections) {
    if (ZarMediaConnectionStart(*connection, addresses)) continue;
    ZAR_LOG(ZarClientLog, Error, "Set receive address on RTP session failed for media connection: %s conn %u",
            session.participantId.c_str(), ZarMediaConnectionGetId(*connection));
    onGathered(session, connection, false);
  }
}

// When only one connection is left, it has to receive what the others would have.
void closeRejectedConnections(Session& session, const Descriptions& remote) {
  std::vector<Connection> rejected;
  std::vector<std::shared_ptr<const ZarCodec>> codecs;
  std::unique_lock guard(session.lock);
  for (const auto& entry : session.connections) {
    const auto local = ZarMediaConnectionGetLocalDescription(*entry.connection);
    for (const auto& stream : local->streams) codecs.push_back(stream.codec);
    if (!findDescription(remote, entry.connection)) rejected.push_back(entry.connection);
  }
  if (rejected.empty()) return;
  std::erase_if(session.connections, [&](const Entry& entry) { return !findDescription(remote, entry.connection); });
  const Connection last = session.connections.size() == 1 ? session.connections.front().connection : nullptr;
  guard.unlock();

  for (const auto& connection : rejected) ZarMediaConnectionStop(*connection);
  if (last)
    ZarMediaConnectionSetLocalReceiveMedia(*last, ZarCodecsWithoutRepeats(codecs), findDescription(remote, last));
  session.rehomeSenders();
}

bool isUsable(const ZarMediaSessionSetUp& setUp) {
  const ZarMediaEnvironment& environment = setUp.environment;
  if (setUp.participantId.size() > kLongestName)
    ZAR_LOG(ZarClientLog, Error, "local participant ID %s too long: max length 255", setUp.participantId.c_str());
  else if (setUp.displayName.size() > kLongestName)
    ZAR_LOG(ZarClientLog, Error, "local display name %s too long: max length 255", setUp.displayName.c_str());
  else if (environment.usesIce && !environment.stunServer.empty() &&
           !environment.transports({.clock = environment.clock, .stunServer = environment.stunServer}, {}))
    ZAR_LOG(ZarClientLog, Error, "Bad stun server name");
  else
    return true;
  return false;
}

void constructShapers(Session& session) {
  auto& bandwidth = session.services->bandwidth;
  bandwidth = ZarBandwidthManagerConstruct(session.services->clock, ZarClientSender::shaperCallbacks());
  for (const auto& [tolerance, name] : {std::pair{kZarCameraClass, "Int-Video"}, {kZarShareClass, "Non-int Video"}}) {
    auto& shaper = ZarBandwidthManagerGetShaper(*bandwidth, tolerance);
    ZarRateShaperSetName(shaper, name, tolerance);
    ZarRateShaperRegisterThreshold(shaper, ZarRateShaperThreshold::Frames, 2, session.bound(&Session::shaperCongested));
  }
}

}  // namespace

std::vector<Connection> Session::allConnections() const {
  std::vector<Connection> all;
  const std::lock_guard guard(lock);
  for (const auto& entry : connections) all.push_back(entry.connection);
  return all;
}

Connection Session::findConnection(ZarSourceType type) const {
  using enum ZarMediaType;
  const auto order = ZarSourceTypeGetMediaKind(type) == ZarMediaKind::Audio ? std::array{Audio, Video, Application}
                     : type == ZAR_SOURCETYPE_InteractiveVideo              ? std::array{Video, Audio, Application}
                                                                            : std::array{Application, Video, Audio};
  for (const ZarMediaType wanted : order)
    for (const auto& entry : connections)
      if (ZarMediaConnectionGetMediaType(*entry.connection) == wanted) return entry.connection;
  return nullptr;
}

void Session::gatherAgain() {
  std::unique_lock guard(lock);
  if (gathersAgain && *gathersAgain <= services->clock->now() && !isIcePending(*this))
    gatherAnew(*this, std::move(guard), std::nullopt);
}

std::shared_ptr<Session> ZarClientMediaSessionConstruct(ZarMediaSessionSetUp setUp) {
  if (!isUsable(setUp)) return nullptr;
  auto session = std::make_shared<Session>();
  session->participantId = std::move(setUp.participantId);
  session->displayName = std::move(setUp.displayName);
  session->environment = std::move(setUp.environment);
  session->watchdog = std::move(setUp.watchdog);

  ZarSessionServices& services = *session->services;
  services.clock = session->environment.clock;
  services.codecs = std::move(setUp.codecs);
  services.callbacks = std::move(setUp.callbacks);
  services.listener = std::move(setUp.listener);
  services.aba = ZarAbaConstruct(services.clock, session->displayName, session->bound(&Session::sendAbaFeedback));
  services.localRanker = ZarEnergyRankerConstruct(services.clock);
  services.remoteRanker = ZarEnergyRankerConstruct(services.clock);
  constructShapers(*session);
  services.resources = ZarResourceManagerConstruct(std::move(setUp.resources), session->resourceManagerInterface(),
                                                   services.callbacks->resources);
  if (!services.resources) return nullptr;
  ZarResourceManagerSetSingleLayer(*services.resources, setUp.isCall);
  return session;
}

ZarResourceManager& ZarClientMediaSessionGetResourceManager(Session& session) { return *session.services->resources; }

bool ZarClientMediaSessionSetMediaConnections(Session& session, const std::vector<ZarLocalConnection>& connections) {
  std::vector<Connection> made;
  for (const auto& local : connections) made.push_back(constructConnection(session, local));
  const bool complete = std::ranges::find(made, nullptr) == made.end();
  if (!replaceConnections(session, complete ? made : std::vector<Connection>{}) || !complete) return false;
  session.rehomeSenders();
  return true;
}

bool ZarClientMediaSessionStart(Session& session) {
  std::unique_lock guard(session.lock);
  const auto connections = beginGathering(session);
  guard.unlock();
  if (std::ranges::all_of(connections, [](const auto& connection) { return ZarMediaConnectionStart(*connection); }))
    return !connections.empty();

  // Removes only these: a newer attempt may have set its own meanwhile.
  guard.lock();
  std::erase_if(session.connections,
                [&](const Entry& entry) { return std::ranges::count(connections, entry.connection) > 0; });
  guard.unlock();
  for (const auto& connection : connections) ZarMediaConnectionStop(*connection);
  return false;
}

void ZarClientMediaSessionSetLocalTransportAddresses(Session& session, std::vector<ZarLocalAddress> addresses) {
  std::unique_lock guard(session.lock);
  if (session.connections.empty()) return;
  ZAR_LOG(ZarClientLog, Debug, "Setting new set of local transport addresses on client media session");
  if (isIcePending(session)) {
    ZAR_LOG(ZarClientLog, Debug,
            "Buffering set local addresses on media session: %p since there is pending ICE activity",
            static_cast<void*>(&session));
    session.bufferedAddresses = std::move(addresses);
    return;
  }
  gatherAnew(session, std::move(guard), addresses);
}

Descriptions ZarClientMediaSessionGetMediaConnectionDescriptions(const Session& session) {
  Descriptions descriptions;
  for (const auto& connection : session.allConnections())
    descriptions.push_back(*ZarMediaConnectionGetLocalDescription(*connection));
  return descriptions;
}

void ZarClientMediaSessionConnect(Session& session, const Descriptions& remote,
                                  std::optional<std::vector<ZarLocalAddress>> next) {
  session.startTicking();
  // While a call rings, the caller may change its offer. There are no connections here yet, and that is no failure.
  if (remote.empty() || session.allConnections().empty()) return;
  closeRejectedConnections(session, remote);

  std::vector<std::pair<Connection, const ZarMediaConnectionDescription*>> pairs;
  std::unique_lock guard(session.lock);
  for (auto& entry : session.connections) {
    const auto* description = findDescription(remote, entry.connection);
    entry.checking = description != nullptr;
    if (description) pairs.emplace_back(entry.connection, description);
  }
  session.checking = !pairs.empty();
  if (next && session.checking) session.bufferedAddresses = std::move(next);
  guard.unlock();

  if (pairs.empty()) return session.services->tell(&ZarMediaSessionListener::connectivity, false);
  ZAR_LOG(ZarClientLog, Info, "Media connectivity checking in progress for %zu connections", pairs.size());
  for (const auto& [connection, description] : pairs) {
    ZarAbaSetFeedbackForm(*session.services->aba, ZarMediaConnectionDescriptionGetAbaFeedbackForm(*description));
    ZarMediaConnectionConnect(*connection, *description, true);
  }
}

void ZarClientMediaSessionDisconnect(Session& session) {
  session.stopTicking();
  const auto senders = session.senders.all();
  for (const auto& sender : senders) sender->setEnabled(false);
  session.recountUse();
  replaceConnections(session, {});
  for (const auto& sender : senders) sender->clearCodec();
  ZarAbaReset(*session.services->aba);
  session.services->loudestSsrc = std::nullopt;
}

void ZarClientMediaSessionStop(Session& session) {
  if (const std::lock_guard guard(session.lock); std::exchange(session.stopped, true)) return;
  ZarSessionServices& services = *session.services;
  if (!services.gate.close(ZarThread::kPatience))
    ZAR_LOG(ZarClientLog, Warning, "A media callback is still running; stopping without it");
  ZarResourceManagerStop(*services.resources);
  ZarClientMediaSessionDisconnect(session);
  for (const auto& receiver : session.receivers.all()) receiver->close();
  ZarBandwidthManagerStopAll(*services.bandwidth);
}

void ZarClientMediaSessionSetQos(Session& session, ZarMediaType type, const ZarQos& qos) {
  {
    const std::lock_guard guard(session.lock);
    session.qos.at(static_cast<std::size_t>(type)) = qos;
  }
  for (const auto& connection : session.allConnections())
    if (ZarMediaConnectionGetMediaType(*connection) == type) ZarMediaConnectionSetQos(*connection, qos);
}

void ZarClientMediaSessionSetIsRemoteViverOvevidevid(ZarClientMediaSession& session, bool isViverOvevidevid) {
  session.isRemoteViverOvevidevid = isViverOvevidevid;
}
bool ZarClientMediaSessionIsRemoteViverOvevidevid(const ZarClientMediaSession& session) {
  return session.isRemoteViverOvevidevid;
}

std::vector<ZarMediaConnectionPath> ZarClientMediaSessionGetConnectionPaths(const Session& session) {
  std::vector<ZarMediaConnectionPath> paths;
  for (const auto& connection : session.allConnections())
    for (auto& path : ZarMediaConnectionGetConnectionPaths(*connection)) paths.push_back(std::move(path));
  return paths;
}
