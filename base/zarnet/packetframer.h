// The frames in which packets travel over a byte stream.
//
//   0  1  2  3             4 … 7               8 …
//   4C 4D 00 continuation  length, big-endian  payload
//
// Continuation 01: the packet goes on in the next frame; 00: it ends with this one.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

inline constexpr std::size_t kZarFrameHeaderSize = 8;

/// The header of a packet that travels in one frame.
constexpr std::array<char, kZarFrameHeaderSize> ZarFrameHeader(std::uint32_t length) {
  return {0x4C,
          0x4D,
          0,
          0,
          static_cast<char>(length >> 24),
          static_cast<char>(length >> 16),
          static_cast<char>(length >> 8),
          static_cast<char>(length)};
}

/// Takes frames apart as their bytes arrive. Payload is handed on at once and never kept, so a frame may claim any
/// length.
class ZarPacketFramer {
 public:
  /// Calls `payload(std::string_view run, bool last)` for every run of payload; `last` ends the packet. False from the
  /// first malformed header on: where the next frame would begin can't be known, so the rest of the stream is lost.
  template <class Payload>
  bool feed(std::string_view data, Payload&& payload) {
    while (!data.empty() && !broken_) {
      if (remaining_ > 0) {
        const auto run = data.substr(0, remaining_);
        remaining_ -= static_cast<std::uint32_t>(run.size());
        data.remove_prefix(run.size());
        payload(run, remaining_ == 0 && ends_);
      } else {
        header_[filled_++] = static_cast<std::uint8_t>(data.front());
        data.remove_prefix(1);
        if (filled_ == header_.size()) readHeader();
      }
    }
    return !broken_;
  }

 private:
  void readHeader() {
    filled_ = 0;
    broken_ = header_[0] != 0x4C || header_[1] != 0x4D || header_[2] != 0 || header_[3] > 1;
    ends_ = header_[3] == 0;
    remaining_ =
        std::uint32_t{header_[4]} << 24 | std::uint32_t{header_[5]} << 16 | std::uint32_t{header_[6]} << 8 | header_[7];
  }

  std::array<std::uint8_t, kZarFrameHeaderSize> header_{};
  std::size_t filled_ = 0;
  std::uint32_t remaining_ = 0;
  bool ends_ = false;
  bool broken_ = false;
};

/// Gathers whole packets.
class ZarPacketCollector {
 public:
  explicit ZarPacketCollector(std::size_t largest) : largest_(largest) {}

  /// Calls `packet(std::string_view)` for each one that is complete; one that lies within `data` is not copied. False
  /// from the first malformed header or packet above the limit on.
  template <class Packet>
  bool feed(std::string_view data, Packet&& packet) {
    const bool isFramed = framer_.feed(data, [&](std::string_view run, bool last) {
      isTooLarge_ = isTooLarge_ || run.size() > largest_ - begun_.size();
      if (isTooLarge_) return;
      if (last && begun_.empty()) return static_cast<void>(packet(run));
      begun_ += run;
      if (last) packet(std::string_view(std::exchange(begun_, {})));
    });
    return isFramed && !isTooLarge_;
  }

 private:
  const std::size_t largest_;
  ZarPacketFramer framer_;
  std::string begun_;
  bool isTooLarge_ = false;
};
