#include "base/tls/trust.h"

#include <openssl/ssl.h>

#include <memory>
#include <mutex>
#include <stdexcept>

namespace ovra5::tls {
namespace {

// By default OpenSSL takes itself apart when the process ends, under the connections that are still open then. Only its
// first initialisation can say otherwise.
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

}  // namespace

void applyTrust(ssl_ctx_st* context) {
  auto& [mutex, store] = trust();
  const std::lock_guard lock(mutex);
  SSL_CTX_set1_cert_store(context, store.get());
  SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
  SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
}

void trustAlso(const std::string& pemFile) {
  auto replacement = makeStore(pemFile);
  auto& [mutex, store] = trust();
  const std::lock_guard lock(mutex);
  store.swap(replacement);
}

}  // namespace ovra5::tls
