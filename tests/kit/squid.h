#pragma once

#include <memory>

#include "tests/kit/files.h"
#include "tests/kit/process.h"

namespace test {

/// Another maker's web proxy on 127.0.0.1, for tests of `./test peers`. It tunnels to any port.
class Squid {
 public:
  /// Its NTLM proves the exchange only: any password passes.
  enum class Scheme { Basic, Digest, Ntlm };
  static constexpr char kUser[] = "proxy-user", kPassword[] = "proxy-password";

  explicit Squid(Scheme scheme);

  std::uint16_t port() const { return port_; }

 private:
  const std::uint16_t port_ = freePort();
  ScratchFolder folder_;
  std::unique_ptr<Process> process_;
};

}  // namespace test
