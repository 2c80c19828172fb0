#include "loopback/authority/authority.h"

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <arpa/inet.h>

#include <cstdio>
#include <memory>
#include <stdexcept>

namespace loopback {
namespace {

template <class T, auto release>
using Owned = std::unique_ptr<T, decltype([](T* object) { release(object); })>;
using Key = Owned<EVP_PKEY, EVP_PKEY_free>;
using Certificate = Owned<X509, X509_free>;
using File = Owned<std::FILE, std::fclose>;

void check(bool ok, const char* what) {
  if (!ok) throw std::runtime_error(std::string("loopback authority: ") + what);
}

File open(const std::string& path, const char* mode) {
  File file(std::fopen(path.c_str(), mode));
  check(file != nullptr, path.c_str());
  return file;
}

void extend(X509* certificate, X509* issuer, int kind, const std::string& content) {
  X509V3_CTX context;
  X509V3_set_ctx(&context, issuer, certificate, nullptr, nullptr, 0);
  const Owned<X509_EXTENSION, X509_EXTENSION_free> extension(
      X509V3_EXT_conf_nid(nullptr, &context, kind, content.c_str()));
  check(extension && X509_add_ext(certificate, extension.get(), -1) == 1, content.c_str());
}

/// A certificate over a new key, signed by the issuer or, without one, by itself.
void make(const std::string& certificateFile, const std::string& keyFile, const char* name, long serial, X509* issuer,
          EVP_PKEY* issuerKey, const std::string& alternativeNames) {
  const Key key(EVP_EC_gen("P-256"));
  const Certificate certificate(X509_new());
  check(key && certificate, "no key");
  X509* const made = certificate.get();
  X509_set_version(made, X509_VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(made), serial);
  X509_gmtime_adj(X509_getm_notBefore(made), -3600);
  X509_gmtime_adj(X509_getm_notAfter(made), 30L * 24 * 3600);
  X509_set_pubkey(made, key.get());
  X509_NAME_add_entry_by_txt(X509_get_subject_name(made), "CN", MBSTRING_UTF8,
                             reinterpret_cast<const unsigned char*>(name), -1, -1, 0);
  if (!issuer) issuer = made, issuerKey = key.get();
  X509_set_issuer_name(made, X509_get_subject_name(issuer));
  extend(made, issuer, NID_subject_key_identifier, "hash");
  if (alternativeNames.empty()) {
    extend(made, issuer, NID_basic_constraints, "critical,CA:TRUE");
    extend(made, issuer, NID_key_usage, "critical,keyCertSign,cRLSign");
  } else {
    extend(made, issuer, NID_authority_key_identifier, "keyid");
    extend(made, issuer, NID_subject_alt_name, alternativeNames);
    extend(made, issuer, NID_ext_key_usage, "serverAuth,clientAuth");
  }
  check(X509_sign(made, issuerKey, EVP_sha256()) > 0, "not signed");
  check(PEM_write_X509(open(certificateFile, "w").get(), made) == 1, "certificate not written");
  check(PEM_write_PrivateKey(open(keyFile, "w").get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr) == 1,
        "key not written");
}

}  // namespace

Authority::Authority() {
  // The name differs from run to run, so that nothing mistakes an earlier authority for this one.
  const auto name = "ktlite loopback authority " + folder_.path().filename().string();
  make(file(), folder_ / "authority.key", name.c_str(), 1, nullptr, nullptr, {});
}

Credentials Authority::issue(const std::vector<std::string>& hosts) {
  const Certificate issuer(PEM_read_X509(open(file(), "r").get(), nullptr, nullptr, nullptr));
  const Key issuerKey(PEM_read_PrivateKey(open(folder_ / "authority.key", "r").get(), nullptr, nullptr, nullptr));
  check(issuer && issuerKey, "own files unreadable");
  std::string names;
  for (const auto& host : hosts) {
    unsigned char address[sizeof(in6_addr)];
    const bool isAddress =
        inet_pton(AF_INET, host.c_str(), address) == 1 || inet_pton(AF_INET6, host.c_str(), address) == 1;
    names += (names.empty() ? "" : ",") + std::string(isAddress ? "IP:" : "DNS:") + host;
  }
  const auto base = (folder_ / ("host" + std::to_string(++issued_))).string();
  const Credentials result{base + ".pem", base + ".key"};
  make(result.certificateFile, result.keyFile, hosts.front().c_str(), issued_ + 1, issuer.get(), issuerKey.get(),
       names);
  return result;
}

}  // namespace loopback
