#include "zar/protocolstack/packettext.h"

#include <algorithm>
#include <array>
#include <vector>

namespace {

constexpr std::string_view kMask = "***";
constexpr std::string_view kSpaces = " \t\r\n";

std::string_view localName(std::string_view name) { return name.substr(name.find(':') + 1); }

bool isSecret(std::string_view element, std::string_view parent) {
  static constexpr std::array<std::string_view, 11> names{
      "key", "k", "salt", "password", "pw", "authinfo", "pwd", "accessToken", "atoken", "refreshToken", "rtoken"};
  // In a session description the same short name stands for the harmless "authentication".
  if (element == "auth") return parent == "command" || parent == "reply";
  return std::find(names.begin(), names.end(), element) != names.end();
}

// Appends a tag as it is, but for the value of an attribute "key".
void appendTag(std::string& out, std::string_view tag) {
  std::size_t at = 0;
  while ((at = tag.find_first_of("\"'")) != tag.npos) {
    const auto end = std::min(tag.find(tag[at], at + 1), tag.size());
    auto name = tag.substr(0, at);
    name = name.substr(0, name.find_last_not_of("= \t\r\n") + 1);
    const auto begin = name.find_last_of(kSpaces);
    const bool secret = begin != name.npos && localName(name.substr(begin + 1)) == "key";
    out += tag.substr(0, at + 1);
    out += secret ? kMask : tag.substr(at + 1, end - at - 1);
    tag.remove_prefix(end);
    if (tag.empty()) return;
    out += tag.front();
    tag.remove_prefix(1);
  }
  out += tag;
}

// The position after the ">" that ends the tag; one within an attribute's value doesn't.
std::size_t tagEnd(std::string_view text) {
  // What stands in a comment or a CDATA section is looked through like everything else; its quotes mean nothing.
  if (text.starts_with("<!")) return 2;
  char quote = 0;
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (quote) {
      if (text[at] == quote) quote = 0;
    } else if (text[at] == '"' || text[at] == '\'') {
      quote = text[at];
    } else if (text[at] == '>') {
      return at + 1;
    }
  }
  return text.size();
}

}  // namespace

std::string ZarPacketTextForLog(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  std::vector<std::string_view> open;
  while (!text.empty()) {
    const auto begin = std::min(text.find('<'), text.size());
    out += text.substr(0, begin);
    text.remove_prefix(begin);
    if (text.empty()) break;
    const auto tag = text.substr(0, tagEnd(text));
    text.remove_prefix(tag.size());
    appendTag(out, tag);
    if (tag.starts_with("</")) {
      if (!open.empty()) open.pop_back();
    } else if (tag.size() > 1 && tag[1] != '?' && tag[1] != '!' && !tag.ends_with("/>")) {
      const auto name = localName(tag.substr(1, tag.find_first_of(" \t\r\n/>", 1) - 1));
      if (isSecret(name, open.empty() ? "" : open.back())) {
        // Up to the end tag of that name, whatever markup stands before it.
        std::size_t end = text.find("</");
        while (end != text.npos) {
          const auto closing = localName(text.substr(end + 2, text.find_first_of(" \t\r\n<>", end + 2) - end - 2));
          if (closing == name) break;
          end = text.find("</", end + 2);
        }
        out += kMask;
        text.remove_prefix(std::min(end, text.size()));
      }
      open.push_back(name);
    }
  }
  return out;
}
