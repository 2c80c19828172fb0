// Short ways to write JSON replies.
#pragma once

#include <picojson.h>

#include <string>
#include <utility>

namespace loopback {

// Converts implicitly from whatever a reply contains, so that nested braces work in object(). The
// constructor for const char* is needed: without it a literal would turn into a bool, since that
// conversion of a pointer is preferred to one through std::string.
struct Json : picojson::value {
  Json(const char* text) : value(text) {}
  Json(const std::string& text) : value(text) {}
  Json(int number) : value(static_cast<double>(number)) {}
  Json(bool truth) : value(truth) {}
  Json(picojson::object object) : value(std::move(object)) {}
  Json(picojson::array array) : value(std::move(array)) {}
  Json(picojson::value other) : value(std::move(other)) {}
};

/// object({{"status", 1}, {"data", …}})
inline picojson::object object(std::initializer_list<std::pair<const char*, Json>> members) {
  // A name that is given twice keeps its last value.
  picojson::object result;
  for (const auto& [name, content] : members) result[name] = content;
  return result;
}

template <class List, class Function>
picojson::array array(const List& list, Function function) {
  picojson::array result;
  for (const auto& element : list) result.push_back(Json(function(element)));
  return result;
}

}  // namespace loopback
