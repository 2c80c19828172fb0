// What the generated code says about a record: constant tables that the one writer and the one parser walk. Callers
// never need this file; they include the generated header of their schema and base/xml/xml.h.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

namespace xml {

struct Type;

/// What a member holds, which decides how it is written and read.
enum class Kind : std::uint8_t {
  text,
  verbatim,  // the markup inside an element, kept and written as it is
  boolean,
  int8,
  int16,
  int32,
  int64,
  uint8,
  uint16,
  uint32,
  uint64,
  float64,
  bytes,  // base64 between the tags
  enumeration,
  record,
  choice,
  wildcard,  // any element, kept with its own tags
};

inline constexpr std::uint32_t kUnbounded = std::numeric_limits<std::uint32_t>::max();

/// A number that tells most names apart without looking at all of their letters.
constexpr std::uint32_t nameKey(std::string_view name) {
  if (name.empty()) return 0;
  const auto letter = [&](std::size_t at) { return static_cast<std::uint32_t>(static_cast<unsigned char>(name[at])); };
  return static_cast<std::uint32_t>(name.size()) << 24 ^ letter(0) << 16 ^ letter(name.size() / 2) << 8 ^
         letter(name.size() - 1);
}

/// The name of an element or attribute, made for being compared often.
struct Name {
  std::string_view text;
  std::uint32_t key = 0;

  constexpr Name() = default;
  constexpr Name(const char* name) : text(name), key(nameKey(text)) {}
  constexpr explicit Name(std::string_view name) : text(name), key(nameKey(name)) {}

  friend constexpr bool operator==(const Name& a, const Name& b) { return a.key == b.key && a.text == b.text; }
};

/// The texts of an enumeration whose values are 0, 1, 2 and so on.
struct Enumeration {
  std::span<const std::string_view> names;
  std::int32_t unknown = 0;  // the value of an unknown text; -1: no value at all

  constexpr std::string_view text(std::int32_t value) const {
    return value >= 0 && static_cast<std::size_t>(value) < names.size() ? names[static_cast<std::size_t>(value)]
                                                                        : std::string_view("ERROR!");
  }
  constexpr std::optional<std::int32_t> find(std::string_view text) const {
    for (std::size_t i = 0; i < names.size(); ++i)
      if (names[i] == text) return static_cast<std::int32_t>(i);
    return std::nullopt;
  }
  /// The value that an arriving text stands for.
  constexpr std::int32_t read(std::string_view text) const { return find(text).value_or(unknown); }
};

/// The values that a member holds, side by side.
struct Values {
  const void* first;
  std::size_t count;
};

/// How to reach the values of a member that isn't simply a value itself.
struct Holder {
  Values (*values)(const void* member);
  void* (*add)(void* member);  // makes one more value (or the only one) and gives its place
  void (*clear)(void* member);
  std::size_t size;  // of one value
};

template <class T>
inline constexpr Holder kOptional{
    [](const void* member) {
      const auto& value = *static_cast<const std::optional<T>*>(member);
      return value ? Values{&*value, 1} : Values{nullptr, 0};
    },
    [](void* member) -> void* { return &static_cast<std::optional<T>*>(member)->emplace(); },
    [](void* member) { static_cast<std::optional<T>*>(member)->reset(); }, sizeof(T)};

template <class T>
inline constexpr Holder kList{
    [](const void* member) {
      const auto& list = *static_cast<const std::vector<T>*>(member);
      return Values{list.data(), list.size()};
    },
    [](void* member) -> void* { return &static_cast<std::vector<T>*>(member)->emplace_back(); },
    [](void* member) { static_cast<std::vector<T>*>(member)->clear(); }, sizeof(T)};

struct Member;

/// One of several elements, held as a std::variant whose first alternative means that there is none, or as an
/// AnyRecord. The first alternative has the index 1.
struct Choice {
  std::span<const Member> alternatives;
  std::size_t (*index)(const Choice& choice, const void* variant);
  const void* (*value)(const void* variant);                                // of the alternative that is held
  void* (*select)(const Choice& choice, void* variant, std::size_t index);  // makes a new value of that alternative
};

/// An element, an attribute, a choice or the place for unknown elements within a record.
struct Member {
  Name name{};
  Name shortName{};  // the long one where there is no short one
  std::string_view xmlns{};
  Kind kind = Kind::text;
  bool qualified = false;  // whether the namespace of an arriving element matters
  bool required = false;
  std::uint32_t number = 0;  // of an alternative: see chosenNumber
  std::uint32_t offset = 0;
  std::uint32_t min = 1;  // the fewest values of a list that has any
  std::uint32_t max = 1;
  const Holder* holder = nullptr;  // null: the value itself lies at the offset
  const void* detail = nullptr;    // a Type, Enumeration or Choice, as the kind says
  const char* preset = nullptr;    // attribute: its value when it is missing from a parsed element
  const Member* within = nullptr;  // the optional run of elements, without an element of its own, that this is part of

  const Type& type() const { return *static_cast<const Type*>(detail); }
  const Enumeration& names() const { return *static_cast<const Enumeration*>(detail); }
  const Choice& choice() const { return *static_cast<const Choice*>(detail); }
};

/// All that the writer and the parser know about one kind of record.
struct Type {
  const char* name;
  std::string_view xmlns;
  Name element;  // its own element, where the schema declares one
  bool qualified;
  bool recovers;      // a document with a misfit is read as far as it fits, instead of being refused
  bool complete;      // a document without one of its required elements is refused
  bool maybeEscaped;  // a text without any "<" is a document whose markup is escaped
  bool anyOrder;      // the elements may arrive in any order
  std::span<const Member> attributes;
  std::span<const Member> content;
  const Member* text;  // the member that takes the character data of the element itself
  void* (*create)();
  void (*destroy)(void* record);
};

/// The record types of one schema file.
struct Schema {
  std::string_view file;  // from the root of the repository
  std::string_view xmlns;
  std::span<const Type* const> types;
};

/// Whether two records of this type are written alike; for those that can't compare their members.
bool writtenAlike(const Type& type, const void* a, const void* b);

/// Whether a record is of one of the listed types.
template <class Record, class... Listed>
concept OneOf = std::max({std::is_same_v<Record, Listed>...});

/// A record of whichever type; for a choice that admits so many that a std::variant would take minutes to compile.
/// Each such choice derives a type from this one that can be made from its own alternatives only. Copies share the
/// record, which nobody can change any more.
class AnyRecord {
 public:
  AnyRecord() = default;

  const Type* type() const { return type_; }
  const void* record() const { return record_.get(); }
  explicit operator bool() const { return type_ != nullptr; }

  /// Null when it holds another type, or nothing.
  template <class Record>
  const Record* get() const {
    return type_ == &Record::xmlType ? static_cast<const Record*>(record_.get()) : nullptr;
  }

  /// Starts a new record and gives its place, for the parser.
  void* select(const Type& type);

  friend bool operator==(const AnyRecord& a, const AnyRecord& b) {
    return a.type_ == b.type_ && (a.record_ == b.record_ || writtenAlike(*a.type_, a.record(), b.record()));
  }

 protected:
  template <class Record>
  AnyRecord(std::in_place_t, Record record)
      : type_(&Record::xmlType), record_(std::make_shared<const Record>(std::move(record))) {}

 private:
  const Type* type_ = nullptr;
  std::shared_ptr<const void> record_;
};

// ---- What the generated tables are built from ----

template <class T>
void* createRecord() {
  return new T();
}
template <class T>
void destroyRecord(void* record) {
  delete static_cast<T*>(record);
}

template <class Variant>
std::size_t variantIndex(const Choice&, const void* variant) {
  return static_cast<const Variant*>(variant)->index();
}

template <class Variant>
const void* variantValue(const void* variant) {
  return std::visit([](const auto& value) -> const void* { return &value; }, *static_cast<const Variant*>(variant));
}

template <class Variant, std::size_t Index>
void* variantEmplace(void* variant) {
  return &static_cast<Variant*>(variant)->template emplace<Index>();
}

template <class Variant, std::size_t... Index>
void* variantSelect(const Choice&, void* variant, std::size_t index) {
  static constexpr void* (*kEmplace[])(void*) = {variantEmplace<Variant, Index>...};
  return kEmplace[index](variant);
}

template <class Variant, std::size_t... Index>
constexpr Choice variantChoice(std::span<const Member> alternatives, std::index_sequence<Index...>) {
  return {alternatives, variantIndex<Variant>, variantValue<Variant>, variantSelect<Variant, Index...>};
}

template <class Variant>
constexpr Choice choiceOf(std::span<const Member> alternatives) {
  return variantChoice<Variant>(alternatives, std::make_index_sequence<std::variant_size_v<Variant>>());
}

std::size_t anyRecordIndex(const Choice& choice, const void* any);
const void* anyRecordValue(const void* any);
void* anyRecordSelect(const Choice& choice, void* any, std::size_t index);

template <>
constexpr Choice choiceOf<AnyRecord>(std::span<const Member> alternatives) {
  return {alternatives, anyRecordIndex, anyRecordValue, anyRecordSelect};
}

}  // namespace xml
