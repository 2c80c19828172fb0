// A call that rings at this endpoint.
#include "base/bytes/anycase.h"
#include "base/bytes/bytes.h"
#include "zar/portal/session_impl.h"

namespace portalsession {
namespace {

constexpr auto kRingLimit = 60s;
constexpr std::string_view kCall = "Call: ", kConference = "Conf: ";

void stopRinging(Locked& s) {
  s->call.isRinging = false;
  stopAlarm(s, s->call.ringLimit);
}

/// The manager hears how the ring has ended, and then that the endpoint is idle again.
void announceEnd(Locked& s, EndpointStatus end) {
  announce(s, std::move(end));
  announce(s);
}

/// The listener may still ask for the ring's conference; it is forgotten afterwards, unless another ring has begun.
void reportEnd(Session& session, void (ZarPortalRoomListener::*notice)()) {
  (*roomListener(session).*notice)();
  if (Locked s(session); !s->call.isRinging) s->call.ringConference.reset();
}

void onRingLimit(Locked& s) {
  stopRinging(s);
  announceEnd(s, {.LastRing = ZarCsEmcpParserLastRingReasonType::Rejected});
  onEventWorker(s.session.weak_from_this(), [](Session& session) {
    if (!Locked(session)->call.isRinging) reportEnd(session, &ZarPortalRoomListener::ringExpired);
  });
}

}  // namespace

void onRing(Session& session, ZarCsEpClient& client, const ZarCsEpClientCommand& command,
            const ZarCsEmcpParserStartRingCom& ring) {
  const std::string& source = *ring.Source;
  const auto info = ZarPortalRouterInfoRead(ring.RingInfo ? ZarAsText(*ring.RingInfo) : "");
  ZAR_PORTAL_LOG(Info, "StartRing_ sourceId=%s duration=%u", source.c_str(), ring.Duration.value_or(0));
  {
    Locked s(session);
    s->call.isRinging = true;
    s->call.ringConference = std::to_string(info.conferenceId);
    setAlarm(s, s->call.ringLimit, kRingLimit, onRingLimit);
  }
  ZarCsEpClientStartRingResponse(client, command, true);

  const auto prefix = source.substr(0, kCall.size());
  const bool isDirectCall = ZarEqualInAnyCase(prefix, kCall);
  if (!isDirectCall && !ZarEqualInAnyCase(prefix, kConference)) return;
  roomListener(session)->ringStarted({.caller = source.substr(prefix.size()),
                                      .duration = ring.Duration.value_or(0),
                                      .conferenceNumber = info.conferenceId,
                                      .inviterEntityId = info.inviterEntityId,
                                      .isRecurring = info.recurring != 0,
                                      .isDirectCall = isDirectCall});
}

void onRingStop(Session& session) {
  {
    Locked s(session);
    stopRinging(s);
    announceEnd(s, {.LastAlert = ZarCsEmcpParserLastAlertReasonType::Canceled});
  }
  reportEnd(session, &ZarPortalRoomListener::ringStopped);
}

}  // namespace portalsession

using namespace portalsession;

bool ZarPortalSessionAcceptCall(Session& session) {
  Locked s(session);
  const bool isConnected = isActive(s);
  if (!isConnected)
    ZAR_PORTAL_LOG(Error, "PortalSession rejected call accept command as we have lost connectivity to the backend");
  if (!isConnected || !s->call.isRinging) {
    announce(s);
    return false;
  }
  changeState(s, Event::CallAccepted);
  ZAR_PORTAL_LOG(Info, "Ring timer stopped as ring has been accepted.");
  stopAlarm(s, s->call.ringLimit);
  auto& conference = s->call.ringConference;
  if (conference && !conference->starts_with(kZarPortalDirectCallPrefix)) conference.reset();
  return true;
}

void ZarPortalSessionRejectCall(Session& session) {
  Locked s(session);
  // It may have been accepted, and not been joined. A conference that was there before it goes on.
  if (s->state == State::CallAccepted) changeState(s, s->call.router ? Event::CallJoined : Event::Left);
  if (isActive(s)) {
    announceEnd(s, {.LastRing = ZarCsEmcpParserLastRingReasonType::Rejected});
  } else {
    ZAR_PORTAL_LOG(Error, "PortalSession rejected call reject command as we have lost connectivity to the backend");
  }
  ZAR_PORTAL_LOG(Info, "Ring timer stopped as ring has been rejected.");
  stopRinging(s);
  s->call.ringConference.reset();
}

bool ZarPortalSessionIsRinging(Session& session) { return Locked(session)->call.isRinging; }
std::optional<std::string> ZarPortalSessionGetRingConference(Session& session) {
  return Locked(session)->call.ringConference;
}
void ZarPortalSessionSetRingConference(Session& session, std::string id) {
  Locked(session)->call.ringConference = std::move(id);
}
