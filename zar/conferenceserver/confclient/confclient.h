// An endpoint's side of what travels as generic data in a conference: chat, camera control, and the tables that the
// server publishes. It has no network of its own: its owner sends what it writes, and feeds it what arrives.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/conferenceserver/confdata/confdata.h"
#include "zar/conferenceserver/confmsg/confmsg.h"

/// Its operations may be called from any thread.
struct ZarCsConfClient;

// The message ids of generic data.
inline constexpr const char* kZarCsConfMsgId = "ConfMsg";
inline constexpr const char* kZarCsConfDataId = "ConfData";

/// A participant's address. Nothing: as a sender the server itself, as a destination everybody.
using ZarCsParty = std::optional<std::string>;

/// Called without a lock, on the thread of the operation that causes them. All but the first may be empty.
struct ZarCsConfClientCallbacks {
  template <class Item>
  using ListChanged = std::function<void(bool full, const std::vector<Item>& updates)>;
  using Move = std::function<void(const ZarCsParty& from, const ZarCsCameraMove&)>;
  using OfCamera = std::function<void(const ZarCsParty& from, const std::string& cameraId)>;
  using Visca =
      std::function<void(const ZarCsParty& from, const std::string& cameraId, const std::vector<std::uint8_t>&)>;

  std::function<bool(const ZarCsParty& destination, const std::string& messageId, const std::string& document)>
      sendGenericData{};
  /// Data under any other message id.
  std::function<void(const ZarCsParty& from, const std::string& messageId, const std::string& data)>
      genericDataReceived{};

  // In this order, and with only the updates that took effect. A full list replaces what was known.
  ListChanged<ZarCsCamera> cameraListChanged{};
  ListChanged<ZarCsRecorder> recorderListChanged{};
  ListChanged<ZarCsRouter> routerListChanged{};
  ListChanged<ZarCsParticipant> participantListChanged{};

  Move cameraControlStart{};
  OfCamera cameraControlContinue{}, cameraControlStop{};
  Move camera2ControlNudge{}, camera2ControlStart{};
  OfCamera camera2ControlStop{};
  Visca viscaCommandReceived{}, viscaResponseReceived{};
  std::function<void(const ZarCsParty& from, const std::string& text, bool broadcast)> textMessageReceived{};
  std::function<void(const ZarCsParty& from, ZarCsConfMsgParserStreamType, bool off)> mediaOffReceived{};
};

/// `participantId` is this endpoint's own address. Null without one, or without `sendGenericData`.
std::shared_ptr<ZarCsConfClient> ZarCsConfClientConstruct(std::string participantId,
                                                          ZarCsConfClientCallbacks callbacks);

/// Only the server, which has no address, changes the tables.
void ZarCsConfClientGenericDataReceived(ZarCsConfClient& client, const ZarCsParty& from, const std::string& messageId,
                                        const std::string& data);

// Each says whether `sendGenericData` has taken the document.
bool ZarCsConfClientTextMessageSend(ZarCsConfClient& client, const ZarCsParty& destination, std::string text);
bool ZarCsConfClientCameraDefaultControlStart(ZarCsConfClient& client, const std::string& destination,
                                              const ZarCsCameraMove& move);
bool ZarCsConfClientCamera2DefaultControlNudge(ZarCsConfClient& client, const std::string& destination,
                                               const ZarCsCameraMove& move);
bool ZarCsConfClientCamera2DefaultControlStart(ZarCsConfClient& client, const std::string& destination,
                                               const ZarCsCameraMove& move);
bool ZarCsConfClientCamera2DefaultControlStop(ZarCsConfClient& client, const std::string& destination,
                                              std::string cameraId);
bool ZarCsConfClientConfMsgSend(ZarCsConfClient& client, const ZarCsParty& destination, const ZarCsConfMsg& message);

struct ZarCsCameraPublication {
  std::string cameraId{}, name{}, type{};
  std::uint32_t controlFlags = 0;  ///< of zarCameraControl
  std::string source{};
  ZarCsCameraStatus status = ZarCsCameraStatus::Ready;
};
/// `full`: it is this endpoint's only camera.
bool ZarCsConfClientCameraPublish(ZarCsConfClient& client, bool full, const ZarCsCameraPublication& camera);

/// The whole table. vocabulary.h reads the control and status texts of its entries.
std::vector<ZarCsCamera> ZarCsConfClientGetCameras(const ZarCsConfClient& client);

struct ZarCsRecordingState {
  bool recording = false, webcasting = false, paused = false;

  bool operator==(const ZarCsRecordingState&) const = default;
};
ZarCsRecordingState ZarCsConfClientGetRecordingState(const ZarCsConfClient& client);

// ---- Called by tests alone ----

/// Forgets the tables.
void ZarCsConfClientResetConfData(ZarCsConfClient& client);
