// A forward proxy: tunnels by CONNECT, plain or under TLS, and asks for credentials on demand.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "loopback/listener.h"

struct ssl_ctx_st;

namespace loopback {

class ForwardProxy {
 public:
  enum class Scheme { Basic, Ntlm, Negotiate };

  ForwardProxy();
  /// Its clients speak TLS to it. Throws std::runtime_error when the files don't load.
  ForwardProxy(const std::string& certificateFile, const std::string& keyFile);

  /// From now on it asks for these; an empty user makes everybody welcome again. The user may be "domain\name".
  /// Under Negotiate it takes no password, but any ticket.
  void setCredentials(const std::string& user, const std::string& password, Scheme scheme = Scheme::Basic);
  /// Tunnels to port `asked` lead to `served`: for a port that clients know by heart and a test can't listen on.
  void mapPort(std::uint16_t asked, std::uint16_t served);

  std::uint16_t port() const { return listener_.port(); }
  int forwarded() const { return forwarded_; }  ///< tunnels so far

 private:
  explicit ForwardProxy(std::shared_ptr<ssl_ctx_st> tls);
  void serve(int socket);
  /// The Proxy-Authenticate that answers this request; empty when the client is welcome. `challenge` is the last one of
  /// NTLM on its connection.
  std::string demand(std::string_view head, std::string& challenge) const;
  std::string servedPort(const std::string& asked) const;

  const std::shared_ptr<ssl_ctx_st> tls_;
  mutable std::mutex mutex_;
  std::string credentials_;  ///< "user:password"; empty: everybody is welcome
  Scheme scheme_ = Scheme::Basic;
  std::map<std::string, std::string> ports_;
  std::atomic<int> forwarded_ = 0;
  Listener listener_;
};

}  // namespace loopback
