#include "zar/deriduzuviz/endpoint/selection.h"

#include <algorithm>
#include <utility>

namespace {

using Events = DarodSelectionEvents;
using Result = DarodSelectionResult;
using State = DarodDeviceState;
using Type = DarodDeviceType;
using What = DarodSelectionReport::What;

constexpr std::size_t kMaxVirtualSources = 10;

bool isIn(const std::vector<DarodDevice>& list, const DarodDevice& device) {
  return std::ranges::find(list, device) != list.end();
}

bool isSome(const DarodDevice& device) { return !DarodDeviceIsNone(device); }
DarodDevice plain(const DarodDevice& device) { return isSome(device) ? device : DarodDevice(); }
bool isShare(Type type) { return type == Type::LocalMonitor || type == Type::LocalWindowShare; }

void forget(DarodDevice& slot, const DarodDevice& device) {
  if (slot == device) slot = {};
}

/// One operation for each event.
struct Rules {
  DarodSelection& now;
  std::vector<DarodSelectionReport>& reports;

  void select(Type type, const DarodDevice& device) const {
    auto& kind = now.of(type);
    if (kind.selected != plain(device)) kind.isMonitored = false;  // or the next one could cause feedback
    kind.selected = plain(device);
    if (type == Type::LocalMicrophone) now.virtualMicrophone = {};
    if (!isSome(device)) return;
    forget(kind.content, device);
    if (type == Type::LocalCamera) now.virtualCamera = {};
    if (type == Type::LocalWindowShare) now.virtualShare = {};
  }

  /// A virtual device takes the place of the selected one.
  void displace(Type type) const {
    auto& kind = now.of(type);
    if (isSome(std::exchange(kind.selected, {}))) kind.autoSelect = false;
    kind.missed.clear();
  }

  /// Whether it is sent as a share, which selecting it would end: only the application may do that.
  bool isContent(Type type, const DarodDevice& device) const {
    return isSome(device) && now.of(type).content == device;
  }

  void followDefault(Type type, const DarodDevice& device) const {
    now.of(type).byDefault = device;
    // Only the application deselects a virtual device.
    if (type == Type::LocalMicrophone && isSome(now.virtualMicrophone)) return;
    if (type == Type::LocalCamera && isSome(now.virtualCamera)) return;
    if (now.of(type).autoSelect && !isContent(type, device)) select(type, device);
  }

  bool isUsableCamera(const DarodDevice& camera) const {
    return isSome(camera) && !isIn(now.suspended, camera) && !isContent(Type::LocalCamera, camera);
  }

  DarodDevice newestUsableCamera() const {
    const auto& cameras = now.of(Type::LocalCamera).detected;
    const auto found =
        std::find_if(cameras.rbegin(), cameras.rend(), [&](const auto& one) { return isUsableCamera(one); });
    return found == cameras.rend() ? DarodDevice() : *found;
  }

  void remove(Type type, const DarodDevice& device) const {
    auto& kind = now.of(type);
    std::erase(kind.detected, device);
    std::erase(kind.leftBehind, device);
    std::erase(now.suspended, device);
    const bool wasDefault = kind.byDefault == device, wasSelected = kind.selected == device;
    forget(kind.byDefault, device);
    forget(kind.content, device);
    forget(kind.selected, device);
    if (isShare(type)) return;

    if (wasSelected && !kind.autoSelect) {
      if (kind.missed.empty()) kind.missed = DarodDeviceGetName(device);
      kind.leftBehind = kind.detected;
    }
    kind.autoSelect = kind.autoSelect || wasSelected;
    if (!wasSelected && !(wasDefault && kind.autoSelect && type == Type::LocalCamera)) return;
    const bool lacksCamera = type == Type::LocalCamera && !isUsableCamera(kind.byDefault);
    followDefault(type, lacksCamera ? newestUsableCamera() : kind.byDefault);
  }

  void cameraChanged(const DarodDevice& camera, State state) const {
    if (state == State::Unsuspended || state == State::Available) std::erase(now.suspended, camera);
    if ((state == State::Suspended || state == State::InUse) && !isIn(now.suspended, camera))
      now.suspended.push_back(camera);

    const auto& cameras = now.of(Type::LocalCamera);
    if (!cameras.autoSelect || now.isListingCameras) return;
    if (state == State::Added || state == State::Unsuspended) followDefault(Type::LocalCamera, camera);
    if (state == State::Suspended && cameras.byDefault == camera)
      followDefault(Type::LocalCamera, newestUsableCamera());
  }

  Result virtualSourceChanged(const DarodDevice& source, State state) const {
    if (state == State::Added) {
      if (now.virtualSources.size() >= kMaxVirtualSources) return Result::TooMany;
      now.virtualSources.push_back(source);
    } else if (state == State::Removed) {
      std::erase(now.virtualSources, source);
      forget(now.virtualCamera, source);
      forget(now.virtualShare, source);
    }
    return Result::Done;
  }

  Result operator()(const Events::StateChanged& event) const {
    const auto& [device, state] = event;
    const Type type = DarodDeviceGetType(device);
    if (now.has(device) == (state == State::Added)) return Result::Unknown;
    if (type == Type::VirtualVideoSource) return virtualSourceChanged(device, state);
    if (type == Type::VirtualWindowShare) {
      std::erase(now.virtualWindows, device);
      if (state == State::Added) now.virtualWindows.push_back(device);
      return Result::Done;
    }

    if (state == State::Added) {
      reports.push_back({What::Added, type, device});
      auto& kind = now.of(type);
      kind.detected.push_back(device);
      if (!kind.missed.empty()) {
        // At once, since the system may name none of them as its default, but what a speaker plays.
        if (!isSome(kind.selected)) {
          select(type, device);
          if (type == Type::LocalCamera) kind.autoSelect = false;  // or the next to come would take its place
        }
        if (kind.missed == DarodDeviceGetName(device)) (*this)(Events::Select{device});
      }
    } else if (state == State::Removed) {
      reports.push_back({What::Removed, type, device});
      remove(type, device);
    } else if (state != State::ControlledByRemoteEntity && state != State::NotControlledByRemoteEntity &&
               state != State::ConfigurationChanged) {
      reports.push_back({What::State, type, device, state});
    }
    if (type == Type::LocalCamera) cameraChanged(device, state);
    if (state == State::DefaultChanged && (type == Type::LocalMicrophone || type == Type::LocalSpeaker)) {
      // One that only takes the place of a default that has gone, or has come since, is nobody's choice.
      auto& kind = now.of(type);
      if (isSome(kind.byDefault) && isIn(kind.leftBehind, device)) kind.missed.clear();
      followDefault(type, device);
    }
    return Result::Done;
  }

  Result operator()(const Events::Select& event) const {
    const Type type = DarodDeviceGetType(event.device);
    if (isSome(event.device) && isShare(type) && !now.sharingAllowed) return Result::OnlyPresenter;
    if (isSome(event.device) && !now.has(event.device)) return Result::Unknown;
    auto& kind = now.of(type);
    kind.withSound = event.withSound;
    kind.autoSelect = false;
    kind.missed.clear();
    select(type, event.device);
    kind.isMonitored = event.isMonitored;
    return Result::Done;
  }

  Result operator()(const Events::SelectAsContent& event) const {
    if (isSome(event.device) && !now.has(event.device)) return Result::Unknown;
    auto& kind = now.of(DarodDeviceGetType(event.device));
    kind.content = plain(event.device);
    if (isSome(event.device)) forget(kind.selected, event.device);
    return Result::Done;
  }

  Result operator()(const Events::SelectDefault& event) const {
    auto& kind = now.of(event.type);
    kind.autoSelect = true;
    kind.missed.clear();
    if (!isSome(kind.byDefault)) return Result::NoDefault;
    select(event.type, kind.byDefault);
    return Result::Done;
  }

  Result operator()(const Events::SelectVirtual& event) const {
    const bool isCamera = event.type == DarodVirtualVideoSourceType::Camera;
    auto& slot = isCamera ? now.virtualCamera : now.virtualShare;
    if (isSome(event.source)) {
      if (!isCamera && !now.sharingAllowed) return Result::OnlyPresenter;
      if (!now.has(event.source)) return Result::Unknown;
      if (slot == event.source) return Result::Unchanged;
      displace(isCamera ? Type::LocalCamera : Type::LocalWindowShare);
    }
    slot = plain(event.source);
    return Result::Done;
  }

  Result operator()(const Events::SelectVirtualMicrophone& event) const {
    if (isSome(event.source)) displace(Type::LocalMicrophone);
    return set(now.virtualMicrophone, plain(event.source));
  }

  Result operator()(const Events::SetPreviews& event) const { return set(now.previews, event.previews); }

  Result operator()(const Events::SetListingCameras& event) const {
    now.isListingCameras = event.listing;
    if (!event.listing && now.of(Type::LocalCamera).autoSelect) followDefault(Type::LocalCamera, newestUsableCamera());
    return Result::Done;
  }

  Result operator()(const Events::SetPrivacy& event) const {
    auto& kind = now.of(event.type);
    if (std::exchange(kind.privacy, event.privacy) == event.privacy) return Result::Unchanged;
    const bool isVirtual = event.type == Type::LocalMicrophone && isSome(now.virtualMicrophone);
    return isSome(kind.selected) || isVirtual ? Result::Done : Result::NothingSelected;
  }

  Result operator()(const Events::SetMode& event) const {
    if (event.mode == DarodMediaMode::GreenRoom) now.moderatorMutedCamera = false;
    return set(now.mode, event.mode);
  }

  Result operator()(const Events::SetView& event) const { return set(now.view, plain(event.renderer)); }
  Result operator()(const Events::SetModeratorCameraMute& event) const {
    return set(now.moderatorMutedCamera, event.muted);
  }
  Result operator()(const Events::SetSharingAllowed& event) const { return set(now.sharingAllowed, event.allowed); }
  Result operator()(const Events::End&) const { return set(now, DarodSelection()); }

  template <class Value>
  static Result set(Value& member, Value value) {
    member = std::move(value);
    return Result::Done;
  }
};

}  // namespace

bool DarodSelection::has(const DarodDevice& device) const {
  if (device.index() < kKinds) return isIn(kinds[device.index()].detected, device);
  return isIn(virtualSources, device) || isIn(virtualWindows, device);
}

DarodSelectionStep DarodSelectionStepOn(const DarodSelection& selection, const DarodSelectionEvents::Any& event) {
  DarodSelectionStep step{selection};
  step.result = std::visit(Rules{step.next, step.actions}, event);
  for (std::size_t kind = 0; kind < DarodSelection::kKinds; ++kind) {
    const auto& selected = step.next.kinds[kind].selected;
    if (selected != selection.kinds[kind].selected)
      step.actions.push_back({What::Selected, static_cast<Type>(kind), selected});
  }
  return step;
}

DarodWiring DarodWiringOf(const DarodSelection& selection) {
  const auto& [cameras, microphones, monitors, windows, speakers] = selection.kinds;
  const auto hasSound = [](const auto& share) { return isSome(share.selected) && share.withSound; };
  DarodWiring wiring{.view = selection.view,
                     .microphone = {microphones.selected, microphones.privacy},
                     .speaker = {speakers.selected, speakers.privacy},
                     .live = selection.mode == DarodMediaMode::Live,
                     .sharesSound = hasSound(monitors) || hasSound(windows),
                     .defaultSpeaker = speakers.byDefault};

  // A private camera is in no meeting at all. A private microphone stays, so that the others see it muted.
  const DarodDevice none;
  const DarodSelectedDevice all[] = {{cameras.privacy ? none : cameras.selected},
                                     {monitors.selected},
                                     {windows.selected},
                                     {cameras.privacy ? none : selection.virtualCamera},
                                     {selection.virtualShare},
                                     {microphones.selected},
                                     {microphones.privacy ? none : selection.virtualMicrophone},
                                     {cameras.content, true},
                                     {microphones.content, true},
                                     {selection.view},
                                     {speakers.selected}};
  for (const auto& one : all)
    if (isSome(one.device)) wiring.conference.push_back(one);
  for (const auto& share : selection.virtualWindows) wiring.conference.push_back({share});

  const bool isGreenRoom = selection.mode == DarodMediaMode::GreenRoom;
  const auto addIf = [](bool wanted, std::vector<DarodDevice>& to, std::initializer_list<DarodDevice> devices) {
    for (const auto& device : devices)
      if (wanted && isSome(device)) to.push_back(device);
  };
  if (isSome(selection.view) && selection.mode != DarodMediaMode::Idle) {
    const auto& previews = selection.previews;
    const bool isHidden = cameras.privacy || selection.moderatorMutedCamera;
    addIf(!isHidden && (isGreenRoom ? previews.cameraInGreenRoom : previews.cameraWhenLive), wiring.previewed,
          {cameras.selected, selection.virtualCamera, cameras.content});
    addIf(!isGreenRoom && previews.monitorWhenLive, wiring.previewed, {monitors.selected});
    addIf(isGreenRoom ? previews.windowInGreenRoom : previews.windowWhenLive, wiring.previewed,
          {windows.selected, selection.virtualShare});
  }
  if (isGreenRoom && isSome(speakers.selected) && !microphones.privacy) {
    addIf(microphones.isMonitored, wiring.monitored, {microphones.selected});
    addIf(true, wiring.monitored, {selection.virtualMicrophone});
  }
  return wiring;
}
