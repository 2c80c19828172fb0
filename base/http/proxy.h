// The web proxy, as an application sets it.
#pragma once

#include <cstdint>
#include <cstring>
#include <mutex>
#include <string>
#include <utility>

namespace ovra5::http {

/// An empty host means a direct connection, whatever the environment says.
struct Proxy {
  std::string host{};
  std::uint16_t port = 0;
  std::string user{}, password{};

  ~Proxy() { explicit_bzero(password.data(), password.size()); }
};

/// The proxy that several components share: a change reaches every request that starts later.
class ProxySetting {
 public:
  ProxySetting() = default;
  explicit ProxySetting(Proxy proxy) : proxy_(std::move(proxy)) {}

  Proxy get() const {
    const std::lock_guard lock(mutex_);
    return proxy_;
  }
  void set(Proxy proxy) {
    const std::lock_guard lock(mutex_);
    std::swap(proxy_, proxy);
  }

 private:
  mutable std::mutex mutex_;
  Proxy proxy_;
};

}  // namespace ovra5::http
