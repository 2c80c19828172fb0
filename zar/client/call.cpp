/*
 * Runs a call with a single remote participant. It stands between the signalling, which reports
 * the far end's answer, updates and end, and the media side in ZarMediaOwner, whose hooks it
 * overrides. The state moves from Idle to Connected to Ended, or straight to Ended, and never
 * back. It changes under the lock, while the work that follows from it, callbacks included, is
 * queued in order. A call is made by ZarCallConstruct, and the other free functions pass on to it.
 */
#include "zar/client/call.h"

#include "zar/client/mediaowner.h"

namespace {

// A call lost to glare counts as rejected, and a reason without a case of its own becomes
// MiscError.
ZarCallEndReason endReasonOf(ZarSessionEndReason reason) {
  switch (reason) {
    case ZarSessionEndReason::ConnectionFailure:
      return ZarCallEndReason::ConnectionFailed;
    case ZarSessionEndReason::NoResponse:
      return ZarCallEndReason::ConnectionLost;
    case ZarSessionEndReason::RemoteIsBusy:
      return ZarCallEndReason::ParticipantBusy;
    case ZarSessionEndReason::RejectedDueToGlare:
    case ZarSessionEndReason::RemoteReject:
      return ZarCallEndReason::ParticipantRejected;
    case ZarSessionEndReason::RemoteTerminated:
      return ZarCallEndReason::ParticipantEnded;
    case ZarSessionEndReason::TerminateCompleted:
      return ZarCallEndReason::Ended;
    default:
      return ZarCallEndReason::MiscError;
  }
}

}  // namespace

struct ZarCall final : ZarMediaOwner, ZarCallSignallingListener {
  ZarCall(std::shared_ptr<ZarUserMediaEndpoint> endpoint, std::shared_ptr<ZarCallSignalling> signalling)
      : ZarMediaOwner(std::move(endpoint)), signalling(std::move(signalling)) {}

  // A participant is left only if the call was answered and terminated() hasn't cleared it since.
  ~ZarCall() override {
    close();
    signalling->stop();
    if (peer_.participant) clearSources(peer_);
  }

  // Not part of the constructor, because shared_from_this() works only once a shared_ptr owns the
  // call. The listener is set last, so that no event arrives before the media side is open.
  bool open(ZarCallCallbacks callbacks) {
    callbacks_ = std::make_shared<const ZarCallCallbacks>(std::move(callbacks));
    if (!ZarMediaOwner::open(Kind::Call, callbacks_)) return false;
    signalling->setListener(std::static_pointer_cast<ZarCall>(shared_from_this()));
    return true;
  }

  const std::shared_ptr<ZarCallSignalling> signalling;

 private:
  enum class State { Idle, Connected, Ended };

  void answered() override {
    const auto name = signalling->remoteName();
    const auto capabilities = signalling->remoteCapabilities();
    const ZarContact contact = signalling->remoteContact();
    // Without a name, capabilities or a participant the call stays Idle and reports nothing.
    if (!name || !capabilities) return;
    const auto participant = constructParticipant({.id = contact.id, .displayName = *name, .contact = contact});
    if (!participant) return;

    const ZarNotifier::Lock guard(work_, lock_);
    // A second answer, or one that comes after the end, changes nothing.
    if (state_ != State::Idle) return;
    state_ = State::Connected;
    // A far end that sends no session descriptions sends no requests to show either.
    showsEverything_ = !capabilities->fromDescription;
    // Started under the same lock as the change of state, so terminated() can't stop the watchdog
    // before it runs.
    ZarWatchdogStart(*sessionWatchdog_);
    queue([this, participant, capabilities = *capabilities] {
      ZarResourceManagerStart(ZarClientMediaSessionGetResourceManager(session()));
      // The application hears of the answer before the participant and its sources are handled.
      ZarClientReport("CallAnswered", callbacks_->answered);
      peer_.participant = participant;
      announce(peer_, nullptr);
      follow(capabilities);
      updateSources(peer_, capabilities.sources.value_or(std::vector<ZarSourceDescription>{}));
      // Sources shared before the answer found showsEverything_ still false in showUnasked(), so
      // they get their turn now.
      for (const auto& source : localSources()) showUnasked(*source);
    });
  }

  /// In a call the bandwidth that the far end names is what it can receive. A router's is a mere formality.
  void follow(const ZarSessionCapabilities& capabilities) {
    if (capabilities.bandwidth) ZarClientMediaSessionSetRemoteMaxBandwidth(session(), capabilities.bandwidth);
    applyRemoteCapabilities(capabilities);
  }

  void terminated(ZarSessionEndReason reason) override {
    const ZarNotifier::Lock guard(work_, lock_);
    // The first reason wins. If the signalling reports an end after pathNotFound() has already
    // ended the call, the application still gets a single "CallEnded".
    if (std::exchange(state_, State::Ended) == State::Ended) return;
    ZarWatchdogStop(*sessionWatchdog_);
    queue([this, reason] {
      // Sources are cleared while the participant and the session are still there. A call that was
      // never answered has no participant to clear.
      if (peer_.participant) clearSources(peer_);
      peer_ = {};
      ZarClientMediaSessionDisconnect(session());
      ZarResourceManagerStop(ZarClientMediaSessionGetResourceManager(session()));
      ZarClientReport("CallEnded", callbacks_->ended, endReasonOf(reason));
    });
  }

  void updated(bool offer) override {
    // The guard lives only as long as this if statement, so the rest runs without the lock.
    if (const std::lock_guard guard(lock_); state_ == State::Ended) return;
    if (const auto capabilities = signalling->remoteCapabilities()) {
      follow(*capabilities);
      // Capabilities list all sources, so none means that the last has gone.
      inOrder([this, sources = capabilities->sources.value_or(std::vector<ZarSourceDescription>{})] {
        // Before the answer there is no participant to give the sources to. answered() reads the
        // list itself.
        if (peer_.participant) updateSources(peer_, sources);
      });
    }
    // Only an offer needs a reply. Our capabilities are set first, since accepting relies on them.
    if (!offer) return;
    offerCapabilities([this](const auto& capabilities) {
      signalling->setLocalCapabilities(capabilities);
      return signalling->acceptUpdate();
    });
  }

  // Here the far end asks for one of our sources. The overload that takes a ZarRemoteSource goes
  // the other way and asks the far end for one of its own.
  void showSource(const std::string& id, const std::optional<ZarShowRequest>& request) override {
    showLocalSource(id, request);
  }
  void hideSource(const std::string& id) override { hideLocalSource(id); }
  void peerAlive() override { ZarWatchdogReset(*sessionWatchdog_); }
  std::chrono::nanoseconds sessionExpiry() override { return ZarWatchdogGetInterval(*sessionWatchdog_); }

  // The base class comes first; then the source is shown at once if the far end never sends
  // requests.
  void sourceShared(const std::shared_ptr<ZarLocalSource>& source) override {
    ZarMediaOwner::sourceShared(source);
    showUnasked(*source);
  }

  void showUnasked(const ZarLocalSource& source) {
    if (const std::lock_guard guard(lock_); !showsEverything_) return;
    showLocalSource(ZarLocalSourceGetDescription(source).id, std::nullopt);
  }

  void gathered() override {
    {
      // Opens the way for isPublishing(). The inner block releases the lock before
      // publishCapabilities() is called.
      const std::lock_guard guard(lock_);
      gathered_ = true;
    }
    publishCapabilities();
    // After a change of network the far end sends nothing new, but its candidates must be checked with our new ones.
    repeatRemoteCapabilities();
  }

  /// Without a path the call ends here. The watchdog wouldn't end it, since the signalling's keep-alives reset it too.
  void pathNotFound() override {
    // Ended locally first, so that ConnectionFailure remains the reason whatever the signalling
    // reports when it is terminated.
    terminated(ZarSessionEndReason::ConnectionFailure);
    signalling->terminate(ZarSessionEndReason::ConnectionFailure);
  }
  /// A call has only one remote participant.
  void loudestSpeakerChanged(const std::shared_ptr<ZarRemoteSource>&) override {}

  bool showSource(const ZarRemoteSource& source, const std::optional<ZarShowRequest>& request) override {
    return signalling->showSource(ZarRemoteSourceGetDescription(source)->id, request);
  }
  bool hideSource(const ZarRemoteSource& source) override {
    return signalling->hideSource(ZarRemoteSourceGetDescription(source)->id);
  }
  /// There is no router that would go on selecting it.
  bool stopSource(const ZarRemoteSource& source) override { return hideSource(source); }
  bool controlCamera(const ZarRemoteSource&, const ZarXmppFeccCommands&) override { return false; }

  // Capabilities go out only between the end of gathering and the end of the call.
  bool isPublishing() const override { return gathered_ && state_ != State::Ended; }
  bool returnToGathering() override { return state_ != State::Ended; }
  void sendCapabilities(const ZarSessionCapabilities& capabilities) override {
    signalling->setLocalCapabilities(capabilities);
  }
  void repeatRemoteCapabilities() override { signalling->repeatRemoteCapabilities(); }

  // Shared with ZarMediaOwner, which gets the same object in open().
  std::shared_ptr<const ZarCallCallbacks> callbacks_;
  State state_ = State::Idle;
  bool gathered_ = false, showsEverything_ = false;
  Peer peer_;  // only ordered work touches it
};

std::shared_ptr<ZarCall> ZarCallConstruct(std::shared_ptr<ZarUserMediaEndpoint> endpoint,
                                          std::shared_ptr<ZarCallSignalling> signalling, ZarCallCallbacks callbacks) {
  if (!endpoint || !signalling) return nullptr;
  auto call = std::make_shared<ZarCall>(std::move(endpoint), std::move(signalling));
  // If opening fails, the only reference goes here, and the destructor closes the call and stops
  // the signalling.
  return call->open(std::move(callbacks)) ? call : nullptr;
}

bool ZarCallPrepareMedia(ZarCall& call, const std::vector<ZarLocalConnection>& connections) {
  return call.prepareMedia(connections);
}

void ZarCallSetLocalAddresses(ZarCall& call, std::vector<ZarLocalAddress> addresses) {
  call.setLocalAddresses(std::move(addresses));
}

std::shared_ptr<ZarLocalSource> ZarCallCreateLocalSource(ZarCall& call, ZarLocalSourceSetUp setUp) {
  return call.createLocalSource(std::move(setUp));
}

ZarContact ZarCallGetRemoteContact(const ZarCall& call) { return call.signalling->remoteContact(); }
ZarClientMediaSession& ZarCallGetMediaSession(ZarCall& call) { return call.session(); }
