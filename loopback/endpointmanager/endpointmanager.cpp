/*
 * Plays the manager's side of a message exchange over framed connections. A received message is
 * parsed and, under one lock, either handled as a notification or matched by its id to a command
 * sent earlier. Answers and most events are posted to a notifier instead of being called under the
 * lock, since they may call back in. Endpoints and connections are kept in separate maps, both by
 * sender id, so that an endpoint can lose its connection and still be known.
 */
#include "loopback/endpointmanager/endpointmanager.h"

#include <list>
#include <map>
#include <mutex>
#include <utility>

#include "base/xml/xml.h"
#include "base/zarnet/packetframer.h"
#include "base/zartask/notifier.h"
#include "loopback/framedserver/framedserver.h"
#include "zar/emcp/messages.h"

namespace loopback {

using Client = FramedServer::Client;
using Message = ZarCsEmcpParserMessage;
using Notifications = ZarCsEmcpParserNotifications;
using RejectCode = ZarCsEmcpParserRejectCodeType;

constexpr std::size_t kMostAbsent = 100;

struct EndpointManager::State {
  struct Question {
    Client client;
    Answered answered;
  };

  explicit State(Options given) : options(std::move(given)) {
    server.emplace(options.tls,
                   FramedServer::Events{std::bind_front(&State::received, this), std::bind_front(&State::gone, this)});
  }

  void received(const Client& client, std::string_view text) {
    // Called directly, before the lock and the parsing, so it also gets text that can't be parsed
    // or is met with silence.
    if (options.events.heard) options.events.heard(std::string(text));
    const auto message = ZarCsEmcpMessageConstruct(text);
    const ZarNotifier::Lock guard(notifier, lock);
    if (!message || conduct.isSilent) return;
    if (const auto* body = std::get_if<Notifications>(&message->body))
      return notified(client, *message, body->notification);
    // The question is taken out, so a second response with the same id finds nothing. The closure
    // keeps the message, which makes the pointer good for the length of the call.
    if (auto question = questions.extract(message->MessageId); question && question.mapped().answered)
      notifier.post([answered = std::move(question.mapped().answered), message] { answered(&*message); });
  }

  void gone(const Client& client) {
    const ZarNotifier::Lock guard(notifier, lock);
    // Only entries still on this connection go: an endpoint that has already spoken on a newer one
    // isn't absent.
    std::erase_if(clients, [&](const auto& entry) {
      if (entry.second == client && endpoints.contains(entry.first)) absent.push_back(entry.first);
      return entry.second == client;
    });
    // With 101 in the list, the first is forgotten and reported as exited, and 100 stay.
    while (absent.size() > kMostAbsent) {
      endpoints.erase(absent.front());
      tell(options.events.exited, absent.front());
      absent.pop_front();
    }
    std::erase_if(questions, [&](const auto& entry) {
      const auto& [asked, answered] = entry.second;
      if (asked == client) tell(answered, nullptr);
      return asked == client;
    });
  }

  void notified(const Client& client, const Message& message, const ZarCsEmcpNotification& notification) {
    const std::string& id = message.SenderId;
    const auto acknowledge = [&](ZarCsEmcpAcknowledgement acknowledgement) {
      send(client, message.MessageId, ZarCsEmcpParserAcknowledgements{std::move(acknowledgement)});
    };
    // A connection check has the endpoint's id too, but commands must not go to its connection.
    if (notification.index() == Notifications::kConnCheck) return acknowledge(ZarCsEmcpParserConnCheckAck{});
    // The newest connection takes over the id, so commands go where the endpoint last spoke. An id
    // that had no connection may be listed as absent, and leaves that list.
    if (clients.insert_or_assign(id, client).second) absent.remove(id);
    switch (notification.index()) {
      case Notifications::kJoin:
        acknowledge(join(id, std::get<Notifications::kJoin>(notification)));
        if (conduct.join == RejectCode::OK) ask(id, ZarCsEmcpParserStartUpdatesCom{}, {});
        return;
      case Notifications::kHeartbeat:
        return acknowledge(heartbeat(id));
      case Notifications::kEndpointChanged:
        acknowledge(ZarCsEmcpParserEndpointChangedAck{});
        return tell(options.events.changed, id, std::get<Notifications::kEndpointChanged>(notification).EndpointStatus);
      case Notifications::kAppEvent:
        acknowledge(ZarCsEmcpParserAppEventAck{});
        return tell(options.events.appEvent, id,
                    std::string(ZarAsText(std::get<Notifications::kAppEvent>(notification).AppEventMsg)));
      case Notifications::kExit:
        acknowledge(ZarCsEmcpParserExitAck{});
        // Both entries go now, so that `gone` doesn't list the endpoint as absent when its
        // connection ends.
        endpoints.erase(id);
        clients.erase(id);
        return tell(options.events.exited, id);
      default:
        send(client, message.MessageId, ZarCsEmcpParserMessageErrorType::BadMessage);
    }
  }

  ZarCsEmcpParserJoinAck join(const std::string& id, const ZarCsEmcpParserJoinNot& request) {
    ZarCsEmcpParserJoinAck acknowledgement{.Version = conduct.version, .SessionId = ""};
    if (conduct.join != RejectCode::OK) acknowledgement.RejectCode = conduct.join;
    if (conduct.join != RejectCode::OK && conduct.join != RejectCode::WaitAuthorization) return acknowledgement;
    Endpoint& endpoint = endpoints[id];
    // Only the first join draws a number: the first endpoint gets session-1 and participant-1 and
    // keeps them when it joins again, while the next endpoint gets session-2.
    if (++endpoint.joins == 1) {
      const auto number = std::to_string(++sessions);
      endpoint.sessionId = "session-" + number;
      endpoint.participantId = "participant-" + number;
    }
    endpoint.join = request;
    // Each join needs a new acceptance of StartUpdates, after which `running` is told again.
    endpoint.isRunning = false;
    acknowledgement.SessionId = endpoint.sessionId;
    acknowledgement.ParticipantId = endpoint.participantId;
    return acknowledgement;
  }

  ZarCsEmcpParserHeartbeatAck heartbeat(const std::string& id) {
    const auto found = endpoints.find(id);
    if (found == endpoints.end()) return {.HeartbeatStatus = ZarCsEmcpParserHeartbeatStatusType::Rejoin};
    ++found->second.heartbeats;
    return {.HeartbeatStatus = conduct.heartbeat};
  }

  // Call with the lock held. The question is stored only after sending, yet no response can
  // overtake it, because `received` needs the same lock. When sending fails, the number stays free
  // for the next command and `answered` is not called.
  bool ask(const std::string& id, ZarCsEmcpCommand command, Answered answered) {
    const auto found = clients.find(id);
    if (found == clients.end()) return false;
    // This also covers a StartUpdates that the owner sends through `command`.
    if (command.index() == ZarCsEmcpParserCommands::kStartUpdates) {
      answered = [this, id, answered](const Message* response) {
        noteRunning(id, response);
        if (answered) answered(response);
      };
    }
    if (!send(found->second, nextMessageId, ZarCsEmcpParserCommands{std::move(command)})) return false;
    questions[nextMessageId++] = {found->second, std::move(answered)};
    return true;
  }

  // Runs as an answer, without the lock, and so takes it itself. A null answer, an error or an
  // unknown result changes nothing, and a second acceptance after the same join isn't told again.
  void noteRunning(const std::string& id, const Message* response) {
    const auto* body = response ? std::get_if<ZarCsEmcpParserResponses>(&response->body) : nullptr;
    const auto* result = body ? std::get_if<ZarCsEmcpParserStartUpdatesResp>(&body->response) : nullptr;
    if (!result || result->ResultCode == ZarCsEmcpParserResultCodeType::unknown) return;
    const ZarNotifier::Lock guard(notifier, lock);
    const auto found = endpoints.find(id);
    if (found != endpoints.end() && !std::exchange(found->second.isRunning, true)) tell(options.events.running, id);
  }

  bool send(const Client& client, std::uint32_t messageId, Message::Body body) const {
    // Reads the conduct, so the lock must be held. The header is made from the size of the text
    // alone.
    const auto text = xml::write(Message{conduct.version, options.id, messageId, std::move(body)});
    const auto header = ZarFrameHeader(static_cast<std::uint32_t>(text.size()));
    const std::string_view parts[] = {{header.data(), header.size()}, text};
    return client->send(parts);
  }

  // Arguments are taken by value, which lets `gone` pass the front of `absent` and pop it straight
  // afterwards.
  void tell(const auto& event, auto... arguments) {
    if (event) notifier.post(std::bind_front(event, std::move(arguments)...));
  }

  const Options options;
  ZarNotifier notifier;
  // Guards the conduct, the maps, the list and the counters below. It isn't recursive, so what
  // runs under it must not lock again.
  std::mutex lock;
  Conduct conduct;
  std::map<std::string, Endpoint> endpoints;
  std::map<std::string, Client> clients;
  std::list<std::string> absent;  // joined, and without a connection; the longest first
  std::map<std::uint32_t, Question> questions;
  std::uint32_t nextMessageId = 1;
  int sessions = 0;
  std::optional<FramedServer> server;  // the last, so that it ends first
};

EndpointManager::EndpointManager(Options options) : state_(std::make_shared<State>(std::move(options))) {}

// Closed while the state is still whole, since the answer to StartUpdates refers to it by a plain
// pointer.
EndpointManager::~EndpointManager() { state_->notifier.close(); }

std::uint16_t EndpointManager::port() const { return state_->server->port(); }

std::string EndpointManager::address() const { return host() + ':' + std::to_string(port()); }

void EndpointManager::setConduct(const Conduct& conduct) {
  const std::lock_guard guard(state_->lock);
  state_->conduct = conduct;
}

std::optional<EndpointManager::Endpoint> EndpointManager::endpoint(const std::string& id) const {
  const std::lock_guard guard(state_->lock);
  const auto found = state_->endpoints.find(id);
  return found == state_->endpoints.end() ? std::nullopt : std::optional(found->second);
}

bool EndpointManager::command(const std::string& endpoint, ZarCsEmcpCommand command, Answered answered) {
  const std::lock_guard guard(state_->lock);
  return state_->ask(endpoint, std::move(command), std::move(answered));
}

void EndpointManager::call(const std::string& endpoint, const std::string& address) {
  // Connecting happens before the lock is taken, so that other connections are still served
  // meanwhile. The entry must be in place before `ask`, which looks the connection up there.
  const auto client = state_->server->call(address);
  const std::lock_guard guard(state_->lock);
  state_->clients.insert_or_assign(endpoint, client);
  state_->ask(endpoint, ZarCsEmcpParserConnectCom{.EndpointId = endpoint}, {});
}

void EndpointManager::cut() { state_->server->cut(); }

// Connections stay, so commands still go out, but a heartbeat is now answered with Rejoin. The
// session counter runs on: an endpoint that had session-1 gets a higher number when it joins
// again.
void EndpointManager::forgetEndpoints() {
  const std::lock_guard guard(state_->lock);
  state_->endpoints.clear();
}

}  // namespace loopback
