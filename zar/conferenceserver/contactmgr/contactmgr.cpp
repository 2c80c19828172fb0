#include "zar/conferenceserver/contactmgr/contactmgr.h"

#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include "base/zarlog/pacedlog.h"
#include "base/zartask/whilealive.h"

using namespace std::chrono_literals;
using Connection = std::shared_ptr<ZarCsConnMgrConn>;
using Contact = ZarCsContactMgrContact;

namespace {

constinit ZarLogCategory ZarCsContactMgrLog{"ZarCsContactMgr", "Conference Server Contact Manager"};

constexpr auto kConnectLimit = 20s;
constexpr std::size_t kMostWaiting = 1000;  // messages that wait for a reconnect

// What the manager shares with its contacts.
struct Services {
  std::shared_ptr<ovra5::Clock> clock;
  std::shared_ptr<ZarCsConnMgr> connections;
  ZarCsContactMgrContactCallbacks callbacks;
};

}  // namespace

struct ZarCsContactMgrContact : std::enable_shared_from_this<Contact> {
  struct Request {
    std::any data;
    ovra5::Clock::TaskId timer;
    std::uint64_t serial;  // tells it from an earlier request of the same number
  };

  ZarCsContactMgrContact(Services services, std::string id) : services(std::move(services)), id(std::move(id)) {}

  /// For callbacks: calls the member while the contact lives.
  auto weakly(auto member) { return ZarWhileAlive(weak_from_this(), member); }

  ovra5::Clock::TaskId after(std::chrono::nanoseconds time, ovra5::Clock::Task task) const {
    return services.clock->callAt(services.clock->now() + time, std::move(task));
  }

  ZarCsConnMgrConnCallbacks callbacks() {
    return {weakly(&Contact::established), weakly(&Contact::closed), weakly(&Contact::received)};
  }

  // These three run under the lock.

  bool attempt() {
    lastAttempt = services.clock->now();
    connection = ZarCsConnMgrEstablishConn(*services.connections, *destination, callbacks());
    if (!connection) ZAR_LOG(ZarCsContactMgrLog, Error, "ContactConnEstablish %s failed.", id.c_str());
    return connection != nullptr;
  }

  bool beginAfresh() {
    wasConnected = false;
    attempts = 0;
    return attempt();
  }

  void reconnectAfter(std::chrono::nanoseconds time) { reconnectTimer = after(time, weakly(&Contact::reconnect)); }

  void established(const Connection& which) {
    const std::lock_guard guard(lock);
    if (which == connection) wasConnected = true;
  }

  void received(const Connection& which, std::string_view message) {
    std::unique_lock guard(lock);
    if (which != connection) return;
    guard.unlock();
    services.callbacks.msgReceived(shared_from_this(), which, message);
  }

  void closed(const Connection& which, int) {
    const std::lock_guard guard(lock);
    if (which != connection) return;
    ZarCsConnMgrDeleteConn(*services.connections, std::exchange(connection, nullptr));
    if (!destination) return;  // the server is to call again
    const auto wait = policy.afterClose(wasConnected, attempts, services.clock->now() - lastAttempt);
    if (!wait) return;
    ++attempts;
    ZAR_LOG(ZarCsContactMgrLog, Info, "ContactConnClosed %s %s.", id.c_str(),
            *wait > 0s ? "reconnect delayed" : "reconnecting");
    if (*wait > 0s) return reconnectAfter(*wait);
    if (!attempt()) reconnectAfter(policy.delay);
  }

  void reconnect() {
    const std::lock_guard guard(lock);
    if (!std::exchange(reconnectTimer, std::nullopt)) return;
    const auto messages = std::exchange(waiting, {});  // when they are lost, their requests time out
    if (attempt()) {
      for (const auto& message : messages) ZarCsConnMgrConnSendMsg(*connection, message);
    } else if (policy.allowsAnother(attempts)) {
      ++attempts;
      reconnectAfter(policy.delay);
    }
  }

  void expire(std::uint32_t number, std::uint64_t serial) {
    std::unique_lock guard(lock);
    const auto found = requests.find(number);
    if (found == requests.end() || found->second.serial != serial) return;
    const auto request = requests.extract(found);
    guard.unlock();
    ZAR_LOG(ZarCsContactMgrLog, Debug, "Contact %s transaction %u expired.", id.c_str(), number);
    services.callbacks.requestTimedOut(shared_from_this(), number, request.mapped().data);
  }

  bool remove() {
    std::unique_lock guard(lock);
    if (std::exchange(isDeleted, true)) return false;
    ZAR_LOG(ZarCsContactMgrLog, Info, "ContactDelete %s.", id.c_str());
    if (reconnectTimer) services.clock->cancel(*std::exchange(reconnectTimer, std::nullopt));
    if (connection) ZarCsConnMgrDeleteConn(*services.connections, std::exchange(connection, nullptr));
    waiting.clear();
    const auto ended = std::exchange(requests, {});
    guard.unlock();
    for (const auto& [number, request] : ended) {
      services.clock->cancel(request.timer);
      services.callbacks.requestTimedOut(shared_from_this(), number, request.data);
    }
    return true;
  }

  const Services services;
  const std::string id;

  std::mutex lock;
  bool isDeleted = false;
  std::optional<ZarCsConnMgrDestination> destination;  // nothing: the server calls us
  std::string caller;                                  // and this is its host
  ZarCsContactMgrReconnectPolicy policy;
  Connection connection;
  bool wasConnected = false;
  unsigned attempts = 0;
  ovra5::Clock::Time lastAttempt;
  std::optional<ovra5::Clock::TaskId> reconnectTimer;
  std::vector<std::string> waiting;
  std::map<std::uint32_t, Request> requests;
  std::uint64_t lastSerial = 0;
};

struct ZarCsContactMgr {
  ~ZarCsContactMgr() { ZarCsContactMgrStop(*this); }

  const Services services;
  std::mutex lock{};
  std::map<std::string, std::shared_ptr<Contact>> contacts{};
};

std::shared_ptr<ZarCsContactMgr> ZarCsContactMgrConstruct(const ZarCsNetwork& network,
                                                          ZarCsContactMgrContactCallbacks callbacks) {
  if (!callbacks.msgReceived || !callbacks.requestTimedOut) return nullptr;
  auto connections = ZarCsConnMgrConstruct(
      network, true, {.msgReceived = std::bind_front(callbacks.msgReceived, std::shared_ptr<Contact>())});
  if (!connections) {
    ZAR_LOG(ZarCsContactMgrLog, Error, "ContactMgrConstruct failed, ConnMgrConstruct failed.");
    return nullptr;
  }
  return std::shared_ptr<ZarCsContactMgr>(
      new ZarCsContactMgr{{network.clock, std::move(connections), std::move(callbacks)}});
}

void ZarCsContactMgrStart(ZarCsContactMgr& manager) { ZarCsConnMgrStart(*manager.services.connections); }

void ZarCsContactMgrStop(ZarCsContactMgr& manager) {
  std::unique_lock guard(manager.lock);
  const auto contacts = std::exchange(manager.contacts, {});
  guard.unlock();
  for (const auto& entry : contacts) entry.second->remove();
  ZarCsConnMgrStop(*manager.services.connections);
}

std::shared_ptr<Contact> ZarCsContactMgrNewContact(ZarCsContactMgr& manager, const std::string& id) {
  auto contact = std::make_shared<Contact>(manager.services, id);
  const std::lock_guard guard(manager.lock);
  if (manager.contacts.emplace(id, contact).second) return contact;
  ZAR_LOG(ZarCsContactMgrLog, Error, "ContactMgrNewContact failed, ContactTableAdd failed.");
  return nullptr;
}

std::shared_ptr<Contact> ZarCsContactMgrGetContactById(ZarCsContactMgr& manager, const std::string& id) {
  const std::lock_guard guard(manager.lock);
  const auto found = manager.contacts.find(id);
  return found == manager.contacts.end() ? nullptr : found->second;
}

bool ZarCsContactMgrDeleteContact(ZarCsContactMgr& manager, const std::shared_ptr<Contact>& contact) {
  {
    const std::lock_guard guard(manager.lock);
    const auto found = manager.contacts.find(contact->id);
    if (found != manager.contacts.end() && found->second == contact) manager.contacts.erase(found);
  }
  return contact->remove();
}

const std::string& ZarCsContactMgrContactGetId(const Contact& contact) { return contact.id; }

bool ZarCsContactMgrConnectToContact(Contact& contact, const std::string& address,
                                     const std::optional<ZarCsTlsSettings>& tls,
                                     const ZarCsContactMgrReconnectPolicy& policy) {
  const std::lock_guard guard(contact.lock);
  if (contact.isDeleted || contact.connection || contact.reconnectTimer) {
    ZAR_LOG(ZarCsContactMgrLog, Info, "ContactConnectTo %s not currently allowed.", contact.id.c_str());
    return false;
  }
  ZAR_LOG(ZarCsContactMgrLog, Info, "ContactConnectTo %s (address=%s).", contact.id.c_str(), address.c_str());
  contact.policy = policy;
  auto before = std::exchange(contact.destination, ZarCsConnMgrDestination{address, tls, kConnectLimit});
  if (contact.beginAfresh()) return true;
  contact.destination = std::move(before);
  return false;
}

bool ZarCsContactMgrContactUseConn(Contact& contact, const Connection& connection) {
  const std::string from = ZarCsConnMgrConnGetRemoteAddressStr(*connection).value_or("");
  const std::string host = from.substr(0, from.rfind(':'));
  const std::lock_guard guard(contact.lock);
  const bool isCaller =
      contact.caller.empty() || contact.caller == host || ZarCsConnMgrConnGetPeerCertificate(*connection);
  if (contact.isDeleted || contact.destination || !isCaller ||
      !ZarCsConnMgrTakeConn(*contact.services.connections, connection, contact.callbacks())) {
    ZAR_LOG_PACED(ZarCsContactMgrLog, Error, "ContactUseConn %s failed, not allowed.", contact.id.c_str());
    return false;
  }
  ZAR_LOG(ZarCsContactMgrLog, Info, "ContactUseConn %s (address=%s).", contact.id.c_str(), from.c_str());
  contact.caller = host;
  if (contact.connection) ZarCsConnMgrDeleteConn(*contact.services.connections, contact.connection);
  contact.connection = connection;
  return true;
}

bool ZarCsContactMgrContactSendRequest(Contact& contact, std::uint32_t requestNum, std::any requestData,
                                       std::chrono::nanoseconds timeout, std::string_view message) {
  if (message.empty() || timeout <= 0s) return false;
  const auto refuse = [&](const char* why) {
    ZAR_LOG(ZarCsContactMgrLog, Info, "ContactSendRequest %s failed, %s.", contact.id.c_str(), why);
    return false;
  };
  const std::lock_guard guard(contact.lock);
  if (contact.isDeleted) return refuse("contacted deleted");
  if (!contact.destination && !contact.connection) return refuse("no connection");
  if (contact.requests.contains(requestNum)) return refuse("ContactTransactionStart failed");
  if (contact.reconnectTimer) {
    if (contact.waiting.size() == kMostWaiting) return refuse("Send or QueueMsg failed");
    contact.waiting.emplace_back(message);
  } else {
    if (!contact.connection && !contact.beginAfresh()) return refuse("connection attempt failed");
    if (!ZarCsConnMgrConnSendMsg(*contact.connection, message)) return refuse("Send or QueueMsg failed");
  }
  const auto serial = ++contact.lastSerial;
  const auto timer = contact.after(timeout, std::bind_front(contact.weakly(&Contact::expire), requestNum, serial));
  contact.requests.emplace(requestNum, Contact::Request{std::move(requestData), timer, serial});
  return true;
}

std::optional<std::any> ZarCsContactMgrContactRequestComplete(Contact& contact, std::uint32_t requestNum) {
  const std::lock_guard guard(contact.lock);
  auto request = contact.requests.extract(requestNum);
  if (!request) return std::nullopt;
  contact.services.clock->cancel(request.mapped().timer);
  return std::move(request.mapped().data);
}
