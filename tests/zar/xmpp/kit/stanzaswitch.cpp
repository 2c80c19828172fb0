#include "tests/zar/xmpp/kit/stanzaswitch.h"

#include <condition_variable>
#include <map>
#include <mutex>
#include <utility>

#include "base/xml/xml.h"
#include "base/zartask/threadpool.h"
#include "zar/xmpp/refusal.h"

namespace test {
namespace {

constexpr xml::WriteOptions kInStream{.xmlns = "jabber:client", .followsXmlns = true};

struct Client;

}  // namespace

struct StanzaSwitch::State : std::enable_shared_from_this<State> {
  void run(std::function<void()> task) {
    {
      const std::lock_guard guard(lock);
      ++underWay;
    }
    worker.post([self = shared_from_this(), task = std::move(task)]() mutable {
      std::exchange(task, nullptr)();
      const std::lock_guard guard(self->lock);
      if (--self->underWay == 0) self->settled.notify_all();
    });
  }
  std::shared_ptr<Client> find(const std::string& address) const;
  template <class Stanza>
  void carry(Stanza stanza, const std::string& from);

  mutable std::mutex lock;
  std::condition_variable settled;
  int underWay = 0;
  std::map<std::string, std::weak_ptr<Client>> clients;
  std::vector<std::string> journal;
  ZarWorker worker{"StanzaSwitch"};
};

namespace {

using Guard = std::lock_guard<std::mutex>;

std::string domainOf(const std::string& address) {
  const auto at = address.find('@');
  const auto begin = at == std::string::npos ? 0 : at + 1;
  return address.substr(begin, address.find('/', begin) - begin);
}

struct Client final : ZarXmppStream, std::enable_shared_from_this<Client> {
  Client(std::shared_ptr<StanzaSwitch::State> state, std::string name)
      : state(std::move(state)), name(std::move(name)) {}
  ~Client() override { close(); }

  void open(std::weak_ptr<ZarXmppStreamListener> given) override {
    {
      const Guard guard(lock);
      listener = std::move(given);
      isOpen = true;
    }
    state->run([self = weak_from_this()] {
      if (const auto me = self.lock())
        if (const auto hears = me->hearing()) hears->openCompleted(ZarLogInResult::Ok);
    });
  }

  void close() override {
    std::map<std::string, std::pair<std::string, Answer>> open;
    {
      const Guard guard(lock);
      isOpen = false;
      open = std::exchange(waiting, {});
    }
    for (auto& [id, one] : open) state->run([done = std::move(one.second)] { done(std::nullopt); });
  }

  std::string address() const override { return name; }
  bool send(const ZarXmppMessage& message) override { return carry(message); }
  bool send(const ZarXmppPresence& presence) override { return carry(presence); }

  bool request(ZarXmppIq request, Answer done, std::chrono::nanoseconds) override {
    {
      const Guard guard(lock);
      if (!isOpen) return false;
      request.id = "q" + std::to_string(++lastId);
      waiting[request.id] = {request.to.value_or(""), std::move(done)};
    }
    return carry(request);
  }

  bool reply(const ZarXmppIq& request, ZarXmppIq::Payload payload) override {
    return carry(ZarXmppIq{.from = request.to,
                           .id = request.id,
                           .to = request.from,
                           .type = ZarXmppIqAttrsType::result,
                           .payload = std::move(payload)});
  }

  bool refuse(const ZarXmppIq& request, const ZarXmppStanzaError& error) override {
    return carry(ZarXmppIq{
        .from = request.to, .id = request.id, .to = request.from, .type = ZarXmppIqAttrsType::error, .error = error});
  }

  template <class Stanza>
  bool carry(const Stanza& stanza) {
    {
      const Guard guard(lock);
      if (!isOpen) return false;
    }
    state->run([state = state, stanza, name = name] { state->carry(stanza, name); });
    return true;
  }

  std::shared_ptr<ZarXmppStreamListener> hearing() const {
    const Guard guard(lock);
    return isOpen ? listener.lock() : nullptr;
  }

  void take(const ZarXmppMessage& message) {
    if (const auto hears = hearing()) hears->messageReceived(message);
  }
  void take(const ZarXmppPresence& presence) {
    if (const auto hears = hearing()) hears->presenceReceived(presence);
  }
  void take(const ZarXmppIq& iq) {
    if (iq.type == ZarXmppIqAttrsType::get || iq.type == ZarXmppIqAttrsType::set) {
      const auto hears = hearing();
      if (!hears || !hears->requestReceived(iq)) refuse(iq, ZarXmppRefusal<ZarXmppStanzaError::kServiceUnavailable>());
      return;
    }
    Answer done;
    {
      const Guard guard(lock);
      const auto found = waiting.find(iq.id);
      if (found == waiting.end() || found->second.first != iq.from.value_or("")) return;
      done = std::move(found->second.second);
      waiting.erase(found);
    }
    done(iq);
  }

  const std::shared_ptr<StanzaSwitch::State> state;
  const std::string name;
  mutable std::mutex lock;
  std::weak_ptr<ZarXmppStreamListener> listener;
  bool isOpen = false;
  int lastId = 0;
  std::map<std::string, std::pair<std::string, Answer>> waiting;  // by id: whom was asked
};

}  // namespace

std::shared_ptr<Client> StanzaSwitch::State::find(const std::string& address) const {
  const Guard guard(lock);
  for (const auto& name : {address, domainOf(address)})
    if (const auto found = clients.find(name); found != clients.end()) return found->second.lock();
  return nullptr;
}

template <class Stanza>
void StanzaSwitch::State::carry(Stanza stanza, const std::string& from) {
  if (from.find('@') != std::string::npos || !stanza.from) stanza.from = from;
  const std::string text = xml::write(stanza, kInStream);
  {
    const Guard guard(lock);
    journal.push_back(from + " > " + text);
  }
  const auto parsed = xml::parse<Stanza>(text);
  const auto to = find(stanza.to.value_or(""));
  if (parsed && to) return to->take(*parsed);
  if constexpr (std::is_same_v<Stanza, ZarXmppIq>) {
    if (stanza.type != ZarXmppIqAttrsType::get && stanza.type != ZarXmppIqAttrsType::set) return;
    if (const auto sender = find(from))
      sender->take(ZarXmppIq{.from = stanza.to,
                             .id = stanza.id,
                             .to = from,
                             .type = ZarXmppIqAttrsType::error,
                             .error = ZarXmppRefusal<ZarXmppStanzaError::kServiceUnavailable>()});
  }
}

StanzaSwitch::StanzaSwitch() : state_(std::make_shared<State>()) {}

StanzaSwitch::~StanzaSwitch() {
  std::map<std::string, std::weak_ptr<Client>> clients;
  {
    const Guard guard(state_->lock);
    clients = std::exchange(state_->clients, {});
  }
  for (const auto& [address, client] : clients)
    if (const auto one = client.lock()) one->close();
  state_->worker.finish();
}

std::shared_ptr<ZarXmppStream> StanzaSwitch::connect(std::string address) {
  auto client = std::make_shared<Client>(state_, address);
  const Guard guard(state_->lock);
  state_->clients[std::move(address)] = client;
  return client;
}

void StanzaSwitch::end(const std::string& address, ZarLogOutReason reason) {
  state_->run([state = state_, address, reason] {
    const auto client = state->find(address);
    if (!client) return;
    const auto hears = client->hearing();
    client->close();
    if (hears) hears->closed(reason);
  });
}

void StanzaSwitch::settle() {
  std::unique_lock guard(state_->lock);
  state_->settled.wait(guard, [&] { return state_->underWay == 0; });
}

std::vector<std::string> StanzaSwitch::journal() const {
  const Guard guard(state_->lock);
  return state_->journal;
}

}  // namespace test
