#include "src/conference/signallingsession.h"

#include <utility>

#include <picojson.h>
#include <boost/system/system_error.hpp>

#include "base/log/log.h"
#include "src/conference/receivedevent.h"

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

void logEnd(const char* handler, const core::network::utilities::IWebsocketConnection& connection) {
  const auto error = connection.getErrorCode();
  KT_LOG(logLevel::Info, "[Websocket %s] Client: %d %s (%s), Remote: %d %s", handler, error.value(),
         error.message().c_str(), error.category().name(), connection.getCloseCode(),
         connection.getCloseReason().c_str());
}

}  // namespace

std::string describeError(const boost::system::error_code& error) {
  return '"' + std::string(error.category().name()) + "\"-\"" + std::to_string(error.value()) + "\"-\"" +
         error.message() + '"';
}

void logError(const char* failure, const boost::system::error_code& error) {
  KT_LOG(logLevel::Error, "%s", failure);
  KT_LOG(logLevel::Error, "Error Category : %s", error.category().name());
  KT_LOG(logLevel::Error, "Error Code : %d", error.value());
  KT_LOG(logLevel::Error, "Error Reason : %s", error.message().c_str());
}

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
  auto meeting = std::make_shared<Meeting>(std::move(identity));
  std::unique_lock lock(mutex_);
  auto step = signalling::step(state_, event::Connect{toLobby});
  if (step.result == 0) {
    state_ = std::move(step.state);
    meeting_.swap(meeting);
  }
  const auto attempt = state_.attempt;
  lock.unlock();
  for (const auto& line : step.log) KT_LOG(logLevel::Error, "%s", line.c_str());
  if (step.result != 0) return step.result;

  const int result = connect(address, attempt);
  if (result != 0) handle(event::Refused{}, attempt);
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
  if (attempt != 0 && attempt != state_.attempt) return 0;
  auto step = signalling::step(state_, event);
  state_ = std::move(step.state);
  attempt = state_.attempt;
  const auto meeting = meeting_;
  auto connection = connection_;
  SequenceController::Waiting unanswered;
  if (state_.status == Status::NotConnected) {
    meeting_ = std::make_shared<Meeting>();
    connection_.reset();
    unanswered = requests.forgetRequests();
  }
  lock.unlock();

  for (const auto& line : step.log) KT_LOG(logLevel::Info, "%s", line.c_str());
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
    if (const auto sink = eventSink())
      joinFailed ? sink->onJoinedConferenceFail(reason) : sink->onLeavedConference(reason);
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
      const auto& who = meeting.identity;
      const int result = connect(who.uri + who.conferenceId + "/?method=reconnect&pid=" + who.participantId +
                                     "&token=" + who.token + "&displayName=" + who.displayName + "&apiVersion=3.0",
                                 attempt);
      if (result != 0) handle(event::Refused{}, attempt);
      break;
    }
    case Action::SendLeave:
      return sendLeave(connection, meeting);
    case Action::CloseConnection:
      try {
        if (connection) connection->close(1000, "CloseFromServer Recive Timeout.");
      } catch (const system_error& e) {
        logError("Connection Close Error.", e.code());
      }
      break;
    case Action::ForgetSurvey: {
      const std::lock_guard lock(meeting.mutex);
      meeting.survey = SurveyState::None;
      break;
    }
    case Action::TellOpen:
      if (const auto sink = eventSink()) sink->onConferenceOpen();
      break;
    case Action::TellLobbyOpen:
      if (const auto sink = eventSink()) sink->onJoinToLobbySuccess();
      break;
    case Action::TellReconnecting:
      if (const auto sink = eventSink()) sink->onReconnectRunning();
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
  const auto text = picojson::value(message).serialize();
  try {
    connection->send(text.data(), text.size(), kText);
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
  const char* failure = "get_connection Failed.";
  int result = 8;
  try {
    const auto client = this->client();
    const auto connection = client->createConnection(address);
    bind(*connection, attempt);

    std::unique_lock lock(mutex_);
    const auto proxy = proxy_;
    lock.unlock();
    if (!proxy.host.empty()) {
      failure = "Proxy URI Setting Failed.";
      result = 9;
      connection->setProxy("http://" + proxy.host + ":" + std::to_string(proxy.port));
      if (!proxy.user.empty()) {
        failure = "Proxy AUTH Setting Failed.";
        result = 10;
        connection->setProxyBasicAuth(proxy.user, proxy.password);
      }
      KT_LOG(logLevel::Info, "Proxy Set OK : %s:%d%s", proxy.host.c_str(), proxy.port,
             proxy.user.empty() ? "" : ", with credentials");
    }

    failure = "get_connection Failed.";
    result = 8;
    lock.lock();
    if (attempt != state_.attempt) return 0;  // the session has ended meanwhile
    connection_ = connection;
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
  const auto on = [weak = weak_from_this(), attempt](auto makeEvent) {
    return [weak, attempt, makeEvent](const Connection& connection) {
      if (const auto self = weak.lock()) self->handle(makeEvent(*connection), attempt);
    };
  };
  connection.setOpenHandler(on([](const IWebsocketConnection&) { return event::Opened{}; }));
  connection.setFailHandler(on([](const IWebsocketConnection& ended) {
    logEnd("onFail", ended);
    return event::Failed{ended.getCloseCode()};
  }));
  connection.setCloseHandler(on([](const IWebsocketConnection& ended) {
    logEnd("onClose", ended);
    return event::Closed{ended.getCloseCode(), isTransportBroken(ended.getErrorCode())};
  }));
  connection.setTerminationHandler(
      on([](const IWebsocketConnection& ended) { return event::Terminated{ended.getCloseCode()}; }));
  connection.setMessageHandler(
      [weak = weak_from_this(), attempt](const Connection&, const std::shared_ptr<IMessage>& message) {
        const auto self = weak.lock();
        if (!self) return;
        std::unique_lock lock(self->mutex_);
        const auto meeting = attempt == self->state_.attempt ? self->meeting_ : nullptr;
        lock.unlock();
        if (meeting) receive(*self, attempt, *meeting, message->getPayload());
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
