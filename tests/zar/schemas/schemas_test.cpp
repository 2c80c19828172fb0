// What holds for every record type of every schema: filled in every way, it is written as the schema says, and reads
// back as the same record.
#include <gtest/gtest.h>
#include <libxml/parser.h>
#include <libxml/xmlschemas.h>

#include <cstring>
#include <memory>

#include "base/xml/xml.h"
#include "tests/zar/schemas/registry.h"

namespace {

using xml::Kind;
using xml::Member;
using xml::Type;

constexpr char kRecordsXmlns[] = "http://ktlite.local/ns/records";

template <class T, void (*Free)(T*)>
using Owned = std::unique_ptr<T, decltype([](T* p) { Free(p); })>;

const void* at(const void* place, std::size_t offset) { return static_cast<const char*>(place) + offset; }
void* at(void* place, std::size_t offset) { return static_cast<char*>(place) + offset; }

// ---- Filling ----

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
    // Some types contain themselves.
    const bool leaveOut = (sparse || depth > 5) && member.holder && !member.preset && !member.required;
    if (member.within) {
      if (sparse) return;
      const auto present = member.within->holder->values(at(record, member.within->offset));
      record = present.count ? const_cast<void*>(present.first)
                             : member.within->holder->add(at(record, member.within->offset));
    }
    if (leaveOut) return;
    void* place = at(record, member.offset);
    if (!member.holder) return fillValue(member, place, depth);
    const int count = member.kind == Kind::choice || (member.max > 1 && !sparse && depth <= 5) ? 2 : 1;
    if (member.kind == Kind::record && member.max > 1 && depth > 8) return;
    for (int i = 0; i < count; ++i) fillValue(member, member.holder->add(place), depth);
  }

  void fillValue(const Member& member, void* value, int depth) const {
    switch (member.kind) {
      case Kind::record:
        return fill(member.type(), value, depth + 1);
      case Kind::choice: {
        const auto& choice = member.choice();
        const std::size_t index = depth > 5 ? 1 : round % choice.alternatives.size() + 1;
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
        *static_cast<std::int8_t*>(value) = -128;
        return;
      case Kind::int16:
        *static_cast<std::int16_t*>(value) = -32768;
        return;
      case Kind::int32:
        *static_cast<std::int32_t*>(value) = std::numeric_limits<std::int32_t>::min();
        return;
      case Kind::int64:
        *static_cast<std::int64_t*>(value) = std::numeric_limits<std::int64_t>::min();
        return;
      case Kind::uint8:
        *static_cast<std::uint8_t*>(value) = 255;
        return;
      case Kind::uint16:
        *static_cast<std::uint16_t*>(value) = 65535;
        return;
      case Kind::uint32:
        *static_cast<std::uint32_t*>(value) = 4294967295;
        return;
      case Kind::uint64:
        *static_cast<std::uint64_t*>(value) = std::numeric_limits<std::uint64_t>::max();
        return;
    }
  }
};

// ---- Comparing ----

bool same(const Type& type, const void* a, const void* b);

template <class T>
bool equal(const void* a, const void* b) {
  return *static_cast<const T*>(a) == *static_cast<const T*>(b);
}

bool sameValue(const Member& member, const void* a, const void* b);

bool sameMember(const Member& member, const void* a, const void* b) {
  if (!member.holder) return sameValue(member, a, b);
  auto [valueA, countA] = member.holder->values(a);
  auto [valueB, countB] = member.holder->values(b);
  bool result = countA == countB;
  for (std::size_t i = 0; result && i < countA; ++i)
    result = sameValue(member, at(valueA, i * member.holder->size), at(valueB, i * member.holder->size));
  return result;
}

bool sameValue(const Member& member, const void* a, const void* b) {
  switch (member.kind) {
    case Kind::record:
      return same(member.type(), a, b);
    case Kind::choice: {
      const auto& choice = member.choice();
      const auto index = choice.index(choice, a);
      return index == choice.index(choice, b) &&
             (index == 0 || sameMember(choice.alternatives[index - 1], choice.value(a), choice.value(b)));
    }
    case Kind::text:
    case Kind::verbatim:
    case Kind::wildcard:
      return equal<std::string>(a, b);
    case Kind::boolean:
      return equal<bool>(a, b);
    case Kind::float64:
      return equal<double>(a, b);
    case Kind::bytes:
      return equal<std::vector<std::uint8_t>>(a, b);
    case Kind::int8:
    case Kind::uint8:
      return std::memcmp(a, b, 1) == 0;
    case Kind::int16:
    case Kind::uint16:
      return std::memcmp(a, b, 2) == 0;
    case Kind::enumeration:
    case Kind::int32:
    case Kind::uint32:
      return std::memcmp(a, b, 4) == 0;
    case Kind::int64:
    case Kind::uint64:
      return std::memcmp(a, b, 8) == 0;
  }
  return false;
}

bool same(const Type& type, const void* a, const void* b) {
  const auto both = [&](const Member& member) {
    const void* recordA = a;
    const void* recordB = b;
    if (member.within) {
      const auto groupA = member.within->holder->values(at(a, member.within->offset));
      const auto groupB = member.within->holder->values(at(b, member.within->offset));
      if (groupA.count != groupB.count) return false;
      if (groupA.count == 0) return true;
      recordA = groupA.first;
      recordB = groupB.first;
    }
    return sameMember(member, at(recordA, member.offset), at(recordB, member.offset));
  };
  return std::all_of(type.attributes.begin(), type.attributes.end(), both) &&
         std::all_of(type.content.begin(), type.content.end(), both) && (!type.text || both(*type.text));
}

// ---- Validating ----

/// One family's schema as libxml2 sees it, with an element for every type that has none.
class Validator {
 public:
  explicit Validator(const xml::Schema& schema) {
    const std::string path = std::string(KTLITE_SOURCE_ROOT "/").append(schema.file);
    const Owned<xmlDoc, xmlFreeDoc> file(xmlReadFile(path.c_str(), nullptr, 0));
    xmlNode* root = xmlDocGetRootElement(file.get());
    xmlChar* prefix = xmlGetNsProp(root, BAD_CAST "prefix", BAD_CAST kRecordsXmlns);
    prefix_ = reinterpret_cast<const char*>(prefix);
    xmlFree(prefix);

    std::string text = R"(<xs:schema xmlns:xs="http://www.w3.org/2001/XMLSchema" xmlns:t=")" +
                       std::string(schema.xmlns) + R"(" targetNamespace=")" + std::string(schema.xmlns) +
                       R"(" elementFormDefault="qualified"><xs:include schemaLocation=")" + path + R"("/>)";
    for (const Type* type : schema.types)
      if (type->element.text.empty())
        text += "<xs:element name=\"" + element(*type) + "\" type=\"t:" + element(*type).substr(5) + "\"/>";
    text += "</xs:schema>";
    const Owned<xmlSchemaParserCtxt, xmlSchemaFreeParserCtxt> parser(
        xmlSchemaNewMemParserCtxt(text.c_str(), static_cast<int>(text.size())));
    schema_.reset(xmlSchemaParse(parser.get()));
  }

  explicit operator bool() const { return schema_ != nullptr; }

  std::string element(const Type& type) const {
    return type.element.text.empty() ? "test-" + std::string(type.name).substr(prefix_.size())
                                     : std::string(type.element.text);
  }

  bool accepts(const std::string& text) const {
    const Owned<xmlDoc, xmlFreeDoc> document(
        xmlReadMemory(text.c_str(), static_cast<int>(text.size()), nullptr, nullptr, 0));
    const Owned<xmlSchemaValidCtxt, xmlSchemaFreeValidCtxt> context(xmlSchemaNewValidCtxt(schema_.get()));
    return document && xmlSchemaValidateDoc(context.get(), document.get()) == 0;
  }

 private:
  std::string prefix_;
  Owned<xmlSchema, xmlSchemaFree> schema_;
};

// ---- The test ----

struct Record {
  explicit Record(const Type& type) : value(type.create(), type.destroy) {}
  std::unique_ptr<void, void (*)(void*)> value;
};

std::size_t roundsOf(const Type& type) {
  std::size_t rounds = 2;
  for (const Member& member : type.content)
    if (member.kind == Kind::choice) rounds = std::max(rounds, member.choice().alternatives.size());
  return rounds;
}

class Schemas : public testing::TestWithParam<const xml::Schema*> {};

TEST_P(Schemas, EveryRecordIsValidAndReadsBack) {
  const Validator validator(*GetParam());
  ASSERT_TRUE(validator);
  for (const Type* type : GetParam()->types) {
    SCOPED_TRACE(type->name);
    const std::string element = validator.element(*type);
    for (std::size_t round = 0; round < 3 * roundsOf(*type); ++round) {
      const bool empty = round == 0, sparse = round % 3 == 1;
      const Record written(*type);
      if (!empty) Filler{round / 3, sparse}.fill(*type, written.value.get());
      for (const bool shortNames : {false, true}) {
        std::string text;
        xml::detail::write(*type, written.value.get(), text, {.shortNames = shortNames, .element = element});
        // A record as it is made may lack elements that its schema wants, and short names are not in the schema.
        ASSERT_TRUE(empty || shortNames || validator.accepts(text)) << text;
        const Record read(*type);
        xml::detail::Reader reader(*type);
        reader.begin(read.value.get());
        const bool complete = reader.feed(text, true) == xml::detail::Reader::Result::complete;
        ASSERT_TRUE(complete || (empty && type->complete)) << reader.error().text << text;
        ASSERT_TRUE(empty || same(*type, written.value.get(), read.value.get())) << text;
      }
    }
  }
}

INSTANTIATE_TEST_SUITE_P(All, Schemas, testing::ValuesIn(allSchemas().begin(), allSchemas().end()),
                         [](const auto& schema) {
                           std::string name(schema.param->file);
                           std::replace_if(
                               name.begin(), name.end(), [](char c) { return !std::isalnum(c); }, '_');
                           return name;
                         });

}  // namespace
