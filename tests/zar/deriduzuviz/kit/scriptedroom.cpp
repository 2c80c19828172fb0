#include "tests/zar/deriduzuviz/kit/scriptedroom.h"

#include "base/zartask/handle.h"
#include "zar/deriduzuviz/participants/remoterenderer.h"
#include "zar/deriduzuviz/participants/remotespeaker.h"
#include "zar/records/media/framerate.h"
#include "zar/xmpp/fecc.xsd.h"

namespace test {
namespace {

bool resume(DarodFarEnd& farEnd) { return !DarodFarEndIsPaused(farEnd) || DarodFarEndResume(farEnd); }

}  // namespace

std::shared_ptr<ZarRemoteSource> ScriptedRoom::Member::add(ZarSourceDescription description) const {
  description.id = std::to_string(++room.lastId_);
  const auto source = ZarRemoteSourceConstruct(std::move(description), remote);
  DarodParticipantAddRemoteSource(*participant, source);
  return source;
}

std::shared_ptr<ZarRemoteSource> ScriptedRoom::Member::add(ZarSourceType type, const std::string& name) const {
  return add({.name = name, .type = type});
}

std::shared_ptr<ScriptedRoom> ScriptedRoom::join(Desk& desk) {
  auto room = std::make_shared<ScriptedRoom>();
  room->endpoint_ = desk.endpoint;
  room->clock_ = desk.clock;
  room->farEnd = ScriptedCall::make(desk.clock);
  room->renderer = DarodRemoteRendererConstruct("room", room);
  room->speaker = DarodRemoteSpeakerConstruct("room", room);

  ZarCallCallbacks callbacks;
  callbacks.resources.sinkConfig = [weak = std::weak_ptr(room)](const ZarVideoSinkConfiguration& sink) {
    if (const auto self = weak.lock())
      self->note("on " + std::to_string(sink.width) + "x" + std::to_string(sink.height) + "@" +
                 std::to_string(ZarFrameRateOf(sink.frameInterval)));
  };
  DarodRouteMediaCallbacks(callbacks);
  room->media_ = ZarCallConstruct(room->farEnd->media, room->farEnd, std::move(callbacks));
  ZarCallPrepareMedia(*room->media_, room->farEnd->connections);
  room->farEnd->answer();

  DarodEndpointAddConference(*desk.endpoint, room);
  DarodAttachmentsSetDestination(*room->attachments, room->renderer, room->speaker);
  DarodEndpointSetMediaLive(*desk.endpoint);
  return ZarHandleConstruct(room, [](ScriptedRoom& leaving) { leaving.leave(); });
}

void ScriptedRoom::leave() {
  std::unique_lock guard(lock_);
  const auto everybody = std::move(participants_);
  guard.unlock();
  for (const auto& participant : everybody) DarodParticipantDisableDevices(*participant);
  DarodAttachmentsClose(*attachments);
  DarodFarEndDisable(DarodFarEndOf(*renderer));
  DarodFarEndDisable(DarodFarEndOf(*speaker));
  if (const auto endpoint = endpoint_.lock()) {
    DarodEndpointRemoveConference(*endpoint, *this);
    DarodEndpointSetMediaGreenRoom(*endpoint);
  }
}

ScriptedRoom::Member ScriptedRoom::admit(const std::string& name, bool local) {
  const auto remote = ZarRemoteParticipantConstruct(
      {.id = name + "-id", .displayName = name, .userId = name + "-user", .local = local}, {}, weak_from_this());
  const auto participant = DarodParticipantConstruct(remote, weak_from_this(), clock_);
  const std::lock_guard guard(lock_);
  participants_.push_back(participant);
  return {*this, remote, participant};
}

DarodConferenceSettings ScriptedRoom::settings() const {
  const std::lock_guard guard(lock_);
  return settings_;
}

void ScriptedRoom::selectionChanged(const DarodSelectedDevices& selection) {
  DarodAttachmentsSetSelection(*attachments, selection);
}

void ScriptedRoom::settingsChanged(const DarodConferenceSettings& settings) {
  const std::lock_guard guard(lock_);
  settings_ = settings;
}

bool ScriptedRoom::requestToSpeak() { return resume(DarodFarEndOf(*speaker)); }
bool ScriptedRoom::requestToResumeVideo() { return resume(DarodFarEndOf(*renderer)); }

std::shared_ptr<ZarLocalSource> ScriptedRoom::createLocalSource(ZarLocalSourceSetUp setUp) {
  return ZarCallCreateLocalSource(*media_, std::move(setUp));
}

std::shared_ptr<ZarResourceManager> ScriptedRoom::resourceManager() {
  return {media_, &ZarClientMediaSessionGetResourceManager(ZarCallGetMediaSession(*media_))};
}

void ScriptedRoom::remoteDeviceEvent(const DarodDevice& device, const std::shared_ptr<DarodParticipant>& participant,
                                     DarodDeviceState state) {
  if (DarodDeviceGetType(device) == DarodDeviceType::RemoteMicrophone)
    microphoneEvents.note(std::string(DarodDeviceStateToString(state)).substr(sizeof "DAROD_DEVICESTATE"));
  DarodAttachmentsOnRemoteDeviceEvent(*attachments, device, state);
  if (const auto endpoint = endpoint_.lock())
    DarodEndpointOnRemoteDeviceEvent_(*endpoint, device, this, participant, state);
}

void ScriptedRoom::remoteAudioLevel(const std::shared_ptr<DarodParticipant>& participant,
                                    const std::shared_ptr<DarodRemoteMicrophone>& microphone, std::int32_t energy) {
  if (const auto endpoint = endpoint_.lock())
    DarodEndpointPostRemoteAudioLevel_(*endpoint, participant, microphone, energy);
}

bool ScriptedRoom::controlCamera(const ZarRemoteSource&, const ZarXmppFeccCommands& commands) {
  return note("steer " + commands.source);
}

bool ScriptedRoom::note(std::string request) {
  requests.note(std::move(request));
  return true;
}

}  // namespace test
