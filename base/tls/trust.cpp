#include "base/tls/trust.h"

#include <openssl/pem.h>
#include <openssl/ssl.h>

#include <memory>
#include <mutex>
#include <stdexcept>
#include <string_view>

namespace ovra5::tls {
namespace {

// By default OpenSSL frees its global state when the process exits, while connections may still use it. Only its first
// initialisation can turn that off.
[[maybe_unused]] const int isKeptAtExit = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

struct StoreFree {
  void operator()(X509_STORE* store) const { X509_STORE_free(store); }
};
using Store = std::unique_ptr<X509_STORE, StoreFree>;

Store makeStore(const std::string& pemFile) {
  Store store(X509_STORE_new());
  if (!store || X509_STORE_set_default_paths(store.get()) != 1) throw std::runtime_error("no trust store");
  if (!pemFile.empty() && X509_STORE_load_file(store.get(), pemFile.c_str()) != 1) {
    throw std::runtime_error("no certificate authority in " + pemFile);
  }
  return store;
}

// One store for all connections: authorities are read once, not for every handshake. It is never destroyed, since
// detached transfers may outlive the statics of the process.
struct Trust {
  std::mutex mutex;
  Store store = makeStore({});
};

Trust& trust() {
  static Trust& instance = *new Trust;
  return instance;
}

// What follows the last certificate is not read.
bool addCertificates(X509_STORE* store, std::string_view text) {
  constexpr std::string_view kEnd = "-----END CERTIFICATE-----";
  for (auto end = text.find(kEnd); end != text.npos; end = text.find(kEnd)) {
    const auto block = text.substr(0, end + kEnd.size());
    text.remove_prefix(block.size());
    const std::unique_ptr<BIO, decltype(&BIO_free)> in(BIO_new_mem_buf(block.data(), static_cast<int>(block.size())),
                                                       BIO_free);
    const std::unique_ptr<X509, decltype(&X509_free)> certificate(
        PEM_read_bio_X509(in.get(), nullptr, nullptr, nullptr), X509_free);
    if (!certificate || X509_STORE_add_cert(store, certificate.get()) != 1) return false;
  }
  return true;
}

}  // namespace

void applyTrust(ssl_ctx_st* context) {
  auto& [mutex, store] = trust();
  const std::lock_guard lock(mutex);
  SSL_CTX_set1_cert_store(context, store.get());
  SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
  SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
}

bool applyTrust(ssl_ctx_st* context, const Authorities& authorities) {
  applyTrust(context);
  const auto& [file, text] = authorities;
  if (file.empty() && text.empty()) return true;
  Store store(X509_STORE_new());
  const bool isLoaded = store && (file.empty() ? addCertificates(store.get(), text)
                                               : X509_STORE_load_file(store.get(), file.c_str()) == 1);
  SSL_CTX_set_cert_store(context, isLoaded ? store.release() : X509_STORE_new());
  return isLoaded;
}

void trustAlso(const std::string& pemFile) {
  auto replacement = makeStore(pemFile);
  auto& [mutex, store] = trust();
  const std::lock_guard lock(mutex);
  store.swap(replacement);
}

}  // namespace ovra5::tls
