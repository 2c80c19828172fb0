/*
 * Translates between the text of room messages and typed values. An incoming application message
 * is parsed as JSON, and its category decides whether it becomes a command for a local device or
 * the outcome of an earlier request. Requests go the other way, composed as JSON of the same
 * shape. Chat is handled apart, by searching its text for marks: one function decides whether it
 * is held back, the other what text is passed on. The functions keep no state between calls.
 */
#include "zar/deriduzuviz/meeting/messages.h"

#include <algorithm>

#include "base/json/parse.h"
#include "zar/deriduzuviz/meeting/log.h"
#include "zar/networkservice/jsontext.h"

namespace {

bool contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

// Accepts only mute and unmute of a microphone or camera; anything else yields the empty variant.
// The checks come first, so the two conditional choices below need to tell apart just two values
// each.
DarodRoomAppMessage readCommand(const std::string& roomId, const std::string& entity, const std::string& action,
                                const std::string& properties) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomProcessServerModerationMessage (%s): device %s action %s", roomId.c_str(),
          entity.c_str(), action.c_str());
  if (entity == "LectureMode" && action == "dismissRaisedHand") return {};  // nothing here raises a hand
  if (entity != "microphone" && entity != "camera") {
    ZAR_LOG(DeridUzuvizLog, Error, "Misformed app message (unsupported device): %s", entity.c_str());
    return {};
  }
  if (action != "mute" && action != "unmute") {
    ZAR_LOG(DeridUzuvizLog, Error, "Misformed app message (unsupported action): %s", action.c_str());
    return {};
  }
  // Without `canUnmute` in the properties, and so also when they are absent, the command is hard.
  return DarodRoomModerationCommand{
      .device = entity == "camera" ? DarodDeviceType::LocalCamera : DarodDeviceType::LocalMicrophone,
      .hard = !contains(properties, "canUnmute"),
      .mute = action == "mute"};
}

DarodRoomModerationResult resultOf(std::string_view status) {
  if (status == "ok") return DarodRoomModerationResult::OK;
  if (status == "unauthorized") return DarodRoomModerationResult::Unauthorized;
  if (status == "invalidInput") return DarodRoomModerationResult::InvalidInput;
  return DarodRoomModerationResult::MiscRemoteError;
}

// Uses the position in the table as the enumeration value: "SetPresenter" is at 4, which is
// `SetPresenter`. An unknown text gives the end position, 14, which is `Invalid`. A new action
// must therefore be added at the same place in both lists.
DarodRoomModerationActionType actionOf(std::string_view action) {
  // In the order of the enumeration, whose next value is `Invalid`.
  constexpr std::string_view kTexts[] = {"mute",
                                         "unmute",
                                         "StartLecture",
                                         "StopLecture",
                                         "SetPresenter",
                                         "RemovePresenter",
                                         "RaiseHand",
                                         "UnraiseHand",
                                         "DismissRaisedHand",
                                         "DismissAllRaisedHands",
                                         "SetModeratorPin",
                                         "RemoveModeratorPin",
                                         "DisconnectAll",
                                         "DisconnectOne"};
  return static_cast<DarodRoomModerationActionType>(std::ranges::find(kTexts, action) - kTexts);
}

}  // namespace

DarodRoomAppMessage DarodRoomReadAppMessage(const std::string& roomId, const std::string& sender,
                                            const std::string& text) {
  const auto misformed = [&](const char* missing) {
    ZAR_LOG(DeridUzuvizLog, Error, "Misformed app message (missing %s): %s, %s", missing, sender.c_str(), text.c_str());
    return DarodRoomAppMessage();
  };
  picojson::value message;
  if (std::string error; !ovra5::json::parse(text, message, error)) return {};
  const auto category = ZarJsonText(message, "category");
  // The order matters: picojson's `contains` needs an object, and it is called only once a
  // category has been found.
  if (!category || !message.contains("body")) return misformed("category/body");

  const picojson::value& body = message.get("body");
  const auto action = ZarJsonText(body, "action");
  // Any other category is read as an outcome, provided it has a status and an action.
  if (category == "moderation") {
    const auto entity = ZarJsonText(body, "entity");
    if (!entity || !action) return misformed("device/action");
    return readCommand(roomId, *entity, *action, ZarJsonText(body, "properties").value_or(""));
  }
  const auto status = ZarJsonText(body, "status"), participant = ZarJsonText(body, "participant");
  if (!status || !action) return misformed("status/action");
  ZAR_LOG(DeridUzuvizLog, Info,
          "DarodRoomProcessModerationResultMessage roomId:(%s): participantId:%s, status:%s, action:%s, requestId:%s",
          roomId.c_str(), participant.value_or("NULL").c_str(), status->c_str(), action->c_str(), sender.c_str());
  // The sender is used as the request id, and a missing participant becomes an empty one.
  return DarodRoomModerationOutcome{participant.value_or(""), resultOf(*status), actionOf(*action), sender};
}

std::string DarodRoomComposeModeration(const std::string& participantId, const std::string& entity,
                                       const std::string& action, bool canUnmute) {
  ZarJsonObject body;
  if (!participantId.empty()) body.text("participant", participantId);
  body.text("entity", entity).text("action", action);
  // `readCommand` looks for this same word, and finding it makes the command not hard.
  if (canUnmute) body.text("properties", "canUnmute");
  // The body is finished first and nested as JSON, and the result is made a string of its own
  // while the temporary object still lives.
  return std::string(ZarJsonObject().text("category", "moderation").json("body", body.finish()).finish());
}

bool DarodRoomHoldsBackChat(std::string_view body, const DarodConferenceSettings& settings) {
  // Tested before the classes, so this setting wins even over a listed class.
  if (settings.dropWhiteboardMessages && contains(body, "messageBody:whiteboard")) {
    ZAR_LOG(DeridUzuvizLog, Debug, "DarodRoomReceiveMessageCallback dropping whiteboard chat message");
    return true;
  }
  const auto isOfClass = [&](const std::string& name) { return contains(body, "msgClass:" + name); };
  // Plain chat has no `msgClass` and passes. With only "poll" listed, "msgClass:poll" passes and
  // "msgClass:quiz" is held back; with an empty list, all chat with a class is.
  return contains(body, "msgClass") && std::ranges::none_of(settings.messageClasses, isOfClass);
}

std::string DarodRoomReadChat(std::string_view body, const DarodConferenceSettings& settings) {
  constexpr std::string_view kBodyMark = "messageBody:";
  const auto mark = body.find(kBodyMark);
  // "SpecialMessage::msgClass:poll messageBody:yes" becomes "yes". Text without both marks, or
  // with raw messages set, is returned whole.
  if (!settings.receiveRawMessages && contains(body, "SpecialMessage::msgClass") && mark != body.npos)
    body.remove_prefix(mark + kBodyMark.size());
  return std::string(body);
}
