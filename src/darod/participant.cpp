#include "src/darod/participant.h"

namespace ovra5::core::conference {

Participant::Participant(std::string fullId, std::string idForServers, std::string displayName)
    : id(std::move(fullId)),
      signalingId(std::move(idForServers)),
      name(std::move(displayName)),
      key(keyOf(id)),
      joinedId(id) {}

std::string Participant::keyOf(const std::string& id) {
  const auto colon = id.find(':');
  const auto begin = colon == std::string::npos ? 0 : colon + 1;
  return id.substr(begin, id.find(';', begin) - begin);
}

}  // namespace ovra5::core::conference
