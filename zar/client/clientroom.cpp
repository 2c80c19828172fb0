#include "zar/client/clientroom_impl.h"

ZarRoom::~ZarRoom() {
  close();
  membership->terminate(this);
  for (auto& peer : peers_) clearSources(peer);
}

bool ZarRoom::open(ZarRoomCallbacks callbacks) {
  callbacks_ = std::make_shared<const ZarRoomCallbacks>(std::move(callbacks));
  if (!ZarMediaOwner::open(Kind::Room, callbacks_)) return false;
  membershipWatchdog_ = constructWatchdog(ZarWatchdogKind::Membership);
  membership->setListener(std::static_pointer_cast<ZarRoom>(shared_from_this()));
  return true;
}

bool ZarRoom::enter(const std::optional<ZarSecretText>& pin) {
  if (const std::lock_guard guard(lock_); terminated_) return false;
  return membership->join(pin);
}

void ZarRoom::joined() {
  const ZarNotifier::Lock guard(work_, lock_);
  if (terminated_ || std::exchange(joined_, true)) return;
  ZarWatchdogStart(*membershipWatchdog_);
  queue([this] {
    entered_ = std::make_shared<ZarNoticeLink>(std::vector<ZarNotice>{}, [weak = weak_from_this(), this] {
      if (const auto alive = weak.lock()) ZarClientReport("RoomExited", callbacks_->exited, exitReason_);
    });
    ZarResourceManagerStart(ZarClientMediaSessionGetResourceManager(session()));
    if (const auto count = maxAudioSources()) membership->setMaxAudioSources(*count);
    ZarClientReport("RoomEntered", callbacks_->entered);
    for (auto& peer : peers_) announceParticipant(peer);
  });
}

void ZarRoom::left(ZarRoomExitReason reason) {
  const ZarNotifier::Lock guard(work_, lock_);
  step({Event::Disabled});
  if (!std::exchange(joined_, false)) return;
  ZarWatchdogStop(*membershipWatchdog_);
  queue([this, reason] {
    removeEverybody();
    ZarResourceManagerStop(ZarClientMediaSessionGetResourceManager(session()));
    exitReason_ = reason;
    entered_.reset();
  });
}

void ZarRoom::terminate() {
  {
    const ZarNotifier::Lock guard(work_, lock_);
    if (std::exchange(terminated_, true)) return;
    step({.event = Event::Disabled, .disabled = ZarRoomMediaDisableReason::SessionTerminated});
  }
  left(ZarRoomExitReason::Left);
  membership->terminate(this);
  inOrder([this] { ZarClientMediaSessionStop(session()); });
}

std::optional<std::uint32_t> ZarRoom::maxAudioSources() const {
  const std::lock_guard guard(lock_);
  return maxAudioSources_;
}

bool ZarRoom::setMaxAudioSources(std::uint32_t count) {
  {
    const std::lock_guard guard(lock_);
    maxAudioSources_ = count;
    if (!joined_) return true;
  }
  return membership->setMaxAudioSources(count);
}

bool ZarRoom::showSource(const ZarRemoteSource& source, const std::optional<ZarShowRequest>& request) {
  return membership->showSource(ZarRemoteSourceGetDescription(source)->id, request);
}

bool ZarRoom::stopSource(const ZarRemoteSource& source) {
  return membership->showSourceAutomatically(ZarRemoteSourceGetDescription(source)->id);
}

bool ZarRoom::hideSource(const ZarRemoteSource& source) {
  return membership->hideSource(ZarRemoteSourceGetDescription(source)->id);
}

bool ZarRoom::controlCamera(const ZarRemoteSource& source, const ZarXmppFeccCommands& commands) {
  const auto description = ZarRemoteSourceGetDescription(source);
  const auto& camera = description->cameraControl;
  if (!camera || camera->id.empty()) return false;
  const auto& participant = ZarRemoteParticipantGetIdentity(*ZarRemoteSourceGetParticipant(source));
  return membership->controlCamera(participant.id, camera->id, commands);
}

std::shared_ptr<ZarRoom> ZarRoomConstruct(std::shared_ptr<ZarUserMediaEndpoint> endpoint,
                                          std::shared_ptr<ZarRoomMembership> membership, ZarRoomCallbacks callbacks) {
  if (!endpoint || !membership) return nullptr;
  auto room = std::make_shared<ZarRoom>(std::move(endpoint), std::move(membership));
  return room->open(std::move(callbacks)) ? room : nullptr;
}

ZarRoomMembership& ZarRoomGetMembership(ZarRoom& room) { return *room.membership; }
ZarClientMediaSession& ZarRoomGetMediaSession(ZarRoom& room) { return room.session(); }

bool ZarRoomEnter(ZarRoom& room, const std::optional<ZarSecretText>& pin) { return room.enter(pin); }
void ZarRoomTerminate(ZarRoom& room) { room.terminate(); }

std::shared_ptr<ZarLocalSource> ZarRoomCreateLocalSource(ZarRoom& room, ZarLocalSourceSetUp setUp) {
  return room.createLocalSource(std::move(setUp));
}

std::vector<std::shared_ptr<ZarLocalSource>> ZarRoomGetLocalSources(const ZarRoom& room) { return room.localSources(); }

bool ZarRoomSetMaxAudioSources(ZarRoom& room, std::uint32_t count) { return room.setMaxAudioSources(count); }

void ZarRoomSetLocalAddresses(ZarRoom& room, std::vector<ZarLocalAddress> addresses) {
  room.setLocalAddresses(std::move(addresses));
}

void ZarRoomSetMaxReceiveBandwidth(ZarRoom& room, std::uint32_t bitsPerSecond) {
  if (ZarClientMediaSessionGetMaxReceiveBandwidth(room.session()) == bitsPerSecond) return;
  ZarClientMediaSessionSetMaxReceiveBandwidth(room.session(), bitsPerSecond);
  room.publishCapabilities();
}
