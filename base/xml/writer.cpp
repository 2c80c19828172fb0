#include "base/xml/value.h"
#include "base/xml/xml.h"

namespace xml::detail {
namespace {

/// Appends records to a text. Nothing stands between the elements, and an empty one has its end tag like any other.
class Writer {
 public:
  /// Elements of the namespace `from` are written as elements of `to`.
  Writer(std::string& out, bool shortNames, std::string_view from, std::string_view to)
      : out_(out), shortNames_(shortNames), from_(from), to_(to) {}

  /// `declare` is the namespace that the start tag declares, if any; `xmlns` the one in effect inside the element.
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
    writeValues(member, at(record, member.offset), xmlns);
  }

  void writeValues(const Member& member, const void* place, std::string_view xmlns) {
    const auto [first, count] = valuesOf(member, place);
    const std::size_t size = member.holder ? member.holder->size : 0;
    for (std::size_t i = 0; i < count; ++i) writeValue(member, at(first, i * size), xmlns);
  }

  void writeChoice(const Choice& choice, const void* variant, std::string_view xmlns) {
    const std::size_t index = choice.index(choice, variant);
    if (index != 0) writeValues(choice.alternatives[index - 1], choice.value(variant), xmlns);
  }

  void writeValue(const Member& member, const void* value, std::string_view xmlns) {
    if (member.kind == Kind::choice) return writeChoice(member.choice(), value, xmlns);
    if (member.kind == Kind::wildcard) return appendValue(out_, member, value);
    const std::string_view name = shortNames_ ? member.shortName.text : member.name.text;
    const std::string_view own = member.xmlns == from_ ? to_ : member.xmlns;
    const std::string_view declare = own == xmlns ? std::string_view() : own;
    if (member.kind == Kind::record) return element(member.type(), value, name, declare, own);
    open(name, declare);
    out_ += '>';
    appendValue(out_, member, value);
    close(name);
  }

  std::string& out_;
  const bool shortNames_;
  const std::string_view from_, to_;
};

}  // namespace

void write(const Type& type, const void* record, std::string& out, const WriteOptions& options) {
  const std::string_view name = options.element.empty() ? type.element.text : options.element;
  const std::string_view xmlns = options.xmlns.value_or(name.empty() ? std::string_view() : type.xmlns);
  Writer(out, options.shortNames, type.xmlns, options.followsXmlns ? xmlns : type.xmlns)
      .element(type, record, name, xmlns, xmlns);
}

}  // namespace xml::detail
