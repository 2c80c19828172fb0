// A forward proxy: tunnels by CONNECT, Basic credentials on demand.
#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <string_view>

#include "loopback/listener.h"

namespace loopback {

class ForwardProxy {
 public:
  ForwardProxy();

  /// From now on it asks for these; an empty user makes everybody welcome again.
  void setCredentials(const std::string& user, const std::string& password);
  std::uint16_t port() const { return listener_.port(); }
  int forwarded() const { return forwarded_; }  ///< tunnels so far

 private:
  void serve(int socket);
  bool isWelcome(std::string_view head) const;

  mutable std::mutex mutex_;
  std::string credentials_;  ///< as the header carries them; empty: everybody is welcome
  std::atomic<int> forwarded_ = 0;
  Listener listener_;
};

}  // namespace loopback
