#include "zar/emcp/client.h"

#include <atomic>
#include <mutex>
#include <utility>

#include "base/zarlog/pacedlog.h"
#include "zar/conferenceserver/contactmgr/contactmgr.h"

using namespace std::chrono_literals;
using Contact = std::shared_ptr<ZarCsContactMgrContact>;
using Error = ZarCsEmcpParserMessageErrorType;
using Message = ZarCsEmcpParserMessage;

#define SAY_PACED(level, format, ...) \
  ZAR_LOG_PACED(ZarCsEmcpLog, level, "EmcpClient %s: " format, epId.c_str() __VA_OPT__(, ) __VA_ARGS__)
#define SAY(level, format, ...) \
  ZAR_LOG(ZarCsEmcpLog, level, "EmcpClient %s: " format, epId.c_str() __VA_OPT__(, ) __VA_ARGS__)

namespace {

constexpr auto kAcknowledgementLimit = 8s;
constexpr std::size_t kLongestName = 200;  // of a sender, and of its version, which log lines repeat
constexpr ZarCsContactMgrReconnectPolicy kReconnect{.delay = 5s, .maxAttempts = 10};

struct Request {
  std::size_t type;
  ZarCsEmcpAcknowledged acknowledged;
};

}  // namespace

// The manager's certificate isn't verified here. The TLS layer does that during the handshake, for outgoing and for
// incoming connections.
struct ZarCsEmcpClient {
  ZarCsEmcpClient(std::string epId, ZarCsEmcpCommandReceived received)
      : epId(std::move(epId)), received(std::move(received)) {}

  /// `from` is null for an incoming connection that no contact has taken. Anybody can send messages through those, so
  /// the log lines that they cause are rate-limited.
  void processMsg(const Contact& from, const std::shared_ptr<ZarCsConnMgrConn>& connection, std::string_view text) {
    auto message = ZarCsEmcpMessageConstruct(text);
    if (message)
      for (std::string* name : {&message->SenderId, &message->Version})
        if (name->size() > kLongestName) name->resize(kLongestName);
    const std::string contactId = from ? ZarCsContactMgrContactGetId(*from) : message ? message->SenderId : "NULL";
    if (!message) {
      SAY_PACED(Warning, "parsing error on message from %s.", contactId.c_str());
      return;
    }
    const ZarCsContactMgrReplyInfo reply{connection, message->MessageId};
    const ZarCsEmcpOrigin origin{message->SenderId, ZarCsConnMgrConnGetLocalAddressStr(*connection).value_or("")};
    const char* sender = origin.senderId.c_str();
    const auto& body = message->body;
    if (!ZarCsEmcpVersionIsCompatible(message->Version)) {
      SAY_PACED(Warning, "recived message with an incompatible version (%s) from %s.", message->Version.c_str(),
                contactId.c_str());
      if (body.index() == Message::kCommand) answer(reply, Error::BadVersion);
      return;
    }
    if (contactId != origin.senderId)
      SAY(Debug, "message from %s had a bad sender id (%s).", contactId.c_str(), sender);

    switch (body.index()) {
      case Message::kCommand: {
        const auto& command = std::get<Message::kCommand>(body).command;
        return from ? processCommand(from, command, reply, origin) : processCall(command, reply, origin);
      }
      case Message::kAcknowledgement:
        if (!from) {
          SAY_PACED(Warning, "acknowledgement received from unknown contact %s.", sender);
          return;
        }
        return processAck(from, std::get<Message::kAcknowledgement>(body).acknowledgement, message->MessageId, origin);
      case Message::kMessageError:
        if (!from) return;
        return processError(from, std::get<Error>(body), message->MessageId, origin);
      case Message::kNotification:
        SAY_PACED(Error, "recived a Notification from %s. This is not allowed.", sender);
        answer(reply, Error::NotificationUnexpected);
        return;
      default:
        SAY_PACED(Error, "recived a Response from %s. This is not allowed.", sender);
    }
  }

  /// A command on an incoming connection that no contact has taken.
  void processCall(const ZarCsEmcpCommand& command, const ZarCsContactMgrReplyInfo& reply,
                   const ZarCsEmcpOrigin& origin) {
    const char* sender = origin.senderId.c_str();
    if (requiresCertificate() && !ZarCsConnMgrConnGetPeerCertificate(*reply.connection)) {
      SAY_PACED(Error, "Security check of VuvezOrozuva failed on command from %s, responding with BadConnection.",
                sender);
      answer(reply, Error::BadConnection);
      return;
    }
    if (const auto known = ZarCsContactMgrGetContactById(*contacts, origin.senderId)) {
      SAY_PACED(Info, "Notification from %s on a new connection. Switching.", sender);
      if (ZarCsContactMgrContactUseConn(*known, reply.connection)) return processCommand(known, command, reply, origin);
      SAY_PACED(Error, "Could not switch %s to new connection, UseConnection failed, responding with BadConnection.",
                sender);
      answer(reply, Error::BadConnection);
      return;
    }
    const auto* connect = std::get_if<ZarCsEmcpParserConnectCom>(&command);
    if (!connect) {
      SAY_PACED(Info, "Did not receive Connect message from new contact (%s), responding with ConnectExpected.",
                sender);
      answer(reply, Error::ConnectExpected);
      return;
    }
    if (!ZarCsEmcpCommandIsComplete(command)) {
      SAY_PACED(Error, "Command from %s could not be processed, responding with BadMessage.", sender);
      answer(reply, Error::BadMessage);
      return;
    }
    const bool isOurs = connect->EndpointId == epId;
    if (const auto refusal = admit(isOurs, reply, sender)) {
      answer(reply, *refusal);
      return;
    }
    // A Connect for another endpoint ends the waiting for a manager, so it counts only from one with a certificate.
    if (isOurs || ZarCsConnMgrConnGetPeerCertificate(*reply.connection)) received(command, reply, origin);
  }

  /// Answers a stranger's Connect, and makes the stranger the manager when it is for us; or gives the error that
  /// refuses it.
  std::optional<Error> admit(bool isOurs, const ZarCsContactMgrReplyInfo& reply, const char* sender) {
    std::unique_lock guard(lock);
    if (!vmAddress.empty()) {
      SAY_PACED(Warning, "incoming connection from %s not allowed, responding with BadConnection.", sender);
      return Error::BadConnection;
    }
    if (contact) {
      SAY_PACED(Warning, "incoming connection from %s when one already exists to %s, responding with BadSenderId.",
                sender, ZarCsContactMgrContactGetId(*contact).c_str());
      return Error::BadSenderId;
    }
    const ZarCsEmcpParserResponses response{ZarCsEmcpParserConnectResp{.ConnectOk = isOurs}};
    const auto caller = isOurs ? ZarCsContactMgrNewContact(*contacts, sender) : nullptr;
    const bool isTaken = !isOurs || (caller && ZarCsContactMgrContactUseConn(*caller, reply.connection));
    if (isTaken && answer(reply, response)) {
      contact = caller;
      return std::nullopt;
    }
    guard.unlock();
    if (caller) ZarCsContactMgrDeleteContact(*contacts, caller);
    SAY_PACED(Warning, "UseConnection failed on incoming connection from %s, responding with SysError.", sender);
    return Error::SysError;
  }

  void processCommand(const Contact& from, const ZarCsEmcpCommand& command, const ZarCsContactMgrReplyInfo& reply,
                      const ZarCsEmcpOrigin& origin) {
    const char* sender = origin.senderId.c_str();
    SAY(Info, "%s Command received from %s.", ZarCsEmcpCommandTypeToString(command.index()), sender);
    if (!isCurrent(from)) {
      SAY(Info, "Command received on old contact (%s), responding with Disconnecting.", sender);
      answer(reply, Error::Disconnecting);
      return;
    }
    if (!ZarCsEmcpCommandIsComplete(command)) {
      SAY(Error, "Command from %s could not be processed, responding with BadMessage.", sender);
      answer(reply, Error::BadMessage);
      return;
    }
    if (const auto* connect = std::get_if<ZarCsEmcpParserConnectCom>(&command)) {
      const bool isOurs = connect->EndpointId == epId;
      ZarCsEmcpClientRespond(*this, reply, ZarCsEmcpParserConnectResp{.ConnectOk = isOurs});
      if (isOurs) return;
    }
    received(command, reply, origin);
  }

  void processAck(const Contact& from, const ZarCsEmcpAcknowledgement& acknowledgement, std::uint32_t messageId,
                  const ZarCsEmcpOrigin& origin) {
    const char* sender = origin.senderId.c_str();
    const char* name = ZarCsEmcpRequestTypeToString(acknowledgement.index());
    SAY(Info, "%s Acknowledgement received from %s.", name, sender);
    const auto request = complete(from, messageId);
    if (!request) {
      SAY_PACED(Warning, "spurious acknowledgement received from %s.", sender);
      return;
    }
    if (acknowledgement.index() != request->type) {
      SAY(Error, "Ack mismatch. Expected a %s Ack, got a %s Ack, signaling NoAck.",
          ZarCsEmcpRequestTypeToString(request->type), name);
    } else if (!ZarCsEmcpAcknowledgementIsComplete(acknowledgement)) {
      SAY(Error, "%s Acknowledgement from %s could not be processed, signaling NoAck.", name, sender);
    } else {
      return request->acknowledged(&acknowledgement, origin);
    }
    request->acknowledged(nullptr, origin);
  }

  void processError(const Contact& from, Error error, std::uint32_t messageId, const ZarCsEmcpOrigin& origin) {
    const auto request = complete(from, messageId);
    if (!request) {
      SAY_PACED(Warning, "spurious error (%d) received from %s.", static_cast<int>(error), origin.senderId.c_str());
      return;
    }
    SAY(Error, "%s Acknowledgement from %s is an error (%d), signaling NoAck.",
        ZarCsEmcpRequestTypeToString(request->type), origin.senderId.c_str(), static_cast<int>(error));
    request->acknowledged(nullptr, origin);
  }

  void timedOut(const Contact& from, const Request& request) {
    if (!isCurrent(from)) return;
    SAY(Info, "no %s acknowledgement received from %s.", ZarCsEmcpRequestTypeToString(request.type),
        ZarCsContactMgrContactGetId(*from).c_str());
    request.acknowledged(nullptr, {});
  }

  static std::optional<Request> complete(const Contact& from, std::uint32_t messageId) {
    auto data = ZarCsContactMgrContactRequestComplete(*from, messageId);
    return data ? std::optional(std::any_cast<Request>(std::move(*data))) : std::nullopt;
  }

  bool answer(const ZarCsContactMgrReplyInfo& reply, Message::Body body) const {
    return reply.connection &&
           ZarCsConnMgrConnSendMsg(*reply.connection, ZarCsEmcpMessageWrite(reply.requestNum, epId, std::move(body)));
  }

  bool requiresCertificate() {
    const std::lock_guard guard(lock);
    return tls.has_value();
  }

  bool isCurrent(const Contact& which) {
    const std::lock_guard guard(lock);
    return which == contact;
  }

  /// Null when there is no address, or no way to it.
  Contact getSendContact() {
    std::unique_lock guard(lock);
    if (contact || vmAddress.empty()) return contact;
    contact = ZarCsContactMgrNewContact(*contacts, vmId);
    if (contact && ZarCsContactMgrConnectToContact(*contact, vmAddress, tls, kReconnect)) return contact;
    SAY(Error, "GetSendContact failed - ConnectToContact failed.");
    const auto failed = std::exchange(contact, nullptr);
    guard.unlock();
    if (failed) ZarCsContactMgrDeleteContact(*contacts, failed);
    return nullptr;
  }

  const std::string epId;
  const ZarCsEmcpCommandReceived received;
  std::shared_ptr<ZarCsContactMgr> contacts;
  std::atomic<std::uint32_t> nextMessageId{0};

  std::mutex lock;
  std::string vmId, vmAddress;
  std::optional<ZarCsTlsSettings> tls;
  Contact contact;
};

std::shared_ptr<ZarCsEmcpClient> ZarCsEmcpClientConstruct(const std::string& epId, const ZarCsNetwork& network,
                                                          ZarCsEmcpCommandReceived received) {
  if (epId.empty() || !received) return nullptr;
  auto client = std::make_shared<ZarCsEmcpClient>(epId, std::move(received));
  const std::weak_ptr weak = client;
  client->contacts = ZarCsContactMgrConstruct(
      network, {.msgReceived =
                    [weak](const Contact& from, const auto& connection, std::string_view text) {
                      if (const auto self = weak.lock()) self->processMsg(from, connection, text);
                    },
                .requestTimedOut =
                    [weak](const Contact& from, std::uint32_t, const std::any& request) {
                      if (const auto self = weak.lock()) self->timedOut(from, std::any_cast<const Request&>(request));
                    }});
  return client->contacts ? client : nullptr;
}

void ZarCsEmcpClientStart(ZarCsEmcpClient& client) { ZarCsContactMgrStart(*client.contacts); }

void ZarCsEmcpClientStop(ZarCsEmcpClient& client) {
  ZarCsEmcpClientDisconnectVm(client);
  ZarCsContactMgrStop(*client.contacts);
}

bool ZarCsEmcpClientChangeVmAddress(ZarCsEmcpClient& client, const std::string& vmId, const std::string& vmAddress,
                                    const std::optional<ZarCsTlsSettings>& tls) {
  if (vmId.empty() && !vmAddress.empty()) return false;
  ZAR_LOG(ZarCsEmcpLog, Info, "EmcpClient %s: ChangeVmAddress%s for VM %s to %s.", client.epId.c_str(),
          tls ? "Secure" : "", vmId.c_str(), vmAddress.c_str());
  const std::lock_guard guard(client.lock);
  client.vmId = vmId;
  client.vmAddress = vmAddress;
  client.tls = vmAddress.empty() ? std::nullopt : tls;
  return true;
}

void ZarCsEmcpClientDisconnectVm(ZarCsEmcpClient& client) {
  std::unique_lock guard(client.lock);
  const auto dropped = std::exchange(client.contact, nullptr);
  guard.unlock();
  if (!dropped) return;
  ZAR_LOG(ZarCsEmcpLog, Info, "EmcpClient %s DisconnectVm .", client.epId.c_str());
  ZarCsContactMgrDeleteContact(*client.contacts, dropped);
}

bool ZarCsEmcpClientSend(ZarCsEmcpClient& client, ZarCsEmcpNotification notification,
                         ZarCsEmcpAcknowledged acknowledged) {
  const auto contact = client.getSendContact();
  if (!contact) return false;
  const std::uint32_t id = client.nextMessageId++;
  Request request{notification.index(), std::move(acknowledged)};
  ZAR_LOG(ZarCsEmcpLog, Debug, "Constructing %s Notification (idNum:%u, senderId:%s).",
          ZarCsEmcpRequestTypeToString(request.type), id, client.epId.c_str());
  const auto text = ZarCsEmcpMessageWrite(id, client.epId, ZarCsEmcpParserNotifications{std::move(notification)});
  return ZarCsContactMgrContactSendRequest(*contact, id, std::move(request), kAcknowledgementLimit, text);
}

bool ZarCsEmcpClientRespond(ZarCsEmcpClient& client, const ZarCsContactMgrReplyInfo& reply,
                            ZarCsEmcpResponse response) {
  ZAR_LOG(ZarCsEmcpLog, Debug, "Constructing %s Response (idNum:%u, senderId:%s).",
          ZarCsEmcpCommandTypeToString(response.index()), reply.requestNum, client.epId.c_str());
  return client.answer(reply, ZarCsEmcpParserResponses{std::move(response)});
}
