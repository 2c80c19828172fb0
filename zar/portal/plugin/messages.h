// The texts that an application hands to a membership: moderation requests in JSON, and chat.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/bytes/secret.h"

enum class ZarPortalModeration {
  MuteAudio,
  SoftMuteAudio,  ///< the participant may lift it
  UnmuteAudio,
  MuteVideo,
  SoftMuteVideo,
  UnmuteVideo,
  SetPresenter,
  RemovePresenter,
  RaiseHand,
  UnraiseHand,
  DismissRaisedHand,
  DismissAllRaisedHands,
  StartLecture,
  StopLecture,
  SetModeratorPin,
  RemoveModeratorPin,
};

struct ZarPortalModerationRequest {
  ZarPortalModeration what;
  std::string action{};                      ///< as it was written; the result repeats it
  std::optional<std::string> participant{};  ///< without one, a mute is for everybody
  ZarSecretText pin{};

  bool operator==(const ZarPortalModerationRequest&) const = default;
};

/// Nothing for a text that is malformed, or asks for what there isn't.
std::optional<ZarPortalModerationRequest> ZarPortalModerationRead(std::string_view text);

struct ZarPortalChatText {
  std::optional<std::string> participantId{};  ///< nothing: for everybody
  std::string body{};
  bool isLimited = true;  ///< the special forms may have any length

  bool operator==(const ZarPortalChatText&) const = default;
};

ZarPortalChatText ZarPortalChatTextRead(std::string_view text);
