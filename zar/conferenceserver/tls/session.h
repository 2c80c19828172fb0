// The TLS of one connection. Only this module's own files include it.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "base/zarnet/layer.h"
#include "zar/conferenceserver/tls/context.h"

class ZarCsTlsSession final : public ZarLayer {
 public:
  /// A client of `hostName`; without one, a server.
  ZarCsTlsSession(std::shared_ptr<const ZarCsTlsContext> context, std::optional<std::string> hostName);

  ZarLayerStep begin(ZarConnection& below) override;
  ZarLayerStep received(ZarConnection& below, std::string_view data) override;
  int send(ZarConnection& below, std::span<const std::string_view> parts) override;

  long verifyResult() const { return ssl_ ? SSL_get_verify_result(ssl_.get()) : X509_V_OK; }
  std::shared_ptr<const X509> peerCertificate() const {
    return {isOpen_ ? SSL_get1_peer_certificate(ssl_.get()) : nullptr, X509_free};
  }

 private:
  struct Hooks;

  /// That the peer's certificate must bear; null when any will do.
  const std::string* requiredName() const;
  bool setUp();
  ZarLayerStep handshake();
  int read(std::size_t& filled);
  int write(std::string_view plain);
  bool flush(ZarConnection& below);

  const std::shared_ptr<const ZarCsTlsContext> context_;
  const std::optional<std::string> hostName_;
  const std::unique_ptr<SSL, decltype(&SSL_free)> ssl_;
  std::string_view incoming_;  // records that OpenSSL has yet to take, during `received`
  std::string outgoing_;       // records that it has made
  std::string plain_;          // room for what `received` hands up
  std::string joined_;         // the parts of one send, so that they share a record
  std::string unsent_;         // plain text that waits while a server renegotiates
  bool isOpen_ = false;
  bool hasRenegotiated_ = false;
};
