#include "zar/ice/base.h"

#include <algorithm>

#include "base/bytes/random.h"
#include "zar/ice/agent.h"
#include "zar/ice/binding.h"
#include "zar/ice/log.h"

using Type = ZarCandidate::Type;

namespace {

constexpr unsigned kMostPortsTried = 32;

bool isDirect(const ZarLocalAddress& local) { return local.address.transport->name() == "UDP"; }

ZarHostAndPort addressOf(const ZarSocket& socket) {
  const ZarTransportAddress address = socket.localAddress();
  return {ZarNumericHost(address.host).value_or(address.host), address.port};
}

std::shared_ptr<ZarSocket> listenInRange(const ZarLocalAddress& local, const ZarIceBase::Accepted& accepted) {
  const unsigned ports = local.firstPort == 0 ? 1 : std::max(local.lastPort, local.firstPort) - local.firstPort + 1u;
  // A small range is tried port by port, a wide one in strides across all of it.
  const unsigned tries = std::min(ports, kMostPortsTried), stride = ports / tries;
  const unsigned start = ZarRandomNumber<unsigned>() % ports;
  for (unsigned i = 0; i < tries; ++i) {
    ZarTransportAddress address = local.address;
    address.port = static_cast<std::uint16_t>(local.firstPort + (start + i * stride) % ports);
    auto socket = address.transport->createSocket(address);
    if (socket->listen(accepted)) return socket;
  }
  ZAR_LOG(ZarIceLog, Warning, "No port from %u to %u can be had on %s", local.firstPort, local.lastPort,
          local.address.host.c_str());
  return nullptr;
}

}  // namespace

std::shared_ptr<ZarIceBase> ZarIceBase::construct(const ZarLocalAddress& local, int component, Accepted accepted) {
  const auto& [transport, host, port, settings] = local.address;
  if (!transport || !transport->keepsMessages() || (isDirect(local) && !ZarNumericHost(host))) return nullptr;
  auto socket =
      isDirect(local) ? listenInRange(local, accepted) : transport->createSocket({transport, host, 0, settings});
  if (!socket) return nullptr;
  return std::make_shared<ZarIceBase>(local, component, std::move(socket), std::move(accepted));
}

ZarIceBase::ZarIceBase(ZarLocalAddress address, int component, std::shared_ptr<ZarSocket> socket, Accepted accepted)
    : address_(std::move(address)), component_(component), socket_(std::move(socket)), accepted_(std::move(accepted)) {
  if (isDirect(address_)) own_ = addressOf(*socket_);
}

bool ZarIceBase::serves(const ZarLocalAddress& local, int component) const {
  return isDirect(address_) && component == component_ && local.address.transport == address_.address.transport &&
         local.address.host == address_.address.host && local.firstPort == address_.firstPort &&
         local.lastPort == address_.lastPort;
}

bool ZarIceBase::gather(const std::optional<ZarHostAndPort>& stunServer, std::shared_ptr<ovra5::Clock> clock,
                        std::function<void()> done) {
  if (!isDirect(address_)) {
    socket_->open([weak = weak_from_this(), done = std::move(done)](int status) {
      if (const auto self = weak.lock()) self->relayOpened(status);
      done();
    });
    return false;
  }
  if (!stunServer) return true;
  auto binding = ZarStunBindingStart(connect(*stunServer), std::move(clock),
                                     [weak = weak_from_this(), done = std::move(done)](auto answer) {
                                       if (const auto self = weak.lock()) {
                                         const std::lock_guard guard(self->lock_);
                                         self->reflexive_ = answer ? answer->mapped : std::nullopt;
                                       }
                                       done();
                                     });
  const std::lock_guard guard(lock_);
  binding_.swap(binding);
  return false;
}

void ZarIceBase::relayOpened(int status) {
  if (status != 0 || !socket_->listen(accepted_)) {
    ZAR_LOG(ZarIceLog, Warning, "No relayed candidate over %s: status %d", transport().name().c_str(), status);
    return;
  }
  const ZarHostAndPort relayed = addressOf(*socket_);
  const std::lock_guard guard(lock_);
  own_ = relayed;
}

std::vector<ZarCandidate> ZarIceBase::finishGathering(unsigned rank) {
  std::shared_ptr<ZarStunBinding> givenUp;
  const std::lock_guard guard(lock_);
  givenUp.swap(binding_);

  std::vector<ZarCandidate> candidates;
  const auto add = [&](const ZarHostAndPort& address, Type type, std::optional<ZarHostAndPort> related) {
    candidates.push_back({.host = address.host,
                          .port = address.port,
                          .foundation = std::to_string((rank + 1) * 10 + static_cast<unsigned>(type)),
                          .priority = ZarIcePriority(type, rank, component_),
                          .type = type,
                          .related = std::move(related)});
  };
  if (own_) add(*own_, isDirect(address_) ? Type::Host : Type::Relayed, std::nullopt);
  if (reflexive_ && reflexive_ != own_) add(*reflexive_, Type::ServerReflexive, own_);
  return candidates;
}

std::shared_ptr<ZarConnection> ZarIceBase::connect(const ZarHostAndPort& remote) const {
  return socket_->connect({address_.address.transport, remote.host, remote.port, nullptr});
}
