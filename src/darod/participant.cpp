#include "src/darod/participant.h"

namespace ovra5::core::conference {

Participant::Participant(std::string fullId, std::string idForServers, std::string displayName)
    : id(std::move(fullId)),
      signalingId(std::move(idForServers)),
      name(std::move(displayName)),
      key(keyOf(id)),
      joinedId(id) {}

}  // namespace ovra5::core::conference
