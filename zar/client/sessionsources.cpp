#include "zar/client/mediasession_impl.h"

namespace {

using Session = ZarClientMediaSession;

// A video decoder holds several pictures, so one whose source has fallen silent while others go on is given up.
constexpr std::chrono::seconds kDecoderExpiry{5};

std::shared_ptr<ZarEncoder> findEncoder(const Session& session, const std::string& sourceId) {
  const auto sender = session.senders.find(sourceId);
  return sender ? sender->status().encoder : nullptr;
}

/// Over the video decoders.
std::uint32_t averageDecodeFactor(const Session& session) {
  std::uint64_t sum = 0, count = 0;
  for (const auto& receiver : session.receivers.all()) {
    const std::uint32_t factor = receiver->decodeFactor();
    sum += factor;
    count += factor != 0;
  }
  return count == 0 ? 0 : static_cast<std::uint32_t>(sum / count);
}

ZarResourceManagerSnapshot snapshot(Session& session) {
  ZarResourceManagerSnapshot snapshot{.decodeFactor = averageDecodeFactor(session),
                                      .receiveEstimate = ZarAbaGetReceiveRate(*session.services->aba)};
  for (const auto& sender : session.senders.all()) {
    const auto status = sender->status();
    const auto state = status.encoder ? status.encoder->state() : ZarEncoder::State{};
    snapshot.senders.push_back({sender->description().id, sender->description().type, status.started,
                                status.targetBitRate, state.current, state.maximum, state.cpuFactor});
  }
  return snapshot;
}

std::optional<std::uint32_t> estimateKbps(Session& session, const std::string& sourceId, std::uint32_t width,
                                          std::uint32_t height, double framesPerSecond) {
  const auto encoder = findEncoder(session, sourceId);
  return encoder ? std::optional(encoder->estimateKbps(width, height, framesPerSecond)) : std::nullopt;
}

void setUpPace(Session& session, const ZarPaceSetUp& setUp) {
  if (const auto encoder = findEncoder(session, setUp.sourceId)) encoder->setUpPace(setUp);
}

void setShowRequest(Session& session, const std::string& sourceId, const ZarShowRequest& request) {
  if (const auto sender = session.senders.find(sourceId)) sender->setShowRequest(request);
}

void setEnabled(Session& session, ZarClientSender& sender, bool enabled) {
  if (!sender.setEnabled(enabled)) return;
  session.recountUse();
  session.reallocateBandwidth();
}

}  // namespace

ZarResourceManagerSession Session::resourceManagerInterface() {
  return {bound(snapshot), bound(estimateKbps), bound(setUpPace), bound(setShowRequest)};
}

void Session::recountUse() {
  const std::lock_guard guard(lock);
  std::array<unsigned, kZarClassCount> use{};
  std::vector<Connection> used;
  for (const auto& sender : senders.all()) {
    const auto status = sender->status();
    if (!status.enabled) continue;
    if (status.tolerance) ++use[*status.tolerance];
    used.push_back(status.connection);
  }
  for (std::size_t i = 0; i < kZarClassCount; ++i) {
    if (use[i] > shaperUse[i]) ZarBandwidthManagerIncrementCount(*services->bandwidth, i, use[i] - shaperUse[i]);
    if (use[i] < shaperUse[i]) ZarBandwidthManagerDecrementCount(*services->bandwidth, i, shaperUse[i] - use[i]);
  }
  shaperUse = use;
  for (const auto& entry : connections)
    ZarMediaConnectionSetEnabled(*entry.connection, std::ranges::find(used, entry.connection) != used.end());
}

void Session::rehomeSenders() {
  for (const auto& sender : senders.all()) {
    const Connection present = sender->status().connection;
    std::unique_lock guard(lock);
    if (std::ranges::find(connections, present, &Entry::connection) != connections.end()) continue;
    const Connection next = findConnection(sender->description().type);
    guard.unlock();
    if (!next) {
      ZAR_LOG(ZarClientLog, Warning, "No matching media connection found for source type %s",
              ZarSourceTypeGetName(sender->description().type));
      continue;
    }
    ZarMediaConnectionAddLocalSource(*next, sender->description());
    sender->setConnection(next);
  }
  recountUse();
}

void Session::expireDecoders() {
  std::vector<std::pair<std::shared_ptr<ZarClientReceiver>, ovra5::Clock::Time>> pictures;
  ovra5::Clock::Time newest{};
  for (auto& receiver : receivers.all()) {
    const auto last = receiver->lastPacketTime();
    if (!last || ZarSourceTypeGetMediaKind(receiver->description().type) != ZarMediaKind::Video) continue;
    newest = std::max(newest, *last);
    pictures.emplace_back(std::move(receiver), *last);
  }
  for (const auto& [receiver, last] : pictures) {
    const std::chrono::duration<double> age = newest - last;
    if (age <= kDecoderExpiry) continue;
    const auto codec = receiver->codec();
    ZAR_LOG(ZarClientLog, Info,
            "Destroying decoder for source %s (%s): last packet was %.9f s ago, older than decoder expiry time %.9f s.",
            receiver->description().id.c_str(), codec ? codec->name.c_str() : "", age.count(),
            std::chrono::duration<double>(kDecoderExpiry).count());
    receiver->clearDecoder();
  }
}

ZarSenderRegistration ZarClientMediaSessionRegisterLocalSource(Session& session,
                                                               const ZarSourceDescription& description,
                                                               std::weak_ptr<ZarLocalSource> source) {
  // Added under the lock, so that `rehomeSenders` finds the sender if its connection is closed.
  std::unique_lock guard(session.lock);
  const auto connection = session.findConnection(description.type);
  if (!connection) return {ZarShareResult::NoConnection};
  auto sender = std::make_shared<ZarClientSender>(description, std::move(source), session.services, connection);
  if (!session.senders.insert(sender)) return {ZarShareResult::Duplicate};
  guard.unlock();
  ZarMediaConnectionAddLocalSource(*connection, description);
  return {ZarShareResult::Ok, std::move(sender)};
}

void ZarClientMediaSessionUnregisterLocalSource(Session& session, const std::string& sourceId) {
  const auto sender = session.senders.remove(sourceId);
  if (!sender) return;
  setEnabled(session, *sender, false);
  ZarMediaConnectionRemoveLocalSource(*sender->status().connection, sender->description());
  sender->clearCodec();
  session.services->report("SenderEnded", &ZarMediaHooks::senderEnded, sender->description());
}

void ZarClientMediaSessionEnableEncoder(Session& session, const std::string& sourceId,
                                        const std::optional<ZarShowRequest>& request) {
  const auto sender = session.senders.find(sourceId);
  if (!sender) return;
  ZarResourceManagerSetSourceShow(*session.services->resources, sourceId, request.value_or(ZarShowRequest{}));
  setEnabled(session, *sender, true);
}

void ZarClientMediaSessionDisableEncoder(Session& session, const std::string& sourceId) {
  if (const auto sender = session.senders.find(sourceId))
    setEnabled(session, *sender, false);
  else
    ZAR_LOG(ZarClientLog, Warning, "Cannot find a sender for source: %s", sourceId.c_str());
}

void ZarClientMediaSessionSetOpusSettings(Session& session, const ZarOpusSettings& settings) {
  const std::lock_guard guard(session.lock);
  session.opus = settings;
}

bool ZarClientMediaSessionSelectCodec(Session& session, ZarClientSender& sender, const ZarStreamEntry& codec,
                                      const ZarMediaConnectionDescription& remote) {
  if (!sender.selectCodec(codec, remote)) return false;
  if (const auto encoder = sender.status().encoder; encoder && codec.codec->name == "OPUS") {
    std::unique_lock guard(session.lock);
    const ZarOpusSettings opus = session.opus;
    guard.unlock();
    encoder->setOpus(opus.packetInterval, opus.packetLossPercentage, opus.bitrateMultiplier);
  }
  // A source that was shown before it had an encoder has no share of the bandwidth yet.
  session.reallocateBandwidth();
  return true;
}

void ZarClientMediaSessionSetLowLatency(Session& session, ZarClientSender& sender, bool on) {
  sender.setLowLatency(on);
  session.recountUse();
  session.reallocateBandwidth();  // the shaper that it now uses may have had no bandwidth
}

std::shared_ptr<ZarClientReceiver> ZarClientMediaSessionRegisterRemoteSource(Session& session,
                                                                             const ZarSourceDescription& description,
                                                                             std::weak_ptr<ZarRemoteSource> source) {
  if (const std::lock_guard guard(session.lock); !session.findConnection(description.type)) {
    ZAR_LOG(ZarClientLog, Error, "Cannot find a matching media connection for sourceType: %s",
            ZarSourceTypeGetName(description.type));
    return nullptr;
  }
  auto receiver = std::make_shared<ZarClientReceiver>(description, std::move(source), session.services);
  return session.receivers.insert(receiver) ? receiver : nullptr;
}

void ZarClientMediaSessionUnregisterRemoteSource(Session& session, const std::string& sourceId) {
  const auto receiver = session.receivers.remove(sourceId);
  if (!receiver) return;
  receiver->close();
  session.services->report("ReceiverEnded", &ZarMediaHooks::receiverEnded, receiver->description());
}
