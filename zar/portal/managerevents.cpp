// What the endpoint client reports. Its callbacks only post to the event worker.
#include "zar/portal/session_impl.h"

namespace portalsession {
namespace {

using ClientStatus = ZarCsEpClientStatus;
using Lost = ZarPortalLostReason;

constexpr auto kBindLimit = 30s;

constexpr std::pair<ClientStatus, Lost> kFatalStatuses[] = {
    {ClientStatus::BadConnect, Lost::BadConnect},
    {ClientStatus::BadVersion, Lost::BadVersion},
    {ClientStatus::BadComms, Lost::BadComms},
    {ClientStatus::RebootRequested, Lost::RebootRequested},
    {ClientStatus::ShutdownRequested, Lost::ShutdownRequested},
    {ClientStatus::RestartRequested, Lost::RestartRequested},
    {ClientStatus::InternalError, Lost::InternalError},
};

void awaitBind(Locked& s) {
  s->link.isBound = false;
  if (s->link.bindLimit.isSet) return;
  setAlarm(s, s->link.bindLimit, kBindLimit, [](Locked& later) {
    if (goesOnUnbound(later)) return;
    ZAR_PORTAL_LOG(Error, "Bind request not recieved. Timer expired!. We will logout the user");
    loseSession(later, Lost::NotBound);
  });
}

void onStartUpdates(Locked& s) {
  ZAR_PORTAL_LOG(Info, "epclient connection established successfully, Wait for BIND");
  s->link.failures = 0;
  stopAlarm(s, s->link.poll);
  recheckDirectRoute(s);
  if (!std::exchange(s->link.bindsFirst, false)) awaitBind(s);
}

void onResetRequest(Locked& s) {
  stopAlarm(s, s->link.bindLimit);
  if (s->state != State::InConference) return restartLink(s, RestartReason::NoCommunication);
  ZAR_PORTAL_LOG(
      Warning,
      "VuvezOrozuva requested a reset of the epclient. however, we are in a call. Restart epclient after call ends.");
  s->link.restartsAfterCall = true;
}

void onStatus(Locked& s, ClientStatus status, ZarCsEpClientState state) {
  ZAR_PORTAL_LOG(Info, " epClient StatusChanged_ callback recieved with status = %s and state =%s",
                 ZarCsEpClientStatusToString(status), ZarCsEpClientStateToString(state));
  if (status == ClientStatus::OK) {
    ZAR_PORTAL_LOG(Info, "Connection OK with VM using path %d", static_cast<int>(s->link.route));
    changeState(s, Event::LinkUp, ZarPortalConnectivity::Connected);
    awaitBind(s);
  } else if (status == ClientStatus::ContactLost || status == ClientStatus::VmSysErr) {
    changeState(s, Event::LinkLost, ZarPortalConnectivity::ContactLost);
  } else if (status == ClientStatus::NoComms) {
    ZAR_PORTAL_LOG(Warning, "No communication failure with VM using path %d", static_cast<int>(s->link.route));
    if (changeState(s, Event::LinkLost, ZarPortalConnectivity::NoCommunication))
      countFailure(s, "Too many communication failures happened");
  } else if (status == ClientStatus::BadSessionId || status == ClientStatus::ClearRequested) {
    onResetRequest(s);
  }
  for (const auto& [fatal, reason] : kFatalStatuses) {
    if (status != fatal) continue;
    ZAR_PORTAL_LOG(Error, "Errors on connectiong to VuvezOrozuva.PortalSession will logout the user.");
    endSignIn(s, ZarPortalConnectivity::Failed);
    tell(s, [reason = reason](auto& listener) { listener.sessionLost(reason); });
  }
}

void onAlert(Session& session, ZarCsEpClient& client, const ZarCsEpClientCommand& command,
             const ZarCsEmcpParserStartAlertCom& alert) {
  ZAR_PORTAL_LOG(Info, "StartAlert_ target=%s", alert.Target->c_str());
  ZarCsEpClientStartAlertResponse(client, command, roomListener(session)->alertStarted(*alert.Target));
}

void onAlertStop(Session& session, ZarCsEpClient&, ZarCsEmcpParserStopAlertReasonType reason) {
  ZAR_PORTAL_LOG(Info, "StopAlert_ callback (reason %d)", static_cast<int>(reason));
  // Once there is a router, the call has been answered, and its ringing ends without ending the call.
  if (Locked(session)->call.router) return;
  using Reason = ZarCsEmcpParserStopAlertReasonType;
  using enum ZarPortalAlertEnd;
  roomListener(session)->alertStopped(reason == Reason::NotAnswered ? NoAnswer
                                      : reason == Reason::Busy      ? Busy
                                      : reason == Reason::Rejected  ? Rejected
                                                                    : Other);
}

/// The only callback that isn't posted, since its result is the answer.
EndpointStatus currentStatus(const std::weak_ptr<Session>& weak) {
  const auto session = weak.lock();
  if (!session) return {};
  Locked s(*session);
  return withConference(s);
}

/// A callback that has the event worker call `handle(session, client, its arguments…)`, if the link is still this one.
auto posting(Locked& s, auto handle) {
  return [weak = s.session.weak_from_this(), number = s->link.number, handle](const auto&... arguments) {
    onEventWorker(weak, [=](Session& session) {
      std::shared_ptr<ZarCsEpClient> client;
      if (Locked now(session); now->link.number == number) client = now->link.client;
      if (client) handle(session, *client, arguments...);
    });
  };
}

/// The same for a handler that needs nothing but the lock.
auto postingLocked(Locked& s, auto handle) {
  return [weak = s.session.weak_from_this(), number = s->link.number, handle](const auto&... arguments) {
    onEventWorker(weak, [=](Locked& later) {
      if (later->link.number == number) handle(later, arguments...);
    });
  };
}

}  // namespace

ZarCsEpClientCallbacks clientCallbacks(Locked& s) {
  return {.startUpdates = postingLocked(s, onStartUpdates),
          .joinConf = posting(s, onJoinCommand),
          .leaveConf = posting(s, [](Session& session, ZarCsEpClient&) { onLeaveCommand(session); }),
          .startRing = posting(s, onRing),
          .stopRing = posting(s, [](Session& session, ZarCsEpClient&) { onRingStop(session); }),
          .startAlert = posting(s, onAlert),
          .stopAlert = posting(s, onAlertStop),
          .endpointStatus = std::bind_front(currentStatus, s.session.weak_from_this()),
          .appMsg = posting(s, onAppMessage),
          .statusChanged = postingLocked(s, onStatus)};
}

}  // namespace portalsession
