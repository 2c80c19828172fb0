#include <expat.h>

#include <algorithm>

#include "base/xml/xml.h"

bool xml::isContent(std::string_view markup) {
  constexpr std::size_t kRoomAround = 20;  // a packet in a packet takes ten levels
  if (markup.size() > kMaxDocumentSize / 2) return false;
  const std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(XML_ParserCreate(nullptr), XML_ParserFree);
  if (!parser) throw std::bad_alloc();
  struct Depth {
    std::size_t now = 0, most = 0;
  } depth;
  XML_SetUserData(parser.get(), &depth);
  XML_SetElementHandler(
      parser.get(),
      [](void* user, const char*, const char**) {
        auto& depth = *static_cast<Depth*>(user);
        depth.most = std::max(depth.most, ++depth.now);
      },
      [](void* user, const char*) { --static_cast<Depth*>(user)->now; });
  const auto feed = [&](std::string_view text, bool last) {
    return XML_Parse(parser.get(), text.data(), static_cast<int>(text.size()), last) == XML_STATUS_OK;
  };
  return feed("<a>", false) && feed(markup, false) && feed("</a>", true) && depth.most <= kMaxDepth - kRoomAround;
}
