// Any bytes as an application message, as a chat text, and as the user id in the router's list of participants.
#include <cstdlib>

#include "zar/portal/plugin/messages.h"
#include "zar/portal/plugin/roster.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using enum ZarPortalModeration;
  const std::string text(reinterpret_cast<const char*>(data), size);

  if (const auto request = ZarPortalModerationRead(text)) {
    const bool needsParticipant = request->what >= SetPresenter && request->what <= DismissAllRaisedHands;
    if (needsParticipant && !request->participant) std::abort();
    if (request->pin.empty() == (request->what == SetModeratorPin)) std::abort();
  }

  const ZarPortalChatText chat = ZarPortalChatTextRead(text);
  if (!text.ends_with(chat.body) || (!chat.participantId && chat.body != text)) std::abort();

  for (const char* type : {"None", "Guest"}) {
    const auto participant = ZarPortalParticipantRead({.ParticipantUri = "scip:a", .UserId = text, .ClientType = type});
    if (text.find(participant.portalUserId) == text.npos) std::abort();
    ZarPortalRoster roster(false);
    roster.list({participant});
    if (roster.set({{.participantId = "scip:a"}}).added.size() != 1) std::abort();
  }
  return 0;
}
