// Makes the devices, the view and the conferences follow the selection.
#include <algorithm>
#include <utility>

#include "zar/deriduzuviz/devices/camera.h"
#include "zar/deriduzuviz/devices/microphone.h"
#include "zar/deriduzuviz/devices/speaker.h"
#include "zar/deriduzuviz/devices/virtualaudio.h"
#include "zar/deriduzuviz/endpoint/endpoint_impl.h"
#include "zar/deriduzuviz/participants/localrenderer.h"

namespace {

using Type = DarodDeviceType;

bool has(const auto& list, const auto& item) { return std::ranges::find(list, item) != list.end(); }

void logSwitches(const DarodSelection& before, const DarodSelection& after) {
  using Kind = DarodSelection::Kind;
  static constexpr struct {
    Type type;
    DarodDevice Kind::*slot;
    const char* name;
  } kSwitches[] = {
      {Type::LocalCamera, &Kind::selected, "CameraSimple"},
      {Type::LocalMicrophone, &Kind::selected, "MicrophoneSimple"},
      {Type::LocalSpeaker, &Kind::selected, "SpeakerSimple"},
      {Type::LocalMonitor, &Kind::selected, "MonitorSimple"},
      {Type::LocalWindowShare, &Kind::selected, "WindowSimple"},
      {Type::LocalCamera, &Kind::content, "VideoContentShare_"},
      {Type::LocalMicrophone, &Kind::content, "AudioCapturer_"},
  };
  for (const auto& row : kSwitches) {
    const auto &from = before.of(row.type).*row.slot, &to = after.of(row.type).*row.slot;
    if (from != to)
      ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointSwitch%s from %s to %s", row.name, DarodDeviceLogName(from).c_str(),
              DarodDeviceLogName(to).c_str());
  }
}

void logUnselected(const DarodSelectedDevice& selected) {
  const auto& device = selected.device;
  const std::string name = DarodDeviceLogName(device);
  if (DarodDeviceGetType(device) == Type::VirtualVideoSource) {
    ZAR_LOG(DeridUzuvizLog, Debug,
            "DarodEndpointVirtualVideoSourceRemoveFromSelected: Virtual source %s removed from selected", name.c_str());
  } else if (DarodDeviceGetType(device) <= Type::LocalRenderer && !selected.asContent) {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpoint%sUnselectAdvanced: %s", DarodDeviceKindName(device).c_str(),
            name.c_str());
  }
}

/// What a meeting changes in the system's settings, and puts back.
void setLive(const DarodDevice& device, bool live) {
  const auto microphone = DarodDeviceAs<DarodLocalMicrophone>(device);
  if (!microphone) return;
  if (!live) DarodLocalMicrophoneResetBoost(*microphone, false);
  DarodLocalMicrophoneResetVolume(*microphone, live);
  if (live) DarodLocalMicrophoneResetBoost(*microphone, true);
}

void tellMode(const DarodEndpointSetup& setup, DarodMediaMode mode) {
  for (const auto* const manager : {&setup.virtualDevices, &setup.virtualShares})
    if (*manager && (*manager)->mediaState) (*manager)->mediaState(mode);
}

void disable(const DarodDevice& device) {
  if (auto* source = DarodDeviceGetVideoSource(device)) DarodVideoSourceDisable(*source);
  if (const auto microphone = DarodDeviceAs<DarodLocalMicrophone>(device)) DarodLocalMicrophoneDisable(*microphone);
  if (const auto speaker = DarodDeviceAs<DarodLocalSpeaker>(device)) DarodLocalSpeakerDisable(*speaker);
}

struct Change {
  DarodEndpoint& endpoint;
  const DarodWiring before, after;

  /// Before a conference gets a device: a private microphone must not send its first frame.
  void prepareDevices() const {
    for (const auto& one : after.conference) {
      if (has(before.conference, one)) continue;
      if (const auto camera = DarodDeviceAs<DarodLocalCamera>(one.device))
        DarodLocalCameraSetVideoContentShare(*camera, one.asContent);
      if (const auto microphone = DarodDeviceAs<DarodLocalMicrophone>(one.device)) {
        DarodLocalMicrophoneSetSignalType(*microphone, one.asContent);
        if (one.asContent) DarodLocalMicrophoneResume(*microphone);
      }
    }
    if (const auto microphone = DarodDeviceAs<DarodLocalMicrophone>(after.microphone.device)) {
      if (after.microphone != before.microphone) {
        after.microphone.muted ? DarodLocalMicrophonePause(*microphone) : DarodLocalMicrophoneResume(*microphone);
        DarodLocalMicrophoneSetSelected(*microphone, true);
      }
      if (after.live != before.live) DarodLocalMicrophoneSetAutoGain(*microphone, after.live);
    }
    if (const auto speaker = DarodDeviceAs<DarodLocalSpeaker>(after.speaker.device);
        speaker && after.speaker != before.speaker) {
      after.speaker.muted ? DarodLocalSpeakerPause(*speaker) : DarodLocalSpeakerResume(*speaker);
      DarodLocalSpeakerSetSelected(*speaker, true);
    }
  }

  void releaseDevices() const {
    if (const auto microphone = DarodDeviceAs<DarodLocalMicrophone>(before.microphone.device);
        microphone && before.microphone.device != after.microphone.device)
      DarodLocalMicrophoneSetSelected(*microphone, false);
    if (const auto speaker = DarodDeviceAs<DarodLocalSpeaker>(before.speaker.device);
        speaker && before.speaker.device != after.speaker.device)
      DarodLocalSpeakerSetSelected(*speaker, false);
  }

  void moveLiveSettings(const DarodDevice& unplugged) const {
    const auto from = before.live ? before.microphone.device : DarodDevice();
    const auto to = after.live ? after.microphone.device : DarodDevice();
    if (from == to) return;
    if (from != unplugged) setLive(from, false);
    setLive(to, true);
  }

  /// The source of the computer's sound; null when none is shared.
  std::shared_ptr<DarodVirtualAudioSource> shareSound() const {
    if (!after.sharesSound) return nullptr;
    auto& loopback = *endpoint.loopback;
    const bool isNew = !before.sharesSound;
    const bool hasMoved =
        !isNew && after.defaultSpeaker != before.defaultSpeaker && !DarodDeviceIsNone(after.defaultSpeaker);
    // Whoever selects the share has started it, unless an earlier change has stopped it since.
    if ((hasMoved || (isNew && !DarodVirtualLoopbackIsStarted(loopback))) &&
        !DarodVirtualLoopbackStart(loopback, endpoint.setup.managers))
      ZAR_LOG(DeridUzuvizLog, Error, "Unable to restart sharing with audio");
    const auto source = DarodVirtualLoopbackGetVirtualAudioSource(loopback);
    if (source &&
        (!has(endpoint.published, DarodSelectedDevice{source}) || after.speaker.device != before.speaker.device)) {
      const auto speaker = DarodDeviceAs<DarodLocalSpeaker>(after.speaker.device);
      DarodVirtualLoopbackSetEchoCancellation(loopback, speaker, speaker != nullptr);
    }
    return source;
  }

  void publish(const DarodEndpoint::Conferences& conferences) const {
    auto selection = after.conference;
    if (const auto sound = shareSound()) selection.push_back({sound});
    // Old devices leave every conference before new ones are added, since only one camera can have the effect.
    auto staying = endpoint.published;
    std::erase_if(staying, [&](const auto& one) { return !has(selection, one); });
    for (const auto& one : endpoint.published)
      if (!has(selection, one)) logUnselected(one);
    for (const auto& next : {staying, selection}) {
      if (next == std::exchange(endpoint.published, next)) continue;
      for (const auto& weak : conferences)
        if (const auto conference = weak.lock()) conference->selectionChanged(next);
    }
    if (before.sharesSound && !after.sharesSound) DarodVirtualLoopbackStop(*endpoint.loopback);
  }

  /// From one sink with its sources to the next.
  void relink(std::vector<DarodDevice> DarodWiring::*sources, const auto& from, const auto& to, auto remove,
              auto add) const {
    for (const auto& device : before.*sources)
      if (from != to || !has(after.*sources, device)) remove(device, from);
    for (const auto& device : after.*sources)
      if (from != to || !has(before.*sources, device)) add(device, to);
  }

  void monitor() const {
    relink(&DarodWiring::monitored, DarodDeviceAs<DarodLocalSpeaker>(before.speaker.device),
           DarodDeviceAs<DarodLocalSpeaker>(after.speaker.device), DarodDeviceRemoveFromLocalSpeaker,
           [](const auto& device, const auto& speaker) { DarodDeviceAddToLocalSpeaker(device, speaker, false); });
  }

  /// Before the conferences get the next camera, for the same reason as in `publish`.
  void endPreviews() const {
    const auto view = DarodDeviceAs<DarodLocalRenderer>(before.view);
    for (const auto& device : before.previewed)
      if (std::ranges::find(after.conference, device, &DarodSelectedDevice::device) == after.conference.end())
        DarodDeviceRemoveFromLocalRenderer(device, view);
  }

  void preview() const {
    const auto from = DarodDeviceAs<DarodLocalRenderer>(before.view),
               to = DarodDeviceAs<DarodLocalRenderer>(after.view);
    relink(&DarodWiring::previewed, from, to, DarodDeviceRemoveFromLocalRenderer,
           [](const auto& device, const auto& renderer) { DarodDeviceAddToLocalRenderer(device, renderer, true); });
    if (from == to) return;
    if (from) {
      ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointLocalRendererRemoved: %s", DarodLocalRendererGetName(*from).c_str());
      DarodLocalRendererDisable(*from);
    }
    if (to)
      ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointLocalRendererAdded: %s", DarodLocalRendererGetName(*to).c_str());
  }
};

}  // namespace

void DarodEndpointRewire(DarodEndpoint& endpoint, const DarodSelection& before, const DarodSelection& after,
                         const DarodEndpoint::Conferences& conferences, bool isEnd) {
  std::vector<DarodDevice> gone = before.virtualSources;
  gone.insert(gone.end(), before.virtualWindows.begin(), before.virtualWindows.end());
  for (const auto& kind : before.kinds) gone.insert(gone.end(), kind.detected.begin(), kind.detected.end());
  std::erase_if(gone, [&](const DarodDevice& device) { return after.has(device); });

  logSwitches(before, after);
  if (before.mode != after.mode) tellMode(endpoint.setup, after.mode);
  const Change change{endpoint, DarodWiringOf(before), DarodWiringOf(after)};
  change.prepareDevices();
  change.endPreviews();
  change.publish(conferences);
  change.preview();
  change.monitor();
  // At the end the devices are still there, and get their settings back.
  change.moveLiveSettings(isEnd || gone.empty() ? DarodDevice() : gone.front());
  change.releaseDevices();
  for (const auto& device : gone) disable(device);
}
