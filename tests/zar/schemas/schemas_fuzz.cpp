// Any bytes as a document of every type whose element they begin with, and amid a filled document of one of all the
// root types. What is read must not depend on how the text is cut, and must be well-formed when it is written again.
#include <expat.h>

#include <algorithm>
#include <cstdlib>

#include "base/xml/xml.h"
#include "tests/zar/schemas/records.h"
#include "tests/zar/schemas/registry.h"

namespace {

std::vector<const xml::Type*> rootTypes() {
  std::vector<const xml::Type*> types;
  for (const xml::Schema* schema : allSchemas())
    std::copy_if(schema->types.begin(), schema->types.end(), std::back_inserter(types),
                 [](const xml::Type* type) { return !type->element.text.empty(); });
  return types;
}

/// The local name in the first start tag, which may be escaped.
std::string_view rootName(std::string_view text) {
  if (text.starts_with("<?")) text.remove_prefix(std::min(text.find("?>"), text.size()));
  const std::string_view opening = text.find('<') == text.npos ? "&lt;" : "<";
  const auto start = text.find(opening);
  if (start == text.npos) return {};
  text.remove_prefix(start + opening.size());
  text = text.substr(0, text.find_first_of(" \t\r\n/>&"));
  return text.substr(text.find(':') + 1);
}

bool isWellFormed(const std::string& text) {
  XML_Parser parser = XML_ParserCreate(nullptr);
  const bool result = XML_Parse(parser, text.data(), static_cast<int>(text.size()), XML_TRUE) == XML_STATUS_OK;
  XML_ParserFree(parser);
  return result;
}

bool readInPieces(const xml::Type& type, void* record, std::string_view text) {
  const std::size_t piece = 1 + text.size() % 61;
  xml::detail::Reader reader(type);
  reader.begin(record);
  bool complete = false;
  for (std::size_t at = 0; at < text.size(); at += piece)
    complete |= reader.feed(text.substr(at, piece), false) == xml::detail::Reader::Result::complete;
  const auto result = reader.feed("", true);
  return result == xml::detail::Reader::Result::complete ||
         (complete && result == xml::detail::Reader::Result::needsMore);
}

void readAndWrite(const xml::Type& type, std::string_view text) {
  const test::Record whole(type), inPieces(type);
  const bool taken = xml::detail::parse(type, whole.value.get(), text, nullptr);
  const bool takenInPieces = readInPieces(type, inPieces.value.get(), text);
  // A stream knows neither escaped documents nor an end at a NUL.
  if (text.find('<') != text.npos && text.find('\0') == text.npos) {
    if (taken != takenInPieces) std::abort();
    if (taken && !xml::writtenAlike(type, whole.value.get(), inPieces.value.get())) std::abort();
  }
  const std::string again = test::written(type, whole, {});
  if (taken && !isWellFormed(again)) std::abort();
}

/// A filled document of this type with the text before one of its tags, so that the fuzzer needn't guess any names.
std::string amidDocument(const xml::Type& type, std::string_view text, std::size_t dice) {
  const test::Record record(type);
  test::Filler{.round = dice, .sparse = false}.fill(type, record.value.get());
  std::string document = test::written(type, record, {});
  return document.insert(document.rfind('<', dice % document.size()), text);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const auto types = rootTypes();
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  const std::string_view name = rootName(text);
  for (const xml::Type* type : types)
    if (type->element.text == name) readAndWrite(*type, text);

  const std::size_t dice = std::hash<std::string_view>()(text);
  const xml::Type& type = *types[dice % types.size()];
  readAndWrite(type, amidDocument(type, text, dice / types.size()));
  return 0;
}
