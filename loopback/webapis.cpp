#include "loopback/webapis.h"

#include <atomic>

#include "loopback/journal.h"

namespace loopback {

std::string newName(const std::string& kind) {
  static std::atomic<int> last = 0;
  return kind + "-" + std::to_string(++last);
}

Visitor& addVisitor(State& state, const std::string& roomID) {
  auto& visitors = state.visitors;
  const auto isAway = [](Stage stage) { return stage < Stage::InLobby || stage == Stage::Left; };
  if (visitors.size() >= kMostKept) {
    if (const auto oldest = std::ranges::find_if(visitors, isAway, &Visitor::stage); oldest != visitors.end())
      visitors.erase(oldest);
  }
  Visitor& visitor = record(visitors, {});
  visitor.invitation = newName("invitation");
  visitor.roomID = roomID;
  return visitor;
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
