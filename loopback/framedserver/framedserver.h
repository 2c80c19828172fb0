// A port of this machine, plain or under TLS, whose clients send packets in the stack's frames. One thread serves it.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/zarnet/sockets.h"
#include "loopback/authority/host.h"
#include "zar/conferenceserver/tls/tlssettings.h"

namespace loopback {

class FramedServer {
 public:
  using Client = std::shared_ptr<ZarConnection>;

  /// They run on the server's thread, without a lock.
  struct Events {
    std::function<void(const Client&, std::string_view packet)> packet;
    /// Once for every client, whoever closed it.
    std::function<void(const Client&)> gone;
  };

  /// Throws std::runtime_error when it can't listen.
  FramedServer(const std::optional<ZarCsTlsSettings>& tls, Events events);
  /// Closes every connection and waits for an event that is running.
  ~FramedServer();

  std::uint16_t port() const { return socket_->localAddress().port; }
  /// For the owner's own sockets, whose events then run on the same thread.
  const std::shared_ptr<ZarSocketEngine>& engine() const { return engine_; }

  /// Connects to "host:port". Whoever answers there is a client like the others.
  Client call(const std::string& address);

  /// Closes every client. `gone` follows for each.
  void cut();

 private:
  struct Clients;
  const std::shared_ptr<ZarSocketEngine> engine_ = ZarSocketEngineConstruct();
  const std::shared_ptr<Clients> clients_;
  std::shared_ptr<ZarSocket> socket_;
};

}  // namespace loopback
