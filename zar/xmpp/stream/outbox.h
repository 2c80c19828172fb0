// The stanzas that the server hasn't acknowledged yet, kept so that they can be sent again.
#pragma once

#include <cstdint>
#include <deque>
#include <string>

class ZarXmppOutbox {
 public:
  /// False when too much is unacknowledged.
  bool add(const std::string& stanza) {
    if (bytes_ > kMostBytes) return false;
    bytes_ += stanza.size();
    stanzas_.push_back(stanza);
    return true;
  }

  /// The server has acknowledged `count` stanzas since the stream began, modulo 2^32.
  void acknowledged(std::uint32_t count) {
    for (auto fresh = count - acknowledged_; fresh > 0 && !stanzas_.empty(); --fresh) {
      bytes_ -= stanzas_.front().size();
      stanzas_.pop_front();
    }
    acknowledged_ = count;
  }

  const std::deque<std::string>& stanzas() const { return stanzas_; }

 private:
  static constexpr std::size_t kMostBytes = 4 << 20;

  std::deque<std::string> stanzas_;
  std::size_t bytes_ = 0;
  std::uint32_t acknowledged_ = 0;
};
