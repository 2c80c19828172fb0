// Into the room, to its router, and back: carries out what joinstate.h decides.
#include "base/tables/lookup.h"
#include "zar/conferenceserver/confclient/confclient.h"
#include "zar/portal/plugin/membership_impl.h"
#include "zar/scip/scipservice.h"

namespace {

using Event = ZarPortalJoinEvent;
using Action = ZarPortalJoinAction;
using Failed = ZarRoomMediaFailReason;
using Disabled = ZarRoomMediaDisableReason;

/// So much later than the roster the participant list has come, or won't.
constexpr std::chrono::seconds kUnlistedLimit{3};

/// A firewall may drop what goes to the router's port, though the manager is reached directly. The transport would try
/// to connect for 20 s. The manager has answered within 5 s, so this is enough on a slow line, too.
constexpr std::chrono::seconds kDirectLimit{8};

Failed failureOf(ZarPortalStatus status) {
  using enum ZarPortalStatus;
  constexpr std::pair<ZarPortalStatus, Failed> kRows[] = {
      {InvalidAuthentication, Failed::InvalidPassword},
      {WrongPin, Failed::InvalidPassword},
      {RoomFull, Failed::RoomFull},
      {RoomKeyNotFound, Failed::InvalidRoomKey},
      {RoomDisabled, Failed::RoomDisabled},
      {AllLinesInUse, Failed::AllLinesInUse},
      {EndpointChangeFailed, Failed::ConnectionError},
      {InvalidRoom, Failed::InvalidRoom},
      {ConferenceLocked, Failed::ConferenceLocked},
      {UnknownFault, Failed::UnknownError},
  };
  return ZarLookUp(status, Failed::MiscRemoteError, kRows);
}

/// Mapped by name, because the numbers of the two enumerations are off by one in places. By number, a refusal by the
/// router would count as a lost connection, which is retried.
Disabled endOf(ZarSessionEndReason reason) {
  using enum ZarSessionEndReason;
  constexpr std::pair<ZarSessionEndReason, Disabled> kRows[] = {
      {ProtocolViolation, Disabled::Booted},        {Unauthorized, Disabled::Booted},
      {RemoteIsBusy, Disabled::MiscRemoteError},    {RemoteReject, Disabled::MiscRemoteError},
      {MiscRemoteError, Disabled::MiscRemoteError}, {RejectedDueToGlare, Disabled::SessionTerminated},
      {MiscLocalError, Disabled::MiscLocalError},   {TerminateCompleted, Disabled::SessionTerminated},
  };
  return ZarLookUp(reason, Disabled::SignalingConnectionLost, kRows);
}

}  // namespace

bool ZarPortalMembership::step(Event event, Cause cause) {
  const auto taken = ZarPortalJoinStepOn(join_, event);
  if (!taken) return false;
  // The room has asked for this end, whatever the cause that is reported for it.
  if (join_.state == State::DisablingMedia) cause.disabled = Disabled::Disabled;
  join_ = taken->next;
  for (const Action action : taken->actions) perform(action, cause);
  return true;
}

void ZarPortalMembership::perform(Action action, Cause cause) {
  switch (action) {
    case Action::ArmTimer:
      return arm(&Self::joinTimer_, kJoinLimit, &Self::onJoinTimerExpired);
    case Action::ArmLongTimer:
      return arm(&Self::joinTimer_, kStartMediaLimit, &Self::onJoinTimerExpired);
    case Action::StopTimer:
      return disarm(joinTimer_);
    case Action::LeavePortal:
      if (!hasYieldedPortal_) ZarPortalSessionLeave(portal());
      return;
    case Action::LeaveRouter:
      // Without a network no answer can come, so leaving doesn't wait for one.
      return outbox_.post([signalling = signalling_, hasNetwork = ZarPortalSessionHasValidInterfaces(portal()),
                           ended = inAttempt([](Self& self) { self.step(Event::Ended); })] {
        const bool leaves = ZarCmcpClientMemberLeave(*signalling.member);
        if (!ZarScipSessionSendTerminate(*signalling.session) || !leaves || !hasNetwork) ended();
      });
    case Action::DropSignalling:
      return dropSignalling();
    case Action::EndMedia:
      disarm(joinTimer_);
      dropSignalling();
      return forgetConference();
    case Action::ReportJoined:
      return tell(&Listener::joined);
    case Action::ReportEnabled:
      return tell(&Listener::mediaEnabled);
    case Action::ReportFailed:
      return tell(&Listener::mediaEnableFailed, cause.failed);
    case Action::ReportDisabled:
      return tell(&Listener::mediaDisabled, cause.disabled);
    case Action::ReportLeft:
      disarm(handRaiseTimer_);
      wantsRaisedHands_ = false;
      return tell(&Listener::left, ZarRoomExitReason::Left);
  }
}

void ZarPortalMembership::dropSignalling() {
  ++attempt_;
  const auto hangUp = [](Signalling* held) {
    const std::unique_ptr<Signalling> old(held);
    if (old->member) ZarCmcpClientMemberAbort(*old->member);
    // Tells the router, which would otherwise notice only when the connection breaks.
    if (old->session && !ZarScipSessionSendTerminate(*old->session)) ZarScipSessionStop(*old->session);
  };
  // `hangUp` is a deleter, so that it also runs when the membership is dropped together with the calls in its outbox.
  outbox_.post([old = std::shared_ptr<Signalling>(new Signalling(std::exchange(signalling_, {})), hangUp)] {});
}

void ZarPortalMembership::forgetConference() {
  disarm(roomInformationTimer_);
  report(roster_.clear());
  localCapabilities_.reset();
  routerClearance_ = ZarParticipantClearance::None;
  recorderId_ = 0;
  if (properties_.profiles) properties_.profiles.emplace();
  // Their end isn't reported any more once the conference is left.
  for (auto* flag :
       {&properties_.recording, &properties_.recordingPaused, &properties_.webcasting, &properties_.lectureMode}) {
    if (*flag) *flag = false;
  }
  if (properties_.presenter) properties_.presenter = "";
}

void ZarPortalMembership::yieldPortal() {
  hasYieldedPortal_ = true;
  step(Event::Ended, {Failed::Cancelled, Disabled::Disabled});
}

bool ZarPortalMembership::isRinging() const {
  return ZarPortalSessionIsRinging(portal()) && ZarPortalSessionGetRingConference(portal()) == entity_.entityId;
}

void ZarPortalMembership::endRing() {
  if (const auto host = host_.lock()) outbox_.post([kept = host->endRing()] {});
}

// ---- the room's requests

bool ZarPortalMembership::join(const std::optional<ZarSecretText>& pin) {
  ZAR_MEMBERSHIP_LOG(Info, "Received join conference request");
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (!step(Event::Join)) return false;
  if (pin) roomPin_ = *pin;
  hasYieldedPortal_ = false;
  endRing();
  if (ZarPortalSessionIsRinging(portal()) && ZarPortalSessionGetRingConference(portal()) != entity_.entityId) {
    ZAR_MEMBERSHIP_LOG(Info, "Portal session is in ringing state, reject it first");
    ZarPortalSessionRejectCall(portal());
  }
  ZarPortalSessionAcceptCall(portal());
  return true;
}

bool ZarPortalMembership::getReflector() {
  const ZarNotifier::Lock guard(outbox_, lock_);
  const auto host = host_.lock();
  if (!host || !step(Event::GetReflector)) return false;
  hasYieldedPortal_ = false;
  outbox_.post([before = host->setJoining(shared_from_this()), self = this] {
    if (const auto other = before.lock(); other && other.get() != self) std::invoke(other->locked(&Self::yieldPortal));
  });
  ZAR_MEMBERSHIP_LOG(Info, "Joining conference %s [%s]", entity_.displayName.c_str(), entity_.entityId.c_str());
  if (!ZarPortalSessionHasValidInterfaces(portal())) {
    ZAR_MEMBERSHIP_LOG(Error, "There is no valid network interface, report EnableMedialFailed and clear the call");
    step(Event::Ended, {Failed::ConnectionError, {}});
  } else if (askPortal() != Status::Ok) {
    ZAR_MEMBERSHIP_LOG(Error, "ZarPortalSessionJoinAsync failed");
    step(Event::Ended, {Failed::MiscLocalError, {}});
  }
  return true;
}

ZarPortalStatus ZarPortalMembership::askPortal() {
  const auto answered = inAttempt(&Self::onJoinAnswer);
  return callee_ ? ZarPortalSessionMakeCall(portal(), *callee_, answered)
                 : ZarPortalSessionJoinAsync(portal(), entity_, roomPin_, answered);
}

bool ZarPortalMembership::startMedia(const ZarSessionCapabilities& capabilities) {
  const ZarNotifier::Lock guard(outbox_, lock_);
  ZAR_MEMBERSHIP_LOG(Info, "Room membership start media requested, state=%d", static_cast<int>(join_.state));
  if (!step(Event::StartMedia)) return false;
  localCapabilities_ = capabilities;
  if (!ZarPortalSessionHasValidInterfaces(portal()) || !ZarPortalSessionStartSignalingConnection(portal())) {
    ZAR_MEMBERSHIP_LOG(Error, "Start signaing connection failed - clearing the call");
    step(Event::Ended, {Failed::SignalingConnectionLost, {}});
  }
  return true;
}

bool ZarPortalMembership::setLocalCapabilities(const ZarSessionCapabilities& capabilities) {
  std::shared_ptr<ZarScipSession> session;
  {
    const ZarNotifier::Lock guard(outbox_, lock_);
    if (isDead()) {
      ZAR_MEMBERSHIP_LOG(Error, "Set local capabilities requested when state is dead");
      return false;
    }
    const auto known = std::exchange(localCapabilities_, capabilities);
    if (join_.state != State::DisablingMedia) session = signalling_.session;
    if (join_.state == State::InRoomWithMedia) publishCameras(known);
  }
  // Not through the outbox: an answer to the router's offer must be there when `capabilitiesWanted` returns.
  if (session) ZarScipSessionSetLocalCapabilities(*session, capabilities);
  return true;
}

bool ZarPortalMembership::stopMedia() {
  const ZarNotifier::Lock guard(outbox_, lock_);
  ZAR_MEMBERSHIP_LOG(Info, "Room membership stop media requested, state=%d", static_cast<int>(join_.state));
  return step(Event::StopMedia, {Failed::Cancelled, Disabled::Disabled});
}

bool ZarPortalMembership::leave() {
  const ZarNotifier::Lock guard(outbox_, lock_);
  ZAR_MEMBERSHIP_LOG(Info, "Disconnect received for conference %d", static_cast<int>(join_.state));
  return step(Event::Leave, {Failed::Cancelled, Disabled::Disabled});
}

void ZarPortalMembership::terminate(const Listener* listener) {
  ZAR_MEMBERSHIP_LOG(Info, "ZarPortalMembershipRoomMembershipTerminate %p", static_cast<void*>(this));
  std::shared_ptr<Listener> present;  // dropped after the lock
  const ZarNotifier::Lock guard(outbox_, lock_);
  present = listener_.lock();
  if (present && present.get() != listener) return;
  if (isRinging()) {
    ZAR_MEMBERSHIP_LOG(Info, "Detected portal session in ringing state, reject the call");
    endRing();
    ZarPortalSessionRejectCall(portal());
  }
  listener_.reset();
  // Requests to the portal go on, but their callbacks are replaced by one that does nothing.
  const auto ignore = [](const auto&...) {};
  if (reading_) outbox_.post([dropped = std::exchange(reading_, ignore)] {});
  for (ChangeCallback* waiting : {&changing_, &askingForRole_}) {
    if (*waiting) outbox_.post([dropped = std::exchange(*waiting, ignore)] {});
  }
  step(Event::Leave);
}

// ---- what the portal session tells

void ZarPortalMembership::onJoinAnswer(Status status) {
  ZAR_MEMBERSHIP_LOG(Info, "Joining conference %s [%s] SOAP response recieved. State = %d", entity_.displayName.c_str(),
                     entity_.entityId.c_str(), static_cast<int>(join_.state));
  const Event event = status == Status::Ok         ? Event::PortalAccepted
                      : status == Status::WrongPin ? Event::WrongPin
                                                   : Event::PortalRefused;
  step(event, {failureOf(status), Disabled::MiscRemoteError});
}

void ZarPortalMembership::routerDiscovered(const ZarReflectorContext& context, std::uint32_t conferenceNumber) {
  const ZarNotifier::Lock guard(outbox_, lock_);
  ZAR_MEMBERSHIP_LOG(Info, "Joining conference DuzevArazov Discovery Completed, current state=%d",
                     static_cast<int>(join_.state));
  if (!step(Event::RouterDiscovered)) {
    ZAR_MEMBERSHIP_LOG(Warning, "Joining conference DuzevArazov Discovery Complete is rejected");
    return;
  }
  callee_.reset();
  if (const std::string id = std::to_string(conferenceNumber); conferenceNumber != 0 && id != entity_.entityId) {
    ZAR_MEMBERSHIP_LOG(Info, "Joining conference - changing portal room id from %s to %s", entity_.entityId.c_str(),
                       id.c_str());
    ZarPortalEntity renamed = entity_;
    renamed.entityId = id;
    setEntity(std::move(renamed));
  }
  tell(&Listener::reflectorAcquired, context);
}

bool ZarPortalMembership::joinRequested(const ZarPortalJoinRequest& request) {
  ZAR_MEMBERSHIP_LOG(Info, "Initiating SCIP connection%s", request.isProxied ? " using proxy." : "");
  std::uint64_t attempt = 0;
  {
    const ZarNotifier::Lock guard(outbox_, lock_);
    if (!step(Event::JoinRequested)) {
      ZAR_MEMBERSHIP_LOG(Error, "VuvezOrozuva JoinRequest failed - Membership state is %d",
                         static_cast<int>(join_.state));
      ZarPortalSessionLeave(portal());
      return false;
    }
    attempt = attempt_;
    report(roster_.clear());
    roster_.setOwnAddress(ZarScipUriFormat(request.participant));
    conferenceAddress_ = request.conferenceId;
    properties_.moderatorUrl = "";
    updateRoomClearance();
  }
  const auto host = host_.lock();
  const auto service = host ? host->createAndStartScipService(request) : nullptr;
  const auto session = service ? ZarServiceCreateSession(*service, ZarScipUriFormat(request.router)) : nullptr;
  if (!session) {
    ZAR_MEMBERSHIP_LOG(Error, "VuvezOrozuva JoinRequest failed - %s failed",
                       service ? "ZarServiceCreateSession" : "ZarPortalServiceCreateAndStartScipService");
    return false;
  }
  ZarScipSessionSetDisplayText(*session, request.displayName);

  std::unique_lock guard(lock_);
  if (attempt != attempt_) {
    guard.unlock();
    ZarScipSessionStop(*session);
    return true;
  }
  signalling_.session = session;
  // Under the lock, so that these can't overwrite newer capabilities. Before the initiate they are only stored.
  if (localCapabilities_) ZarScipSessionSetLocalCapabilities(*session, *localCapabilities_);
  ZarScipSessionListener listener = sessionListener(service, request);
  auto directLimit = inAttempt(&Self::onDirectLimit);
  guard.unlock();
  if (!ZarScipSessionSendInitiate(*session, std::move(listener))) return false;
  clock_->callAt(clock_->now() + kDirectLimit, std::move(directLimit));
  return true;
}

void ZarPortalMembership::endMedia(Cause cause) {
  const ZarNotifier::Lock guard(outbox_, lock_);
  step(Event::Ended, cause);
}

void ZarPortalMembership::setCallee(const ZarPortalEntity& callee) {
  const std::lock_guard guard(lock_);
  callee_ = callee;
}

void ZarPortalMembership::alertStarted() {
  const ZarNotifier::Lock guard(outbox_, lock_);
  step(Event::Alerting);
}

void ZarPortalMembership::alertStopped() {
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (!join_.hasMedia) step(Event::Ended, {Failed::Rejected, {}});
}

void ZarPortalMembership::setDead() {
  const ZarNotifier::Lock guard(outbox_, lock_);
  step(Event::Die);
  disarm(handRaiseTimer_);
  // The portal will answer none of these any more.
  if (reading_) assembleProperties(ZarRoomGetPropertiesResult::MiscLocalError);
  if (changing_) completeChange(Status::ConnectionFailed);
  if (askingForRole_)
    outbox_.post(std::bind_front(std::exchange(askingForRole_, {}), ZarRoomChangeResult::MiscLocalError));
}

void ZarPortalMembership::retryOrEnd(Cause cause) {
  if (join_.state != State::DisablingMedia && ZarPortalSessionTerminate(portal(), true)) {
    ZAR_MEMBERSHIP_LOG(Info, "Session may be retried using different path to DuzevArazov");
    step(Event::Retry);
  } else {
    step(Event::Ended, cause);
  }
}

void ZarPortalMembership::onDirectLimit() {
  if (join_.state == State::EnablingMedia && !ZarScipSessionIsReached(*signalling_.session) &&
      ZarPortalSessionMayTryRelay(portal()))
    retryOrEnd({Failed::ConnectionError, Disabled::SignalingConnectionLost});
}

void ZarPortalMembership::onJoinTimerExpired() {
  ZAR_MEMBERSHIP_LOG(Error, "Joining conference timer expired in state = %d", static_cast<int>(join_.state));
  const Cause cause{Failed::MiscRemoteError, Disabled::SignalingConnectionLost};
  if (join_.state == State::EnablingMedia && !ZarPortalSessionIsRouterProxied(portal())) return retryOrEnd(cause);
  step(Event::Ended, cause);
}

// ---- what the router tells

ZarScipSessionListener ZarPortalMembership::sessionListener(const std::shared_ptr<ZarScipService>& service,
                                                            const ZarPortalJoinRequest& request) {
  ZarScipSessionListener listener;
  listener.accepted = inAttempt([weakService = std::weak_ptr(service), request](Self& self) {
    ZAR_MEMBERSHIP_LOG(Debug, "Session accepted");
    self.onRemoteUpdated(false);
    self.joinConference(weakService, request);
  });
  listener.terminated = inAttempt([](Self& self, ZarSessionEndReason reason) {
    ZAR_MEMBERSHIP_LOG(Info, "Session terminated reason=%d, current state=%d", static_cast<int>(reason),
                       static_cast<int>(self.join_.state));
    const Cause cause{Failed::ConnectionError, endOf(reason)};
    if (reason == ZarSessionEndReason::ConnectionFailure || reason == ZarSessionEndReason::NoResponse)
      return self.retryOrEnd(cause);
    self.step(Event::Ended, cause);
  });
  listener.terminateCompleted = inAttempt([](Self& self) { self.step(Event::Ended); });
  listener.remoteUpdated = inAttempt(&Self::onRemoteUpdated);
  listener.showSource = inAttempt([](Self& self, const std::string& id, const ZarShowRequest& wish) {
    self.tell(&Listener::showSource, id, std::optional(wish));
  });
  listener.hideSource = inAttempt([](Self& self, const std::string& id) { self.tell(&Listener::hideSource, id); });
  listener.genericCommandReceived = inAttempt([](Self& self, const std::string& protocol, const std::string& content) {
    self.tell(&Listener::appMessage, protocol, content);
  });
  listener.peerAlive = inAttempt([](Self& self) {
    self.tell(&Listener::peerAlive);
    auto& signalling = self.signalling_;
    const auto connections = ZarScipSessionCountConnections(*signalling.session);
    if (std::exchange(signalling.connections, connections) != connections && signalling.member)
      self.outbox_.post([member = signalling.member] {
        ZarCmcpClientMemberRepeatUnanswered(*member);
        ZarCmcpClientMemberCatchUp(*member);
      });
  });
  listener.getExpiry = [weak = listener_] {
    const auto room = weak.lock();
    return room ? room->sessionExpiry() : std::chrono::nanoseconds::max();
  };
  return listener;
}

void ZarPortalMembership::onRemoteUpdated(bool isOffer) {
  if (join_.state == State::DisablingMedia) return;
  const auto session = signalling_.session;
  if (const auto capabilities = ZarScipSessionGetRemoteCapabilities(*session))
    tell(&Listener::remoteCapabilities, *capabilities);
  if (!isOffer) return;
  tell(&Listener::capabilitiesWanted);
  outbox_.post([session] { ZarScipSessionAcceptUpdate(*session, true); });
}

void ZarPortalMembership::joinConference(const std::weak_ptr<ZarScipService>& weakService,
                                         const ZarPortalJoinRequest& request) {
  const auto service = weakService.lock();
  const auto member = service ? ZarServiceCreateMember(*service, *signalling_.session, request.conferenceId) : nullptr;
  if (!member) {
    step(Event::Ended, {Failed::MiscLocalError, Disabled::MiscLocalError});
    return;
  }
  ZarCmcpClientMemberSetDisplayText(*member, request.displayName);
  prepare(*member);

  ZarCsConfClientCallbacks data;
  data.sendGenericData = [weak = std::weak_ptr(member)](const ZarCsParty& to, const std::string& id,
                                                        const std::string& text) {
    const auto sender = weak.lock();
    return sender && ZarCmcpClientMemberSendGenericCommand(
                         *sender, {.protocol = id, .source = {}, .destination = to, .content = text, .unparsed = {}});
  };
  data.participantListChanged = inAttempt(&Self::onParticipantList);
  data.recorderListChanged = inAttempt(&Self::onRecorderList);
  data.textMessageReceived = inAttempt(&Self::onText);
  wireCameras(data);
  signalling_.member = member;
  signalling_.client = ZarCsConfClientConstruct(roster_.ownAddress(), std::move(data));

  ZarCmcpMemberListener listener;
  listener.joinCompleted = inAttempt([](Self& self, ZarCmcpJoinResult result) {
    ZAR_MEMBERSHIP_LOG(Info, "Join conference completed, result=%d", static_cast<int>(result));
    if (result == ZarCmcpJoinResult::Admitted) return self.onMemberJoined();
    self.step(Event::Ended, {ZarCmcpJoinResultGetFailReason(result), Disabled::SignalingConnectionLost});
  });
  listener.leaveCompleted = inAttempt([](Self& self, bool cleanly) {
    ZAR_MEMBERSHIP_LOG(Info, "Leave conference completed, acked=%d", cleanly);
    self.step(Event::Ended);
  });
  listener.removed = inAttempt([](Self& self, ZarCmcpRemovalCause cause) {
    ZAR_MEMBERSHIP_LOG(Info, "Conference terminated, reason=%d", static_cast<int>(cause));
    self.step(Event::Ended, {Failed::Rejected, ZarCmcpRemovalCauseGetDisableReason(cause)});
  });
  listener.rosterSet = inAttempt([](Self& self, const auto& entries) {
    self.report(self.roster_.set(entries));
    self.listUnlistedLater();
  });
  listener.rosterModified = inAttempt([](Self& self, const ZarCmcpRosterChange& change) {
    self.report(self.roster_.modify(change.added, change.updated, change.removed));
    if (!change.added.empty()) self.listUnlistedLater();
  });
  listener.selectedParticipantsChanged =
      inAttempt([](Self& self, const auto& addresses) { self.report(self.roster_.select(addresses)); });
  listener.genericCommandReceived = [weak = std::weak_ptr(signalling_.client)](const ZarCmcpGenericCommand& command) {
    if (const auto client = weak.lock())
      ZarCsConfClientGenericDataReceived(*client, command.source, command.protocol, command.content);
  };
  outbox_.post([member, listener] {
    if (!ZarCmcpClientMemberJoin(*member, listener)) listener.joinCompleted(ZarCmcpJoinResult::MiscLocalError);
  });
}

/// Each time anew, so that nobody waits until no more people come.
void ZarPortalMembership::listUnlistedLater() {
  clock_->callAt(clock_->now() + kUnlistedLimit,
                 inAttempt([](Self& self) { self.report(self.roster_.listUnlisted()); }));
}

void ZarPortalMembership::onMemberJoined() {
  outbox_.post([self = shared_from_this(), member = signalling_.member] { self->begin(*member); });
  if (step(Event::MemberJoined)) publishCameras({});
}
