#include <expat.h>

#include <algorithm>
#include <exception>

#include "base/xml/value.h"
#include "base/xml/xml.h"
#include "base/zarlog/log.h"

namespace xml::detail {
namespace {

constinit ZarLogCategory log{"ZarXsd", "XML documents"};

struct ElementName {
  explicit ElementName(std::string_view name) : colon(name.find(':')) {
    prefix = colon == name.npos ? std::string_view() : name.substr(0, colon);
    local = Name(colon == name.npos ? name : name.substr(colon + 1));
  }

  std::size_t colon;
  std::string_view prefix;
  Name local;
};

/// What the parser knows about an element that it is inside of.
struct Frame {
  const Type* type = nullptr;       // null: a simple value
  const Member* value = nullptr;    // then the member it belongs to
  char* place = nullptr;            // of the record or value
  std::string* text = nullptr;      // takes the character data, if anything does
  bool spoilt = false;              // a child that doesn't fit has come: the rest is ignored
  std::size_t next = 0;             // the first member that may still come
  const Member* current = nullptr;  // the member that came last, which may come again
  std::uint32_t count = 0;          // how often it has
  void* list = nullptr;             // where it is held
  std::uint64_t seen = 0;           // where any order is allowed: the members that have come
};

}  // namespace

struct Reader::State {
  explicit State(const Type& root) : root(root), parser(XML_ParserCreate(nullptr), XML_ParserFree) {
    if (!parser) throw std::bad_alloc();
    frames.reserve(16);
  }

  enum class Phase { start, reading, complete, refused };

  static constexpr std::size_t kMaxBindings = 100;  // every element may have to look through them
  struct Binding {
    std::size_t depth;
    std::string prefix, xmlns;
  };

  const Type& root;
  std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser;
  Phase phase = Phase::start;
  void* record = nullptr;
  std::size_t size = 0;
  std::size_t memory = 0;  // taken by records and their members
  ParseError error;
  std::exception_ptr thrown;

  std::vector<Frame> frames;
  std::vector<Binding> bindings;
  std::size_t depth = 0;
  std::size_t ignored = 0;        // elements open below one that didn't fit
  std::string* text = nullptr;    // takes character data now
  std::string buffer;             // for values that are converted at their end
  std::string* markup = nullptr;  // takes everything now, as text
  std::size_t markupDepth = 0;    // elements open in it

  // expat is C: nothing may be thrown through it.
  template <class Step>
  static void guarded(void* user, Step step) {
    auto& state = *static_cast<State*>(user);
    if (state.phase == Phase::refused) return;
    try {
      step(state);
    } catch (...) {
      state.thrown = std::current_exception();
      state.refuse("exception");
    }
  }

  void prepare() {
    XML_Parser p = parser.get();
    XML_SetUserData(p, this);
    XML_SetElementHandler(
        p,
        [](void* user, const char* name, const char** attributes) {
          guarded(user, [&](State& state) { state.startElement(name, attributes); });
        },
        [](void* user, const char* name) { guarded(user, [&](State& state) { state.endElement(name); }); });
    XML_SetCharacterDataHandler(p, [](void* user, const char* data, int size) {
      guarded(user, [&](State& state) { state.characters({data, static_cast<std::size_t>(size)}); });
    });
    XML_SetStartDoctypeDeclHandler(p, [](void* user, const char*, const char*, const char*, int) {
      static_cast<State*>(user)->refuse("document type declaration");
    });
  }

  void restart() {
    XML_ParserReset(parser.get(), nullptr);
    phase = Phase::start;
    size = memory = depth = ignored = markupDepth = 0;
    text = markup = nullptr;
    frames.clear();
    bindings.clear();
  }

  void refuse(std::string why) {
    if (phase == Phase::refused) return;
    phase = Phase::refused;
    error = {XML_GetCurrentLineNumber(parser.get()), XML_GetCurrentColumnNumber(parser.get()), std::move(why)};
    XML_StopParser(parser.get(), XML_FALSE);
  }

  /// An element that has no place where it stands, or one that ends (`mark` is "/") before it is complete.
  bool recoversFrom(const char* mark, const char* name) {
    ZAR_LOG(log, Warning, "Parsing failed on <%s%s> at line %lu column %lu", mark, name,
            XML_GetCurrentLineNumber(parser.get()), XML_GetCurrentColumnNumber(parser.get()));
    if (root.recovers && !frames.empty()) return true;
    ZAR_LOG(log, Warning, "Cannot recover parser from error");
    refuse("<" + std::string(mark) + name + "> doesn't fit");
    return false;
  }

  void misfit(const char* name) {
    if (!recoversFrom("", name)) return;
    frames.back().spoilt = true;
    text = nullptr;
    ignored = 1;
  }

  // ---- Namespaces ----

  void bind(const char** attributes) {
    for (; *attributes; attributes += 2) {
      const std::string_view name = *attributes;
      if (!name.starts_with("xmlns")) continue;
      if (bindings.size() == kMaxBindings) return refuse("too many namespaces");
      if (name.size() == 5)
        bindings.push_back({depth, "", attributes[1]});
      else if (name[5] == ':')
        bindings.push_back({depth, std::string(name.substr(6)), attributes[1]});
    }
  }

  /// An element whose namespace nobody declared, or that is in none, is known by its name alone.
  bool isIn(std::string_view xmlns, const ElementName& name) const {
    const auto binding = std::find_if(bindings.rbegin(), bindings.rend(),
                                      [&](const Binding& binding) { return binding.prefix == name.prefix; });
    return binding == bindings.rend() || binding->xmlns.empty() || binding->xmlns == xmlns;
  }

  // ---- Matching ----

  bool matches(const Member& member, const ElementName& name) const {
    return member.kind == Kind::wildcard || ((member.name == name.local || member.shortName == name.local) &&
                                             (!member.qualified || isIn(member.xmlns, name)));
  }

  /// The place of a member in a record; brings the run of elements into being that it is part of.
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

  /// Whether a required element is missing before the member with this number.
  static bool lacks(const Frame& frame, std::size_t number) {
    const Type& type = *frame.type;
    for (std::size_t i = frame.next; type.complete && i < number; ++i)
      if (type.content[i].required && !(type.anyOrder && (frame.seen >> i & 1))) return true;
    return false;
  }

  /// The member that an element stands for, with the place for its value; null when it has none here. What has a name
  /// in the schema never ends up among the unknown elements only because those may come first.
  const Member* take(Frame& frame, const ElementName& name, void*& place) {
    const bool again = frame.current && frame.count < frame.current->max;
    if (again && frame.current->kind != Kind::wildcard && matches(*frame.current, name)) return repeat(frame, place);
    const auto members = frame.type->content;
    std::size_t number = members.size();
    const Member* taken = nullptr;
    for (std::size_t i = frame.next; i < members.size() && !(taken && taken->kind != Kind::wildcard); ++i) {
      const Member& member = members[i];
      if (frame.type->anyOrder && (frame.seen >> i & 1) && member.max == 1) continue;
      const std::span one = member.kind == Kind::choice ? member.choice().alternatives : std::span(&member, 1);
      const auto match = std::find_if(one.begin(), one.end(), [&](const Member& each) { return matches(each, name); });
      if (match == one.end() || (taken && match->kind == Kind::wildcard)) continue;
      taken = &*match;
      number = i;
    }
    if (again && frame.current->kind == Kind::wildcard && (!taken || taken->kind == Kind::wildcard))
      return repeat(frame, place);
    if (!taken || (!frame.type->anyOrder && lacks(frame, number))) return nullptr;

    const Member& member = members[number];
    frame.list = placeOf(member, frame.place);
    if (member.kind == Kind::choice) {
      const auto& choice = member.choice();
      const auto index = static_cast<std::size_t>(taken - choice.alternatives.data()) + 1;
      frame.list = choice.select(choice, newValue(member, frame.list), index);
    }
    if (frame.type->anyOrder)
      frame.seen |= std::uint64_t{1} << number;
    else
      frame.next = member.kind == Kind::choice && member.max > 1 ? number : number + 1;
    frame.current = taken;
    frame.count = 0;
    return repeat(frame, place);
  }

  const Member* repeat(Frame& frame, void*& place) {
    ++frame.count;
    place = newValue(*frame.current, frame.list);
    return frame.current;
  }

  // ---- Events ----

  void startElement(const char* name, const char** attributes) {
    if (++depth > kMaxDepth) return refuse("nested too deeply");
    if (memory > kMaxMemory) return refuse("too many elements");
    if (markup) {
      ++markupDepth;
      return appendStartTag(name, attributes);
    }
    if (ignored) {
      ++ignored;
      return;
    }
    bind(attributes);
    const ElementName elementName{std::string_view(name)};
    if (frames.empty()) {
      if (!root.element.text.empty() &&
          (!(root.element == elementName.local) || (root.qualified && !isIn(root.xmlns, elementName))))
        return misfit(name);
      return enter(root, record, attributes);
    }
    Frame& frame = frames.back();
    if (frame.spoilt) {
      ignored = 1;
      return;
    }
    void* place = nullptr;
    const Member* member = frame.type ? take(frame, elementName, place) : nullptr;
    if (!member) return misfit(name);
    if (member->kind == Kind::record) return enter(member->type(), place, attributes);
    if (member->kind == Kind::wildcard) {
      markup = static_cast<std::string*>(place);
      markupDepth = 1;
      return appendStartTag(name, attributes);
    }
    const bool direct = member->kind == Kind::text;
    if (member->kind == Kind::verbatim) {
      markup = static_cast<std::string*>(place);
      markupDepth = 0;
    } else if (!direct) {
      buffer.clear();
    }
    text = direct ? static_cast<std::string*>(place) : &buffer;
    frames.push_back({.value = member, .place = static_cast<char*>(place), .text = text});
  }

  void enter(const Type& type, void* place, const char** attributes) {
    auto* const start = static_cast<char*>(place);
    for (const Member& attribute : type.attributes)
      if (attribute.preset) readValue(attribute.preset, attribute, newValue(attribute, start + attribute.offset));
    if (!type.attributes.empty()) {
      for (; *attributes; attributes += 2) {
        const Name name{std::string_view(*attributes)};
        const auto attribute = std::find_if(type.attributes.begin(), type.attributes.end(),
                                            [&](const Member& one) { return one.name == name; });
        // A word that its enumeration has no value for is as good as no attribute.
        if (attribute != type.attributes.end() &&
            !(attribute->kind == Kind::enumeration && attribute->names().read(attributes[1]) < 0))
          readValue(attributes[1], *attribute, newValue(*attribute, start + attribute->offset));
      }
    }
    text = type.text ? reinterpret_cast<std::string*>(start + type.text->offset) : nullptr;
    frames.push_back({.type = &type, .place = start, .text = text});
  }

  void endElement(const char* name) {
    while (!bindings.empty() && bindings.back().depth == depth) bindings.pop_back();
    --depth;
    if (markup) {
      if (markupDepth > 0) {
        markup->append("</").append(name).append(">");
        if (--markupDepth == 0 && frames.back().type) markup = nullptr;
        return;
      }
      markup = nullptr;  // the end of the element whose markup was kept
    } else if (ignored) {
      --ignored;
      return;
    }
    const Frame& frame = frames.back();
    if (frame.value && frame.text == &buffer && frame.value->kind != Kind::verbatim)
      readValue(buffer, *frame.value, frame.place);
    if (frame.type && !frame.spoilt && lacks(frame, frame.type->content.size()) && !recoversFrom("/", name)) return;
    frames.pop_back();
    if (frames.empty()) {
      phase = Phase::complete;
      return;
    }
    text = frames.back().spoilt ? nullptr : frames.back().text;
  }

  void characters(std::string_view data) {
    if (markup)
      appendEscaped(*markup, data);
    else if (text)
      text->append(data);
  }

  void appendStartTag(const char* name, const char** attributes) {
    markup->append("<").append(name);
    const auto append = [&](const char** attribute) {
      markup->append(" ").append(attribute[0]).append("=\"");
      appendEscaped(*markup, attribute[1], "&apos;");
      *markup += '"';
    };
    const auto declares = [](const char* attribute) {
      const std::string_view view = attribute;
      return view.starts_with("xmlns") && (view.size() == 5 || view[5] == ':');
    };
    for (auto at = attributes; *at; at += 2)
      if (!declares(*at)) append(at);
    for (auto at = attributes; *at; at += 2)
      if (declares(*at)) append(at);
    *markup += '>';
  }
};

Reader::Reader(const Type& root) : state_(std::make_unique<State>(root)) {}
Reader::Reader(Reader&&) noexcept = default;
Reader& Reader::operator=(Reader&&) noexcept = default;
Reader::~Reader() = default;

bool Reader::atStart() const { return state_->phase == State::Phase::start; }

void Reader::begin(void* record) {
  state_->record = record;
  state_->prepare();
  state_->phase = State::Phase::reading;
}

const ParseError& Reader::error() const { return state_->error; }

Reader::Result Reader::feed(std::string_view bytes, bool last) {
  State& state = *state_;
  const auto before = state.phase;
  auto result = before == State::Phase::refused ? Result::skipped : Result::needsMore;
  if (before != State::Phase::refused) {
    state.size += bytes.size();
    if (state.size > kMaxDocumentSize) {
      state.refuse("too large");
    } else if (XML_Parse(state.parser.get(), bytes.data(), static_cast<int>(bytes.size()), last) == XML_STATUS_ERROR) {
      state.refuse(XML_ErrorString(XML_GetErrorCode(state.parser.get())));
    }
    if (state.phase == State::Phase::refused)
      result = Result::refused;
    else if (state.phase == State::Phase::complete && before != State::Phase::complete)
      result = Result::complete;
  }
  if (last) state.restart();
  if (auto thrown = std::exchange(state.thrown, nullptr)) std::rethrow_exception(thrown);
  return result;
}

namespace {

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

}  // namespace

bool parse(const Type& type, void* record, std::string_view text, ParseError* error) {
  if (type.maybeEscaped && text.find('<') == text.npos && text.size() <= kMaxDocumentSize) {
    const std::string document = unescaped(text);
    // Whatever is escaped twice is no document.
    if (document.find('<') != document.npos) return parse(type, record, document, error);
  }
  Reader reader(type);
  reader.begin(record);
  if (reader.feed(text, true) == Reader::Result::complete) return true;
  if (error) *error = reader.error();
  return false;
}

}  // namespace xml::detail
