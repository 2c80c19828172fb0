/*
 * Accepts and dials connections, cuts their bytes into packets and hands these to the owner's
 * events. Each connection has a Reader, kept in the set of Clients, and leaving that set is what
 * makes `gone` happen once. Readers and the listening callback hold Clients only weakly, so a
 * callback that comes after the server's end does nothing. Events pass a gate, which the
 * destructor closes before it closes the connections.
 */
#include "loopback/framedserver/framedserver.h"

#include <mutex>
#include <set>
#include <stdexcept>
#include <utility>

#include "base/xml/xml.h"
#include "base/zarnet/packetframer.h"
#include "base/zartask/callbackgate.h"
#include "zar/conferenceserver/tls/tlstransport.h"

namespace loopback {

struct FramedServer::Clients : std::enable_shared_from_this<Clients> {
  struct Reader final : ZarReceiver, std::enable_shared_from_this<Reader> {
    Reader(std::weak_ptr<Clients> all, Client client) : all(std::move(all)), client(std::move(client)) {}

    void received(std::string_view data) override {
      const auto clients = all.lock();
      if (!clients) return;
      // The gate is entered anew for each packet, so the rest of a chunk is dropped once the
      // server ends.
      const bool isFramed = packets.feed(data, [&](std::string_view packet) {
        if (const auto pass = clients->gate.enter()) clients->events.packet(client, packet);
      });
      if (!isFramed) closed(0);
    }

    void connected(int status) override {
      if (status != 0) closed(status);
    }

    void closed(int) override {
      client->close();
      const auto clients = all.lock();
      // A connection can be reported closed more than once, by a framing error, by cut() and by
      // the transport. Only the call that takes the reader out of the set goes on to `gone`.
      if (!clients || !clients->remove(shared_from_this())) return;
      if (const auto pass = clients->gate.enter()) clients->events.gone(client);
    }

    const std::weak_ptr<Clients> all;
    const Client client;
    ZarPacketCollector packets{xml::kMaxDocumentSize};
  };

  explicit Clients(Events events) : events(std::move(events)) {}

  void add(const Client& client) {
    const auto reader = std::make_shared<Reader>(weak_from_this(), client);
    client->start(reader);
    const std::lock_guard guard(lock);
    readers.insert(reader);
  }

  bool remove(const std::shared_ptr<Reader>& reader) {
    const std::lock_guard guard(lock);
    return readers.erase(reader) > 0;
  }

  const Events events;
  ZarCallbackGate gate;
  std::mutex lock;
  std::set<std::shared_ptr<Reader>> readers;
};

FramedServer::FramedServer(const std::optional<ZarCsTlsSettings>& tls, Events events)
    : clients_(std::make_shared<Clients>(std::move(events))) {
  auto transport = ZarTcpTransportConstruct(engine_);
  if (tls) transport = ZarCsTlsTransportConstruct(transport);
  // Port 0 lets the system choose a free one, which port() reads back.
  socket_ = transport->createSocket({transport, host(), 0, tls ? ZarCsTlsSettingsShare(*tls) : nullptr});
  const bool listens = socket_->listen([weak = std::weak_ptr(clients_)](Client client) {
    const auto clients = weak.lock();
    if (!clients) return;
    if (const auto pass = clients->gate.enter()) clients->add(client);
  });
  if (!listens) throw std::runtime_error("no port to listen on, or no certificate to show");
}

FramedServer::~FramedServer() {
  socket_->stopListening();
  // This comes before the lock is taken, because a callback that is still inside may need the lock
  // to finish.
  clients_->gate.close();
  const std::lock_guard guard(clients_->lock);
  for (const auto& reader : clients_->readers) reader->client->close();
}

FramedServer::Client FramedServer::call(const std::string& address) {
  const auto local = socket_->localAddress();
  auto client = socket_->connect(ZarTransportAddressParse(local.transport, address).value());
  clients_->add(client);
  return client;
}

void FramedServer::cut() {
  const std::lock_guard guard(clients_->lock);
  for (const auto& reader : clients_->readers) {
    reader->client->close();
    // closed() can't be called right here: remove() takes the lock that this loop holds. Posting
    // it also keeps `gone` on the server's thread.
    reader->client->post([weak = std::weak_ptr(reader)] {
      if (const auto alive = weak.lock()) alive->closed(0);
    });
  }
}

}  // namespace loopback
