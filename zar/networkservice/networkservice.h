// Plain web requests of the stack: the login with extended data, reports.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>

#include "base/bytes/secret.h"
#include "base/http/client.h"
#include "platform/webproxy/webproxy.h"

/// Dropping the last reference stops it.
struct ZarNetworkService;

struct ZarNetworkServiceSettings {
  ovra5::tls::Authorities authorities{};
  std::string productVersion{};                                ///< for the User-Agent
  std::chrono::milliseconds limit = std::chrono::seconds(20);  ///< for finding a proxy, and again for the request
  ZarWebProxyResolver resolveWebProxy = ZarWebProxyResolve;
};

enum class ZarNetworkServiceMethod { Post, Get, Head, Put, Delete, Connect, Options, Trace, Patch };

struct ZarNetworkServiceRequest {
  std::string tag{};  ///< the caller's own
  std::string url{};  ///< only "http:" means a connection without TLS
  ZarNetworkServiceMethod method = ZarNetworkServiceMethod::Post;
  ZarSecretText body{};
  std::string contentType{};
  ZarSecretText authorization{};  ///< the header's value; else Basic, when both of the next two are given
  std::string userName{};
  ZarSecretText password{};
  bool discoverWebProxy = false;
  /// What it names replaces that part of the service's proxy, for later requests too.
  ovra5::http::Proxy webProxy{};
};

/// In place of HTTP's status when the server wasn't reached.
enum ZarNetworkServiceStatus : int {
  kZarNetworkServiceConnectionFailed = 1002,
  kZarNetworkServiceProxyCredentials = 1057,
  kZarNetworkServiceProxyScheme = 1061,
  kZarNetworkServiceProxyAuthentication = 1062,
  kZarNetworkServiceTlsFailed = 1065,
  kZarNetworkServiceCertificateRefused = 1066,
};

struct ZarNetworkServiceResponse {
  int status = 0;
  ZarSecretText body{};
  std::vector<std::pair<std::string, std::string>> headers{};
};

/// Ok says that the response has a status, whichever. A time-out is Failed.
enum class ZarNetworkServiceResult { Ok, Failed, MissingUrl, TooManyRequests = 4 };

using ZarNetworkServiceCallback = std::function<void(ZarNetworkServiceResult, const ZarNetworkServiceResponse&,
                                                     const ovra5::http::Proxy& used, const ZarNetworkServiceRequest&)>;

std::shared_ptr<ZarNetworkService> ZarNetworkServiceConstruct(ZarNetworkServiceSettings settings);

/// One at a time: a second one fails at once.
ZarNetworkServiceResult ZarNetworkServiceHttpRequestSync(ZarNetworkService& service,
                                                         const ZarNetworkServiceRequest& request,
                                                         ZarNetworkServiceResponse& response);

/// Ten at a time. After Ok the callback comes once, on a thread of the service.
ZarNetworkServiceResult ZarNetworkServiceHttpRequestASync(ZarNetworkService& service, ZarNetworkServiceRequest request,
                                                          ZarNetworkServiceCallback callback);

/// For good: what is under way fails at once. Waits for the callbacks on other threads, two seconds at most.
void ZarNetworkServiceStop(ZarNetworkService& service);

/// How the stack goes through a web proxy: always by a tunnel, and at port 443 where none is named. It speaks TLS to it
/// when the host begins with "https://", and at port 443 unless it begins with "http://". The host comes back bare.
ovra5::http::Proxy ZarWebProxyComplete(const ovra5::http::Proxy& named);
/// The proxy that the system has named. Credentials that come with it win over the configured ones.
ovra5::http::Proxy ZarWebProxyTakeFound(ovra5::http::Proxy configured, const ZarWebProxyEntry& found);

// ---- Called by tests alone ----

/// Replaces each of the two that isn't empty, for the requests that begin later.
void ZarNetworkServiceSetCertificateAuthority(ZarNetworkService& service, const ovra5::tls::Authorities& authorities);
