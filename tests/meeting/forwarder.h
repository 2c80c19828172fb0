// A port in front of a server's, through which the server can be made to fail at any point of a conversation.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string_view>

#include "loopback/listener.h"

namespace test {

enum class Fault {
  Killed,   ///< its connections are reset, and so is every new one
  Silent,   ///< they stay open, and new ones open, but nothing passes
  Hung,     ///< the same; but when it is mended, what was held back passes, late
  Cut,      ///< its connections are reset; new ones work
  Garbled,  ///< its connections bring random bytes once; new ones work
};

constexpr bool lasts(Fault fault) { return fault != Fault::Cut && fault != Fault::Garbled; }

/// An exchange begins when a client speaks for the first time, or after the server has.
class Forwarder {
 public:
  /// `overhear` gets the bytes that pass, on several threads. `delay` is that of each direction.
  explicit Forwarder(std::uint16_t serverPort, std::function<void(std::string_view)> overhear = {},
                     std::chrono::milliseconds delay = {})
      : serverPort_(serverPort), overhear_(std::move(overhear)), delay_(delay) {}

  std::uint16_t port() const { return listener_.port(); }
  int exchanges() const;

  /// Fails just before this exchange, counted from 1, would reach the server.
  void failAt(int exchange, Fault fault);
  void failNow(Fault fault);
  bool hasFailed() const;
  /// New connections work again.
  void mend();

 private:
  void serve(int client);
  /// Whether the fault is over for connections that begin now.
  bool isOver() const;
  std::optional<Fault> present() const;
  void beginExchange();

  const std::uint16_t serverPort_;
  const std::function<void(std::string_view)> overhear_;
  const std::chrono::milliseconds delay_;
  mutable std::mutex mutex_;
  int exchanges_ = 0, failsAt_ = 0;
  Fault fault_ = Fault::Killed;
  bool hasFailed_ = false, isMended_ = false;
  loopback::Listener listener_{[this](int client) { serve(client); }};
};

}  // namespace test
