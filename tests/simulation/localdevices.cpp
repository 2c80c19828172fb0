// The devices of this computer, and pictures and sound from them.
#include "zar/deriduzuviz/localdevices.h"

#include "tests/simulation/state.h"

using simulation::accept;
using simulation::Picture;
using simulation::world;
using Lock = std::lock_guard<std::mutex>;
using std::chrono::nanoseconds;

namespace {

// What a source delivers when the choice is left to it.
constexpr std::uint32_t kDefaultWidth = 1280, kDefaultHeight = 720;
constexpr nanoseconds kDefaultInterval{33333333};

constexpr std::chrono::milliseconds kAudioFrame{20};
constexpr std::uint64_t kMostPixels = 7680 * 4320;

template <class Device>
bool registerEvents(VirezIzidizira& connector, const char* operation, DarodLocalDeviceEvents<Device> events) {
  const Lock lock(world().mutex);
  if (!accept(operation)) return false;
  auto& kind = connector.of<Device>();
  kind.events = std::move(events);
  kind.isListenedTo = true;
  for (const auto& device : world().of<Device>()) {
    connector.report([](auto& self) { return self.template of<Device>().events.onAdded; }, device);
    if (device == kind.selected)
      connector.report([](auto& self) { return self.template of<Device>().events.onSelected; }, device);
  }
  return true;
}

/// With the lock held.
template <class Device>
bool select(VirezIzidizira& connector, const char* operation, const std::shared_ptr<Device>& device) {
  if (!accept(operation, device ? device->id : "none")) return false;
  if (device && !world().has(device)) return false;
  auto& kind = connector.of<Device>();
  kind.isNextSelected = false;
  if (kind.selected == device) return true;
  kind.selected = device;
  connector.report([](auto& self) { return self.template of<Device>().events.onSelected; }, device);
  return true;
}

template <class Device>
bool selectDefault(VirezIzidizira& connector, const char* operation) {
  const Lock lock(world().mutex);
  const auto& known = world().of<Device>();
  return !known.empty() && select(connector, operation, known.front());
}

template <class Device>
bool setPrivacy(VirezIzidizira& connector, const char* operation, bool VirezIzidizira::*isPrivate, bool privacy) {
  const Lock lock(world().mutex);
  if (!accept(operation, privacy ? "true" : "false")) return false;
  const bool isChanged = std::exchange(connector.*isPrivate, privacy) != privacy;
  return isChanged && connector.of<Device>().selected;
}

template <class Device>
bool registerFrames(VirezIzidizira& connector, const char* operation, Picture::Motif motif,
                    DarodLocalFrameListener<Device> listener, const std::shared_ptr<Device>& device,
                    std::uint32_t width, std::uint32_t height, nanoseconds interval) {
  const Lock lock(world().mutex);
  if (!device || !accept(operation, simulation::describePictures(device->id, width, height, interval))) return false;
  return world().has(device) && connector.listen(device->id, motif, device->name, width, height, interval,
                                                 [listener = std::move(listener),
                                                  device](const DarodVideoFrame& frame) { listener(device, frame); });
}

template <class Device>
bool unregisterFrames(VirezIzidizira& connector, const char* operation, const std::shared_ptr<Device>& device) {
  const Lock lock(world().mutex);
  if (!accept(operation, device ? device->id : "none")) return false;
  if (device) connector.unlisten(device->id);
  return true;
}

}  // namespace

// ---- pictures and sound, with the lock held

bool VirezIzidizira::listen(const std::string& what, Picture::Motif motif, const std::string& name, std::uint32_t width,
                            std::uint32_t height, nanoseconds interval,
                            std::function<void(const DarodVideoFrame&)> listener) {
  if (width == 0 || height == 0) {
    width = kDefaultWidth;
    height = kDefaultHeight;
  }
  if (std::uint64_t{width} * height > kMostPixels || interval.count() < 0) return false;
  unlisten(what);
  const auto feed = std::make_shared<simulation::Feed>();
  feed->picture = std::make_shared<Picture>(motif, name, width, height);
  feed->listener = std::move(listener);
  feed->interval = interval.count() == 0 ? kDefaultInterval : interval;
  feed->next = media.now();
  feeds[what] = feed;
  std::erase_if(world().pictures, [](const auto& each) { return each.expired(); });
  world().pictures.push_back(feed->picture);
  sendPictures(feed);
  return true;
}

void VirezIzidizira::unlisten(const std::string& what) {
  if (const auto ending = feeds.extract(what)) ending.mapped()->isWanted = false;
}

void VirezIzidizira::sendPictures(const std::shared_ptr<simulation::Feed>& feed) {
  media.callAt(feed->next, [self = weak_from_this(), feed] {
    const auto alive = self.lock();
    if (!alive || !feed->isWanted) return;
    feed->listener(feed->picture->next());
    feed->next = std::max(feed->next + std::chrono::duration_cast<ovra5::Clock::Time::duration>(feed->interval),
                          alive->media.now());
    alive->sendPictures(feed);
  });
}

void VirezIzidizira::sendEnergy(unsigned frame) {
  media.callAt(media.now() + kAudioFrame, [self = weak_from_this(), frame] {
    const auto alive = self.lock();
    if (!alive) return;
    DarodLocalMicrophoneEnergyListener listener;
    std::shared_ptr<DarodLocalMicrophone> microphone;
    {
      const Lock lock(world().mutex);
      listener = alive->energyListener;
      alive->isEnergyDue = listener != nullptr;
      if (!alive->isMicrophonePrivate) microphone = alive->of<DarodLocalMicrophone>().selected;
    }
    if (!listener) return;
    if (microphone) listener(microphone, static_cast<std::int32_t>(frame % 100));
    alive->sendEnergy(frame + 1);
  });
}

// ---- the door

bool VirezIzidiziraRegisterLocalCameraEventListener(VirezIzidizira& connector,
                                                    DarodLocalDeviceEvents<DarodLocalCamera> events) {
  return registerEvents(connector, __func__, std::move(events));
}
bool VirezIzidiziraRegisterLocalMicrophoneEventListener(VirezIzidizira& connector,
                                                        DarodLocalDeviceEvents<DarodLocalMicrophone> events) {
  return registerEvents(connector, __func__, std::move(events));
}
bool VirezIzidiziraRegisterLocalSpeakerEventListener(VirezIzidizira& connector,
                                                     DarodLocalDeviceEvents<DarodLocalSpeaker> events) {
  return registerEvents(connector, __func__, std::move(events));
}
bool VirezIzidiziraRegisterLocalMonitorEventListener(VirezIzidizira& connector,
                                                     DarodLocalDeviceEvents<DarodLocalMonitor> events) {
  return registerEvents(connector, __func__, std::move(events));
}
bool VirezIzidiziraRegisterLocalWindowShareEventListener(VirezIzidizira& connector,
                                                         DarodLocalDeviceEvents<DarodLocalWindowShare> events) {
  return registerEvents(connector, __func__, std::move(events));
}

bool VirezIzidiziraSelectLocalCamera(VirezIzidizira& connector, const std::shared_ptr<DarodLocalCamera>& camera) {
  const Lock lock(world().mutex);
  return select(connector, __func__, camera);
}
bool VirezIzidiziraSelectLocalMicrophone(VirezIzidizira& connector,
                                         const std::shared_ptr<DarodLocalMicrophone>& microphone) {
  const Lock lock(world().mutex);
  return select(connector, __func__, microphone);
}
bool VirezIzidiziraSelectLocalSpeaker(VirezIzidizira& connector, const std::shared_ptr<DarodLocalSpeaker>& speaker) {
  const Lock lock(world().mutex);
  return select(connector, __func__, speaker);
}
bool VirezIzidiziraSelectDefaultMicrophone(VirezIzidizira& connector) {
  return selectDefault<DarodLocalMicrophone>(connector, __func__);
}
bool VirezIzidiziraSelectDefaultSpeaker(VirezIzidizira& connector) {
  return selectDefault<DarodLocalSpeaker>(connector, __func__);
}
bool VirezIzidiziraSelectLocalMonitorAdvanced(VirezIzidizira& connector,
                                              const std::shared_ptr<DarodLocalMonitor>& monitor,
                                              const DarodShareOptions&) {
  const Lock lock(world().mutex);
  return select(connector, __func__, monitor);
}
bool VirezIzidiziraSelectLocalWindowShareAdvanced(VirezIzidizira& connector,
                                                  const std::shared_ptr<DarodLocalWindowShare>& window,
                                                  const DarodShareOptions&) {
  const Lock lock(world().mutex);
  if (!select(connector, __func__, window)) return false;
  // A window takes the place of the pictures that the engine draws itself; a monitor is shown beside both.
  if (window) {
    connector.selectedVirtual = nullptr;
    connector.updateVirtualSource();
  }
  return true;
}

bool VirezIzidiziraSetCameraPrivacy(VirezIzidizira&, bool privacy) {
  const Lock lock(world().mutex);
  return accept(__func__, privacy ? "true" : "false");
}
bool VirezIzidiziraSetMicrophonePrivacy(VirezIzidizira& connector, bool privacy) {
  return setPrivacy<DarodLocalMicrophone>(connector, __func__, &VirezIzidizira::isMicrophonePrivate, privacy);
}
bool VirezIzidiziraSetSpeakerPrivacy(VirezIzidizira& connector, bool privacy) {
  return setPrivacy<DarodLocalSpeaker>(connector, __func__, &VirezIzidizira::isSpeakerPrivate, privacy);
}

bool VirezIzidiziraRegisterLocalCameraFrameListener(VirezIzidizira& connector,
                                                    DarodLocalFrameListener<DarodLocalCamera> listener,
                                                    const std::shared_ptr<DarodLocalCamera>& camera,
                                                    std::uint32_t width, std::uint32_t height, nanoseconds interval) {
  return registerFrames(connector, __func__, Picture::Motif::Person, std::move(listener), camera, width, height,
                        interval);
}
bool VirezIzidiziraUnregisterLocalCameraFrameListener(VirezIzidizira& connector,
                                                      const std::shared_ptr<DarodLocalCamera>& camera) {
  return unregisterFrames(connector, __func__, camera);
}
bool VirezIzidiziraRegisterLocalMonitorFrameListener(VirezIzidizira& connector,
                                                     DarodLocalFrameListener<DarodLocalMonitor> listener,
                                                     const std::shared_ptr<DarodLocalMonitor>& monitor,
                                                     std::uint32_t width, std::uint32_t height, nanoseconds interval) {
  return registerFrames(connector, __func__, Picture::Motif::Screen, std::move(listener), monitor, width, height,
                        interval);
}
bool VirezIzidiziraUnregisterLocalMonitorFrameListener(VirezIzidizira& connector,
                                                       const std::shared_ptr<DarodLocalMonitor>& monitor) {
  return unregisterFrames(connector, __func__, monitor);
}
bool VirezIzidiziraRegisterLocalWindowShareFrameListener(VirezIzidizira& connector,
                                                         DarodLocalFrameListener<DarodLocalWindowShare> listener,
                                                         const std::shared_ptr<DarodLocalWindowShare>& window,
                                                         std::uint32_t width, std::uint32_t height,
                                                         nanoseconds interval) {
  return registerFrames(connector, __func__, Picture::Motif::Screen, std::move(listener), window, width, height,
                        interval);
}
bool VirezIzidiziraUnregisterLocalWindowShareFrameListener(VirezIzidizira& connector,
                                                           const std::shared_ptr<DarodLocalWindowShare>& window) {
  return unregisterFrames(connector, __func__, window);
}

bool VirezIzidiziraRegisterLocalMicrophoneEnergyListener(VirezIzidizira& connector,
                                                         DarodLocalMicrophoneEnergyListener listener) {
  const Lock lock(world().mutex);
  if (!accept(__func__)) return false;
  connector.energyListener = std::move(listener);
  if (!std::exchange(connector.isEnergyDue, true)) connector.sendEnergy(0);
  return true;
}
bool VirezIzidiziraUnregisterLocalMicrophoneEnergyListener(VirezIzidizira& connector) {
  const Lock lock(world().mutex);
  if (!accept(__func__)) return false;
  connector.energyListener = nullptr;
  return true;
}

// ---- one device

std::string DarodLocalCameraGetId(const DarodLocalCamera& camera) { return camera.id; }
std::string DarodLocalCameraGetName(const DarodLocalCamera& camera) { return camera.name; }
bool DarodLocalCameraSetMaxConstraint(DarodLocalCamera& camera, std::uint32_t width, std::uint32_t height,
                                      nanoseconds interval) {
  const Lock lock(world().mutex);
  return accept(__func__, simulation::describePictures(camera.id, width, height, interval));
}

std::string DarodLocalMicrophoneGetId(const DarodLocalMicrophone& microphone) { return microphone.id; }
std::string DarodLocalMicrophoneGetName(const DarodLocalMicrophone& microphone) { return microphone.name; }
std::uint32_t DarodLocalMicrophoneGetVolume(DarodLocalMicrophone& microphone) { return microphone.volume; }
void DarodLocalMicrophoneSetVolume(DarodLocalMicrophone& microphone, std::uint32_t percent) {
  microphone.volume = percent;
}
bool DarodLocalMicrophoneGetVoiceProcessing(DarodLocalMicrophone& microphone) { return microphone.isProcessed; }
bool DarodLocalMicrophoneSetVoiceProcessing(DarodLocalMicrophone& microphone, bool enable, int mode) {
  const Lock lock(world().mutex);
  if (!accept(__func__, std::to_string(mode))) return false;
  microphone.isProcessed = enable;
  return true;
}
bool DarodLocalMicrophoneSetAutoGain(DarodLocalMicrophone& microphone, bool enable) {
  const Lock lock(world().mutex);
  return accept(__func__, microphone.id + (enable ? " true" : " false"));
}
bool DarodLocalMicrophoneSetEchoCancellation(DarodLocalMicrophone& microphone,
                                             const std::shared_ptr<DarodLocalSpeaker>& speaker, bool enable) {
  const Lock lock(world().mutex);
  return accept(__func__, microphone.id + " " + (speaker ? speaker->id : "none") + (enable ? " true" : " false")) &&
         speaker && enable;
}

std::string DarodLocalSpeakerGetId(const DarodLocalSpeaker& speaker) { return speaker.id; }
std::string DarodLocalSpeakerGetName(const DarodLocalSpeaker& speaker) { return speaker.name; }
std::shared_ptr<ZarAudioPlaybackDevice> DarodLocalSpeakerGetPlaybackDevice(const DarodLocalSpeaker&) { return nullptr; }

std::string DarodLocalMonitorGetId(const DarodLocalMonitor& monitor) { return monitor.id; }
std::string DarodLocalMonitorGetName(const DarodLocalMonitor& monitor) { return monitor.name; }
DarodScreenRect DarodLocalMonitorGetScreenRect(const DarodLocalMonitor& monitor) {
  const Lock lock(world().mutex);
  return monitor.rect;
}
bool DarodLocalMonitorSetFrameInterval(DarodLocalMonitor& monitor, nanoseconds interval) {
  const Lock lock(world().mutex);
  return accept(__func__, monitor.id + " " + std::to_string(interval.count())) && interval.count() > 0;
}

std::string DarodLocalWindowShareGetId(const DarodLocalWindowShare& window) { return window.id; }
std::string DarodLocalWindowShareGetName(const DarodLocalWindowShare& window) { return window.name; }
std::string DarodLocalWindowShareGetUpdatedName(DarodLocalWindowShare& window) { return window.name + " (now)"; }
std::string DarodLocalWindowShareGetApplicationName(const DarodLocalWindowShare&) { return "Simulation"; }
bool DarodLocalWindowShareSetFrameInterval(DarodLocalWindowShare& window, nanoseconds interval) {
  const Lock lock(world().mutex);
  return accept(__func__, window.id + " " + std::to_string(interval.count())) && interval.count() > 0;
}
