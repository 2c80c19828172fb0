// Negotiate (SPNEGO): the tokens with which the user of this desktop proves to a proxy who they are.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "base/bytes/secret.h"

class ZarCsWebProxyNegotiate {
 public:
  struct Token {
    ZarSecretBytes bytes;
    bool isComplete;  ///< the session has nothing more to say
  };

  /// The exchange for one tunnel.
  class Session {
   public:
    virtual ~Session() = default;
    /// The first token answers no challenge, every later one needs it. Nothing when none can be made.
    virtual std::optional<Token> next(ZarByteView challenge) = 0;
  };

  virtual ~ZarCsWebProxyNegotiate() = default;
  /// Null when the proxy can't be named as a service.
  virtual std::unique_ptr<Session> begin(const std::string& proxyHost) = 0;
};

/// The system's GSSAPI, loaded at the first call. Null where it isn't installed.
std::shared_ptr<ZarCsWebProxyNegotiate> ZarCsWebProxyNegotiateInit();
