#include <expat.h>

#include <algorithm>
#include <cstring>
#include <exception>

#include "base/xml/stepwise.h"
#include "base/xml/value.h"
#include "base/xml/xml.h"
#include "base/zarlog/pacedlog.h"

#if XML_MAJOR_VERSION == 2 && XML_MINOR_VERSION < 9  // later ones warn of these
#define XML_GetCurrentLineNumber64 XML_GetCurrentLineNumber
#define XML_GetCurrentColumnNumber64 XML_GetCurrentColumnNumber
#endif

namespace xml::detail {
namespace {

constinit ZarLogCategory log{"ZarXsd", "XML documents"};

constexpr std::size_t kMaxBindings = 100;  // every element may have to look through them
constexpr std::size_t kMaxRemarks = 20;    // about one document: a peer must not fill the log
constinit ZarLogPace pace{100};            // nor with many documents
constexpr int kShownOfName = 100;
constexpr std::size_t kLongToken = 256;   // see Parsing::tokenizeSlice
constexpr std::size_t kSlice = 16 << 10;  // see Parsing::tokenize
constexpr std::size_t kUsualDepth = 12;

/// The name in a tag, taken apart.
struct ElementName {
  explicit ElementName(const char* name) : whole(name) {
    std::string_view rest = name;
    if (const auto colon = rest.find(':'); colon != rest.npos) {
      prefix = rest.substr(0, colon);
      rest.remove_prefix(colon + 1);
    }
    local = Name(rest);
  }

  const char* whole;
  std::string_view prefix;
  Name local;
};

/// The prefix that an attribute declares a namespace for, empty for the default one. Nothing for any other attribute.
std::optional<std::string_view> declaredPrefix(std::string_view attribute) {
  constexpr std::string_view kPrefixed = "xmlns:";
  if (attribute == "xmlns") return "";
  if (attribute.starts_with(kPrefixed)) return attribute.substr(kPrefixed.size());
  return std::nullopt;
}

/// Writes a start tag anew: its attributes, then its default namespace, then its prefixes.
void appendStartTag(std::string& out, const char* name, const char** attributes) {
  enum class Sort { attribute, defaultNamespace, prefix };
  const auto sortOf = [](const char* attribute) {
    const auto prefix = declaredPrefix(attribute);
    if (!prefix) return Sort::attribute;
    return prefix->empty() ? Sort::defaultNamespace : Sort::prefix;
  };
  out += '<';
  out += name;
  for (const Sort sort : {Sort::attribute, Sort::defaultNamespace, Sort::prefix}) {
    for (const char** attribute = attributes; *attribute; attribute += 2) {
      if (sortOf(attribute[0]) != sort) continue;
      out.append(" ").append(attribute[0]).append("=\"");
      appendEscaped(out, attribute[1], "&apos;");
      out += '"';
    }
  }
  out += '>';
}

/// What the parser knows about an element that it is inside of.
struct Frame {
  const Type* type = nullptr;       // null: a simple value
  const Member* value = nullptr;    // then the member it belongs to
  char* place = nullptr;            // of the record or value
  std::string* text = nullptr;      // takes the character data, if anything does
  bool spoilt = false;              // a child that doesn't fit has come: the rest is ignored
  std::size_t next = 0;             // the first member that may still come
  const Member* run = nullptr;      // the member that came last
  const Member* current = nullptr;  // its element (of a choice: the alternative), which may come again
  std::uint32_t count = 0;          // how often that has come
  void* list = nullptr;             // where it is held
  std::uint64_t seen = 0;           // where any order is allowed: the members that have come
};

/// Where an arriving element belongs in a record.
struct Match {
  std::size_t position = 0;         // of the member
  const Member* element = nullptr;  // the member itself or one of its alternatives; null: nowhere

  bool byName() const { return element && element->kind != Kind::wildcard; }
};

/// Follows expat's events with a stack of frames, and puts each value straight into its place in the record.
struct Parsing {
  using Result = Reader::Result;

  /// Without an encoding the document says which it is in, unless it can be UTF-8.
  explicit Parsing(const Type& root, const char* encoding = nullptr)
      : root(root), encoding(encoding), parser(XML_ParserCreate(encoding), XML_ParserFree) {
    if (!parser) throw std::bad_alloc();
    frames.reserve(kUsualDepth);
  }

  enum class Phase { start, reading, complete, refused };

  /// A namespace declaration that is in effect.
  struct Binding {
    std::size_t depth;
    std::string prefix, xmlns;
  };

  const Type& root;
  const char* const encoding;
  std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser;
  Phase phase = Phase::start;
  void* record = nullptr;
  std::function<void()> childEnded;  // of the root
  std::size_t size = 0;
  std::size_t memory = 0;  // taken by records and their members
  ParseError error;
  std::exception_ptr thrown;
  std::size_t remarks = 0;
  bool unresolvedLogged = false;

  std::size_t unfinished = 0;  // bytes that expat has been given since it last reported anything
  std::string held;            // bytes that it has not been given yet

  std::vector<Frame> frames;
  std::vector<Binding> bindings;
  std::size_t depth = 0;
  std::size_t ignored = 0;        // elements open below one that didn't fit
  std::string* text = nullptr;    // takes character data now
  std::string buffer;             // for values that are converted at their end
  std::string* markup = nullptr;  // takes everything now, as text
  std::size_t markupDepth = 0;    // elements open in it
  bool copying = false;           // a tag into it

  // expat is C: nothing may be thrown through it.
  template <class Step>
  static void guarded(void* user, Step step) {
    auto& state = *static_cast<Parsing*>(user);
    state.unfinished = 0;
    if (state.phase == Phase::refused) return;
    try {
      step(state);
    } catch (...) {
      state.thrown = std::current_exception();
      state.refuse("exception");
    }
  }

  void begin(void* into) {
    record = into;
    phase = Phase::reading;
    XML_Parser p = parser.get();
    XML_SetUserData(p, this);
    XML_SetElementHandler(
        p,
        [](void* user, const char* name, const char** attributes) {
          guarded(user, [&](Parsing& state) { state.startElement(name, attributes); });
        },
        [](void* user, const char* name) { guarded(user, [&](Parsing& state) { state.endElement(name); }); });
    XML_SetCharacterDataHandler(p, [](void* user, const char* data, int size) {
      guarded(user, [&](Parsing& state) { state.characters({data, static_cast<std::size_t>(size)}); });
    });
    XML_SetDefaultHandlerExpand(p, [](void* user, const char* data, int size) {
      guarded(user, [&](Parsing& state) {
        if (state.copying) state.markup->append(data, static_cast<std::size_t>(size));
      });
    });
    XML_SetStartDoctypeDeclHandler(p, [](void* user, const char*, const char*, const char*, int) {
      static_cast<Parsing*>(user)->refuse("document type declaration");
    });
  }

  void restart() {
    XML_ParserReset(parser.get(), encoding);
    phase = Phase::start;
    size = memory = remarks = unfinished = depth = ignored = markupDepth = 0;
    unresolvedLogged = false;
    held.clear();
    text = markup = nullptr;
    frames.clear();
    bindings.clear();
  }

  Result feed(std::string_view bytes, bool last) {
    const auto before = phase;
    auto result = before == Phase::refused ? Result::skipped : Result::needsMore;
    if (before != Phase::refused) {
      size += bytes.size();
      if (size > kMaxDocumentSize)
        refuse("too large");
      else
        tokenize(bytes, last);
      if (phase == Phase::refused)
        result = Result::refused;
      else if (phase == Phase::complete && before != Phase::complete)
        result = Result::complete;
    }
    if (last) restart();
    if (auto exception = std::exchange(thrown, nullptr)) std::rethrow_exception(exception);
    return result;
  }

  /// expat copies what it is given, and keeps the room for that. So it is given no large document at once.
  void tokenize(std::string_view bytes, bool last) {
    for (; bytes.size() > kSlice && phase != Phase::refused; bytes.remove_prefix(kSlice)) {
      tokenizeSlice(bytes.substr(0, kSlice), false);
      // Long markup is as a rule a document inside this one, and nearly all of it.
      if (markup && markup->size() > kSlice / 2) markup->reserve(size);
    }
    if (phase != Phase::refused) tokenizeSlice(bytes, last);
  }

  /// expat reads an unfinished tag or comment again from its start whenever it is given more, which takes quadratic
  /// time when a long one arrives in small pieces. So it is given more only once that doubles what it has.
  void tokenizeSlice(std::string_view bytes, bool last) {
    const bool wait = !last && unfinished > kLongToken && held.size() + bytes.size() < unfinished;
    if (wait || !held.empty()) {
      held += bytes;
      if (wait) return;
      bytes = held;
    }
    unfinished += bytes.size();
    if (XML_Parse(parser.get(), bytes.data(), static_cast<int>(bytes.size()), last) == XML_STATUS_ERROR)
      refuse(XML_ErrorString(XML_GetErrorCode(parser.get())));
    held.clear();
  }

  // ---- Failures ----

  unsigned long line() const { return XML_GetCurrentLineNumber64(parser.get()); }
  unsigned long column() const { return XML_GetCurrentColumnNumber64(parser.get()); }
  static bool admitLog() { return log.passes(ZarLogLevel::Warning) && pace.admit(); }
  bool admitRemark() { return ++remarks <= kMaxRemarks && admitLog(); }

  void refuse(std::string why) {
    if (phase == Phase::refused) return;
    phase = Phase::refused;
    error = {line(), column(), std::move(why)};
    XML_StopParser(parser.get(), XML_FALSE);
  }

  /// Whether to go on after an element that doesn't fit. Not within an element whose schema refuses such documents,
  /// even if it is part of another schema's document.
  bool recovers() const {
    const auto strict = [](const Frame& frame) { return frame.type && !frame.type->recovers; };
    return !frames.empty() && std::none_of(frames.begin(), frames.end(), strict);
  }

  /// An element has no place where it stands, or it ends (`slash` is "/") before it is complete. Where the schema
  /// allows it, the element around keeps what it has and ignores the rest; otherwise the document is refused.
  void misfit(const char* slash, const char* name) {
    const bool goesOn = recovers();
    if (goesOn ? admitRemark() : admitLog()) {
      if (!goesOn) ZAR_LOG(log, Warning, "Error processing %.*s.", kShownOfName, name);
      ZAR_LOG(log, Warning, "Parsing failed on <%s%.*s> at line %lu column %lu", slash, kShownOfName, name, line(),
              column());
      ZAR_LOG(log, Warning, "Recovering from parsing failure...");
      if (!goesOn) ZAR_LOG(log, Warning, "Cannot recover parser from error");
    }
    if (!goesOn) return refuse("<" + std::string(slash).append(name, strnlen(name, kShownOfName)) + "> doesn't fit");
    frames.back().spoilt = true;
  }

  // ---- Namespaces ----

  /// False when there are too many.
  bool bind(const char** attributes) {
    for (; *attributes; attributes += 2) {
      const auto prefix = declaredPrefix(attributes[0]);
      if (!prefix) continue;
      if (bindings.size() == kMaxBindings) return false;
      bindings.push_back({depth, std::string(*prefix), attributes[1]});
    }
    return true;
  }

  /// An element whose namespace nobody declared, or that is in none, is known by its name alone.
  bool isIn(std::string_view xmlns, const ElementName& name) {
    const auto binding = std::find_if(bindings.rbegin(), bindings.rend(),
                                      [&](const Binding& binding) { return binding.prefix == name.prefix; });
    if (binding != bindings.rend() && !binding->xmlns.empty()) return binding->xmlns == xmlns;
    if (std::exchange(unresolvedLogged, true) || !admitLog()) return true;
    if (name.prefix.empty())
      ZAR_LOG(log, Warning, "Can't resolve the default NS for %.*s from the parser", kShownOfName, name.whole);
    else
      ZAR_LOG(log, Warning, "Can't resolve the prefix %s from the parser",
              std::string(name.prefix.substr(0, kShownOfName)).c_str());
    return true;
  }

  // ---- Matching ----

  bool isRoot(const ElementName& name) {
    if (root.element.text.empty()) return true;
    return root.element == name.local && (!root.qualified || isIn(root.xmlns, name));
  }

  static bool mayMatch(const Member& element, const ElementName& name) {
    return element.name.key == name.local.key || element.shortName.key == name.local.key ||
           element.kind == Kind::wildcard;
  }

  bool matches(const Member& element, const ElementName& name) {
    if (element.kind == Kind::wildcard) return true;
    if (element.name != name.local && element.shortName != name.local) return false;
    return !element.qualified || isIn(element.xmlns, name);
  }

  /// The member itself, or the first of its alternatives, that takes an element of this name.
  const Member* elementOf(const Member& member, const ElementName& name) {
    const std::span elements = member.kind == Kind::choice ? member.choice().alternatives : std::span(&member, 1);
    // A choice may have hundreds; nearly all of them are passed over without a call.
    for (const Member& element : elements)
      if (mayMatch(element, name) && matches(element, name)) return &element;
    return nullptr;
  }

  /// The first member that may still come and knows the name; only where none does, the first that takes any element.
  Match find(const Frame& frame, const ElementName& name) {
    const auto members = frame.type->content;
    Match unknown;
    for (std::size_t i = frame.next; i < members.size(); ++i) {
      if (hasCome(frame, i) && members[i].max == 1) continue;
      const Match match{i, elementOf(members[i], name)};
      if (match.byName()) return match;
      if (!unknown.element) unknown = match;
    }
    return unknown;
  }

  /// Where a member lies in a record. If it belongs to an optional group of elements, the group is created first.
  static void* placeOf(const Member& member, char* record) {
    if (member.within) {
      void* group = record + member.within->offset;
      const Values present = member.within->holder->values(group);
      record = static_cast<char*>(present.count ? const_cast<void*>(present.first) : member.within->holder->add(group));
    }
    return record + member.offset;
  }

  void* newValue(const Member& member, void* place) {
    if (!member.holder) return place;
    memory += member.holder->size;
    return member.holder->add(place);
  }

  /// For a member from `frame.next` on.
  static bool hasCome(const Frame& frame, std::size_t position) {
    if (frame.type->anyOrder) return frame.seen >> position & 1;
    return frame.run == &frame.type->content[position];
  }

  /// Whether a required element is missing before the member at this position, in a schema that refuses that.
  static bool lacks(const Frame& frame, std::size_t position) {
    if (!frame.type->complete) return false;
    for (std::size_t i = frame.next; i < position; ++i)
      if (frame.type->content[i].required && !hasCome(frame, i)) return true;
    return false;
  }

  /// The member that came last gets no more elements. False when it is a list that has too few, which are dropped.
  bool endRun(Frame& frame) {
    if (!frame.run || frame.run->min <= 1) return true;
    void* list = placeOf(*frame.run, frame.place);
    if (frame.run->holder->values(list).count >= frame.run->min) return true;
    frame.run->holder->clear(list);
    if (admitRemark()) ZAR_LOG(log, Warning, "Count mismatch.");
    return false;
  }

  void moveTo(Frame& frame, const Match& match) {
    const Member& member = frame.type->content[match.position];
    frame.run = &member;
    frame.current = match.element;
    frame.count = 0;
    frame.list = placeOf(member, frame.place);
    if (member.kind == Kind::choice) {
      const Choice& choice = member.choice();
      const auto index = static_cast<std::size_t>(match.element - choice.alternatives.data()) + 1;
      frame.list = choice.select(choice, newValue(member, frame.list), index);
    }
    const bool choosesAgain = member.kind == Kind::choice && member.max > 1;
    if (frame.type->anyOrder)
      frame.seen |= std::uint64_t{1} << match.position;
    else
      frame.next = choosesAgain ? match.position : match.position + 1;
  }

  /// Makes the member current that takes an arriving element. False when none does.
  bool take(Frame& frame, const ElementName& name) {
    const bool mayRepeat = frame.current && frame.count < frame.current->max;
    const bool amongUnknown = mayRepeat && frame.current->kind == Kind::wildcard;
    if (mayRepeat && !amongUnknown && matches(*frame.current, name)) return true;
    const Match match = find(frame, name);
    if (amongUnknown && !match.byName()) return true;
    if (!match.element) return false;
    if (!frame.type->anyOrder && !hasCome(frame, match.position)) {
      if (lacks(frame, match.position) || !endRun(frame)) return false;
    }
    moveTo(frame, match);
    return true;
  }

  // ---- Markup that is kept ----

  /// An unknown element has no frame of its own; an element whose inside is kept has one.
  bool isInUnknown() const { return frames.back().type != nullptr; }

  /// The tag that is being reported, as it was written; nothing for the end of <a/>.
  void copyTag() {
    copying = true;
    XML_DefaultCurrent(parser.get());
    copying = false;
  }

  void endMarkup() {
    if (markup->capacity() > kSlice + 2 * markup->size()) markup->shrink_to_fit();
    markup = nullptr;
  }

  // ---- Events ----

  void startElement(const char* name, const char** attributes) {
    if (++depth > kMaxDepth) return refuse("nested too deeply");
    if (memory > kMaxMemory) return refuse("too many elements");
    if (markup) {
      ++markupDepth;
      return isInUnknown() ? appendStartTag(*markup, name, attributes) : copyTag();
    }
    if (ignored || (!frames.empty() && frames.back().spoilt)) {
      ++ignored;
      return;
    }
    if (!bind(attributes)) return refuse("too many namespaces");
    const ElementName elementName(name);
    if (frames.empty()) {
      if (!isRoot(elementName)) return misfit("", name);
      return enter(root, record, attributes);
    }
    Frame& frame = frames.back();
    if (!frame.type || !take(frame, elementName)) {
      ++ignored;
      text = nullptr;
      // Where any order is allowed, what comes behind an unknown element still finds its place.
      if (!frame.type || !frame.type->anyOrder || !recovers()) misfit("", name);
      return;
    }
    ++frame.count;
    startValue(*frame.current, newValue(*frame.current, frame.list), name, attributes);
  }

  void startValue(const Member& member, void* place, const char* name, const char** attributes) {
    switch (member.kind) {
      case Kind::record:
        return enter(member.type(), place, attributes);
      case Kind::wildcard:
        if (admitRemark())
          ZAR_LOG(log, Warning, "Matched xs:any to element \"%.*s\" at line %lu column %lu", kShownOfName, name, line(),
                  column());
        markup = static_cast<std::string*>(place);
        markupDepth = 1;
        return appendStartTag(*markup, name, attributes);
      case Kind::verbatim:
        markup = static_cast<std::string*>(place);
        markupDepth = 0;
        text = nullptr;
        break;
      case Kind::text:
        text = static_cast<std::string*>(place);
        break;
      default:
        buffer.clear();
        text = &buffer;
    }
    frames.push_back({.value = &member, .place = static_cast<char*>(place), .text = text});
  }

  void readAttribute(const Member& attribute, char* record, std::string_view value) {
    // An unknown enumeration value counts as a missing attribute.
    if (attribute.kind == Kind::enumeration && attribute.names().read(value) < 0) return;
    readValue(value, attribute, newValue(attribute, record + attribute.offset));
  }

  void enter(const Type& type, void* place, const char** attributes) {
    auto* const start = static_cast<char*>(place);
    for (const Member& attribute : type.attributes)
      if (attribute.preset) readAttribute(attribute, start, attribute.preset);
    for (; *attributes && !type.attributes.empty(); attributes += 2) {
      const Name name(attributes[0]);
      const auto attribute = std::find_if(type.attributes.begin(), type.attributes.end(),
                                          [&](const Member& one) { return one.name == name; });
      if (attribute != type.attributes.end()) readAttribute(*attribute, start, attributes[1]);
    }
    text = type.text ? reinterpret_cast<std::string*>(start + type.text->offset) : nullptr;
    frames.push_back({.type = &type, .place = start, .text = text});
  }

  void endElement(const char* name) {
    while (!bindings.empty() && bindings.back().depth == depth) bindings.pop_back();
    --depth;
    if (markup) {
      if (markupDepth > 0) {
        --markupDepth;
        if (!isInUnknown()) return copyTag();
        markup->append("</").append(name).append(">");
        if (markupDepth == 0) endMarkup();
        return;
      }
      endMarkup();  // the end of the element whose markup was kept
    } else if (ignored) {
      if (--ignored == 0 && !frames.back().spoilt) text = frames.back().text;
      return;
    }
    Frame& frame = frames.back();
    if (frame.text == &buffer) readValue(buffer, *frame.value, frame.place);
    if (frame.type && !frame.spoilt && (lacks(frame, frame.type->content.size()) || !endRun(frame))) {
      misfit("/", name);
      if (phase == Phase::refused) return;
    }
    if (frame.spoilt && admitRemark()) ZAR_LOG(log, Warning, "Recovery complete, ready to parse elements");
    frames.pop_back();
    if (frames.empty()) {
      phase = Phase::complete;
      return;
    }
    text = frames.back().spoilt ? nullptr : frames.back().text;
    if (childEnded && frames.size() == 1) childEnded();
  }

  void characters(std::string_view data) {
    if (markup)
      appendEscaped(*markup, data);
    else if (text)
      text->append(data);
  }
};

std::string unescaped(std::string_view text) {
  constexpr std::pair<std::string_view, char> kEntities[] = {
      {"&lt;", '<'}, {"&gt;", '>'}, {"&quot;", '"'}, {"&apos;", '\''}, {"&amp;", '&'}};
  std::string result;
  while (!text.empty()) {
    const auto entity = std::find_if(std::begin(kEntities), std::end(kEntities),
                                     [&](const auto& one) { return text.starts_with(one.first); });
    const bool found = entity != std::end(kEntities);
    result += found ? entity->second : text.front();
    text.remove_prefix(found ? entity->first.size() : 1);
  }
  return result;
}

bool parseWhole(Parsing& parsing, void* record, std::string_view text) {
  text = text.substr(0, text.find('\0'));
  std::string document;
  if (parsing.root.maybeEscaped && text.find('<') == text.npos && text.size() <= kMaxDocumentSize) {
    document = unescaped(text);
    // Without a "<" it isn't an escaped document either. The text is then parsed as it came, and refused.
    if (document.find('<') != document.npos) text = document;
  }
  if (isUtf8(text)) XML_SetEncoding(parsing.parser.get(), "UTF-8");
  parsing.begin(record);
  return parsing.feed(text, true) == Reader::Result::complete;
}

}  // namespace

struct Reader::State : Parsing {
  using Parsing::Parsing;
};

Reader::Reader(const Type& root) : state_(std::make_unique<State>(root, "UTF-8")) {}
Reader::Reader(Reader&&) noexcept = default;
Reader& Reader::operator=(Reader&&) noexcept = default;
Reader::~Reader() = default;

bool Reader::atStart() const { return state_->phase == Parsing::Phase::start; }
void Reader::begin(void* record) { state_->begin(record); }
Reader::Result Reader::feed(std::string_view bytes, bool last) { return state_->feed(bytes, last); }
const ParseError& Reader::error() const { return state_->error; }

bool parse(const Type& type, void* record, std::string_view text, ParseError* error) {
  Parsing parsing(type);
  if (parseWhole(parsing, record, text)) return true;
  if (error) *error = parsing.error;
  return false;
}

bool parseStepwise(const Type& type, void* record, std::string_view text, std::function<void()> childEnded) {
  Parsing parsing(type);
  parsing.childEnded = std::move(childEnded);
  return parseWhole(parsing, record, text);
}

}  // namespace xml::detail
