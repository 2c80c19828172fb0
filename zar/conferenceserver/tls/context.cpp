#include "zar/conferenceserver/tls/context.h"

#include <openssl/err.h>

#include "base/bytes/base64.h"
#include "base/tls/trust.h"
#include "base/zarlog/pacedlog.h"
#include "zar/conferenceserver/tls/tlstransport.h"

namespace {

int givePassword(char* buffer, int size, int, void* password) {
  if (!password) return 0;
  return static_cast<int>(static_cast<const std::string*>(password)->copy(buffer, static_cast<std::size_t>(size)));
}

int refuse(int status, const char* what, const std::string& source) {
  const auto error = ZarCsTlsTakeErrors();
  ZAR_LOG(ZarCsTlsLog, Error, "TLS Socket could not load specified %s from %s (err:%s)", what, source.c_str(),
          error.c_str());
  return status;
}

int loadIdentity(SSL_CTX* library, const ZarCsTlsSettings& settings) {
  if (settings.certificateFile.empty()) return 0;
  const std::string& password = settings.keyPassword;
  SSL_CTX_set_default_passwd_cb(library, givePassword);  // OpenSSL's own would ask at the terminal
  SSL_CTX_set_default_passwd_cb_userdata(library, const_cast<std::string*>(&password));
  if (SSL_CTX_use_certificate_chain_file(library, settings.certificateFile.c_str()) != 1)
    return refuse(kZarCsTlsBadCertificate, "certificate", settings.certificateFile);
  if (SSL_CTX_use_PrivateKey_file(library, settings.privateKeyFile.c_str(), SSL_FILETYPE_PEM) != 1)
    return refuse(kZarCsTlsBadPrivateKey, "private key", settings.privateKeyFile);
  return 0;
}

int loadPreSharedKey(ZarCsTlsContext& context) {
  const auto& settings = context.settings;
  if (settings.preSharedKey.empty()) return 0;
  auto key = ZarBase64Decode(settings.preSharedKey);
  if (!key) {
    ZAR_LOG(ZarCsTlsLog, Error, "TlsTransportAddressSetTlsPreSharedKey: ZarBase64Decode failed for preSharedKey.");
    return kZarCsTlsBadPreSharedKey;
  }
  context.preSharedKey = std::move(*key);
  if (settings.pskHint.empty() || SSL_CTX_use_psk_identity_hint(context.library.get(), settings.pskHint.c_str()) == 1)
    return 0;
  ZAR_LOG(ZarCsTlsLog, Error, "SSL_use_psk_identity_hint of %s failed", settings.pskHint.c_str());
  return kZarCsTlsBadPreSharedKey;
}

int chooseCiphers(ZarCsTlsContext& context) {
  const std::string& given = context.settings.cipherList;
  const char* usual = context.preSharedKey.empty() ? "HIGH+AES256:!aNULL" : "PSK+AES";
  const char* list = given.empty() ? usual : given.c_str();
  if (SSL_CTX_set_cipher_list(context.library.get(), list) == 1) return 0;
  ZAR_LOG(ZarCsTlsLog, Error, "SSL_set_cipher_list of %s resulted in no available ciphers", list);
  return kZarCsTlsNoCipher;
}

int load(ZarCsTlsContext& context) {
  SSL_CTX* const library = context.library.get();
  const auto& settings = context.settings;
  if (!library) {
    ZAR_LOG(ZarCsTlsLog, Error, "TLS Socket SSL_CTX_new failed (err:%s)", ZarCsTlsTakeErrors().c_str());
    return kZarCsTlsNoContext;
  }
  SSL_CTX_set_options(library, SSL_OP_CIPHER_SERVER_PREFERENCE | SSL_OP_NO_SESSION_RESUMPTION_ON_RENEGOTIATION |
                                   SSL_OP_NO_COMPRESSION | SSL_OP_NO_TICKET);
  SSL_CTX_set_mode(library, SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
  SSL_CTX_set_session_cache_mode(library, SSL_SESS_CACHE_OFF);
  SSL_CTX_set_num_tickets(library, 0);
  SSL_CTX_set_dh_auto(library, 1);

  if (!ovra5::tls::applyTrust(library, {settings.authorityFile, settings.authorityText}))
    return refuse(kZarCsTlsBadAuthorities, "certificate authority list",
                  settings.authorityFile.empty() ? "its text" : settings.authorityFile);
  if (const int status = loadIdentity(library, settings)) return status;
  if (const int status = loadPreSharedKey(context)) return status;
  return chooseCiphers(context);
}

}  // namespace

ZarCsTlsContext::ZarCsTlsContext(const ZarCsTlsSettings& settings)
    : settings(settings), library(SSL_CTX_new(TLS_method()), SSL_CTX_free) {
  failure = load(*this);
  ERR_clear_error();
}

std::string ZarCsTlsTakeErrors() {
  char text[256] = "";
  while (const auto error = ERR_get_error()) {
    ERR_error_string_n(error, text, sizeof text);
    ZAR_LOG_PACED(ZarCsTlsLog, Error, "Additional error in stack %s", text);
  }
  return text;
}
