#include "zar/conferenceserver/webproxy/webproxytransport.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <utility>

#include "base/bytes/base64.h"
#include "base/bytes/random.h"
#include "base/zarnet/layer.h"
#include "zar/conferenceserver/webproxy/log.h"
#include "zar/conferenceserver/webproxy/negotiate.h"
#include "zar/conferenceserver/webproxy/ntlm.h"
#include "zar/conferenceserver/webproxy/response.h"

using Scheme = ZarCsWebProxyScheme;

namespace {

constexpr int kMostRequests = 8;  // for one tunnel: a proxy must not keep us asking for ever

// What the tunnels of one transport share.
struct Proxy {
  const ZarCsProxyServer server;
  const std::optional<ZarCsWebProxyLogin> login;
  const std::shared_ptr<ZarCsWebProxyNegotiate> negotiate;  // only without a login
  std::atomic<Scheme> lastScheme{Scheme::None};             // that opened a tunnel; the next one begins with it
};

class Tunnel final : public ZarLayer {
 public:
  Tunnel(std::shared_ptr<Proxy> proxy, std::string target)
      : proxy_(std::move(proxy)), target_(std::move(target)), scheme_(proxy_->lastScheme) {}

  ZarLayerStep begin(ZarConnection& below) override {
    // The target may come from a server, and must not be able to write lines of its own into the request.
    if (std::any_of(target_.begin(), target_.end(),
                    [](unsigned char letter) { return letter <= ' ' || letter == 0x7f; }))
      return fail(kZarCsWebProxyBadTarget, "The target of the tunnel holds a blank or a control character.");
    negotiation_ = nullptr;
    return request(below, {});
  }

  ZarLayerStep received(ZarConnection& below, std::string_view data) override {
    using Result = ZarCsWebProxyResponseReader::Result;
    if (isOpen_) return {.upward = data};
    const Result result = reader_.feed(data);
    if (result == Result::NeedsMore) return {};
    if (result == Result::TooLong)
      return fail(kZarCsWebProxyResponseTooLong, "Too much data, saftey limit reached. Aborting response wait.");

    const auto verdict =
        ZarCsWebProxyParseConnectResponse(reader_.head(), proxy_->login.has_value(), proxy_->negotiate != nullptr);
    reader_ = {};
    if (verdict.failure) return {.failure = verdict.failure};
    if (verdict.scheme != Scheme::None) return logIn(below, verdict);
    isOpen_ = true;
    negotiation_ = nullptr;
    proxy_->lastScheme = scheme_;
    return {.upward = data, .opens = true};
  }

  int send(ZarConnection& below, std::span<const std::string_view> parts) override {
    return below.send(parts) ? 0 : ENOBUFS;
  }

 private:
  ZarLayerStep logIn(ZarConnection& below, const ZarCsWebProxyVerdict& demand) {
    if (requests_ == kMostRequests)
      return fail(kZarCsWebProxyAuthRefused, "The proxy keeps asking for authentication, aborting.");
    if (demand.scheme != scheme_) {
      scheme_ = demand.scheme;
      ZAR_LOG(ZarCsWebProxyLog, Info, "Web Proxy connection to %s trying authentication scheme %d", target_.c_str(),
              static_cast<int>(scheme_));
      return {.redials = true};  // many proxies close after their 407
    }
    if (demand.challenge.empty())
      return fail(kZarCsWebProxyAuthRefused,
                  "Authentication attempt caused authentication request for same scheme, assuming bad authentication "
                  "info and aborting.");
    return request(below, demand.challenge);
  }

  ZarLayerStep request(ZarConnection& below, ZarByteView challenge) {
    ++requests_;
    const std::string start = "CONNECT " + target_ + " HTTP/1.0\r\nProxy-Connection: keep-alive\r\n";
    std::vector<std::string_view> parts{start};
    ZarSecretText encoded;
    if (scheme_ != Scheme::None) {
      const auto token = credential(challenge);
      if (!token && scheme_ == Scheme::Ntlm)
        return fail(kZarCsWebProxyNtlmFailed, "ProxyNtlmConstructAuthenticate failed.");
      if (!token) return fail(kZarCsWebProxyNegotiateFailed, "ProxyNegotiateSessionConstructToken failed.");
      encoded = ZarBase64Encode(*token);
      parts.insert(parts.end(), {"Proxy-Authorization: ", ZarCsWebProxySchemeGetWord(scheme_), " ", encoded, "\r\n"});
    }
    parts.push_back("\r\n");
    ZAR_LOG(ZarCsWebProxyLog, Info, "Sending connect request to proxy server: %s", start.c_str());
    return below.send(parts) ? ZarLayerStep{} : fail(kZarCsWebProxySendFailed, "ConnectionSend failed.");
  }

  std::optional<ZarSecretBytes> credential(ZarByteView challenge) {
    if (scheme_ == Scheme::Basic) return ZarSecretBytes(proxy_->server.authInfo.begin(), proxy_->server.authInfo.end());
    if (scheme_ == Scheme::Ntlm) {
      if (challenge.empty()) return ZarCsWebProxyNtlmConstructNegotiate();
      std::array<std::uint8_t, 8> ours;
      ZarRandomFill(ours);
      return ZarCsWebProxyNtlmConstructAuthenticate(challenge, *proxy_->login, ours);
    }
    if (!negotiation_) negotiation_ = proxy_->negotiate->begin(proxy_->server.host);
    auto token = negotiation_ ? negotiation_->next(challenge) : std::nullopt;
    if (!token) return std::nullopt;
    if (token->isComplete) negotiation_ = nullptr;
    return std::move(token->bytes);
  }

  static ZarLayerStep fail(int status, const char* why) {
    ZAR_LOG(ZarCsWebProxyLog, Error, "Web Proxy connection: %s", why);
    return {.failure = status};
  }

  const std::shared_ptr<Proxy> proxy_;
  const std::string target_;
  Scheme scheme_;
  std::unique_ptr<ZarCsWebProxyNegotiate::Session> negotiation_;
  ZarCsWebProxyResponseReader reader_;
  int requests_ = 0;
  bool isOpen_ = false;
};

}  // namespace

std::shared_ptr<ZarTransport> ZarCsWebProxyTransportConstruct(std::shared_ptr<ZarTransport> base,
                                                              const ZarCsProxyServer& server,
                                                              const std::string& addressType,
                                                              std::shared_ptr<ovra5::Clock> clock,
                                                              std::shared_ptr<ZarCsWebProxyNegotiate> negotiate) {
  if (!base || server.host.empty()) return nullptr;
  const auto login = ZarCsWebProxyLoginParse(server.authInfo);
  if (!login && !server.authInfo.empty()) {
    ZAR_LOG(ZarCsWebProxyLog, Error, "ProxyTransportConstruct: authInfo has no colon between user and password.");
    return nullptr;
  }
  if (!login && !negotiate) negotiate = ZarCsWebProxyNegotiateInit();
  const std::shared_ptr<Proxy> proxy(new Proxy{server, login, login ? nullptr : std::move(negotiate)});

  const auto leg = ZarCsProxyLegConstruct(std::move(base), server, clock);
  const ZarLayerSocketPlan plan{
      .lowerSettings = leg.settings, .via = leg.server, .outgoing = [proxy](const ZarTransportAddress& remote) {
        return std::make_unique<Tunnel>(proxy, ZarTransportAddressFormat(remote));
      }};
  const std::string name = addressType.empty() ? "WebProxy" : addressType;
  auto transport = ZarLayerTransportConstruct(
      {name, "ZarCsWebProxy", ZarCsWebProxyLog, "Web Proxy", [plan](const auto&) { return plan; }},
      leg.server.transport, std::move(clock));
  ZAR_LOG(ZarCsWebProxyLog, Info, "Web Proxy transport %p constructed (addressType:%s, %s)",
          static_cast<void*>(transport.get()), name.c_str(), ZarCsProxyServerDescribe(server).c_str());
  return transport;
}
