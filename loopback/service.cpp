/*
 * Puts a web server, a forward proxy, a certificate authority and the state of the meetings
 * together as one service. Requests to the web server go through `Parts::respond`, which records
 * each of them, lets a script answer if there is one, and otherwise picks the meeting, text or
 * portal answer by path. The operations of `Service` reach into the same `Parts`, where one mutex
 * guards the scripts and the recorded requests.
 */
#include "loopback/service.h"

#include <utility>

#include <boost/asio/ssl/context.hpp>

#include "loopback/authority/authority.h"
#include "loopback/forwardproxy.h"
#include "loopback/journal.h"
#include "loopback/webapis.h"
#include "loopback/webserver.h"

namespace loopback {
namespace {

constexpr char kMeetingPath[] = "/api/meeting";
constexpr char kTextPath[] = "/translate";

}  // namespace

// Boost throws if either file can't be loaded.
boost::asio::ssl::context makeTls(const Credentials& host) {
  boost::asio::ssl::context context(boost::asio::ssl::context::tls_server);
  context.use_certificate_chain_file(host.certificateFile);
  context.use_private_key_file(host.keyFile, boost::asio::ssl::context::pem);
  return context;
}

// The order of the members matters: the certificate comes from `authority`, and `tls` from the
// certificate. `web` is last because its callback uses the others, so it is built after them and
// destroyed before them.
struct Service::Parts {
  explicit Parts(const std::vector<std::string>& hosts)
      : certificate(authority.issue(hosts)), tls(makeTls(certificate)) {}

  Answer respond(const Request& request) {
    // Copied under the mutex and called without it, so a script may itself call `script` or
    // `requests`.
    std::function<Answer(const Request&)> scripted;
    {
      const std::lock_guard lock(mutex);
      record(requests, request);
      auto found = scripts.find(request.action);
      // The action wins over the path. The path is compared without its query, so a script for
      // "/translate" also answers "/translate?x=1".
      if (found == scripts.end()) found = scripts.find(request.resource());
      if (found != scripts.end()) scripted = found->second;
    }
    if (scripted) return scripted(request);
    if (request.resource() == "/emp.html") return {.body = "<html></html>"};
    // Whatever path isn't one of the two goes to the portal.
    const auto answer = request.resource() == kMeetingPath ? answerMeetingService
                        : request.resource() == kTextPath  ? answerTextService
                                                           : answerPortal;
    try {
      return meetings.with([&](State& state) { return answer(state, request); });
    } catch (const std::exception&) {
      return {.status = 400, .body = "<html>a field of the form is missing or malformed</html>"};
    }
  }

  Authority authority;
  const Credentials certificate;
  boost::asio::ssl::context tls;
  Meetings meetings;
  mutable std::mutex mutex;
  std::vector<Request> requests;
  std::map<std::string, std::function<Answer(const Request&)>> scripts;
  ForwardProxy proxy;
  WebServer web{tls, [this](const Request& request) { return respond(request); }};
};

Service::Service(const std::vector<std::string>& hosts) : parts_(std::make_unique<Parts>(hosts)) {
  meetings().with([this](State& state) {
    // Can be set only now, since the port is known once `web` listens.
    state.speech.textUrl = portalUrl() + kTextPath;
    state.accounts["user"] = {"user", "secret", "A user"};
    state.rooms["room-1"] = {.id = "room-1", .name = "Open room", .pinCode = "1111"};
    state.rooms["room-2"] = {.id = "room-2", .name = "Closed room", .password = "sesame"};
    state.rooms["room-3"] = {.id = "room-3", .name = "Room with a lobby", .hasLobby = true};
  });
}
Service::~Service() = default;

std::string Service::authorityFile() const { return parts_->authority.file(); }
std::string Service::portalUrl() const {
  // Built with `host()`, so a list of names passed to the constructor without it gives a
  // certificate that doesn't match this URL.
  return "https://" + host() + ':' + std::to_string(parts_->web.listener().port());
}
std::string Service::meetingUrl() const { return portalUrl() + kMeetingPath; }

std::uint16_t Service::proxyPort() const { return parts_->proxy.port(); }
void Service::setProxyCredentials(const std::string& user, const std::string& password) {
  parts_->proxy.setCredentials(user, password);
}
void Service::mapProxyPort(std::uint16_t asked, std::uint16_t served) { parts_->proxy.mapPort(asked, served); }
int Service::proxiedConnections() const { return parts_->proxy.forwarded(); }

std::string Service::invite(const std::string& roomID) {
  return meetings().with([&](State& state) { return addVisitor(state, roomID).invitation; });
}

void Service::script(const std::string& actionOrPath, std::function<Answer(const Request&)> answer) {
  const std::lock_guard lock(parts_->mutex);
  // Replaces an earlier script of that name. A request that has already copied the old one still
  // gets its answer.
  if (answer)
    parts_->scripts[actionOrPath] = std::move(answer);
  else
    parts_->scripts.erase(actionOrPath);
}

std::vector<Request> Service::requests() const {
  const std::lock_guard lock(parts_->mutex);
  // Returns a copy, which the caller can read while further requests are recorded.
  return parts_->requests;
}
int Service::connections() const { return parts_->web.listener().accepted(); }
int Service::openConnections() const { return parts_->web.listener().open(); }

Meetings& Service::meetings() { return parts_->meetings; }
boost::asio::ssl::context& Service::tls() { return parts_->tls; }
const Credentials& Service::certificate() const { return parts_->certificate; }

}  // namespace loopback
