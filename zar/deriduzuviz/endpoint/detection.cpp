// From the platform's device managers to the selection, and from there to the application's listeners.
#include <algorithm>
#include <utility>

#include "zar/deriduzuviz/devices/camera.h"
#include "zar/deriduzuviz/devices/microphone.h"
#include "zar/deriduzuviz/devices/shares.h"
#include "zar/deriduzuviz/devices/speaker.h"
#include "zar/deriduzuviz/endpoint/cameranudges.h"
#include "zar/deriduzuviz/endpoint/endpoint_impl.h"

namespace {

using Events = DarodSelectionEvents;
using State = DarodDeviceState;
using Type = DarodDeviceType;

// What the templates below must know of a device class: its type, the manager that finds its
// hardware, how a device is made from that hardware, and how to tell whether a device was made
// from a given piece. It has no general definition, so a class without a specialisation doesn't
// compile.
template <class Device>
struct Kind;

template <>
struct Kind<DarodLocalCamera> {
  static constexpr Type type = Type::LocalCamera;
  static constexpr auto manager = &ZarDeviceManagers::cameras;
  static constexpr auto construct = DarodLocalCameraConstruct;
  static constexpr auto isBuiltOn = DarodLocalCameraIsVideoCapturer;
};

template <>
struct Kind<DarodLocalMicrophone> {
  static constexpr Type type = Type::LocalMicrophone;
  static constexpr auto manager = &ZarDeviceManagers::microphones;
  static constexpr auto construct = DarodLocalMicrophoneConstruct;
  static constexpr auto isBuiltOn = DarodLocalMicrophoneIsAudioCapturer;
};

template <>
struct Kind<DarodLocalMonitor> {
  static constexpr Type type = Type::LocalMonitor;
  static constexpr auto manager = &ZarDeviceManagers::screens;
  static constexpr auto construct = DarodLocalMonitorConstruct;
  static constexpr auto isBuiltOn = DarodLocalMonitorIsScreen;
};

template <>
struct Kind<DarodLocalWindowShare> {
  static constexpr Type type = Type::LocalWindowShare;
  static constexpr auto manager = &ZarDeviceManagers::windows;
  static constexpr auto construct = DarodLocalWindowShareConstruct;
  static constexpr auto isBuiltOn = DarodLocalWindowShareIsWindowCapturer;
};

template <>
struct Kind<DarodLocalSpeaker> {
  static constexpr Type type = Type::LocalSpeaker;
  static constexpr auto manager = &ZarDeviceManagers::speakers;
  static constexpr auto construct = DarodLocalSpeakerConstruct;
  static constexpr auto isBuiltOn = DarodLocalSpeakerIsAudioPlaybackDevice;
};

/// By type.
constexpr struct {
  // The rows must keep the order of the device types, since they are found by index. The name goes
  // into the log of events, the other two texts into that of starting and stopping.
  const char *name, *started, *stopped;
} kTexts[DarodSelection::kKinds] = {
    {"LocalCamera", "DarodEndpointStartStartLocalCameraDetection", "DarodEndpointStopLocalCameraDetection"},
    {"LocalMicrophone", "Start local microphone detection: started", "Local microphone detection stopped"},
    {"LocalMonitor", "DarodEndpointStartLocalMonitorDetection", "DarodEndpointStopLocalMonitorDetection"},
    {"LocalWindowShare", "DarodEndpointStartLocalWindowShareDetection", "DarodEndpointStopLocalWindowShareDetection"},
    {"LocalSpeaker", "Start local speaker detection: started", "Local speaker detection stopped"},
};

/// Calls `visit.operator()<Device>()` for the kind of this type.
template <class... Devices>
void withKindAmong(Type type, auto visit) {
  ((Kind<Devices>::type == type ? visit.template operator()<Devices>() : void()), ...);
}

// Turns a type known only at run time into a template argument, by comparing it with the type of
// each kind listed. A type that is none of these calls nothing.
void withKind(Type type, auto visit) {
  withKindAmong<DarodLocalCamera, DarodLocalMicrophone, DarodLocalMonitor, DarodLocalWindowShare, DarodLocalSpeaker>(
      type, visit);
}

// Logs the event and passes it to the selection. True only if the selection has taken the change,
// so that onManagerEvent calls a camera controllable only after it was really added. The device's
// index also picks the text, so it must be below kKinds.
bool tell(DarodEndpoint& endpoint, const DarodDevice& device, State state) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointDeviceManager%sEvent: %s %s", kTexts[device.index()].name,
          DarodDeviceLogName(device).c_str(), DarodDeviceStateToString(state));
  return endpoint.step(Events::StateChanged{device, state}) == DarodSelectionResult::Done;
}

// ---- what some kinds do besides

bool isOffered(const auto&) { return true; }

/// These two programs keep windows without a title that nobody would want to share.
bool isOffered(const ZarWindowCapturer& window) {
  const auto process = window.description().processName;
  return !window.title().value_or("").empty() || (process != "Google Chrome" && process != "explorer");
}

// The fallback for kinds that need no preparation. Overload resolution prefers the two below for
// cameras and microphones, as they name the device's type.
void prepare(const DarodEndpoint&, auto&, const auto& /*known*/) {}

void prepare(const DarodEndpoint& endpoint, DarodLocalCamera& camera, const auto& /*known*/) {
  DarodLocalCameraApplyOptions(camera, DeridUzuvizGetOptions());
  // A camera that can't move needs no times, so the list isn't searched for it. If no entry fits,
  // the default of 100 ms stands for each motor.
  if (!DarodLocalCameraGetControlCapabilities(camera).canMove()) return;
  const auto [pan, tilt, zoom] =
      DarodCameraNudgesFind(endpoint.setup.cameraNudges, DarodLocalCameraGetName(camera), ovra5::platform::osVersion())
          .value_or(DarodCameraNudges());
  DarodLocalCameraSetNudgeTimes(camera, pan, tilt, zoom);
}

/// The minimum volume is the same for all, so microphones that were found before the option was set get it too.
void prepare(const DarodEndpoint&, DarodLocalMicrophone& microphone, const auto& known) {
  const auto options = DeridUzuvizGetOptions();
  DarodLocalMicrophoneSetMaxBoostLevel(microphone, static_cast<float>(options.microphoneMaxBoostLevel));
  // At 0 neither the new microphone nor the known ones are touched.
  if (options.minMicrophoneVolume == 0) return;
  DarodLocalMicrophoneSetMinMicrophoneVolume(microphone, options.minMicrophoneVolume);
  for (const auto& other : known) DarodLocalMicrophoneSetMinMicrophoneVolume(*other, options.minMicrophoneVolume);
}

// The cast gives null for a device of any other kind, so only cameras can be controllable.
bool isControllable(const DarodDevice& device) {
  const auto camera = DarodDeviceAs<DarodLocalCamera>(device);
  return camera && DarodLocalCameraGetControlCapabilities(*camera).canMove();
}

// ---- the managers

template <class Device>
std::vector<std::shared_ptr<Device>> detected(DarodEndpoint& endpoint) {
  // A copy made under the lock, so that the caller can go through the devices and step the
  // selection without holding it; the step takes that lock itself.
  std::vector<std::shared_ptr<Device>> devices;
  const std::lock_guard guard(endpoint.lock);
  for (const auto& device : endpoint.selection.of(Kind<Device>::type).detected)
    devices.push_back(DarodDeviceAs<Device>(device));
  return devices;
}

// Finds the device that was built on this hardware and passes the event on as a change of its
// state. Hardware without a device matters only when it is added, and a second Added for a known
// one matches no case below, so no device is listed twice for it.
template <class Device, class Hardware>
void onManagerEvent(DarodEndpoint& endpoint, ZarDeviceEvent event, const std::shared_ptr<Hardware>& hardware) {
  const auto known = detected<Device>(endpoint);
  const auto found =
      std::ranges::find_if(known, [&](const auto& one) { return Kind<Device>::isBuiltOn(*one, *hardware); });
  if (found == known.end()) {
    if (event != ZarDeviceEvent::Added || !isOffered(*hardware)) return;
    const auto device = Kind<Device>::construct(endpoint.shared_from_this(), hardware);
    if (!device) return;
    // Done before the device is announced, so that the selection and the listeners meet it with
    // its options already applied.
    prepare(endpoint, *device, known);
    if (tell(endpoint, device, State::Added) && isControllable(device)) tell(endpoint, device, State::Controllable);
    return;
  }

  const auto& device = *found;
  if (event == ZarDeviceEvent::Removed) tell(endpoint, device, State::Removed);
  if (event == ZarDeviceEvent::DefaultChanged) tell(endpoint, device, State::DefaultChanged);
  if constexpr (Kind<Device>::type == Type::LocalMonitor) {
    // The device stays the same for the application and only takes over the new description of its
    // screen.
    if (event == ZarDeviceEvent::Changed) DarodLocalMonitorUpdateIfScreen(*device, hardware);
  } else if constexpr (Kind<Device>::type == Type::LocalCamera) {
    if (event != ZarDeviceEvent::InUse && event != ZarDeviceEvent::Available) return;
    // The camera is suspended before the state is told, so whoever hears of InUse finds it
    // suspended already. Available lifts it in the same order.
    DarodLocalCameraSetSuspended(*device, event == ZarDeviceEvent::InUse);
    tell(endpoint, device, event == ZarDeviceEvent::InUse ? State::InUse : State::Available);
  }
}

template <class Device>
void startManager(DarodEndpoint& endpoint) {
  auto& manager = *(endpoint.setup.managers.*Kind<Device>::manager);
  // Report the devices that were removed while detection was off.
  for (const auto& device : detected<Device>(endpoint))
    if (!manager.list().find([&](const auto& hardware) { return Kind<Device>::isBuiltOn(*device, hardware); }))
      tell(endpoint, device, State::Removed);
  constexpr bool isCamera = Kind<Device>::type == Type::LocalCamera;
  // Must come before the start: the second callback clears it, and if that had already happened,
  // setting it afterwards would leave the cameras marked as being listed.
  if (isCamera) endpoint.step(Events::SetListingCameras{true});
  // The callbacks hold the endpoint weakly, so a running manager doesn't keep it alive, and an
  // event that comes after its destruction does nothing.
  manager.start(
      [weak = endpoint.weak_from_this()](ZarDeviceEvent event, const auto& hardware) {
        if (const auto self = weak.lock()) onManagerEvent<Device>(*self, event, hardware);
      },
      [weak = endpoint.weak_from_this()] {
        if (const auto self = weak.lock(); self && isCamera) self->step(Events::SetListingCameras{false});
      });
}

/// An application's virtual manager detects all of its kinds at once, for as long as any of them is wanted.
using VirtualManager = std::optional<DarodVirtualManager> DarodEndpointSetup::*;
// Monitors and windows belong to the manager of virtual shares, the cameras, microphones and
// speakers to that of virtual devices.
VirtualManager virtualManagerOf(std::size_t kind) {
  const auto type = static_cast<Type>(kind);
  return type == Type::LocalMonitor || type == Type::LocalWindowShare ? &DarodEndpointSetup::virtualShares
                                                                      : &DarodEndpointSetup::virtualDevices;
}

void setVirtualDetecting(const DarodVirtualManager& manager, bool on) {
  if (!on && manager.stopDetection) manager.stopDetection();
  // A manager without a start function counts as one that failed to start, which is only logged.
  // One without a stop function is simply left alone.
  if (on && !(manager.startDetection && manager.startDetection()))
    ZAR_LOG(DeridUzuvizLog, Warning, "Failed to start the detection of virtual devices");
}

// Switches the detection of a kind. Microphones and speakers go together, the speakers first, so
// stopping either stops both. The flags change under the lock, while the managers are called from
// tasks posted in the same order.
void setDetecting(DarodEndpoint& endpoint, Type type, bool on) {
  const bool isAudio = type == Type::LocalMicrophone || type == Type::LocalSpeaker;
  const ZarNotifier::Lock guard(endpoint.notifier, endpoint.lock);
  for (const Type one : isAudio ? std::vector{Type::LocalSpeaker, Type::LocalMicrophone} : std::vector{type}) {
    const auto index = static_cast<std::size_t>(one);
    // An ended endpoint starts nothing but can still stop. The exchange stores the new flag and
    // skips a kind that had it already, so a repeated start or stop posts nothing.
    if ((on && endpoint.ended) || std::exchange(endpoint.detecting[index], on) == on) continue;
    if (const VirtualManager manager = virtualManagerOf(index); endpoint.setup.*manager) {
      std::size_t wanted = 0;
      for (std::size_t kind = 0; kind < DarodSelection::kKinds; ++kind)
        wanted += endpoint.detecting[kind] && virtualManagerOf(kind) == manager;
      // The flag has changed by now, so 1 after a start means the first kind wanted, and 0 after a
      // stop the last one gone. If only audio is started, the speakers make it 1 and start the
      // manager, and the microphones make it 2 and do nothing. On stopping, the counts are 1 and
      // then 0, and only the second stops it.
      if (wanted == (on ? 1 : 0))
        endpoint.notifier.post(
            [self = endpoint.shared_from_this(), manager, on] { setVirtualDetecting(*(self->setup.*manager), on); });
      continue;
    }
    // The task holds the endpoint, so the managers in its setup are still there when it runs.
    endpoint.notifier.post([self = endpoint.shared_from_this(), one, index, on, isAudio] {
      const char* const text = on ? kTexts[index].started : kTexts[index].stopped;
      if (on && isAudio)  // a warning, so that logs of users who can't be heard have it
        ZAR_LOG(DeridUzuvizLog, Warning, "%s", text);
      else
        ZAR_LOG(DeridUzuvizLog, Info, "%s", text);
      withKind(one, [&]<class Device>() {
        on ? startManager<Device>(*self) : (self->setup.managers.*Kind<Device>::manager)->stop();
      });
    });
  }
}

}  // namespace

// A device whose index lies beyond the detected kinds is ignored; it has no row in kTexts either.
void DarodEndpoint::reportState(const DarodLocalDevice& device, DarodDeviceState state) {
  if (device.index() < DarodSelection::kKinds) tell(*this, DarodDeviceOf(device), state);
}

// False only for a type that has no detection. True means that the start was accepted, not that a
// manager runs: it is also the answer of an ended endpoint, and of a virtual manager that fails
// later.
bool DarodEndpointStartDetection(DarodEndpoint& endpoint, DarodDeviceType type) {
  if (static_cast<std::size_t>(type) >= DarodSelection::kKinds) return false;
  setDetecting(endpoint, type, true);
  return true;
}

void DarodEndpointStopDetection(DarodEndpoint& endpoint, DarodDeviceType type) { setDetecting(endpoint, type, false); }

// Turns a report into a call of the matching listener function, on the queue for reports. Both the
// step and the registration call this with the endpoint's lock held, which guards the listeners
// and keeps the reports in the order of the changes.
void DarodEndpointQueueReport(DarodEndpoint& endpoint, const DarodSelectionReport& report) {
  withKind(report.type, [&]<class Device>() {
    using Listener = DarodLocalDeviceEvents<Device>;
    using enum DarodSelectionReport::What;
    const auto& listener = endpoint.listener<Listener>();
    const auto device = DarodDeviceAs<Device>(report.device);
    if (report.what == Added) listener.report(endpoint.reports, &Listener::onAdded, device);
    if (report.what == Removed) listener.report(endpoint.reports, &Listener::onRemoved, device);
    if (report.what == Selected) listener.report(endpoint.reports, &Listener::onSelected, device);
    if (report.what == State) listener.report(endpoint.reports, &Listener::onStateUpdated, device, report.state);
  });
}

// Puts the listener in the place of the old one and replays to it what is already known: each
// detected device, and whether it is selected or controllable. Both happen under one hold of the
// lock, so no change can slip in between and be missed or told twice. Detection starts only after
// that.
template <class Device>
bool DarodEndpointRegisterEventListener(DarodEndpoint& endpoint, DarodLocalDeviceEvents<Device> events) {
  using What = DarodSelectionReport::What;
  constexpr Type type = Kind<Device>::type;
  {
    // Declared before the guard and so destroyed after it, without the lock. Freeing the old
    // listener may run the destructors of whatever it has captured, and those might call the
    // endpoint.
    std::shared_ptr<const void> replaced;
    const std::lock_guard guard(endpoint.lock);
    replaced = endpoint.listener<DarodLocalDeviceEvents<Device>>().replace(std::move(events));
    const auto& kind = endpoint.selection.of(type);
    for (const auto& device : kind.detected) {
      DarodEndpointQueueReport(endpoint, {What::Added, type, device});
      if (device == kind.selected) DarodEndpointQueueReport(endpoint, {What::Selected, type, device});
      if (isControllable(device)) DarodEndpointQueueReport(endpoint, {What::State, type, device, State::Controllable});
    }
    // The default comes after the loop has announced the devices. For cameras it isn't replayed.
    if (type != Type::LocalCamera && !DarodDeviceIsNone(kind.byDefault))
      DarodEndpointQueueReport(endpoint, {What::State, type, kind.byDefault, State::DefaultChanged});
  }
  return DarodEndpointStartDetection(endpoint, type);
}

// Puts an empty listener in the place, so that later reports reach nobody, and then stops the
// detection. For microphones or speakers this stops the detection of the other kind too.
template <class Device>
void DarodEndpointUnregisterEventListener(DarodEndpoint& endpoint) {
  constexpr Type type = Kind<Device>::type;
  {
    std::shared_ptr<const void> replaced;
    const std::lock_guard guard(endpoint.lock);
    replaced = endpoint.listener<DarodLocalDeviceEvents<Device>>().replace({});
  }
  // A camera, microphone or speaker is deselected along with its listener, by selecting a null
  // one. Shares keep their selection.
  if (type != Type::LocalMonitor && type != Type::LocalWindowShare)
    endpoint.step(Events::Select{std::shared_ptr<Device>()});
  DarodEndpointStopDetection(endpoint, type);
}

// The two templates are defined in this source file, so other files can link only to the kinds
// that are instantiated here. A new kind needs a line below as well as its Kind.
#define INSTANTIATE(Device)                                                                         \
  template bool DarodEndpointRegisterEventListener(DarodEndpoint&, DarodLocalDeviceEvents<Device>); \
  template void DarodEndpointUnregisterEventListener<Device>(DarodEndpoint&)
INSTANTIATE(DarodLocalCamera);
INSTANTIATE(DarodLocalMicrophone);
INSTANTIATE(DarodLocalMonitor);
INSTANTIATE(DarodLocalWindowShare);
INSTANTIATE(DarodLocalSpeaker);
#undef INSTANTIATE
