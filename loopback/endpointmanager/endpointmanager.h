// An endpoint manager on a port of this machine. It lets every endpoint join, answers its heartbeats, and sends it the
// commands that its owner asks for.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "zar/conferenceserver/tls/tlssettings.h"
#include "zar/emcp/emcp.xsd.h"

namespace loopback {

class EndpointManager {
 public:
  /// All are optional. They run on the manager's one thread, without a lock, after the acknowledgement has been sent,
  /// and may call the manager. An endpoint is named by its SenderId.
  struct Events {
    /// It has accepted StartUpdates, and takes commands from now on.
    std::function<void(const std::string& endpoint)> running{};
    std::function<void(const std::string& endpoint, const ZarCsEmcpParserEndpointStatusType&)> changed{};
    std::function<void(const std::string& endpoint, const std::string& event)> appEvent{};
    std::function<void(const std::string& endpoint)> exited{};  ///< also the longest absent of more than a hundred
    /// Every message as it came, before it is handled.
    std::function<void(const std::string& text)> heard{};
  };

  struct Options {
    std::string id = "manager";
    /// With its certificate and key, and its authorities for `call`; nothing: plain TCP.
    std::optional<ZarCsTlsSettings> tls{};
    Events events{};
  };

  /// How it behaves; a test changes that at any time.
  struct Conduct {
    std::string version = "1.6.2";
    bool isSilent = false;  ///< it reads, and says nothing
    /// WaitAuthorization lets the endpoint join, and holds StartUpdates back for the owner to send.
    ZarCsEmcpParserRejectCodeType join = ZarCsEmcpParserRejectCodeType::OK;
    /// For an endpoint that has joined; a stranger is told to rejoin.
    ZarCsEmcpParserHeartbeatStatusType heartbeat = ZarCsEmcpParserHeartbeatStatusType::OK;
  };

  /// What it knows of an endpoint that has joined.
  struct Endpoint {
    ZarCsEmcpParserJoinNot join{};
    std::string sessionId{}, participantId{};
    bool isRunning = false;
    int joins = 0, heartbeats = 0;
  };

  /// The endpoint's response or error; null when the connection ended first.
  using Answered = std::function<void(const ZarCsEmcpParserMessage*)>;

  /// Throws std::runtime_error when it can't listen.
  explicit EndpointManager(Options options);
  /// Closes every connection and waits for an event that is running.
  ~EndpointManager();

  std::uint16_t port() const;
  std::string address() const;  ///< "127.0.0.1:port"

  void setConduct(const Conduct& conduct);
  std::optional<Endpoint> endpoint(const std::string& id) const;

  /// Sends on the connection on which the endpoint last spoke. False when there is none.
  bool command(const std::string& endpoint, ZarCsEmcpParserCommands::Command command, Answered answered = {});

  /// Connects to an endpoint that waits for that, at "host:port", and tells it so. It then joins like any other.
  void call(const std::string& endpoint, const std::string& address);

  /// Closes every connection; who has joined stays known.
  void cut();
  /// As after a restart: everybody is a stranger.
  void forgetEndpoints();

 private:
  struct State;
  const std::shared_ptr<State> state_;
};

}  // namespace loopback
