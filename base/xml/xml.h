// Records of the generated schemas as XML and back.
//
//   std::string text = xml::write(packet);
//   std::optional<ZarScipPacket> packet = xml::parse<ZarScipPacket>(text);
//   xml::StreamParser<ZarScipPacket> in([](ZarScipPacket&& packet) { … });
//   in.feed(bytes, lastOfDocument);
//
// Every record of every schema is a plain value: read and assign its members.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/xml/record.h"

namespace xml {

struct WriteOptions {
  /// Writes every element that has a short name under it. Parsers take both names, in any mix.
  bool shortNames = false;
  /// The name of the outermost element. A record that has no element of its own is otherwise written without one: only
  /// its members.
  std::string_view element{};
  /// The namespace that the outermost element declares, instead of its own. Empty: it declares none, and the elements
  /// below declare theirs.
  std::optional<std::string_view> xmlns{};
  /// The elements below that are of the outermost element's own namespace follow it into `xmlns`: for documents that
  /// take the namespace of the stream in which they travel.
  bool followsXmlns = false;
};

/// What a parser takes at most. The largest documents that a service sends (rosters of whole conferences) stay far
/// below; each level of depth costs stack when a record is written or destroyed.
inline constexpr std::size_t kMaxDocumentSize = 16 << 20;
inline constexpr std::size_t kMaxDepth = 100;
/// An empty element takes a few bytes, but the record that it stands for may take a thousand.
inline constexpr std::size_t kMaxMemory = 128 << 20;

/// Why a document was refused, and where.
struct ParseError {
  std::size_t line = 0, column = 0;
  std::string text;
};

namespace detail {
void write(const Type& type, const void* record, std::string& out, const WriteOptions& options);

/// Parses one document after another into records that it is given.
class Reader {
 public:
  enum class Result {
    needsMore,
    complete,  // this piece has completed the record
    refused,   // this piece has spoilt the document
    skipped,   // an earlier one has
  };

  explicit Reader(const Type& root);
  Reader(Reader&&) noexcept;
  Reader& operator=(Reader&&) noexcept;
  ~Reader();

  /// Whether the next piece is the first of a document, so that `begin` has to name its record.
  bool atStart() const;
  void begin(void* record);
  Result feed(std::string_view bytes, bool last);
  const ParseError& error() const;

 private:
  struct State;
  std::unique_ptr<State> state_;
};

/// False when the text is no such document.
bool parse(const Type& type, void* record, std::string_view text, ParseError* error);

std::string_view chosenName(const Type& type, const void* record);
std::uint32_t chosenNumber(const Type& type, const void* record);
}  // namespace detail

/// Appends the record to `out`.
template <class Record>
void write(const Record& record, std::string& out, const WriteOptions& options = {}) {
  detail::write(Record::xmlType, &record, out, options);
}

template <class Record>
std::string write(const Record& record, const WriteOptions& options = {}) {
  std::string out;
  write(record, out, options);
  return out;
}

/// Nothing when the text is no such document; `error` then says why and where. A record without an element of its own
/// is read from one of any name. The text ends at its first NUL, if it has one. What can be UTF-8 is read so, whatever
/// it declares: some peers' XML tools name the encoding that they would write to a file.
template <class Record>
std::optional<Record> parse(std::string_view text, ParseError* error = nullptr) {
  std::optional<Record> record(std::in_place);
  if (!detail::parse(Record::xmlType, &*record, text, error)) record.reset();
  return record;
}

/// Whether `markup` can be the inside of an element, in a member that is written as it stands: it is well-formed,
/// closes only what it has opened, and leaves a parser's limits room for the documents around it.
bool isContent(std::string_view markup);

/// Parses documents that arrive in pieces, each as soon as it is complete. They are in UTF-8, whatever they declare.
template <class Record>
class StreamParser {
 public:
  explicit StreamParser(std::function<void(Record&&)> onRecord)
      : onRecord_(std::move(onRecord)), record_(std::make_unique<Record>()), reader_(Record::xmlType) {}

  /// Takes the next piece of a document; `last` ends it, and the piece after that begins a new one. Hands over the
  /// record once its document is complete, at the latest with the last piece. False when this piece spoilt the
  /// document (see `error`); the rest of it is then skipped.
  bool feed(std::string_view bytes, bool last) {
    if (reader_.atStart()) {
      *record_ = Record();
      reader_.begin(record_.get());
    }
    const auto result = reader_.feed(bytes, last);
    if (result == detail::Reader::Result::complete) onRecord_(std::move(*record_));
    return result != detail::Reader::Result::refused;
  }

  const ParseError& error() const { return reader_.error(); }

 private:
  std::function<void(Record&&)> onRecord_;
  std::unique_ptr<Record> record_;
  detail::Reader reader_;
};

/// The long name of the element that the record's choice holds: "sessionInitiate" for a command, "unparsed" for an
/// element outside the schema, "" for none.
template <class Record>
std::string_view chosenName(const Record& record) {
  return detail::chosenName(Record::xmlType, &record);
}

/// The number of that element: the kind of a portal's message, or of its fault. These numbers are fixed and may have
/// gaps, so they can differ from the index of the std::variant. 0 for none.
template <class Record>
std::uint32_t chosenNumber(const Record& record) {
  return detail::chosenNumber(Record::xmlType, &record);
}

/// The text of an enumeration's value; "ERROR!" for a number that is none.
template <class Enum>
std::string_view text(Enum value) {
  return namesOf(value).text(static_cast<std::int32_t>(value));
}

/// The value whose text is exactly this one.
template <class Enum>
std::optional<Enum> fromText(std::string_view text) {
  const auto number = namesOf(Enum()).find(text);
  return number ? std::optional(static_cast<Enum>(*number)) : std::nullopt;
}

}  // namespace xml
