// Any bytes as a document, in two pieces: of every type whose element the text begins with, or else of some type.
#include <algorithm>

#include "base/xml/xml.h"
#include "tests/zar/schemas/registry.h"

namespace {

std::vector<const xml::Type*> rootTypes() {
  std::vector<const xml::Type*> types;
  for (const xml::Schema* schema : allSchemas())
    std::copy_if(schema->types.begin(), schema->types.end(), std::back_inserter(types),
                 [](const xml::Type* type) { return !type->element.text.empty(); });
  return types;
}

void readAndWrite(const xml::Type& type, std::string_view text) {
  const std::unique_ptr<void, void (*)(void*)> record(type.create(), type.destroy);
  xml::detail::Reader reader(type);
  reader.begin(record.get());
  reader.feed(text.substr(0, text.size() / 2), false);
  reader.feed(text.substr(text.size() / 2), true);
  std::string out;
  xml::detail::write(type, record.get(), out, {});
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const auto types = rootTypes();
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  const auto start = std::min(text.find('<'), text.size());
  bool known = false;
  for (const xml::Type* type : types) {
    if (!text.substr(start).substr(0, 1 + type->element.text.size()).ends_with(type->element.text)) continue;
    readAndWrite(*type, text);
    known = true;
  }
  if (!known) readAndWrite(*types[size % types.size()], text);
  return 0;
}
