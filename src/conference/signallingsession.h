// The connection of a ConferenceClient: it runs the rules of signallingstate.h on a WebSocket, a clock and the sinks.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include <boost/shared_ptr.hpp>
#include <boost/weak_ptr.hpp>

#include "base/http/proxy.h"
#include "base/timer/clock.h"
#include "ktlite/eventsinks.h"
#include "src/conference/iconferenceclienteventsink.h"
#include "src/conference/meeting.h"
#include "src/conference/sequencecontroller.h"
#include "src/conference/signallingstate.h"
#include "src/network/websocket.h"

namespace ovra5 {

/// Connection handlers and timers hold it weakly. Safe to use from several threads.
class SignallingSession : public std::enable_shared_from_this<SignallingSession> {
 public:
  using WebsocketClient = core::network::utilities::WebsocketClient;
  using IWebsocketConnection = core::network::utilities::IWebsocketConnection;
  using MakeWebsocketClient = std::function<std::shared_ptr<WebsocketClient>(bool logsInAtProxy)>;

  SignallingSession(MakeWebsocketClient makeWebsocketClient, std::shared_ptr<Clock> clock);

  void setEventSink(const boost::weak_ptr<IConferenceClientEventSink>& sink);
  void setChatEventSink(const boost::weak_ptr<IChatEventSink>& sink);
  boost::shared_ptr<IConferenceClientEventSink> eventSink() const;
  boost::shared_ptr<IChatEventSink> chatEventSink() const;
  void setProxy(http::Proxy proxy);

  /// Numbers the connections of all sessions, from 1.
  using Attempt = std::uint32_t;

  /// Begins a session at this address.
  signalling::Result open(SessionIdentity identity, bool toLobby, const std::string& address);
  /// Runs one event through the rules and does what they say. An event that belongs to one connection names it, and is
  /// dropped with NoConnection when that is no longer the present one.
  signalling::Result handle(const signalling::Event& event, std::optional<Attempt> attempt = {});
  /// Ends the session without telling anybody.
  void shutDown();

  /// What a request needs, as it is at this moment.
  struct Snapshot {
    signalling::Status status;
    std::shared_ptr<IWebsocketConnection> connection;  ///< may be empty
    std::shared_ptr<Meeting> meeting;                  ///< never empty
    bool answersPing;
    bool awaitsMeeting;  ///< the service's description of the meeting is due
    bool isEnding;       ///< somebody leaves, or was dismissed
  };
  Snapshot snapshot() const;

  SequenceController requests;

 private:
  /// What the actions of a step work with: the session as it was at that step, whatever has become of it since.
  struct ActionContext {
    const signalling::State& state;
    std::shared_ptr<IWebsocketConnection> connection;
    std::shared_ptr<Meeting> meeting;
    boost::shared_ptr<IConferenceClientEventSink> sink;  ///< may be empty
  };

  signalling::Result run(signalling::Action action, const ActionContext& context);
  signalling::Result doConnect(const std::string& address, Attempt attempt);
  void reconnect(const ActionContext& context);
  void bind(IWebsocketConnection& connection, Attempt attempt);
  void onMessage(const std::string& text, Attempt attempt);
  signalling::Result sendAdmitted(const ActionContext& context);
  signalling::Result sendLeave(const ActionContext& context);
  std::shared_ptr<WebsocketClient> client(bool logsInAtProxy);
  void dropClient();

  const MakeWebsocketClient makeWebsocketClient_;
  const std::shared_ptr<Clock> clock_;

  mutable std::mutex mutex_;
  signalling::State state_;
  std::shared_ptr<Meeting> meeting_ = std::make_shared<Meeting>();
  /// Of the meeting that has ended, until the next one begins: the application may still hold its entries.
  std::shared_ptr<const ChatLogStorage> lastChat_;
  std::shared_ptr<WebsocketClient> client_;  // made for the first connection, and anew when a proxy asks for a login
  bool clientLogsIn_ = false;
  std::shared_ptr<IWebsocketConnection> connection_;
  http::Proxy proxy_;
  boost::weak_ptr<IConferenceClientEventSink> eventSink_;
  boost::weak_ptr<IChatEventSink> chatEventSink_;
};

}  // namespace ovra5
