// Makes, fills and writes a record of any type, knowing only its tables.
#pragma once

#include <algorithm>
#include <cstring>

#include "base/xml/xml.h"

namespace test {

using xml::Kind;
using xml::Member;
using xml::Type;

inline const void* at(const void* place, std::size_t offset) { return static_cast<const char*>(place) + offset; }
inline void* at(void* place, std::size_t offset) { return static_cast<char*>(place) + offset; }

struct Record {
  explicit Record(const Type& type) : value(type.create(), type.destroy) {}
  std::unique_ptr<void, void (*)(void*)> value;
};

inline std::string written(const Type& type, const Record& record, const xml::WriteOptions& options) {
  std::string text;
  xml::detail::write(type, record.value.get(), text, options);
  return text;
}

/// The value that lies farthest from 0.
template <class Number>
void setExtreme(void* value) {
  using Limits = std::numeric_limits<Number>;
  *static_cast<Number*>(value) = Limits::is_signed ? Limits::min() : Limits::max();
}

// Some types contain themselves: below this depth only what a schema insists on is filled in.
inline constexpr int kFullDepth = 5;

/// Puts something into every member. The round number moves on through the alternatives of choices and enumerations.
struct Filler {
  std::size_t round;
  bool sparse;  // leaves out what may be absent

  void fill(const Type& type, void* record, int depth = 0) const {
    for (const Member& attribute : type.attributes) fillMember(attribute, record, depth);
    for (const Member& member : type.content) fillMember(member, record, depth);
    if (type.text) fillValue(*type.text, at(record, type.text->offset), depth);
  }

 private:
  void fillMember(const Member& member, void* record, int depth) const {
    const bool least = sparse || depth > kFullDepth;
    if (member.within) {
      if (sparse) return;
      const auto present = member.within->holder->values(at(record, member.within->offset));
      record = present.count ? const_cast<void*>(present.first)
                             : member.within->holder->add(at(record, member.within->offset));
    }
    if (least && member.holder && !member.preset && !member.required) return;
    void* place = at(record, member.offset);
    if (!member.holder) return fillValue(member, place, depth);
    const std::uint32_t count = std::max(member.min, least ? 1 : std::min(member.max, 2u));
    for (std::uint32_t i = 0; i < count; ++i) fillValue(member, member.holder->add(place), depth);
  }

  void fillValue(const Member& member, void* value, int depth) const {
    switch (member.kind) {
      case Kind::record:
        return fill(member.type(), value, depth + 1);
      case Kind::choice: {
        const auto& choice = member.choice();
        const std::size_t index = depth > kFullDepth ? 1 : round % choice.alternatives.size() + 1;
        const Member& chosen = choice.alternatives[index - 1];
        void* place = choice.select(choice, value, index);
        if (chosen.kind == Kind::wildcard)
          *static_cast<std::string*>(place) = R"(<extra a="1" xmlns="">&lt;b></extra>)";
        else
          fillValue(chosen, chosen.holder ? chosen.holder->add(place) : place, depth + 1);
        return;
      }
      case Kind::wildcard:
      case Kind::verbatim:
        *static_cast<std::string*>(value) = R"(<x:extra a="&amp;" xmlns:x="urn:other"><x:b>&lt;c></x:b></x:extra>)";
        return;
      case Kind::text:
        *static_cast<std::string*>(value) = "a <\"text\"> & 'more' \xc3\xa9";
        return;
      case Kind::boolean:
        *static_cast<bool*>(value) = round % 2 == 0;
        return;
      case Kind::float64:
        *static_cast<double*>(value) = -0.5;
        return;
      case Kind::bytes:
        *static_cast<std::vector<std::uint8_t>*>(value) = {0, 1, 254, 255};
        return;
      case Kind::enumeration: {
        const auto number = static_cast<std::int32_t>(round % member.names().names.size());
        std::memcpy(value, &number, sizeof number);
        return;
      }
      case Kind::int8:
        return setExtreme<std::int8_t>(value);
      case Kind::int16:
        return setExtreme<std::int16_t>(value);
      case Kind::int32:
        return setExtreme<std::int32_t>(value);
      case Kind::int64:
        return setExtreme<std::int64_t>(value);
      case Kind::uint8:
        return setExtreme<std::uint8_t>(value);
      case Kind::uint16:
        return setExtreme<std::uint16_t>(value);
      case Kind::uint32:
        return setExtreme<std::uint32_t>(value);
      case Kind::uint64:
        return setExtreme<std::uint64_t>(value);
    }
  }
};

}  // namespace test
