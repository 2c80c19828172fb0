#include "src/conference/signallingsession.h"

#include <utility>

#include <picojson.h>
#include <boost/system/system_error.hpp>

#include "src/conference/receivedevent.h"
#include "src/conference/secrettext.h"
#include "src/conference/signallinglog.h"

namespace ovra5 {

using boost::system::system_error;
using core::network::utilities::IMessage;
using signalling::Action;
using signalling::Status;
namespace event = signalling::event;

namespace {

constexpr int kText = 1;          // opcode
constexpr int kGoingAway = 1001;  // close code

/// A broken stream of the present back end; the connection after it starts with a new client.
bool isTransportBroken(const boost::system::error_code& error) {
  return error.value() == 2 && std::string_view(error.category().name()) == "websocketpp.transport";
}

void logEnd(int level, const core::network::utilities::IWebsocketConnection& connection) {
  const auto error = connection.getErrorCode();
  KT_LOG(level, "Client_e_code : %d", error.value());
  KT_LOG(level, "Client_e_reason : %s", error.message().c_str());
  KT_LOG(level, "Client_e_category : %s", error.category().name());
  KT_LOG(level, "Remote_e_code : %d", connection.getCloseCode());
  KT_LOG(level, "Remote_e_reason : %s", connection.getCloseReason().c_str());
}

void writeLog(const std::vector<signalling::LogLine>& lines) {
  for (const auto& [level, text] : lines) KT_LOG(level, "%s", text.c_str());
}

}  // namespace

SignallingSession::SignallingSession(MakeWebsocketClient makeWebsocketClient, std::shared_ptr<Clock> clock)
    : makeWebsocketClient_(std::move(makeWebsocketClient)), clock_(std::move(clock)) {}

void SignallingSession::setEventSink(const boost::weak_ptr<IConferenceClientEventSink>& sink) {
  const std::lock_guard lock(mutex_);
  eventSink_ = sink;
}
void SignallingSession::setChatEventSink(const boost::weak_ptr<IChatEventSink>& sink) {
  const std::lock_guard lock(mutex_);
  chatEventSink_ = sink;
}
boost::shared_ptr<IConferenceClientEventSink> SignallingSession::eventSink() const {
  const std::lock_guard lock(mutex_);
  return eventSink_.lock();
}
boost::shared_ptr<IChatEventSink> SignallingSession::chatEventSink() const {
  const std::lock_guard lock(mutex_);
  return chatEventSink_.lock();
}
void SignallingSession::setProxy(http::Proxy proxy) {
  const std::lock_guard lock(mutex_);
  std::swap(proxy_, proxy);
}

SignallingSession::Link SignallingSession::link() const {
  const std::lock_guard lock(mutex_);
  return {state_.status, connection_, meeting_, state_.answersPing, state_.establishTimer != 0};
}

int SignallingSession::open(SessionIdentity identity, bool toLobby, const std::string& address) {
  const auto meeting = std::make_shared<Meeting>(std::move(identity));
  std::shared_ptr<Meeting> previous;
  std::unique_lock lock(mutex_);
  auto step = signalling::step(state_, event::Connect{toLobby});
  if (step.result == 0) {
    state_ = std::move(step.state);
    previous = std::exchange(meeting_, meeting);
  }
  const auto attempt = state_.attempt;
  lock.unlock();
  writeLog(step.log);
  if (step.result != 0) return step.result;

  const auto& who = meeting->identity;
  KT_LOG(logLevel::Info, "URI = %s.", who.uri.c_str());
  KT_LOG(logLevel::Info, "TOKEN =  ****.");
  KT_LOG(logLevel::Info, "conferenceID = %s.", who.conferenceId.c_str());
  KT_LOG(logLevel::Info, "FromPID = %s.", who.participantId.c_str());
  KT_LOG(logLevel::Info, "DisplayName = %s.", who.displayName.c_str());
  const int result = connect(address, attempt);
  if (result != 0) {
    handle(event::Refused{}, attempt);
    KT_LOG(logLevel::Error, "Connect Failed To Conference Server.");
  }
  return result;
}

int SignallingSession::leaveLobby(const std::string& participantId) {
  // The answer may come before the request's `send` returns, so the session is ready for it beforehand.
  if (const int result = handle(event::Admitted{})) return result;
  const std::lock_guard lock(mutex_);
  if (state_.status == Status::NotConnected) return 2;
  auto identity = meeting_->identity;
  identity.participantId = participantId;
  meeting_ = std::make_shared<Meeting>(std::move(identity));
  return 0;
}

int SignallingSession::handle(const signalling::Event& event, Attempt attempt) {
  std::unique_lock lock(mutex_);
  if (attempt != 0 && attempt != state_.attempt) return 2;
  auto step = signalling::step(state_, event);
  state_ = std::move(step.state);
  attempt = state_.attempt;
  const auto meeting = meeting_;
  auto connection = connection_;
  const auto sink = eventSink_.lock();  // an end isn't told to who listens to the next session
  SequenceController::Waiting unanswered;
  if (state_.status == Status::NotConnected) {
    meeting_ = std::make_shared<Meeting>();
    connection_.reset();
    unanswered = requests.forgetRequests();
  }
  lock.unlock();

  const SignallingTrace trace(step.name);
  writeLog(step.log);
  for (const auto& timer : step.timers) {
    clock_->callAt(clock_->now() + timer.delay, [weak = weak_from_this(), number = timer.number] {
      if (const auto self = weak.lock()) self->handle(event::Timeout{number});
    });
  }
  for (const auto action : step.actions) {
    if (const int result = run(action, attempt, connection, *meeting)) step.result = result;
  }
  if (step.end) {
    const auto& [joinFailed, reason] = *step.end;
    KT_LOG(logLevel::Info, "The session has ended: %d, %d %s %s", reason.category, reason.errorNumber,
           reason.additional.c_str(), reason.description.c_str());
    if (sink) {
      KT_LOG(logLevel::Info, "%s Called.", joinFailed ? "onJoinedConferenceFail" : "onLeavedConference");
      joinFailed ? sink->onJoinedConferenceFail(reason) : sink->onLeavedConference(reason);
    }
  }
  return step.result;
}

int SignallingSession::run(Action action, Attempt attempt, const std::shared_ptr<IWebsocketConnection>& connection,
                           Meeting& meeting) {
  switch (action) {
    case Action::ReplaceClient: {
      std::shared_ptr<WebsocketClient> old;
      const std::lock_guard lock(mutex_);
      old.swap(client_);
      break;
    }
    case Action::Reconnect: {
      const SignallingTrace trace("Reconnect", core::conference::logLevel::Error);
      const auto& who = meeting.identity;
      const SecretText address(who.uri, who.conferenceId, "/?method=reconnect&pid=", who.participantId,
                               "&token=", who.token, "&displayName=", who.displayName, "&apiVersion=3.0");
      if (connect(address.text, attempt) == 0) {
        KT_LOG(logLevel::Error, "Recoonect Request Success to Conference Server.");
      } else {
        KT_LOG(logLevel::Error, "Reconnect Failed To Conference Server.");
        handle(event::Refused{}, attempt);
      }
      break;
    }
    case Action::SendLeave:
      return sendLeave(connection, meeting);
    case Action::CloseConnection: {
      const SignallingTrace trace("CloseConnection", core::conference::logLevel::Error);
      try {
        if (connection) connection->close(1000, "CloseFromServer Recive Timeout.");
      } catch (const system_error& e) {
        logError("Connection Close Error.", e.code());
      }
      break;
    }
    case Action::ForgetSurvey: {
      const std::lock_guard lock(meeting.mutex);
      meeting.survey = SurveyState::None;
      break;
    }
    case Action::TellOpen:
      if (const auto sink = eventSink()) sink->onConferenceOpen();
      break;
    case Action::TellLobbyOpen:
      KT_LOG(logLevel::Info, "Lobby Connected.");
      KT_LOG(logLevel::Info, "Wait Connect To Media Server.");
      if (const auto sink = eventSink()) {
        sink->onJoinToLobbySuccess();
        KT_LOG(logLevel::Info, "Call onJoinToLobbySuccess.");
      }
      break;
    case Action::TellReconnecting:
      if (const auto sink = eventSink()) {
        KT_LOG(logLevel::Info, "onReconnectRunning Callback Access.");
        sink->onReconnectRunning();
      }
      break;
  }
  return 0;
}

int SignallingSession::sendLeave(const std::shared_ptr<IWebsocketConnection>& connection, const Meeting& meeting) {
  picojson::object message;
  message["event"] = picojson::value("RemoveFromConference");
  message["from"] = picojson::value(meeting.identity.participantId);
  message["dest"] = picojson::value("");
  message["conference"] = picojson::value(meeting.identity.conferenceId);
  message["data"] = picojson::value(meeting.identity.token);
  const SecretText whole(picojson::value(message).serialize());
  try {
    connection->send(whole.text.data(), whole.text.size(), kText);
    return 0;
  } catch (const system_error& e) {
    logError("Close Message Send Error.", e.code());
    return handle(event::LeaveFailed{describeError(e.code())});
  }
}

std::shared_ptr<SignallingSession::WebsocketClient> SignallingSession::client() {
  const std::lock_guard lock(mutex_);
  if (!client_) client_ = makeWebsocketClient_();
  return client_;
}

int SignallingSession::connect(const std::string& address, Attempt attempt) {
  const SignallingTrace trace("doConnect");
  const char* failure = "get_connection Failed.";
  int result = 8;
  try {
    const auto client = this->client();
    const auto connection = client->createConnection(address);
    bind(*connection, attempt);

    std::unique_lock lock(mutex_);
    const auto proxy = proxy_;
    lock.unlock();
    if (proxy.host.empty()) {
      KT_LOG(logLevel::Info, "Proxy Non Setting.");
    } else {
      failure = "Proxy URI Setting Failed.";
      result = 9;
      const auto proxyAddress = "http://" + proxy.host + ":" + std::to_string(proxy.port);
      connection->setProxy(proxyAddress);
      KT_LOG(logLevel::Info, "Proxy Set OK.");
      if (proxy.user.empty()) {
        KT_LOG(logLevel::Info, "Proxy Non Auth Setting.");
      } else {
        failure = "Proxy AUTH Setting Failed.";
        result = 10;
        connection->setProxyBasicAuth(proxy.user, proxy.password);
        KT_LOG(logLevel::Error, "ProxyAddress : %s", proxyAddress.c_str());
        KT_LOG(logLevel::Error, "ProxyID      : ****");
        KT_LOG(logLevel::Error, "ProxyPassword: %s", proxy.password.empty() ? "" : "****");
        KT_LOG(logLevel::Info, "Proxy Auth Set OK.");
      }
    }

    failure = "get_connection Failed.";
    result = 8;
    lock.lock();
    if (attempt != state_.attempt) return 0;  // the session has ended meanwhile
    const auto previous = std::exchange(connection_, connection);
    lock.unlock();
    client->connect(connection);
    return 0;
  } catch (const system_error& e) {
    logError(failure, e.code());
  } catch (const std::exception& e) {
    KT_LOG(logLevel::Error, "%s %s", failure, e.what());
  }
  return result;
}

void SignallingSession::bind(IWebsocketConnection& connection, Attempt attempt) {
  using Connection = std::shared_ptr<IWebsocketConnection>;
  const auto on = [weak = weak_from_this(), attempt](const char* name, int level, auto makeEvent) {
    return [=](const Connection& connection) {
      const auto self = weak.lock();
      if (!self) return;
      const SignallingTrace trace(name, level);
      self->handle(makeEvent(*connection), attempt);
    };
  };
  constexpr int kInfo = core::conference::logLevel::Info, kError = core::conference::logLevel::Error;
  connection.setOpenHandler(on("onOpen", kInfo, [](const IWebsocketConnection&) { return event::Opened{}; }));
  connection.setFailHandler(on("onFail", kError, [](const IWebsocketConnection& ended) {
    logEnd(kError, ended);
    return event::Failed{ended.getCloseCode()};
  }));
  connection.setCloseHandler(on("onClose", kInfo, [](const IWebsocketConnection& ended) {
    logEnd(kInfo, ended);
    return event::Closed{ended.getCloseCode(), isTransportBroken(ended.getErrorCode())};
  }));
  connection.setTerminationHandler(on("onTermination", kInfo, [](const IWebsocketConnection& ended) {
    logEnd(kInfo, ended);
    return event::Terminated{ended.getCloseCode()};
  }));
  connection.setMessageHandler(
      [weak = weak_from_this(), attempt](const Connection&, const std::shared_ptr<IMessage>& message) {
        const auto self = weak.lock();
        if (!self) return;
        std::unique_lock lock(self->mutex_);
        const auto meeting = attempt == self->state_.attempt ? self->meeting_ : nullptr;
        const auto sink = self->eventSink_.lock();
        lock.unlock();
        if (meeting) receive(*self, attempt, *meeting, sink, message->getPayload());
      });
}

void SignallingSession::shutDown() {
  std::shared_ptr<WebsocketClient> client;
  std::shared_ptr<IWebsocketConnection> connection;
  {
    const std::lock_guard lock(mutex_);
    const auto attempt = state_.attempt + 1;
    const auto lastTimer = state_.lastTimer;
    state_ = {};
    state_.attempt = attempt;
    state_.lastTimer = lastTimer;
    client.swap(client_);
    connection.swap(connection_);
  }
  try {
    if (connection) connection->close(kGoingAway, "");
  } catch (const system_error&) {  // it isn't open
  }
  requests.forgetRequests().clear();
}

}  // namespace ovra5
