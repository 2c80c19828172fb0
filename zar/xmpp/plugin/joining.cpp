// Into the room, to its conference, and back: carries out what joinstate.h decides.
#include "platform/network/networkinterface.h"
#include "zar/xmpp/plugin/membership_impl.h"
#include "zar/xmpp/plugin/reflector.h"

namespace {

using Error = ZarXmppStanzaError;
using Entering = ZarRoomEnterFailure;
using Failed = ZarRoomMediaFailReason;
using Disabled = ZarRoomMediaDisableReason;

/// While the nickname is taken, a number is added to it, up to "Ann (20)".
constexpr int kMaxNicknameTries = 20;
constexpr double kArcMinutes = 60;
/// How long leaving the conference waits for its answer.
constexpr std::chrono::seconds kLeaveLimit{2};

std::string accountNameOf(const std::string& address) { return address.substr(0, address.find('@')); }

/// What a server takes for a nickname: text without blanks around it.
std::string nicknameOf(std::string name, const std::string& address) {
  std::erase_if(name, [](unsigned char letter) { return letter < ' ' || letter == 0x7F; });
  const auto first = name.find_first_not_of(' '), last = name.find_last_not_of(' ');
  return first == name.npos ? accountNameOf(address) : name.substr(first, last - first + 1);
}

ZarXmppMucMediaStart startOf(const std::optional<ZarGeoCoords>& location) {
  ZarXmppMucMediaStart start;
  for (const ZarNetworkInterface& interface : ZarNetworkInterfaceGetInterfaces()) {
    if (interface.isUp && interface.type != ZarNetworkInterfaceType::Loopback) start.ip.push_back(interface.address);
  }
  if (location) start.loc = ZarXmppMucMediaLocation{location->lat / kArcMinutes, location->lon / kArcMinutes};
  return start;
}

}  // namespace

// ---- the state

bool ZarXmppMembership::step(Event event, const Cause& cause) {
  const auto taken = ZarXmppJoinStepOn(state_, event);
  if (!taken) return false;
  state_ = taken->next;
  for (const Action action : taken->actions) perform(action, cause);
  return true;
}

void ZarXmppMembership::perform(Action action, const Cause& cause) {
  switch (action) {
    case Action::ArmTimer:
      return arm(&Self::joinTimer_, kJoinLimit, &Self::onTimer);
    case Action::ArmLongTimer:
      return arm(&Self::joinTimer_, kStartMediaLimit, &Self::onTimer);
    case Action::ArmShortTimer:
      return arm(&Self::joinTimer_, kLeaveLimit, &Self::onTimer);
    case Action::StopTimer:
      return disarm(joinTimer_);
    case Action::SendEnter:
      return enterAs(nicknameOf(context_.displayName, context_.stream->address()));
    case Action::SendExit:
      return postEvenIfDropped([stream = context_.stream, address = ownAddress()] {
        stream->send(ZarXmppPresence{.to = address, .type = ZarXmppPresenceAttrsType::unavailable});
      });
    case Action::AskForReflector:
      return askForReflector();
    case Action::OpenSession:
      return openSession();
    case Action::JoinConference:
      return joinConference();
    case Action::LeaveConference:
      return outbox_.post(
          [member = signalling_.member, left = inAttempt([](Self& self) { self.step(Event::MemberLeft); })] {
            if (!ZarCmcpClientMemberLeave(*member)) left();
          });
    case Action::EndMedia:
      disarm(joinTimer_);
      return endMedia();
    case Action::ForgetRoom:
      disarm(pingTimer_);
      participants_.clear();
      return;
    case Action::ReportJoined:
      return tell(&Listener::joined);
    case Action::ReportNotJoined:
      return tell(&Listener::joinFailed, cause.notEntered);
    case Action::ReportEnabled:
      return tell(&Listener::mediaEnabled);
    case Action::ReportFailed:
      return tell(&Listener::mediaEnableFailed, cause.failed);
    case Action::ReportDisabled:
      return tell(&Listener::mediaDisabled, cause.disabled);
    case Action::ReportLeft:
      return tell(&Listener::left, cause.left);
  }
}

void ZarXmppMembership::onTimer() {
  if (step(Event::MemberLeft)) return;
  ZAR_XMPP_ROOM_LOG(Error, "%s: no answer in state %d", address_.c_str(), static_cast<int>(state_));
  if (state_ == State::Entering) {
    perform(Action::SendExit, {});  // a late answer must not put the user into the room
    step(Event::NotEntered, {.notEntered = Entering::NoResponse});
  } else {
    step(Event::MediaEnded, {.failed = Failed::NoResponse, .disabled = Disabled::SignalingConnectionLost});
  }
}

void ZarXmppMembership::setDead() {
  const ZarNotifier::Lock guard(outbox_, lock_);
  step(Event::Die);
}

// ---- into the room

bool ZarXmppMembership::createRoom() {
  // The server creates the room when its first occupant enters.
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (isDead()) return false;
  tell(&Listener::created, ZarRoomCreateResult::Ok);
  return true;
}

bool ZarXmppMembership::join(const std::optional<ZarSecretText>& pin) {
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (state_ != State::Idle) return false;
  // A password from the room itself (a mediated invitation) replaces the known one. Direct invitations can come from
  // anybody, so their password is used only when none is known.
  if (pin)
    pin_ = *pin;
  else if (invitation_ && (pin_.empty() || (invitation_->throughRoom && !invitation_->password.empty())))
    pin_ = invitation_->password;
  invitation_.reset();
  return step(Event::Enter);
}

void ZarXmppMembership::enterAs(const std::string& name) {
  name_ = nickname_ = name;
  nicknameTries_ = 1;
  sendEnter();
}

void ZarXmppMembership::sendEnter() {
  ZarXmppMucElement wish;
  if (!pin_.empty()) wish.password = pin_;
  // Asks for the room's history since the last visit only.
  if (historyKnownUntil_) {
    const auto away = std::chrono::duration_cast<std::chrono::seconds>(clock_->now() - *historyKnownUntil_);
    wish.history = ZarXmppMucHistoryLimits{.seconds = static_cast<std::int32_t>(away.count())};
  }
  // Through the outbox, so that it goes out after the `unavailable` presence that ended the last visit.
  outbox_.post([stream = context_.stream, presence = ZarXmppPresence{.to = ownAddress(), .items = {wish}}] {
    stream->send(presence);
  });
}

void ZarXmppMembership::onNotEntered(const Error* error) {
  const auto condition = state_ == State::Entering && error ? error->condition.index() : 0;
  if (condition == Error::kConflict && nicknameTries_ < kMaxNicknameTries) {
    nickname_ = name_ + " (" + std::to_string(++nicknameTries_) + ")";
    return sendEnter();
  }
  // Strict servers refuse nicknames with emoji, and right-to-left text with a number behind it.
  const std::string account = accountNameOf(context_.stream->address());
  const bool isMalformed = condition == Error::kBadRequest || condition == Error::kJidMalformed;
  if ((isMalformed || condition == Error::kConflict) && name_ != account) return enterAs(account);
  constexpr std::pair<std::size_t, Entering> kRows[] = {
      {Error::kNotAuthorized, Entering::InvalidPassword},
      {Error::kItemNotFound, Entering::UnknownRoom},
      {Error::kGone, Entering::UnknownRoom},
      {Error::kNotAllowed, Entering::UnknownRoom},
      {Error::kBadRequest, Entering::UnknownRoom},  // no room can have this name
      {Error::kJidMalformed, Entering::UnknownRoom},
      {Error::kServiceUnavailable, Entering::RoomFull},
      {Error::kResourceConstraint, Entering::RoomFull},  // some servers say it so
      {Error::kRegistrationRequired, Entering::NotMember},
      {Error::kForbidden, Entering::Banned},
  };
  step(Event::NotEntered, {.notEntered = ZarXmppErrorGetResult(error, kRows, Entering::MiscRemoteError)});
}

bool ZarXmppMembership::leave() {
  const ZarNotifier::Lock guard(outbox_, lock_);
  return step(Event::Leave);
}

void ZarXmppMembership::terminate(const Listener* listener) {
  std::shared_ptr<Listener> present;  // dropped after the lock
  const ZarNotifier::Lock guard(outbox_, lock_);
  present = listener_.lock();
  if (present && present.get() != listener) return;
  listener_.reset();
  step(Event::Leave);
}

// ---- to the conference

bool ZarXmppMembership::getReflector() {
  const ZarNotifier::Lock guard(outbox_, lock_);
  return step(Event::GetReflector);
}

void ZarXmppMembership::askForReflector() {
  hasAskedForMedia_ = true;
  const auto answered = inAttempt([](Self& self, const std::optional<ZarXmppIq>& answer) {
    constexpr std::pair<std::size_t, Failed> kRows[] = {
        {Error::kServiceUnavailable, Failed::NoConference},
        {Error::kFeatureNotImplemented, Failed::NoConference},
        {Error::kItemNotFound, Failed::NoConference},
        {Error::kForbidden, Failed::Rejected},
        {Error::kNotAllowed, Failed::Rejected},
        {Error::kNotAuthorized, Failed::InvalidPassword},
        {Error::kResourceConstraint, Failed::RoomFull},
    };
    if (const auto* conference = ZarXmppAnswerGet<ZarXmppMucMediaConference>(answer)) self.onReflector(*conference);
    if (answer && answer->type == ZarXmppIqAttrsType::result) return;  // the room may name its conference later
    if (answer) self.hasAskedForMedia_ = false;
    self.step(Event::MediaEnded,
              {.failed = answer ? ZarXmppErrorGetResult(ZarXmppAnswerGetError(answer), kRows, Failed::MiscRemoteError)
                                : Failed::NoResponse});
  });
  outbox_.post([stream = context_.stream, address = address_, location = context_.location(), answered] {
    stream->request({.to = address, .type = ZarXmppIqAttrsType::set, .payload = startOf(location)}, answered);
  });
}

void ZarXmppMembership::onReflector(const ZarXmppMucMediaConference& conference) {
  if (!step(Event::ReflectorAcquired)) return;
  reflector_ = ZarReflectorContextRead(conference);
  tell(&Listener::reflectorAcquired, reflector_);
}

bool ZarXmppMembership::mediaChanged(const ZarXmppIq& request) {
  const auto* conference = std::get_if<ZarXmppMucMediaConference>(&request.payload);
  const auto* state = std::get_if<ZarXmppMucMediaState>(&request.payload);
  if (!conference && !state) return false;
  context_.stream->reply(request);
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (conference) onReflector(*conference);
  if (state && state->media == ZarXmppMucMediaStateAttrsMedia::conferenceFailed)
    step(Event::MediaEnded, {.failed = Failed::NoConference, .disabled = Disabled::ConferenceDestroyed});
  return true;
}

bool ZarXmppMembership::startMedia(const ZarSessionCapabilities& capabilities) {
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (state_ != State::HasReflector) return false;
  localCapabilities_ = capabilities;
  return step(Event::StartMedia);
}

bool ZarXmppMembership::stopMedia() {
  const ZarNotifier::Lock guard(outbox_, lock_);
  return step(Event::StopMedia);
}

/// Passes the session's events on to the membership, until that begins another attempt.
class ZarXmppMembership::SessionListener final : public ZarCallSignallingListener {
 public:
  SessionListener(std::weak_ptr<Self> room, std::uint64_t attempt) : room_(std::move(room)), attempt_(attempt) {}

  void answered() override {
    pass([](Self& self) {
      self.onRemoteUpdated(false);
      self.step(Event::SessionAccepted);
    });
  }
  void terminated(ZarSessionEndReason reason) override {
    pass([reason](Self& self) {
      ZAR_XMPP_ROOM_LOG(Info, "%s: session terminated: %s", self.address_.c_str(), ZarSessionEndReasonGetName(reason));
      using Reason = ZarSessionEndReason;
      const bool isLost =
          reason == Reason::NoResponse || reason == Reason::Expired || reason == Reason::ConnectionFailure;
      self.step(Event::MediaEnded, {.failed = isLost                           ? Failed::NoResponse
                                              : reason == Reason::RemoteIsBusy ? Failed::RoomFull
                                                                               : Failed::Rejected,
                                    .disabled = isLost                               ? Disabled::SignalingConnectionLost
                                                : reason == Reason::RemoteTerminated ? Disabled::SessionTerminated
                                                                                     : Disabled::MiscRemoteError});
    });
  }
  void updated(bool offer) override {
    pass([offer](Self& self) { self.onRemoteUpdated(offer); });
  }
  void showSource(const std::string& id, const std::optional<ZarShowRequest>& wish) override {
    pass([&](Self& self) { self.tell(&Listener::showSource, id, wish); });
  }
  void hideSource(const std::string& id) override {
    pass([&](Self& self) { self.tell(&Listener::hideSource, id); });
  }
  void peerAlive() override {
    pass([](Self& self) { self.tell(&Listener::peerAlive); });
  }
  std::chrono::nanoseconds sessionExpiry() override {
    const auto self = room_.lock();
    if (!self) return std::chrono::nanoseconds::max();
    std::unique_lock guard(self->lock_);
    const auto listener = self->listener_.lock();
    guard.unlock();
    return listener ? listener->sessionExpiry() : std::chrono::nanoseconds::max();
  }

 private:
  void pass(const std::function<void(Self&)>& handler) {
    const auto self = room_.lock();
    if (!self) return;
    const ZarNotifier::Lock guard(self->outbox_, self->lock_);
    if (!self->isDead() && self->attempt_ == attempt_) handler(*self);
  }

  const std::weak_ptr<Self> room_;
  const std::uint64_t attempt_;
};

void ZarXmppMembership::openSession() {
  signalling_.session = context_.sessions->create(reflector_.address);
  if (!signalling_.session) {
    step(Event::MediaEnded, {.failed = Failed::MiscLocalError});
    return;
  }
  signalling_.sessionListener = std::make_shared<SessionListener>(weak_from_this(), attempt_);
  signalling_.session->setListener(signalling_.sessionListener);
  // Under the lock, so that these can't overwrite newer capabilities. Before the offer they are only stored.
  signalling_.session->setLocalCapabilities(localCapabilities_);
  const auto failed =
      inAttempt([](Self& self) { self.step(Event::MediaEnded, {.failed = Failed::SignalingConnectionLost}); });
  outbox_.post([session = signalling_.session, failed] {
    if (!session->initiate()) failed();
  });
}

void ZarXmppMembership::onRemoteUpdated(bool isOffer) {
  const auto session = signalling_.session;
  if (const auto capabilities = session->remoteCapabilities()) tell(&Listener::remoteCapabilities, *capabilities);
  if (!isOffer) return;
  tell(&Listener::capabilitiesWanted);
  outbox_.post([session] { session->acceptUpdate(); });
}

bool ZarXmppMembership::setLocalCapabilities(const ZarSessionCapabilities& capabilities) {
  std::shared_ptr<ZarJingleSession> session;
  {
    const std::lock_guard guard(lock_);
    if (isDead()) return false;
    localCapabilities_ = capabilities;
    session = signalling_.session;
  }
  // Not through the outbox: an answer to the router's offer must be there when `capabilitiesWanted` returns.
  if (session) session->setLocalCapabilities(capabilities);
  return true;
}

void ZarXmppMembership::repeatRemoteCapabilities() {
  std::unique_lock guard(lock_);
  const auto session = signalling_.session;
  guard.unlock();
  if (session) session->repeatRemoteCapabilities();
}

void ZarXmppMembership::joinConference() {
  const auto& [session, sessionListener, tunnel, member] = signalling_;
  signalling_.tunnel = ZarXmppControlTunnelConstruct(context_.stream, context_.control, reflector_.address);
  signalling_.member = ZarCmcpSignalingStackCreateClientMember(*context_.control, {tunnel, ownAddress(), session->id()},
                                                               reflector_.conferenceId);
  if (!member) {
    step(Event::MediaEnded, {.failed = Failed::MiscLocalError});
    return;
  }
  ZarCmcpClientMemberSetDisplayText(*member, nickname_);
  prepare(*member);

  ZarCmcpMemberListener listener;
  listener.joinCompleted = inAttempt([](Self& self, ZarCmcpJoinResult result) {
    if (result != ZarCmcpJoinResult::Admitted) {
      self.step(Event::MediaEnded, {.failed = ZarCmcpJoinResultGetFailReason(result)});
      return;
    }
    self.outbox_.post([alive = self.shared_from_this(), joined = self.signalling_.member] { alive->begin(*joined); });
    self.step(Event::MemberJoined);
  });
  listener.leaveCompleted = inAttempt([](Self& self, bool) { self.step(Event::MemberLeft); });
  listener.removed = inAttempt([](Self& self, ZarCmcpRemovalCause cause) {
    self.step(Event::MediaEnded, {.failed = Failed::Rejected, .disabled = ZarCmcpRemovalCauseGetDisableReason(cause)});
  });
  listener.rosterSet = inAttempt([](Self& self, const std::vector<ZarRosterEntry>& entries) {
    std::vector<ZarRosterEntry> gone = std::exchange(self.roster_, entries);
    std::erase_if(gone, [&](const ZarRosterEntry& before) {
      return std::ranges::count(entries, before.participantId, &ZarRosterEntry::participantId) != 0;
    });
    self.tell(&Listener::rosterChanged, entries, std::vector<ZarRosterEntry>(), std::move(gone));
  });
  listener.rosterModified = inAttempt([](Self& self, const ZarCmcpRosterChange& change) {
    for (const auto* entries : {&change.added, &change.updated, &change.removed}) {
      for (const ZarRosterEntry& entry : *entries) {
        std::erase_if(self.roster_, [&](const auto& one) { return one.participantId == entry.participantId; });
        if (entries != &change.removed) self.roster_.push_back(entry);
      }
    }
    self.tell(&Listener::rosterChanged, change.added, change.updated, change.removed);
  });
  listener.selectedParticipantsChanged = inAttempt([](Self& self, const std::vector<std::string>& ids) {
    self.selection_ = ids;
    self.tell(&Listener::selectedParticipantsChanged, ids);
  });
  outbox_.post([joining = member, listener] {
    if (!ZarCmcpClientMemberJoin(*joining, listener)) listener.joinCompleted(ZarCmcpJoinResult::MiscLocalError);
  });
}

bool ZarXmppMembership::controlReceived(const ZarXmppIq& request) {
  std::unique_lock guard(lock_);
  const auto tunnel = signalling_.tunnel;
  guard.unlock();
  return tunnel && tunnel->receive(request);
}

ZarCmcpMembership::ConferenceAccess ZarXmppMembership::conferenceAccess() const {
  const std::lock_guard guard(lock_);
  return {signalling_.member, state_ == State::InRoomWithMedia, isDead()};
}

void ZarXmppMembership::endMedia() {
  ++attempt_;
  roster_.clear();
  selection_.clear();
  // The conference gets these messages in order. The tunnel closes after the leave, which goes through it.
  postEvenIfDropped([old = std::exchange(signalling_, {}), stream = context_.stream, address = address_,
                     hasAsked = std::exchange(hasAskedForMedia_, false)] {
    if (old.member) {
      ZarCmcpClientMemberLeave(*old.member);
      ZarCmcpClientMemberAbort(*old.member);
    }
    if (old.session && !old.session->terminate()) old.session->stop();
    if (old.tunnel) old.tunnel->close();
    if (hasAsked)
      stream->request({.to = address, .type = ZarXmppIqAttrsType::set, .payload = ZarXmppMucMediaStop{}},
                      [](const auto&) {});
  });
}

void ZarXmppMembership::postEvenIfDropped(std::function<void()> call) {
  const auto run = [call = std::move(call)](void*) { call(); };
  outbox_.post([last = std::shared_ptr<void>(nullptr, run)] {});
}
