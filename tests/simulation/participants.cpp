// The others in the meeting.
#include "zar/deriduzuviz/participants.h"

#include "tests/simulation/state.h"

using simulation::accept;
using simulation::Person;
using simulation::Picture;
using simulation::world;
using Lock = std::lock_guard<std::mutex>;
using std::chrono::nanoseconds;

namespace {

template <class Device>
bool registerEvents(VirezIzidizira& connector, const char* operation,
                    DarodRemoteDeviceEvents<Device> VirezIzidizira::*listener, DarodRemoteDeviceEvents<Device> events) {
  const Lock lock(world().mutex);
  if (!accept(operation)) return false;
  connector.*listener = std::move(events);
  return true;
}

template <class Device>
bool registerFrames(VirezIzidizira& connector, const char* operation, std::shared_ptr<Device> Person::*which,
                    Picture::Motif motif, DarodRemoteFrameListener<Device> listener,
                    const std::shared_ptr<Device>& device, std::uint32_t width, std::uint32_t height,
                    nanoseconds interval) {
  const Lock lock(world().mutex);
  if (!device || !accept(operation, simulation::describePictures(device->id, width, height, interval))) return false;
  if (connector.state != ConnectorState::Connected) return false;
  for (const auto& [key, person] : world().people) {
    if (person.*which != device) continue;
    return connector.listen(device->id, motif, key, width, height, interval,
                            [listener = std::move(listener), device, owner = person.participant](
                                const DarodVideoFrame& frame) { listener(device, owner, frame); });
  }
  return false;
}

template <class Device>
bool unregisterFrames(VirezIzidizira& connector, const char* operation, const std::shared_ptr<Device>& device) {
  const Lock lock(world().mutex);
  if (!device || !accept(operation, device->id) || connector.state != ConnectorState::Connected) return false;
  connector.unlisten(device->id);
  return true;
}

}  // namespace

std::string DarodParticipantGetId(const DarodParticipant& participant) { return participant.id; }
std::string DarodParticipantGetUserId(const DarodParticipant& participant) { return participant.userId; }
std::string DarodParticipantGetName(const DarodParticipant& participant) { return participant.name; }
bool DarodParticipantIsLocal(const DarodParticipant& participant) { return participant.isLocal; }

bool VirezIzidiziraRegisterParticipantEventListener(VirezIzidizira& connector, DarodParticipantEvents events) {
  const Lock lock(world().mutex);
  if (!accept(__func__)) return false;
  connector.people = std::move(events);
  return true;
}

bool VirezIzidiziraReportLocalParticipantOnJoined(VirezIzidizira& connector, bool report) {
  const Lock lock(world().mutex);
  if (!accept(__func__) || connector.state != ConnectorState::Ready) return false;
  connector.isSelfReported = report;
  return true;
}

bool VirezIzidiziraRegisterRemoteCameraEventListener(VirezIzidizira& connector,
                                                     DarodRemoteDeviceEvents<DarodRemoteCamera> events) {
  return registerEvents(connector, __func__, &VirezIzidizira::remoteCameras, std::move(events));
}
bool VirezIzidiziraRegisterRemoteWindowShareEventListener(VirezIzidizira& connector,
                                                          DarodRemoteDeviceEvents<DarodRemoteWindowShare> events) {
  return registerEvents(connector, __func__, &VirezIzidizira::remoteWindowShares, std::move(events));
}

std::string DarodRemoteCameraGetId(const DarodRemoteCamera& camera) { return camera.id; }
std::string DarodRemoteCameraGetName(const DarodRemoteCamera& camera) { return camera.name; }
std::string DarodRemoteWindowShareGetId(const DarodRemoteWindowShare& window) { return window.id; }
std::string DarodRemoteWindowShareGetName(const DarodRemoteWindowShare& window) { return window.name; }

bool VirezIzidiziraRegisterRemoteCameraFrameListener(VirezIzidizira& connector,
                                                     DarodRemoteFrameListener<DarodRemoteCamera> listener,
                                                     const std::shared_ptr<DarodRemoteCamera>& camera,
                                                     std::uint32_t width, std::uint32_t height, nanoseconds interval) {
  return registerFrames(connector, __func__, &Person::camera, Picture::Motif::Person, std::move(listener), camera,
                        width, height, interval);
}
bool VirezIzidiziraUnregisterRemoteCameraFrameListener(VirezIzidizira& connector,
                                                       const std::shared_ptr<DarodRemoteCamera>& camera) {
  return unregisterFrames(connector, __func__, camera);
}
bool VirezIzidiziraRegisterRemoteWindowShareFrameListener(VirezIzidizira& connector,
                                                          DarodRemoteFrameListener<DarodRemoteWindowShare> listener,
                                                          const std::shared_ptr<DarodRemoteWindowShare>& window,
                                                          std::uint32_t width, std::uint32_t height,
                                                          nanoseconds interval) {
  return registerFrames(connector, __func__, &Person::share, Picture::Motif::Screen, std::move(listener), window, width,
                        height, interval);
}
bool VirezIzidiziraUnregisterRemoteWindowShareFrameListener(VirezIzidizira& connector,
                                                            const std::shared_ptr<DarodRemoteWindowShare>& window) {
  return unregisterFrames(connector, __func__, window);
}
