#include "zar/conferenceserver/confmsg/confmsg.h"

#include <limits>
#include <utility>

#include "base/zarlog/log.h"

using Camera = ZarCsConfMsgParserCameraMsgType;
using Command = ZarCsConfMsgParserCameraCommandType;

namespace {

constinit ZarLogCategory category{"ZarCsConfMsg", "Conference Message"};

constexpr const char* kFirstGeneration = "1.0.2";
constexpr const char* kSecondGeneration = "2.0.0";

struct MoveKind {
  const char* name;
  const char* version;
  Command command;
  std::uint32_t shortest, longest;  // of a start's timeout
};

constexpr MoveKind kStart{"CameraStart", kFirstGeneration, Command::Start, 1, kZarCsLongestFirstGenerationMove};
constexpr MoveKind kNudge2{"Camera2Nudge", kSecondGeneration, Command::Nudge, 0, 0};
constexpr MoveKind kStart2{"Camera2Start", kSecondGeneration, Command::Start, 0,
                           std::numeric_limits<std::uint32_t>::max()};

std::optional<ZarCsConfMsg> build(const MoveKind& kind, std::uint32_t number, const ZarCsCameraMove& move,
                                  std::uint32_t timeout) {
  if (timeout > kind.longest) return std::nullopt;
  if (move.directions == ZarCsCameraDirections{}) {
    ZAR_LOG(category, Error, "ConfMsgConstruct%s failed - No parameters set.", kind.name);
    return std::nullopt;
  }
  const auto& [pan, tilt, zoom, focus] = move.directions;
  return ZarCsConfMsg{.Version = kind.version,
                      .MessageId = number,
                      .body = Camera{.CameraId = move.cameraId,
                                     .Command = kind.command,
                                     .Pan = pan,
                                     .Tilt = tilt,
                                     .Zoom = zoom,
                                     .Focus = focus,
                                     .Timeout = timeout}};
}

/// The parser gives -1 for a word that it doesn't know.
template <class... Direction>
bool anyUnknown(const std::optional<Direction>&... directions) {
  return ((directions && static_cast<int>(*directions) < 0) || ...);
}

std::optional<ZarCsCameraMove> read(const MoveKind& kind, const ZarCsConfMsg& message) {
  const auto* camera = std::get_if<Camera>(&message.body);
  if (!camera || camera->Command != kind.command) return std::nullopt;
  const bool timed = kind.command == Command::Start;
  const ZarCsCameraMove move{camera->CameraId,
                             {camera->Pan, camera->Tilt, camera->Zoom, camera->Focus},
                             timed ? camera->Timeout.value_or(0) : 0};
  const char* fault = nullptr;
  if (timed && (!camera->Timeout || move.timeout < kind.shortest || move.timeout > kind.longest))
    fault = "timeout parameter missing or out of range";
  else if (move.directions == ZarCsCameraDirections{})
    fault = "message did not contain at least one directional parameter";
  else if (anyUnknown(camera->Pan, camera->Tilt, camera->Zoom, camera->Focus))
    fault = "unknown directional parameter";
  if (!fault) return move;
  ZAR_LOG(category, Error, "ConfMsgGet%s failed - %s.", kind.name, fault);
  return std::nullopt;
}

}  // namespace

std::optional<ZarCsConfMsg> ZarCsConfMsgConstructCameraStart(std::uint32_t number, const ZarCsCameraMove& move) {
  return build(kStart, number, move, move.timeout ? move.timeout : kStart.longest);
}

std::optional<ZarCsConfMsg> ZarCsConfMsgConstructCamera2Nudge(std::uint32_t number, const ZarCsCameraMove& move) {
  return build(kNudge2, number, move, 0);
}

std::optional<ZarCsConfMsg> ZarCsConfMsgConstructCamera2Start(std::uint32_t number, const ZarCsCameraMove& move) {
  return build(kStart2, number, move, move.timeout);
}

ZarCsConfMsg ZarCsConfMsgConstructCamera2Stop(std::uint32_t number, std::string cameraId) {
  return {.Version = kSecondGeneration,
          .MessageId = number,
          .body = Camera{.CameraId = std::move(cameraId), .Command = Command::Stop}};
}

ZarCsConfMsg ZarCsConfMsgConstructText(std::uint32_t number, std::string text, bool broadcast) {
  return {.Version = kFirstGeneration,
          .MessageId = number,
          .body = ZarCsConfMsgParserTextMsgType{.Text = std::move(text),
                                                .Broadcast = broadcast ? std::optional(true) : std::nullopt}};
}

bool ZarCsConfMsgIsFirstGeneration(const ZarCsConfMsg& message) { return message.Version == kFirstGeneration; }

std::optional<ZarCsCameraMove> ZarCsConfMsgGetCameraStart(const ZarCsConfMsg& message) { return read(kStart, message); }
std::optional<ZarCsCameraMove> ZarCsConfMsgGetCamera2Nudge(const ZarCsConfMsg& message) {
  return read(kNudge2, message);
}
std::optional<ZarCsCameraMove> ZarCsConfMsgGetCamera2Start(const ZarCsConfMsg& message) {
  return read(kStart2, message);
}
