// A whole meeting service on this machine, for tests and for trying the engine by hand. Everything listens on free
// ports of 127.0.0.1 and speaks TLS under an authority of its own.
//
//   loopback::Service service;
//   ovra5::tls::trustAlso(service.authorityFile());
//   client->beginSession(service.meetingUrl().c_str(), service.invite("room-1").c_str(), "1.0");
//
//   service.script("action_JoinConference",
//                  [](const auto&) { return loopback::Answer{.status = 503, .body = "busy"}; });
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "loopback/authority/authority.h"
#include "loopback/meetings.h"

namespace boost::asio::ssl {
class context;
}

namespace loopback {

struct Request {
  std::string method, path, contentType, body;
  std::string action;     ///< the form field that begins with "action_"
  Parameters parameters;  ///< the form, decoded; of a file part its content, and its name under "….filename"
  std::map<std::string, std::string> headers{};  ///< by their names in lower case

  /// Empty when the request has none of that name.
  std::string header(const std::string& name) const { return headers.contains(name) ? headers.at(name) : ""; }
  /// The path without its query.
  std::string resource() const { return path.substr(0, path.find('?')); }
};

struct Answer {
  unsigned status = 200;
  std::string body{};
  std::chrono::milliseconds delay{0};            ///< before the answer; the service's end cuts it short
  bool isChunked = false;                        ///< doesn't announce its length
  bool isCutOff = false;                         ///< only half of the body, then the connection is closed
  std::map<std::string, std::string> headers{};  ///< beside or in place of those that every answer has
};

class Service {
 public:
  /// Starts with one account ("user", password "secret") and the rooms "room-1" (open, PIN code 1111), "room-2"
  /// (password "sesame") and "room-3" (with a lobby). The names are those in its certificate.
  explicit Service(const std::vector<std::string>& hosts = {host(), "localhost"});
  ~Service();
  Service(const Service&) = delete;
  Service& operator=(const Service&) = delete;

  std::string authorityFile() const;
  std::string meetingUrl() const;  ///< the meeting service's web API
  std::string portalUrl() const;   ///< the portal's web API

  /// The forward proxy. With credentials it asks for them.
  std::uint16_t proxyPort() const;
  void setProxyCredentials(const std::string& user, const std::string& password);
  /// Its tunnels to port `asked` lead to `served`: for a port that clients know by heart.
  void mapProxyPort(std::uint16_t asked, std::uint16_t served);
  int proxiedConnections() const;  ///< tunnels that it has opened

  /// A token with which an application can begin a session in this room, as starting a meeting at the portal gives it.
  std::string invite(const std::string& roomID);

  /// Answers an action (or a path, such as "/emp.html") in place of the service's own answer; an empty function ends
  /// it.
  void script(const std::string& actionOrPath, std::function<Answer(const Request&)> answer);

  std::vector<Request> requests() const;  ///< the last thousand, in the order of their arrival
  int connections() const;                ///< accepted by the web server so far
  int openConnections() const;            ///< those of them that haven't ended

  Meetings& meetings();
  /// For further services that listen with the same certificate.
  boost::asio::ssl::context& tls();
  const Credentials& certificate() const;

 private:
  struct Parts;
  const std::unique_ptr<Parts> parts_;
};

/// What a web server with this certificate speaks.
boost::asio::ssl::context makeTls(const Credentials& host);

}  // namespace loopback
