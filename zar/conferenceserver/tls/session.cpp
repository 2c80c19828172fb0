#include "zar/conferenceserver/tls/session.h"

#include <openssl/err.h>

#include <algorithm>
#include <utility>

#include "base/bytes/base64.h"
#include "base/zarlog/pacedlog.h"
#include "zar/conferenceserver/tls/hostname.h"
#include "zar/conferenceserver/tls/tlstransport.h"

namespace {

constexpr int kLongestChain = 10;
constexpr std::size_t kKeptCapacity = 256 << 10;  // of a buffer, between one send and the next

void empty(std::string& buffer) {
  buffer.clear();
  if (buffer.capacity() > kKeptCapacity) buffer.shrink_to_fit();
}

std::string nameOf(const X509_NAME* name) {
  char text[256];
  return X509_NAME_oneline(name, text, sizeof text) ? text : "";
}

}  // namespace

// What OpenSSL calls, always within a step of the session.
struct ZarCsTlsSession::Hooks {
  static ZarCsTlsSession& of(const SSL* ssl) { return *static_cast<ZarCsTlsSession*>(SSL_get_app_data(ssl)); }
  static ZarCsTlsSession& of(BIO* bio) { return *static_cast<ZarCsTlsSession*>(BIO_get_data(bio)); }

  // OpenSSL reads from and writes to the session's own buffers; its memory BIOs would cost a copy each way.
  static const BIO_METHOD* buffers() {
    static const BIO_METHOD* const method = [] {
      BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "ZarCsTls");
      BIO_meth_set_read_ex(made, take);
      BIO_meth_set_write_ex(made, give);
      BIO_meth_set_ctrl(made, [](BIO*, int command, long, void*) -> long { return command == BIO_CTRL_FLUSH; });
      return made;
    }();
    return method;
  }

  static int take(BIO* bio, char* buffer, std::size_t size, std::size_t* taken) {
    auto& incoming = of(bio).incoming_;
    *taken = incoming.copy(buffer, size);
    incoming.remove_prefix(*taken);
    BIO_clear_retry_flags(bio);
    if (*taken == 0) BIO_set_retry_read(bio);
    return *taken > 0;
  }

  static int give(BIO* bio, const char* data, std::size_t size, std::size_t* given) {
    of(bio).outgoing_.append(data, *given = size);
    return 1;
  }

  // The name is checked here, within the handshake, so that a wrong server doesn't even see our certificate.
  static int verify(int isGood, X509_STORE_CTX* store) {
    auto& session = of(static_cast<SSL*>(X509_STORE_CTX_get_ex_data(store, SSL_get_ex_data_X509_STORE_CTX_idx())));
    const std::string* const name = session.requiredName();
    const X509* certificate = X509_STORE_CTX_get_current_cert(store);
    const int depth = X509_STORE_CTX_get_error_depth(store);
    if (depth >= kLongestChain) {
      X509_STORE_CTX_set_error(store, X509_V_ERR_CERT_CHAIN_TOO_LONG);
    } else if (isGood) {
      const auto* const chain = X509_STORE_CTX_get0_chain(store);
      if (depth > 0 || !name || ZarCsTlsCertVerifySubjectAltNameDns(certificate, *name, chain)) return 1;
      X509_STORE_CTX_set_error(store, X509_V_ERR_HOSTNAME_MISMATCH);
      return 0;
    }
    const int error = X509_STORE_CTX_get_error(store);
    ZAR_LOG_PACED(
        ZarCsTlsLog, Error, "Certificate verification failed: %s (subjectName=%s, issuerName=%s, depth=%d, err=%d)",
        X509_verify_cert_error_string(error), certificate ? nameOf(X509_get_subject_name(certificate)).c_str() : "",
        certificate ? nameOf(X509_get_issuer_name(certificate)).c_str() : "", depth, error);
    return 0;
  }

  // Sees the protocol's messages and the headers of records, never the application's data.
  static void message(int isOutgoing, int, int type, const void* data, std::size_t size, SSL* ssl, void*) {
    const ZarByteView bytes(static_cast<const std::uint8_t*>(data), size);
    if (isOutgoing) {
      ZAR_LOG(ZarCsTlsLog, Sent, "%s", ZarBase64Encode(bytes).c_str());
      return;
    }
    ZAR_LOG(ZarCsTlsLog, Received, "%s", ZarBase64Encode(bytes).c_str());
    if (type == SSL3_RT_HANDSHAKE && size > 0 && bytes[0] == SSL3_MT_CLIENT_HELLO && of(ssl).isOpen_)
      of(ssl).hasRenegotiated_ = true;
  }

  static unsigned clientKey(SSL* ssl, const char* hint, char* identity, unsigned identityRoom, unsigned char* key,
                            unsigned keyRoom) {
    const auto& context = *of(ssl).context_;
    const auto& settings = context.settings;
    if (hint && !settings.pskHint.empty() && settings.pskHint != hint) {
      ZAR_LOG(ZarCsTlsLog, Error, "OpenSslPskClientCallback - server hint (%s) did not match ours (%s), failed", hint,
              settings.pskHint.c_str());
      return 0;
    }
    if (settings.pskIdentity.size() >= identityRoom) {
      ZAR_LOG(ZarCsTlsLog, Error, "OpenSslPskClientCallback - identity too long (%zu) for OpenSSL buffer (%u), failed",
              settings.pskIdentity.size(), identityRoom);
      return 0;
    }
    identity[settings.pskIdentity.copy(identity, identityRoom)] = '\0';
    return copyKey(context, key, keyRoom);
  }

  static unsigned serverKey(SSL* ssl, const char* identity, unsigned char* key, unsigned keyRoom) {
    const auto& context = *of(ssl).context_;
    if (identity && context.settings.pskIdentity == identity) return copyKey(context, key, keyRoom);
    ZAR_LOG_PACED(ZarCsTlsLog, Error,
                  "OpenSslPskServerCallback - client indentity (%s) did not match ours (%s), failed",
                  identity ? identity : "", context.settings.pskIdentity.c_str());
    return 0;
  }

  static unsigned copyKey(const ZarCsTlsContext& context, unsigned char* buffer, unsigned room) {
    const auto& key = context.preSharedKey;
    if (key.size() > room) {
      ZAR_LOG(ZarCsTlsLog, Error, "Pre-shared key too big (%zu) for OpenSSL buffer (%u)", key.size(), room);
      return 0;
    }
    std::copy(key.begin(), key.end(), buffer);
    return static_cast<unsigned>(key.size());
  }
};

ZarCsTlsSession::ZarCsTlsSession(std::shared_ptr<const ZarCsTlsContext> context, std::optional<std::string> hostName)
    : context_(std::move(context)), hostName_(std::move(hostName)), ssl_(SSL_new(context_->library.get()), SSL_free) {}

const std::string* ZarCsTlsSession::requiredName() const {
  const std::string& ofCallers = context_->settings.serverName;
  return hostName_ ? &*hostName_ : ofCallers.empty() ? nullptr : &ofCallers;
}

bool ZarCsTlsSession::setUp() {
  SSL* const ssl = ssl_.get();
  BIO* const bio = ssl ? BIO_new(Hooks::buffers()) : nullptr;
  if (!bio) return false;
  BIO_set_data(bio, this);
  BIO_set_init(bio, 1);
  SSL_set_bio(ssl, bio, bio);
  SSL_set_msg_callback(ssl, Hooks::message);
  SSL_set_verify_depth(ssl, kLongestChain);
  const bool hasKey = !context_->preSharedKey.empty();
  if (hostName_) {
    SSL_set_connect_state(ssl);
    SSL_set_verify(ssl, SSL_VERIFY_PEER, Hooks::verify);
    const bool isName = !hostName_->empty() && hostName_->find(':') == std::string::npos;  // no IPv6 address
    if (isName) SSL_set_tlsext_host_name(ssl, hostName_->c_str());
    if (hasKey) SSL_set_psk_client_callback(ssl, Hooks::clientKey);
  } else {
    constexpr int kDemand = SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT | SSL_VERIFY_CLIENT_ONCE;
    SSL_set_accept_state(ssl);
    SSL_set_verify(ssl, context_->settings.requireClientCertificate ? kDemand : SSL_VERIFY_NONE, Hooks::verify);
    if (hasKey) SSL_set_psk_server_callback(ssl, Hooks::serverKey);
  }
  return SSL_set_app_data(ssl, this) == 1;
}

ZarLayerStep ZarCsTlsSession::begin(ZarConnection& below) {
  if (setUp()) return received(below, {});
  ZAR_LOG(ZarCsTlsLog, Error, "TLS Connection SSL_new failed (err:%s)", ZarCsTlsTakeErrors().c_str());
  return {.failure = kZarCsTlsNoSession};
}

ZarLayerStep ZarCsTlsSession::received(ZarConnection& below, std::string_view data) {
  if (!data.empty()) ZAR_LOG(ZarCsTlsLog, Received, "%s", ZarBase64Encode(ZarAsBytes(data)).c_str());
  ERR_clear_error();
  incoming_ = data;
  ZarLayerStep step = isOpen_ ? ZarLayerStep{} : handshake();
  if (isOpen_) {
    std::size_t filled = 0;
    step.failure = read(filled);
    step.upward = {plain_.data(), filled};
    if (!step.failure && !unsent_.empty()) step.failure = write(std::exchange(unsent_, {}));
  }
  incoming_ = {};
  if (hasRenegotiated_) {
    ZAR_LOG_PACED(ZarCsTlsLog, Warning, "TLS Connection FlushOutputBuf - forcing fail due to renegotiation attempt");
    outgoing_.clear();
    step.failure = kZarCsTlsWriteFailed;
  }
  // After a failure too: the alert tells the peer why.
  if (!flush(below) && !step.failure) step = {.failure = kZarCsTlsWriteFailed};
  return step;
}

ZarLayerStep ZarCsTlsSession::handshake() {
  SSL* const ssl = ssl_.get();
  const int result = SSL_do_handshake(ssl);
  const int error = SSL_get_error(ssl, result);
  if (error == SSL_ERROR_WANT_READ) return {};
  // A cipher list that admits anonymous suites must not let a server go without proving who it is.
  const bool isAnonymous =
      result == 1 && hostName_ && SSL_CIPHER_get_auth_nid(SSL_get_current_cipher(ssl)) == NID_auth_null;
  if (isAnonymous || verifyResult() == X509_V_ERR_HOSTNAME_MISMATCH) {
    ERR_clear_error();
    ZAR_LOG_PACED(
        ZarCsTlsLog, Warning,
        "TLS connection failed because destination host name (%s) did not verify against server's certificate.",
        requiredName()->c_str());
    return {.failure = kZarCsTlsHostNameMismatch};
  }
  if (result != 1) {
    const auto text = ZarCsTlsTakeErrors();
    ZAR_LOG(ZarCsTlsLog, Info, "TLS Connection - %s attempt failed (result:%d, sslErr=%d, err:%s)",
            hostName_ ? "connection" : "accept", result, error, text.c_str());
    return {.failure = kZarCsTlsHandshakeFailed};
  }
  isOpen_ = true;
  return {.opens = true};
}

int ZarCsTlsSession::read(std::size_t& filled) {
  // Plain text is shorter than its records; one of them may have begun in an earlier call.
  plain_.resize(std::max(plain_.size(), incoming_.size() + SSL3_RT_MAX_PLAIN_LENGTH + 1));
  std::size_t count = 0;
  while (SSL_read_ex(ssl_.get(), plain_.data() + filled, plain_.size() - filled, &count) == 1) filled += count;
  const int error = SSL_get_error(ssl_.get(), 0);
  if (error == SSL_ERROR_WANT_READ) return 0;
  if (error == SSL_ERROR_ZERO_RETURN) return kZarCsTlsClosedByPeer;
  const auto text = ZarCsTlsTakeErrors();
  ZAR_LOG_PACED(ZarCsTlsLog, Error, "TLS Connection - read attempt failed (sslErr=%d, err:%s)", error, text.c_str());
  return kZarCsTlsReadFailed;
}

int ZarCsTlsSession::send(ZarConnection& below, std::span<const std::string_view> parts) {
  if (parts.size() != 1)
    for (const auto part : parts) joined_ += part;
  const int status = write(parts.size() == 1 ? parts[0] : joined_);
  empty(joined_);
  return status == 0 && flush(below) ? 0 : kZarCsTlsWriteFailed;
}

int ZarCsTlsSession::write(std::string_view plain) {
  constexpr std::size_t kUnsentLimit = 4 << 20;
  if (plain.empty()) return 0;
  if (unsent_.empty()) {
    ERR_clear_error();
    std::size_t count = 0;
    if (SSL_write_ex(ssl_.get(), plain.data(), plain.size(), &count) == 1) return 0;
    if (const int error = SSL_get_error(ssl_.get(), 0); error != SSL_ERROR_WANT_READ) {
      const auto text = ZarCsTlsTakeErrors();
      ZAR_LOG(ZarCsTlsLog, Info, "TLS Connection - write attempt failed (sslErr=%d, err:%s)", error, text.c_str());
      return kZarCsTlsWriteFailed;
    }
  }
  if (unsent_.size() > kUnsentLimit) return kZarCsTlsWriteFailed;
  unsent_ += plain;
  return 0;
}

bool ZarCsTlsSession::flush(ZarConnection& below) {
  const bool isSent = outgoing_.empty() || below.send(outgoing_);
  empty(outgoing_);
  return isSent;
}
