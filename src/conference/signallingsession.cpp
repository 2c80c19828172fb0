#include "src/conference/signallingsession.h"

#include <exception>
#include <utility>

#include <boost/system/system_error.hpp>

#include "src/conference/envelope.h"
#include "src/conference/receivedevent.h"
#include "src/conference/secrettext.h"
#include "src/conference/signallinglog.h"
#include "src/network/proxy.h"

namespace ovra5 {

using boost::system::system_error;
using core::network::utilities::IMessage;
using signalling::Action;
using signalling::Result;
using signalling::Status;
namespace event = signalling::event;

namespace {

using Sink = IConferenceClientEventSink;
constexpr int kInfo = core::conference::logLevel::Info, kError = core::conference::logLevel::Error;
constexpr int kGoingAway = 1001;  // close code

/// Whether the websocketpp back end has lost its stream. The next connection then gets a new client.
bool isTransportBroken(const boost::system::error_code& error) {
  constexpr int kUnderlyingTransportError = 2;
  return error.value() == kUnderlyingTransportError &&
         std::string_view(error.category().name()) == "websocketpp.transport";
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

/// An exception from the sink must not skip the rest of the step, such as the attempt to reconnect.
template <class Operation, class... Args>
void tell(Sink& sink, Operation operation, const Args&... args) {
  try {
    sink.tell(operation, args...);
  } catch (const std::exception& e) {
    KT_LOG(logLevel::Error, "The event sink failed: %s", e.what());
  }
}

void tellEnd(const boost::shared_ptr<Sink>& sink, const signalling::End& end) {
  const auto& reason = end.reason;
  KT_LOG(logLevel::Info, "The session has ended: %d, %d %s %s", reason.category, reason.errorNumber,
         reason.additional.c_str(), reason.description.c_str());
  if (!sink) return;
  if (end.joinFailed) {
    KT_LOG(logLevel::Info, "onJoinedConferenceFail Called.");
    tell(*sink, &Sink::onJoinedConferenceFail, reason);
  } else {
    KT_LOG(logLevel::Info, "onLeavedConference Called.");
    tell(*sink, &Sink::onLeavedConference, reason);
  }
}

void closeConnection(core::network::utilities::IWebsocketConnection& connection) {
  const SignallingTrace trace("CloseConnection", kError);
  try {
    connection.close(signalling::kNormalClosure, "CloseFromServer Recive Timeout.");
  } catch (const system_error& e) {
    logError("Connection Close Error.", e.code());
  }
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

SignallingSession::Snapshot SignallingSession::snapshot() const {
  const std::lock_guard lock(mutex_);
  return {state_.status,
          connection_,
          meeting_,
          state_.answersPing,
          state_.establishTimer != 0,
          state_.isLeaving || state_.leavesWhenOpen};
}

Result SignallingSession::open(SessionIdentity identity, bool toLobby, const std::string& address) {
  const auto meeting = std::make_shared<Meeting>(std::move(identity));
  std::shared_ptr<Meeting> previous;
  std::shared_ptr<const ChatLogStorage> previousChat;
  std::unique_lock lock(mutex_);
  auto step = signalling::stepOn(state_, event::Connect{toLobby});
  if (step.result == Result::Done) {
    state_ = std::move(step.next);
    previous = std::exchange(meeting_, meeting);
    previousChat.swap(lastChat_);
  }
  const auto attempt = state_.attempt;
  lock.unlock();
  writeLog(step.log);
  if (step.result != Result::Done) return step.result;

  const auto& who = meeting->identity;
  KT_LOG(logLevel::Info, "URI = %s.", who.uri.c_str());
  KT_LOG(logLevel::Info, "TOKEN =  ****.");
  KT_LOG(logLevel::Info, "conferenceID = %s.", who.conferenceId.c_str());
  KT_LOG(logLevel::Info, "FromPID = %s.", who.participantId.c_str());
  KT_LOG(logLevel::Info, "DisplayName = %s.", who.displayName.c_str());
  const auto result = doConnect(address, attempt);
  if (result != Result::Done) {
    handle(event::Refused{}, attempt);
    KT_LOG(logLevel::Error, "Connect Failed To Conference Server.");
  }
  return result;
}

Result SignallingSession::handle(const signalling::Event& event, std::optional<Attempt> attempt) {
  SequenceController::Waiting unanswered;  // the application's objects, to be released after the lock
  std::unique_lock lock(mutex_);
  if (attempt && *attempt != state_.attempt) return Result::NoConnection;
  const auto step = signalling::stepOn(state_, event);
  const bool wasOver = state_.status == Status::NotConnected;
  state_ = step.next;
  if (const auto* admitted = std::get_if<event::Admitted>(&event); admitted && step.result == Result::Done) {
    auto identity = meeting_->identity;  // a visitor of the lobby had no id so far
    identity.participantId = admitted->participantId;
    meeting_ = std::make_shared<Meeting>(std::move(identity));
  }
  const ActionContext context{step.next, connection_, meeting_, eventSink_.lock()};
  if (state_.status == Status::NotConnected) {
    if (!wasOver) lastChat_ = meeting_->chat;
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
  auto result = step.result;
  for (const auto action : step.actions) {
    if (const auto outcome = run(action, context); outcome != Result::Done) result = outcome;
  }
  if (step.end) tellEnd(context.sink, *step.end);
  return result;
}

Result SignallingSession::run(Action action, const ActionContext& context) {
  switch (action) {
    case Action::ReplaceClient:
      dropClient();
      KT_LOG(logLevel::Error, "Old Websocket Instance Deleted.");
      break;
    case Action::Reconnect:
      reconnect(context);
      break;
    case Action::SendAdmitted:
      return sendAdmitted(context);
    case Action::SendLeave:
      return sendLeave(context);
    case Action::CloseConnection:
      closeConnection(*context.connection);
      break;
    case Action::ForgetSurvey: {
      const std::lock_guard lock(context.meeting->mutex);
      auto& survey = context.meeting->survey;
      if (survey != SurveyState::None) survey = SurveyState::Unsure;
      break;
    }
    case Action::TellOpen:
      if (context.sink) tell(*context.sink, &Sink::onConferenceOpen);
      break;
    case Action::TellLobbyOpen:
      if (!context.sink) break;
      tell(*context.sink, &Sink::onJoinToLobbySuccess);
      KT_LOG(logLevel::Info, "Call onJoinToLobbySuccess.");
      break;
    case Action::TellReconnecting:
      if (!context.sink) break;
      KT_LOG(logLevel::Info, "onReconnectRunning Callback Access.");
      tell(*context.sink, &IClientEventSink::onReconnectRunning);
      break;
  }
  return Result::Done;
}

Result SignallingSession::sendAdmitted(const ActionContext& context) {
  const auto& who = context.meeting->identity;
  picojson::value data(
      picojson::object{{"pid", picojson::value(who.participantId)}, {"token", picojson::value(who.token)}});
  const auto error =
      send(*context.connection,
           {"OnConferenceJoined", who.participantId, std::nullopt, who.conferenceId, std::move(data)}, InLog::Shown);
  if (!error) return Result::Done;
  logError("OnConferenceJoindRequest Message Send Error.", error);
  handle(event::JoinRequestFailed{describeError(error)}, context.state.attempt);
  return Result::SendFailed;
}

Result SignallingSession::sendLeave(const ActionContext& context) {
  const auto& who = context.meeting->identity;
  const auto error = send(*context.connection,
                          {"RemoveFromConference", who.participantId, "", who.conferenceId, picojson::value(who.token)},
                          InLog::Omitted);  // its data are the bare token, which no mask would find
  if (error) {
    logError("Close Message Send Error.", error);
    handle(event::LeaveFailed{describeError(error)}, context.state.attempt);
    return Result::SendFailed;
  }
  // After a time-out, or when the leave was deferred, no caller gets the result, so the log does.
  const bool isTimedOut = context.state.status != Status::Closing;
  if (isTimedOut || context.state.leavesWhenOpen) KT_LOG(isTimedOut ? kError : kInfo, "Close Call OK");
  return Result::Done;
}

void SignallingSession::reconnect(const ActionContext& context) {
  const auto& who = context.meeting->identity;
  const SecretText address(who.uri, who.conferenceId, "/?method=reconnect&pid=", who.participantId,
                           "&token=", who.token, "&displayName=", who.displayName, "&apiVersion=3.0");
  const bool isFirstTry = context.state.failures == 0;
  const SignallingTrace trace("Reconnect", kError);
  if (doConnect(address.text, context.state.attempt) == Result::Done) {
    KT_LOG(logLevel::Error, "Recoonect Request Success to Conference Server%s.", isFirstTry ? "(first Try)" : "");
    return;
  }
  KT_LOG(logLevel::Error, "Reconnect Failed To Conference Server.");
  if (isFirstTry) KT_LOG(logLevel::Error, "Recoonect Request Filaed to Conference Server(first Try).");
  handle(event::Refused{}, context.state.attempt);
}

std::shared_ptr<SignallingSession::WebsocketClient> SignallingSession::client(bool logsInAtProxy) {
  std::unique_lock lock(mutex_);
  if (client_ && clientLogsIn_ == logsInAtProxy) return client_;
  lock.unlock();
  auto other = makeWebsocketClient_(logsInAtProxy);  // in the end, the one to be released without the lock
  const std::lock_guard again(mutex_);
  if (!client_ || clientLogsIn_ != logsInAtProxy) client_.swap(other);
  clientLogsIn_ = logsInAtProxy;
  return client_;
}

/// Releases the client without the lock: its destructor waits for its thread, whose handlers take the lock.
void SignallingSession::dropClient() {
  std::unique_lock lock(mutex_);
  const auto dropped = std::exchange(client_, nullptr);
  lock.unlock();
}

Result SignallingSession::doConnect(const std::string& address, Attempt attempt) {
  const SignallingTrace trace("doConnect");
  try {
    std::unique_lock lock(mutex_);
    const auto proxy = proxy_;
    lock.unlock();
    const auto client = this->client(core::network::utilities::hasLogin(proxy));
    const auto connection = client->createConnection(address);
    bind(*connection, attempt);
    if (const auto refusal = applyProxy(*connection, proxy)) {
      logError(refusal->text, refusal->error);
      return refusal->of == refusal->Address ? Result::ProxyAddressRefused : Result::ProxyLoginRefused;
    }

    lock.lock();
    if (attempt != state_.attempt) return Result::Done;  // the session has ended meanwhile
    const auto previous = std::exchange(connection_, connection);
    lock.unlock();
    client->connect(connection);
    return Result::Done;
  } catch (const system_error& e) {
    logError("get_connection Failed.", e.code());
  } catch (const std::exception& e) {
    KT_LOG(logLevel::Error, "get_connection Failed. %s", e.what());
  }
  return Result::AddressRefused;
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
        if (const auto self = weak.lock()) self->onMessage(message->getPayload(), attempt);
      });
}

void SignallingSession::onMessage(const std::string& text, Attempt attempt) {
  std::unique_lock lock(mutex_);
  if (attempt != state_.attempt) return;
  const auto meeting = meeting_;
  const auto sink = eventSink_.lock();
  lock.unlock();
  receive(*this, attempt, *meeting, sink, text);
}

void SignallingSession::shutDown() {
  const auto connection = snapshot().connection;
  handle(event::Abandon{});
  try {
    if (connection) connection->close(kGoingAway, "");
  } catch (const system_error&) {  // it isn't open
  }
  dropClient();
}

}  // namespace ovra5
