// What a TLS socket needs to know. The settings go with the socket's local address; the name that a server's
// certificate must bear is the host of the remote address.
#pragma once

#include <string>

#include "base/bytes/secret.h"

/// Servers are always verified, chain and host name: against the file's authorities, else the text's, else the
/// system's.
struct ZarCsTlsSettings {
  std::string authorityFile{};  ///< the path of a PEM file
  std::string authorityText{};  ///< PEM
  std::string serverName{};     ///< in place of the remote host, for a server that is reached by its number or calls us

  std::string certificateFile{};  ///< our own chain, PEM; it needs `privateKeyFile`
  std::string privateKeyFile{};
  ZarSecretText keyPassword{};
  bool requireClientCertificate = false;  ///< of peers that come in

  /// Shows in log lines only: nothing older is ever spoken, and TLS 1.3 stays possible.
  bool useTls12Only = false;
  /// In OpenSSL's notation. Empty: "HIGH+AES256:!aNULL", or "PSK+AES" with a pre-shared key.
  std::string cipherList{};

  ZarSecretText preSharedKey{};  ///< Base64
  std::string pskIdentity{};
  std::string pskHint{};
};
