// When a contact tries again after its connection has closed.
#pragma once

#include <algorithm>
#include <chrono>
#include <optional>

struct ZarCsContactMgrReconnectPolicy {
  std::chrono::nanoseconds delay{};  ///< from the beginning of one attempt to that of the next
  /// Nothing: for ever. With a limit only a contact that has been connected tries again, and successes don't reset the
  /// count; once it has given up, the next request begins afresh.
  std::optional<unsigned> maxAttempts{};

  bool allowsAnother(unsigned attempts) const { return !maxAttempts || attempts < *maxAttempts; }

  /// How long to wait, which may be not at all; nothing when the contact gives up.
  std::optional<std::chrono::nanoseconds> afterClose(bool wasConnected, unsigned attempts,
                                                     std::chrono::nanoseconds sinceLastAttempt) const {
    if (!allowsAnother(attempts) || (maxAttempts && !wasConnected)) return std::nullopt;
    return std::max(delay - sinceLastAttempt, delay.zero());
  }
};
