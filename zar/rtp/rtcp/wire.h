// The two walkers over a subpacket's list of fields: one reads, the other writes or only measures. A list is written
// once, as `template <class Io> void fields(Io& io, Of<Io, Kind> value)`. Both walkers stay failed once they have
// failed.
#pragma once

#include <algorithm>
#include <concepts>
#include <type_traits>

#include "base/bytes/bigendian.h"

namespace rtcpwire {

template <class Io, class T>
using Of = std::conditional_t<Io::kReads, T&, const T&>;

class Reader {
 public:
  static constexpr bool kReads = true;

  /// `count` is the five-bit field of the header, and `body` what follows the header.
  Reader(std::uint8_t count, ZarByteView body) : count_(count), bytes_(body) {}

  template <std::integral... Number>
  void operator()(Number&... numbers) {
    ((numbers = static_cast<Number>(bytes_.read<std::make_unsigned_t<Number>>())), ...);
  }
  void u24(std::uint32_t& number) { number = bytes_.u24(); }
  void reserved(std::size_t size) { bytes_.take(size); }
  template <class Bytes>
  void take(Bytes& into, std::size_t size) {
    const ZarByteView taken = bytes_.take(size);
    into.resize(taken.size());
    std::ranges::copy(taken, reinterpret_cast<std::uint8_t*>(into.data()));
  }
  void rest(ZarBytes& into) { take(into, left()); }
  void ignoreRest() { reserved(left()); }

  /// The header's field as a value, and as the length of a list.
  void subtype(std::uint8_t& value) { value = count_; }
  template <class T>
  void counted(std::vector<T>& list) {
    list.resize(count_);
    for (T& each : list) fields(*this, each);
  }

  /// A list that fills the rest.
  template <class T>
  void entries(std::vector<T>& list) {
    std::size_t size = 0;
    while (left() > 0) fields(*this, slot(list, size++));
    list.resize(size);
  }

  /// Gives an old element's storage to the one that is read next.
  template <class T>
  static T& slot(std::vector<T>& list, std::size_t index) {
    return index < list.size() ? list[index] : list.emplace_back();
  }

  void require(bool condition) { ok_ &= condition; }
  std::size_t left() const { return bytes_.rest().size(); }
  ZarByteView peek() const { return bytes_.rest(); }
  bool ok() const { return ok_ && bytes_.ok(); }

 private:
  std::uint8_t count_;
  ZarByteReader bytes_;
  bool ok_ = true;
};

class Writer {
 public:
  static constexpr bool kReads = false;

  /// Without a place to write to it measures. A place has room for what was measured.
  explicit Writer(std::uint8_t* at = nullptr) : at_(at) {}

  template <std::integral... Number>
  void operator()(Number... numbers) {
    (put(static_cast<std::make_unsigned_t<Number>>(numbers), sizeof(Number)), ...);
  }
  void u24(std::uint32_t number) { put(number, 3); }
  void put(std::uint64_t number, std::size_t size) {
    for (std::size_t i = 0; at_ && i < size; ++i)
      at_[size_ + i] = static_cast<std::uint8_t>(number >> 8 * (size - 1 - i));
    size_ += size;
  }
  void reserved(std::size_t size) {
    if (at_) std::fill_n(at_ + size_, size, 0);
    size_ += size;
  }
  void rest(ZarByteView bytes) {
    if (at_) std::ranges::copy(bytes, at_ + size_);
    size_ += bytes.size();
  }
  void ignoreRest() { padToWord(); }
  void padToWord() { reserved(-size_ % 4); }

  void subtype(std::size_t value) {
    require(value < 32);
    count_ = static_cast<std::uint8_t>(value);
  }
  template <class T>
  void counted(const std::vector<T>& list) {
    subtype(list.size());
    entries(list);
  }
  template <class T>
  void entries(const std::vector<T>& list) {
    for (const T& each : list) fields(*this, each);
  }

  void require(bool condition) { ok_ &= condition; }
  bool measuring() const { return at_ == nullptr; }
  std::uint8_t count() const { return count_; }
  std::size_t size() const { return size_; }
  bool ok() const { return ok_; }

 private:
  std::uint8_t* at_;
  std::size_t size_ = 0;
  std::uint8_t count_ = 0;
  bool ok_ = true;
};

}  // namespace rtcpwire
