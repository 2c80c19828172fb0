#include "zar/networkservice/networkservice.h"

#include <array>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <utility>

#include "base/bytes/base64.h"
#include "base/zarlog/log.h"
#include "base/zartask/handle.h"
#include "base/zartask/threadpool.h"
#include "platform/network/url.h"
#include "platform/system/system.h"

namespace http = ovra5::http;
using Result = ZarNetworkServiceResult;

namespace {

constinit ZarLogCategory ZarNetworkServiceLog{"ZarNetworkService", "Network Service Interface."};

constexpr unsigned kMostInFlight = 10;
constexpr std::uint16_t kTlsPort = 443;
constexpr std::array kMethods{"POST", "GET", "HEAD", "PUT", "DELETE", "CONNECT", "OPTIONS", "TRACE", "PATCH"};

std::string userAgentFor(const std::string& version) {
  const auto system = ovra5::platform::osVersion().value_or(ovra5::platform::OsVersion{});
  return "DeridUzuviz Binary/" + version + " (Linux  " + std::to_string(system.major) + '.' +
         std::to_string(system.minor) + ')';
}

std::shared_ptr<http::Client> makeClient(const ovra5::tls::Authorities& authorities) {
  return std::make_shared<http::Client>(
      http::ClientOptions{.fewConnections = kMostInFlight + 1, .isDrained = false, .authorities = authorities});
}

}  // namespace

struct ZarNetworkService : std::enable_shared_from_this<ZarNetworkService> {
  explicit ZarNetworkService(ZarNetworkServiceSettings given) : settings(std::move(given)) {}

  const ZarNetworkServiceSettings settings;
  const std::string userAgent = userAgentFor(settings.productVersion);

  std::mutex lock;
  std::condition_variable discovered;
  ovra5::tls::Authorities authorities = settings.authorities;
  /// The last is the one for new requests; the others have older authorities, and may still be at work.
  std::vector<std::shared_ptr<http::Client>> clients{makeClient(authorities)};
  std::shared_ptr<ZarThreadPool> pool;  ///< from the first asynchronous request on
  http::Proxy given;                    ///< what requests have named
  http::Proxy proxy;                    ///< and what the system has found since
  unsigned inFlight = 0;
  bool isBusy = false, isStopped = false;
};

namespace {

void takeProxy(http::Proxy& own, const http::Proxy& given) {
  if (!given.host.empty()) own.host = given.host, own.usesTls = given.usesTls;
  if (given.port != 0) own.port = given.port;
  if (!given.user.empty()) own.user = given.user;
  if (!given.password.empty()) own.password = given.password;
}

void takeGivenProxy(ZarNetworkService& service, const http::Proxy& given) {
  for (auto* own : {&service.given, &service.proxy}) takeProxy(*own, given);
}

void takeFoundProxy(ZarNetworkService& service, const ZarWebProxyEntry& found) {
  const http::Proxy named = ZarWebProxyTakeFound(service.given, found);
  takeProxy(service.proxy, named);
  // Also replaced by empty ones: the credentials of another proxy must not be sent to this one.
  service.proxy.user = named.user;
  service.proxy.password = named.password;
}

/// The first that the system names for this URL, in time.
std::optional<ZarWebProxyEntry> discoverProxy(ZarNetworkService& service, const std::string& url) {
  const auto found = std::make_shared<std::optional<std::vector<ZarWebProxyEntry>>>();
  service.settings.resolveWebProxy(url, [weak = service.weak_from_this(), found](std::vector<ZarWebProxyEntry> list) {
    const auto self = weak.lock();
    if (!self) return;
    ZAR_LOG(ZarNetworkServiceLog, Debug, "Webproxy discovery callBack, total webproxy found : %zu", list.size());
    const std::lock_guard guard(self->lock);
    *found = std::move(list);
    self->discovered.notify_all();
  });
  std::unique_lock guard(service.lock);
  if (!service.discovered.wait_for(guard, service.settings.limit, [&] { return *found || service.isStopped; })) {
    ZAR_LOG(ZarNetworkServiceLog, Warning, "Timeout for webproxy discovery.");
  }
  if (!*found || (*found)->empty()) return std::nullopt;
  return (*found)->front();
}

std::string authorizationHeader(const ZarNetworkServiceRequest& request) {
  if (!request.authorization.empty()) return "Authorization: " + request.authorization;
  if (request.userName.empty() || request.password.empty()) return "Authorization;";  // libcurl's way to send it empty
  const ZarSecretText credentials = request.userName + ':' + request.password;
  return "Authorization: Basic " + ZarSecretText(ZarBase64Encode(ZarAsBytes(credentials)));
}

int statusOf(const http::Reply& reply) {
  switch (reply.cause) {
    case http::Failure::None:
      return reply.status > 100 && reply.status < 600 ? static_cast<int>(reply.status)
                                                      : kZarNetworkServiceConnectionFailed;
    case http::Failure::ProxyCredentials:
      return kZarNetworkServiceProxyCredentials;
    case http::Failure::ProxyScheme:
      return kZarNetworkServiceProxyScheme;
    case http::Failure::ProxyAuthentication:
      return kZarNetworkServiceProxyAuthentication;
    case http::Failure::Handshake:
      return kZarNetworkServiceTlsFailed;
    case http::Failure::Certificate:
      return kZarNetworkServiceCertificateRefused;
    default:
      return kZarNetworkServiceConnectionFailed;
  }
}

Result send(ZarNetworkService& service, const ZarNetworkServiceRequest& request, ZarNetworkServiceResponse& response,
            http::Proxy& proxy) {
  const auto method = static_cast<std::size_t>(request.method);
  if (method >= kMethods.size()) {
    ZAR_LOG(ZarNetworkServiceLog, Error, "Invalid request method.");
    return Result::Failed;
  }
  const auto url = request.url.find("://") == request.url.npos ? "https://" + request.url : request.url;
  const auto discovered = request.discoverWebProxy ? discoverProxy(service, url) : std::nullopt;
  std::shared_ptr<http::Client> client;
  {
    const std::lock_guard guard(service.lock);
    if (discovered) takeFoundProxy(service, *discovered);
    proxy = ZarWebProxyComplete(service.proxy);
    client = service.clients.back();
  }
  const auto limit = service.settings.limit;
  http::Request message{.url = url,
                        .proxy = proxy,
                        .limits = {.connect = limit, .silence = limit, .total = limit},
                        .method = kMethods[method]};
  message.headers = {"Content-Type: " + request.contentType, "User-Agent: " + service.userAgent,
                     "Connection: Keep-Alive"};
  message.headers.push_back(authorizationHeader(request));
  if (!request.body.empty() || request.method == ZarNetworkServiceMethod::Post)
    message.body.emplace<std::string>(request.body);

  auto reply = client->perform(message);
  const std::lock_guard guard(service.lock);
  if (reply.cause == http::Failure::TimedOut) ZAR_LOG(ZarNetworkServiceLog, Warning, "Http response process timeout.");
  if (reply.cause == http::Failure::TimedOut || (!reply && service.isStopped)) return Result::Failed;
  response = {statusOf(reply), std::move(reply.body), std::move(reply.headers)};
  return Result::Ok;
}

}  // namespace

http::Proxy ZarWebProxyComplete(const http::Proxy& named) {
  if (named.host.empty()) return {};
  http::Proxy proxy = named;
  bool isPlain = false;
  if (const auto url = ZarUrlParse(named.host); url && !url->host.empty()) {
    proxy.host = url->host;
    proxy.usesTls |= url->scheme == "https";
    isPlain = url->scheme == "http";
    if (proxy.port == 0) proxy.port = url->port;
  }
  if (proxy.port == 0) proxy.port = kTlsPort, isPlain = false;
  proxy.usesTls |= proxy.port == kTlsPort && !isPlain;
  proxy.alwaysTunnels = true;
  return proxy;
}

http::Proxy ZarWebProxyTakeFound(http::Proxy configured, const ZarWebProxyEntry& found) {
  configured.host = found.host;
  configured.port = found.port;
  configured.usesTls = found.usesTls;
  // A user name without a password doesn't replace complete credentials.
  if (found.user.empty() || (found.password.empty() && !configured.password.empty())) return configured;
  configured.user = found.user;
  configured.password = found.password;
  return configured;
}

std::shared_ptr<ZarNetworkService> ZarNetworkServiceConstruct(ZarNetworkServiceSettings settings) {
  return ZarHandleConstruct(std::make_shared<ZarNetworkService>(std::move(settings)), ZarNetworkServiceStop);
}

void ZarNetworkServiceSetCertificateAuthority(ZarNetworkService& service, const ovra5::tls::Authorities& authorities) {
  const std::lock_guard guard(service.lock);
  if (service.isStopped) return;
  if (!authorities.file.empty()) service.authorities.file = authorities.file;
  if (!authorities.text.empty()) service.authorities.text = authorities.text;
  if (service.inFlight == 0 && !service.isBusy) service.clients.clear();
  service.clients.push_back(makeClient(service.authorities));
}

Result ZarNetworkServiceHttpRequestSync(ZarNetworkService& service, const ZarNetworkServiceRequest& request,
                                        ZarNetworkServiceResponse& response) {
  ZAR_LOG(ZarNetworkServiceLog, Info, "ZarNetworkServiceHttpRequestSync");
  if (request.url.empty()) {
    ZAR_LOG(ZarNetworkServiceLog, Error, "Mandatory parameters missing for http sync request.");
    return Result::MissingUrl;
  }
  {
    const std::lock_guard guard(service.lock);
    if (std::exchange(service.isBusy, true)) return Result::Failed;
    takeGivenProxy(service, request.webProxy);
  }
  http::Proxy used;
  const Result result = send(service, request, response, used);
  const std::lock_guard guard(service.lock);
  service.isBusy = false;
  return result;
}

Result ZarNetworkServiceHttpRequestASync(ZarNetworkService& service, ZarNetworkServiceRequest request,
                                         ZarNetworkServiceCallback callback) {
  ZAR_LOG(ZarNetworkServiceLog, Info, "ZarNetworkServiceHttpRequestASync");
  if (request.url.empty()) {
    ZAR_LOG(ZarNetworkServiceLog, Error, "Mandatory parameters missing for http async request.");
    return Result::MissingUrl;
  }
  const std::lock_guard guard(service.lock);
  if (service.isStopped) return Result::Failed;
  if (service.inFlight == kMostInFlight) {
    ZAR_LOG(ZarNetworkServiceLog, Error, "Maximum simultaneous request reached, not able to process current request.");
    return Result::TooManyRequests;
  }
  takeGivenProxy(service, request.webProxy);
  if (!service.pool) service.pool = std::make_shared<ZarThreadPool>("ZarNetworkService", kMostInFlight, kMostInFlight);
  ++service.inFlight;
  service.pool->post([self = service.shared_from_this(), request = std::move(request), callback = std::move(callback)] {
    ZarNetworkServiceResponse response;
    http::Proxy used;
    const Result result = send(*self, request, response, used);
    {
      const std::lock_guard counting(self->lock);
      --self->inFlight;
    }
    if (callback) callback(result, response, used, request);
  });
  return Result::Ok;
}

void ZarNetworkServiceStop(ZarNetworkService& service) {
  std::shared_ptr<ZarThreadPool> pool;
  {
    const std::lock_guard guard(service.lock);
    service.isStopped = true;
    service.discovered.notify_all();
    for (const auto& client : service.clients) client->abort();
    pool = service.pool;
  }
  if (pool) pool->finish();
}
