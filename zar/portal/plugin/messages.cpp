#include "zar/portal/plugin/messages.h"

#include "zar/networkservice/jsontext.h"

namespace {

using enum ZarPortalModeration;

enum class Whom { Anybody, One, Nobody };

struct Row {
  std::string_view entity, action;
  Whom whom;
  ZarPortalModeration what;
  ZarPortalModeration ifMayUnmute = what;
};

constexpr Row kRows[] = {
    {"microphone", "mute", Whom::Anybody, MuteAudio, SoftMuteAudio},
    {"microphone", "unmute", Whom::Anybody, UnmuteAudio},
    {"camera", "mute", Whom::Anybody, MuteVideo, SoftMuteVideo},
    {"camera", "unmute", Whom::Anybody, UnmuteVideo},
    {"LectureMode", "SetPresenter", Whom::One, SetPresenter},
    {"LectureMode", "RemovePresenter", Whom::One, RemovePresenter},
    {"LectureMode", "RaiseHand", Whom::One, RaiseHand},
    {"LectureMode", "UnraiseHand", Whom::One, UnraiseHand},
    {"LectureMode", "DismissRaisedHand", Whom::One, DismissRaisedHand},
    {"LectureMode", "DismissAllRaisedHands", Whom::One, DismissAllRaisedHands},
    {"LectureMode", "StartLecture", Whom::Nobody, StartLecture},
    {"LectureMode", "StopLecture", Whom::Nobody, StopLecture},
};

std::optional<ZarPortalModerationRequest> readModeration(const picojson::value& body, const std::string& action) {
  const auto entity = ZarJsonText(body, "entity"), participant = ZarJsonText(body, "participant");
  // A participant that isn't a string makes the request malformed. It must not become one for everybody.
  if (!participant && body.contains("participant")) return std::nullopt;
  for (const Row& row : kRows) {
    if (entity != row.entity || action != row.action || row.whom == (participant ? Whom::Nobody : Whom::One)) continue;
    return {{ZarJsonText(body, "properties") == "canUnmute" ? row.ifMayUnmute : row.what, action, participant}};
  }
  return std::nullopt;
}

std::optional<ZarPortalModerationRequest> readAuthorization(const picojson::value& body, const std::string& action) {
  if (ZarJsonText(body, "role") != "moderator") return std::nullopt;
  if (action == "RemoveModeratorPin") return {{RemoveModeratorPin, action}};
  const ZarSecretText pin = ZarJsonText(body, "authorizationValue").value_or("");
  if (action != "SetModeratorPin" || ZarJsonText(body, "authorizationType") != "passCode" || pin.empty())
    return std::nullopt;
  return {{SetModeratorPin, action, {}, pin}};
}

}  // namespace

std::optional<ZarPortalModerationRequest> ZarPortalModerationRead(std::string_view text) {
  const ZarJsonDocument message(text);
  const auto category = ZarJsonText(message.root, "category");
  const picojson::value& body = ZarJsonMember(message.root, "body");
  const auto action = ZarJsonText(body, "action");
  if (action && category == "moderation") return readModeration(body, *action);
  if (action && category == "moderationAuthorization") return readAuthorization(body, *action);
  return std::nullopt;
}

ZarPortalChatText ZarPortalChatTextRead(std::string_view text) {
  constexpr std::string_view kPrivate =
                                 "SpecialMessage::msgClass:MSGCLASS_HUNTER:msgType:MSGTYPE_PRIVATE:msgExtraData:",
                             kUnlimited = "SpecialMessage::msgClass:MSGCLASS_HUNTER;msgType:MSGTYPE_PRIVATE;",
                             kSeparator = ":messageBody:";
  if (!text.starts_with(kPrivate) || text == kPrivate) return {{}, std::string(text), !text.starts_with(kUnlimited)};

  text.remove_prefix(kPrivate.size());
  // An id can be an address with colons, so the longer separator is looked for first.
  const auto separator = text.find(kSeparator);
  const std::string_view id = text.substr(0, separator != text.npos ? separator : text.find(':'));
  text.remove_prefix(id.size());
  if (text.starts_with(kSeparator) && text != kSeparator) text.remove_prefix(kSeparator.size());
  return {std::string(id), std::string(text), false};
}
