// One socket of a media connection, and the candidates that stand for it.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "base/timer/clock.h"
#include "base/zarnet/transport.h"
#include "zar/ice/localaddress.h"

struct ZarStunBinding;

class ZarIceBase : public std::enable_shared_from_this<ZarIceBase> {
 public:
  using Accepted = std::function<void(std::shared_ptr<ZarConnection>)>;

  /// Null when the address gives no candidates, or no port of its range is free.
  static std::shared_ptr<ZarIceBase> construct(const ZarLocalAddress& address, int component, Accepted accepted);

  ZarIceBase(ZarLocalAddress address, int component, std::shared_ptr<ZarSocket> socket, Accepted accepted);

  /// Whether a restart can go on with this socket. It must: its range may have no second port.
  bool serves(const ZarLocalAddress& address, int component) const;

  /// True when there is nothing to wait for. Else `done` follows, unless the server stays silent.
  bool gather(const std::optional<ZarHostAndPort>& stunServer, std::shared_ptr<ovra5::Clock> clock,
              std::function<void()> done);

  /// Gives up what is still under way. The host or relayed candidate comes first; `rank` is the base's place among
  /// the local addresses.
  std::vector<ZarCandidate> finishGathering(unsigned rank);

  std::shared_ptr<ZarConnection> connect(const ZarHostAndPort& remote) const;

  int component() const { return component_; }
  ZarSocket& socket() const { return *socket_; }
  const ZarTransport& transport() const { return *address_.address.transport; }

 private:
  void relayOpened(int status);

  const ZarLocalAddress address_;
  const int component_;
  const std::shared_ptr<ZarSocket> socket_;
  const Accepted accepted_;

  std::mutex lock_;
  std::optional<ZarHostAndPort> own_, reflexive_;
  std::shared_ptr<ZarStunBinding> binding_;
};
