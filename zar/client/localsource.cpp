#include "zar/client/localsource.h"

#include <algorithm>
#include <mutex>

#include "zar/client/sender.h"
#include "zar/mediapayload/connection/payloadtypes.h"

struct ZarLocalSource : std::enable_shared_from_this<ZarLocalSource> {
  enum class State { Unshared, Sharing, Shared, Unsharing };

  ~ZarLocalSource() { ZAR_LOG(ZarClientLog, Info, "Destroying local source \"%s\"", description.name.c_str()); }

  std::shared_ptr<ZarClientSender> findSender() const {
    const std::lock_guard guard(lock);
    return sender.lock();
  }

  std::weak_ptr<ZarClientMediaSession> session;
  std::weak_ptr<ZarLocalSourceListener> listener;

  mutable std::mutex lock;
  State state = State::Unshared;
  bool unshareWanted = false;  // while it was still being shared
  ZarSourceDescription description;
  std::optional<ZarVideoSourceConstraints> constraints;
  std::weak_ptr<ZarClientSender> sender;  // the session holds it
  std::weak_ptr<void> userData;
  std::optional<std::uint32_t> maxEncodeBitRate;
};

namespace {

using State = ZarLocalSource::State;

ZarVideoSourceConstraints defaultConstraints() {
  using enum ZarVideoOperatingModeLevel;
  return {.operatingMode = ZarVideoOperatingMode{.c = High, .b = High, .s = Med}};
}

void logCodecs(ZarSourceType type, const ZarMediaConnectionDescription& remote) {
  if (!ZarCodecNegotiationLog.passes(ZarLogLevel::Info)) return;
  std::string list;
  for (const auto& [number, codec] : remote.streams) {
    list += std::to_string(number) + "/" + codec->name;
    if (type == ZAR_SOURCETYPE_InteractiveAudio) {
      list += "/" + std::to_string(codec->channels) + "/" + std::to_string(codec->clockRate) + "Hz";
      const char* separator = " b:";
      for (const auto& carried : codec->bound)
        list += std::exchange(separator, "/") +
                std::to_string(ZarMediaConnectionDescriptionFindNumber(remote, *carried).value_or(255));
    }
    list += ", ";
  }
  ZAR_LOG(ZarCodecNegotiationLog, Info, "List of %s codecs received: %s", ZarSourceTypeGetName(type), list.c_str());
}

bool selectCodec(ZarLocalSource& source, ZarClientSender& sender, const ZarMediaConnectionDescription& remote) {
  const ZarSourceType type = sender.description().type;
  logCodecs(type, remote);
  std::vector<std::shared_ptr<const ZarCodec>> codecs;
  for (const auto& entry : remote.streams)
    if (!ZarCodecIsRepair(*entry.codec) && entry.codec->kind == ZarSourceTypeGetMediaKind(type) &&
        ZarMediaConnectionDescriptionFindNumber(remote, *entry.codec))
      codecs.push_back(entry.codec);

  const auto session = source.session.lock();
  const auto listener = source.listener.lock();
  if (!session || !listener) return false;
  // The far end may list codecs for which we have no encoder, also as the most wanted.
  while (!codecs.empty()) {
    const std::size_t index = listener->selectCodec(source.shared_from_this(), codecs);
    const auto chosen = codecs.begin() + static_cast<std::ptrdiff_t>(index < codecs.size() ? index : 0);
    const ZarStreamEntry entry{*ZarMediaConnectionDescriptionFindNumber(remote, **chosen), *chosen};
    if (ZarClientMediaSessionSelectCodec(*session, sender, entry, remote)) return true;
    codecs.erase(chosen);
  }
  return false;
}

}  // namespace

std::shared_ptr<ZarLocalSource> ZarLocalSourceConstruct(ZarLocalSourceSetUp setUp,
                                                        std::weak_ptr<ZarClientMediaSession> session,
                                                        std::weak_ptr<ZarLocalSourceListener> listener) {
  auto source = std::make_shared<ZarLocalSource>();
  source->session = std::move(session);
  source->listener = std::move(listener);
  source->description.name = std::move(setUp.name);
  source->description.type = setUp.type;
  source->userData = std::move(setUp.userData);
  if (ZarSourceTypeGetMediaKind(setUp.type) != ZarMediaKind::Audio)
    source->constraints = std::move(setUp.constraints).value_or(defaultConstraints());
  ZAR_LOG(ZarClientLog, Info, "Created local source \"%s\"", source->description.name.c_str());
  return source;
}

ZarShareResult ZarLocalSourceShare(ZarLocalSource& source) {
  const auto self = source.shared_from_this();
  const auto session = source.session.lock();
  const auto listener = source.listener.lock();
  std::unique_lock guard(source.lock);
  if (!session || !listener || source.state != State::Unshared) return ZarShareResult::Failed;
  source.state = State::Sharing;
  source.unshareWanted = false;
  guard.unlock();

  const ZarSourceStream stream{listener->allocateId(), listener->allocateId()};
  guard.lock();
  source.description.id = std::to_string(stream.ssrc);
  source.description.streams = {stream};
  const ZarSourceDescription description = source.description;
  guard.unlock();

  const auto [result, sender] = ZarClientMediaSessionRegisterLocalSource(*session, description, self);
  guard.lock();
  if (!sender) {
    source.state = State::Unshared;
    guard.unlock();
    return result;
  }
  // Set before the listener's call, inside which the far end may answer: choosing a codec then needs the sender.
  source.sender = sender;
  sender->setMaxEncodeBitRate(source.maxEncodeBitRate);
  guard.unlock();
  listener->sourceShared(self);

  guard.lock();
  source.state = State::Shared;
  const bool undo = source.unshareWanted;
  guard.unlock();
  if (undo) ZarLocalSourceUnshare(source);
  return result;
}

void ZarLocalSourceUnshare(ZarLocalSource& source) {
  const auto self = source.shared_from_this();
  std::unique_lock guard(source.lock);
  source.unshareWanted = source.state == State::Sharing;
  if (source.state != State::Shared) return;
  source.state = State::Unsharing;
  source.sender.reset();
  const std::string id = source.description.id;
  guard.unlock();

  if (const auto session = source.session.lock()) ZarClientMediaSessionUnregisterLocalSource(*session, id);
  if (const auto listener = source.listener.lock()) listener->sourceUnshared(self);
  guard.lock();
  source.state = State::Unshared;
}

void ZarLocalSourceSetRemoteCodecs(ZarLocalSource& source, const std::vector<ZarMediaConnectionDescription>& remote) {
  const auto sender = source.findSender();
  if (!sender) return;
  const auto own = std::ranges::find(remote, ZarMediaConnectionGetId(*sender->status().connection),
                                     &ZarMediaConnectionDescription::id);
  // The source may have been unshared while the codec was being chosen.
  if (own == remote.end() || !selectCodec(source, *sender, *own) || source.findSender() != sender) sender->clearCodec();
}

ZarSendResult ZarLocalSourceSendFrame(ZarLocalSource& source, const ZarMediaFrame& frame) {
  const auto sender = source.findSender();
  return sender ? sender->encode(frame) : ZarSendResult::NotShared;
}

ZarSourceDescription ZarLocalSourceGetDescription(const ZarLocalSource& source) {
  const std::lock_guard guard(source.lock);
  return source.description;
}

void ZarLocalSourceSetAttributes(ZarLocalSource& source, ZarNameValuePairs attributes) {
  const std::lock_guard guard(source.lock);
  source.description.attributes = std::move(attributes);
}

void ZarLocalSourceSetAttribute(ZarLocalSource& source, const std::string& name, const std::string& value) {
  const std::lock_guard guard(source.lock);
  auto& attributes = source.description.attributes;
  const auto found = std::ranges::find(attributes, name, &ZarNameValuePair::name);
  (found == attributes.end() ? attributes.emplace_back() : *found) = {name, value};
}

void ZarLocalSourceSetProcessing(ZarLocalSource& source, std::string processing) {
  const std::lock_guard guard(source.lock);
  source.description.processing = std::move(processing);
}

void ZarLocalSourceSetProcessed(ZarLocalSource& source, bool processed) {
  const std::lock_guard guard(source.lock);
  source.description.processed = processed;
}

void ZarLocalSourceSetCameraControlCapabilities(ZarLocalSource& source,
                                                std::optional<ZarCameraControlCapabilities> capabilities) {
  const std::lock_guard guard(source.lock);
  source.description.cameraControl = std::move(capabilities);
}

std::optional<ZarVideoSourceConstraints> ZarLocalSourceGetConstraints(const ZarLocalSource& source) {
  const std::lock_guard guard(source.lock);
  auto constraints = source.constraints;
  if (constraints) {
    constraints->sourceId = source.description.id;
    constraints->userData = source.userData;
  }
  return constraints;
}

void ZarLocalSourceSetConstraints(ZarLocalSource& source, ZarVideoSourceConstraints constraints) {
  std::unique_lock guard(source.lock);
  if (!source.constraints) return;
  source.constraints = std::move(constraints);
  guard.unlock();
  if (const auto listener = source.listener.lock()) listener->constraintsUpdated(source.shared_from_this());
}

void ZarLocalSourceNotifyUpdated(ZarLocalSource& source) {
  if (const auto listener = source.listener.lock()) listener->sourceUpdated(source.shared_from_this());
}

void ZarLocalSourceSetMaxEncodeBitRate(ZarLocalSource& source, std::optional<std::uint32_t> bitsPerSecond) {
  std::unique_lock guard(source.lock);
  source.maxEncodeBitRate = bitsPerSecond;
  const auto sender = source.sender.lock();
  guard.unlock();
  if (sender) sender->setMaxEncodeBitRate(bitsPerSecond);
}

bool ZarLocalSourceSetLowLatency(ZarLocalSource& source, bool on) {
  const auto sender = source.findSender();
  const auto session = source.session.lock();
  if (sender && session) ZarClientMediaSessionSetLowLatency(*session, *sender, on);
  return sender && session;
}

std::optional<ZarClientSenderStatistics> ZarLocalSourceGetSenderStatistics(const ZarLocalSource& source) {
  const auto sender = source.findSender();
  return sender ? std::optional(sender->statistics()) : std::nullopt;
}

std::shared_ptr<ZarEncoder> ZarLocalSourceGetEncoder(const ZarLocalSource& source) {
  const auto sender = source.findSender();
  return sender ? sender->status().encoder : nullptr;
}

std::shared_ptr<void> ZarLocalSourceGetUserData(const ZarLocalSource& source) {
  const std::lock_guard guard(source.lock);
  return source.userData.lock();
}

void ZarLocalSourceSetUserData(ZarLocalSource& source, std::weak_ptr<void> userData) {
  const std::lock_guard guard(source.lock);
  source.userData = std::move(userData);
}
