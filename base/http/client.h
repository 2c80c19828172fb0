// The one way in which this house asks a web server for something.
//
//   http::Client client;                                      // keeps its connections open for the next request
//   http::Request request{.url = "https://…", .body = "a=1"};
//   if (const auto reply = client.perform(request)) use(reply.status, reply.body);
//   else log(reply.result, reply.error);
#pragma once

#include <chrono>
#include <cstddef>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/http/proxy.h"
#include "base/tls/trust.h"

namespace ovra5::http {

using std::chrono::milliseconds;

/// A form with files (multipart/form-data): the fields in key order, then the files by part name.
struct Multipart {
  std::map<std::string, std::string> fields;
  std::map<std::string, std::string> files;
};

/// Every transfer ends, whatever the peer does.
struct Limits {
  milliseconds connect{20'000};       ///< until the connection stands: name, TCP, proxy, TLS
  milliseconds silence{60'000};       ///< without a byte in either direction, the wait for the reply included
  milliseconds total{3'600'000};      ///< against a peer that goes on a byte at a time
  std::size_t replySize = 32u << 20;  ///< bytes of the body
};

/// Nothing: a GET. A text: a POST of a URL-encoded form.
using Body = std::variant<std::monostate, std::string, Multipart>;

struct Request {
  std::string url;  ///< http or https; redirects are not followed
  Body body{};
  std::vector<std::string> headers{};  ///< "Name: value"; one with a line end in it makes the request fail
  Proxy proxy{};
  Limits limits{};
  /// Hears of each block of the reply's body, and how much has come with it. Must not throw.
  std::function<void(std::size_t blockSize, std::size_t totalSize)> onReceived{};
  std::string method{};  ///< in place of the GET or POST that the body implies
  /// When a kept connection turns out to be dead, the request is sent again on a fresh one, though it may have arrived.
  /// One that must not arrive twice gets a connection of its own instead, as every upload does.
  bool isRepeatable = true;

  ~Request() {  // a form or a header may carry a password or a token
    const auto overwrite = [](std::string& text) { explicit_bzero(text.data(), text.size()); };
    if (auto* const text = std::get_if<std::string>(&body)) overwrite(*text);
    for (auto& header : headers) overwrite(header);
    if (auto* const form = std::get_if<Multipart>(&body)) {
      for (auto& [name, content] : form->fields) overwrite(content);
    }
  }
};

/// Why no reply came.
enum class Failure {
  None,
  TimedOut,
  ProxyCredentials,     ///< missing, or refused by the proxy
  ProxyScheme,          ///< the proxy offers no scheme that we support
  ProxyAuthentication,  ///< presenting them failed on this side
  Handshake,
  Certificate,  ///< not signed by a trusted authority, or issued for another host
  Other,
};

/// True when a reply came, whatever its status.
struct Reply {
  int result = 0;   ///< libcurl's code; 0 when a reply came
  long status = 0;  ///< HTTP status
  std::string body;
  std::string error;  ///< what libcurl says about this failed transfer: "Failed to connect to … port 443 after 3 ms"
  Failure cause = Failure::None;
  std::string location;                                      ///< where a redirect points, as a whole URL
  std::vector<std::pair<std::string, std::string>> headers;  ///< in order, with their names as the server writes them

  Reply() = default;
  Reply(Reply&&) = default;
  Reply& operator=(Reply&&) = default;
  ~Reply() { explicit_bzero(body.data(), body.size()); }  // it may carry a token

  static Reply failure(int result, std::string_view details = {});
  static Reply outOfMemory();

  explicit operator bool() const { return result == 0; }
  const char* resultText() const;  ///< libcurl's fixed text for the code: "Couldn't connect to server"
  bool isTooLarge() const;         ///< the body exceeded the limit or the memory
};

struct ClientOptions {
  /// A burst of requests shares this many connections. More are opened only when no request has ended for `patience`.
  unsigned fewConnections = 6;
  milliseconds patience{1'000};
  /// Whether `drain` waits for this client's transfers and aborts them. Not for a client that the application owns.
  bool isDrained = true;
  /// In place of the system's. They are the client's and not a request's, since a kept connection isn't verified again.
  tls::Authorities authorities{};
};

class SessionPool;

/// Sends requests and keeps the connections for later ones. Safe to use from several threads at once.
class Client {
 public:
  explicit Client(const ClientOptions& options = {});
  ~Client();
  Client(const Client&) = delete;
  Client& operator=(const Client&) = delete;

  /// Blocks until the reply is complete, the transfer has failed, or `drain` has cut it short.
  Reply perform(const Request& request);

  /// For good, from any thread: what is under way fails at once, and so does every later request.
  void abort();

  /// How long a connection is kept after its last request, 60 seconds at first; counts for requests that end later.
  void setIdleTimeout(milliseconds timeout);

 private:
  const bool isDrained_;
  const std::shared_ptr<SessionPool> pool_;
};

/// Every byte but ASCII letters, digits, "-", ".", "_" and "~" becomes "%" and two upper-case hexadecimal digits.
std::string escape(std::string_view text);

/// "name=value&…" in key order, both sides escaped.
std::string encodeForm(const std::map<std::string, std::string>& fields);

/// While one exists, `drain` waits. `perform` holds one itself; a component that sends requests later holds one from
/// the moment it accepted the request, so that the process doesn't end before the answer.
class PendingRequest {
 public:
  PendingRequest();
  ~PendingRequest();
  PendingRequest(const PendingRequest&) = delete;
  PendingRequest& operator=(const PendingRequest&) = delete;
};

/// For the end of the process-wide runtime: waits until nothing is under way, at most `grace`, then aborts the rest
/// and closes the connections. Requests that begin after it has returned are served again.
void drain(milliseconds grace);

}  // namespace ovra5::http
