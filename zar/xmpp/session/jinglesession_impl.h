// The objects behind jinglesession.h. Only this module's own files include it.
#pragma once

#include <map>
#include <utility>
#include <vector>

#include "base/zarlog/log.h"
#include "base/zartimer/timer.h"
#include "zar/commands/dialogcalls.h"
#include "zar/xmpp/refusal.h"
#include "zar/xmpp/session/jinglemessages.h"
#include "zar/xmpp/session/jinglesession.h"

inline constinit ZarLogCategory ZarJingleSessionLog{"ZarJingleSession", "Jingle Session"};

struct ZarJingleSessionImpl;

struct ZarJingleSessions::State : std::enable_shared_from_this<State> {
  using Key = std::pair<std::string, std::string>;  // the peer and the session's id

  explicit State(ZarJingleSettings given) : settings(std::move(given)) {}

  /// Null when there is that session already.
  std::shared_ptr<ZarJingleSessionImpl> add(const Key& key, const ZarJingle* offer);
  void remove(const Key& key);
  std::shared_ptr<ZarJingleSessionImpl> find(const Key& key);
  std::vector<std::shared_ptr<ZarJingleSessionImpl>> all();
  void arrive(const ZarXmppIq& request, const ZarJingle& offer);
  /// Both sides have offered at once, and this one's offer holds.
  bool overrules(const Key& arriving);

  const ZarJingleSettings settings;
  std::mutex lock;
  std::map<Key, std::shared_ptr<ZarJingleSessionImpl>> sessions;
};

struct ZarJingleSessionImpl final : ZarJingleSession, std::enable_shared_from_this<ZarJingleSessionImpl> {
  enum class Phase {
    Idle,
    Offered,  ///< by this side
    Arrived,  ///< the peer's offer waits for an answer
    Active,
    Ended
  };

  /// `offer` is the peer's; null for a session that this side begins.
  ZarJingleSessionImpl(const std::shared_ptr<ZarJingleSessions::State>& owner, ZarJingleSessions::State::Key key,
                       const ZarJingle* offer);

  const std::string& id() const override { return key_.second; }
  void setListener(std::weak_ptr<ZarCallSignallingListener> listener) override;
  ZarContact remoteContact() const override { return {.id = key_.first}; }
  std::optional<std::string> remoteName() const override;
  std::optional<ZarSessionCapabilities> remoteCapabilities() const override;
  void repeatRemoteCapabilities() override;

  bool initiate() override { return begin(Phase::Idle); }
  bool accept() override { return begin(Phase::Arrived); }
  bool terminate(ZarSessionEndReason reason) override;
  void stop() override;

  bool setLocalCapabilities(const ZarSessionCapabilities& capabilities) override;
  bool acceptUpdate() override;
  bool showSource(const std::string& sourceId, const std::optional<ZarShowRequest>& request) override {
    return view(ZarJingleViewSourceConstruct(sourceId, request));
  }
  bool hideSource(const std::string& sourceId) override { return view({.id = sourceId, .enable = false}); }

  void receive(const ZarXmppIq& request, const ZarJingle& message);
  bool isOffered() const;

 private:
  template <class Decide>
  bool run(Decide decide) {
    const auto alive = shared_from_this();
    return calls_.run([&](const ZarSendReceipt&) { return decide(); });
  }
  bool begin(Phase from);
  bool view(ZarJingleViewSource source);
  void startPings(std::chrono::nanoseconds interval);

  // With the lock held.
  /// Sends what is due: the offer, the answer, or the next change.
  void proceed();
  void send(ZarJingle message);
  void conclude(ZarJingleAction action, const std::optional<ZarXmppIq>& answer);
  ZarJingle describe(ZarJingleAction action) const;
  std::optional<ZarXmppStanzaError> objectionTo(const ZarJingle& message) const;
  void actOn(const ZarJingle& message);
  void forgetViewsOfGoneSources();
  void learn(const ZarJingle& message);
  void learnCandidates(const ZarJingle& message);
  void checkCandidates();
  void candidatesAwaited();
  void activate();
  void watchPeer();
  void end(ZarSessionEndReason reason);
  template <class... Parameters, class... Arguments>
  void tell(void (ZarCallSignallingListener::*event)(Parameters...), Arguments... arguments) {
    calls_.reports.post([weak = listener_, event, ... arguments = std::move(arguments)] {
      if (const auto listener = weak.lock()) ((*listener).*event)(arguments...);
    });
  }

  const std::weak_ptr<ZarJingleSessions::State> owner_;
  const std::shared_ptr<ZarXmppStream> stream_;
  const std::shared_ptr<ovra5::Clock> clock_;
  const std::string displayName_, address_;
  const ZarJingleSessions::State::Key key_;
  const bool isInitiator_;

  ZarDialogCalls calls_;
  std::weak_ptr<ZarCallSignallingListener> listener_;
  Phase phase_;
  bool wanted_ = false;  // the owner has called `initiate` or `accept`
  std::optional<ZarSessionCapabilities> own_, remote_;
  ZarJingleContents contents_;               // the peer's
  ZarSessionCapabilities known_;             // what the peer knows of this side
  std::optional<ZarJingleChange> changing_;  // of it, on its way to the peer
  unsigned offers_ = 0;                      // the peer's, yet to be accepted
  std::string remoteName_;
  std::map<std::string, ZarJingleViewSource> views_;  // what the peer was last asked to show or hide, by source
  bool hasMissed_ = false;                            // the peer, something that was sent while its server was away
  bool awaitsCandidates_ = false;                     // some of the peer's connections have no address yet
  std::shared_ptr<ZarTimer> pingTimer_, candidateTimer_;
};
