// Reads JSON into plain records. A record has one row per member: { member, key path, reader }. Include this header in
// source files only; a header that passes JSON on needs no more than `namespace picojson { class value; }`.
//
//   struct Room { std::string id; int seats = 0; std::optional<std::string> pin; int role = 2; };
//
//   template <>
//   constexpr auto ovra5::json::rows<Room> = std::tuple(      // at global scope, before the first read of a Room
//       row(&Room::id,    "room_info/room_id"),                // must be there and be a string
//       row(&Room::seats, "room_info/max_seat", numericText),  // the string "10"
//       row(&Room::pin,   "pin_cd", optional),
//       row(&Room::role,  "role", ifFits(words({{"Staff", 1}, {"User", 2}}, 2))));
//
//   Room room;
//   json::read(room, value);   // rows run in order; the first that fails throws
//
// A reader is a conversion (by the member's type, or text, numericText, words, …) inside a rule for presence:
//   required(c)    what a conversion means on its own: the key must be there with the right JSON type
//   present(c)     the key must be there, for conversions that take any type: null is text's "null", absence an error
//   ifPresent(c)   an absent key leaves the member as it is; a present one (null included) must have the right type
//   ifFits(c)      anything of another JSON type, or nothing at all, leaves the member as it is
//   optional       for std::optional and boost::optional members: absent or null empties the member
// The defaults are the record's own member initialisers.
//
// In a path "/" goes into an object, which must exist. "outer?/inner" takes an absent outer object for an absent
// member.
#pragma once

#include <picojson.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/json/parse.h"

namespace ovra5::json {

using value = picojson::value;

/// The rows of a record type; specialised beside the record's reader.
template <class Record>
inline constexpr auto rows = nullptr;

/// Runs the record's rows in order. The first that fails throws; what was read before it stays.
template <class Record>
void read(Record& record, const value& from);

/// The value at `path`, or null when its last key is absent. Throws picojson's "is<object>()" where the path leads
/// through something that is not an object.
const value* find(const value& from, std::string_view path);

/// Towards zero; a number outside the range of the type becomes its nearest limit.
template <class Integer>
Integer truncate(double number) {
  constexpr auto lowest = std::numeric_limits<Integer>::min(), highest = std::numeric_limits<Integer>::max();
  const double whole = std::trunc(number);
  if (whole <= static_cast<double>(lowest)) return lowest;
  if (whole >= static_cast<double>(highest)) return highest;
  return static_cast<Integer>(whole);
}

// The text rules that several records share.
std::optional<std::int64_t> digitsValue(std::string_view text);    ///< decimal digits only; the empty text is 0
std::optional<std::int64_t> leadingNumber(std::string_view text);  ///< "-30 s" is -30; nothing without a digit or "-"
std::uint32_t hexValue(std::string_view text);  ///< "0x1F" or "1f", the last eight digits; else std::bad_cast
std::int64_t integerValue(std::string_view text, std::int64_t lowest, std::int64_t highest);  ///< else std::bad_cast
double numberValue(std::string_view text);                                                    ///< else std::bad_cast

// ---- conversions ----------------------------------------------------------------------------------------------------

// A conversion has two operations: `fits<T>(from)` tells whether the JSON type is the one that it takes for a member of
// type T, and `convert(to, from)` fills the member or throws.

template <class T>
inline constexpr bool isRecord = !std::is_same_v<std::remove_cv_t<decltype(rows<T>)>, std::nullptr_t>;
template <class T>
inline constexpr bool isVector = false;
template <class T, class A>
inline constexpr bool isVector<std::vector<T, A>> = !std::is_same_v<T, value>;

/// By the member's type: string, bool, number (truncated), picojson::object, ::array and ::value, a record with rows,
/// or a vector of any of these.
struct Plain {
  template <class T>
  static bool fits(const value& from) {
    if constexpr (std::is_same_v<T, value>)
      return true;
    else if constexpr (isVector<T>)
      return from.is<picojson::array>();
    else if constexpr (isRecord<T>)
      return from.is<picojson::object>();
    else if constexpr (std::is_same_v<T, bool> || !std::is_arithmetic_v<T>)
      return from.is<T>();
    else
      return from.is<double>();
  }
  template <class T>
  static void convert(T& to, const value& from) {
    if constexpr (std::is_same_v<T, value>) {
      to = from;
    } else if constexpr (isVector<T>) {
      const auto& elements = from.get<picojson::array>();
      to.clear();
      to.reserve(elements.size());
      for (const auto& element : elements) convert(to.emplace_back(), element);
    } else if constexpr (isRecord<T>) {
      json::read(to, from);
    } else if constexpr (std::is_same_v<T, bool> || !std::is_arithmetic_v<T>) {
      to = from.get<T>();
    } else if constexpr (std::is_floating_point_v<T>) {
      to = static_cast<T>(from.get<double>());
    } else {
      to = truncate<T>(from.get<double>());
    }
  }
};

// What `fits` says for a conversion that takes any JSON type, or one.
struct AnyType {
  template <class>
  static bool fits(const value&) {
    return true;
  }
};
template <class From>
struct Only {
  template <class>
  static bool fits(const value& from) {
    return from.is<From>();
  }
};

/// A conversion out of one function from JSON type `From`.
template <class From, auto function>
struct Using : Only<From> {
  static void convert(auto& to, const value& from) { function(to, from.get<From>()); }
};

struct Text : AnyType {
  static void convert(std::string& to, const value& from) { to = from.to_str(); }
};
struct Truth : AnyType {
  static void convert(bool& to, const value& from) { to = from.is<std::string>() && from.get<std::string>() == "true"; }
};
struct NumericText : Only<std::string> {
  template <class T>
  static void convert(T& to, const value& from) {
    using Range = std::numeric_limits<T>;
    to = static_cast<T>(integerValue(from.get<std::string>(), Range::min(), Range::max()));
  }
};
struct NumberOrText {
  template <class>
  static bool fits(const value& from) {
    return from.is<double>() || from.is<std::string>();
  }
  template <class T>
  static void convert(T& to, const value& from) {
    to = truncate<T>(from.is<std::string>() ? numberValue(from.get<std::string>()) : from.get<double>());
  }
};

template <std::size_t N>
struct Words : Only<std::string> {
  constexpr Words(const std::pair<std::string_view, int> (&table)[N], int other)
      : table(std::to_array(table)), other(other) {}
  template <class T>
  void convert(T& to, const value& from) const {
    const std::string_view text = from.get<std::string>();
    const auto found = std::find_if(table.begin(), table.end(), [&](const auto& entry) { return entry.first == text; });
    to = static_cast<T>(found == table.end() ? other : found->second);
  }
  std::array<std::pair<std::string_view, int>, N> table;
  int other;
};

struct ListOf : AnyType {
  constexpr explicit ListOf(std::string_view inner) : inner(inner) {}
  void convert(auto& to, const value& from) const {
    Plain::convert(to, from.is<picojson::array>() ? from : from.get(std::string(inner)));
  }
  std::string_view inner;
};

/// What picojson writes for the value: "true", "12", "null" (also for an absent key), "object".
inline constexpr Text text;
/// True for the string "true" and for nothing else.
inline constexpr Truth truth;
/// A string that holds a decimal integer within the member's range.
inline constexpr NumericText numericText;
/// A number, or a string that holds one; truncated.
inline constexpr NumberOrText numberOrText;
/// A string of decimal digits; 0 for any other string.
inline constexpr Using<std::string, [](auto& to, const std::string& from) { to = digitsValue(from).value_or(0); }>
    digits;
/// A string that begins with a signed number; 0 for any other string.
inline constexpr Using<std::string, [](auto& to, const std::string& from) { to = leadingNumber(from).value_or(0); }>
    signedDigits;
/// A string with a hexadecimal word.
inline constexpr Using<std::string, [](auto& to, const std::string& from) { to = hexValue(from); }> hexBits;

/// A string looked up in a table; `other` stands for every word that is not in it.
template <std::size_t N>
constexpr Words<N> words(const std::pair<std::string_view, int> (&table)[N], int other) {
  return {table, other};
}

/// An array, or an object that holds it under `inner`.
constexpr ListOf listOf(std::string_view inner) { return ListOf(inner); }

// ---- presence -------------------------------------------------------------------------------------------------------

// The rules that the top of this file explains. Each is called with the member and with what `find` found.

template <class Conversion>
struct Required {
  Conversion conversion;
  template <class T>
  void operator()(T& to, const value* found) const {
    static const value null;
    conversion.convert(to, found ? *found : null);
  }
};
template <class Conversion>
struct Present {
  Conversion conversion;
  template <class T>
  void operator()(T& to, const value* found) const {
    if (!found) throw std::runtime_error("a required key is missing");
    conversion.convert(to, *found);
  }
};
template <class Conversion>
struct IfPresent {
  Conversion conversion;
  template <class T>
  void operator()(T& to, const value* found) const {
    if (found) conversion.convert(to, *found);
  }
};
template <class Conversion>
struct IfFits {
  Conversion conversion;
  template <class T>
  void operator()(T& to, const value* found) const {
    if (found && conversion.template fits<T>(*found)) conversion.convert(to, *found);
  }
};
struct Optional {
  template <class T>
  void operator()(T& to, const value* found) const {
    to = T();
    if (found && !found->is<picojson::null>()) {
      typename T::value_type content{};
      Plain::convert(content, *found);
      to = std::move(content);
    }
  }
};

template <class Conversion = Plain>
constexpr Required<Conversion> required(Conversion conversion = {}) {
  return {conversion};
}
template <class Conversion = Plain>
constexpr Present<Conversion> present(Conversion conversion = {}) {
  return {conversion};
}
template <class Conversion = Plain>
constexpr IfPresent<Conversion> ifPresent(Conversion conversion = {}) {
  return {conversion};
}
template <class Conversion = Plain>
constexpr IfFits<Conversion> ifFits(Conversion conversion = {}) {
  return {conversion};
}
inline constexpr Optional optional;

// ---- rows -----------------------------------------------------------------------------------------------------------

template <class Owner, class Member, class Reader>
struct Row {
  Member Owner::*member;
  std::string_view path;
  Reader reader;
  void operator()(Owner& record, const value& from) const { reader(record.*member, find(from, path)); }
};

/// `reader` is a rule for presence, or a bare conversion, which then is required.
template <class Owner, class Member, class Reader = Plain>
constexpr auto row(Member Owner::*member, std::string_view path, Reader reader = {}) {
  if constexpr (requires(Member & to, const value* found) { reader(to, found); }) {
    return Row<Owner, Member, Reader>{member, path, reader};
  } else {
    return Row<Owner, Member, Required<Reader>>{member, path, {reader}};
  }
}

/// One value by the rules of a row: `get<std::string>(message, "data/token")`.
template <class T, class Reader = Plain>
T get(const value& from, std::string_view path, Reader reader = {}) {
  struct Single {
    T content{};
  } single;
  row(&Single::content, path, reader)(single, from);
  return std::move(single.content);
}

/// For what depends on several members: `custom([](Record& record, const json::value& from) { … })`.
template <class Function>
constexpr Function custom(Function function) {
  return function;
}

template <class Record>
void read(Record& record, const value& from) {
  static_assert(isRecord<Record>, "json::rows<Record> must be specialised before the record is read");
  std::apply([&](const auto&... row) { (row(record, from), ...); }, rows<Record>);
}

}  // namespace ovra5::json
