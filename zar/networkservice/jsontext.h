// The portal's JSON carries secrets and has its members in a fixed order, neither of which picojson cares for.
#pragma once

#include <picojson.h>

#include <optional>
#include <string>
#include <string_view>

#include "base/bytes/secret.h"

/// A parsed text whose strings are overwritten when it is released.
struct ZarJsonDocument {
  explicit ZarJsonDocument(std::string_view text);
  ~ZarJsonDocument();

  picojson::value root;  ///< null when the text is no JSON
};

/// Null when `object` is none, or has no such member.
const picojson::value& ZarJsonMember(const picojson::value& object, std::string_view key);
/// Nothing also when the member is no string.
std::optional<std::string> ZarJsonText(const picojson::value& object, const std::string& key);
/// The string under this key at any depth.
std::optional<std::string> ZarJsonFindText(const picojson::value& tree, const std::string& key);

/// Writes an object with its members in the order in which they are given.
class ZarJsonObject {
 public:
  ZarJsonObject();

  ZarJsonObject& text(std::string_view key, const std::string& value);
  ZarJsonObject& json(std::string_view key, std::string_view value);
  ZarSecretText finish();

 private:
  ZarSecretText text_;
};
