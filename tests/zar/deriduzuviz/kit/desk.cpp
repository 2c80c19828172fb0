/*
 * Gives tests an endpoint whose devices are synthetic and can be plugged in and out by name.
 * Plugging adds a device to a manager's list; the endpoint then reports it to the listeners set up
 * by listen, which write short lines into a journal and remember the device by its label. Tests
 * read those lines through reports, which also waits for the endpoint's notifier and report queue.
 * The listeners therefore have to be registered before add is used, as it waits for such a line.
 */
#include "tests/zar/deriduzuviz/kit/desk.h"

#include <future>

#include "platform/synthetic/picture.h"
#include "tests/kit/wait.h"
#include "zar/deriduzuviz/devices/host.h"
#include "zar/deriduzuviz/endpoint/endpoint_impl.h"

namespace test {
namespace {

using State = DarodDeviceState;
using Type = DarodDeviceType;

// sizeof counts the 17 characters and the closing null, so 18 are cut, which also takes the
// underscore after the prefix.
std::string nameOf(State state) {
  return std::string(DarodDeviceStateToString(state)).substr(sizeof "DAROD_DEVICESTATE");
}

// A name absent from the map is ignored, so unplug can try every kind in turn. The entry stays in
// the map after the removal.
template <class Hardware, class Manager>
void removeFrom(std::map<std::string, Hardware>& all, const std::string& name, Manager& manager) {
  if (all.contains(name)) manager.list().remove(all.at(name));
}

}  // namespace

// The desk's managers and clock replace any the caller put into the setup; the rest, such as the
// owner's callbacks, is kept. This must happen before the setup is moved into the endpoint.
Desk::Desk(DarodEndpointSetup setup) {
  managers.loopback = [sound = loopback] { return sound; };
  setup.managers = managers;
  setup.clock = clock;
  endpoint = DarodEndpointConstruct(std::move(setup));
}

// The device is stored before its line is written, so whoever has read the line can already look
// it up. Only a plus stores; a minus does not erase, so an unplugged device can still be found.
void Desk::note(const char* mark, const DarodDevice& device) {
  const auto label = DarodDeviceIsNone(device) ? "none" : DarodDeviceGetLabel(device);
  if (*mark == '+') {
    const std::lock_guard guard(lock_);
    devices_[label] = device;
  }
  journal_.note(mark + label);
}

// A line is a mark and a label: plus for added, minus for removed and, for local devices, an
// equals sign for the third callback, where no device reads as "=none". State changes are written
// as the device and the state's short name.
template <class Device>
void Desk::listenTo() {
  const auto noting = [this](const char* mark) {
    return [this, mark](const auto& device, const auto&...) { note(mark, device); };
  };
  if constexpr (std::is_same_v<Device, DarodRemoteCamera> || std::is_same_v<Device, DarodRemoteWindowShare>) {
    const auto onState = [this](const auto& device, const auto&, State state) {
      journal_.note(DarodDeviceGetLabel(device) + " " + nameOf(state));
    };
    DarodEndpointRegisterEventListener(*endpoint, DarodRemoteDeviceEvents<Device>{noting("+"), noting("-"), onState});
  } else if constexpr (std::is_same_v<Device, DarodVirtualVideoSource>) {
    DarodEndpointRegisterEventListener(*endpoint, DarodVirtualVideoSourceEvents{noting("+"), noting("-"), nullptr});
  } else {
    const auto onState = [this](const auto& device, State state) {
      // Other states of local devices are dropped, so tests need not expect them.
      if (state == State::InUse || state == State::Available || state == State::DefaultChanged)
        journal_.note(DarodDeviceGetName(device) + " " + nameOf(state));
    };
    DarodEndpointRegisterEventListener(*endpoint,
                                       DarodLocalDeviceEvents<Device>{noting("+"), noting("-"), noting("="), onState});
  }
}

void Desk::listen() {
  listenTo<DarodLocalCamera>();
  listenTo<DarodLocalMicrophone>();
  listenTo<DarodLocalSpeaker>();
  listenTo<DarodLocalMonitor>();
  listenTo<DarodLocalWindowShare>();
  listenTo<DarodVirtualVideoSource>();
  listenTo<DarodRemoteCamera>();
  listenTo<DarodRemoteWindowShare>();
}

// Posts a marker to the notifier and waits until it has run. The lock is held only for posting,
// since waiting under it would block any work that needs it. The promise is shared with the
// marker, so it lives until both sides are done with it.
void Desk::settle() {
  const auto made = std::make_shared<std::promise<void>>();
  {
    const ZarNotifier::Lock guard(endpoint->notifier, endpoint->lock);
    endpoint->notifier.post([made] { made->set_value(); });
  }
  made->get_future().wait();
}

// Takes the first lines, lets the notifier and then the report queue run up to a marker, and
// appends what arrived meanwhile. The notifier goes first because its work may itself queue
// reports.
Lines Desk::reports(std::size_t atLeast) {
  Lines lines = journal_.take(atLeast);
  settle();
  std::promise<void> reached;
  // A queue that refuses the marker would never fulfil the promise, so the wait is skipped.
  if (DarodEndpointGetReportQueue(*endpoint).post([&] { reached.set_value(); })) reached.get_future().wait();
  for (auto& line : journal_.take()) lines.push_back(std::move(line));
  return lines;
}

// The map and the manager share one object, so a test can drive the very device the endpoint uses.
// Types other than these five local ones do nothing.
void Desk::plug(Type type, const std::string& name) {
  const ZarSyntheticSurface surface{name, {0, 0, 320, 180}};
  if (type == Type::LocalCamera)
    managers.cameras->list().add(cameras[name] = std::make_shared<ZarSyntheticCamera>(
                                     ZarSyntheticCameraSettings{name, name, 0, ZarSyntheticCameraCapabilities(180)}));
  if (type == Type::LocalMicrophone)
    managers.microphones->list().add(
        microphones[name] = std::make_shared<ZarSyntheticMicrophone>(ZarSyntheticMicrophoneSettings{name, name}));
  if (type == Type::LocalSpeaker)
    managers.speakers->list().add(speakers[name] =
                                      std::make_shared<ZarSyntheticSpeaker>(ZarSyntheticSpeakerSettings{name, name}));
  if (type == Type::LocalMonitor)
    managers.screens->list().add(screens[name] = std::make_shared<ZarSyntheticScreen>(name, surface));
  if (type == Type::LocalWindowShare) {
    // Built before the map grows, so the first window gets number 1 and a second one with another
    // name gets 2.
    const ZarWindowCapturer::Description description{static_cast<std::uint32_t>(windows.size() + 1)};
    managers.windows->list().add(windows[name] = std::make_shared<ZarSyntheticWindow>(description, surface));
  }
}

void Desk::unplug(const std::string& name) {
  removeFrom(cameras, name, *managers.cameras);
  removeFrom(microphones, name, *managers.microphones);
  removeFrom(speakers, name, *managers.speakers);
  removeFrom(screens, name, *managers.screens);
  removeFrom(windows, name, *managers.windows);
}

// The first call empties the journal, so that the second waits for a line caused by this plug.
// Both discard what they take, so earlier lines a test still wants must be read before.
DarodDevice Desk::add(Type type, const std::string& name) {
  reports();
  plug(type, name);
  reports(1);
  return device(name);
}

// Returns a copy taken under the lock, or an empty device when no such label was ever added.
DarodDevice Desk::device(const std::string& name) {
  const std::lock_guard guard(lock_);
  return devices_.contains(name) ? devices_.at(name) : DarodDevice();
}

// Each local type has its own call and needs the matching cast; whatever is not listed is taken
// for a virtual source and selected as a window share.
bool Desk::select(const DarodDevice& device) {
  switch (DarodDeviceGetType(device)) {
    case Type::LocalCamera:
      return DarodEndpointSelectLocalCamera(*endpoint, DarodDeviceAs<DarodLocalCamera>(device));
    case Type::LocalMicrophone:
      return DarodEndpointSelectLocalMicrophone(*endpoint, DarodDeviceAs<DarodLocalMicrophone>(device));
    case Type::LocalSpeaker:
      return DarodEndpointSelectLocalSpeaker(*endpoint, DarodDeviceAs<DarodLocalSpeaker>(device));
    case Type::LocalMonitor:
      return DarodEndpointSelectLocalMonitorAdvanced(*endpoint, DarodDeviceAs<DarodLocalMonitor>(device));
    case Type::LocalWindowShare:
      return DarodEndpointSelectLocalWindowShareAdvanced(*endpoint, DarodDeviceAs<DarodLocalWindowShare>(device));
    default:
      return DarodEndpointSelectVirtualSourceWindowShare(*endpoint, DarodDeviceAs<DarodVirtualVideoSource>(device));
  }
}

// Stamps the picture with the given elapsed time, so a test can space frames without waiting. The
// size must be one that can be drawn, as the result is used directly.
ZarVideoFrame pictureOf(ZarVideoSize size, std::chrono::nanoseconds elapsed) {
  ZarBufferPool pool;
  auto frame = *ZarPictureDraw({}, size, pool);
  frame.times.elapsed = elapsed;
  return frame;
}

}  // namespace test
