// The relay (ReravEdaza) on a port of this machine: it opens TCP connections and UDP sockets for its clients.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>

#include "zar/conferenceserver/tls/tlssettings.h"

namespace loopback {

class Relay {
 public:
  /// With a certificate and its key it speaks TLS. Throws std::runtime_error when it can't listen.
  explicit Relay(const std::optional<ZarCsTlsSettings>& tls = {});
  ~Relay();

  std::uint16_t port() const;

  struct Counts {
    int tunnels = 0;       ///< TCP connections opened
    int sockets = 0;       ///< UDP sockets made
    int replacements = 0;  ///< moves of one to a new connection
    int datagrams = 0;     ///< carried, in either direction
    int pings = 0;
  };
  Counts counts() const;

  /// From now on it answers every request to open, create or replace with its failure.
  void refuse(bool refuses);
  void delayPings(std::chrono::milliseconds delay);
  /// Closes the connection of every client. Their UDP sockets wait a while for a new one.
  void cut();
  /// The same, but it forgets their sockets.
  void restart();

 private:
  struct State;
  const std::shared_ptr<State> state_;
};

}  // namespace loopback
