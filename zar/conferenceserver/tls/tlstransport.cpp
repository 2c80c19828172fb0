#include "zar/conferenceserver/tls/tlstransport.h"

#include <utility>

#include "zar/conferenceserver/tls/session.h"

namespace {

constexpr std::size_t kLargestPiece = 2048;

struct SharedSettings final : ZarTransportSettings {
  explicit SharedSettings(ZarCsTlsSettings value) : value(std::move(value)) {}
  const ZarCsTlsSettings value;
};

ZarLayerSocketPlan planSocket(const ZarTransportAddress& local) {
  const auto* settings = ZarCsTlsTransportAddressGetSettings(local);
  const auto context = std::make_shared<const ZarCsTlsContext>(settings ? *settings : ZarCsTlsSettings{});
  return {
      .failure = context->failure,
      .outgoing =
          [context, name = settings ? settings->serverName : ""](const ZarTransportAddress& remote) {
            return std::make_unique<ZarCsTlsSession>(context, name.empty() ? remote.host : name);
          },
      .incoming = [context] { return std::make_unique<ZarCsTlsSession>(context, std::nullopt); },
  };
}

}  // namespace

std::shared_ptr<ZarTransport> ZarCsTlsTransportConstruct(std::shared_ptr<ZarTransport> lower,
                                                         const std::string& addressType,
                                                         std::shared_ptr<ovra5::Clock> clock) {
  const std::string name = addressType.empty() ? "TLS" : addressType;
  auto transport = ZarLayerTransportConstruct({.name = name,
                                               .plugIn = "ZarCsTls",
                                               .log = ZarCsTlsLog,
                                               .title = "TLS",
                                               .plan = planSocket,
                                               .largestPiece = kLargestPiece,
                                               .isSecure = true},
                                              std::move(lower), std::move(clock));
  ZAR_LOG(ZarCsTlsLog, Info, "TLS Transport %p constructed (addressType:%s)", static_cast<void*>(transport.get()),
          name.c_str());
  return transport;
}

std::shared_ptr<const ZarTransportSettings> ZarCsTlsSettingsShare(ZarCsTlsSettings settings) {
  return std::make_shared<const SharedSettings>(std::move(settings));
}

const ZarCsTlsSettings* ZarCsTlsTransportAddressGetSettings(const ZarTransportAddress& address) {
  const auto* shared = dynamic_cast<const SharedSettings*>(address.settings.get());
  return shared ? &shared->value : nullptr;
}

long ZarCsTlsTransportConnectionGetVerifyResult(const ZarConnection& connection) {
  long result = X509_V_OK;
  ZarLayerInspect(connection, [&](const ZarLayer& layer) {
    const auto* session = dynamic_cast<const ZarCsTlsSession*>(&layer);
    if (session && result == X509_V_OK) result = session->verifyResult();
  });
  return result;
}

std::shared_ptr<const X509> ZarCsTlsTransportConnectionGetPeerCertificate(const ZarConnection& connection) {
  std::shared_ptr<const X509> certificate;
  bool isTopmost = true;
  ZarLayerInspect(connection, [&](const ZarLayer& layer) {
    const auto* session = dynamic_cast<const ZarCsTlsSession*>(&layer);
    if (std::exchange(isTopmost, false) && session) certificate = session->peerCertificate();
  });
  return certificate;
}

const char* ZarCsTlsGetVerifyErrorString(long verifyResult) { return X509_verify_cert_error_string(verifyResult); }

const char* ZarCsTlsGetLibraryVersion() { return OpenSSL_version(OPENSSL_VERSION); }
