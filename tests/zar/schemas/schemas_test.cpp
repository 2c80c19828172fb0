// What holds for every record type of every schema: filled in every way, it is written as the schema says, and reads
// back as the same record.
#include <gtest/gtest.h>
#include <libxml/parser.h>
#include <libxml/xmlschemas.h>

#include <cstring>
#include <memory>

#include "base/xml/xml.h"
#include "tests/zar/schemas/records.h"
#include "tests/zar/schemas/registry.h"

namespace test {
namespace {

// Validator reads the prefix attribute of a schema file's root in this namespace, so a file that
// declares another namespace would yield no prefix.
constexpr char kRecordsXmlns[] = "http://ktlite.local/ns/records";

// The deleter is a lambda type without state, so it needs no argument when a pointer is made.
// unique_ptr never calls it on null, so the result of a failed libxml2 call can be held just the
// same.
template <class T, void (*Free)(T*)>
using Owned = std::unique_ptr<T, decltype([](T* p) { Free(p); })>;

// ---- Comparing ----

bool same(const Type& type, const void* a, const void* b);

// Both pointers must point at a T. Nothing checks this here: sameValue picks T by the member's
// kind.
template <class T>
bool equal(const void* a, const void* b) {
  return *static_cast<const T*>(a) == *static_cast<const T*>(b);
}

bool sameValue(const Member& member, const void* a, const void* b);

// Without a holder the member is a single value in place. With one, the holder yields a pointer to
// the first value and a count, and the values are compared pairwise in order, each holder->size
// bytes after the last.
bool sameMember(const Member& member, const void* a, const void* b) {
  if (!member.holder) return sameValue(member, a, b);
  auto [valueA, countA] = member.holder->values(a);
  auto [valueB, countB] = member.holder->values(b);
  // The loop goes by countA alone, so unequal counts must end the comparison first, or it would
  // read past the shorter list.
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
      // Index 0 means that nothing is chosen, so alternatives are counted from 1: index 2 stands
      // for alternatives[1]. Two empty choices are equal, and their values are never looked at.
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
    // The comparison is exact, so a filled number must survive being written as text without
    // losing a digit.
    case Kind::float64:
      return equal<double>(a, b);
    case Kind::bytes:
      return equal<std::vector<std::uint8_t>>(a, b);
    // Integers are compared as bytes, which lets signed and unsigned kinds of one width share a
    // case.
    case Kind::int8:
    case Kind::uint8:
      return std::memcmp(a, b, 1) == 0;
    case Kind::int16:
    case Kind::uint16:
      return std::memcmp(a, b, 2) == 0;
    // This relies on every generated enumeration being four bytes wide.
    case Kind::enumeration:
    case Kind::int32:
    case Kind::uint32:
      return std::memcmp(a, b, 4) == 0;
    case Kind::int64:
    case Kind::uint64:
      return std::memcmp(a, b, 8) == 0;
  }
  // The switch has no default, so a compiler can warn when a new kind is missing above.
  return false;
}

// Compares attributes, then content, then the text if the type has any, and stops at the first
// difference. Records inside records come back here through sameValue.
bool same(const Type& type, const void* a, const void* b) {
  const auto both = [&](const Member& member) {
    const void* recordA = a;
    const void* recordB = b;
    // The offset of a member within a group counts from the group's own record, so that record
    // must be found first. A group that is absent on both sides is equal, and has no record to
    // look into.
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
  // Validation starts at a global element, so types without one could not be checked alone. A
  // small schema made in memory includes the real file and declares an element for each of them.
  explicit Validator(const xml::Schema& schema) {
    const std::string path = std::string(KTLITE_SOURCE_ROOT "/").append(schema.file);
    const Owned<xmlDoc, xmlFreeDoc> file(xmlReadFile(path.c_str(), nullptr, 0));
    xmlNode* root = xmlDocGetRootElement(file.get());
    xmlChar* prefix = xmlGetNsProp(root, BAD_CAST "prefix", BAD_CAST kRecordsXmlns);
    // This must be set before the loop below, since element() cuts off as many characters as the
    // prefix has.
    prefix_ = reinterpret_cast<const char*>(prefix);
    xmlFree(prefix);

    std::string text = R"(<xs:schema xmlns:xs="http://www.w3.org/2001/XMLSchema" xmlns:t=")" +
                       std::string(schema.xmlns) + R"(" targetNamespace=")" + std::string(schema.xmlns) +
                       R"(" elementFormDefault="qualified"><xs:include schemaLocation=")" + path + R"("/>)";
    // Cutting five characters takes "test-" off again and leaves the schema's own type name. With
    // the prefix "Ab", the type "AbItem" gets the element "test-Item" of the type "t:Item".
    for (const Type* type : schema.types)
      if (type->element.text.empty())
        text += "<xs:element name=\"" + element(*type) + "\" type=\"t:" + element(*type).substr(5) + "\"/>";
    text += "</xs:schema>";
    const Owned<xmlSchemaParserCtxt, xmlSchemaFreeParserCtxt> parser(
        xmlSchemaNewMemParserCtxt(text.c_str(), static_cast<int>(text.size())));
    schema_.reset(xmlSchemaParse(parser.get()));
  }

  // False when libxml2 could not make a schema of the text and the file that it includes.
  explicit operator bool() const { return schema_ != nullptr; }

  std::string element(const Type& type) const {
    return type.element.text.empty() ? "test-" + std::string(type.name).substr(prefix_.size())
                                     : std::string(type.element.text);
  }

  // Text that is not well-formed gives no document and is refused before validation. Zero is
  // libxml2's only answer for a valid document; invalid ones and internal errors give other
  // numbers.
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

/// Enough for every alternative of the type's choices and every value of its enumerations.
std::size_t roundsOf(const Type& type) {
  // A type without choices or enumerations still gets two rounds.
  std::size_t rounds = 2;
  for (const auto members : {type.attributes, type.content}) {
    for (const Member& member : members) {
      // The largest count wins, not the product: a choice of 5 and an enumeration of 12 names make
      // 12 rounds. Only the type's own members count, not those of the records it holds.
      if (member.kind == Kind::choice) rounds = std::max(rounds, member.choice().alternatives.size());
      if (member.kind == Kind::enumeration) rounds = std::max(rounds, member.names().names.size());
    }
  }
  return rounds;
}

// Reads into a fresh record, so nothing left from the expected one can hide a member that was not
// read.
testing::AssertionResult readsAs(const Type& type, const std::string& text, const Record& expected) {
  const Record read(type);
  xml::ParseError error;
  if (!xml::detail::parse(type, read.value.get(), text, &error))
    return testing::AssertionFailure() << error.text << " in " << text;
  if (!same(type, expected.value.get(), read.value.get()))
    return testing::AssertionFailure() << "another record comes of " << text;
  return testing::AssertionSuccess();
}

class Schemas : public testing::TestWithParam<const xml::Schema*> {};

TEST_P(Schemas, EveryRecordIsValidAndReadsBack) {
  const Validator validator(*GetParam());
  // Without a schema every document below would be refused, so stop here with one clear failure.
  ASSERT_TRUE(validator);
  for (const Type* type : GetParam()->types) {
    SCOPED_TRACE(type->name);
    const std::string element = validator.element(*type);
    // A record as it is made may lack elements that its schema wants; only a schema that minds may refuse it.
    const std::string empty = written(*type, Record(*type), {.element = element});
    EXPECT_TRUE(xml::detail::parse(*type, Record(*type).value.get(), empty, nullptr) || type->complete) << empty;

    for (std::size_t round = 0; round < roundsOf(*type); ++round) {
      for (const bool sparse : {true, false}) {
        const Record record(*type);
        Filler{round, sparse}.fill(*type, record.value.get());
        // The element must be the one that the validator declared, or a type without its own would
        // be written under a name that the schema lacks.
        const std::string text = written(*type, record, {.element = element});
        ASSERT_TRUE(validator.accepts(text)) << text;
        ASSERT_TRUE(readsAs(*type, text, record));
        // Short names are not in the schema.
        ASSERT_TRUE(readsAs(*type, written(*type, record, {.shortNames = true, .element = element}), record));
      }
    }
  }
}

INSTANTIATE_TEST_SUITE_P(All, Schemas, testing::ValuesIn(allSchemas().begin(), allSchemas().end()),
                         [](const auto& schema) {
                           // Test names may hold only letters, digits and underscores, so
                           // "a/b.xsd" becomes "a_b_xsd". Two files whose names differ only in
                           // other characters would clash.
                           std::string name(schema.param->file);
                           std::replace_if(
                               name.begin(), name.end(), [](char c) { return !std::isalnum(c); }, '_');
                           return name;
                         });

}  // namespace
}  // namespace test
