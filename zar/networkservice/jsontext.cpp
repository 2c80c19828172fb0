#include "zar/networkservice/jsontext.h"

#include <iterator>

#include "base/json/parse.h"

namespace {

void wipe(picojson::value& value) {
  if (value.is<std::string>()) {
    ZarWipe(value.get<std::string>());
  } else if (value.is<picojson::object>()) {
    for (auto& [key, member] : value.get<picojson::object>()) wipe(member);
  }
}

}  // namespace

ZarJsonDocument::ZarJsonDocument(std::string_view text) {
  ZarSecretText error;  // it quotes the text
  ovra5::json::parse(text, root, error);
}

ZarJsonDocument::~ZarJsonDocument() { wipe(root); }

const picojson::value& ZarJsonMember(const picojson::value& object, std::string_view key) {
  static const auto& none = *new picojson::value;
  const std::string name(key);
  return object.is<picojson::object>() && object.contains(name) ? object.get(name) : none;
}

std::optional<std::string> ZarJsonText(const picojson::value& object, const std::string& key) {
  const auto& member = ZarJsonMember(object, key);
  if (!member.is<std::string>()) return std::nullopt;
  return member.get<std::string>();
}

std::optional<std::string> ZarJsonFindText(const picojson::value& tree, const std::string& key) {
  if (auto own = ZarJsonText(tree, key)) return own;
  if (tree.is<picojson::object>()) {
    for (const auto& [name, member] : tree.get<picojson::object>()) {
      if (auto found = ZarJsonFindText(member, key)) return found;
    }
  } else if (tree.is<picojson::array>()) {
    for (const auto& element : tree.get<picojson::array>()) {
      if (auto found = ZarJsonFindText(element, key)) return found;
    }
  }
  return std::nullopt;
}

ZarJsonObject::ZarJsonObject() {
  constexpr std::size_t kRoom = 4096;  // growing would leave copies behind
  text_.reserve(kRoom);
  text_ += '{';
}

ZarJsonObject& ZarJsonObject::text(std::string_view key, const std::string& value) {
  json(key, "");
  picojson::serialize_str(value, std::back_inserter(text_));
  return *this;
}

ZarJsonObject& ZarJsonObject::json(std::string_view key, std::string_view value) {
  text_.append(text_.size() > 1 ? ",\"" : "\"").append(key).append("\":").append(value);
  return *this;
}

ZarSecretText ZarJsonObject::finish() {
  text_ += '}';
  return std::move(text_);
}
