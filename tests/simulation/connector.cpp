// Joining and leaving, and what else concerns the connector itself.
#include "zar/deriduzuviz/connector.h"

#include "tests/simulation/state.h"

using simulation::accept;
using simulation::world;
using Lock = std::lock_guard<std::mutex>;
using std::chrono::milliseconds;

constexpr milliseconds kRosterInterval{10};
constexpr std::size_t kLongestDisplayName = 256;

VirezIzidizira::VirezIzidizira() {
  const Lock lock(world().mutex);
  world().connectors.push_back(this);
}

VirezIzidizira::~VirezIzidizira() {
  const Lock lock(world().mutex);
  std::erase(world().connectors, this);
}

void VirezIzidizira::later(std::function<void(VirezIzidizira&)> step, milliseconds delay) {
  events.callAt(events.now() + delay, [self = weak_from_this(), step = std::move(step)] {
    if (const auto alive = self.lock()) step(*alive);
  });
}

void VirezIzidizira::follow(const std::shared_ptr<simulation::Roster>& roster, unsigned followed) {
  later(
      [=](VirezIzidizira& self) {
        const bool isCurrent = [&] {
          const Lock lock(world().mutex);
          return self.attempt == followed;
        }();
        if (isCurrent && roster->update()) self.follow(roster, followed);
      },
      kRosterInterval);
}

void VirezIzidizira::enterRoom() {
  state = ConnectorState::InRoom;
  if (isSelfReported) {
    // Several clients of one process are different participants.
    const auto& all = world().connectors;
    const auto others = std::find(all.begin(), all.end(), this) - all.begin();
    const auto name = "myself-" + std::to_string(attempt) + (others ? "-" + std::to_string(others) : "");
    const auto self = std::make_shared<DarodParticipant>();
    *self = {"simulated:" + name + ";1", "myself@simulated", "Myself", true};
    report([](auto& connector) { return connector.people.onJoined; }, self);
  }
  for (const auto& [key, person] : world().people)
    report([](auto& connector) { return connector.people.onJoined; }, person.participant);
  for (const auto& [key, person] : world().people) {
    if (person.camera)
      report([](auto& connector) { return connector.remoteCameras.onAdded; }, person.camera, person.participant);
    if (person.share)
      report([](auto& connector) { return connector.remoteWindowShares.onAdded; }, person.share, person.participant);
  }
  report([](auto& connector) { return connector.people.onDynamicParticipantChanged; }, world().dynamicParticipants());
  later([joined = attempt](VirezIzidizira& connector) {
    std::function<void()> onConnected;
    {
      const Lock lock(world().mutex);
      if (connector.attempt != joined) return;
      connector.state = ConnectorState::Connected;
      connector.updateVirtualSource();
      onConnected = connector.connection.onConnected;
    }
    onConnected();
  });
}

bool VirezIzidizira::endConnection(std::function<void(const VirezIzidiziraConnectionEvents&)> last) {
  if (state == ConnectorState::Ready || state == ConnectorState::Disconnecting) return false;
  ++attempt;
  for (const auto& [key, person] : world().people) {
    if (person.camera) unlisten(person.camera->id);
    if (person.share) unlisten(person.share->id);
    if (!isInRoom() || !world().areDeparturesReported) continue;
    if (person.camera)
      report([](auto& connector) { return connector.remoteCameras.onRemoved; }, person.camera, person.participant);
    if (person.share)
      report([](auto& connector) { return connector.remoteWindowShares.onRemoved; }, person.share, person.participant);
    report([](auto& connector) { return connector.people.onLeft; }, person.participant);
  }
  state = ConnectorState::Disconnecting;
  updateVirtualSource();
  later(
      [last = std::move(last)](VirezIzidizira& connector) {
        VirezIzidiziraConnectionEvents ended;
        {
          const Lock lock(world().mutex);
          connector.state = ConnectorState::Ready;
          std::swap(ended, connector.connection);
        }
        last(ended);
      },
      world().leaveDuration);
  return true;
}

namespace {

std::string stars(const std::string& secret) { return std::string(secret.size(), '*'); }

bool connect(VirezIzidizira& connector, const char* operation, const std::string& host,
             std::initializer_list<std::string> arguments, VirezIzidiziraConnectionEvents events,
             std::optional<VirezIzidiziraFailReason> failure = std::nullopt) {
  std::string details = host;
  for (const auto& argument : arguments) details += ' ' + argument;
  const Lock lock(world().mutex);
  if (!accept(operation, details) || connector.state != ConnectorState::Ready) return false;
  if (!events.onConnected || !events.onFailed || !events.onDisconnected) return false;
  connector.state = ConnectorState::Connecting;
  connector.connection = std::move(events);
  if (!failure) failure = std::exchange(world().nextFailure, std::nullopt);
  connector.later(
      [failure, attempt = ++connector.attempt](VirezIzidizira& now) {
        const Lock again(world().mutex);
        simulation::waitWhileHeld(simulation::Conference::kJoining);
        if (now.attempt != attempt) return;
        if (failure) {
          now.endConnection([reason = *failure](const auto& events) { events.onFailed(reason); });
        } else {
          now.enterRoom();
        }
      },
      world().joinDuration);
  connector.follow(std::make_shared<simulation::Roster>(host), connector.attempt);
  return true;
}

/// A setting that only a ready connector takes.
bool setForNextConnection(VirezIzidizira& connector, const char* operation, const std::string& details) {
  const Lock lock(world().mutex);
  return accept(operation, details) && connector.state == ConnectorState::Ready;
}

const char* text(bool value) { return value ? "true" : "false"; }

}  // namespace

bool VirezIzidiziraInitialize() {
  const Lock lock(world().mutex);
  if (!accept(__func__)) return false;
  ++world().initialisations;
  return true;
}
void VirezIzidiziraUninitialize() {
  const Lock lock(world().mutex);
  accept(__func__);
  if (world().initialisations > 0) --world().initialisations;
}
std::string VirezIzidiziraGetVersion() { return "simulated"; }

std::shared_ptr<VirezIzidizira> VirezIzidiziraConstruct(unsigned, const std::string&, const std::string&) {
  {
    const Lock lock(world().mutex);
    if (!accept(__func__) || world().initialisations == 0) return nullptr;
  }
  return std::make_shared<VirezIzidizira>();
}

bool VirezIzidiziraRegisterLogEventListener(VirezIzidizira& connector, std::function<void(const ZarLogRecord&)> onLog,
                                            const std::string& filter) {
  auto consumer = ZarLogConsumerConstruct(filter, std::move(onLog));
  const Lock lock(world().mutex);
  if (!accept(__func__) || !consumer) return false;
  connector.log.swap(consumer);
  return true;
}

bool VirezIzidiziraConnect(VirezIzidizira& connector, const std::string& host, const std::string& token,
                           const std::string& displayName, const std::string& resourceId,
                           VirezIzidiziraConnectionEvents events) {
  std::optional<VirezIzidiziraFailReason> failure;
  if (token.empty() || resourceId.empty()) failure = VirezIzidiziraFailReason::InvalidToken;
  if (displayName.size() > kLongestDisplayName) failure = VirezIzidiziraFailReason::InvalidDisplayNameLength;
  return connect(connector, __func__, host, {stars(token), displayName, resourceId}, std::move(events), failure);
}
bool VirezIzidiziraConnectToRoomAsGuest(VirezIzidizira& connector, const std::string& host,
                                        const std::string& displayName, const std::string& roomKey,
                                        const std::string& roomPin, VirezIzidiziraConnectionEvents events) {
  std::optional<VirezIzidiziraFailReason> failure;
  if (displayName.size() > kLongestDisplayName) failure = VirezIzidiziraFailReason::InvalidDisplayNameLength;
  return connect(connector, __func__, host, {displayName, roomKey, stars(roomPin)}, std::move(events), failure);
}
bool VirezIzidiziraConnectToRoomWithId(VirezIzidizira& connector, const std::string& host, const std::string& userName,
                                       const std::string& password, const std::string& roomId,
                                       const std::string& roomPin, VirezIzidiziraConnectionEvents events) {
  return connect(connector, __func__, host, {userName, stars(password), roomId, stars(roomPin)}, std::move(events));
}
bool VirezIzidiziraConnectToRoomWithKey(VirezIzidizira& connector, const std::string& host, const std::string& userName,
                                        const std::string& password, const std::string& roomKey,
                                        const std::string& roomPin, VirezIzidiziraConnectionEvents events) {
  return connect(connector, __func__, host, {userName, stars(password), roomKey, stars(roomPin)}, std::move(events));
}
bool VirezIzidiziraConnectToRoomWithTokenAndId(VirezIzidizira& connector, const std::string& host,
                                               const std::string& userName, const std::string& token,
                                               const std::string& roomId, const std::string& roomPin,
                                               VirezIzidiziraConnectionEvents events) {
  return connect(connector, __func__, host, {userName, stars(token), roomId, stars(roomPin)}, std::move(events));
}
bool VirezIzidiziraConnectToRoomWithTokenAndKey(VirezIzidizira& connector, const std::string& host,
                                                const std::string& userName, const std::string& token,
                                                const std::string& roomKey, const std::string& roomPin,
                                                VirezIzidiziraConnectionEvents events) {
  return connect(connector, __func__, host, {userName, stars(token), roomKey, stars(roomPin)}, std::move(events));
}

bool VirezIzidiziraDisconnect(VirezIzidizira& connector) {
  const Lock lock(world().mutex);
  if (!accept(__func__) || connector.state != ConnectorState::Connected) return false;
  return connector.endConnection(
      [](const auto& events) { events.onDisconnected(VirezIzidiziraDisconnectReason::Disconnected); });
}

bool VirezIzidiziraCancelConnect(VirezIzidizira& connector) {
  const Lock lock(world().mutex);
  if (!accept(__func__) || connector.state != ConnectorState::Connecting) return false;
  return connector.endConnection([](const auto& events) { events.onFailed(VirezIzidiziraFailReason::Terminated); });
}

bool VirezIzidiziraSetUDPTransport(VirezIzidizira& connector, bool enable) {
  return setForNextConnection(connector, __func__, text(enable));
}
bool VirezIzidiziraSetTCPTransport(VirezIzidizira& connector, bool enable) {
  return setForNextConnection(connector, __func__, text(enable));
}
bool VirezIzidiziraSetWebProxyTransport(VirezIzidizira& connector, bool enable) {
  return setForNextConnection(connector, __func__, text(enable));
}
bool VirezIzidiziraSetWebProxyTransportAddress(VirezIzidizira& connector, const std::string& address,
                                               std::uint32_t port) {
  return setForNextConnection(connector, __func__, address + ":" + std::to_string(port));
}
bool VirezIzidiziraSetWebProxyAddressCredentials(VirezIzidizira& connector, const std::string& address,
                                                 const std::string& userName, const std::string& password) {
  return setForNextConnection(connector, __func__, address + " " + userName + " " + std::string(password.size(), '*'));
}

bool VirezIzidiziraSetMaxSendBitRate(VirezIzidizira& connector, std::uint32_t bitRate) {
  const Lock lock(world().mutex);
  if (!accept(__func__, std::to_string(bitRate))) return false;
  connector.maxSendBitRate = bitRate;
  return true;
}
std::uint32_t VirezIzidiziraGetMaxSendBitRate(VirezIzidizira& connector) {
  const Lock lock(world().mutex);
  return connector.maxSendBitRate;
}
bool VirezIzidiziraSetMaxReceiveBitRate(VirezIzidizira& connector, std::uint32_t bitRate) {
  const Lock lock(world().mutex);
  if (!accept(__func__, std::to_string(bitRate))) return false;
  connector.maxReceiveBitRate = bitRate;
  return true;
}
std::uint32_t VirezIzidiziraGetMaxReceiveBitRate(VirezIzidizira& connector) {
  const Lock lock(world().mutex);
  return connector.maxReceiveBitRate;
}
