/*
 * Cuts a byte stream into elements and has each one parsed as a small document of its own. The
 * cutter is a state machine that goes letter by letter and keeps its place between calls, so the
 * bytes may be split anywhere. The reader puts each element between the stream's opening tag and a
 * matching closing tag, and hands on what the parser finds. Elements from connections that keep
 * messages skip the cutter and get a fixed opening tag.
 */
#include "zar/xmpp/stream/framing.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "zar/xmpp/refusal.h"

namespace {

constexpr std::size_t kMaxOpeningTagSize = 4096;  // it is read again with every element; real ones have some hundreds

constexpr std::string_view kSectionBegin = "<![CDATA[", kSectionEnd = "]]>";
constexpr std::string_view kName = "stream:stream", kDeclaration = " xmlns:stream='http://etherx.jabber.org/streams'";
constexpr std::string_view kIq = "iq", kStanzas[] = {kIq, "message", "presence"};

/// "stream:features" for "<stream:features …".
std::string_view nameOf(std::string_view tag) {
  tag.remove_prefix(1);
  return tag.substr(0, tag.find_first_of(" \t\r\n/>"));
}

// Second try for an iq that the full parser gave up on: only its attributes are read, and a
// bad-request error takes the place of its content. A result becomes an error, while other types
// stay. Gives nothing when even this fails.
std::optional<ZarXmppStreamPart> unreadable(std::string_view document) {
  auto envelope = xml::parse<ZarXmppStreamEnvelope>(document);
  if (!envelope || !envelope->iq) return std::nullopt;
  auto& [from, id, to, type] = *envelope->iq;
  ZarXmppIq iq{.from = std::move(from), .id = std::move(id), .to = std::move(to), .type = type};
  if (type == ZarXmppIqAttrsType::result) iq.type = ZarXmppIqAttrsType::error;
  iq.error = ZarXmppRefusal<ZarXmppStanzaError::kBadRequest>();
  std::optional<ZarXmppStreamPart> part(std::in_place);
  part->content.emplace<ZarXmppStreamPart::kIq>(std::move(iq));
  return part;
}

}  // namespace

std::string ZarXmppOpeningTag(const std::string& domain, std::string_view xmlns) {
  std::string tag = xml::write(ZarXmppStreamHeader{.to = domain, .version = "1.0"}, {.element = kName, .xmlns = xmlns});
  // The written tag begins with "<" and the 13 letters of the name, so the declaration goes in at
  // 14. The end tag is then cut off, because the stream stays open.
  tag.insert(1 + kName.size(), kDeclaration);
  return tag.substr(0, tag.rfind("</"));
}

bool ZarXmppElementCutter::feed(std::string_view bytes, const Take& take) {
  for (const char letter : bytes) {
    if (place_ == Place::Over || place_ == Place::Broken) return false;
    // Between elements come only blanks, as keep-alives, which are dropped.
    if (letter == '<' || place_ != Place::Outside || depth_ > 1) text_ += letter;
    // Limits what the server can make us store: 4096 bytes until the opening tag is complete, then
    // the parser's maximum for each element.
    const std::size_t limit = openingTag_.empty() ? kMaxOpeningTagSize : xml::kMaxDocumentSize;
    place_ = text_.size() > limit ? Place::Broken : next(letter);
    if (!std::exchange(isWhole_, false)) continue;
    if (openingTag_.empty()) {
      openingTag_ = std::exchange(text_, {});
      take(openingTag_, {});
    } else {
      take(openingTag_, text_);
      text_.clear();
    }
  }
  return place_ != Place::Over && place_ != Place::Broken;
}

// Comments, instructions and document types have no place in a stream.
ZarXmppElementCutter::Place ZarXmppElementCutter::next(char letter) {
  // `depth_` counts open elements, the stream itself being the first. "<a><b/></a>" goes from 1 to
  // 2 at "<a>", stays there at "<b/>", and is whole when "</a>" leads back to 1. The stream's own
  // end tag leads to 0, and so to Over.
  switch (place_) {
    case Place::Outside:
      return letter == '<' ? Place::Begun : Place::Outside;
    case Place::Begun:
      if (letter == '/') return depth_ > 0 ? Place::EndTag : Place::Broken;
      if (letter == '?') return depth_ == 0 ? Place::Declaration : Place::Broken;
      if (letter == '!') return depth_ > 1 ? Place::SectionName : Place::Broken;
      return letter == '<' || letter == '>' ? Place::Broken : Place::Tag;
    case Place::Tag:
      // A ">" between quotes doesn't come here, so a='x>y' doesn't end the tag.
      if (letter == '>') return endTag(text_.ends_with("/>"));
      quote_ = letter;
      return letter == '"' || letter == '\'' ? Place::Quoted : letter == '<' ? Place::Broken : Place::Tag;
    case Place::Quoted:
      return letter == quote_ ? Place::Tag : Place::Quoted;
    case Place::EndTag:
      if (letter != '>') return Place::EndTag;
      --depth_;
      isWhole_ = depth_ == 1;
      return depth_ == 0 ? Place::Over : Place::Outside;
    case Place::Declaration:
      if (letter != '>') return Place::Declaration;
      text_.clear();
      return Place::Outside;
    case Place::SectionName:
      if (text_.ends_with(kSectionBegin)) return Place::Section;
      // What follows the last "<" must still be a beginning of "<![CDATA[". A comment fails at its
      // first "-".
      return kSectionBegin.starts_with(text_.substr(text_.rfind('<'))) ? Place::SectionName : Place::Broken;
    case Place::Section:
      return text_.ends_with(kSectionEnd) ? Place::Outside : Place::Section;
    case Place::Over:
    case Place::Broken:
      break;
  }
  return place_;
}

ZarXmppElementCutter::Place ZarXmppElementCutter::endTag(bool isEmpty) {
  // An opening tag such as "<stream:stream/>" would end the stream at once.
  if (depth_ == 0 && isEmpty) return Place::Broken;
  isWhole_ = depth_ == 0 || (depth_ == 1 && isEmpty);
  if (!isEmpty) ++depth_;
  return Place::Outside;
}

// The parser's callback holds `this`, so a reader has to stay where it was constructed.
ZarXmppStreamReader::ZarXmppStreamReader(Take take)
    : take_(std::move(take)), parser_([this](ZarXmppStreamPart&& part) { part_ = std::move(part); }) {}

bool ZarXmppStreamReader::feed(std::string_view bytes) {
  return cutter_.feed(bytes,
                      [this](std::string_view openingTag, std::string_view element) { read(openingTag, element); });
}

void ZarXmppStreamReader::message(std::string_view element) {
  static const std::string& openingTag = *new std::string(ZarXmppOpeningTag("", "jabber:client"));
  read(openingTag, element);
}

// Each element is read within the opening tag, whose namespaces and prefixes hold for it.
void ZarXmppStreamReader::read(std::string_view openingTag, std::string_view element) {
  // Otherwise an element that can't be read would pass for the one before it.
  part_.reset();
  parser_.feed(openingTag, false);
  parser_.feed(element, false);
  const std::string closingTag = std::string("</").append(nameOf(openingTag)).append(">");
  parser_.feed(closingTag, true);
  // `element` is empty when only the opening tag has come, and nameOf needs a first letter to
  // remove.
  auto name = element.starts_with('<') ? nameOf(element) : element;
  // Drops a prefix. Without a colon, npos + 1 is 0 and the name stays whole.
  name = name.substr(name.find(':') + 1);
  if (!part_ && name == kIq) part_ = unreadable(std::string(openingTag).append(element).append(closingTag));
  const bool isStanza = std::ranges::find(kStanzas, name) != std::end(kStanzas);
  take_(part_ ? &*part_ : nullptr, isStanza);
}
