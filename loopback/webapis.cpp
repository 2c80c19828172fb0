#include "loopback/webapis.h"

#include <atomic>

namespace loopback {

std::string newName(const std::string& kind) {
  static std::atomic<int> last = 0;
  return kind + "-" + std::to_string(++last);
}

std::string at(const Parameters& parameters, const std::string& name) {
  const auto found = parameters.find(name);
  return found == parameters.end() ? "" : found->second;
}

std::string actionOf(const Parameters& parameters) {
  for (const auto& [name, content] : parameters) {
    if (name.starts_with("action_")) return name;
  }
  return {};
}

picojson::object membersOf(const char* json) {
  picojson::value result;
  picojson::parse(result, json);
  return result.get<picojson::object>();
}

}  // namespace loopback
