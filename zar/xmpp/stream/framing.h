// How a stream begins, and how what the server says is taken apart into the elements of its stream.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/xml/xml.h"
#include "zar/xmpp/stream/stream.xsd.h"

inline constexpr std::string_view kZarXmppClientXmlns = "jabber:client", kZarXmppManagementXmlns = "urn:xmpp:sm:3";

/// The tag that opens a stream of this namespace on a byte stream.
std::string ZarXmppOpeningTag(const std::string& domain, std::string_view xmlns);

/// Cuts the bytes of a stream into its opening tag and the elements behind it. It looks no closer than that needs: an
/// XML parser reads each piece afterwards.
class ZarXmppElementCutter {
 public:
  /// `element` is empty when the opening tag has just come.
  using Take = std::function<void(std::string_view openingTag, std::string_view element)>;

  /// False once the stream has ended, properly (`isOver`) or as something that is no stream.
  bool feed(std::string_view bytes, const Take& take);
  bool isOver() const { return place_ == Place::Over; }

 private:
  enum class Place { Outside, Begun, Tag, Quoted, EndTag, Declaration, SectionName, Section, Over, Broken };

  Place next(char letter);
  Place endTag(bool isEmpty);

  Place place_ = Place::Outside;
  std::size_t depth_ = 0;
  char quote_ = 0;
  std::string openingTag_, text_;  // text_: the piece that has begun
  bool isWhole_ = false;
};

class ZarXmppStreamReader {
 public:
  /// `isStanza`: it counts when both ends compare how many they have taken. `part` is null for an element that can't be
  /// read; only an `iq` then comes all the same, without its content and with the error that says so.
  using Take = std::function<void(ZarXmppStreamPart* part, bool isStanza)>;

  explicit ZarXmppStreamReader(Take take);

  /// The next bytes of a byte stream. False once it has ended.
  bool feed(std::string_view bytes);
  /// From a connection that keeps messages: each is one element.
  void message(std::string_view element);
  bool isOver() const { return cutter_.isOver(); }

 private:
  void read(std::string_view openingTag, std::string_view element);

  const Take take_;
  ZarXmppElementCutter cutter_;
  std::optional<ZarXmppStreamPart> part_;
  xml::StreamParser<ZarXmppStreamPart> parser_;
};
