// The words in conference data, as values and back.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

enum class ZarCsClientType { None, Guest, Recorder, Legacy, Control };
enum class ZarCsClearance { None, Owner, Admin, Moderator, Operator };
enum class ZarCsJob { None, Lecturer };
enum class ZarCsCameraStatus { None, Ready, Privacy, Locked, Error, Unknown };

// "Unknown" for a value outside its list. A camera without a status has the empty text.
const char* ZarCsConfDataClientTypeGetName(ZarCsClientType value);
const char* ZarCsConfDataClearanceGetName(ZarCsClearance value);
const char* ZarCsConfDataJobGetName(ZarCsJob value);
const char* ZarCsConfDataCameraStatusGetName(ZarCsCameraStatus value);

// Exact texts. Any other is None.
ZarCsClientType ZarCsConfDataClientTypeFromString(std::string_view text);
ZarCsClearance ZarCsConfDataClearanceFromString(std::string_view text);

// Two texts are lists of words, each a flag. A word may be cut short: "Rec" is "Recording".

namespace zarRecorderStatus {
inline constexpr std::uint32_t Error = 1, Recording = 2, WebCasting = 4, Paused = 8;
}
/// An unknown word sets all the bits above these.
std::uint32_t ZarCsConfDataRecorderStatusGetFlags(std::string_view text);

namespace zarCameraControl {
inline constexpr std::uint32_t Camera = 0x1, Visca = 0x2, PanTiltNudge = 0x4, PanTiltMove = 0x8,
                               PanTiltRubberBand = 0x10, ZoomNudge = 0x20, ZoomMove = 0x40, ZoomRubberBand = 0x80,
                               PhotoCapture = 0x100;
}
/// A camera that can do something, but is of neither type, begins with "Unknown".
std::string ZarCsConfClientCameraControlConstructString(std::uint32_t flags);
/// An unknown word sets all the bits but those of the two types.
std::uint32_t ZarCsConfClientCameraControlParseString(std::string_view text);

/// What the tables call a participant: the first word of a "scip:" address, else the whole text.
std::string ZarCsConfDataAltIdFromUri(std::string_view uri);

// ---- Called by tests alone ----

// Exact texts. Any other is None, but a camera's status Unknown.
ZarCsJob ZarCsConfDataJobFromString(std::string_view text);
ZarCsCameraStatus ZarCsConfDataCameraStatusFromString(std::string_view text);
