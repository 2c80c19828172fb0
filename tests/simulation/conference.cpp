#include "tests/simulation/conference.h"

#include <algorithm>

#include "tests/simulation/state.h"

namespace simulation {
namespace {

constexpr std::size_t kRememberedCalls = 10000;
constexpr std::chrono::seconds kLongestHold{60};

/// Calls `f<Device>()` with the type that a kind has.
template <class F>
void withKind(DeviceKind kind, F f) {
  switch (kind) {
    case DeviceKind::Camera:
      return f.template operator()<DarodLocalCamera>();
    case DeviceKind::Microphone:
      return f.template operator()<DarodLocalMicrophone>();
    case DeviceKind::Speaker:
      return f.template operator()<DarodLocalSpeaker>();
    case DeviceKind::Monitor:
      return f.template operator()<DarodLocalMonitor>();
    case DeviceKind::Window:
      return f.template operator()<DarodLocalWindowShare>();
  }
}

template <class Device>
std::shared_ptr<Device> make(const std::string& id, const std::string& name) {
  auto device = std::make_shared<Device>();
  device->id = id;
  device->name = name;
  return device;
}

/// Replaces a person's camera or share and tells everybody who is in the meeting.
template <class Device>
void show(const std::string& key, std::shared_ptr<Device> Person::*what, const char* name, bool isOn,
          DarodRemoteDeviceEvents<Device> VirezIzidizira::*listener) {
  const std::lock_guard lock(world().mutex);
  const auto found = world().people.find(key);
  if (found == world().people.end() || static_cast<bool>(found->second.*what) == isOn) return;
  auto& device = found->second.*what;
  const auto shown = isOn ? make<Device>(key + "/" + name, found->second.participant->name + "'s " + name) : device;
  device = isOn ? shown : nullptr;
  for (auto* const connector : world().connectors) {
    if (!connector->isInRoom()) continue;
    if (!isOn) connector->unlisten(shown->id);
    connector->report([=](auto& self) { return isOn ? (self.*listener).onAdded : (self.*listener).onRemoved; }, shown,
                      found->second.participant);
  }
}

}  // namespace

World& world() {
  static World& theWorld = *new World;  // never destroyed: a connector may still be at work when the process ends
  return theWorld;
}

void World::reset() {
  of<DarodLocalCamera>() = {make<DarodLocalCamera>("camera-1", "Simulated camera")};
  of<DarodLocalMicrophone>() = {make<DarodLocalMicrophone>("microphone-1", "Simulated microphone")};
  of<DarodLocalSpeaker>() = {make<DarodLocalSpeaker>("speaker-1", "Simulated speaker")};
  of<DarodLocalMonitor>() = {make<DarodLocalMonitor>("monitor-1", "Simulated monitor")};
  of<DarodLocalWindowShare>() = {make<DarodLocalWindowShare>("1001", "Notes"),
                                 make<DarodLocalWindowShare>("1002", "Drawing")};
  people.clear();
  dynamicKeys.clear();
  refusals.clear();
  held.clear();
  released.notify_all();
  nextFailure.reset();
  joinDuration = leaveDuration = {};
  areDeparturesReported = true;
  calls.clear();
  receivedImage = {};
}

std::vector<std::shared_ptr<DarodParticipant>> World::dynamicParticipants() const {
  std::vector<std::shared_ptr<DarodParticipant>> list;
  for (const auto& key : dynamicKeys) {
    if (const auto found = people.find(key); found != people.end()) list.push_back(found->second.participant);
  }
  return list;
}

bool accept(const char* operation, const std::string& details) {
  auto& calls = world().calls;
  calls.push_back(details.empty() ? operation : operation + (" " + details));
  if (calls.size() > kRememberedCalls) calls.pop_front();
  waitWhileHeld(operation);
  int& refusals = world().refusals[operation];
  if (refusals == 0) return true;
  --refusals;
  return false;
}

void waitWhileHeld(const std::string& operation) {
  World& all = world();
  if (!all.held.contains(operation)) return;
  const auto entry = all.waiting.insert(operation);
  all.released.wait_for(all.mutex, kLongestHold, [&] { return !all.held.contains(operation); });
  all.waiting.erase(entry);
}

std::string describePictures(const std::string& deviceId, std::uint32_t width, std::uint32_t height,
                             std::chrono::nanoseconds interval) {
  return deviceId + " " + std::to_string(width) + "x" + std::to_string(height) + " " + std::to_string(interval.count());
}

Conference& Conference::instance() {
  static Conference conference;
  return conference;
}

void Conference::reset() {
  const std::lock_guard lock(world().mutex);
  world().reset();
}

void Conference::plugIn(DeviceKind kind, const std::string& id, const std::string& name) {
  withKind(kind, [&]<class Device>() {
    const std::lock_guard lock(world().mutex);
    auto& known = world().of<Device>();
    if (std::any_of(known.begin(), known.end(), [&](const auto& each) { return each->id == id; })) return;
    const auto device = make<Device>(id, name);
    known.push_back(device);
    for (auto* const connector : world().connectors) {
      auto& mine = connector->of<Device>();
      if (!mine.isListenedTo) continue;
      connector->report([](auto& self) { return self.template of<Device>().events.onAdded; }, device);
      if (!std::exchange(mine.isNextSelected, false)) continue;
      mine.selected = device;
      connector->report([](auto& self) { return self.template of<Device>().events.onSelected; }, device);
    }
  });
}

void Conference::resizeMonitor(const std::string& id, std::int32_t width, std::int32_t height) {
  const std::lock_guard lock(world().mutex);
  for (const auto& monitor : world().of<DarodLocalMonitor>()) {
    if (monitor->id != id) continue;
    monitor->rect = {0, 0, width, height};
    for (auto* const connector : world().connectors)
      connector->report([](auto& self) { return self.template of<DarodLocalMonitor>().events.onStateUpdated; }, monitor,
                        DarodDeviceState::Started);
  }
}

void Conference::unplug(DeviceKind kind, const std::string& id) {
  withKind(kind, [&]<class Device>() {
    const std::lock_guard lock(world().mutex);
    auto& known = world().of<Device>();
    const auto found = std::find_if(known.begin(), known.end(), [&](const auto& device) { return device->id == id; });
    if (found == known.end()) return;
    const auto device = *found;
    known.erase(found);
    // A share ends with its monitor or window. For the other kinds the stack selects one of the devices that are left.
    const bool isShare = kind == DeviceKind::Monitor || kind == DeviceKind::Window;
    const auto next = known.empty() || isShare ? nullptr : known.back();
    for (auto* const connector : world().connectors) {
      auto& mine = connector->of<Device>();
      if (!mine.isListenedTo) continue;
      connector->report([](auto& self) { return self.template of<Device>().events.onRemoved; }, device);
      if (mine.selected != device) continue;
      mine.selected = next;
      mine.isNextSelected = !next && !isShare;
      connector->report([](auto& self) { return self.template of<Device>().events.onSelected; }, next);
    }
  });
}

void Conference::join(const std::string& key, const std::string& name) {
  const std::lock_guard lock(world().mutex);
  if (world().people.contains(key)) return;
  const auto participant = std::make_shared<DarodParticipant>();
  *participant = {"simulated:" + key + ";1", key + "@simulated", name, false};
  world().people[key].participant = participant;
  for (auto* const connector : world().connectors) {
    if (connector->isInRoom()) connector->report([](auto& self) { return self.people.onJoined; }, participant);
  }
}

void Conference::leave(const std::string& key) {
  setCamera(key, false);
  setShare(key, false);
  const std::lock_guard lock(world().mutex);
  const auto gone = world().people.extract(key);
  if (!gone) return;
  for (auto* const connector : world().connectors) {
    if (connector->isInRoom())
      connector->report([](auto& self) { return self.people.onLeft; }, gone.mapped().participant);
  }
}

void Conference::setCamera(const std::string& key, bool isOn) {
  show(key, &Person::camera, "camera", isOn, &VirezIzidizira::remoteCameras);
}
void Conference::setShare(const std::string& key, bool isOn) {
  show(key, &Person::share, "screen", isOn, &VirezIzidizira::remoteWindowShares);
}

void Conference::setDynamicParticipants(const std::vector<std::string>& keys) {
  const std::lock_guard lock(world().mutex);
  world().dynamicKeys = keys;
  for (auto* const connector : world().connectors) {
    if (connector->isInRoom())
      connector->report([](auto& self) { return self.people.onDynamicParticipantChanged; },
                        world().dynamicParticipants());
  }
}

void Conference::muteMicrophone() {
  const std::lock_guard lock(world().mutex);
  for (auto* const connector : world().connectors) connector->isMicrophonePrivate = true;
}

std::vector<std::string> Conference::people() const {
  const std::lock_guard lock(world().mutex);
  std::vector<std::string> keys;
  for (const auto& [key, person] : world().people) keys.push_back(key);
  return keys;
}

void Conference::refuse(const std::string& operation, int times) {
  const std::lock_guard lock(world().mutex);
  world().refusals[operation] = times;
}

void Conference::failNextConnect(VirezIzidiziraFailReason reason) {
  const std::lock_guard lock(world().mutex);
  world().nextFailure = reason;
}

void Conference::dropConnection(VirezIzidiziraDisconnectReason reason) {
  const std::lock_guard lock(world().mutex);
  for (auto* const connector : world().connectors)
    connector->endConnection([reason](const auto& events) { events.onDisconnected(reason); });
}

void Conference::failConnection(VirezIzidiziraFailReason reason) {
  const std::lock_guard lock(world().mutex);
  for (auto* const connector : world().connectors)
    connector->endConnection([reason](const auto& events) { events.onFailed(reason); });
}

void Conference::setDurations(std::chrono::milliseconds joining, std::chrono::milliseconds leaving) {
  const std::lock_guard lock(world().mutex);
  world().joinDuration = joining;
  world().leaveDuration = leaving;
}

void Conference::hold(const std::string& operation) {
  const std::lock_guard lock(world().mutex);
  world().held.insert(operation);
}

void Conference::release(const std::string& operation) {
  const std::lock_guard lock(world().mutex);
  world().held.erase(operation);
  world().released.notify_all();
}

bool Conference::isHolding(const std::string& operation) const {
  const std::lock_guard lock(world().mutex);
  return world().waiting.contains(operation);
}

void Conference::setDeparturesReported(bool isReported) {
  const std::lock_guard lock(world().mutex);
  world().areDeparturesReported = isReported;
}

int Conference::connectors() const {
  const std::lock_guard lock(world().mutex);
  return static_cast<int>(world().connectors.size());
}

int Conference::connections() const {
  const std::lock_guard lock(world().mutex);
  const auto& all = world().connectors;
  return static_cast<int>(
      std::count_if(all.begin(), all.end(), [](const auto* each) { return each->state != ConnectorState::Ready; }));
}

std::vector<std::string> Conference::calls() const {
  const std::lock_guard lock(world().mutex);
  return {world().calls.begin(), world().calls.end()};
}

int Conference::count(const std::string& beginning) const {
  const auto all = calls();
  return static_cast<int>(
      std::count_if(all.begin(), all.end(), [&](const std::string& call) { return call.starts_with(beginning); }));
}

bool Conference::ownsPixel(const void* address) const {
  const std::lock_guard lock(world().mutex);
  const auto& all = world().pictures;
  return std::any_of(all.begin(), all.end(), [&](const auto& each) {
    const auto picture = each.lock();
    return picture && picture->owns(address);
  });
}

Conference::Image Conference::receivedImage() const {
  const std::lock_guard lock(world().mutex);
  return world().receivedImage;
}

}  // namespace simulation
