/*
 * Carries one Jingle session from its offer or answer, through changes of its contents, to its
 * end. Calls that change it, the peer's messages and answers, and the timers enter through `run`,
 * decide by `phase_`, and post messages to `calls_.sends` and events to `calls_.reports`. What
 * this side wants is in `own_`, what the peer knows of it in `known_`; `proceed` sends the
 * difference one change at a time, and `conclude` goes on from the answer. A session opens only
 * after both its capabilities and `initiate` or `accept` were given, in either order.
 */
#include <algorithm>
#include <array>

#include "base/xml/xml.h"
#include "base/zartask/whilealive.h"
#include "zar/xmpp/jingle/translation.h"
#include "zar/xmpp/session/jinglesession_impl.h"

using Self = ZarJingleSessionImpl;
using Listener = ZarCallSignallingListener;
using End = ZarSessionEndReason;
using Error = ZarXmppStanzaError;
using enum ZarJingleAction;

namespace {

constexpr std::chrono::seconds kCandidateLimit{10};  // as long as ICE looks for a path

bool changesContents(ZarJingleAction action) {
  return action == contentAdd || action == contentModify || action == contentRemove;
}

}  // namespace

Self::ZarJingleSessionImpl(const std::shared_ptr<ZarJingleSessions::State>& owner, ZarJingleSessions::State::Key key,
                           const ZarJingle* offer)
    : owner_(owner),
      stream_(owner->settings.stream),
      clock_(owner->settings.clock),
      displayName_(owner->settings.displayName),
      address_(owner->settings.address.empty() ? stream_->address() : owner->settings.address),
      key_(std::move(key)),
      isInitiator_(!offer),
      phase_(offer ? Phase::Arrived : Phase::Idle),
      remoteName_(key_.first) {
  // Learning only fills members, so it may happen here; `send` may not, as `shared_from_this`
  // doesn't work in a constructor.
  if (offer) learn(*offer);
}

// ---- The owner's operations ----

void Self::setListener(std::weak_ptr<Listener> listener) {
  run([&] {
    listener_ = std::move(listener);
    // The ping interval comes from the listener, so an arrived session can't be watched before it
    // has one.
    if (phase_ == Phase::Arrived) watchPeer();
    return true;
  });
}

std::optional<std::string> Self::remoteName() const {
  const std::lock_guard guard(calls_.lock);
  return remote_ ? std::optional(remoteName_) : std::nullopt;
}

std::optional<ZarSessionCapabilities> Self::remoteCapabilities() const {
  const std::lock_guard guard(calls_.lock);
  auto capabilities = remote_;
  // While addresses are awaited, the connections are withheld. `remote_` is set by then, since
  // `checkCandidates` has read it.
  if (awaitsCandidates_) capabilities->connections.reset();
  return capabilities;
}

void Self::repeatRemoteCapabilities() {
  run([&] {
    if (phase_ != Phase::Active) return false;
    tell(&Listener::updated, false);
    return true;
  });
}

bool Self::isOffered() const {
  const std::lock_guard guard(calls_.lock);
  return phase_ == Phase::Offered;
}

bool Self::begin(Phase from) {
  return run([&] {
    // The phase is checked first, so a call in the wrong phase doesn't use up `wanted_`. True
    // doesn't mean sent: without capabilities the message waits for `setLocalCapabilities`.
    if (phase_ != from || std::exchange(wanted_, true)) return false;
    proceed();
    return true;
  });
}

bool Self::setLocalCapabilities(const ZarSessionCapabilities& capabilities) {
  return run([&] {
    if (phase_ == Phase::Ended) return false;
    // While the offer is unanswered this is only stored; `activate` then sends what differs from
    // the offer.
    own_ = capabilities;
    proceed();
    return true;
  });
}

bool Self::acceptUpdate() {
  return run([&] {
    // Each content-add taken while active allows one accept: after two of them, two calls succeed
    // and a third returns false.
    if (phase_ != Phase::Active || offers_ == 0) return false;
    --offers_;
    send(describe(contentAccept));
    return true;
  });
}

bool Self::view(ZarJingleViewSource source) {
  return run([&] {
    if (phase_ != Phase::Active) return false;
    views_[source.id] = source;
    // A view of a source that the peer doesn't have is still sent, but not kept for repetition.
    forgetViewsOfGoneSources();
    send({.action = sessionInfo, .view = ZarJingleView{.source = {std::move(source)}}});
    return true;
  });
}

bool Self::terminate(End reason) {
  return run([&] {
    if (phase_ == Phase::Ended) return false;
    // An idle session is unknown to the peer, so it ends silently. The given reason goes to the
    // peer alone; the listener gets `TerminateCompleted`.
    if (phase_ != Phase::Idle) send({.action = sessionTerminate, .reason = ZarJingleReasonConstruct(reason)});
    end(End::TerminateCompleted);
    return true;
  });
}

void Self::stop() {
  // Closed before `end` posts its event. Unlike `terminate`, this sends the peer nothing.
  calls_.reports.close();
  run([&] {
    if (phase_ != Phase::Ended) end(End::TerminateCompleted);
    return true;
  });
}

// ---- What is sent ----

void Self::proceed() {
  if (wanted_ && own_ && (phase_ == Phase::Idle || phase_ == Phase::Arrived)) {
    // The offer or answer describes all of `own_`, so from here on only later differences count as
    // changes.
    known_ = *own_;
    auto message = describe(isInitiator_ ? sessionInitiate : sessionAccept);
    if (isInitiator_) contents_.expect(message.content);
    send(std::move(message));
    if (isInitiator_) {
      phase_ = Phase::Offered;
      watchPeer();
    } else {
      activate();
    }
  }
  // `changing_` holds back further changes until `conclude` clears it. With a removal and an
  // addition due, the second goes out after the first is answered. `own_` is set here, as no
  // session becomes active without it.
  while (phase_ == Phase::Active && !changing_ && (changing_ = ZarJingleChangeFind(known_, *own_))) {
    auto contents = ZarJingleContentVectorConstructFromGeneric(changing_->part);
    if (contents && !contents->empty()) return send({.action = changing_->action, .content = std::move(*contents)});
    // Without this the same change would be found again and the loop wouldn't end.
    ZarJingleChangeApply(*changing_, known_);  // counts as sent: Jingle can't carry such a connection
    changing_.reset();
  }
}

ZarJingle Self::describe(ZarJingleAction action) const {
  ZarJingle message{.action = action, .name = displayName_};
  if (action == sessionInitiate) message.initiator = address_;
  if (action == sessionAccept) message.responder = address_;
  if (auto contents = ZarJingleContentVectorConstructFromGeneric(*own_)) message.content = std::move(*contents);
  if (own_->focus) message.conferenceInfo = ZarJingleConferenceInfo{.isfocus = true};
  return message;
}

void Self::send(ZarJingle message) {
  message.sid = id();
  // The posted work holds the session, so it lives until the request is made, and the callback
  // holds it for the answer. Both return through `run` to change its state.
  calls_.sends.post([self = shared_from_this(), message = std::move(message)] {
    const auto done = [self, action = message.action](const std::optional<ZarXmppIq>& answer) {
      self->run([&] {
        self->conclude(action, answer);
        return true;
      });
    };
    const bool shows = message.view.has_value();
    ZarXmppIq iq{.from = self->address_, .to = self->key_.first, .type = ZarXmppIqAttrsType::set, .payload = message};
    const char* const peer = self->key_.first.c_str();
    if (self->stream_->request(std::move(iq), done)) {
      if (shows) ZAR_LOG(ZarJingleSessionLog, Debug, "Sent a view command. %s", peer);
      return;
    }
    if (shows) ZAR_LOG(ZarJingleSessionLog, Error, "Terminating session as view command failed. %s", peer);
    // A request that can't even be made ends the whole session, whatever the message was.
    self->run([&] {
      self->end(End::ConnectionFailure);
      return true;
    });
  });
}

void Self::conclude(ZarJingleAction action, const std::optional<ZarXmppIq>& answer) {
  if (phase_ == Phase::Ended) return;
  // No answer at all, even to a ping, ends the session.
  if (!answer) return end(End::NoResponse);
  const auto refusal = answer->type == ZarXmppIqAttrsType::error ? answer->error.value_or(Error{}) : Error{};
  const bool refused = answer->type == ZarXmppIqAttrsType::error;
  const bool opens = action == sessionInitiate || action == sessionAccept;
  // `known_` stays as it was, so `ZarJingleChangeFind` finds the dropped change again. The
  // listener isn't told `peerAlive`, because such a refusal doesn't show that the peer is there.
  if (refused && !opens && ZarJingleRefusalIsPassing(refusal)) {
    // What the peer has missed is sent again when it next answers.
    if (changing_ && changing_->action == action) changing_.reset();
    hasMissed_ = true;
    return;
  }
  tell(&Listener::peerAlive);
  if (refused && (opens || ZarJingleRefusalIsEnd(refusal))) return end(ZarJingleRefusalGetEnd(refusal));
  // The last wish for each source is repeated in one message: if showing one source and hiding
  // another were both missed, both go out together.
  if (std::exchange(hasMissed_, false) && !views_.empty()) {
    ZarJingleView all;
    for (const auto& [id, source] : views_) all.source.push_back(source);
    send({.action = sessionInfo, .view = std::move(all)});
  }
  // An answer to something else, such as a ping, also gets a change going that was dropped
  // earlier.
  if (!changing_ || changing_->action != action) return proceed();
  // A tie-break: the initiator had sent a change of the same kind, which took precedence. Ours is sent again.
  const bool again = !isInitiator_ && refusal.jingleCondition.index() == Error::kTieBreak;
  if (refused && !again)
    ZAR_LOG(ZarJingleSessionLog, Warning, "%s refuses a <%s>", key_.first.c_str(),
            std::string(xml::text(action)).c_str());
  // A change refused for another reason counts as known too; otherwise `proceed` would send it
  // again after each refusal.
  if (!again) ZarJingleChangeApply(*changing_, known_);
  changing_.reset();
  proceed();
}

// ---- What is received ----

void Self::receive(const ZarXmppIq& request, const ZarJingle& message) {
  run([&] {
    auto objection = objectionTo(message);
    const bool taken = !objection;
    // The reply is posted before `actOn`, so it is queued ahead of anything that acting on the
    // message sends.
    calls_.sends.post([stream = stream_, request, objection = std::move(objection)] {
      objection ? stream->refuse(request, *objection) : stream->reply(request);
    });
    tell(&Listener::peerAlive);
    if (taken) actOn(message);
    return true;
  });
}

std::optional<Error> Self::objectionTo(const ZarJingle& message) const {
  const auto action = message.action;
  const bool active = phase_ == Phase::Active;
  bool fits = true;
  if (phase_ == Phase::Ended) return ZarXmppRefusal<Error::kItemNotFound, Error::kUnknownSession>();
  if (action == sessionAccept) {
    fits = phase_ == Phase::Offered;
  } else if (changesContents(action)) {
    // The peer may still change its offer before it is answered.
    fits = active || phase_ == Phase::Arrived;
    // Both sides have sent the same kind of change. The initiator's holds, so the peer's is
    // refused, and a responder running this code repeats its own in `conclude`.
    if (isInitiator_ && changing_ && changing_->action == action)
      return ZarXmppRefusal<Error::kConflict, Error::kTieBreak>();
  } else if (action == contentAccept || action == contentReject) {
    fits = active;
  } else if (action == sessionInfo) {
    // An empty session-info passes, since it is a ping.
    if (!message.view && !message.extras.empty())
      return ZarXmppRefusal<Error::kFeatureNotImplemented, Error::kUnsupportedInfo>();
  } else if (action == sessionInitiate) {
    fits = false;
  } else if (action != sessionTerminate && action != transportInfo) {
    return ZarXmppRefusal<Error::kFeatureNotImplemented>();
  }
  return fits ? std::nullopt : std::optional(ZarXmppRefusal<Error::kUnexpectedRequest, Error::kOutOfOrder>());
}

void Self::actOn(const ZarJingle& message) {
  switch (message.action) {
    case sessionTerminate:
      return end(ZarJingleReasonGetEnd(message.reason));
    case sessionAccept:
      learn(message);
      return activate();
    case sessionInfo:
      if (!message.view || phase_ != Phase::Active) return;
      // A source whose `enable` is absent causes neither event.
      for (const auto& source : message.view->source) {
        if (source.enable == true) tell(&Listener::showSource, source.id, ZarJingleViewSourceGetRequest(source));
        if (source.enable == false) tell(&Listener::hideSource, source.id);
      }
      return;
    case contentReject:
      ZAR_LOG(ZarJingleSessionLog, Warning, "%s rejects new contents", key_.first.c_str());
      return;
    case transportInfo:
      return learnCandidates(message);
    default:
      break;
  }
  const bool removes = message.action == contentRemove;
  // Removed contents are used as they came, since `complete` works with the names that were just
  // forgotten.
  if (removes) contents_.remove(message.content);
  const auto contents = removes ? message.content : contents_.complete(message.content);
  ZarJingleChangeApply({message.action, ZarSessionCapabilitiesConstructFromJingle(contents)}, *remote_);
  if (removes) forgetViewsOfGoneSources();
  checkCandidates();
  // Additions before the answer need no accept of their own: the session-accept covers them.
  const bool offer = message.action == contentAdd && phase_ == Phase::Active;
  offers_ += offer;
  tell(&Listener::updated, offer);
}

/// An owner may hide a source after it has gone, too.
void Self::forgetViewsOfGoneSources() {
  std::erase_if(views_, [&](const auto& view) {
    return !remote_->sources || !std::ranges::count(*remote_->sources, view.first, &ZarSourceDescription::id);
  });
}

void Self::learn(const ZarJingle& message) {
  // `complete` also brings in candidates that came before the answer. An empty or absent name
  // leaves the peer's address as its name.
  remote_ = ZarSessionCapabilitiesConstructFromJingle(contents_.complete(message.content));
  remote_->focus = message.conferenceInfo && message.conferenceInfo->isfocus.value_or(false);
  if (message.name && !message.name->empty()) remoteName_ = *message.name;
}

/// The owner connects all connections at once, and one without an address for each component would fail. So it is told
/// of them only when all are complete.
void Self::checkCandidates() {
  if (phase_ != Phase::Active) return;
  // One component is too few and two are enough. No connections at all, or an empty list, count as
  // complete.
  const auto isWhole = [](const auto& connection) { return connection.components.size() > 1; };
  const bool isComplete = !remote_->connections || std::ranges::all_of(*remote_->connections, isWhole);
  // The timer starts only when waiting begins, so further partial candidates don't extend the
  // limit. If they complete in time, the timer finds the flag cleared and does nothing.
  if (std::exchange(awaitsCandidates_, !isComplete) || isComplete) return;
  if (!candidateTimer_)
    candidateTimer_ =
        ZarTimerConstruct(clock_, ZarWhileAlive(weak_from_this(), [](Self& self) { self.candidatesAwaited(); }));
  ZarTimerStart(*candidateTimer_, kCandidateLimit);
}

/// Before the answer, candidates are only stored: the owner may not have a connection yet that could check them.
void Self::learnCandidates(const ZarJingle& message) {
  // Completed before `remote_` is checked, so that candidates ahead of the answer are remembered
  // in `contents_` for `learn`.
  const auto received = ZarSessionCapabilitiesConstructFromJingle(contents_.complete(message.content));
  if (!remote_ || !received.connections) return;
  ZarSessionCapabilitiesUpdate(*remote_, received);
  checkCandidates();
  if (phase_ == Phase::Active && !awaitsCandidates_) tell(&Listener::updated, false);
}

/// Too long: the owner is told of what there is, with which it may fail.
void Self::candidatesAwaited() {
  run([&] {
    // Clearing the flag lets `remoteCapabilities` show the connections, so it comes before the
    // event.
    if (phase_ != Phase::Active || !std::exchange(awaitsCandidates_, false)) return false;
    ZAR_LOG(ZarJingleSessionLog, Warning, "%s has named no address for some of its media", key_.first.c_str());
    tell(&Listener::updated, false);
    return true;
  });
}

// ---- Coming and going ----

void Self::activate() {
  // The phase comes first, as `checkCandidates` and `proceed` depend on it. Candidates are checked
  // before the event, so that a listener asking for capabilities doesn't get incomplete
  // connections.
  phase_ = Phase::Active;
  checkCandidates();
  tell(&Listener::answered);
  proceed();
}

/// Begins the pings, already with the offer: a peer that vanishes while it rings sends nothing.
void Self::watchPeer() {
  // The listener is asked from the report queue, not under the lock. An expiry of 60 seconds gives
  // a ping every 15.
  calls_.reports.post([self = shared_from_this(), weak = listener_] {
    if (const auto listener = weak.lock()) self->startPings(listener->sessionExpiry() / 4);
  });
}

/// A ping is an empty session-info, which the peer acknowledges.
void Self::startPings(std::chrono::nanoseconds interval) {
  run([&] {
    // The session may have ended since this was posted, or a second `setListener` may have asked
    // again. An interval of zero or less means no pings.
    if (phase_ == Phase::Ended || pingTimer_ || interval.count() <= 0) return false;
    // The session owns this timer, so a strong pointer here would keep both alive for good.
    pingTimer_ = ZarTimerConstruct(clock_, [weak = weak_from_this(), interval] {
      const auto self = weak.lock();
      if (!self) return;
      self->run([&] {
        // `end` has taken `pingTimer_` away by then, so this check must come before its use.
        if (self->phase_ == Phase::Ended) return false;
        self->send({.action = sessionInfo});
        ZarTimerStart(*self->pingTimer_, interval);
        return true;
      });
    });
    ZarTimerStart(*pingTimer_, interval);
    return true;
  });
}

void Self::end(End reason) {
  // The first reason holds; later ones are ignored.
  if (std::exchange(phase_, Phase::Ended) == Phase::Ended) return;
  // Posted behind a session-terminate that is already queued, so the session leaves its owner
  // after that. The timers are taken out now, but stopped there.
  calls_.sends.post([self = shared_from_this(),
                     timers = std::array{std::exchange(pingTimer_, nullptr), std::exchange(candidateTimer_, nullptr)}] {
    for (const auto& timer : timers)
      if (timer) ZarTimerStop(*timer);
    if (const auto owner = self->owner_.lock()) owner->remove(self->key_);
  });
  tell(&Listener::terminated, reason);
}
