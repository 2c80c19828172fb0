// The web proxy, as an application sets it.
#pragma once

#include <cstdint>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>

namespace ovra5::http {

/// An empty host means a direct connection, whatever the environment says.
struct Proxy {
  std::string host{};  ///< a numeric IPv6 address without brackets
  std::uint16_t port = 0;
  std::string user{}, password{};
  bool usesTls = false;        ///< on the leg to the proxy, whose certificate the system's authorities must know
  bool alwaysTunnels = false;  ///< also for "http://", so that no answer of the proxy passes for the server's

  ~Proxy() { explicit_bzero(password.data(), password.size()); }
};

/// The proxy that several components share: a change reaches every request that starts later.
class ProxySetting {
 public:
  Proxy get() const {
    const std::lock_guard lock(mutex_);
    return *proxy_;
  }
  void set(const Proxy& proxy) {
    auto replacement = std::make_unique<const Proxy>(proxy);  // assigning would leave parts of the old password behind
    const std::lock_guard lock(mutex_);
    proxy_.swap(replacement);
  }

 private:
  mutable std::mutex mutex_;
  std::unique_ptr<const Proxy> proxy_ = std::make_unique<const Proxy>();
};

}  // namespace ovra5::http
