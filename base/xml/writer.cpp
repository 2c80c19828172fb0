#include "base/xml/value.h"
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

class Writer {
 public:
  Writer(std::string& out, bool shortNames) : out_(out), shortNames_(shortNames) {}

  /// `xmlns` is the default namespace in effect around the element.
  void element(const Type& type, const void* record, std::string_view name, std::string_view declare,
               std::string_view xmlns) {
    if (!name.empty()) {
      open(name, declare);
      for (const Member& attribute : type.attributes) writeAttribute(attribute, record);
      out_ += '>';
    }
    for (const Member& member : type.content) writeMember(member, record, xmlns);
    if (type.text) appendValue(out_, *type.text, at(record, type.text->offset));
    if (!name.empty()) close(name);
  }

 private:
  static const void* at(const void* record, std::size_t offset) { return static_cast<const char*>(record) + offset; }

  static Values valuesOf(const Member& member, const void* place) {
    return member.holder ? member.holder->values(place) : Values{place, 1};
  }

  void open(std::string_view name, std::string_view declare) {
    out_ += '<';
    out_ += name;
    if (!declare.empty()) {
      out_ += " xmlns=\"";
      out_ += declare;
      out_ += '"';
    }
  }

  void close(std::string_view name) {
    out_ += "</";
    out_ += name;
    out_ += '>';
  }

  void writeAttribute(const Member& attribute, const void* record) {
    const auto [value, count] = valuesOf(attribute, at(record, attribute.offset));
    if (count == 0) return;
    out_ += ' ';
    out_ += attribute.name.text;
    out_ += "=\"";
    appendValue(out_, attribute, value);
    out_ += '"';
  }

  void writeMember(const Member& member, const void* record, std::string_view xmlns) {
    if (member.within) {
      const auto [group, present] = valuesOf(*member.within, at(record, member.within->offset));
      if (present == 0) return;
      record = group;
    }
    auto [value, count] = valuesOf(member, at(record, member.offset));
    const std::size_t size = member.holder ? member.holder->size : 0;
    for (; count > 0; --count, value = at(value, size)) {
      if (member.kind == Kind::choice)
        writeChoice(member.choice(), value, xmlns);
      else
        writeValue(member, value, xmlns);
    }
  }

  void writeChoice(const Choice& choice, const void* variant, std::string_view xmlns) {
    const std::size_t index = choice.index(choice, variant);
    if (index == 0) return;
    const Member& chosen = choice.alternatives[index - 1];
    auto [value, count] = valuesOf(chosen, choice.value(variant));
    for (; count > 0; --count, value = at(value, chosen.holder ? chosen.holder->size : 0))
      writeValue(chosen, value, xmlns);
  }

  void writeValue(const Member& member, const void* value, std::string_view xmlns) {
    if (member.kind == Kind::wildcard) return appendValue(out_, member, value);
    const std::string_view name = shortNames_ ? member.shortName.text : member.name.text;
    const std::string_view declare = member.xmlns == xmlns ? std::string_view() : member.xmlns;
    if (member.kind == Kind::record) return element(member.type(), value, name, declare, member.xmlns);
    open(name, declare);
    out_ += '>';
    appendValue(out_, member, value);
    close(name);
  }

  std::string& out_;
  const bool shortNames_;
};

}  // namespace

void write(const Type& type, const void* record, std::string& out, const WriteOptions& options) {
  const std::string_view name = options.element.empty() ? type.element.text : options.element;
  const std::string_view xmlns = options.xmlns.value_or(name.empty() ? std::string_view() : type.xmlns);
  Writer(out, options.shortNames).element(type, record, name, xmlns, xmlns);
}

std::string_view chosenName(const Type& type, const void* record) {
  for (const Member& member : type.content) {
    if (member.kind != Kind::choice || member.holder) continue;
    const std::size_t index = member.choice().index(member.choice(), static_cast<const char*>(record) + member.offset);
    if (index == 0) return "";
    const Member& chosen = member.choice().alternatives[index - 1];
    return chosen.kind == Kind::wildcard ? "unparsed" : chosen.name.text;
  }
  return "";
}

}  // namespace detail
}  // namespace xml
