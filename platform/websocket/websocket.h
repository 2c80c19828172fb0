// The system's own WebSocket client, step by step. It decides nothing: what follows an answer, how pieces become a
// message and when a connection is over are its user's rules. On Linux libcurl reaches the server and Boost.Beast talks
// to it.
#pragma once

#include <string.h>

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <boost/system/error_code.hpp>

#include "platform/network/url.h"

struct ssl_ctx_st;

namespace ovra5::platform::websocket {

/// Whether the environment variable KTLITE_SYSTEM_WEBSOCKET is 1: this client is to be used for every connection.
bool isWanted();

/// Linux does Basic with a server, and all but Passport with a proxy. There Negotiate takes no password, only the
/// ticket of whoever is logged in to a Kerberos realm.
enum class Scheme { Negotiate, Ntlm, Passport, Digest, Basic };

struct Login {
  ~Login() { explicit_bzero(password.data(), password.size()); }

  Scheme scheme = Scheme::Basic;
  std::string user{}, password{};
};

/// Its texts go onto the wire as they are.
struct Request {
  bool isSecure = false;
  std::string host{};      ///< without brackets
  std::uint16_t port = 0;  ///< 0: the usual one
  std::string resource{};  ///< path and query
  std::string userAgent{};
  std::vector<std::pair<std::string, std::string>> headers{};
  std::optional<ZarUrl> proxy{};  ///< is asked for a tunnel
  std::optional<Login> serverLogin{}, proxyLogin{};
};

struct Answer {
  unsigned status = 0;
  bool isFromProxy = false;    ///< it has refused the tunnel
  std::set<Scheme> schemes{};  ///< those of the offered ones that this system can do
};

enum class Piece { Fragment, EndOfText, EndOfBinary };

/// Called on the socket's own thread, and may do anything with the socket.
class Listener {
 public:
  /// The server is reached, and its answer is awaited.
  virtual void onRequestSent() = 0;
  /// Anything but the upgrade. The request may be sent again.
  virtual void onRefused(const Answer& answer) = 0;
  virtual void onUpgraded() = 0;
  /// At most 128 KB at a time.
  virtual void onReceived(std::string_view bytes, Piece piece) = 0;
  // Nothing follows these two.
  virtual void onPeerClosed(int code, const std::string& reason) = 0;
  virtual void onError(const boost::system::error_code& error) = 0;

 protected:
  ~Listener() = default;
};

/// One connection. Its operations come from any thread, return at once and take effect in order. Reaching the server
/// may take six seconds, through a proxy eleven; TLS, the answer and the closing five each.
class Socket {
 public:
  /// Tells an OpenSSL context whom to believe. The host's name is checked here.
  using ApplyTrust = std::function<void(ssl_ctx_st*)>;

  /// Once open, it sends a ping after each `pingInterval`. Throws boost::system::system_error when the system has no
  /// thread or descriptor left.
  Socket(std::weak_ptr<Listener> listener, ApplyTrust applyTrust, std::chrono::milliseconds pingInterval);
  /// Breaks off whatever is going on, except a closing. It doesn't wait: a call of the listener may be on its way.
  ~Socket();
  Socket(const Socket&) = delete;
  Socket& operator=(const Socket&) = delete;

  void sendRequest(Request request);
  /// After the upgrade, as the next.
  void send(std::string payload, bool isText);
  /// Behind the messages that are queued; the listener hears no more. False, with nothing done, when no close frame can
  /// carry this code and reason.
  [[nodiscard]] bool close(int code, const std::string& reason);

 private:
  class Worker;
  std::shared_ptr<Worker> worker_;
};

}  // namespace ovra5::platform::websocket
