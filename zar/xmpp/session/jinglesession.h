// Media sessions over XMPP (Jingle), with one peer each: a conference's focus, or whoever is called.
//
//   ZarJingleSessions sessions({.stream = stream, .clock = clock, .arrived = …});
//   auto session = sessions.create("focus@muc.localhost");
//   session->setListener(listener);
//   session->setLocalCapabilities(capabilities);
//   session->initiate();                           // -> answered, later updated, and in the end terminated
//
//   bool requestReceived(const ZarXmppIq& iq) { return sessions.receive(iq) || …; }
//
// Changed local capabilities are sent to the peer automatically.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/timer/clock.h"
#include "zar/service/callsignalling.h"
#include "zar/xmpp/stream/stream.h"

/// Its end is reported once, by `terminated`. After a call of `terminate` the reason is `TerminateCompleted`.
class ZarJingleSession : public ZarIncomingCall {
 public:
  /// The same at both ends.
  virtual const std::string& id() const = 0;

  /// In place of `accept`, for a session that was created here.
  virtual bool initiate() = 0;
};

struct ZarJingleSettings {
  std::shared_ptr<ZarXmppStream> stream{};
  std::shared_ptr<ovra5::Clock> clock{};
  std::string displayName{};  ///< as peers are to show it
  std::string address{};      ///< that a component speaks from; a client needs none
  /// Takes an offer, which has been acknowledged: sets the session's listener, and accepts or terminates it, then or
  /// later. Without this function there are no sessions but one's own.
  std::function<void(const std::shared_ptr<ZarJingleSession>&)> arrived{};
};

/// Any thread may call. Sessions last until they have ended, whoever holds them.
class ZarJingleSessions {
 public:
  explicit ZarJingleSessions(ZarJingleSettings settings);
  /// Stops them all.
  ~ZarJingleSessions();

  std::shared_ptr<ZarJingleSession> create(std::string peer);
  /// True when this is a message of a session; then it is answered.
  bool receive(const ZarXmppIq& request);

  struct State;

 private:
  const std::shared_ptr<State> state_;
};
