/*
 * Lets callers handle a device of whatever kind through one variant. Texts come from a table with
 * a row per kind, found by the variant's index. Pictures and sound are routed by capability
 * instead: a remote camera, window or microphone goes to its own functions, and what remains is
 * tried as a local video or audio source. A device that offers neither makes the renderer and
 * speaker calls return false.
 */
#include "zar/deriduzuviz/participants/device.h"

#include <iterator>

#include "zar/deriduzuviz/devices/audiosource.h"
#include "zar/deriduzuviz/devices/videosource.h"
#include "zar/deriduzuviz/devices/virtualaudio.h"
#include "zar/deriduzuviz/devices/virtualvideo.h"
#include "zar/deriduzuviz/participants/farend.h"
#include "zar/deriduzuviz/participants/localrenderer.h"
#include "zar/deriduzuviz/participants/remotemicrophone.h"
#include "zar/deriduzuviz/participants/remotevideo.h"

namespace {

/// Reads a text of a device that is known to be of this kind.
template <class Device, auto read>
std::string text(const DarodDevice& device) {
  // `std::get` throws if the variant holds another kind, and the handle is dereferenced unchecked,
  // so callers rule out an empty device first and pick the row by the device's own index.
  return read(*std::get<std::shared_ptr<Device>>(device));
}

// Stands in for both the id and the name of remote speakers and renderers, which take the name of
// their far end for either.
template <class Device>
std::string farEndName(Device& device) {
  return DarodFarEndGetName(DarodFarEndOf(device));
}

struct Kind {
  const char* name;
  std::string (*getId)(const DarodDevice&);
  std::string (*getName)(const DarodDevice&);
};

// Instantiates `text` for the two getters, so that rows of different device types share plain
// function pointers of one signature.
template <class Device, auto getId, auto getName>
constexpr Kind kind(const char* name) {
  return {name, text<Device, getId>, text<Device, getName>};
}

// The rows must stand in the order of the variant's alternatives, and of `DarodDeviceType`, as
// both serve as the index. Swapped rows would give wrong type names and make `std::get` throw when
// a text is read.
constexpr Kind kKinds[] = {
    kind<DarodLocalCamera, DarodLocalCameraGetId, DarodLocalCameraGetName>("LocalCamera"),
    kind<DarodLocalMicrophone, DarodLocalMicrophoneGetId, DarodLocalMicrophoneGetName>("LocalMicrophone"),
    kind<DarodLocalMonitor, DarodLocalMonitorGetId, DarodLocalMonitorGetName>("LocalMonitor"),
    kind<DarodLocalWindowShare, DarodLocalWindowShareGetId, DarodLocalWindowShareGetName>("LocalWindowShare"),
    kind<DarodLocalSpeaker, DarodLocalSpeakerGetId, DarodLocalSpeakerGetName>("LocalSpeaker"),
    kind<DarodLocalRenderer, DarodLocalRendererGetId, DarodLocalRendererGetName>("LocalRenderer"),
    kind<DarodRemoteCamera, DarodRemoteCameraGetId, DarodRemoteCameraGetName>("RemoteCamera"),
    kind<DarodRemoteMicrophone, DarodRemoteMicrophoneGetId, DarodRemoteMicrophoneGetName>("RemoteMicrophone"),
    kind<DarodRemoteWindowShare, DarodRemoteWindowShareGetId, DarodRemoteWindowShareGetName>("RemoteWindowShare"),
    kind<DarodRemoteSpeaker, farEndName<DarodRemoteSpeaker>, farEndName<DarodRemoteSpeaker>>("RemoteSpeaker"),
    kind<DarodRemoteRenderer, farEndName<DarodRemoteRenderer>, farEndName<DarodRemoteRenderer>>("RemoteRenderer"),
    kind<DarodVirtualVideoSource, DarodVirtualVideoSourceGetId, DarodVirtualVideoSourceGetName>("VirtualVideoSource"),
    kind<DarodVirtualAudioSource, DarodVirtualAudioSourceGetId, DarodVirtualAudioSourceGetName>("VirtualAudioSource"),
    kind<DarodVirtualWindowShare, DarodVirtualWindowShareGetId, DarodVirtualWindowShareGetName>(nullptr),
};
// Catches a kind added without a row, but not rows in the wrong order.
static_assert(std::size(kKinds) == std::variant_size_v<DarodDevice>);

/// `of` for the kinds that it takes.
template <class Common>
Common* common(const DarodDevice& device, auto of) {
  return std::visit(
      [&](const auto& handle) -> Common* {
        // Kinds that `of` can't take are dropped at compile time and give null, as does an empty
        // handle. This needs `of` to state its return type: with a deduced one, the check would
        // have to compile the body and fail the build instead of answering no.
        if constexpr (requires { of(*handle); }) return handle ? of(*handle) : nullptr;
        return nullptr;
      },
      device);
}

}  // namespace

std::string DarodDeviceTypeToString(DarodDeviceType type) {
  const auto index = static_cast<std::size_t>(type);
  // Null both for an index past the table and for the virtual window share, whose row has no name,
  // so both become "Unknown". Index 0 gives "DAROD_DEVICETYPE_LocalCamera".
  const char* const name = index < std::size(kKinds) ? kKinds[index].name : nullptr;
  return name ? std::string("DAROD_DEVICETYPE_") + name : "Unknown";
}

std::string DarodDeviceGetId(const DarodDevice& device) {
  return DarodDeviceIsNone(device) ? "" : kKinds[device.index()].getId(device);
}

std::string DarodDeviceGetName(const DarodDevice& device) {
  return DarodDeviceIsNone(device) ? "" : kKinds[device.index()].getName(device);
}

std::string DarodDeviceGetLabel(const DarodDevice& device) {
  // Remote cameras, windows and microphones have labels of their own; for the others the name
  // serves.
  if (const auto* video = DarodDeviceGetRemoteVideo(device)) return DarodRemoteVideoGetLabel(*video);
  if (const auto microphone = DarodDeviceAs<DarodRemoteMicrophone>(device))
    return DarodRemoteMicrophoneGetLabel(*microphone);
  return DarodDeviceGetName(device);
}

std::string DarodDeviceLogName(const DarodDevice& device) {
  if (DarodDeviceIsNone(device)) return "NONE";
  // A local window share is logged by its id, so its name stays out of this text.
  return DarodDeviceGetType(device) == DarodDeviceType::LocalWindowShare ? DarodDeviceGetId(device)
                                                                         : DarodDeviceGetName(device);
}

DarodVideoSource* DarodDeviceGetVideoSource(const DarodDevice& device) {
  // The `decltype` limits the lambda to kinds that have a `DarodVideoSourceOf`, which is how
  // `common` tells them apart. The pointer carries no ownership, so the device has to be kept
  // while it is used.
  return common<DarodVideoSource>(
      device, [](auto& one) -> decltype(&DarodVideoSourceOf(one)) { return &DarodVideoSourceOf(one); });
}

DarodAudioSource* DarodDeviceGetAudioSource(const DarodDevice& device) {
  return common<DarodAudioSource>(
      device, [](auto& one) -> decltype(&DarodAudioSourceOf(one)) { return &DarodAudioSourceOf(one); });
}

DarodRemoteVideo* DarodDeviceGetRemoteVideo(const DarodDevice& device) {
  return common<DarodRemoteVideo>(
      device, [](auto& one) -> decltype(&DarodRemoteVideoOf(one)) { return &DarodRemoteVideoOf(one); });
}

bool DarodDeviceAddToLocalRenderer(const DarodDevice& device, const std::shared_ptr<DarodLocalRenderer>& renderer,
                                   bool isStatic) {
  // The remote road takes the renderer itself and `isStatic`. A local source is handed only the
  // renderer's sink, and `isStatic` has no effect on it.
  if (auto* video = DarodDeviceGetRemoteVideo(device))
    return DarodRemoteVideoAddToLocalRenderer(*video, renderer, isStatic);
  auto* source = DarodDeviceGetVideoSource(device);
  return source && DarodVideoSourceAddToLocalRenderer(*source, DarodLocalRendererGetSink(renderer));
}

bool DarodDeviceRemoveFromLocalRenderer(const DarodDevice& device,
                                        const std::shared_ptr<DarodLocalRenderer>& renderer) {
  if (auto* video = DarodDeviceGetRemoteVideo(device)) {
    DarodRemoteVideoRemoveFromLocalRenderer(*video, *renderer);
    // True for remote video whether or not it was in this renderer, while a local source reports
    // its own result.
    return true;
  }
  auto* source = DarodDeviceGetVideoSource(device);
  return source && DarodVideoSourceRemoveFromLocalRenderer(*source, *DarodLocalRendererGetSink(renderer));
}

bool DarodDeviceSetPositionInLocalRenderer(const DarodDevice& device,
                                           const std::shared_ptr<DarodLocalRenderer>& renderer, std::uint32_t width,
                                           std::uint32_t height, std::chrono::nanoseconds frameInterval) {
  if (auto* video = DarodDeviceGetRemoteVideo(device))
    return DarodRemoteVideoSetPositionInLocalRenderer(*video, *renderer, width, height, frameInterval);
  auto* source = DarodDeviceGetVideoSource(device);
  // Only the size and interval come from the caller; the offset of a local source is always 0, 0.
  return source && DarodVideoSourceSetPositionInLocalRenderer(*source, *DarodLocalRendererGetSink(renderer), 0, 0,
                                                              width, height, frameInterval);
}

bool DarodDeviceAddToLocalSpeaker(const DarodDevice& device, const std::shared_ptr<DarodLocalSpeaker>& speaker,
                                  bool isStatic) {
  // An unprocessed microphone is added as static even if the caller passes false. For other audio
  // sources `isStatic` isn't used.
  if (const auto microphone = DarodDeviceAs<DarodRemoteMicrophone>(device))
    return DarodRemoteMicrophoneAddToLocalSpeaker(*microphone, speaker,
                                                  isStatic || DarodRemoteMicrophoneIsUnprocessed(*microphone));
  auto* source = DarodDeviceGetAudioSource(device);
  return source && DarodAudioSourceAddToLocalSpeaker(*source, speaker);
}

bool DarodDeviceRemoveFromLocalSpeaker(const DarodDevice& device, const std::shared_ptr<DarodLocalSpeaker>& speaker) {
  if (const auto microphone = DarodDeviceAs<DarodRemoteMicrophone>(device)) {
    DarodRemoteMicrophoneRemoveFromLocalSpeaker(*microphone, *speaker);
    // As with renderers, removing a remote microphone reports success without a result to check.
    return true;
  }
  auto* source = DarodDeviceGetAudioSource(device);
  return source && DarodAudioSourceRemoveFromLocalSpeaker(*source, *speaker);
}
