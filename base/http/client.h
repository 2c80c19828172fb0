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
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/http/proxy.h"

namespace ovra5::http {

using std::chrono::milliseconds;

/// A form with files (multipart/form-data): the fields in key order, then the files by part name.
struct Multipart {
  std::map<std::string, std::string> fields;
  std::map<std::string, std::string> files;
};

struct Limits {
  milliseconds connect{20'000};   ///< until the connection stands: name, TCP, proxy, TLS
  milliseconds silence{60'000};   ///< without a byte in either direction, the wait for the reply included
  milliseconds total{3'600'000};  ///< against a peer that goes on a byte at a time
  std::size_t replySize = 32u << 20;
};

struct Request {
  std::string url;                                              ///< http or https; redirects are not followed
  std::variant<std::monostate, std::string, Multipart> body{};  ///< nothing: GET; text: POST as a URL-encoded form
  std::vector<std::string> headers{};                           ///< "Name: value"
  Proxy proxy{};
  Limits limits{};

  ~Request() {  // a form may carry a password or a token
    const auto overwrite = [](std::string& text) { explicit_bzero(text.data(), text.size()); };
    if (auto* const text = std::get_if<std::string>(&body)) overwrite(*text);
    if (auto* const form = std::get_if<Multipart>(&body)) {
      for (auto& [name, content] : form->fields) overwrite(content);
    }
  }
};

struct Reply {
  int result = 0;   ///< libcurl's code; 0 when a reply came, whatever its status
  long status = 0;  ///< HTTP status
  std::string body;
  std::string error;  ///< libcurl's words for a failed transfer

  Reply() = default;
  Reply(Reply&&) = default;
  Reply& operator=(Reply&&) = default;
  ~Reply() { explicit_bzero(body.data(), body.size()); }  // so may a reply

  explicit operator bool() const { return result == 0; }
};

/// Sends requests and keeps the connections for later ones. Safe to use from several threads at once.
class Client {
 public:
  /// A burst of requests shares this many connections for as long as the server goes on answering.
  explicit Client(unsigned fewConnections = 6);
  ~Client();
  Client(const Client&) = delete;
  Client& operator=(const Client&) = delete;

  /// Blocks until the reply is complete, the transfer has failed, or `abort` or `drain` has cut it short.
  Reply perform(const Request& request);

  /// For the end of its owner: what is under way fails at once, and so does every later request.
  void abort();

  /// How long a connection is kept after its last request, 60 seconds at first; counts for requests that end later.
  void setIdleTimeout(milliseconds timeout);

  /// Closes the connections whose time is over. Returns when the next one is due, if any is left.
  std::optional<std::chrono::steady_clock::time_point> closeExpired();

 private:
  class Pool;
  const std::unique_ptr<Pool> pool_;
};

/// Every byte but ASCII letters, digits, "-", ".", "_" and "~" becomes "%" and two upper-case hexadecimal digits.
std::string escape(std::string_view text);

/// "name=value&…" in key order, both sides escaped.
std::string encodeForm(const std::map<std::string, std::string>& fields);

/// Counts as a transfer under way. `perform` has one of its own; a component that answers later holds one from the
/// moment it promised the request, so that the end of the process waits for it.
class UnderWay {
 public:
  UnderWay();
  ~UnderWay();
  UnderWay(const UnderWay&) = delete;
  UnderWay& operator=(const UnderWay&) = delete;
};

/// For the end of the process-wide runtime: waits until nothing is under way, at most `grace`, then aborts the rest.
void drain(milliseconds grace);

}  // namespace ovra5::http
