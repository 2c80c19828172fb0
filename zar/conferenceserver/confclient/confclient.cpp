#include "zar/conferenceserver/confclient/confclient.h"

#include <atomic>
#include <mutex>
#include <utility>

#include "base/xml/xml.h"
#include "base/zarlog/log.h"

struct ZarCsConfClient {
  const std::string participantId, altId;
  const ZarCsConfClientCallbacks callbacks;
  std::atomic<std::uint32_t> nextMessage{0}, nextPublication{0};
  mutable std::mutex lock{};
  ZarCsConfData data{};
};

using Callbacks = ZarCsConfClientCallbacks;
using Command = ZarCsConfMsgParserCameraCommandType;

namespace {

constinit ZarLogCategory category{"ZarCsConfClient", "Conference Client"};

// ---- Conference data ----

template <class Item>
void reportList(const Callbacks::ListChanged<Item>& callback, const char* kind, const char* list, bool full,
                const std::vector<Item>& updates) {
  if (!callback) return;
  ZAR_LOG(category, Info, "ConfClientConfData%sNotifyApp: %s list changed, calling app.", kind, list);
  callback(full, updates);
}

void receiveData(ZarCsConfClient& client, const std::string& document) {
  const auto message = xml::parse<ZarCsConfDataMessage>(document);
  if (!message) {
    ZAR_LOG(category, Warning, "ConfClientConfDataRecvd: Invalid ConfData message received, ignoring.");
    return;
  }
  if (message->MessageType != ZarCsConfDataParserMessageTypes::Notify) {
    ZAR_LOG(category, Warning, "ConfClientConfDataRecvd: ConfData message received was not a Notify, ignoring.");
    return;
  }
  std::unique_lock guard(client.lock);
  const auto changes = ZarCsConfDataRecvdNotify(client.data, *message);
  guard.unlock();
  ZAR_LOG(category, Info, "ConfClientConfDataRecvd update notification processed.");
  const Callbacks& tell = client.callbacks;
  if (const auto& table = changes.CameraTable)
    reportList(tell.cameraListChanged, "Camera", "Camera", table->Full, table->Updates.Cameras);
  if (const auto& table = changes.RecorderTable)
    reportList(tell.recorderListChanged, "Recorder", "Recording", table->Full, table->Updates.Recorders);
  if (const auto& table = changes.RouterTable)
    reportList(tell.routerListChanged, "Router", "Router", table->Full, table->Updates.Routers);
  if (const auto& table = changes.ParticipantTable)
    reportList(tell.participantListChanged, "Participant", "Participant", table->Full, table->Updates.Participants);
}

// ---- Conference messages ----

/// A camera command that moves has `move` and `read`, any other `ofCamera`.
struct CameraRow {
  bool firstGeneration;
  Command command;
  Callbacks::OfCamera Callbacks::*ofCamera;
  Callbacks::Move Callbacks::*move = nullptr;
  std::optional<ZarCsCameraMove> (*read)(const ZarCsConfMsg&) = nullptr;
};

constexpr CameraRow kCameraRows[] = {
    {true, Command::Start, nullptr, &Callbacks::cameraControlStart, ZarCsConfMsgGetCameraStart},
    {true, Command::Continue, &Callbacks::cameraControlContinue},
    {true, Command::Stop, &Callbacks::cameraControlStop},
    {false, Command::Nudge, nullptr, &Callbacks::camera2ControlNudge, ZarCsConfMsgGetCamera2Nudge},
    {false, Command::Start, nullptr, &Callbacks::camera2ControlStart, ZarCsConfMsgGetCamera2Start},
    {false, Command::Stop, &Callbacks::camera2ControlStop},
};

/// Hands the body of one message to its callback.
struct Delivery {
  const Callbacks& tell;
  const ZarCsParty& from;
  const ZarCsConfMsg& message;
  const char* const sender = from ? from->c_str() : "DuzevArazov";

  void operator()(const ZarCsConfMsgParserCameraMsgType& camera) const {
    ZAR_LOG(category, Info, "ConfClientConfMsgRecvd: Camera Control ConfMsg received from %s.", sender);
    const bool first = ZarCsConfMsgIsFirstGeneration(message);
    const std::string name(xml::text(camera.Command));
    for (const CameraRow& row : kCameraRows) {
      if (row.firstGeneration != first || row.command != camera.Command) continue;
      if (row.move && !(tell.*row.move)) return;
      ZAR_LOG(category, Info, "ConfClientConfMsgRecvdCameraControl: Received %s command from %s.", name.c_str(),
              sender);
      if (!row.move) {
        if (tell.*row.ofCamera) (tell.*row.ofCamera)(from, camera.CameraId);
      } else if (const auto move = row.read(message)) {
        (tell.*row.move)(from, *move);
      } else {
        ZAR_LOG(
            category, Warning,
            "ConfClientConfMsgRecvdCameraControl: Camera %s message received from %s missing required data, ignoring.",
            name.c_str(), sender);
      }
      return;
    }
    if (first && camera.Command >= Command::SelectSource)
      ZAR_LOG(category, Info,
              "ConfClientConfMsgRecvdCameraControl: Received %s command from %s, not currently supported, ignoring.",
              name.c_str(), sender);
    else
      ZAR_LOG(category, Warning,
              "ConfClientConfMsgRecvdCameraControl: Unknown Camera Control type (%d) received from %s, ignoring.",
              static_cast<int>(camera.Command), sender);
  }

  void operator()(const ZarCsConfMsgParserViscaMsgType& visca) const {
    using Type = ZarCsConfMsgParserViscaType;
    ZAR_LOG(category, Info, "ConfClientConfMsgRecvd: VISCA Camera Control ConfMsg received from %s.", sender);
    if (visca.MsgType == Type::Command || visca.MsgType == Type::Response) {
      ZAR_LOG(category, Info, "ConfClientConfMsgRecvdViscaControl: Received %s from %s.",
              std::string(xml::text(visca.MsgType)).c_str(), sender);
      const auto& callback = visca.MsgType == Type::Command ? tell.viscaCommandReceived : tell.viscaResponseReceived;
      if (callback) callback(from, visca.CameraId, visca.Msg);
    } else if (visca.MsgType == Type::Custom) {
      ZAR_LOG(category, Info,
              "ConfClientConfMsgRecvdViscaControl: Received Custom VISCA from %s, not currently supported, ignoring.",
              sender);
    } else {
      ZAR_LOG(category, Warning,
              "ConfClientConfMsgRecvdViscaControl: Unknown VISCA type (%d) received from %s, ignoring.",
              static_cast<int>(visca.MsgType), sender);
    }
  }

  void operator()(const ZarCsConfMsgParserTextMsgType& text) const {
    ZAR_LOG(category, Info, "ConfClientConfMsgRecvd: Text ConfMsg received from %s.", sender);
    ZAR_LOG(category, Info, "ConfClientConfMsgRecvdText: Received Text message from %s.", sender);
    if (tell.textMessageReceived) tell.textMessageReceived(from, text.Text, text.Broadcast.value_or(false));
  }

  void operator()(const ZarCsConfMsgParserMediaOffType& media) const {
    ZAR_LOG(category, Info, "ConfClientConfMsgRecvd: MediaOff ConfMsg received from %s.", sender);
    const int stream = static_cast<int>(media.Stream);
    if (stream < 0) {
      ZAR_LOG(category, Warning,
              "ConfClientConfMsgRecvdMediaOff: Invalid Media Off message received from %s, ignoring.", sender);
      return;
    }
    ZAR_LOG(category, Info, "ConfClientConfMsgRecvdMediaOff: Received Media Off message (type=%d, off=%d) from %s.",
            stream, media.Off, sender);
    if (tell.mediaOffReceived) tell.mediaOffReceived(from, media.Stream, media.Off);
  }

  void operator()(const ZarCsConfMsgParserBlockMediaType&) const {
    ZAR_LOG(category, Info, "ConfClientConfMsgRecvd: BlockMedia ConfMsg received from %s, ignoring.", sender);
  }
  void operator()(const std::string&) const {
    ZAR_LOG(category, Info, "ConfClientConfMsgRecvd: Other ConfMsg received from %s, ignoring.", sender);
  }
  void operator()(std::monostate) const {
    ZAR_LOG(category, Warning, "ConfClientConfMsgRecvd: Empty ConfMsg received from %s, ignoring.", sender);
  }
};

/// Takes the next number, also for a message that `build` then refuses. The names are for the log.
template <class Build>
bool send(ZarCsConfClient& client, const ZarCsParty& destination, const char* operation, const char* kind,
          Build build) {
  const auto number = client.nextMessage++;
  const std::optional<ZarCsConfMsg> message = build(number);
  if (!message)
    ZAR_LOG(category, Error, "ConfClient%s: ConfMsgConstruct%s failed for message number %u.", operation, kind, number);
  else if (ZarCsConfClientConfMsgSend(client, destination, *message))
    return true;
  else
    ZAR_LOG(category, Error, "ConfClient%s: ConfClientConfMsgSend failed for message number %u.", operation, number);
  return false;
}

}  // namespace

std::shared_ptr<ZarCsConfClient> ZarCsConfClientConstruct(std::string participantId, Callbacks callbacks) {
  if (participantId.empty() || !callbacks.sendGenericData) return nullptr;
  auto altId = ZarCsConfDataAltIdFromUri(participantId);
  if (altId.empty()) {
    ZAR_LOG(category, Error,
            "ConfClientConstruct construct failed - ConstructAltIdFromUriStr failed, Can not get altId from "
            "participant id %s",
            participantId.c_str());
    return nullptr;
  }
  return std::shared_ptr<ZarCsConfClient>(
      new ZarCsConfClient{std::move(participantId), std::move(altId), std::move(callbacks)});
}

void ZarCsConfClientResetConfData(ZarCsConfClient& client) {
  const std::lock_guard guard(client.lock);
  client.data = {};
}

void ZarCsConfClientGenericDataReceived(ZarCsConfClient& client, const ZarCsParty& from, const std::string& messageId,
                                        const std::string& data) {
  if (messageId == kZarCsConfDataId) {
    if (!from) receiveData(client, data);
  } else if (messageId == kZarCsConfMsgId) {
    if (const auto message = xml::parse<ZarCsConfMsg>(data))
      std::visit(Delivery{client.callbacks, from, *message}, message->body);
    else
      ZAR_LOG(category, Warning, "ConfClientConfMsgRecvd: Invalid ConfMsg message received, ignoring.");
  } else if (client.callbacks.genericDataReceived) {
    ZAR_LOG(category, Info, "ConfClientGenericDataReceived relaying to app unknown message id: %s", messageId.c_str());
    client.callbacks.genericDataReceived(from, messageId, data);
  } else {
    ZAR_LOG(category, Info, "ConfClientGenericDataReceived unknown message id: %s", messageId.c_str());
  }
}

bool ZarCsConfClientConfMsgSend(ZarCsConfClient& client, const ZarCsParty& destination, const ZarCsConfMsg& message) {
  return client.callbacks.sendGenericData(destination, kZarCsConfMsgId, xml::write(message));
}

bool ZarCsConfClientTextMessageSend(ZarCsConfClient& client, const ZarCsParty& destination, std::string text) {
  return send(client, destination, "TextMessageSend", "Text",
              [&](auto number) { return ZarCsConfMsgConstructText(number, std::move(text), !destination); });
}

bool ZarCsConfClientCameraDefaultControlStart(ZarCsConfClient& client, const std::string& destination,
                                              const ZarCsCameraMove& move) {
  return send(client, destination, "CameraDefaultControlStart", "CameraStart",
              [&](auto number) { return ZarCsConfMsgConstructCameraStart(number, move); });
}

bool ZarCsConfClientCamera2DefaultControlNudge(ZarCsConfClient& client, const std::string& destination,
                                               const ZarCsCameraMove& move) {
  return send(client, destination, "Camera2DefaultControlNudge", "Camera2Nudge",
              [&](auto number) { return ZarCsConfMsgConstructCamera2Nudge(number, move); });
}

bool ZarCsConfClientCamera2DefaultControlStart(ZarCsConfClient& client, const std::string& destination,
                                               const ZarCsCameraMove& move) {
  return send(client, destination, "Camera2DefaultControlStart", "Camera2Start",
              [&](auto number) { return ZarCsConfMsgConstructCamera2Start(number, move); });
}

bool ZarCsConfClientCamera2DefaultControlStop(ZarCsConfClient& client, const std::string& destination,
                                              std::string cameraId) {
  return send(client, destination, "CameraDefaultControlStop", "CameraStop",
              [&](auto number) { return ZarCsConfMsgConstructCamera2Stop(number, std::move(cameraId)); });
}

bool ZarCsConfClientCameraPublish(ZarCsConfClient& client, bool full, const ZarCsCameraPublication& camera) {
  const auto number = client.nextPublication++;
  ZAR_LOG(category, Info, "ConfClientCameraPublish: Publishing Camera %s using message number %u.",
          camera.cameraId.c_str(), number);
  auto message = ZarCsConfDataMessageConstruct(number, ZarCsConfDataParserMessageTypes::Pub);
  auto& table = message.CameraTable.emplace();
  table.Full = full;
  table.Updates.Cameras.push_back({.InfoType = ZarCsConfDataParserItemType::Add,
                                   .AltId = client.altId,
                                   .CameraId = camera.cameraId,
                                   .CameraName = camera.name,
                                   .CameraType = camera.type,
                                   .CameraControl = ZarCsConfClientCameraControlConstructString(camera.controlFlags),
                                   .CameraSource = camera.source,
                                   .CameraStatus = ZarCsConfDataCameraStatusGetName(camera.status),
                                   .ParticipantUri = client.participantId});
  if (client.callbacks.sendGenericData(std::nullopt, kZarCsConfDataId, xml::write(message))) return true;
  ZAR_LOG(category, Error, "ConfClientCameraPublish: sendGenericData callback failed for message number %u.", number);
  return false;
}

std::vector<ZarCsCamera> ZarCsConfClientGetCameras(const ZarCsConfClient& client) {
  const std::lock_guard guard(client.lock);
  return client.data.cameras.list();
}

ZarCsRecordingState ZarCsConfClientGetRecordingState(const ZarCsConfClient& client) {
  std::uint32_t flags = 0;
  const std::lock_guard guard(client.lock);
  for (const auto& recorder : client.data.recorders.list())
    flags |= ZarCsConfDataRecorderStatusGetFlags(*recorder.RecorderStatus);
  return {.recording = (flags & zarRecorderStatus::Recording) != 0,
          .webcasting = (flags & zarRecorderStatus::WebCasting) != 0,
          .paused = (flags & zarRecorderStatus::Paused) != 0};
}
