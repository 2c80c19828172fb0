// What the messages of a room mean: the server's application messages, and chat that carries more than text.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "zar/deriduzuviz/endpoint/conference.h"

/// A moderator mutes or unmutes a device of this computer.
struct DarodRoomModerationCommand {
  DarodDeviceType device = DarodDeviceType::LocalMicrophone;  ///< or the camera
  bool hard = false;                                          ///< the user can't lift it
  bool mute = false;

  bool operator==(const DarodRoomModerationCommand&) const = default;
};

enum class DarodRoomModerationResult { OK, NoResponse, Unauthorized, InvalidInput, MiscLocalError, MiscRemoteError };

enum class DarodRoomModerationActionType {
  Mute,
  Unmute,
  StartLectureMode,
  StopLectureMode,
  SetPresenter,
  RemovePresenter,
  RaiseHand,
  UnraiseHand,
  DismissRaisedHand,
  DismissAllRaisedHands,
  SetModeratorPin,
  RemoveModeratorPin,
  DisconnectAll,
  DisconnectOne,
  Invalid,
};

/// What became of a moderation request.
struct DarodRoomModerationOutcome {
  std::string participantId{};  ///< may be empty
  DarodRoomModerationResult result{};
  DarodRoomModerationActionType action{};
  std::string requestId{};

  bool operator==(const DarodRoomModerationOutcome&) const = default;
};

/// Nothing for a message that is malformed, which is logged, or asks nothing of us.
using DarodRoomAppMessage = std::variant<std::monostate, DarodRoomModerationCommand, DarodRoomModerationOutcome>;

DarodRoomAppMessage DarodRoomReadAppMessage(const std::string& roomId, const std::string& sender,
                                            const std::string& text);

/// Asks the server to do something with a participant, or with everybody where there is none.
std::string DarodRoomComposeModeration(const std::string& participantId, const std::string& entity,
                                       const std::string& action, bool canUnmute);

/// Whether this is a special message that the settings hold back.
bool DarodRoomHoldsBackChat(std::string_view body, const DarodConferenceSettings& settings);
/// The text that a listener gets.
std::string DarodRoomReadChat(std::string_view body, const DarodConferenceSettings& settings);
