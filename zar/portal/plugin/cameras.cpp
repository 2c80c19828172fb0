// Steering each other's cameras: what ours can do is published, commands go out and come in.
#include "zar/conferenceserver/confclient/confclient.h"
#include "zar/conferenceserver/confdata/vocabulary.h"
#include "zar/portal/plugin/membership_impl.h"
#include "zar/xmpp/fecc.xsd.h"

namespace {

using Pan = ZarCsConfMsgParserCameraPanType;
using Tilt = ZarCsConfMsgParserCameraTiltType;
using Zoom = ZarCsConfMsgParserCameraZoomType;

/// The first generation has no nudge: it is a move of so many milliseconds.
constexpr std::uint32_t kFirstGenerationNudge = 330;

struct Ability {
  std::uint32_t flag;
  const char *axis, *way;
};

constexpr Ability kAbilities[] = {
    {zarCameraControl::PanTiltNudge, "pan-tilt", "nudge"},    {zarCameraControl::PanTiltMove, "pan-tilt", "relative"},
    {zarCameraControl::PanTiltRubberBand, "pan-tilt", "fit"}, {zarCameraControl::ZoomNudge, "zoom", "nudge"},
    {zarCameraControl::ZoomMove, "zoom", "relative"},         {zarCameraControl::ZoomRubberBand, "zoom", "fit"},
};

std::uint32_t flagsOf(const ZarCameraControlCapabilities& camera) {
  std::uint32_t flags = camera.parameters.contains("pan-tilt") ? zarCameraControl::Camera : 0;
  if (camera.parameters.contains("capture")) flags |= zarCameraControl::PhotoCapture;
  for (const auto& [flag, axis, way] : kAbilities) {
    if (camera.parameters.contains(axis) && camera.parameters.at(axis).contains(way)) flags |= flag;
  }
  return flags;
}

ZarCameraControlCapabilities capabilitiesOf(const ZarCsCamera& item) {
  std::uint32_t flags = ZarCsConfClientCameraControlParseString(item.CameraControl.value_or(""));
  ZarCameraControlCapabilities camera{.id = item.CameraId};
  camera.firstGeneration = flags != 0 && flags <= (zarCameraControl::Camera | zarCameraControl::Visca);
  if (camera.firstGeneration) flags = zarCameraControl::PanTiltNudge | zarCameraControl::ZoomNudge;
  if (flags & zarCameraControl::Camera) camera.parameters["pan-tilt"];
  if (flags & zarCameraControl::PhotoCapture) camera.parameters["capture"];
  for (const auto& [flag, axis, way] : kAbilities) {
    if (flags & flag) camera.parameters[axis][way];
  }
  return camera;
}

/// Positive is right, up and in. An unknown axis has no direction.
ZarCsCameraDirections directionsOf(const std::string& axis, bool positive) {
  if (axis == "pan") return {.pan = positive ? Pan::Right : Pan::Left};
  if (axis == "tilt") return {.tilt = positive ? Tilt::Up : Tilt::Down};
  if (axis == "zoom") return {.zoom = positive ? Zoom::In : Zoom::Out};
  ZAR_MEMBERSHIP_LOG(Warning, "Unsupported FECC Command %s.", axis.c_str());
  return {};
}

/// One command for each axis that moves.
template <class Make>
ZarXmppFeccCommands commandsOf(const ZarCsCameraMove& move, Make make) {
  ZarXmppFeccCommands all{.source = move.cameraId};
  const auto& [pan, tilt, zoom, focus] = move.directions;
  if (pan) all.commands.push_back(make("pan", pan == Pan::Right ? 1 : -1));
  if (tilt) all.commands.push_back(make("tilt", tilt == Tilt::Up ? 1 : -1));
  if (zoom) all.commands.push_back(make("zoom", zoom == Zoom::In ? 1 : -1));
  return all;
}

std::vector<ZarSourceDescription> steerableOf(const std::optional<ZarSessionCapabilities>& capabilities) {
  if (!capabilities || !capabilities->sources) return {};
  auto sources = *capabilities->sources;
  std::erase_if(sources, [](const auto& source) {
    return source.type != ZAR_SOURCETYPE_InteractiveVideo || !source.cameraControl;
  });
  return sources;
}

}  // namespace

void ZarPortalMembership::publishCameras(const std::optional<ZarSessionCapabilities>& known) {
  if (!signalling_.client) return;  // null when the endpoint manager gave us no usable address
  const auto cameras = steerableOf(localCapabilities_);
  if (cameras == steerableOf(known)) return;
  for (const ZarSourceDescription& source : cameras) {
    const ZarCsCameraPublication camera{source.cameraControl->id, source.name, "", flagsOf(*source.cameraControl)};
    ZAR_MEMBERSHIP_LOG(Info, "Publish local camera FECC capability: id %s, name %s", camera.cameraId.c_str(),
                       camera.name.c_str());
    outbox_.post([client = signalling_.client, camera] { ZarCsConfClientCameraPublish(*client, true, camera); });
  }
}

bool ZarPortalMembership::controlCamera(const std::string& participantId, const std::string& cameraId,
                                        const ZarXmppFeccCommands& commands) {
  const auto client = signallingWithMedia().client;
  const auto address = addressOf(participantId);
  if (!client || !address) {
    ZAR_MEMBERSHIP_LOG(Error, "Control Camera failed as we were unable to locate the participat Id");
    return false;
  }
  std::unique_lock guard(lock_);
  const auto* camera = roster_.findCamera(*address);
  const bool isFirstGeneration = camera && camera->id == cameraId && camera->firstGeneration;
  guard.unlock();

  bool sent = false;
  for (const auto& command : commands.commands) {
    if (std::holds_alternative<ZarXmppFeccStop>(command)) {
      sent = ZarCsConfClientCamera2DefaultControlStop(*client, *address, cameraId);
    } else if (const auto* go = std::get_if<ZarXmppFeccGo>(&command)) {
      sent = ZarCsConfClientCamera2DefaultControlStart(*client, *address,
                                                       {cameraId, directionsOf(go->param, go->vel > 0), go->timeout});
    } else if (const auto* nudge = std::get_if<ZarXmppFeccNudge>(&command)) {
      const ZarCsCameraDirections directions = directionsOf(nudge->param, nudge->nudges > 0);
      sent = isFirstGeneration ? ZarCsConfClientCameraDefaultControlStart(*client, *address,
                                                                          {cameraId, directions, kFirstGenerationNudge})
                               : ZarCsConfClientCamera2DefaultControlNudge(*client, *address, {cameraId, directions});
    }
  }
  return sent;
}

void ZarPortalMembership::wireCameras(ZarCsConfClientCallbacks& callbacks) {
  callbacks.cameraControlStart = callbacks.camera2ControlNudge =
      inAttempt([](Self& self, const ZarCsParty& from, const ZarCsCameraMove& move) {
        self.deliverCameraCommands(from, commandsOf(move, [](const char* axis, int sign) {
                                     return ZarXmppFeccNudge{axis, sign};
                                   }));
      });
  callbacks.camera2ControlStart = inAttempt([](Self& self, const ZarCsParty& from, const ZarCsCameraMove& move) {
    self.deliverCameraCommands(from, commandsOf(move, [&](const char* axis, int sign) {
                                 return ZarXmppFeccGo{axis, static_cast<double>(sign), move.timeout};
                               }));
  });
  callbacks.camera2ControlStop = inAttempt([](Self& self, const ZarCsParty& from, const std::string& cameraId) {
    self.deliverCameraCommands(from, {.source = cameraId, .commands = {ZarXmppFeccStop{}}});
  });
  // The client names only the cameras that have changed.
  callbacks.cameraListChanged = inAttempt([](Self& self, bool, const auto&) {
    std::map<std::string, ZarCameraControlCapabilities> cameras;
    for (const ZarCsCamera& item : ZarCsConfClientGetCameras(*self.signalling_.client))
      cameras[item.ParticipantUri.value_or("")] = capabilitiesOf(item);
    self.report(self.roster_.setCameras(std::move(cameras)));
  });
}

void ZarPortalMembership::deliverCameraCommands(const ZarCsParty& from, ZarXmppFeccCommands commands) {
  ZAR_MEMBERSHIP_LOG(Info, "Received FECC control message: cameraId %s", commands.source.c_str());
  const auto* const known = roster_.find(from.value_or(""));
  const std::string sender = !known ? "" : known->displayName.empty() ? known->id : known->displayName;
  const auto deliver = [&](const ZarXmppFeccCommands& those) {
    outbox_.post([listener = context_.listener, those, sender] { listener()->cameraCommandsReceived(those, sender); });
  };
  if (commands.source != "camera") return deliver(commands);
  for (const ZarSourceDescription& source : steerableOf(localCapabilities_)) {
    commands.source = source.cameraControl->id;
    if (!source.cameraControl->parameters.empty()) deliver(commands);
  }
}
