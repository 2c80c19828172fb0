// The participants' devices, from their rooms and calls to the application.
#include <algorithm>
#include <utility>

#include "zar/deriduzuviz/endpoint/endpoint_impl.h"
#include "zar/deriduzuviz/participants/remotevideo.h"

namespace {

using State = DarodDeviceState;

/// With the lock held; nothing for a device of another kind.
template <class Device>
void report(DarodEndpoint& endpoint, const DarodEndpoint::RemoteDevice& remote, State state) {
  using Events = DarodRemoteDeviceEvents<Device>;
  const auto device = DarodDeviceAs<Device>(remote.device);
  if (!device) return;
  const auto& listener = endpoint.listener<Events>();
  if (state == State::Added || state == State::Removed) {
    listener.report(endpoint.reports, state == State::Added ? &Events::onAdded : &Events::onRemoved, device,
                    remote.participant);
  } else {
    listener.report(endpoint.reports, &Events::onStateUpdated, device, remote.participant, state);
  }
}

template <class Device>
bool listen(DarodEndpoint& endpoint, DarodRemoteDeviceEvents<Device> events) {
  std::shared_ptr<const void> replaced;
  const std::lock_guard guard(endpoint.lock);
  replaced = endpoint.listener<DarodRemoteDeviceEvents<Device>>().replace(std::move(events));
  for (const auto& remote : endpoint.remoteDevices) {
    report<Device>(endpoint, remote, State::Added);
    if (const auto camera = DarodDeviceAs<DarodRemoteCamera>(remote.device))
      report<Device>(endpoint, remote,
                     DarodRemoteCameraIsControllable(*camera) ? State::Controllable : State::NotControllable);
  }
  return true;
}

}  // namespace

bool DarodEndpointRegisterEventListener(DarodEndpoint& endpoint, DarodRemoteDeviceEvents<DarodRemoteCamera> events) {
  return listen(endpoint, std::move(events));
}

bool DarodEndpointRegisterEventListener(DarodEndpoint& endpoint,
                                        DarodRemoteDeviceEvents<DarodRemoteWindowShare> events) {
  return listen(endpoint, std::move(events));
}

const DarodEndpoint::RemoteDevice* DarodEndpointFindRemoteDevice(DarodEndpoint& endpoint, const DarodDevice& device) {
  const auto found = std::ranges::find(endpoint.remoteDevices, device, &DarodEndpoint::RemoteDevice::device);
  return found == endpoint.remoteDevices.end() ? nullptr : &*found;
}

void DarodEndpointOnRemoteDeviceEvent_(DarodEndpoint& endpoint, const DarodDevice& device, DarodConference* conference,
                                       const std::shared_ptr<DarodParticipant>& participant, DarodDeviceState state) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointOnRemoteDeviceEvent %s : %s -> %s",
          DarodDeviceTypeToString(DarodDeviceGetType(device)).c_str(), DarodDeviceGetLabel(device).c_str(),
          DarodDeviceStateToString(state));
  // Nobody listens for microphones: their conference plays them.
  if (!DarodDeviceGetRemoteVideo(device)) {
    const auto type = DarodDeviceGetType(device);
    if (type != DarodDeviceType::RemoteMicrophone)
      ZAR_LOG(DeridUzuvizLog, Warning, "Unexpected device type %s", DarodDeviceTypeToString(type).c_str());
    return;
  }
  if (const auto camera = DarodDeviceAs<DarodRemoteCamera>(device);
      camera && (state == State::Controllable || state == State::NotControllable))
    DarodRemoteCameraShowCameraControl(*camera, state == State::Controllable);

  std::optional<std::size_t> count;
  {
    const ZarNotifier::Lock guard(endpoint.notifier, endpoint.lock);
    const bool isKnown = DarodEndpointFindRemoteDevice(endpoint, device);
    if (endpoint.ended || isKnown == (state == State::Added)) return;
    const DarodEndpoint::RemoteDevice remote{device, participant};
    if (state == State::Added) endpoint.remoteDevices.push_back(remote);
    if (state == State::Removed) {
      std::erase_if(endpoint.remoteDevices, [&](const auto& one) { return one.device == device; });
      endpoint.viewCameras.remove(device);
      DarodEndpointEndOrphanedFrameListeners(endpoint);
    }
    report<DarodRemoteCamera>(endpoint, remote, state);
    report<DarodRemoteWindowShare>(endpoint, remote, state);
    if (endpoint.settings.lowBandwidth.enabled && (state == State::Added || state == State::Removed))
      count = endpoint.remoteDevices.size();
  }
  if (conference && count) conference->remoteVideoSourcesCounted(*count);
}

void DarodEndpointRepeatRemoteDevices(DarodEndpoint& endpoint, const DarodParticipant& participant) {
  const std::lock_guard guard(endpoint.lock);
  for (const auto& remote : endpoint.remoteDevices) {
    if (remote.participant.get() != &participant) continue;
    report<DarodRemoteCamera>(endpoint, remote, State::Added);
    report<DarodRemoteWindowShare>(endpoint, remote, State::Added);
  }
}

std::uint32_t DarodEndpointOnDisableVideoOnLowBw(DarodEndpoint& endpoint, bool started) {
  if (const auto& tell = endpoint.setup.owner.onDisableVideoOnLowBw) tell(started);
  ZAR_LOG(
      DeridUzuvizLog, Warning, "%s",
      started ? "Setting max remote videos to zero on low bw started" : "Resetting max remote videos on low bw ended");
  return started ? 0 : DarodEndpointGetViewCapacity(endpoint);
}
