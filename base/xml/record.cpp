#include "base/xml/record.h"

#include "base/xml/xml.h"

namespace xml {

void* AnyRecord::select(const Type& type) {
  void* record = type.create();
  record_ = std::shared_ptr<const void>(record, type.destroy);
  type_ = &type;
  return record;
}

bool writtenAlike(const Type& type, const void* a, const void* b) {
  std::string textA, textB;
  detail::write(type, a, textA, {.element = "r"});  // without an element the attributes would be left out
  detail::write(type, b, textB, {.element = "r"});
  return textA == textB;
}

std::size_t anyRecordIndex(const Choice& choice, const void* any) {
  const Type* type = static_cast<const AnyRecord*>(any)->type();
  for (std::size_t i = 0; type && i < choice.alternatives.size(); ++i)
    if (&choice.alternatives[i].type() == type) return i + 1;
  return 0;
}

const void* anyRecordValue(const void* any) { return static_cast<const AnyRecord*>(any)->record(); }

void* anyRecordSelect(const Choice& choice, void* any, std::size_t index) {
  return static_cast<AnyRecord*>(any)->select(choice.alternatives[index - 1].type());
}

namespace detail {
namespace {

/// The alternative that the record's choice holds; null when it holds none.
const Member* chosen(const Type& type, const void* record) {
  for (const Member& member : type.content) {
    if (member.kind != Kind::choice || member.holder || member.within) continue;
    const Choice& choice = member.choice();
    const std::size_t index = choice.index(choice, static_cast<const char*>(record) + member.offset);
    return index == 0 ? nullptr : &choice.alternatives[index - 1];
  }
  return nullptr;
}

}  // namespace

std::string_view chosenName(const Type& type, const void* record) {
  const Member* alternative = chosen(type, record);
  if (!alternative) return "";
  return alternative->kind == Kind::wildcard ? "unparsed" : alternative->name.text;
}

std::uint32_t chosenNumber(const Type& type, const void* record) {
  const Member* alternative = chosen(type, record);
  return alternative ? alternative->number : 0;
}

}  // namespace detail
}  // namespace xml
