/*
 * Carries TCP and UDP traffic for clients that speak ReravEdaza over one framed connection each.
 * State::received reads a packet and acts on its command: TCP goes to the client's Target, UDP to
 * its Port, which keeps a Peer for each remote address. What arrives from the network goes back to
 * the client through these same objects. When a client disconnects, its Target is dropped, but its
 * Port waits for another connection to claim it by number. The maps belong to the server's thread;
 * flags and counters are atomic, because Relay's methods use them from outside.
 */
#include "loopback/relay/relay.h"

#include <atomic>
#include <charconv>
#include <map>
#include <utility>
#include <vector>

#include "base/timer/timerservice.h"
#include "loopback/framedserver/framedserver.h"
#include "zar/conferenceserver/reravedaza/command.h"

namespace loopback {
namespace {

using namespace std::chrono_literals;
using Client = FramedServer::Client;
using Code = ZarCsReravEdazaCode;

constexpr auto kGrace = 30s;                // for which a UDP socket outlives its client's connection
constexpr std::size_t kMostWaiting = 1000;  // datagrams for a peer whose name is being looked up

// Shared by pointer, so that a target, a port or a delayed ping can still count when the relay's
// state is gone.
struct Tally {
  std::atomic<int> tunnels{0}, sockets{0}, replacements{0}, datagrams{0}, pings{0};
};

// A TCP connection on behalf of a client.
struct Target final : ZarReceiver {
  Target(Client client, std::shared_ptr<ZarConnection> connection, std::shared_ptr<Tally> tally)
      : client(std::move(client)), connection(std::move(connection)), tally(std::move(tally)) {}

  // Answers the client's OpenTcp, for openTcp itself only begins the attempt. Status 0 means
  // success, and only then does the tunnel count.
  void connected(int status) override {
    if (status == 0) ++tally->tunnels;
    ZarCsReravEdazaSend(*client, {status == 0 ? Code::OpenTcpSuccess : Code::OpenTcpFailure});
  }
  void received(std::string_view data) override {
    if (!ZarCsReravEdazaSend(*client, {Code::TcpDataReceived, 0, data})) end();
  }
  void closed(int) override { ZarCsReravEdazaSend(*client, {Code::TcpClosed}); }

  /// For data that couldn't be passed on: a stream must not have a gap.
  void end() {
    connection->close();
    client->close();
  }

  const Client client;
  const std::shared_ptr<ZarConnection> connection;
  const std::shared_ptr<Tally> tally;
};

// A UDP socket on behalf of a client. Only the server's thread uses it.
struct Port : std::enable_shared_from_this<Port> {
  struct Peer final : ZarReceiver {
    void connected(int) override {
      // From here on send() no longer queues. What has waited goes out in the order in which it
      // came, and the exchange leaves the queue empty.
      isReady = true;
      for (const auto& datagram : std::exchange(waiting, {})) connection->send(datagram);
    }
    void received(std::string_view data) override {
      // Datagrams are dropped uncounted when the port is gone, when the client hasn't sent
      // StartUdp yet, or while the port has no client.
      const auto alive = port.lock();
      if (!alive || !alive->isStarted || !alive->client) return;
      ++alive->tally->datagrams;
      ZarCsReravEdazaSendUdpData(*alive->client, ZarTransportAddressFormat(connection->remoteAddress()), {&data, 1});
    }
    void closed(int) override {}

    // Weak, because the port owns its peers; a strong pointer back would keep both alive forever.
    std::weak_ptr<Port> port;
    std::shared_ptr<ZarConnection> connection;
    bool isReady = false;
    std::vector<std::string> waiting;
  };

  bool listen() {
    // The port must already be held by a shared_ptr, or weak_from_this gives nothing. A peer that
    // writes first is ready at once, since there is no name to look up.
    return socket->listen([weak = weak_from_this()](std::shared_ptr<ZarConnection> connection) {
      if (const auto self = weak.lock()) self->add(std::move(connection)).isReady = true;
    });
  }

  Peer& add(std::shared_ptr<ZarConnection> connection) {
    const auto peer = std::make_shared<Peer>();
    peer->port = weak_from_this();
    peer->connection = std::move(connection);
    // The key is the formatted remote address, the same form that send() looks up. A new peer
    // replaces an older one with the same address.
    peers[ZarTransportAddressFormat(peer->connection->remoteAddress())] = peer;
    peer->connection->start(peer);
    return *peer;
  }

  // False makes the caller answer UdpDataFailure. The first datagram to an address creates its
  // peer, and later ones use it again.
  bool send(const ZarCsReravEdazaDatagram& datagram) {
    const auto address = ZarTransportAddressParse(socket->localAddress().transport, datagram.address);
    if (!address || address->host.empty()) return false;
    // Looked up in the formatted form, not as the client wrote it, so that it matches the keys
    // made by add().
    const auto known = peers.find(ZarTransportAddressFormat(*address));
    Peer& peer = known == peers.end() ? add(socket->connect(*address)) : *known->second;
    ++tally->datagrams;
    if (peer.isReady) return peer.connection->send(datagram.data);
    if (peer.waiting.size() == kMostWaiting) return false;
    // A copy, because the datagram only points into the packet that is being handled.
    peer.waiting.emplace_back(datagram.data);
    return true;
  }

  std::shared_ptr<Tally> tally;
  std::shared_ptr<ZarSocket> socket;
  Client client;  // null while it waits for a new one
  // Means something only while the client is null; gone() sets both together.
  std::chrono::steady_clock::time_point orphaned;
  bool isStarted = false;
  int restarts = 0;  // of the relay, before this was made
  std::map<std::string, std::shared_ptr<Peer>> peers;
};

}  // namespace

struct Relay::State {
  // The callbacks hold a bare pointer to this state. The server starts only here, when all other
  // members are ready for its first call.
  explicit State(const std::optional<ZarCsTlsSettings>& tls) {
    server.emplace(tls,
                   FramedServer::Events{std::bind_front(&State::received, this), std::bind_front(&State::gone, this)});
  }

  void received(const Client& client, std::string_view packet) {
    const auto command = ZarCsReravEdazaCommandRead(packet);
    const auto answer = [&](Code code, std::string_view payload = {}) {
      ZarCsReravEdazaSend(*client, {code, 0, payload});
    };
    const auto port = portOf(client);
    switch (command.code) {
      case Code::OpenTcp:
        // No answer when it goes well: the target sends success or failure once the attempt has
        // ended.
        if (refuses || !openTcp(client, command.payload)) answer(Code::OpenTcpFailure);
        return;
      case Code::TcpData:
        // Data from a client without a target is ignored. If the target can't take it, both
        // connections are closed.
        if (const auto found = targets.find(client);
            found != targets.end() && !found->second->connection->send(command.payload))
          found->second->end();
        return;
      case Code::CreateUdp:
        // A client has at most one UDP socket, so a second request fails while it still holds the
        // first.
        if (const auto made = refuses || port ? nullptr : createUdp(client, command.payload))
          return answer(Code::CreateUdpSuccess, ZarTransportAddressFormat(made->socket->localAddress()));
        return answer(Code::CreateUdpFailure);
      case Code::StartUdp:
        if (port) port->isStarted = true;
        return answer(port ? Code::StartUdpSuccess : Code::StartUdpFailure);
      case Code::UdpData:
        if (const auto datagram = ZarCsReravEdazaGetUdpData(command); !port || !datagram || !port->send(*datagram))
          answer(Code::UdpDataFailure);
        return;
      case Code::ReplaceUdp:
        return answer(!refuses && replaceUdp(client, command.argument) ? Code::ReplaceUdpSuccess
                                                                       : Code::ReplaceUdpFailure);
      case Code::Ping:
        return answerPing(client, command.argument);
      default:
        ZAR_LOG(ZarCsReravEdazaLog, Warning, "The relay ignores command %u.", static_cast<unsigned>(command.code));
    }
  }

  void gone(const Client& client) {
    targets.erase(client);
    const auto now = std::chrono::steady_clock::now();
    if (const auto port = portOf(client)) {
      port->client = nullptr;
      port->orphaned = now;
    }
    // This sweep runs only when a client leaves. A port orphaned at 0 s survives a sweep at 30 s
    // and goes with one at 31 s. The port orphaned just now has an age of zero and stays.
    std::erase_if(ports,
                  [&](const auto& entry) { return !entry.second->client && now - entry.second->orphaned > kGrace; });
  }

  bool openTcp(const Client& client, std::string_view destination) {
    const auto tcp = ZarTcpTransportConstruct(server->engine());
    const auto address = ZarTransportAddressParse(tcp, destination);
    // The entry stays until the client disconnects, even after the remote end has closed, so each
    // client connection gets one tunnel at most.
    if (!address || targets.contains(client)) return false;
    const auto target =
        std::make_shared<Target>(client, tcp->createSocket({tcp, "", 0, nullptr})->connect(*address), tally);
    targets[client] = target;
    target->connection->start(target);
    return true;
  }

  /// A port that is taken is no reason to refuse: the client learns which one it has got.
  std::shared_ptr<Port> createUdp(const Client& client, std::string_view wish) {
    std::uint16_t wished = 0;
    // An empty wish, or one too great for 16 bits such as "70000", creates nothing.
    if (std::from_chars(wish.data(), wish.data() + wish.size(), wished).ec != std::errc()) return nullptr;
    const auto udp = ZarUdpTransportConstruct(server->engine());
    const auto port = std::make_shared<Port>();
    port->tally = tally;
    port->client = client;
    port->restarts = restarts;
    // Port 0 lets the system choose. If 5004 is wished for and taken, the second turn gets some
    // free port instead.
    for (const std::uint16_t number : {wished, std::uint16_t{0}}) {
      port->socket = udp->createSocket({udp, host(), number, nullptr});
      if (!port->listen()) continue;
      ++tally->sockets;
      // Filed under the port really obtained, which the client learns from the answer and names
      // later in ReplaceUdp.
      return ports[port->socket->localAddress().port] = port;
    }
    return nullptr;
  }

  bool replaceUdp(const Client& client, std::uint32_t number) {
    const auto found = ports.find(number);
    // A port made before the last restart counts as unknown, although it may still be in the map.
    if (found == ports.end() || found->second->restarts != restarts) return false;
    // The port keeps its peers and its started state, so traffic goes on without another StartUdp.
    // If the old connection is reported gone only afterwards, portOf no longer finds this port for
    // it, and the new client keeps it.
    found->second->client = client;
    ++tally->replacements;
    return true;
  }

  void answerPing(const Client& client, std::uint32_t number) {
    // Holds the client weakly, so that a delayed answer doesn't keep a closed connection alive.
    // The ping is counted either way.
    const auto answer = [weak = std::weak_ptr(client), tally = tally, number] {
      if (const auto alive = weak.lock()) ZarCsReravEdazaSend(*alive, {Code::PingResponse, number});
      ++tally->pings;
    };
    const auto delay = pingDelay.load();
    if (delay == 0ms) return answer();
    auto& clock = *ovra5::TimerService::instance();
    clock.callAt(clock.now() + delay, answer);
  }

  // Null when the client has no port. Orphaned ports never match, because their client is null.
  std::shared_ptr<Port> portOf(const Client& client) const {
    for (const auto& [number, port] : ports)
      if (port->client == client) return port;
    return nullptr;
  }

  const std::shared_ptr<Tally> tally = std::make_shared<Tally>();
  std::atomic<bool> refuses{false};
  std::atomic<int> restarts{0};
  std::atomic<std::chrono::milliseconds> pingDelay{0ms};
  // Only the server's thread uses these.
  std::map<Client, std::shared_ptr<Target>> targets;
  std::map<std::uint32_t, std::shared_ptr<Port>> ports;
  std::optional<FramedServer> server;  // the last, so that it ends first
};

Relay::Relay(const std::optional<ZarCsTlsSettings>& tls) : state_(std::make_shared<State>(tls)) {}

Relay::~Relay() = default;

std::uint16_t Relay::port() const { return state_->server->port(); }

Relay::Counts Relay::counts() const {
  const Tally& tally = *state_->tally;
  // Each counter is read by itself, so the numbers needn't belong to the same moment while traffic
  // runs.
  return {tally.tunnels, tally.sockets, tally.replacements, tally.datagrams, tally.pings};
}

void Relay::refuse(bool refuses) { state_->refuses = refuses; }

void Relay::delayPings(std::chrono::milliseconds delay) { state_->pingDelay = delay; }

void Relay::cut() { state_->server->cut(); }

void Relay::restart() {
  // Raised before the cut, so that a client that comes back at once already finds its old socket
  // refused.
  ++state_->restarts;
  cut();
}

}  // namespace loopback
