// What travels between a TURN client and its server: STUN messages, and channel data (RFC 5766, section 11.4).
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>

#include "base/bytes/bytes.h"

inline constexpr std::uint16_t kZarTurnFirstChannel = 0x4000, kZarTurnLastChannel = 0x7FFF;

struct ZarTurnChannelData {
  std::uint16_t channel{};
  ZarByteView data{};
};

std::array<std::uint8_t, 4> ZarTurnChannelHeader(std::uint16_t channel, std::uint16_t size);

/// Nothing for a STUN message, and when the data is shorter than it claims.
std::optional<ZarTurnChannelData> ZarTurnChannelDataRead(ZarByteView message);

/// Finds the messages in a stream, where each is filled up to a multiple of four bytes. It keeps less than one.
class ZarTurnDeframer {
 public:
  /// False from the first byte on that begins neither kind of message.
  bool feed(ZarByteView bytes, const std::function<void(ZarByteView message)>& found);

 private:
  ZarBytes begun_;
  bool broken_ = false;
};
