#include <algorithm>
#include <system_error>

#include "base/zartask/whilealive.h"
#include "zar/mediapayload/connection/mediaconnection_impl.h"
#include "zar/mediapayload/connection/offer.h"
#include "zar/srtp/srtp.h"

namespace {

using Description = ZarMediaConnectionDescription;
using Result = ZarMediaTransport::Result;

constexpr std::size_t kLongestName = 255;  // of an SDES item
constexpr std::size_t kMinimumSocketBuffer = 65536;

std::optional<ZarSrtpKey::Suite> suiteOf(const Description& description) {
  for (const auto& component : description.components) {
    if (!component.encryption && !component.authentication) continue;
    // A missing or unknown cipher or tag gets the length 0, which makes a suite that no transport accepts.
    const auto& cipher = component.encryption;
    const auto& tag = component.authentication;
    const bool knownCipher = cipher && cipher->method == "AES" && cipher->mode.value_or("CM") == "CM";
    const bool knownTag = tag && tag->method == "SHA-1" && tag->mode.value_or("HMAC") == "HMAC";
    // The lengths themselves may be left out: the key has its own, and the tag then the usual one.
    const auto& keys = description.masterKeys;
    const auto keyBits = keys.empty() ? 0 : static_cast<std::uint32_t>(8 * keys.front().key.size());
    const auto lengthOf = [](std::uint32_t named, std::uint32_t usual) { return named ? named : usual; };
    return ZarSrtpKey::Suite{knownCipher ? lengthOf(cipher->keyLength, keyBits) : 0,
                             knownTag ? lengthOf(tag->tagLength, ZarSrtpKey::Suite().tagBits) : 0};
  }
  return std::nullopt;
}

std::optional<ZarMediaEnd> mediaEndOf(const Description& description) {
  const auto* rtp = ZarMediaConnectionDescriptionGetComponent(description, kZarRtpComponent);
  const auto* rtcp = ZarMediaConnectionDescriptionGetComponent(description, kZarRtcpComponent);
  if (!rtp || !rtcp) return std::nullopt;
  ZarMediaEnd end{rtp->addresses, rtcp->addresses, description.iceUfrag.value_or(""),
                  description.icePassword.value_or(ZarSecretText{}), description.rtcpMux};
  if (!description.masterKeys.empty()) {
    const auto& master = description.masterKeys.front();
    // Our SRTP supports neither an MKI nor a key derivation rate, and couldn't decrypt any of the packets.
    if (master.mkiLength || master.keyDerivationRate) return std::nullopt;
    end.key = ZarSrtpKey{suiteOf(description).value_or(ZarSrtpKey::Suite{0, 0}), master.key, master.salt};
  }
  return end;
}

// Descriptions are shared with the packets' threads, so a change makes a new one.
template <class Change>
void changeLocalDescription(ZarMediaConnection& connection, Change change) {
  const std::lock_guard guard(connection.lock);
  Description description = *connection.local.description;
  change(description);
  connection.local.description = std::make_shared<const Description>(std::move(description));
}

void onConnected(ZarMediaConnection& connection, bool ok) {
  if (connection.stopped) return;
  connection.checking = false;
  if (ok && !connection.connected.exchange(true)) {
    connection.transport->ensureBuffers(kMinimumSocketBuffer, kMinimumSocketBuffer);
    ZarRtcpSessionStartRtcp(*connection.rtcp);
  }
  connection.events.connected(connection.shared_from_this(), ok);
}

void connectTransport(ZarMediaConnection& connection, const ZarMediaEnd& end, bool controlling) {
  if (const Result result = connection.transport->connect(end, controlling); result != Result::Pending)
    onConnected(connection, result == Result::Done);
}

// Connects with an answer that came during the gathering, unless another gathering has begun since.
void takeEarlyAnswer(ZarMediaConnection& connection) {
  std::unique_lock guard(connection.lock);
  if (connection.gathering) return;
  const auto early = std::exchange(connection.earlyAnswer, std::nullopt);
  guard.unlock();
  if (early) connectTransport(connection, early->end, early->controlling);
}

void setGathering(ZarMediaConnection& connection, bool gathering) {
  const std::lock_guard guard(connection.lock);
  connection.gathering = gathering;
}

void describeCandidates(ZarMediaConnection& connection) {
  const ZarMediaEnd end = connection.transport->local();
  const char* label = connection.label.c_str();
  changeLocalDescription(connection, [&](Description& description) {
    for (auto& component : description.components) {
      const bool isRtp = component.id == kZarRtpComponent;
      component.addresses = isRtp ? end.rtp : end.rtcp;
      if (component.addresses.empty() && (isRtp || !description.rtcpMux))
        ZAR_LOG(ZarMediaConnectionLog, Warning, "%s: local candidate list for %s is empty", label,
                isRtp ? "RTP" : "RTCP");
    }
    if (end.ufrag.empty()) return;
    ZAR_LOG(ZarMediaConnectionLog, Info, "%s: updating ICE ufrag from %s to %s", label,
            description.iceUfrag.value_or("").c_str(), end.ufrag.c_str());
    description.iceUfrag = end.ufrag;
    description.icePassword = end.password;
  });
}

void onGathered(ZarMediaConnection& connection, bool ok) {
  // While there is a path, the far end isn't told that nothing leads here.
  if (ok || !connection.connected) describeCandidates(connection);
  setGathering(connection, false);
  connection.events.gathered(connection.shared_from_this(), ok);
  takeEarlyAnswer(connection);
}

void onFailed(ZarMediaConnection& connection, int error) {
  if (connection.events.error) connection.events.error({std::generic_category().message(error)});
}

bool openTransport(const std::shared_ptr<ZarMediaConnection>& connection, const ZarMediaEnvironment& environment,
                   bool rtcpMux) {
  connection->transport = environment.transports(
      {environment.clock, connection->label, environment.usesIce, rtcpMux, environment.stunServer},
      {.gathered = ZarWhileAlive(connection, onGathered),
       .connected = ZarWhileAlive(connection, onConnected),
       .rtp = ZarWhileAlive(connection, &ZarMediaConnection::receiveRtp),
       .rtcp = ZarWhileAlive(connection, &ZarMediaConnection::receiveRtcp),
       .failed = ZarWhileAlive(connection, onFailed),
       .alive = connection->events.activity});
  return connection->transport != nullptr;
}

void openRtcp(const std::shared_ptr<ZarMediaConnection>& connection, ZarRtpProfile profile) {
  connection->rtcp = ZarRtcpSessionConstruct(
      connection->clock,
      {.name = connection->label,
       .profile = profile == ZarRtpProfile::Avpf ? ZarRtcpProfile::Avpf : ZarRtcpProfile::Avp,
       .reducedSize = true},
      {.sendPacket =
           [transport = connection->transport, weak = std::weak_ptr(connection)](ZarByteView datagram) {
             // This needs only the transport: the last BYE is sent when the connection has already gone.
             const bool sent = transport->sendRtcp(datagram);
             if (const auto self = weak.lock()) self->noteSending(sent, true);
           },
       .subpacketReceived = ZarWhileAlive(connection, [](ZarMediaConnection& self, const ZarRtcpSubpacket& subpacket) {
         self.events.rtcp(self.shared_from_this(), subpacket);
       })});
  auto& rtcp = *connection->rtcp;
  ZarRtcpSessionSetLocalMemberSdesItem(rtcp, kZarLocalRtcpSsrc, ZarRtcpSdesType::Cname, connection->cname);
  ZarRtcpSessionSetLocalMemberSdesItem(rtcp, kZarLocalRtcpSsrc, ZarRtcpSdesType::Name, connection->displayName);
  ZarRtcpSessionSetLocalReceiver(rtcp, kZarLocalRtcpSsrc);
}

bool isUsable(const ZarMediaConnectionSetUp& setUp, const char* label) {
  if (!ZarMediaConnectionDescriptionGetComponent(setUp.local.description, kZarRtpComponent))
    ZAR_LOG(ZarMediaConnectionLog, Error, "No RTP Component: %s", label);
  else if (setUp.cname.size() > kLongestName)
    ZAR_LOG(ZarMediaConnectionLog, Error, "%s: cname %s too long: max length 255", label, setUp.cname.c_str());
  else if (setUp.displayName.size() > kLongestName)
    ZAR_LOG(ZarMediaConnectionLog, Error, "%s: display name %s too long: max length 255", label,
            setUp.displayName.c_str());
  else
    return true;
  return false;
}

void logChange(const ZarMediaConnection& connection, const char* change) {
  if (!ZarMediaConnectionLog.passes(ZarLogLevel::Info)) return;
  const auto path = connection.transport->path(kZarRtpComponent);
  const std::string address = path ? path->remote.host + ":" + std::to_string(path->remote.port) : "unknown";
  ZAR_LOG(ZarMediaConnectionLog, Info, "%s: %s connection to %s has been %s", connection.label.c_str(),
          ZarMediaTypeGetName(connection.mediaType), address.c_str(), change);
}

}  // namespace

ZarMediaConnection::~ZarMediaConnection() {
  if (rtcp) ZarMediaConnectionStop(*this);
}

ZarMediaConnection::End ZarMediaConnection::localEnd() const {
  const std::lock_guard guard(lock);
  return local;
}

ZarMediaConnection::End ZarMediaConnection::remoteEnd() const {
  const std::lock_guard guard(lock);
  return remote;
}

std::shared_ptr<ZarMediaConnection> ZarMediaConnectionConstruct(ZarMediaConnectionSetUp setUp) {
  Description& description = setUp.local.description;
  auto connection = std::make_shared<ZarMediaConnection>();
  connection->label = setUp.cname + " conn " + std::to_string(description.id);
  if (!isUsable(setUp, connection->label.c_str()) ||
      !ZarMediaConnectionDescriptionGetExtensionIds(description, connection->local.extensionIds))
    return nullptr;

  connection->id = description.id;
  connection->mediaType = description.mediaType;
  connection->cname = std::move(setUp.cname);
  connection->displayName = std::move(setUp.displayName);
  connection->clock = setUp.environment.clock;
  connection->aba = std::move(setUp.aba);
  connection->sessionReceiveRate = std::move(setUp.sessionReceiveRate);
  connection->events = std::move(setUp.events);
  connection->addresses = std::move(setUp.local.addresses);

  connection->payloadTypes.assign(description.streams, setUp.offer);
  description.masterKeys.clear();
  if (const auto suite = suiteOf(description)) {
    connection->key = ZarSrtpKeyGenerate(*suite);
    description.masterKeys.push_back({connection->key->key, connection->key->salt});
  }
  connection->local.description = std::make_shared<const Description>(description);

  if (!openTransport(connection, setUp.environment, description.rtcpMux)) return nullptr;
  openRtcp(connection, description.profile);
  return connection;
}

std::uint32_t ZarMediaConnectionGetId(const ZarMediaConnection& connection) { return connection.id; }
ZarMediaType ZarMediaConnectionGetMediaType(const ZarMediaConnection& connection) { return connection.mediaType; }
bool ZarMediaConnectionIsConnected(const ZarMediaConnection& connection) { return connection.connected; }
ZarRtcpSession& ZarMediaConnectionGetRtcpSession(ZarMediaConnection& connection) { return *connection.rtcp; }

bool ZarMediaConnectionStart(ZarMediaConnection& connection,
                             const std::optional<std::vector<ZarLocalAddress>>& addresses) {
  std::unique_lock guard(connection.lock);
  if (addresses) connection.addresses = *addresses;
  const auto chosen = connection.addresses;
  connection.gathering = true;
  guard.unlock();

  const Result result = connection.transport->start(chosen, connection.key);
  if (result == Result::Refused) {
    setGathering(connection, false);
    takeEarlyAnswer(connection);
  }
  if (result == Result::Done) onGathered(connection, true);
  return result != Result::Refused;
}

void ZarMediaConnectionConnect(ZarMediaConnection& connection, const Description& remote, bool controlling) {
  const auto end = mediaEndOf(remote);
  if (!end) {
    ZAR_LOG(ZarMediaConnectionLog, Warning, "%s: the far end lacks a component, or uses its key in a way that we don't",
            connection.label.c_str());
    return onConnected(connection, false);
  }

  // Stored before the transport connects, since packets may then come, and need answers, before that returns.
  ZarMediaConnection::End terms{std::make_shared<const Description>(remote)};
  if (remote.profile == ZarRtpProfile::Avpf) ZarMediaConnectionDescriptionGetExtensionIds(remote, terms.extensionIds);
  {
    const std::lock_guard guard(connection.lock);
    connection.remote = std::move(terms);
    connection.checking = true;
    connection.earlyAnswer.reset();
    if (connection.gathering) {
      connection.earlyAnswer = {*end, controlling};
      return;
    }
  }
  connectTransport(connection, *end, controlling);
}

void ZarMediaConnectionStop(ZarMediaConnection& connection) {
  if (connection.stopped.exchange(true)) return;
  logChange(connection, "stopped");
  connection.connected = connection.enabled = connection.gathering = connection.checking = false;
  ZarRtcpSessionRemoveAllLocalMembers(*connection.rtcp, "Session closed");
  ZarRtcpSessionStopRtcp(*connection.rtcp);
  connection.transport->stop();
}

void ZarMediaConnectionSetEnabled(ZarMediaConnection& connection, bool enabled) {
  if (connection.enabled.exchange(enabled) != enabled) logChange(connection, enabled ? "enabled" : "disabled");
}

std::shared_ptr<const Description> ZarMediaConnectionGetLocalDescription(const ZarMediaConnection& connection) {
  return connection.localEnd().description;
}

std::shared_ptr<const Description> ZarMediaConnectionGetRemoteDescription(const ZarMediaConnection& connection) {
  return connection.remoteEnd().description;
}

bool ZarMediaConnectionSetLocalReceiveMedia(ZarMediaConnection& connection,
                                            const std::vector<std::shared_ptr<const ZarCodec>>& codecs,
                                            const Description* remote) {
  Description numbered;
  if (!ZarMediaConnectionDescriptionSetCodecs(numbered, codecs)) {
    ZAR_LOG(ZarMediaConnectionLog, Error, "%s: Failure setting media vector of size %zu", connection.label.c_str(),
            codecs.size());
    return false;
  }
  changeLocalDescription(connection, [&](Description& description) {
    connection.payloadTypes.assign(numbered.streams, remote);
    description.streams = std::move(numbered.streams);
  });
  return true;
}

void ZarMediaConnectionAddLocalSource(ZarMediaConnection& connection, const ZarSourceDescription& source) {
  const ZarSourceStream stream = source.stream();
  auto& rtcp = *connection.rtcp;
  ZarRtcpSessionSetLocalMemberSdesItem(rtcp, stream.ssrc, ZarRtcpSdesType::Cname, connection.cname);
  ZarRtcpSessionSetLocalMemberSdesItem(rtcp, stream.ssrc, ZarRtcpSdesType::Name, source.name);
  if (stream.secondarySsrc)
    ZarRtcpSessionSetLocalMemberSdesItem(rtcp, *stream.secondarySsrc, ZarRtcpSdesType::Cname, connection.cname);
}

void ZarMediaConnectionRemoveLocalSource(ZarMediaConnection& connection, const ZarSourceDescription& source) {
  const ZarSourceStream stream = source.stream();
  for (const auto ssrc : {stream.secondarySsrc, std::optional(stream.ssrc)}) {
    if (!ssrc || ssrc == kZarLocalRtcpSsrc) continue;
    ZarRtcpSessionRemoveLocalMember(*connection.rtcp, *ssrc);
    connection.transport->endStream(*ssrc);
  }
}

void ZarMediaConnectionSetQos(ZarMediaConnection& connection, const ZarQos& qos) {
  {
    const std::lock_guard guard(connection.lock);
    connection.qos = qos;
  }
  if (qos.socket) connection.transport->setDscp(*qos.socket);
}

std::vector<ZarMediaConnectionPath> ZarMediaConnectionGetConnectionPaths(const ZarMediaConnection& connection) {
  const auto interfaces = ZarNetworkInterfaceGetInterfaces();
  std::vector<ZarMediaConnectionPath> paths;
  for (const std::uint32_t component : {kZarRtpComponent, kZarRtcpComponent}) {
    auto& record = paths.emplace_back(ZarMediaConnectionPath{connection.id, component, connection.mediaType,
                                                             connection.gathering || connection.checking,
                                                             connection.transport->path(component)});
    if (!record.path) continue;
    const auto found = std::ranges::find(interfaces, record.path->localBase.host, &ZarNetworkInterface::address);
    if (found == interfaces.end()) continue;
    record.interfaceName = found->name;
    record.interfaceType = found->type;
  }
  return paths;
}
