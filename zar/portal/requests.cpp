/*
 * Carries out a request in a fixed order: session values are filled in, the message is sent, the
 * answer is checked for values it can't do without, and the session learns from it what later
 * requests need. Posting wraps these steps in a command and hands status and answer to the
 * caller's completion.
 */
#include "zar/portal/requests.h"

#include <algorithm>

#include "base/bytes/anycase.h"
#include "zar/portal/session_impl.h"

namespace portalsession {
namespace {

// Works on a copy; requests of other types pass through unchanged.
ZarPortalMessage withSessionValues(Locked&& s, const ZarPortalMessage& request) {
  const bool knowsHtml = s->user.abilities.htmlInviteContent;
  if (const auto* given = request.get<ZarPortalUserProtocolCreateScheduledRoomRequest>()) {
    auto own = *given;
    own.returnHtmlContent = knowsHtml ? std::optional(true) : std::nullopt;
    return ZarPortalMessage(own);
  }
  // Rebuilt with the room id alone, so that no other field reaches a portal without HTML
  // invitations.
  if (const auto* given = request.get<ZarPortalUserProtocolGetInviteContentRequest>(); given && !knowsHtml) {
    return ZarPortalMessage(ZarPortalUserProtocolGetInviteContentRequest{.roomID = given->roomID});
  }
  if (const auto* given = request.get<ZarPortalUserProtocolStartRecordingRequest>()) {
    auto own = *given;
    // A prefix chosen by the application wins over the one learned from the portal.
    own.recorderPrefix = s->chosenRecorderPrefix.empty() ? s->user.recorderPrefix : s->chosenRecorderPrefix;
    return ZarPortalMessage(std::move(own));
  }
  return request;
}

/// The schema allows these answers to be empty, but then they are useless.
bool lacksRequiredValue(const xml::AnyRecord& response) {
  if (const auto* r = response.get<ZarPortalUserProtocolGetConferenceIDResponse>())
    return r->conferenceID.value_or("").empty();
  if (const auto* r = response.get<ZarPortalUserProtocolGetModeratorURLWithTokenResponse>())
    return r->moderatorURL.empty();
  if (const auto* r = response.get<ZarPortalUserProtocolGetUserAccountTypeResponse>())
    return r->userAccountType.empty();
  if (const auto* r = response.get<ZarPortalUserProtocolGetInviteContentResponse>())
    return r->content.empty() || r->subject.value_or("").empty();
  return false;
}

void learn(Locked&& s, const xml::AnyRecord& response) {
  if (const auto* profiles = response.get<ZarPortalUserProtocolGetRecordingProfilesResponse>()) {
    constexpr std::string_view kPreferred = "999";
    // A negative total counts as 0, and a total beyond the array is cut to its size.
    const auto count = std::min<std::size_t>(std::max(profiles->total, 0), profiles->recorder.size());
    for (std::size_t i = 0; i < count; ++i) {
      const auto& prefix = profiles->recorder[i].recorderPrefix;
      // The first prefix is the fallback: "12", "999", "5" first stores "12", then "999", and
      // skips "5". An empty list keeps the earlier prefix.
      if (i == 0 || prefix == kPreferred) s->user.recorderPrefix = prefix;
    }
  } else if (const auto* account = response.get<ZarPortalUserProtocolGetUserAccountTypeResponse>()) {
    const auto is = [&](const char* type) { return ZarEqualInAnyCase(account->userAccountType, type); };
    using enum ZarPortalAccountType;
    s->user.accountType = is("Admin") ? Admin : is("Operator") ? Operator : User;
  } else if (response.get<ZarPortalUserProtocolStartRecordingResponse>()) {
    postFollowUp(s, readReplayLibrary());
  }
}

}  // namespace

Outcome<xml::AnyRecord> perform(Session& session, const ZarPortalMessage& request) {
  // The Locked temporary ends with this statement, so it isn't held while the request is on its
  // way.
  const auto sent = withSessionValues(Locked(session), request);
  auto outcome = sendRequest(session, sent);
  if (lacksRequiredValue(outcome.response)) {
    ZAR_PORTAL_LOG(Error, "ParseSoapResponse() returned error for %s!", request.row->action);
    // The answer is dropped, so the completion sees none with this failure.
    return {Status::AnswerNotParsed};
  }
  learn(Locked(session), outcome.response);
  return outcome;
}

}  // namespace portalsession

using namespace portalsession;

bool ZarPortalSessionPostMessage(Session& session, ZarPortalMessage request,
                                 std::function<void(Status, const xml::AnyRecord&)> done) {
  // Shared by both lambdas, because only the status passes through the command: `run` stores the
  // answer and the completion reads it.
  const auto response = std::make_shared<xml::AnyRecord>();
  const auto run = [=](Session& alive) {
    auto outcome = perform(alive, request);
    *response = std::move(outcome.response);
    return outcome.status;
  };
  return post(session, commandFor(*request.row, run, [=](Status status) { done(status, *response); }));
}
