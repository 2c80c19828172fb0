// A session's operations, and the shell around its state machine.
#include "zar/scip/scipsession.h"

#include <charconv>
#include <utility>

#include "zar/records/media/conversion.h"
#include "zar/scip/scipsession_impl.h"

using Phase = ZarScipSessionState::Phase;
using Event = ZarScipSessionEvent;
using Step = ZarScipSessionStep;
using Listener = ZarScipSessionListener;

namespace {

class SessionTunnel final : public ZarTunnel {
 public:
  explicit SessionTunnel(std::weak_ptr<ZarScipSession> session) : session_(std::move(session)) {}

  bool send(std::string packet, std::function<void(bool)> sent) override {
    const auto session = session_.lock();
    return session && session->sendGeneric(std::string(kZarScipTunnelProtocol), std::move(packet), std::move(sent));
  }

  std::string peerName() const override {
    const auto session = session_.lock();
    return session ? ZarScipSessionGetRemoteUri(*session) : std::string();
  }

 private:
  const std::weak_ptr<ZarScipSession> session_;
};

bool ZarScipSessionShowHideSource(ZarScipSession& session, const std::string& sourceId, ZarScelReceiveSource source) {
  std::from_chars(sourceId.data(), sourceId.data() + sourceId.size(), source.sourceId);
  const auto alive = session.self();
  return session.calls.run([&](const ZarSendReceipt& receipt) {
    if (session.state.phase != Phase::Active) return false;
    ZAR_LOG(ZarScipSessionLog, Debug, "Sent a show command to %s", session.peer.uri.c_str());
    const ZarScipSessionInitiate command{.displayText = session.own.displayText,
                                         .capabilities = ZarScelCapabilities{.receiveSources = {std::move(source)}}};
    session.calls.sends.post([alive, receipt, command] {
      if (!alive->sendCommand(command, nullptr)) receipt.fail();
    });
    return true;
  });
}

template <class Value>
std::optional<Value> ofPeer(const ZarScipSession& session, Value ZarScipSession::Party::*member, bool outlastsSession) {
  const std::lock_guard guard(session.calls.lock);
  const auto phase = session.state.phase;
  if (phase == Phase::Idle || phase == Phase::Initiating || (phase == Phase::Terminated && !outlastsSession))
    return std::nullopt;
  return session.peer.*member;
}

}  // namespace

ZarScipSession::ZarScipSession(Origin origin, std::shared_ptr<ovra5::Clock> time,
                               std::weak_ptr<ZarCmcpSignalingStack> control, std::optional<Arrival> incoming)
    : ZarScipDialog(std::move(origin), time),
      clock(std::move(time)),
      cmcp(std::move(control)),
      arrival(std::move(incoming)),
      remoteContact{.id = remoteUri().empty() ? ZarRemoteEntityGetAddress(*remote) : remoteUri()},
      own{.uri = localUri.empty() ? ZarRemoteEntityGetSourceUri(*remote) : localUri},
      peer{.uri = remoteContact.id} {}

// ---- The state machine's shell ----

bool ZarScipSession::handle(const Event& event) {
  const auto alive = self();
  return calls.run(
      [&](const ZarSendReceipt& receipt) { return advance(event, receipt).result == ZarScipResultCode::Ok; });
}

Step ZarScipSession::advance(const Event& event, const ZarSendReceipt& receipt) {
  const Step step = ZarScipSessionStepOn(state, event);
  log(event, step);
  if (step.next.lost && !state.lost) calls.sends.post([alive = self()] { alive->refreshSoonIfCutOff(true); });
  state = step.next;
  postCommands(step, receipt);
  postReports(step);
  if (step.actions.has(Action::AwaitAnswer)) awaitAnswer();
  // In a gap of the network a refresh would close the connection that still carries the farewell, and keep the session
  // alive at the peer.
  if (step.actions.has(Action::SendTerminate))
    calls.sends.post([alive = self()] { ZarScipDialogStopRefresher(*alive); });
  if (step.actions.has(Action::Release)) {
    own.capabilities = peer.capabilities = {};
    // This call holds the last reference to the listener, so that it is destroyed without the lock.
    calls.sends.post([alive = self(), last = std::move(listener)] {
      ZarScipDialogStopRefresher(*alive);
      alive->endpoint->remove(alive->id);
    });
    // Behind the report, so that the owner hears of the session's end before that of what it carried.
    calls.reports.post([alive = self()] { alive->closeTunnel(); });
  }
  return step;
}

void ZarScipSession::postReports(const Step& step) {
  const auto has = [&](Action action) { return step.actions.has(action); };
  if (has(Action::StartRefresh) && listener && listener->getExpiry)
    calls.reports.post([alive = self(), asked = listener] { alive->startRefresh(*asked); });
  if (has(Action::ReportAccepted)) calls.report(listener, &Listener::accepted);
  if (has(Action::ReportOffer)) calls.report(listener, &Listener::remoteUpdated, true);
  if (has(Action::ReportRemoteUpdated)) calls.report(listener, &Listener::remoteUpdated, false);
  if (has(Action::ReportUpdateAccepted)) calls.report(listener, &Listener::updateCompleted, true);
  if (has(Action::ReportUpdateRejected)) calls.report(listener, &Listener::updateCompleted, false);
  if (has(Action::ReportTerminated)) calls.report(listener, &Listener::terminated, step.reason);
  if (has(Action::ReportTerminateCompleted)) calls.report(listener, &Listener::terminateCompleted);
}

/// Limits the wait for the peer's answer. The initiate has been acknowledged, so no request's own time-out does that.
void ZarScipSession::awaitAnswer() {
  answerTimer = ZarTimerConstruct(clock, [weak = std::weak_ptr(self())] {
    if (const auto session = weak.lock()) session->handle({Event::Failed, ZarSessionEndReason::NoResponse});
  });
  ZarTimerStart(*answerTimer, ZarTransactionParameters().requestTimeout);
}

bool ZarScipSession::isEnding() const { return state.phase == Phase::Terminating || state.phase == Phase::Terminated; }

void ZarScipSession::startRefresh(const Listener& asked) {
  const auto expiry = asked.getExpiry();
  const auto interval = expiry / 4;
  const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(expiry).count();
  const std::lock_guard guard(calls.lock);
  if (isEnding() || interval.count() <= 0) return;
  ZarScipDialogStartRefresher(
      *this, ZarScipSessionInitiate{.displayText = own.displayText, .expires = static_cast<std::uint32_t>(seconds)},
      interval);
}

void ZarScipSession::onRefreshRefused(std::uint32_t result) {
  handle({Event::Failed, ZarScipSessionResultToReason(result)});
}

/// Ends an active session. While one is being set up, the outcome of each command decides.
void ZarScipSession::onForgotten() {
  calls.run([&](const ZarSendReceipt& receipt) {
    if (state.phase == Phase::Active)
      advance({Event::Failed, ZarScipSessionResultToReason(zarResult::UnknownDialog)}, receipt);
    return true;
  });
}

void ZarScipSession::onPeerAlive() {
  ZarScipDialog::onPeerAlive();
  calls.run([&](const ZarSendReceipt& receipt) {
    if (!isEnding()) calls.report(listener, &Listener::peerAlive);
    const bool isCut = (state.outgoing == ZarScipSessionState::Update::Initiating || state.postponed) &&
                       closedLinks != ZarRemoteEntityCountClosed(*remote);
    // A peer may go on refusing them, and say much meanwhile.
    const auto now = clock->now();
    if (!(state.lost || isCut) || now < nextRepeat) return true;
    nextRepeat = now + std::chrono::seconds(1);
    if (isCut) advance({Event::ReinitiateLost}, receipt);  // the answer may have been lost with its connection
    advance({Event::PeerHeard}, receipt);
    return true;
  });
}

// ---- The way for other protocols ----

std::shared_ptr<ZarTunnel> ZarScipSession::getTunnel() {
  const std::lock_guard guard(calls.lock);
  if (!tunnel) tunnel = std::make_shared<SessionTunnel>(self());
  return tunnel;
}

void ZarScipSession::closeTunnel() {
  tunnelClosed = true;
  if (const auto stack = cmcp.lock()) ZarCmcpSignalingStackCloseTunnel(*stack, *getTunnel());
}

bool ZarScipSession::sendGeneric(std::string protocol, std::string content, std::function<void(bool)> delivered) {
  {
    const std::lock_guard guard(calls.lock);
    if (state.phase == Phase::Idle || isEnding()) return false;
  }
  return sendCommand(ZarScipGenericCommand{.protocol = std::move(protocol), .content = std::move(content)},
                     [delivered = std::move(delivered)](const ZarScipReply* reply, const std::string&, bool) {
                       if (delivered) delivered(reply && reply->result == zarResult::Ok);
                     }) != nullptr;
}

bool ZarScipSessionSendGenericCommand(ZarScipSession& session, std::string protocol, std::string content,
                                      std::function<void(bool success)> delivered) {
  if (xml::isContent(content))
    return session.sendGeneric(std::move(protocol), std::move(content), std::move(delivered));
  ZAR_LOG(ZarScipSessionLog, Error, "The content of <%s> is not well-formed", protocol.c_str());
  return false;
}

// ---- Operations ----

void ZarScipSessionSetDisplayText(ZarScipSession& session, std::string text) {
  const std::lock_guard guard(session.calls.lock);
  session.own.displayText = std::move(text);
}

void ZarScipSessionSetIdentity(ZarScipSession& session, ZarNameValuePairs identity) {
  const std::lock_guard guard(session.calls.lock);
  session.own.identity = std::move(identity);
}

bool ZarScipSessionSetLocalCapabilities(ZarScipSession& session, const ZarSessionCapabilities& capabilities) {
  const auto alive = session.self();
  return session.calls.run([&](const ZarSendReceipt& receipt) {
    if (!session.isEnding()) session.own.capabilities = capabilities;
    const bool isTaken = session.advance({Event::SetCapabilities}, receipt).result == ZarScipResultCode::Ok;
    // They needn't wait for an answer that may have been lost with its connection.
    if (session.state.postponed && session.closedLinks != ZarRemoteEntityCountClosed(*session.remote))
      session.advance({Event::ReinitiateLost}, receipt);
    return isTaken;
  });
}

bool ZarScipSessionSendInitiate(ZarScipSession& session, Listener listener) {
  const auto alive = session.self();
  const auto shared = std::make_shared<const Listener>(std::move(listener));
  return session.calls.run([&](const ZarSendReceipt& receipt) {
    if (session.advance({Event::Initiate}, receipt).result != ZarScipResultCode::Ok) return false;
    session.listener = shared;
    return true;
  });
}

bool ZarScipSessionSetListener(ZarScipSession& session, Listener listener) {
  auto other = std::make_shared<const Listener>(std::move(listener));
  const std::lock_guard guard(session.calls.lock);
  if (session.state.phase != Phase::Authorizing) return false;
  session.listener.swap(other);
  return true;
}

bool ZarScipSessionSendAccept(ZarScipSession& session) { return session.handle({Event::Accept}); }

bool ZarScipSessionSendTerminate(ZarScipSession& session) {
  const auto alive = session.self();
  return session.calls.run([&](const ZarSendReceipt& receipt) {
    if (session.packetsInHand > 0 && session.state.phase == Phase::Active) return session.endsAfterwards = true;
    return session.advance({Event::Terminate}, receipt).result == ZarScipResultCode::Ok;
  });
}

bool ZarScipSessionAcceptUpdate(ZarScipSession& session, bool accept) {
  return session.handle({accept ? Event::AcceptUpdate : Event::RejectUpdate});
}

void ZarScipSessionStop(ZarScipSession& session) {
  const auto alive = session.self();
  session.calls.reports.close();
  session.handle({Event::Stop});
  session.closeTunnel();
}

bool ZarScipSessionShowSource(ZarScipSession& session, const std::string& sourceId,
                              const std::optional<ZarShowRequest>& request) {
  return ZarScipSessionShowHideSource(
      session, sourceId, {.params = request ? std::optional(ZarShowRequestToProtocol(*request)) : std::nullopt});
}

bool ZarScipSessionHideSource(ZarScipSession& session, const std::string& sourceId) {
  return ZarScipSessionShowHideSource(session, sourceId, {.enabled = false});
}

std::string ZarScipSessionGetDialogId(const ZarScipSession& session, bool local) {
  return std::to_string(local ? session.id : session.remoteId.load());
}

const ZarContact& ZarScipSessionGetRemoteContact(const ZarScipSession& session) { return session.remoteContact; }

std::string ZarScipSessionGetRemoteUri(const ZarScipSession& session) {
  const std::lock_guard guard(session.calls.lock);
  return session.peer.uri;
}

std::optional<ZarScipUri> ZarScipSessionGetPeerUri(const ZarScipSession& session) {
  return ZarScipUriParse(ZarRemoteEntityGetAddress(*session.remote));
}

std::uint32_t ZarScipSessionCountConnections(const ZarScipSession& session) {
  return ZarRemoteEntityCountConnections(*session.remote);
}

bool ZarScipSessionIsReached(const ZarScipSession& session) { return ZarRemoteEntityIsReached(*session.remote); }

std::optional<ZarSessionCapabilities> ZarScipSessionGetRemoteCapabilities(const ZarScipSession& session) {
  return ofPeer(session, &ZarScipSession::Party::capabilities, false);
}

std::optional<std::string> ZarScipSessionGetRemoteDisplayText(const ZarScipSession& session) {
  return ofPeer(session, &ZarScipSession::Party::displayText, true);
}

std::optional<ZarNameValuePairs> ZarScipSessionGetRemoteIdentity(const ZarScipSession& session) {
  return ofPeer(session, &ZarScipSession::Party::identity, true);
}

bool ZarScipSessionHasRemoteIdentity(const ZarScipSession& session, const std::string& name, const std::string& value) {
  const auto identity = ZarScipSessionGetRemoteIdentity(session);
  return identity && ZarNameValuePairsMatch(*identity, name, value);
}
