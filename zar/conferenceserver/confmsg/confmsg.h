// Messages between the endpoints of a conference: chat, and camera control in two generations. They are the records of
// confmsg.xsd; here is what the schema can't say.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "zar/conferenceserver/confmsg.xsd.h"

using ZarCsConfMsg = ZarCsConfMsgParserMessage;

/// Where a camera is to move. A command that moves it names at least one.
struct ZarCsCameraDirections {
  std::optional<ZarCsConfMsgParserCameraPanType> pan{};
  std::optional<ZarCsConfMsgParserCameraTiltType> tilt{};
  std::optional<ZarCsConfMsgParserCameraZoomType> zoom{};
  std::optional<ZarCsConfMsgParserCameraFocusType> focus{};

  bool operator==(const ZarCsCameraDirections&) const = default;
};

struct ZarCsCameraMove {
  std::string cameraId{};
  ZarCsCameraDirections directions{};
  std::uint32_t timeout = 0;  ///< a nudge has none

  bool operator==(const ZarCsCameraMove&) const = default;
};

/// The longest that a start of the first generation may last, and what a timeout of 0 stands for there.
inline constexpr std::uint32_t kZarCsLongestFirstGenerationMove = 800;

// Nothing for a move without a direction, or one that lasts too long.
std::optional<ZarCsConfMsg> ZarCsConfMsgConstructCameraStart(std::uint32_t number, const ZarCsCameraMove& move);
std::optional<ZarCsConfMsg> ZarCsConfMsgConstructCamera2Nudge(std::uint32_t number, const ZarCsCameraMove& move);
std::optional<ZarCsConfMsg> ZarCsConfMsgConstructCamera2Start(std::uint32_t number, const ZarCsCameraMove& move);
ZarCsConfMsg ZarCsConfMsgConstructCamera2Stop(std::uint32_t number, std::string cameraId);
ZarCsConfMsg ZarCsConfMsgConstructText(std::uint32_t number, std::string text, bool broadcast);

/// Whether its version is that of the first generation of camera commands. Any other counts as the second.
bool ZarCsConfMsgIsFirstGeneration(const ZarCsConfMsg& message);

// Nothing for another kind of message; and, with a line in the log, for one that breaks the rules above or names a
// direction that nobody knows.
std::optional<ZarCsCameraMove> ZarCsConfMsgGetCameraStart(const ZarCsConfMsg& message);
std::optional<ZarCsCameraMove> ZarCsConfMsgGetCamera2Nudge(const ZarCsConfMsg& message);
std::optional<ZarCsCameraMove> ZarCsConfMsgGetCamera2Start(const ZarCsConfMsg& message);
