// The certificate authorities that we trust. Every TLS client of this house verifies its peer against one store: the
// system's authorities (also those named by SSL_CERT_FILE and SSL_CERT_DIR) and, in tests, one more.
#pragma once

#include <string>

struct ssl_ctx_st;

namespace ovra5::tls {

/// Gives an OpenSSL client context (`SSL_CTX*`; with Boost.Asio `context.native_handle()`) the trust store, and sets
/// peer verification and TLS 1.2 as the oldest version. The name of the host is the connection's to check.
void applyTrust(ssl_ctx_st* context);

/// The authorities that a login or a proxy setting names: those of the file, else those of the text, else the system's.
struct Authorities {
  std::string file{};  ///< the path of a PEM file
  std::string text{};  ///< PEM
};

/// The same with these authorities in place of the system's. They get a store of their own, so that no other connection
/// trusts them. False when the file doesn't load or a certificate of the text is damaged; the context then trusts
/// nobody.
[[nodiscard]] bool applyTrust(ssl_ctx_st* context, const Authorities& authorities);

/// Trusts the authorities of this PEM file besides the system's, from the next connection on, in place of those of an
/// earlier call; an empty path goes back to the system's alone. For tests with an authority of their own. Throws
/// std::runtime_error when the file holds no certificate.
void trustAlso(const std::string& pemFile);

}  // namespace ovra5::tls
