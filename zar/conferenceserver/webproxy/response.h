// Reading what a proxy answers to CONNECT.
#pragma once

#include <string>
#include <string_view>

#include "base/bytes/bytes.h"

/// The numbers show in log lines.
enum class ZarCsWebProxyScheme { None = 1, Basic, Ntlm, Negotiate };

/// "Basic", "NTLM", "Negotiate".
std::string_view ZarCsWebProxySchemeGetWord(ZarCsWebProxyScheme scheme);

/// Finds the head of one response in the bytes as they come. Whatever precedes its status line is dropped, and with it
/// the body of the response before.
class ZarCsWebProxyResponseReader {
 public:
  enum class Result { NeedsMore, Complete, TooLong };

  /// Takes from `data` what belongs to the head, and leaves the rest.
  Result feed(std::string_view& data);
  /// From "HTTP" to the empty line.
  const std::string& head() const { return head_; }

 private:
  std::string head_;
  std::size_t examined_ = 0;
};

/// With neither failure nor scheme, the tunnel is open.
struct ZarCsWebProxyVerdict {
  int failure = 0;
  ZarCsWebProxyScheme scheme = ZarCsWebProxyScheme::None;  ///< the first of the proxy's that we can serve
  ZarBytes challenge{};
};

/// Basic and NTLM need a login.
ZarCsWebProxyVerdict ZarCsWebProxyParseConnectResponse(std::string_view head, bool hasLogin, bool canNegotiate);

/// The head for the log: of an authentication header, only the scheme's word.
std::string ZarCsWebProxyResponseMask(std::string_view head);
