// What all sessions of one TLS socket share. Only this module's own files include it.
#pragma once

#include <openssl/ssl.h>

#include <memory>
#include <string>

#include "base/zarlog/log.h"
#include "zar/conferenceserver/tls/tlssettings.h"

inline constinit ZarLogCategory ZarCsTlsLog{"ZarCsTls", "TLS Transport"};

struct ZarCsTlsContext {
  explicit ZarCsTlsContext(const ZarCsTlsSettings& settings);

  const ZarCsTlsSettings settings;
  const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> library;
  ZarSecretBytes preSharedKey;
  int failure = 0;  ///< the status for settings that don't load
};

/// Empties this thread's queue of OpenSSL errors into the log, and gives the text of the last one.
std::string ZarCsTlsTakeErrors();
