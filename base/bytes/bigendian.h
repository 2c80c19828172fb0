// Numbers in network order.
#pragma once

#include <concepts>

#include "base/bytes/bytes.h"

/// The caller has checked that `kSize` bytes are there.
template <std::unsigned_integral Number, std::size_t kSize = sizeof(Number)>
constexpr Number ZarLoadBigEndian(const std::uint8_t* at) {
  Number number = 0;
  for (std::size_t i = 0; i < kSize; ++i) number = static_cast<Number>(number << 8 | at[i]);
  return number;
}

template <std::unsigned_integral Number, std::size_t kSize = sizeof(Number)>
constexpr void ZarStoreBigEndian(std::uint8_t* at, Number number) {
  for (std::size_t i = 0; i < kSize; ++i) at[i] = static_cast<std::uint8_t>(number >> 8 * (kSize - 1 - i));
}

/// Reads from outside input. Past the end it gives zeros and empty views and stays failed, so a parser reads all its
/// fields and asks `ok` once.
class ZarByteReader {
 public:
  explicit ZarByteReader(ZarByteView bytes) : rest_(bytes) {}

  ZarByteView take(std::size_t count) {
    if (count > rest_.size()) {
      ok_ = false;
      return rest_ = {};
    }
    const ZarByteView taken = rest_.first(count);
    rest_ = rest_.subspan(count);
    return taken;
  }

  template <std::unsigned_integral Number, std::size_t kSize = sizeof(Number)>
  Number read() {
    const ZarByteView bytes = take(kSize);
    return bytes.empty() ? 0 : ZarLoadBigEndian<Number, kSize>(bytes.data());
  }
  std::uint8_t u8() { return read<std::uint8_t>(); }
  std::uint16_t u16() { return read<std::uint16_t>(); }
  std::uint32_t u24() { return read<std::uint32_t, 3>(); }
  std::uint32_t u32() { return read<std::uint32_t>(); }
  std::uint64_t u64() { return read<std::uint64_t>(); }

  ZarByteView rest() const { return rest_; }
  bool ok() const { return ok_; }

 private:
  ZarByteView rest_;
  bool ok_ = true;
};

/// Appends to the caller's bytes.
class ZarByteWriter {
 public:
  explicit ZarByteWriter(ZarBytes& out) : out_(out) {}

  template <std::unsigned_integral Number, std::size_t kSize = sizeof(Number)>
  ZarByteWriter& write(Number number) {
    out_.resize(out_.size() + kSize);
    ZarStoreBigEndian<Number, kSize>(out_.data() + out_.size() - kSize, number);
    return *this;
  }
  ZarByteWriter& u8(std::uint8_t number) { return write(number); }
  ZarByteWriter& u16(std::uint16_t number) { return write(number); }
  ZarByteWriter& u24(std::uint32_t number) { return write<std::uint32_t, 3>(number); }
  ZarByteWriter& u32(std::uint32_t number) { return write(number); }
  ZarByteWriter& u64(std::uint64_t number) { return write(number); }

  ZarByteWriter& append(ZarByteView bytes) {
    out_.insert(out_.end(), bytes.begin(), bytes.end());
    return *this;
  }

 private:
  ZarBytes& out_;
};
